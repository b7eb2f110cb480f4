// An event between threads: once set, it lets one wait pass (or, with manual reset, all until it is reset).
#pragma once
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace oslib {

class CEvent {
public:
    enum Reset { Automatic, Manual };
    explicit CEvent(Reset reset = Automatic, bool set = false) : manual(reset == Manual), isSet(set) {}

    void Set()
    {
        {
            std::lock_guard lock(mutex);
            isSet = true;
        }
        changed.notify_all();
    }
    void Clear()
    {
        std::lock_guard lock(mutex);
        isSet = false;
    }
    void Wait()
    {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return isSet; });
        isSet = manual;
    }
    // False when the time ran out.
    bool WaitFor(std::chrono::microseconds limit)
    {
        std::unique_lock lock(mutex);
        if (!changed.wait_for(lock, limit, [this] { return isSet; })) return false;
        isSet = manual;
        return true;
    }

private:
    const bool manual;
    bool isSet;
    std::mutex mutex;
    std::condition_variable changed;
};

} // namespace oslib
