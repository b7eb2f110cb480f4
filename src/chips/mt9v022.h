// The registers of the MT9V022: 16 bits each.
#pragma once
#include <cstdint>

namespace chips::mt9v022 {

inline constexpr uint8_t busAddress = 0x48;

enum : uint8_t {
    chipVersion = 0x00,
    columnStart = 0x01, // of the window
    rowStart = 0x02,
    rowCount = 0x03,
    columnCount = 0x04,
    lineBlank = 0x05,
    frameBlank = 0x06,
    chipControl = 0x07, // bit 4: triggers start the frames
    kneeRows1 = 0x08,   // of the exposure, before the first knee point
    kneeRows2 = 0x09,
    shutterControl = 0x0A, // bit 9: one knee point
    shutterRows = 0x0B,
    readMode = 0x0D,     // bits 0, 1: rows 2, 4 to 1; bits 2, 3: columns; bit 4 up-down, bit 5 left-right
    pixelControl = 0x0F, // bit 6: knee points
    toneControl = 0x1C,  // bit 0: gamma
    reference = 0x2C,    // of the converter: a lower voltage is a higher gain
    exposureControl = 0x2F,
    kneeLevel1 = 0x31, // from 31 down to 16
    kneeLevel2 = 0x32,
    gain = 0x35,
    highestGain = 0x36,
    blackControl = 0x47, // bit 0: the manual offset counts
    manualOffset = 0x48,
    rowNoise = 0x70, // bit 5: it is corrected
    darkLevel = 0x72,
    testControl = 0x7F,
    measuredLeft = 0x99, // the window in which the regulators measure
    measuredRight = 0x9A,
    measuredTop = 0x9F,
    measuredBottom = 0xA0,
    wantedBrightness = 0xA5, // of 64
    exposureInterval = 0xA6, // frames between two steps of the regulator
    exposureFilter = 0xA8,
    gainInterval = 0xA9,
    gainFilter = 0xAB,
    regulators = 0xAF, // bit 0: of the exposure, bit 1: of the gain
    measuredPixels = 0xB0,
    reachedGain = 0xBA,
    reachedShutter = 0xBB,
    reachedBrightness = 0xBC,
    highestShutter = 0xBD,
};

// An exposure lasts a row more than the shutter's register says, less these clocks.
inline constexpr int earlyClocks = 255;

// What the codes of the gain amplify by. From 32 on their last bit doesn't count.
constexpr double GainFactor(int code) { return (code < 32 ? code : code & ~1) / 16.0; }

inline constexpr uint16_t version1 = 0x1311, version3 = 0x1313; // of the chip

} // namespace chips::mt9v022
