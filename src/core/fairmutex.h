// A lock that threads get in the order in which they ask for it, and may take again while they hold it. With
// a mutex, a thread that makes one call after another keeps all others waiting.
#pragma once
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>

class FairMutex {
public:
    // False when the time ran out.
    bool Take(std::optional<std::chrono::milliseconds> limit = {})
    {
        const auto self = std::this_thread::get_id();
        std::unique_lock lock(mutex);
        const bool free = depth == 0 && waiting.empty();
        if (!free && holder != self) {
            const auto isNext = [&] { return depth == 0 && waiting.front() == self; };
            const Place place(*this);
            if (!limit)
                released.wait(lock, isNext);
            else if (!released.wait_for(lock, *limit, isNext))
                return false;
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
    // A thread's place in the line, taken and given up under the mutex, even when the thread is cancelled
    // while it waits.
    struct Place {
        explicit Place(FairMutex &line) : line(line) { line.waiting.push_back(std::this_thread::get_id()); }
        ~Place()
        {
            std::erase(line.waiting, std::this_thread::get_id());
            line.released.notify_all(); // the turn may have been this thread's
        }
        FairMutex &line;
    };

    std::mutex mutex;
    std::condition_variable released;
    std::deque<std::thread::id> waiting; // in their order
    std::thread::id holder;
    int depth = 0;
};
