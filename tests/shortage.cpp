/*
 * Puts its own operator new, posix_memalign and pthread_create in place of the system's, so that a
 * chosen request can fail. A Shortage arms a countdown for one thread and one kind of request, and
 * its destructor disarms both kinds. Each replaced function asks Fails, which counts down only in
 * the unlucky thread, before it passes the request on. Threads get their numbers in
 * pthread_create, before their own code runs. The state is global, so a second Shortage would
 * share it with the first.
 */
#include "shortage.h"
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <dlfcn.h>
#include <new>
#include <pthread.h>

namespace {

std::atomic<int> started = 0;
thread_local int self = 0;

// For memory and for threads: whose request will fail, and how many it makes until then.
std::atomic<int> unlucky[] = {-1, -1}, left[] = {0, 0};
std::atomic<bool> lasts = false;

bool Fails(Shortage::What what)
{
    // Other threads leave the countdown alone. With nth = 2 it goes 2, 1, 0: the second request
    // fails, and the third, at -1, only if lasts is set.
    if (unlucky[what] != self) return false;
    const int more = --left[what];
    return more == 0 || (more < 0 && lasts);
}

// The system's function, in whose place ours is called.
template <class Function> Function *Next(const char *name)
{
    return reinterpret_cast<Function *>(::dlsym(RTLD_NEXT, name));
}

struct Start {
    void *(*run)(void *);
    void *context;
    int number;
};

void *Run(void *start)
{
    const Start own = *static_cast<Start *>(start);
    std::free(start);
    self = own.number;
    return own.run(own.context);
}

} // namespace

int Shortage::StartedThreads() { return started; }

Shortage::Shortage(What what, int thread, int nth, bool lasting)
{
    lasts = lasting;
    left[what] = nth;
    // Comes last, so that a thread that finds its number here also finds the new count.
    unlucky[what] = thread;
}

Shortage::~Shortage()
{
    for (auto &thread : unlucky) thread = -1;
}

bool Shortage::HasStruck() const
{
    return (unlucky[Memory] >= 0 && left[Memory] <= 0) || (unlucky[Threads] >= 0 && left[Threads] <= 0);
}

// ---- These take the place of the system's functions

void *operator new(size_t size, const std::nothrow_t &) noexcept
{
    return Fails(Shortage::Memory) ? nullptr : std::malloc(size ? size : 1);
}

void *operator new(size_t size)
{
    if (void *memory = operator new(size, std::nothrow)) return memory;
    throw std::bad_alloc();
}

void operator delete(void *memory) noexcept { std::free(memory); }
void operator delete(void *memory, size_t) noexcept { std::free(memory); }

extern "C" [[gnu::visibility("default")]] int posix_memalign(void **memory, size_t alignment,
                                                             size_t size) noexcept
{
    static auto *const allocate = Next<decltype(posix_memalign)>("posix_memalign");
    return Fails(Shortage::Memory) ? ENOMEM : allocate(memory, alignment, size);
}

extern "C" [[gnu::visibility("default")]] int pthread_create(pthread_t *thread,
                                                             const pthread_attr_t *attributes,
                                                             void *(*run)(void *), void *context) noexcept
{
    static auto *const create = Next<decltype(pthread_create)>("pthread_create");
    if (Fails(Shortage::Threads)) return EAGAIN;
    // From malloc, because operator new would count this block as a request of the thread.
    auto *start = static_cast<Start *>(std::malloc(sizeof(Start)));
    *start = {run, context, ++started};
    const int failure = create(thread, attributes, Run, start);
    if (failure) std::free(start);
    return failure;
}
