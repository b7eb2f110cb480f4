// What differs between the Sony IMX sensors: a row for each model, and one for each generation.
#pragma once
#include "chips/imx.h"
#include "device/sensor/model.h"
#include "device/sensor/registers.h"
#include <array>
#include <map>

namespace sensor::imx {

using namespace chips::imx;

// ---- Generations

// A register that says how many lanes the chip uses. It has a code each for 8, 4 and 2 lanes.
struct LaneRegister {
    uint16_t address = 0;
    uint8_t mask = 0;
    std::array<uint8_t, 3> codes = {};
};

struct Generation {
    const RegisterPlaces &map;
    Wiring wiring = {Wiring::Transport::Message, SerialBus(20, 15, 8, 10'000'000), true};
    LaneRegister lanes[2];
    bool lateTrigger = false;   // the trigger mode is set once the chip runs
    bool timesExposure = false; // the chip times triggered exposures, in place of the board
    bool cropsOnBoard = false;  // the chip sends a margin that the board cuts off
    std::span<const Register> globalReset = {}, rollingReset = {}; // switch Prop::GlobalShutter on and off
    uint8_t settleMs = 10;                                         // after a start
    uint8_t timerLines = 25; // lines that the board adds to a triggered frame
    // How the flash differs between boards. It leads: boards with BoardKind::flashLeads have to begin it
    // earlier. It lags: without a trigger, newer network boards begin it later.
    bool flashLeads = false, flashLags = false;
};

// ---- Pixel clocks

struct Clock {
    uint16_t mhz = 0;
    uint16_t line = 0;   // its length in clocks of 74 MHz
    uint8_t depth = 0;   // of the samples: VX_BIT_DEPTH_...
    uint8_t lanes = 0;   // to the board
    uint8_t divider = 0; // of the lanes' clock
    uint8_t rate = 0;    // class of the lanes: 1, 2 or 4
    // Native clocks are the chip's own, intermediate ones are made by the board. Extended ones are only on
    // offer with Prop::ExtendedClocks.
    enum Kind : uint8_t { native, intermediate, extended, networkOnly } kind = native;
    bool operator==(const Clock &) const = default;
};

// The clocks of a sensor for one depth of its samples. Besides the native ones the board makes an
// intermediate one every 10 MHz. The length of its line lies on the curve, rounded to whole steps.
struct ClockPlan {
    struct Point {
        uint16_t mhz, line;
        Clock::Kind kind = Clock::native;
        uint8_t lanes = 0; // 0: as many as its range says
    };
    struct Range {
        uint16_t from;
        uint8_t lanes, divider, rate;
    };
    uint8_t depth;
    std::array<Point, 6> points;     // the fastest native one first
    std::array<Range, 4> ranges;     // the fastest first
    std::array<Point, 5> curve = {}; // the fastest first; empty: the same points
    uint16_t networkClock = 0;       // an intermediate clock that counts as native on network cameras
};

using ClockTable = std::map<uint32_t, Clock>; // by MHz
ClockTable ClocksOf(const ClockPlan &plan, int lowest, bool network);

// ---- Models

// Lines of a frame that can't belong to the exposure.
struct Margin {
    int8_t lines;
    bool readout = false; // the lines that are read out can't either
};

struct DepthRegister {
    uint16_t address;
    uint8_t tenBits, twelveBits;
};

struct GainPoint {
    int gain;
    double factor;
};
inline constexpr GainPoint linearColors[] = {{0, 1}, {100, 5}};

// Some chips are told the width a second time. They want it as it is while the picture is unbinned, or
// unreduced, and doubled otherwise; with `twice` always doubled.
enum class OutputWidth : uint8_t { none, unbinned, unreduced, twice };

// The defaults are those of most sensors of the second generation.
struct ImxModel {
    Model common;
    const Generation *generation;
    uint8_t clearIdentityBits = 0; // of the first identity register, besides those of the number

    // Values that the chip is started with. A patch replaces some values of the list before it.
    std::span<const Register> start, startPatch = {};
    std::span<const DepthRegister> depths = {}, depthPatch = {};

    // Pixel clocks, MHz.
    const ClockPlan *tenBits = nullptr, *twelveBits = nullptr;
    uint8_t standardDepth = tenBits ? VX_BIT_DEPTH_10 : VX_BIT_DEPTH_12;
    uint8_t lowestClock = 10;
    bool sharesClocks = false; // a setting brings the fastest clock of 12 bits to those of 10
    struct {
        uint16_t slow = 30, fast = 237, network = 118;
        bool fastIfExtended = false; // the fast one only with extended logic, else the slow one
    } clock = {};
    uint16_t slowLimit = 40, fastLimit = 430;
    struct {
        uint8_t plain = 140, other = 99, tenBits = 99, twelveBits = 99;
    } networkLimit = {}; // by the colour mode
    // Intermediate clocks that network cameras have with long exposure.
    std::array<uint8_t, 2> longExposureClocks = {};

    // Timing.
    struct {
        double slow = 5, network = 10, fast = 25;
    } frameRate = {};
    struct {
        uint8_t normal = 82, partial = 38, areas = 80, extended = 0;
    } overhead = {}; // lines of a frame besides those of the area
    Margin free = {8}, triggered = {13}, partial = {13}, globalReset = {0};
    bool longExposureOutlastsReadout = false;  // long exposures can't be shorter than the readout
    uint8_t triggerOverhead = 0;               // lines by which a triggered frame is longer
    uint8_t minTimer = 11;                     // lines that the board's timer can count
    double flashLines = 3, freeFlashLines = 0; // by which the flash waits, with and without a trigger
    double longestExposure = 1000, longestLongExposure = 30000; // ms
    double longestFrame = 1;                                    // s

    // Picture.
    int skippedStep = 4;         // step of the width while columns are skipped
    uint8_t minPartialColor = 0; // least lines of a partial readout in colour; 0: as for any picture
    uint32_t monoBinning = 1, subsampling = 1;
    bool monoBinsBothWays = false; // where the board bins lines it also bins columns; with colours all do
    uint8_t areas = 0;             // entries of a list of areas for one frame; 0: it takes none
    Size minArea = {8, 2};
    OutputWidth outputWidth = OutputWidth::none;
    std::span<const uint16_t> formats;

    // Signal.
    std::span<const GainPoint> colorGains = linearColors;
    double maxGain = 0; // not 0: all gains grow exponentially, and the master gain up to this factor
    double gainStage = 1.24, longGainStage = 1.36; // a further factor, without and with long exposure
    uint8_t maxGainStage = 50;                     // percent above 1 that applications may set; 0: none

    // Features.
    bool secondPlace = false;      // a partial readout may take lines from two places
    bool partialMirrored = false;  // a mirrored picture may become a partial readout; the conversion mirrors
    bool exclusiveOption = false;  // the capture option excludes partial readout and several areas
    uint16_t partialHeight = 8000; // greatest height of a partial readout's image on newer network boards
};

std::span<const ImxModel> Models();

} // namespace sensor::imx
