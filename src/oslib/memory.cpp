#include "oslib/memory.h"
#include <new>
#include <sys/mman.h>

namespace oslib {

Memory AllocateMemory(size_t bytes, size_t alignment)
{
    constexpr size_t hugePage = 2 << 20;
    const size_t huge = bytes / hugePage * hugePage; // the rest keeps small pages, so that nothing is wasted
    void *memory = nullptr;
    if (::posix_memalign(&memory, huge ? hugePage : alignment, bytes) != 0) throw std::bad_alloc();
    if (huge) ::madvise(memory, huge, MADV_HUGEPAGE); // only a wish
    return Memory(static_cast<uint8_t *>(memory));
}

} // namespace oslib
