// What differs between the CCDs behind an AD9895: one row a model.
#pragma once
#include "device/sensor/ccd/ad9895.h"
#include "device/sensor/model.h"
#include <span>

namespace sensor::icx {

// A signal within a line. Begin and low time count units of so many clocks, the high time units of its own.
struct Pulse {
    bool inverted = false;
    int begin = 0, unit = 0, high = 0, highUnit = 0, low = 0;
};
using Phases = std::array<Pulse, 4>; // V1 to V4

struct Timing {
    int line; // clocks
    struct {
        int unit, units, more;
    } shiftTime; // of a line, while the rows move down and no pixel comes
    struct {
        int dummy, blackBefore, blackBehind, first, last;
    } columns; // the first is the picture's, the last the sensor's
    struct {
        int before, all, behind, first, last;
    } rows;
    Phases transfer, sweep, gateLine; // move rows to read them, to drop them, and while the gate is open
    Pulse shutter, gate;              // the shutter's begin is its end

    int leastExtraLines = 0;
    int sweepLines = 2;          // a line of the sweep before the picture is as long as so many others
    int scaledFrom = 0;          // MHz; the pulses then keep their times at other clocks
    bool gateInNextLine = false; // and the other way round where it goes past the line's end
    bool reducesFast = false;    // all pulses then take a third of their time
    // By the factor of the rows, less one.
    std::array<int, 4> gateMasks = {}; // binning has the first
    std::array<int, 4> skipsMore = {}; // rows, before a subsampled picture
    std::array<bool, 4> binsEarly = {};
};

struct IcxModel {
    Model common;
    std::span<const Step> program; // starts the chip
    Timing timing;

    double frameRate;
    struct {
        int color, mono;
    } leastGainCode;
    std::span<const ImageFormat> formats = {};
    uint32_t subsampling = 0, subsamplingKind = 0;
    double longestExposure = 600'000; // ms
    struct {
        int least = 0, most = 0;
    } offsets = {};           // columns by which a file may move the picture
    int factoryColumn = 0;    // of the picture, with which the factory's list of hot pixels begins
    int leastWidthBinned = 0; // four rows to one
    bool retimes = true;      // with a newer calibration, and its picture then comes a column later
    bool repeatsGain = false; // in its registers
};

std::span<const IcxModel> Models();

} // namespace sensor::icx
