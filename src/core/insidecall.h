// Marks threads that are inside a call of the application, or in one of its callbacks: how long these may
// wait, and when the application can end them (pthread_cancel).
#pragma once
#include "oslib/thread.h"
#include <chrono>
#include <functional>
#include <optional>

// Lives as long as a call of the application. A signal handler may end the process in the middle of one: then
// its thread holds locks for good, and what would still close the cameras has to leave them alone.
class InsideCall {
public:
    InsideCall();
    ~InsideCall();
    static bool IsThisThread();

private:
    const oslib::NoTraps noTraps;
};

// While one lives, the application can end the thread; but not while a failure is handled or a
// CannotBeCancelled lives. Only long waits make one: elsewhere the end of a thread would leave locks of C
// libraries behind, or end the process in a function that can't throw.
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

// While application code runs inside the library (callbacks), its thread must not wait for a handle's lock,
// nor for the thread of another callback: the other thread may be waiting for this very one. Its calls give
// up after a moment with accessDenied.
class InsideCallback {
public:
    InsideCallback();
    ~InsideCallback();
    InsideCallback(const InsideCallback &) = delete;
    // How long this thread may wait for another one; nothing: no callback runs, so there is no limit.
    static std::optional<std::chrono::milliseconds> WaitLimit();
};

// Lives while a camera calls the application back: closing the camera then ends the waits of that thread.
class CallbackOfCamera {
public:
    explicit CallbackOfCamera(const std::function<bool()> &isClosing);
    ~CallbackOfCamera();
    CallbackOfCamera(const CallbackOfCamera &) = delete;
    static bool IsClosing();
};
