// A lock that a thread may take again while it holds it. With a mutex, a thread that makes one call after
// another keeps all others waiting. Here threads that have waited for a moment go first, in their order.
#pragma once
#include <algorithm>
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
        std::optional<Place> place;
        if (holder != self && !IsFree()) {
            place.emplace(*this, limit.has_value());
            const auto isNext = [&] { return depth == 0 && waiting.front() == &*place; };
            if (!limit)
                place->turn.wait(lock, isNext);
            else if (!place->turn.wait_for(lock, *limit, isNext))
                return false;
        }
        if (depth++ == 0) {
            holder = self;
            taken = Clock::now();
            inOrder = false;
        }
        return true;
    }

    void Release()
    {
        std::lock_guard lock(mutex);
        if (--depth > 0) return;
        holder = {};
        // The thread's next call may take as long. Only short ones may go before those that wait.
        inOrder = !waiting.empty() && Clock::now() - taken > Place::moment;
        WakeNext();
    }

private:
    using Clock = std::chrono::steady_clock;

    // A thread's place in the line, taken and given up under the mutex, even when the thread is cancelled
    // while it waits. Waking a thread takes longer than most calls. So for a moment, threads that are awake
    // may go before one that waits, unless its time is limited.
    struct Place {
        Place(FairMutex &line, bool limited)
            : line(line), overtakenUntil(limited ? Clock::time_point() : Clock::now() + moment)
        {
            line.waiting.push_back(this);
        }
        ~Place()
        {
            std::erase(line.waiting, this);
            if (line.depth == 0) line.WakeNext(); // this thread's turn goes to the next one
        }
        static constexpr std::chrono::milliseconds moment{1};
        FairMutex &line;
        const Clock::time_point overtakenUntil;
        std::condition_variable turn;
    };

    bool IsFree() const
    {
        if (depth > 0 || waiting.empty()) return depth == 0;
        if (inOrder) return false;
        const auto mayWait = [now = Clock::now()](const Place *place) { return now < place->overtakenUntil; };
        return std::ranges::all_of(waiting, mayWait);
    }

    void WakeNext()
    {
        if (!waiting.empty()) waiting.front()->turn.notify_one();
    }

    std::mutex mutex;
    std::deque<Place *> waiting; // in their order
    std::thread::id holder;
    int depth = 0;
    Clock::time_point taken;
    bool inOrder = false; // the next turn is for the first in the line
};
