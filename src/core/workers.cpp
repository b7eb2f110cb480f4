#include "core/workers.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace {

struct Batch {
    const std::function<void(int, int)> &work;
    const int count;
    std::atomic<int> next = 0;
    std::atomic<int> helpers = 0; // at work on it; changes under the lock
    int seats = 1;                // that are taken; under the lock

    void Run(int seat)
    {
        for (int i; (i = next.fetch_add(1, std::memory_order_relaxed)) < count;) work(i, seat);
    }

    // The helpers' last pieces are mostly done in less time than it takes to fall asleep and wake up.
    void Linger() const
    {
        using Clock = std::chrono::steady_clock;
        const auto end = Clock::now() + std::chrono::microseconds(100);
        while (helpers > 0 && Clock::now() < end) __builtin_ia32_pause();
    }
};

class Workers {
public:
    void Run(Batch &batch)
    {
        std::unique_lock lock(mutex);
        if (!std::exchange(started, true)) Start();
        open.push_back(&batch);
        lock.unlock();
        wake.notify_all();
        batch.Run(0);
        batch.Linger();
        lock.lock();
        std::erase(open, &batch);
        finished.wait(lock, [&] { return batch.helpers == 0; });
    }

private:
    void Start()
    {
        try {
            for (int i = 1; i < Seats(); i++) std::thread([this] { Help(); }).detach();
        } catch (const std::system_error &) {
            // The process may have no more threads: fewer helpers serve too.
        }
    }

    void Help()
    {
        std::unique_lock lock(mutex);
        Batch *batch = nullptr;
        const auto find = [&] {
            const auto it = std::ranges::find_if(open, [](Batch *b) { return b->next < b->count; });
            return batch = it == open.end() ? nullptr : *it;
        };
        for (;;) {
            wake.wait(lock, find);
            batch->helpers++;
            const int seat = batch->seats++; // once: it leaves when nothing is left
            lock.unlock();
            batch->Run(seat);
            lock.lock();
            if (--batch->helpers == 0) finished.notify_all();
        }
    }

    std::mutex mutex;
    std::condition_variable wake, finished;
    std::vector<Batch *> open;
    bool started = false;
};

} // namespace

int Seats()
{
    static const int seats = std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 1, 16);
    return seats;
}

void InParallel(int count, const std::function<void(int, int)> &work)
{
    static Workers &workers = *new Workers; // the helpers sleep until the process ends
    if (count <= 0) return;
    Batch batch{work, count};
    workers.Run(batch);
}
