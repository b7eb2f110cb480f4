// What differs between the older Micron sensors: one row a model. Their registers have 16 bits.
#pragma once
#include "chips/micron.h"
#include "device/sensor/linetiming.h"
#include "device/sensor/registers.h"

namespace sensor {
class MicronSensor;
}

namespace sensor::micron {

// In lists of registers the upper byte of an address is the page.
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

// Of the MT9D001, MT9M001, MT9T001 and MT9P001.
inline constexpr Field holdBit{chips::micron::outputControl, chips::micron::holdsChanges};
inline constexpr Switch triggerBit{{chips::micron::readOptions, 0x0100}};

// ---- The window

// One way in which the chip reads a direction.
struct Reading {
    enum Kind : uint8_t { plain, binned, skipped } kind;
    uint8_t factor;
    std::array<uint16_t, 2> codes;             // for the mode fields of the direction
    int first, extra;                          // added to the place and to the size on the sensor
    int align = 1;                             // the window begins at a multiple of it
    std::optional<PixelShift> colorShift = {}; // of hot pixels, in place of the model's
};

struct Direction {
    uint8_t place, size; // registers
    std::array<Field, 2> modes;
    std::span<const Reading> readings; // the plain one among them
    bool tellsEnd = false;             // the second register counts from the sensor's edge
    // Moves the begin of a window that is binned by a factor; the conversion may mirror it.
    int (*adjust)(int place, int binned, bool mirrored) = nullptr;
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

inline constexpr uint8_t firstBoards[] = {0x40, 0x41, 0x42, 0x80, 0x81, 0x84, 0x86};

// ---- Gains

// Registers of most chips.
inline constexpr std::array<uint8_t, 4> colorGains{chips::micron::redGain, chips::micron::green1Gain,
                                                   chips::micron::green2Gain, chips::micron::blueGain};

// From this gain on the code grows by one for so many steps, up to the last.
struct GainRun {
    int from;
    double steps;
    uint16_t code, last;
};

struct GainRegisters {
    std::span<const GainRun> runs = {}; // none: the code is the gain, and the row's signal function writes it
    double (*factor)(int code) = nullptr;
    uint8_t master = 0; // 0: a mono sensor has its gain in all of the next
    // Red, green twice, blue. A colour sensor with them has no master gain; without, the board amplifies.
    std::array<uint8_t, 4> colors = {};
    Amplification (*factors)(const Sensor &chip, int gain) = nullptr; // where one code doesn't tell them
};

// ---- Black level and test images

// On what the black level depends that the chip finds.
struct Darkness {
    uint32_t testImage;
    bool automatic;
    bool operator==(const Darkness &) const = default;
};

using Calibration = std::array<uint8_t, 40>; // as the factory has left it in the camera
Calibration ReadCalibration(CDriver &driver, uint8_t leastVersion); // zeros: there is none

// ---- Models

struct MicronModel {
    Model common;
    uint8_t bus;                     // address of the chip
    std::span<const Register> start; // after a reset
    void (*prepare)(const MicronSensor &sensor, Board &board, RegisterCache &chip) = nullptr; // after these
    std::span<const Register> stop = {}; // before standby
    bool paged = false;
    Field hold = {}; // while it is set the chip keeps changes back
    Switch trigger = {};
    // After a new clock or trigger.
    struct {
        std::span<const Register> writes = {}; // they begin a frame
        bool triggeredToo = true;
        // So many frames the board is told to wait.
        uint32_t afterClock = 0, afterTrigger = 0;
        bool rearmsBoard = false; // on USB, when frames come by themselves
        uint32_t (*pause)(uint32_t frameMs, bool newTrigger) = nullptr; // of a chip that was running
    } restart = {};

    Direction columns, rows;
    uint8_t binningKind = 0, subsamplingKind = 0;
    std::span<const ImageFormat> formats = {};

    std::span<const BoardClocks> clocks;  // the first that fits
    std::span<const uint8_t> boards = {}; // the only ones among these; none: all
    uint32_t unlockedClock = 60;          // the highest with the setting UnlockMaxPclk
    uint32_t boardClocks = 1;             // for each pixel clock

    double frameRate;
    // Safe: at the timing levels 1 and 2.
    Line (*line)(const Share &picture, bool safe);
    int beside = 0,
        besideReduced = beside; // lines of a frame beside the picture's: usually; while lines are reduced
    struct {
        uint8_t address = chips::micron::frameBlank;
        int least, leastSafe = least, most;
        std::optional<int> triggered = {}; // what stands there while a trigger starts each frame
        LineTiming::Rounding rounding = LineTiming::down;
        bool leastIfTriggered = false; // the frame rate is then the highest
    } blank;
    struct {
        uint8_t address = chips::micron::shutterRows;
        int least = 1;
        // The most lines are those of the area, the blanking and so many more; or else without the blanking.
        int more = 0;
        std::optional<int> freeMore = {}, triggeredMore = freeMore;
        int moreLines = 0, earlyClocks = 0; // n lines expose for n + moreLines line times less earlyClocks
        LineTiming::Rounding rounding = LineTiming::down;
    } shutter;
    struct {
        int lines = 0, usbUs = 0, networkUs = 0;
    } flashOffset = {}; // of a rolling shutter, with a trigger

    GainRegisters gains;
    std::span<const Switch> boost = {}, gamma = {};
    // What no number can say: black level, test images.
    void (*signal)(const MicronSensor &sensor, RegisterBatch &batch) = nullptr;
    // Lets the chip find its black level again; nothing was before a reset.
    void (*relevel)(const MicronSensor &sensor, std::optional<Darkness> before,
                    RegisterCache &chip) = nullptr;
    uint8_t calibrationVersion = 0; // the oldest that counts; 0: there is none to read
    bool (*isCalibrated)(const Calibration &record) = nullptr; // so that it needs no automatic black level
    bool onlyAutomaticBlackLevel = false;

    std::span<const Field> extended = {}; // that applications may reach
};

} // namespace sensor::micron
