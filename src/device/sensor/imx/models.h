// What differs between the Sony IMX sensors: one row a model, and one for what a generation has in common.
#pragma once
#include "chips/imx.h"
#include "device/sensor/model.h"
#include "device/sensor/registers.h"
#include <array>
#include <map>

namespace sensor::imx {

using namespace chips::imx;

// ---- Generations

// A code for 8, 4 and 2 lanes to the board.
struct LaneRegister {
    uint16_t address = 0;
    uint8_t mask = 0;
    std::array<uint8_t, 3> codes = {};
};

struct Generation {
    const RegisterPlaces &map;
    Wiring wiring = {Wiring::Transport::Message, {0, 2, 15, 1, 8, 20, 0, 10'000'000}, true};
    LaneRegister lanes[2];
    bool lateTrigger = false;   // to be set when the chip runs
    bool timesExposure = false; // the chip does, not the board
    bool cropsOnBoard = false;  // the chip sends a margin that the board cuts off
    std::span<const Register> globalReset = {}, rollingReset = {}; // of a rolling shutter
    uint8_t settleMs = 10;
    uint8_t timerLines = 25; // that the board adds to a triggered frame
    // A flash for all lines: it begins earlier on boards with a flash that leads, or later, without a
    // trigger, on the newer network boards.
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
    // Some boards make no intermediate ones; extended ones are for applications that want them.
    enum Kind : uint8_t { native, intermediate, extended, networkOnly } kind = native;
    bool operator==(const Clock &) const = default;
};

// The clocks of a sensor for one depth. Besides the native ones the board makes one every 10 MHz, whose line
// is as long as the curve says, in whole steps.
struct ClockPlan {
    struct Point {
        uint16_t mhz, line;
        Clock::Kind kind = Clock::native;
        uint8_t lanes = 0; // 0: as many as the others of its range
    };
    struct Range {
        uint16_t from;
        uint8_t lanes, divider, rate;
    };
    uint8_t depth;
    std::array<Point, 6> points;     // the fastest native one first
    std::array<Range, 4> ranges;     // falling
    std::array<Point, 5> curve = {}; // falling; empty: from native clock to native clock
    uint16_t networkClock = 0;       // the intermediate one that is native on network cameras
};

using ClockTable = std::map<uint32_t, Clock>; // by MHz
ClockTable ClocksOf(const ClockPlan &plan, int lowest, bool network);

// ---- Models

// Lines of a frame that can't belong to the exposure; with the readout: besides those that are read out.
struct Margin {
    int8_t lines;
    bool readout = false;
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

// Their bits of VX_FEATURE_GET_SUPPORTED.
namespace can {
inline constexpr uint32_t stage = VX_FEATURE_CAN_GAIN_STAGE, level = VX_FEATURE_CAN_LEVEL_TRIGGER;
inline constexpr uint32_t all = stage | level | VX_FEATURE_CAN_CAPTURE_OPTION | VX_FEATURE_CAN_BIT_DEPTH;
} // namespace can

// The width that some chips are told again, doubled when the picture is reduced.
enum class OutputWidth : uint8_t { none, unbinned, unreduced, twice };

// The defaults are those of most sensors of the second generation.
struct ImxModel {
    Model common;
    const Generation *generation;
    uint8_t clearIdentityBits = 0; // of the first identity register, beside those of the number

    // Start-up values. A patch replaces some values of its list.
    std::span<const Register> start, startPatch = {};
    std::span<const DepthRegister> depths = {}, depthPatch = {};

    // Pixel clocks, MHz.
    const ClockPlan *tenBits = nullptr, *twelveBits = nullptr;
    uint8_t standardDepth = tenBits ? VX_BIT_DEPTH_10 : VX_BIT_DEPTH_12;
    uint8_t lowestClock = 10;
    bool sharesClocks = false; // a setting brings the fastest clock of 12 bits to those of 10
    struct {
        uint16_t slow = 30, fast = 237, network = 118;
        bool fastIfAny = false; // the fast one only where the board takes any clock, else the slow one
    } clock = {};
    uint16_t slowLimit = 40, fastLimit = 430;
    struct {
        uint8_t plain = 140, other = 99, tenBits = 99, twelveBits = 99;
    } networkLimit = {}; // by what the camera sends
    // Intermediate ones that long exposure brings to every board.
    std::array<uint8_t, 2> longExposureClocks = {};

    // Timing.
    struct {
        double slow = 5, network = 10, fast = 25;
    } frameRate = {};
    struct {
        uint8_t normal = 82, partial = 38, areas = 80, extended = 0;
    } overhead = {}; // lines of a frame beside those that are read out
    Margin free = {8}, triggered = {13}, partial = {13}, globalReset = {0};
    bool longExposureOutlastsReadout = false; // it can't be shorter
    uint8_t triggerOverhead = 0;              // lines
    uint8_t linesToExposure = 0;              // between the shutter's line and the exposure
    uint8_t leastTimer = 11;
    double flashLines = 3, freeFlashLines = 0;                  // until all lines are exposed
    double exposureOffset = 0.01373;                            // ms
    double longestExposure = 1000, longestLongExposure = 30000; // ms
    double longestFrame = 1;                                    // s

    // Picture.
    int skippedStep = 4;           // of the width, while columns are skipped
    uint8_t leastPartialColor = 0; // lines of a partial readout in colour; 0: as many as in mono
    uint32_t monoBinning = 1, subsampling = 1;
    bool monoBinsBothWays = false; // where a board joins its lines; with colours all do
    uint8_t areas = 0;             // that can be read out in one frame
    Size leastArea = {8, 2};
    OutputWidth outputWidth = OutputWidth::none;
    std::span<const uint16_t> formats;

    // Signal.
    std::span<const GainPoint> colorGains = linearColors;
    double mostGain = 0; // not 0: gains grow exponentially, the master gain up to here
    double gainStage = 1.24, longGainStage = 1.36; // the second with long exposure
    uint8_t mostGainStage = 50;                    // percent above 1

    // Features.
    uint32_t features = can::all, missingOnSmallLogic = 0;
    bool secondPlace = false;      // of the lines of a partial readout
    bool partialMirrored = false;  // it may be mirrored
    bool exclusiveOption = false;  // the capture option excludes it, and several areas
    uint16_t partialHeight = 8000; // of its image at most, on the newer network boards
};

std::span<const ImxModel> Models();

} // namespace sensor::imx
