// The registers of the MT9J001: bytes. Most values take two, the high one first.
#pragma once
#include <cstdint>

namespace chips::mt9j001 {

inline constexpr uint8_t busAddress = 0x10;

enum : uint16_t {
    identity = 0x0000,
    revision = 0x0002, // one byte
    holdChanges = 0x0104,
    pixelDivider = 0x0300,
    systemDivider = 0x0302,
    inputDivider = 0x0304,
    multiplier = 0x0306,
    linkPixelDivider = 0x0308,
    linkSystemDivider = 0x030A,
    sentWidth = 0x034C,
    sentHeight = 0x034E,
    scalerMode = 0x0400, // 2: it is on
    scale = 0x0404,      // in 16ths
    windowTop = 0x3002,
    windowLeft = 0x3004,
    windowBottom = 0x3006,
    windowRight = 0x3008,
    frameLength = 0x300A,
    lineLength = 0x300C,
    shutterRows = 0x3012,
    control = 0x301A,
    lowControl = 0x301B, // the byte with the bit for streaming
    blackLevel = 0x301E,
    placeHold = 0x3022, // one byte: triggered frames take a new window with the next one
    readMode = 0x3040,
    green1Gain = 0x3056,
    blueGain = 0x3058,
    redGain = 0x305A,
    green2Gain = 0x305C,
    outputControl = 0x306E, // how steep the edges are, and how smooth the scaler
    testPattern = 0x3070,
    testRed = 0x3072,
    testGreen1 = 0x3074,
    testBlue = 0x3076,
    testGreen2 = 0x3078,
    timerStart = 0x3160, // of the exposure with a global shutter
    timerEndLow = 0x3166,
    timerEndHigh = 0x3168,
};

inline constexpr uint16_t ownIdentity = 0x2C01;
inline constexpr uint32_t streams = 0x04; // in the control register

} // namespace chips::mt9j001
