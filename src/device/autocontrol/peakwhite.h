// Exposes so that a given share of the pixels is white.
#pragma once
#include "device/autocontrol/picture.h"
#include "device/sensor/sensor.h"

namespace autocontrol {

struct PeakWhite {
    static constexpr uint32_t all = 100'000; // the share of all pixels: shares are counted in 100,000ths
    static constexpr uint32_t mostReference = all / 5, mostHysteresis = all / 10, mostSkip = 1000;

    uint32_t mode = VX_AUTO_OFF;
    bool chosen = false; // an application has set the mode, and no other automatic has taken its place since
    std::optional<Rect> area = {};
    uint32_t skip = 4;
    uint32_t reference = all / 5, hysteresis = all / 100;
    uint32_t channel = VX_PEAK_ALL_COLORS, channelMode = VX_PEAK_AS_CHOSEN;
    double shortest = 0, longest = 0; // exposure in ms; 0: the camera's limit
    uint32_t granularity = 0;         // applications count shares in hundredths, or 10 or 100 times as finely
    bool operator==(const PeakWhite &) const = default;

    uint32_t Unit() const
    {
        return granularity == 0 ? all / 100 : granularity == 1 ? all / 1000 : all / 10'000;
    }
    void Check() const;

    // The factor by which the exposure should change: 1 if it is right, nothing if the picture doesn't tell.
    std::optional<double> Evaluate(const Image &picture) const;
    double Regulate(double exposure, double factor, const sensor::Range &exposures) const;
};

} // namespace autocontrol
