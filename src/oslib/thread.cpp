#include "oslib/thread.h"

namespace oslib {

NoSignals::NoSignals()
{
    sigset_t sent;
    ::sigfillset(&sent);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT})
        ::sigdelset(&sent, fault);
    ::pthread_sigmask(SIG_BLOCK, &sent, &before);
}

} // namespace oslib
