// Lets others keep a thread still while they change what it works with.
#pragma once
#include <condition_variable>
#include <mutex>

namespace CapEng {

class ParkingPlace {
public:
    // Called by the thread: it counts as resting while it does the action, and afterwards stands still for as
    // long as somebody holds it.
    template <class Action> void Rest(Action action)
    {
        Enter();
        action();
        Leave();
    }
    // Until it first leaves, and after it has ended, the thread counts as resting.
    void Enter()
    {
        {
            std::lock_guard lock(mutex);
            resting = true;
        }
        changed.notify_all();
    }
    void Leave()
    {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return holders == 0; });
        resting = false;
    }
    template <class Duration> bool WaitUntilResting(Duration limit)
    {
        std::unique_lock lock(mutex);
        holders++; // or else a busy thread rests too briefly to be seen
        const bool rests = changed.wait_for(lock, limit, [this] { return resting; });
        holders--;
        lock.unlock();
        changed.notify_all();
        return rests;
    }

    // Waits until the thread rests and keeps it there.
    void Hold()
    {
        std::unique_lock lock(mutex);
        holders++;
        changed.wait(lock, [this] { return resting; });
    }
    void Release()
    {
        {
            std::lock_guard lock(mutex);
            holders--;
        }
        changed.notify_all();
    }

private:
    std::mutex mutex;
    std::condition_variable changed;
    bool resting = true;
    int holders = 0;
};

} // namespace CapEng
