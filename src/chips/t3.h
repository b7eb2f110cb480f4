// The registers of the T3 timing generator: 28 bits each. Most hold two places (clocks of a line, or lines of
// a frame) of 13 bits, the first one in the lower bits.
#pragma once
#include <cstdint>

namespace chips::t3 {

enum : uint16_t {
    frontEnd = 0x000,
    analogGain = 0x005,
    clampLevel = 0x006,
    outputsOn = 0x011,
    coreRuns = 0x014,
    updates = 0x017,
    outputPower = 0x040,
    outputFormat = 0x041,
    regions = 0x400,      // 8 registers each
    sweptRows = 0x40C,    // above the picture, less one
    lineLength = 0x410,   // in the picture, less two clocks
    joinedRows = 0x414,   // in the picture, less one
    frameControl = 0x450, // the last region, and from bit 4 on the gate that ends the exposure
    firstCount = 0x451,   // lines without the shutter; with swapsCounts, lines with it
    secondCount = 0x452,  // lines with the shutter; with swapsCounts, lines without it
    exposedLines = 0x453,
    linesAfterStandby = 0x454,
    windowColumns = 0x455,
    windowLines = 0x456,
    shutterPulse = 0x458,
    lastShutterPulse = 0x459,
    gates = 0x460,
    pixelPath = 0x470,
    redAndGreen = 0x471, // gains
    blueGain = 0x472,
    waves = 0x480,    // 2 registers each
    curves = 0x600,   // 64 registers each
    patterns = 0x800, // 16 registers each: the pulses of a line
    fields = 0xA00,   // 16 registers each: which lines have which pattern
    status = 0xC00,
    mode = 0xC01,
    buses = 0xC04,
    version = 0xC08,
    sleepStatus = 0xD00,
    clockMode = 0xD01,
};

// Bits of the register `updates`.
inline constexpr uint32_t coreHoldsBack = 1 << 13;

// Bits of the register `pixelPath`.
enum : uint32_t {
    testOn = 1,
    joinsColumns = 1 << 1,
    gainsOn = 1 << 2,
    curveOn = 1 << 3,
    testColored = 1 << 7,
    deepSamples = 1 << 8,
    testMoves = 1 << 10,
    testType = 7 << 11,
};

// Bits of the register `mode`.
enum : uint32_t {
    holdsBack = 1,
    endsFrame = 7 << 5,
    standby = 1 << 8,
    triggerMode = 3 << 10,
    swapsCounts = 1 << 12,
};
// Bits of the register `status`.
enum : uint32_t { startsUp = 1 << 3, inStandby = 1 << 4, frameEnded = 1 << 6 | 1 << 21, busy = 3 << 10 };
// Bits of the register `clockMode`.
enum : uint32_t { asleep = 1, fastClock = 1 << 1, twelveBits = 2 << 2, depthMask = 3 << 2 };

} // namespace chips::t3
