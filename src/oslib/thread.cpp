#include "oslib/thread.h"
#include <xmmintrin.h>

namespace oslib {

NoSignals::NoSignals()
{
    sigset_t sent;
    ::sigfillset(&sent);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT})
        ::sigdelset(&sent, fault);
    ::pthread_sigmask(SIG_BLOCK, &sent, &before);
}

// To read this one register takes a twentieth of the time that the whole environment takes.
NoTraps::NoTraps() : trapped(_MM_GET_EXCEPTION_MASK() != _MM_MASK_MASK)
{
    if (trapped) ::feholdexcept(&before);
}

} // namespace oslib
