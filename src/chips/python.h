// The registers of the PYTHON sensors, and what their bits mean. They hold 16 bits. With a trigger the board
// times the frames.
#pragma once
#include <cstdint>

namespace chips::python {

enum Address : uint16_t {
    identity = 1,
    chipKind = 2,
    clockLocked = 24,
    clockGenerator = 32,
    kneeCodes = 41, // four bits for each knee point: its level
    bias = 66,
    blackTarget = 128,
    blackCalibration = 129,
    testPattern = 144,  // bit 0: it is on
    testLowBits = 146,  // 8 for each channel
    testHighBits = 150, // 2 for each channel
    general = 192,
    lineDelay = 193,
    integration = 194,
    windowEnables = 195, // a bit for each
    darkRows = 197,
    halfRow = 199, // in periods of the chip's clock
    frameHalfRows = 200,
    exposedHalfRows = 201,
    kneeHalfRows = 202, // two registers: of the exposure after each knee point
    analogGain = 204,
    digitalGain = 205, // in 128ths
    // Of each window: its columns, its first row and its last one. The PYTHON 480 has both rows in one
    // register.
    firstWindow = 256,
    programStart = 384,
};

inline constexpr uint16_t sizeOfChip = 0x300; // of the identity
// What darkRows holds when rows are short: one dark row more than usual.
inline constexpr uint16_t darkRowsOfShortRows = 0x206;

// Bits of the clock generator.
inline constexpr uint16_t eightBits = 0x8;
// Bits of the black calibration.
inline constexpr uint16_t findsBlackLevel = 0x1, negativeOffset = 0x400;
// Bits of the general register.
inline constexpr uint16_t sendsFrames = 0x1, waitsForTrigger = 0x10, skipsPixels = 0x80, joinsPixels = 0x100;
// Bits of the integration register.
inline constexpr uint16_t oneKnee = 0x1, twoKnees = 0x2;

// Where longer values begin in a register.
enum FirstBit {
    fewerChannels = 4, // of the clock generator; two bits
    blackOffset = 1,   // of the black calibration; nine bits
    testLevel = 4,     // of the test pattern; ten bits, of the PYTHON 480 alone
    skippedAxes = 10,  // of the integration register; a bit for columns, one for rows
    joinedAxes = 12,   // of the integration register; a bit for columns, one for rows
};

// The board's timers. Each knee point has two: the time before it, and the rest of the frame.
enum Timer : uint8_t { exposureTimer, restTimer, kneeTimers, prescaler = 6 };

} // namespace chips::python
