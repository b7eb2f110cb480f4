#include "oslib/processors.h"
#include "oslib/perprocess.h"
#include "oslib/thread.h"
#include <algorithm>
#include <future>
#include <sched.h>
#include <system_error>
#include <unistd.h>

namespace oslib {
namespace {

// The processors that a thread may use. The set is empty on a computer that has more than fit into a set.
cpu_set_t SetOf(pid_t thread)
{
    cpu_set_t set{};
    ::sched_getaffinity(thread, sizeof set, &set);
    return set;
}

// The system knows the processors of each thread, but none of the whole process, and applications bind their
// threads to single ones, the first thread too. So a thread that only sleeps stands for the process. It
// begins with the processors of the first and of the calling thread; when somebody later moves all threads of
// the process, it moves along.
pid_t StartWitness()
try {
    std::promise<pid_t> started;
    std::future<pid_t> witness = started.get_future();
    oslib::StartThread([started = std::move(started)]() mutable {
        cpu_set_t set = SetOf(0), first = SetOf(::getpid());
        CPU_OR(&set, &set, &first);
        ::sched_setaffinity(0, sizeof set, &set);
        started.set_value(::gettid());
        for (;;) ::pause();
    }).detach();
    return witness.get();
} catch (const std::system_error &) {
    return ::getpid(); // the process may have no more threads
}

cpu_set_t SetOfProcess()
{
    return SetOf(PerProcess([] { return new pid_t(StartWitness()); }));
}

} // namespace

int Processors()
{
    const cpu_set_t all = SetOfProcess();
    const int count = CPU_COUNT(&all);
    return count ? count : std::max(static_cast<int>(std::thread::hardware_concurrency()), 1);
}

int CurrentProcessor()
{
    const cpu_set_t all = SetOfProcess();
    int before = 0;
    for (int number = ::sched_getcpu(); number-- > 0;) before += CPU_ISSET(number, &all);
    return before;
}

void PinToProcessors(int first, int step)
{
    cpu_set_t set = SetOfProcess();
    for (int number = 0, place = 0, count = CPU_COUNT(&set); place < count; number++)
        if (CPU_ISSET(number, &set) && place++ % step != first) CPU_CLR(number, &set);
    ::sched_setaffinity(0, sizeof set, &set);
}

} // namespace oslib
