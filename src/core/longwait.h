// Waits for what may never come: a handle's turn, a picture, an event, the end of a callback. Only here can
// the application end a thread in a call (pthread_cancel). Elsewhere that would leave locks of C libraries
// behind, or end the process in a function that can't throw.
#pragma once
#include "core/library.h"
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>

// While one lives, the application can end the thread; but not while a failure is handled or a
// CannotBeCancelled lives.
class MayBeCancelled {
public:
    MayBeCancelled();
    ~MayBeCancelled();
    MayBeCancelled(const MayBeCancelled &) = delete;

private:
    const bool allowed;
};

// For what must not throw: in a second InsideCall, long waits don't end the thread either.
using CannotBeCancelled = InsideCall;

// Lives while a camera calls the application back: closing the camera then ends the waits of that thread.
class CallbackOfCamera {
public:
    explicit CallbackOfCamera(const std::function<bool()> &isClosing);
    ~CallbackOfCamera();
    CallbackOfCamera(const CallbackOfCamera &) = delete;
    static bool IsClosing();
};

// Whether the condition came to hold.
template <class Condition> bool LongWait(std::condition_variable &changed, std::unique_lock<std::mutex> &lock,
                                         std::optional<std::chrono::milliseconds> limit, Condition condition)
{
    using Clock = std::chrono::steady_clock;
    const MayBeCancelled mayBeCancelled;
    const auto end = limit ? Clock::now() + *limit : Clock::time_point::max();
    for (;;) {
        const auto callbackLimit = InsideCallback::WaitLimit();
        const auto look = callbackLimit ? std::min(end, Clock::now() + *callbackLimit) : end;
        if (changed.wait_until(lock, look, condition)) return true;
        if (look == end) return false;
        lock.unlock(); // the question takes a lock of its own
        const bool closing = CallbackOfCamera::IsClosing();
        lock.lock();
        if (closing) return false;
    }
}
