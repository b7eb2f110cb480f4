// The registers of the older Micron sensors, except for the MT9V022 and MT9J001: 16 bits each. Where a
// line names chips, only these have the register.
#pragma once
#include <cstdint>

namespace chips::micron {

inline constexpr uint8_t busAddress = 0x5D; // of most chips
inline constexpr uint8_t addressOfV403 = 0x5C, addressOfP001 = 0x48;

enum : uint8_t {
    chipVersion = 0x00,
    rowStart = 0x01, // of the window
    columnStart = 0x02,
    rowCount = 0x03,
    columnCount = 0x04,
    lineBlank = 0x05,
    frameBlank = 0x06,
    outputControl = 0x07,
    shutterRows = 0x09,
    clockControl = 0x0A, // MT9P001
    restartFrame = 0x0B, // bit 0 clears itself; with bit 1 the chip waits at the start of a frame
    resetChip = 0x0D,
    readOptions = 0x1E,
    readMode = 0x20,
    signalControl = 0x22, // MT9M131: without bit 8 the picture is black
    rowMode = 0x22,       // MT9T001, MT9P001: bits 0 to 2 skip, bits 4 and 5 bin
    columnMode = 0x23,    // MT9T001, MT9P001: has the bits of the row mode
    green1Gain = 0x2B,
    blueGain = 0x2C,
    redGain = 0x2D,
    green2Gain = 0x2E,
    processorGain = 0x2F, // MT9D131, MT9M131: writes the four gains
    pedestal = 0x30,      // MT9D131, MT9M131
    globalReset = 0x30,   // MT9P001
    testValue = 0x32,
    blackTest = 0x32,  // MT9D131: with bit 15 the picture is black
    globalGain = 0x35, // writes the four gains
    analogBias = 0x38, // MT9D131
    darkLevel = 0x3C,  // MT9T001: with 0 the picture is black
    fineGain = 0x41,   // MT9D131, MT9M131
    boost1 = 0x42,     // chips without a processor: with boost2 it amplifies all colours
    boost2 = 0x43,
    blackOffset = 0x49,
    darkBias = 0x4E,     // MT9M001: with 0xFF the picture is white
    blackControl = 0x62, // bit 0: the manual offsets count
    testPattern = 0xA0,  // MT9P001: bit 0 turns it on, bits 3 to 6 choose it
    testGreen = 0xA1,    // MT9P001
    testRed = 0xA2,      // MT9P001
    testBlue = 0xA3,     // MT9P001
    testBarWidth = 0xA4, // MT9P001
    pageChoice = 0xF0,   // MT9D131, MT9M131
};
// The registers of the manual offsets, one for each pixel of a Bayer cell.
inline constexpr uint8_t manualOffsets[] = {0x60, 0x61, 0x63, 0x64};

// Bits of the output control.
inline constexpr uint16_t holdsChanges = 0x01, readsOut = 0x02, showsBlack = 0x04, showsValue = 0x40;

// What the fine gain of the MT9D131 and MT9M131 holds, from the least step on.
inline constexpr uint8_t fineGains[] = {0xD7, 0xC7, 0xC8, 0xB8, 0xB9, 0xA9, 0xAA, 0x9A, 0x9B};

// Registers that the MT9V403 has in places of its own.
namespace v403 {
enum : uint8_t {
    blackControl = 0x0D, // bit 1: the offset counts
    beginFrame = 0x0E,
    blackOffset = 0x17, // bit 6: it is negative
    blueGain = 0x2B,
    green2Gain = 0x2C,
    green1Gain = 0x2D,
    redGain = 0x2E,
};
}

} // namespace chips::micron
