// The registers of the MT9P111, and the variables of its processor, which begin at 0x8000. Values have two
// bytes, the high one first, or one where the line says so.
#pragma once
#include <cstdint>

namespace chips::mt9p111 {

inline constexpr uint8_t busAddress = 0x3C;
inline constexpr uint8_t thermometerAddress = 0x36; // of the converter beside the chip

enum : uint16_t {
    pll = 0x0010,
    outputDividers = 0x0012,
    pllControl = 0x0014,
    clockControl = 0x0016,
    standbyControl = 0x0018,
    resetControl = 0x001A,
    dividers = 0x002A,
    motor = 0x0620,
    variableAccess = 0x098E,
    frameLines = 0x300A,
    lineClocks = 0x300C,
    shutterNow = 0x3012,
    holdChanges = 0x3022,
    stages = 0x3210, // bit 3: the correction of the lens's shading; bit 7: gamma
    effectMode = 0x3348,
    sepiaTint = 0x334A,
    blackLevel = 0x337E,
    outputInterface = 0x3C00,
    quantizer = 0x3C46, // of the JPEG encoder
    encoderDivider = 0x3CA4,

    regulating = 0x8402, // bit 0
    command = 0x8404,    // one byte; 0 again when the processor has obeyed
    reference = 0xA409,  // one byte
    longestShutter = 0xA81A,
    highestGain = 0xA820,
    regulatedShutter = 0xA83A,
    redRatio = 0xAC04,          // one byte
    blueRatio = 0xAC05,         // one byte
    balanceSaturation = 0xAC0E, // one byte
    searchStatus = 0xB000,
    searchTrigger = 0xB006, // one byte
    focusZones = 0xB008,    // four words: the weights, with the last zone first
    focusWindow = 0xB854,   // four bytes
    saturation = 0xBC56,    // one byte
    sharpening = 0xBC6A,    // one byte
    windowEdges = 0xC83A,   // first and last pixel: each row, then column
    mirrors = 0xC850,       // one byte; bit 0 left-right, bit 1 up-down
    nextFrameLines = 0xC860,
    nextDividers = 0xC866,
    nextLineClocks = 0xC86A,
    outputSize = 0xC8AA, // width, then height
    zoomLimit = 0xC8B4,  // percent
    reportedShutter = 0xC8D6,
    analogGain = 0xC8DA,
    digitalGain = 0xC8E4, // 128: as it is
    zoom = 0xDC18,        // percent
};

// The processor has several states, and keeps these modes for each of them: in variables of one byte.
inline constexpr uint16_t exposureModes[] = {0x840E, 0x8416, 0x841E};
inline constexpr uint16_t balanceModes[] = {0x8410, 0x8418, 0x8420, 0x8438};
inline constexpr uint16_t focusModes[] = {0x8419, 0x8439};

// The processor has two sets of variables for the readout. The second set lies this far after the first.
inline constexpr uint16_t toSecond = 0x38;

inline constexpr uint32_t bypassesPll = 0x0001, pllLocked = 0x8000;   // bits of the PLL's control
inline constexpr uint32_t encoder = 0x0400;                           // of the clock and of the reset control
inline constexpr uint32_t asksForStandby = 0x0003, standsBy = 0x4000; // of the standby control
inline constexpr uint32_t searchFound = 0x10;                         // of the search's status

// Bits of the motor's register.
inline constexpr int positionShift = 6;
inline constexpr uint32_t motorOn = 0x8000, positionBits = 0xFF << positionShift;

} // namespace chips::mt9p111
