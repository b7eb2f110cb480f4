#include "core/workers.h"
#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace {

struct Batch {
    const std::function<void(int)> &work;
    const int count;
    std::atomic<int> next = 0;
    int helpers = 0; // at work on it; under the lock

    void Run()
    {
        for (int i; (i = next.fetch_add(1, std::memory_order_relaxed)) < count;) work(i);
    }
};

class Workers {
public:
    void Run(Batch &batch)
    {
        std::unique_lock lock(mutex);
        if (threads.empty()) Start();
        open.push_back(&batch);
        lock.unlock();
        wake.notify_all();
        batch.Run();
        lock.lock();
        std::erase(open, &batch);
        finished.wait(lock, [&] { return batch.helpers == 0; });
    }

private:
    void Start()
    {
        const int helpers = std::clamp(static_cast<int>(std::thread::hardware_concurrency()) - 1, 0, 15);
        try {
            for (int i = 0; i < helpers; i++)
                threads.emplace_back([this](std::stop_token stop) { Help(stop); });
        } catch (const std::system_error &) {
            // The process may have no more threads: fewer helpers serve too.
        }
    }

    void Help(const std::stop_token &stop)
    {
        std::unique_lock lock(mutex);
        Batch *batch = nullptr;
        const auto find = [&] {
            const auto it = std::ranges::find_if(open, [](Batch *b) { return b->next < b->count; });
            return batch = it == open.end() ? nullptr : *it;
        };
        while (wake.wait(lock, stop, find)) {
            batch->helpers++;
            lock.unlock();
            batch->Run();
            lock.lock();
            if (--batch->helpers == 0) finished.notify_all();
        }
    }

    std::mutex mutex;
    std::condition_variable_any wake, finished;
    std::vector<Batch *> open;
    std::vector<std::jthread> threads; // last: they end before what they use
};

} // namespace

void InParallel(int count, const std::function<void(int)> &work)
{
    static Workers workers;
    if (count <= 0) return;
    Batch batch{work, count};
    workers.Run(batch);
}
