// What differs between the older Micron sensors: a row for each model. Their registers have 16 bits.
#pragma once
#include "chips/micron.h"
#include "device/sensor/linetiming.h"
#include "device/sensor/registers.h"

namespace sensor {
class MicronSensor;
}

namespace sensor::micron {

// In lists of registers the upper byte of an address is its page. noRegister stands for a pause.
inline constexpr uint16_t page1 = 0x100, noRegister = 0xFFFF;
constexpr Register Pause(uint32_t ms) { return {noRegister, ms}; }

// Bits of a register.
struct Field {
    uint8_t address = 0;
    uint16_t mask = 0; // 0: the chip has no such field
};

struct Switch {
    Field field;
    uint16_t off = 0, on = field.mask;
};

// Fields that the MT9D001, MT9M001, MT9T001 and MT9P001 have in common.
inline constexpr Field holdBit{chips::micron::outputControl, chips::micron::holdsChanges};
inline constexpr Switch triggerBit{{chips::micron::readOptions, 0x0100}};

// ---- The window

// One way in which the chip reads columns or rows.
struct Reading {
    enum Kind : uint8_t { plain, binned, skipped } kind;
    uint8_t factor;
    std::array<uint16_t, 2> codes;             // for Direction::modes
    int first, extra;                          // added to the place and to the size on the sensor
    int align = 1;                             // the window begins at a multiple of this
    std::optional<PixelShift> colorShift = {}; // of hot pixels, in place of the model's
};

// How the chip reads its columns, or its rows.
struct Direction {
    uint8_t place, size; // registers
    std::array<Field, 2> modes;
    std::span<const Reading> readings; // one of them is plain
    bool holdsEnd = false;             // the register `size` holds the end of the window
    bool wholeCells = false;           // a window that begins within a reduced cell has all of it
    // Corrects the start of a binned window, which also depends on whether the picture is mirrored.
    int (*adjust)(int place, int binned, bool mirrored) = nullptr;
};

struct Line {
    int clocks; // its length
    int blank;  // the value for the register lineBlank
};

// ---- Pixel clocks, MHz

// The clocks on some types of board. f is the factor by which the chip bins or subsamples columns.
struct BoardClocks {
    uint8_t firstBoard, lastBoard;     // types
    uint32_t min, minPerFactor;        // with f above 1 at least f * minPerFactor
    uint32_t max, maxPerFactor, limit; // max + f * maxPerFactor, up to the limit
    uint32_t standard;
    // If ids are named, the row is only for them. Their cameras only make clocks in these steps, even if
    // settings unlock higher ones.
    std::array<uint16_t, 2> ids = {};
    uint32_t step = 1;
};

// The types of board on which many of these sensors work.
inline constexpr uint8_t firstBoards[] = {0x40, 0x41, 0x42, 0x80, 0x81, 0x84, 0x86};

// ---- Gains

// The gain registers of most chips.
inline constexpr std::array<uint8_t, 4> colorGains{chips::micron::redGain, chips::micron::green1Gain,
                                                   chips::micron::green2Gain, chips::micron::blueGain};

// From the gain `from` on the code begins with `code`, and grows by one every `steps` gains, up to `last`.
struct GainRun {
    int from;
    double steps;
    uint16_t code, last;
};

struct GainRegisters {
    std::span<const GainRun> runs = {}; // none: the code is the gain, and the row's signal function writes it
    double (*factor)(int code) = nullptr;
    uint8_t master = 0; // register; 0: a mono sensor has its gain in all four registers for colours
    // Registers for red, green twice, and blue. Colour sensors use them in place of `master`. 0: the board
    // amplifies colours.
    std::array<uint8_t, 4> colors = {};
    Amplification (*factors)(const Sensor &chip, int gain) = nullptr; // in place of `factor`
};

// ---- Black level and test images

// What the black level that the chip finds depends on.
struct Darkness {
    uint32_t testImage;
    bool automatic;
    bool operator==(const Darkness &) const = default;
};

using Calibration = std::array<uint8_t, 40>;                      // as the factory has left it in the camera
Calibration ReadCalibration(CDriver &driver, uint8_t minVersion); // only zeros: there is none

// ---- Models

struct MicronModel {
    Model common;
    uint8_t bus;                     // address of the chip
    std::span<const Register> start; // after a reset
    void (*prepare)(const MicronSensor &sensor, Board &board, RegisterCache &chip) = nullptr; // after `start`
    std::span<const Register> stop = {}; // before standby
    bool paged = false;                  // registers lie on several pages
    Field hold = {};                     // while it is set the chip keeps changes back
    Switch trigger = {};
    // What happens after a new clock or trigger.
    struct {
        std::span<const Register> writes = {}; // begin a frame
        bool triggeredToo = true;              // also after the trigger was switched on
        // For how many frames the board waits.
        uint32_t afterClock = 0, afterTrigger = 0;
        bool rearmsBoard = false; // on USB, when frames come without triggers
        // How many ms to wait, unless the chip is being started.
        uint32_t (*pause)(uint32_t frameMs, bool newTrigger) = nullptr;
    } restart = {};

    Direction columns, rows;
    uint8_t binningKind = 0, subsamplingKind = 0;
    std::span<const ImageFormat> formats = {};

    std::span<const BoardClocks> clocks;  // the first row that fits counts
    std::span<const uint8_t> boards = {}; // types of board that the sensor works on; empty: all in `clocks`
    uint32_t unlockedClock = 60;          // the highest with the setting UnlockMaxPclk
    uint32_t boardClocks = 1;             // the board's clock is so many times the pixel clock

    double frameRate;
    // For `safe` see UsesSafeTiming.
    Line (*line)(const ChipGeometry &picture, bool safe);
    // LineTiming::overheadLines: usually, and while rows are binned or subsampled.
    int overheadLines = 0, overheadLinesReduced = overheadLines;
    struct {
        uint8_t address = chips::micron::frameBlank;
        int min, minSafe = min, max;
        std::optional<int> triggered = {}; // the register's value while triggers start the frames
        LineTiming::Rounding rounding = LineTiming::down;
        bool minIfTriggered = false; // while triggers start the frames, the frame rate is the highest
    } blank;
    struct {
        uint8_t address = chips::micron::shutterRows;
        int min = 1;
        // The longest exposure has the lines of the area and the blanking, and `more`. Where freeMore
        // (without a trigger) or triggeredMore is set, it has the lines of the area and that number, without
        // the blanking.
        int more = 0;
        std::optional<int> freeMore = {}, triggeredMore = freeMore;
        // n lines expose for the time of n + moreLines lines, less earlyClocks.
        int moreLines = 0, earlyClocks = 0;
        LineTiming::Rounding rounding = LineTiming::down;
    } shutter;
    struct {
        int lines = 0, usbUs = 0, networkUs = 0;
    } flashOffset = {}; // of a rolling shutter, with a trigger

    GainRegisters gains;
    std::span<const Switch> boost = {}, gamma = {};
    bool boostsColors = false; // `signal` adds a boost to the colour gains, which mono sensors lack
    // Adds the registers for black level and test images.
    void (*signal)(const MicronSensor &sensor, RegisterBatch &batch) = nullptr;
    // Lets the chip find its black level again. `before` is what it was found for last; nothing: the chip was
    // reset.
    void (*relevel)(const MicronSensor &sensor, std::optional<Darkness> before,
                    RegisterCache &chip) = nullptr;
    uint8_t calibrationVersion = 0; // the oldest that is used; 0: cameras have no calibration
    // Whether the automatic black level is off by default, as the calibration makes up for it.
    bool (*isCalibrated)(const Calibration &record) = nullptr;
    bool onlyAutomaticBlackLevel = false;

    std::span<const Field> extended = {}; // registers that applications may reach, by their number here
};

} // namespace sensor::micron
