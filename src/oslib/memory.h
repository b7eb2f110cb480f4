// Memory for pictures. What is large gets huge pages where the system has them: a conversion then runs
// through it without waiting for the translation of addresses.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

namespace oslib {

struct FreeMemory {
    void operator()(uint8_t *memory) const { std::free(memory); }
};
using Memory = std::unique_ptr<uint8_t, FreeMemory>;

// Not cleared. The alignment is a power of two. Throws std::bad_alloc.
Memory AllocateMemory(size_t bytes, size_t alignment);

} // namespace oslib
