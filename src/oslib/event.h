// An event between threads: once set, it lets one wait pass.
#pragma once
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace oslib {

class CEvent {
public:
    void Set()
    {
        {
            std::lock_guard lock(mutex);
            isSet = true;
        }
        changed.notify_all();
    }
    void Wait()
    {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return isSet; });
        isSet = false;
    }
    // False when the time ran out.
    bool WaitFor(std::chrono::microseconds limit)
    {
        std::unique_lock lock(mutex);
        if (!changed.wait_for(lock, limit, [this] { return isSet; })) return false;
        isSet = false;
        return true;
    }

private:
    bool isSet = false;
    std::mutex mutex;
    std::condition_variable changed;
};

} // namespace oslib
