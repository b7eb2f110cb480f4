#include "core/workers.h"
#include "core/errors.h"
#include "oslib/perprocess.h"
#include "oslib/processors.h"
#include "oslib/thread.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <utility>
#include <vector>

namespace {

constexpr int maxWorkers = 16;

// A worker belongs to a processor, and so does a share of each loop: its pieces follow each other, and their
// memory may still be in that processor's cache. A thread that is done with its own share goes on with those
// of the others.
struct Batch {
    const std::function<void(int, int)> &work;
    const int count;
    const int home = oslib::CurrentProcessor() % WorkerCount(); // the caller's number
    std::atomic<int> taken[maxWorkers] = {}; // pieces of each share that a thread does or has done
    std::atomic<bool> allTaken = false;
    std::atomic<int> helpers = 0; // that work on this batch; changes under the lock
    std::atomic<KEM_RETURN_CODE> failure = error::none;

    void Run(int worker)
    {
        const int workers = WorkerCount();
        const auto code = CodeOf([&] {
            for (int turn = 0; turn < workers; turn++) {
                const int share = (worker + turn) % workers, first = count * share / workers,
                          end = count * (share + 1) / workers;
                for (int i; (i = first + taken[share]++) < end;) work(i, worker);
            }
        });
        if (code != error::none) failure = code;
        allTaken = true;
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
        for (int worker = 0; worker < WorkerCount(); worker++) {
            if (worker == batch.home) continue;
            called[worker] = true;
            called[worker].notify_one();
        }
        batch.Run(batch.home);
        batch.Linger();
        lock.lock();
        std::erase(open, &batch);
        finished.wait(lock, [&] { return batch.helpers == 0; });
    }

private:
    void Start()
    {
        try {
            for (int worker = 0; worker < WorkerCount(); worker++)
                oslib::StartThread([=, this] { Serve(worker); }).detach();
        } catch (const std::exception &) {
            // The process may have no more threads, or no memory: fewer helpers serve too.
        }
    }

    // A helper sleeps on its own processor. Left to itself, the system wakes several on one while others are
    // idle, and a short loop is over before it has spread them. While it works, it may be moved.
    void Serve(int worker)
    {
        for (;;) {
            oslib::PinToProcessors(worker, WorkerCount());
            called[worker].wait(false);
            called[worker] = false;
            oslib::Unpin();
            Help(worker);
        }
    }

    void Help(int worker)
    {
        const auto needsHelp = [=](const Batch *batch) { return !batch->allTaken && batch->home != worker; };
        std::unique_lock lock(mutex);
        for (auto it = open.begin(); (it = std::ranges::find_if(open, needsHelp)) != open.end();) {
            Batch &batch = **it;
            batch.helpers++;
            lock.unlock();
            batch.Run(worker);
            lock.lock();
            if (--batch.helpers == 0) finished.notify_all();
        }
    }

    std::mutex mutex;
    std::condition_variable finished;
    std::vector<Batch *> open;
    std::atomic<int> called[maxWorkers] = {}; // not bool: the system can only wait for 32 bits
    bool started = false;
};

} // namespace

int WorkerCount()
{
    return oslib::Once([] { return new const int(std::min(oslib::Processors(), maxWorkers)); });
}

void InParallel(int count, const std::function<void(int, int)> &work)
{
    if (count <= 0) return;
    Batch batch{work, count};
    oslib::PerProcess([] { return new Workers; }).Run(batch); // the helpers sleep until the process ends
    Require(batch.failure == error::none, batch.failure);
}
