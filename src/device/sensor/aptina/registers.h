// The registers of the Aptina 1590: 16 bits each, at even addresses.
#pragma once
#include <cstdint>

namespace sensor::aptina {

namespace at {
enum : uint16_t {
    chip = 0x0000,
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
    leastLine = 0x1144, // the chip tells leastLine, besideLine and leastBlank
    besideLine = 0x1148,
    leastBlank = 0x114A,
    control = 0x301A,
    readMode = 0x3040,
    strobe = 0x3046,
    strobeLength = 0x3048,
    green1Gain = 0x3056,
    blueGain = 0x3058,
    redGain = 0x305A,
    green2Gain = 0x305C,
    gain = 0x305E, // sets the four before it
    halfRate = 0x3064,
    skipping = 0x30B0,
    temperature = 0x30B2,
    thermometer = 0x30B4,
    trigger = 0x3158,
    globalExposureLow = 0x3166,
    globalExposureHigh = 0x3168,
    link = 0x31AE,
    defectMode = 0x31E0, // this and the next: its own correction of hot pixels
    defectLimit = 0x31E6,
};
}

// Bits of the control register.
inline constexpr uint32_t streams = 0x4, takesTrigger = 0x100, holds = 0x8000;

} // namespace sensor::aptina
