// The registers of the Aptina 1590, and what their bits mean: 16 bits each, at even addresses.
#pragma once
#include <cstdint>

namespace chips::aptina {

inline constexpr uint8_t usualDevice = 0x37, otherDevice = 0x36; // on the I2C bus

namespace at {
enum : uint16_t {
    identity = 0x0000,
    blackLevel = 0x0008,
    depth = 0x0112,
    shutter = 0x0202, // lines
    pixelDivider = 0x0300,
    systemDivider = 0x0302,
    inputDivider = 0x0304,
    multiplier = 0x0306,
    linkPixelDivider = 0x0308,
    linkSystemDivider = 0x030A,
    frameLength = 0x0340, // lines
    lineLength = 0x0342,  // pixel clocks
    left = 0x0344,
    top = 0x0346,
    right = 0x0348,
    bottom = 0x034A,
    width = 0x034C,
    height = 0x034E,
    testPattern = 0x0600,
    testRed = 0x0602,
    testGreen1 = 0x0604,
    testBlue = 0x0606,
    testGreen2 = 0x0608,
    minLine = 0x1144,      // from the chip: the shortest line, in pixel clocks
    lineOverhead = 0x1148, // from the chip: pixel clocks that a line takes besides its pixels
    minBlank = 0x114A,     // from the chip: lines that a frame takes besides the picture
    control = 0x301A,
    readMode = 0x3040,
    flash = 0x3046,
    flashLength = 0x3048,
    green1Gain = 0x3056,
    blueGain = 0x3058,
    redGain = 0x305A,
    green2Gain = 0x305C,
    allGains = 0x305E, // sets those of the four colours
    halfRate = 0x3064,
    skipping = 0x30B0,
    temperature = 0x30B2,
    thermometer = 0x30B4,
    converter = 0x3154,
    trigger = 0x3158,
    globalExposureLow = 0x3166,
    globalExposureHigh = 0x3168,
    link = 0x31AE,       // its lanes; in the upper byte 2 for MIPI, 3 for LVDS
    defectMode = 0x31E0, // of its own correction of hot pixels
    defectLimit = 0x31E6,
    // Of the analog stages, which are tuned to the gain.
    stageTuning1 = 0x3ECC,
    stageTuning2 = 0x3F1A,
    stageTuning3 = 0x3F44,
};
}

inline constexpr uint32_t identityWord = 80;
inline constexpr uint32_t converterAt12 = 0x0A60; // what the converter needs for 12 bits

// Bits of the control register.
inline constexpr uint32_t streams = 0x4, takesTrigger = 0x100, holds = 0x8000;

// Where the parts of the read mode begin. Where n pixels become one, a step is 2n - 1.
enum ReadModeBit { rowStep = 0, columnStep = 6, joinsColumns = 11, joinsRows = 13, mirrors = 14 };

// Where the parts of a gain begin: two analog stages, and a digital one in 64ths.
enum GainBit { coarseStage = 0, fineStage = 3, digitalStage = 7 };

inline constexpr int border = 8; // pixels on each side, before the picture

} // namespace chips::aptina
