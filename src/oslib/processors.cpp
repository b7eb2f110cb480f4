#include "oslib/processors.h"
#include <algorithm>
#include <sched.h>
#include <thread>
#include <unistd.h>

namespace oslib {
namespace {

// Those of its first thread; none on a computer with more than a set can hold.
cpu_set_t OfProcess()
{
    cpu_set_t set{};
    ::sched_getaffinity(::getpid(), sizeof set, &set);
    return set;
}

} // namespace

int Processors()
{
    const cpu_set_t all = OfProcess();
    const int count = CPU_COUNT(&all);
    return count ? count : std::max(static_cast<int>(std::thread::hardware_concurrency()), 1);
}

int PresentProcessor()
{
    const cpu_set_t all = OfProcess();
    int before = 0;
    for (int number = ::sched_getcpu(); number-- > 0;) before += CPU_ISSET(number, &all);
    return before;
}

void KeepToProcessors(int first, int step)
{
    cpu_set_t set = OfProcess();
    for (int number = 0, place = 0, count = CPU_COUNT(&set); place < count; number++)
        if (CPU_ISSET(number, &set) && place++ % step != first) CPU_CLR(number, &set);
    ::sched_setaffinity(0, sizeof set, &set);
}

} // namespace oslib
