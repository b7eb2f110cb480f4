// A lock that threads get in the order in which they ask for it, and may take again while they hold it. With
// a mutex, a thread that makes one call after another keeps all others waiting.
#pragma once
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>

class TurnLock {
public:
    // False when the time ran out.
    bool Take(std::optional<std::chrono::milliseconds> limit = {})
    {
        const auto self = std::this_thread::get_id();
        std::unique_lock lock(mutex);
        const bool free = depth == 0 && waiting.empty();
        if (!free && holder != self) {
            const auto isNext = [&] { return depth == 0 && waiting.front() == self; };
            waiting.push_back(self);
            const bool taken =
                limit ? released.wait_for(lock, *limit, isNext) : (released.wait(lock, isNext), true);
            std::erase(waiting, self);
            if (!taken) return false;
        }
        holder = self;
        depth++;
        return true;
    }

    void Release()
    {
        {
            std::lock_guard lock(mutex);
            if (--depth == 0) holder = {};
        }
        released.notify_all();
    }

private:
    std::mutex mutex;
    std::condition_variable released;
    std::deque<std::thread::id> waiting; // in their order
    std::thread::id holder;
    int depth = 0;
};
