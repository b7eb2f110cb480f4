// The boards that cameras are built on, one row a type. What a board reports of itself isn't here, but in its
// device status and its abilities.
#pragma once
#include <cstdint>

namespace devicedriver {

// How a board is connected: the upper four bits of its type.
namespace interface {
inline constexpr uint8_t usb2 = 0x40, usb3 = 0x60, network = 0x80, talvo = 0xE0, multicast = 0xF0;
}
constexpr uint8_t InterfaceOf(uint8_t boardType) { return boardType & 0xF0; }
constexpr bool IsOnUsb(uint8_t boardType) { return boardType < interface::network; }
inline constexpr uint8_t firstNetworkBoard = 0x80; // it can't send to a group
constexpr bool CanMulticast(uint8_t boardType)
{
    return InterfaceOf(boardType) == interface::network && boardType != firstNetworkBoard;
}

// What a board can do, one bit each. The bit is also the number of the record by which it is told to do so;
// the bits of records that have a struct stand with them, in abilityrecords.h.
namespace ability {
inline constexpr uint32_t colorGains = 0x2, colorMatrix = 0x8;
inline constexpr uint32_t columnBinning = 0x10, lineBinning = 0x20;
inline constexpr uint32_t columnSubsampling = 0x40, lineSubsampling = 0x80;
inline constexpr uint32_t reductions = columnBinning | lineBinning | columnSubsampling | lineSubsampling;
inline constexpr uint32_t balanceArea = 0x100, brightnessArea = 0x200; // in which it measures
inline constexpr uint32_t testImages = 0x400;
inline constexpr uint32_t columnCrop = 0x800, lineCrop = 0x80000;
inline constexpr uint32_t partialReadout = 0x1000;
inline constexpr uint32_t exposureWindows = 0x2000;
inline constexpr uint32_t prescalers = 0x4000;
inline constexpr uint32_t i2cCommand = 0x100000;
inline constexpr uint32_t power = 0x1000000;
inline constexpr uint32_t extendedSequencer = 0x2000000;
// Records of three numbers and of one, whose meaning only the board knows.
inline constexpr uint32_t triple = 0x40000, word = 0x800000;
} // namespace ability

struct BoardKind {
    uint8_t type;
    const char *productLine, *ofSubType5 = productLine; // in the camera's name

    bool lvds = false;              // it takes sensors with serial lanes
    bool newerNetwork = false;      // with the logic of the USB 3 boards, and ranges of clocks of its own
    bool largeLogic = false;        // all that a sensor offers, even without persistent memory
    bool smallLogic = false;        // less of what sensors offer, and a short flash unless it has a memory
    bool persistentMemory = false;  // always; on other boards if their link record says so
    bool memorySwitch = false;      // the memory that its frames pass can be switched off
    bool padsAlternating = false;   // frames of areas that take turns have a header, and two lines more
    bool lines = true;              // it has I/O lines for general purposes
    bool sixLines = false;          // it may have six such lines, and neither reports nor sets their levels
    bool sensorClocksPwm = false;   // some sensors slow its PWM generator down
    bool flashLeads = false;        // its flash begins a little before the exposure
    bool numbersTestImages = false; // it has a fixed set of test images, and takes their numbers
    bool threeCurves = false;       // a table for each colour, which else only USB 3 boards have
    bool reportsDuration = false;   // vx_GetDuration knows it
    bool startsFast = false;    // some sensors open with a faster clock and rate, if its logic is extended
    bool startsSlow = false;    // some sensors open with a lower rate
    bool twinSensors = false;   // it has two sensors, which make one picture side by side
    bool repeatedStart = false; // its I2C bus can be switched to repeated starts
};

BoardKind KindOfBoard(uint8_t type); // a type without a row has the defaults
bool IsBoard(uint8_t type);          // it has a row

} // namespace devicedriver
