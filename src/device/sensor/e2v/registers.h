// The registers of the e2v sensors. They hold 16 bits, and the board mirrors them in its own.
#pragma once
#include <cstdint>

namespace sensor::e2v {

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
    blackOffsets = 0x38,
    status = 0x3E,
    pixelOptions = 0x3F,
    logBias = 0x46,
    logTiming = 0x47,
    pixelReset = 0x49, // its upper byte is a time that each line needs twice
    scannedRows = 0x75,
};

// The main area and those that take turns with it each have these, from their own address on.
inline constexpr uint16_t areaAddresses[] = {0x0E, 0x1B, 0x24, 0x2D};
enum OfArea : uint16_t {
    exposureLines,
    exposureSteps,
    gainCode = 3,
    firstRow,
    rowCount,
    firstColumn,
    columnCount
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

} // namespace sensor::e2v
