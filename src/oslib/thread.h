// How the library starts its threads, and what they and others are kept from.
#pragma once
#include <csignal>
#include <pthread.h>
#include <thread>
#include <utility>

namespace oslib {

// While one lives, signals that are sent to the process pass by the calling thread, and for ever by those
// that it starts: the application may wait for them, or have a thread that handles them. Signals of a
// thread's own faults stay as they are: the application's handler for crashes sees those of its callbacks,
// too.
class NoSignals {
public:
    NoSignals();
    ~NoSignals() { ::pthread_sigmask(SIG_SETMASK, &before, nullptr); }
    NoSignals(const NoSignals &) = delete;

private:
    sigset_t before;
};

// Every thread of the library begins here.
template <class Action> std::thread StartThread(Action &&action)
{
    const NoSignals inherited;
    return std::thread(std::forward<Action>(action));
}

// While one lives, the application can't end the calling thread.
class NoCancelling {
public:
    NoCancelling() { ::pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before); }
    ~NoCancelling() { ::pthread_setcancelstate(before, nullptr); }
    NoCancelling(const NoCancelling &) = delete;

private:
    int before;
};

} // namespace oslib
