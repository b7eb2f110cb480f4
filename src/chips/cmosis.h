// The registers of the CMOSIS CMV2000 and CMV4000, and what their bits mean. They hold 8 bits; longer values
// have their low byte first. Times are counted in units of 129 periods of the chip's clock.
#pragma once
#include <cstdint>

namespace chips::cmosis {

inline constexpr uint8_t device = 20; // on the bus of the board's controller

enum Address : uint16_t {
    lineCount = 1,
    windowStarts = 3, // from the bottom of the sensor
    windowSizes = 19,
    firstSkip = 35,  // lines to skip after the first of each pair
    secondSkip = 37, // lines to skip after the second of each pair
    exposureMode = 41,
    exposureUnits = 42,
    secondExposureUnits = 56,
    outputMode = 72, // 1, 2, 3: 8, 4, 2 lanes
    overheadUnits = 73,
    blackLevel = 100,
    adcRamp = 103,
    resolution = 112, // 0: 10 bits, 2: 12 bits
    options = 121,
    temperature = 126,
};
inline constexpr int windows = 8;

// The board times the pause between two frames.
enum Timer : uint8_t { pauseTimer };

enum ExposureMode : uint32_t { twoExposures = 2, timedByChip = 4 };
enum Option { gainBoost = 1, captureOption = 2 };

// What the black level's register holds for an offset of 0.
inline constexpr int noLevelIn10Bits = 16262, noLevelIn12Bits = 15688;

// The port expander that switches the supplies on most boards.
inline constexpr uint8_t expanderDevice = 0x41;
enum Expander : uint16_t { inputs, outputs, directions = 3 };
// Boards switch the supplies with one line of the expander, or with four. These are read from it while all
// its lines are inputs.
inline constexpr uint8_t wiredForOneLine = 0xF7, wiredForFourLines = 0xF0;

} // namespace chips::cmosis
