// What differs between the older Micron sensors: one row a model. Their registers have 16 bits.
#pragma once
#include "device/sensor/linetiming.h"
#include "device/sensor/registers.h"

namespace sensor::micron {

// Bits of a register.
struct Field {
    uint8_t address = 0;
    uint16_t mask = 0; // 0: the chip has no such field
};

struct Switch {
    Field field;
    uint16_t off = 0, on = field.mask;
};

// ---- The window

// One way in which the chip reads a direction.
struct Reading {
    enum Kind : uint8_t { plain, binned, skipped } kind;
    uint8_t factor;
    std::array<uint16_t, 2> codes; // for the mode fields of the direction
    int first, extra;              // added to the place and to the size on the sensor
};

struct Direction {
    uint8_t place, size; // registers
    std::array<Field, 2> modes;
    std::span<const Reading> readings; // the plain one among them
    bool tellsEnd = false;             // the second register counts from the sensor's edge
};

struct Line {
    int clocks; // that it takes
    int blank;  // for register 5
};

// ---- Pixel clocks, MHz

// With f as the factor by which the chip reduces a line.
struct BoardClocks {
    uint8_t firstBoard, lastBoard;       // types
    uint32_t least, leastPerFactor;      // a reduced line needs f times the second
    uint32_t most, mostPerFactor, limit; // most + f * mostPerFactor, up to the limit
    uint32_t standard;
    // Only for these ids, whose cameras make no clocks but these steps, whatever the settings unlock.
    std::array<uint16_t, 2> ids = {};
    uint32_t step = 1;
};

// ---- Gains

// From this gain on the code grows by one for so many steps, up to the last.
struct GainRun {
    int from;
    double steps;
    uint16_t code, last;
};

struct GainRegisters {
    std::span<const GainRun> runs; // none: the code is the gain, and the row's signal function writes it
    double (*factor)(int code);
    uint8_t master = 0;
    // Red, green twice, blue. A colour sensor with them has no master gain; without, the board amplifies.
    std::array<uint8_t, 4> colors = {};
};

// ---- Models

struct MicronModel {
    Model common;
    uint8_t bus;                     // address of the chip
    std::span<const Register> start; // after a reset
    Field hold = {};                 // while it is set the chip keeps changes back
    Switch trigger = {};

    Direction columns, rows;
    uint8_t binningKind = 0, subsamplingKind = 0;
    std::span<const ImageFormat> formats = {};

    std::span<const BoardClocks> clocks; // the first that fits
    uint32_t unlockedClock = 60;         // the highest with the setting UnlockMaxPclk
    uint32_t boardClocks = 1;            // for each pixel clock

    double frameRate;
    // Safe: at the timing levels 1 and 2.
    Line (*line)(const Share &picture, bool safe);
    int beside = 0, besideReduced = beside; // lines of a frame; the latter while lines are reduced
    struct {
        uint8_t address = 0x06;
        int least, leastSafe = least, most;
        std::optional<int> triggered = {}; // what stands there while a trigger starts each frame
        LineTiming::Rounding rounding = LineTiming::down;
    } blank;
    struct {
        uint8_t address = 0x09;
        int least = 1;
        // The most lines are those of the area, the blanking and so many more; or else without the blanking.
        int more = 0;
        std::optional<int> freeMore = {}, triggeredMore = freeMore;
        int lateLines = 0, earlyClocks = 0; // n lines expose for n + lateLines line times less earlyClocks
        LineTiming::Rounding rounding = LineTiming::down;
    } shutter;
    struct {
        int lines = 0, usbUs = 0, networkUs = 0;
    } flashOffset = {}; // of a rolling shutter, with a trigger

    GainRegisters gains;
    std::span<const Switch> boost = {}, gamma = {};
    // What no number can say: black level, test images.
    void (*signal)(const Setup &settings, RegisterBatch &batch) = nullptr;

    std::span<const Field> extended = {}; // that applications may reach
};

} // namespace sensor::micron
