#include "core/taskthread.h"
#include "oslib/thread.h"
#include <algorithm>

void TaskThread::Post(Task task, oslib::Clock::time_point when)
{
    const std::lock_guard lock(mutex);
    if (stopped) return;
    if (!thread.joinable()) thread = oslib::StartThread([this] { Work(); });
    waiting.insert(std::ranges::upper_bound(waiting, when, {}, &Entry::when), {when, std::move(task)});
    changed.notify_one();
}

void TaskThread::Stop()
{
    {
        const std::lock_guard lock(mutex);
        stopped = true;
        changed.notify_one();
    }
    if (thread.joinable()) thread.join();
}

void TaskThread::Work()
{
    std::unique_lock lock(mutex);
    while (!stopped) {
        if (waiting.empty()) {
            changed.wait(lock);
        } else if (const auto when = waiting.front().when; when > oslib::Clock::now()) {
            changed.wait_until(lock, when);
        } else {
            Entry next = std::move(waiting.front());
            waiting.erase(waiting.begin());
            lock.unlock();
            const bool done = run(next.task);
            lock.lock();
            if (!done) waiting.insert(waiting.begin(), std::move(next));
        }
    }
}
