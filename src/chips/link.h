// The serial link between a sensor and its board, in the board's configuration registers.
#pragma once
#include <cstdint>

namespace chips::link {

enum : uint16_t { status = 0x121, control = 0x123, configuration = 0x126 };

// Of the status.
enum : uint32_t { failure = 0x4, resetting = 0x8, error = 0x30, synchronised = 0x100, aligned = 0x200 };
// Of the control register. The depth is 0 for 8 bits, 1 for 10 and 2 for 12.
enum : uint32_t { enable = 0x1, synchronise = 0x2 };
inline constexpr int depthBit = 8;

} // namespace chips::link
