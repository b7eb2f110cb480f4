// A frame that is timed in whole lines. A sensor fills in one record for the settings in force; all times,
// and the lines for a wish, follow from it.
#pragma once
#include "device/sensor/sensor.h"

namespace sensor {

struct LineTiming {
    enum Rounding : uint8_t { down, nearest }; // of a wish

    double line = 0;            // ms
    int height = 0, beside = 0; // lines of the area; those that are neither area nor blanking
    int leastBlank = 0, mostBlank = 0;
    int leastShutter = 0, mostShutter = 0; // lines of an exposure
    double offset = 0;                     // ms that an exposure lasts beside its lines
    Rounding blankRounding = down, shutterRounding = down;

    double FrameTime(int blank) const { return (height + beside + blank) * line; } // ms
    Range FrameTimes() const;                                                      // s
    int BlankFor(double fps) const;

    double Exposure(int shutter) const { return shutter * line + offset; } // ms
    Range Exposures() const { return {Exposure(leastShutter), Exposure(mostShutter), line}; }
    int ShutterFor(double exposure) const; // 0: the longest

    // When a rolling shutter exposes all lines at once; a refusal if it never does.
    Flash RollingFlash(int blank, int shutter, bool triggered) const;
};

// Settings of the library, for the older chips.
bool UsesSafeTiming();  // TimingLevel: with more blanking
bool IsClockUnlocked(); // UnlockMaxPclk: above what a chip is made for

// The share that a value has of the greatest one, for when that changes. Values are rounded; so a share stays
// for as long as it leads to the value, or else many changes would add up.
inline void KeepShare(double &share, double value, double greatest, const auto &rounded)
{
    if (rounded(share * greatest) != value) share = value / greatest;
}

} // namespace sensor
