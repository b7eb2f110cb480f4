#include "oslib/memory.h"
#include <new>
#include <sys/mman.h>
#include <unistd.h>

namespace oslib {

Memory AllocateMemory(size_t bytes, size_t alignment)
{
    // A system that promises more than it has ends the process once the pages are used.
    if (bytes / size_t(::getpagesize()) > size_t(::sysconf(_SC_PHYS_PAGES))) throw std::bad_alloc();
    constexpr size_t hugePage = 2 << 20;
    const size_t huge = bytes / hugePage * hugePage; // the rest keeps small pages, so that nothing is wasted
    void *memory = nullptr;
    if (::posix_memalign(&memory, huge ? hugePage : alignment, bytes) != 0) throw std::bad_alloc();
    if (huge) ::madvise(memory, huge, MADV_HUGEPAGE); // only a hint
    return Memory(static_cast<uint8_t *>(memory));
}

} // namespace oslib
