// The registers of the National 9628 and 9648: 8 bits each. The two chips share hardly any.
#pragma once
#include <cstdint>

namespace chips::national {

inline constexpr uint8_t busAddress = 0x55;

enum : uint8_t {
    update = 0, // the 9628 takes its new window and times over when this is written
    version = 1,
};

namespace of9628 {
enum : uint8_t {
    control = 2,
    readMode = 3, // bit 4 halves the rows, bit 5 the columns
    colorMode = 4,
    clockDivider = 5,
    amplifier = 6, // bit 4 doubles the signal
    trigger = 9,
    readTop = 11, // the rows that are read; the window has those that are sent
    readBottom = 12,
    readLowBits = 13,
    windowTop = 14, // the four edges without their lowest bits, which windowLowBits holds
    windowBottom = 15,
    windowLeft = 16,
    windowRight = 17,
    windowLowBits = 18, // from bit 0 on: one of the top, one of the bottom, two of the left, two of the right
    shutter = 19,       // 12 bits in two registers
    blank = 23,         // 12 bits in two registers
    masterGain = 25,
    blueGain = 26,
    greenGain = 27,
    redGain = 28,
    thresholds = 39,  // of the hot pixels: two of 12 bits, each from the top of two registers
    blackOffset = 43, // bit 7: it is negative
};
// Bits of the control register.
inline constexpr uint32_t manualBlackLevel = 0x10, correctsPixels = 0x20, waking = 0x80;
} // namespace of9628

namespace of9648 {
enum : uint8_t {
    clockControl = 5,
    amplifier = 9, // bit 3 doubles the signal
    colorMode = 16,
    rowMode = 17,    // bit 0 bins, bit 1 skips
    columnMode = 19, // bit 0 bins, bit 1 skips
    windowTop = 25,  // top and bottom without their three lowest bits, which windowRowBits holds
    windowBottom = 26,
    windowRowBits = 27, // of the bottom, and from bit 3 on of the top
    windowLeft = 28,
    windowEnd = 29,
    windowColumnBits = 30, // the lowest bits of the end, and in bit 5 that of the left
    blank = 32,            // 7 bits in the second register, the others in the first
    shutter = 36,          // 7 bits in the second register, the others in the first
    trigger = 48,          // bit 5: triggers start the frames, with a blanking of their own
    triggeredBlank = 49,
    blackMode = 64,
    blackTarget = 65, // of the automatic
    masterGain = 66,
    redGain = 67,
    greenGain = 68,
    blueGain = 69,
    blackOffsets = 70, // manual ones, of the four pixels of a cell
};
}

} // namespace chips::national
