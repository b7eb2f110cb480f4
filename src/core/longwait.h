// Waits for what may never come: a picture or an event. The application can end a thread that waits here, and
// closing a camera ends the waits of its callbacks.
#pragma once
#include "core/insidecall.h"
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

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
