// How the library starts its threads, and how it keeps signals, traps and cancelling from a thread.
#pragma once
#include <cfenv>
#include <csignal>
#include <pthread.h>
#include <thread>
#include <utility>

namespace oslib {

// While an object lives, signals sent to the process don't reach the calling thread, and never reach the
// threads that it starts: the application may wait for these signals, or have a thread that handles them.
// Signals of a thread's own faults stay as they are, so that the application's handler for crashes also sees
// those of its callbacks.
class NoSignals {
public:
    NoSignals();
    ~NoSignals() { ::pthread_sigmask(SIG_SETMASK, &before, nullptr); }
    NoSignals(const NoSignals &) = delete;

private:
    sigset_t before;
};

// While an object lives, floating-point errors don't trap in the calling thread, and never in the threads
// that it starts: the application may use traps in its own arithmetic, as each Pascal program does.
class NoTraps {
public:
    NoTraps();
    ~NoTraps()
    {
        if (trapped) ::fesetenv(&before);
    }
    NoTraps(const NoTraps &) = delete;

private:
    const bool trapped;
    fenv_t before;
};

// Every thread of the library begins here.
template <class Action> std::thread StartThread(Action &&action)
{
    const NoSignals inherited;
    return std::thread(std::forward<Action>(action));
}

// While an object lives, the application can't end the calling thread by pthread_cancel.
class NoCancelling {
public:
    NoCancelling() { ::pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before); }
    ~NoCancelling() { ::pthread_setcancelstate(before, nullptr); }
    NoCancelling(const NoCancelling &) = delete;

private:
    int before;
};

} // namespace oslib
