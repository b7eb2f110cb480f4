// What differs between the CCDs behind an AD9895: a row for each model.
#pragma once
#include "device/sensor/ccd/ad9895.h"
#include "device/sensor/model.h"
#include <span>

namespace sensor::icx {

// A pulse within a line. `begin` and `low` count units of `unit` clocks, `high` counts units of `highUnit`
// clocks.
struct Pulse {
    bool inverted = false;
    int begin = 0, unit = 0, high = 0, highUnit = 0, low = 0;
};
using Phases = std::array<Pulse, 4>; // V1 to V4

struct Timing {
    int line; // clocks
    struct {
        int unit, units, more;
    } shiftTime; // unit * units + more: clocks of a line in which the rows move down and no pixel is sent
    struct {
        int dummy, blackBefore, blackAfter, first, last;
    } columns; // first: of the picture; last: of the sensor
    struct {
        int before, all, after, first, last;
    } rows;                           // first and last as with the columns
    Phases transfer, sweep, gateLine; // to read rows, to drop them, and in the line with the gate
    Pulse shutter, gate;              // `begin` of the shutter says where its pulse ends

    int minExtraLines = 0;
    int sweepLines = 2; // a line of the sweep above the area is as long as so many others
    int scaledFrom = 0; // MHz for which the pulses count; at others they keep their times. 0: their clocks
    bool gateInNextLine = false; // the gate opens a line later, unless its pulse goes past the end of a line
    bool reducesFast = false;    // with binning or subsampling all pulses take a third of their time
    // For each factor of the rows, from 1 on.
    std::array<int, 4> gateMasks = {};  // for binning always the first one
    std::array<int, 4> skipsMore = {};  // further rows that are skipped above a subsampled picture
    std::array<bool, 4> binsEarly = {}; // a binned picture begins a line earlier
};

struct IcxModel {
    Model common;
    std::span<const Step> program;           // starts the AD9895
    std::span<const Step> uncalibrated = {}; // typical values, for a camera without a calibration
    Timing timing;

    double frameRate;
    struct {
        int color, mono;
    } minGainCode;
    std::span<const ImageFormat> formats = {};
    uint32_t subsampling = 0, subsamplingKind = 0;
    double longestExposure = 600'000; // ms
    struct {
        int min = 0, max = 0;
    } offsets = {};           // columns by which a file of the user may move the picture (ReadOffset)
    int factoryColumn = 0;    // column of the picture from which the factory's list of hot pixels counts
    int minWidthBinned = 0;   // when four rows become one
    bool retimes = true;      // a newer calibration changes the timing, and the picture comes a column later
    bool repeatsGain = false; // the master gain is also written to its register
    // Where two rows become one, pixels lie a line higher than the area says.
    bool pairsLieHigher = false;
};

std::span<const IcxModel> Models();

} // namespace sensor::icx
