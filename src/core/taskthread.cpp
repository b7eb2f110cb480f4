#include "core/taskthread.h"
#include "oslib/thread.h"

void TaskThread::Post(Task task, oslib::Clock::time_point when)
{
    const std::lock_guard lock(mutex);
    if (stopped) return;
    if (!thread.joinable()) thread = oslib::StartThread([this] { Work(); });
    waiting.emplace(when, std::move(task));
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
        } else if (const auto next = waiting.begin(); next->first > oslib::Clock::now()) {
            changed.wait_until(lock, next->first);
        } else {
            lock.unlock();
            const bool done = run(next->second);
            lock.lock();
            if (done) waiting.erase(next);
        }
    }
}
