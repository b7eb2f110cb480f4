// The times of a frame that is counted in whole lines. A sensor fills in a LineTiming for the settings in
// force. From that follow all times, and the number of lines for a time that is asked for.
#pragma once
#include "device/sensor/sensor.h"
#include <algorithm>

namespace sensor {

struct LineTiming {
    enum Rounding : uint8_t { down, nearest }; // of the lines for a time

    double line = 0;       // ms
    int height = 0;        // lines of the area
    int overheadLines = 0; // lines of a frame that belong neither to the area nor to the blanking
    int minBlank = 0, maxBlank = 0;
    int minShutter = 0, maxShutter = 0; // exposure in lines
    double offset = 0;                  // ms by which an exposure is longer than its lines
    Rounding blankRounding = down, shutterRounding = down;

    double FrameTime(int blank) const { return (height + overheadLines + blank) * line; } // ms
    Range FrameTimes() const;                                                             // s
    int BlankFor(double fps) const;

    double Exposure(int shutter) const { return shutter * line + offset; } // ms
    Range Exposures() const { return {Exposure(minShutter), Exposure(maxShutter), line}; }
    int ShutterFor(double exposure) const; // 0: the longest

    // For a rolling shutter: the time in which all lines are exposed, or a refusal if there is none.
    Flash RollingFlash(int blank, int shutter, bool triggered) const;
};

// What settings.ini says for the older chips.
bool UsesSafeTiming();  // TimingLevel: frames have more blanking
bool IsClockUnlocked(); // UnlockMaxPclk: pixel clocks may go above the usual range

// Keeps a value as a fraction of the greatest possible one, so that it follows its range. A fraction that
// still leads to the value stays: else the roundings of many changes would add up.
inline void KeepFraction(double &fraction, double requested, const Range &range, const auto &rounded)
{
    if (rounded(fraction * range.max) == rounded(requested)) return;
    fraction = requested > 0 ? std::clamp(requested, range.min, range.max) / range.max : 1;
}

} // namespace sensor
