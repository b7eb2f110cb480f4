// The registers of the fx4 and its twin, the NSC1003: 32 bits each, which the board mirrors.
#pragma once
#include <cstdint>

namespace chips::fx4 {

enum : uint16_t { control = 0, frame = 1, clockSetup = 0x800, run = 0xC00 };
// Registers that lie at higher addresses on some of the chips.
enum Moved : uint16_t { black = 2, regulator = 5, update = 9, reachedGain = 10, gain = 11, linkSetup = 13 };

inline constexpr uint32_t faults = 0xF, busy = 1 << 26, going = 1 << 27; // bits of run
inline constexpr uint32_t pending = 1 << 27;                             // of frame: its change is under way

} // namespace chips::fx4
