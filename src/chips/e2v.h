// The registers of the e2v EV76C560 and EV76C570, and what their bits mean. They hold 16 bits, and the board
// mirrors them in its own.
#pragma once
#include <cstdint>

namespace chips::e2v {

inline constexpr uint8_t device = 20; // on the bus by which the board's sequencer writes the registers

enum Address : uint16_t {
    lineLength = 0x04,
    converter = 0x06,
    readoutMode = 0x07,
    clockPlan = 0x09,
    processing = 0x0A,
    control = 0x0B,
    blanking = 0x0D,
    secondWindow = 0x16, // first row, rows, first column, columns
    scalerSteps = 0x1A,
    greenGains = 0x36,
    blueAndRedGain = 0x37,
    blackOffsets = 0x38, // the upper byte counts for the chip's automatic, the lower one without it
    status = 0x3E,
    pixelOptions = 0x3F,
    logBias = 0x46,
    logTiming = 0x47,
    pixelReset = 0x49, // its upper byte is a time that each line needs twice
    scannedRows = 0x75,
};

// Where the registers of the main area begin, and those of the three areas that take turns with it.
inline constexpr uint16_t areaAddresses[] = {0x0E, 0x1B, 0x24, 0x2D};
// The registers of an area, counted from where they begin.
enum OfArea : uint16_t {
    exposureLines,
    exposureSteps, // fractions of a line; the upper byte: frames in a row, less one
    gainCode = 3,
    firstRow,
    rowCount,
    firstColumn,
    columnCount
};

inline constexpr uint16_t pixelResetAtStart = 0x7676;

// Bits of the line length's register: the length itself, and how the chip reads.
enum LineLength : uint16_t { lineUnits = 0x7FF, narrowReadout = 0x1000, fastReadout = 0x4000 };

// The plans for the chip's own clock.
enum ClockPlan : uint16_t { mhz114 = 0x6125, mhz120 = 0x634F, mhz147 = 0x6361, mhz171 = 0x6371 };

// Where the parts of the readout mode and of the processing begin.
enum ReadoutModeBit {
    logResponse = 0, // four bits
    testPattern = 4, // two bits: diagonal, columns, rows
    mirrorsRows = 6,
    mirrorsColumns = 7,
    scansLine = 8,
    findsBlackLevel = 9,
    seesColors = 10,
};
enum ProcessingBit {
    bins = 0,
    appliesGamma = 4,
    correctsHotPixels = 5,
    alternates = 7,
    alternatingCount = 12, // two bits: areas besides the main one
    stepDivider = 14,      // two bits: how often a line's units are halved to get the steps of its exposure
};

enum Control : uint32_t {
    standby = 0x01,
    freeRunning = 0x02,
    video = 0x04,
    globalStart = 0x10,
    rolling = 0x20,
    onTrigger = 0x100,
};
enum Status : uint32_t { busy = 0x40, ready = 0x80 };

// The bit that makes the picture white.
struct RegisterBit {
    uint16_t address, mask;
};
inline constexpr RegisterBit white560{0x7B, 0x0004}, white570{0x77, 0x1000};

// Registers in the logic of a board with two sensors.
namespace twins {
inline constexpr uint32_t logicArea = 4;
enum : uint32_t {
    linkStatus = 0x0A090000,
    linkControl = 0x0A090004,
    joiner = 0x0A0A0004,
    output = 0x0A0B0004,
    frames = 0xF0000062,
    input = 0xF0000084,
};
inline constexpr uint32_t linksOn = 0xF;  // of the link control
inline constexpr uint32_t linksUp = 0xC0; // of the link status
} // namespace twins

} // namespace chips::e2v
