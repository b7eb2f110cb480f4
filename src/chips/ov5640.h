// The registers of the OV5640: 8 bits each. The high byte of a longer value comes first.
#pragma once
#include <cstdint>

namespace chips::ov5640 {

inline constexpr uint8_t busAddress = 60;

enum : uint16_t {
    systemControl = 0x3008,
    pll = 0x3034, // four registers
    groupControl = 0x3212,
    groupStatus = 0x3213,
    redGain = 0x3400,
    greenGain = 0x3402,
    blueGain = 0x3404,
    manualBalance = 0x3406,  // bit 0
    shutter = 0x3500,        // three registers: 1/16 lines
    manualExposure = 0x3503, // bits 0 and 1: exposure and gain
    gain = 0x350A,           // 1/16
    motor = 0x3602,
    pictureWindow = 0x3800, // first and last pixel, size of the picture: each x, then y
    lineClocks = 0x380C,
    frameLines = 0x380E,
    windowOffsets = 0x3810,  // of the picture, from each side: x, then y
    increments = 0x3814,     // x, then y: 0x31 where pixels are binned
    verticalMode = 0x3820,   // bits 1, 2: mirrored
    horizontalMode = 0x3821, // bits 1, 2: not mirrored, as the chip is built in the other way round
    clockDivider = 0x3824,
    regulatedLines1 = 0x3A02, // two limits of the automatics
    upperLevel = 0x3A0F,      // of the brightness at which the automatics rest
    lowerLevel = 0x3A10,
    regulatedLines2 = 0x3A14,
    highestGain = 0x3A18,
    upperStart = 0x3A1B, // of the brightness beyond which the automatics start
    lowerStart = 0x3A1E,
    blackLevel = 0x4009,
    quantizer1 = 0x4405, // of the JPEG encoder
    quantizer2 = 0x4406,
    outputDelay = 0x4709, // lines
    processing = 0x5000,  // bit 5: gamma
    scaling = 0x5001,     // bit 5: it is on
    testPattern = 0x503D,
    sharpening = 0x5302,
    effectControl = 0x5580,
    saturationLevels = 0x5583, // two registers, or the two parts of a fixed colour
    measuredWindow = 0x5680,
};

inline constexpr uint8_t resets = 0x80, standsBy = 0x40;                      // bits of the system control
inline constexpr uint8_t fixedColor = 0x18, greyOnly = 0x20, negative = 0x40; // bits of the effect control

// What the group control takes.
enum GroupCommand : uint8_t { beginGroup = 0x00, endGroup = 0x10, giveUpGroup = 0x80, launchGroup = 0xA0 };

} // namespace chips::ov5640
