// A frame of a CCD behind an AD9895, as pure arithmetic. Its lines come in this order:
//
//   lines until the gate has moved the charges | one more line | a sweep that drops the rows above the area |
//   the area | a sweep that drops the rows below it | extra lines, for the frame rate
//
// Each line from the gate on can have a pulse of the shutter, which clears the pixels. The exposure begins
// with the last such pulse.
#pragma once
#include "device/sensor/ccd/ad9895.h"
#include "device/sensor/ccd/icxmodels.h"

namespace sensor::icx {

struct Window {
    Rect area;           // in pixels that are sent
    int factor = 1;      // rows that become one, by binning or subsampling
    bool binned = false; // by binning
    int offset = 0;      // columns by which the area is moved to the right
};

struct Shutter {
    int frames = 0, clocks = 0; // the exposure: so many whole frames, and so many clocks
    int pulses = 1;
    bool half = false; // a second pulse lies in the middle of a long line
};

class Frame {
public:
    Frame(const Timing &timing, const Window &window, int mhz, int extraLines);

    bool IsPossible() const;
    int Line() const { return line; } // clocks
    int Clocks() const { return (lines + extraLines) * line + above * (longLine - line); }
    int ExtraLines() const { return extraLines; }
    int MaxExtraLines() const;

    // In clocks.
    int ShortestExposure() const { return line + gate.begin - shutter.end; }
    int LongestExposure() const { return Clocks() - line + gate.begin - shutter.end; }
    int64_t LongestTriggeredExposure() const;
    int64_t Exposure(const Shutter &of) const { return int64_t(of.frames) * Clocks() + of.clocks; }
    Shutter ShutterFor(int64_t exposure, bool triggered) const;
    int UntilPicture() const;                     // from the end of the exposure
    int TriggerToExposure(const Shutter &) const; // of a frame that a trigger starts

    void Put(Ad9895 &chip) const;
    void PutSecondPulse(Ad9895 &chip, const Shutter &, bool triggered) const;
    devicedriver::ad9895::TimingRecord Record(const Shutter &) const;

private:
    struct Times {
        int begin, high, low;
        int Period() const { return high + low; }
    };
    struct Edges {
        int begin = 0, end = 0;
    };
    // What a trigger starts: lines with pulses, and then lines of exposure, until stopLine.
    struct Run {
        int pulses = 1, stopLine = 0;
        bool half = false;
    };

    int Scaled(int clocks) const;
    Times TimesOf(const Pulse &pulse) const;
    void PlacePulses();
    void CountLines();
    int AboveStart() const { return gateLine + 1; }
    int AreaStart() const { return AboveStart() + above; }
    bool IsLong(int number) const
    {
        return longLine != line && number >= AboveStart() && number < AreaStart();
    }
    int LengthOf(int number) const { return IsLong(number) ? longLine : line; }
    int GateMask() const { return timing.gateMasks[window.binned ? 0 : window.factor - 1]; }
    int SkipsMore() const { return window.binned ? 0 : timing.skipsMore[window.factor - 1]; }
    Run RunFor(int exposure) const;
    Run LongRunFor(int exposure) const;

    void PutRegions(Ad9895 &chip) const;
    void PutGate(Ad9895 &chip) const;
    void PutClamps(Ad9895 &chip) const;

    const Timing &timing;
    const Window window;
    const int mhz;
    const bool thirds = timing.reducesFast && window.factor > 1;

    int line, longLine;
    int origin; // where a line's pulses begin to count: after the columns right of the area
    Edges shutter, gate;
    bool shutterWraps;
    int gateLine;
    int rowsAbove, rowsBelow;      // swept
    int above, area, below, lines; // lines of the three parts, and of a frame without extra lines
    int firstLine;                 // of the picture
    int extraLines;
};

} // namespace sensor::icx
