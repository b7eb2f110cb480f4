// Exposes so that a given share of the pixels is white.
#pragma once
#include "device/autocontrol/picture.h"
#include "device/sensor/sensor.h"
#include <cmath>

namespace autocontrol {

struct PeakWhite {
    static constexpr uint32_t all = 100'000; // the share of all pixels: shares are counted in 100,000ths
    static constexpr uint32_t maxReference = all / 5, maxHysteresis = all / 10, maxSkip = 1000;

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

    // What a picture shows; nothing if it has no samples to count.
    struct Measurement {
        double excess = 0;  // of the share of white pixels over the reference
        double stretch = 1; // if they are too few: so many times the light would make enough pixels white
    };
    std::optional<Measurement> Evaluate(const Image &picture, const Rendering &rendering = {}) const;
    bool IsRight(const Measurement &seen) const { return std::abs(seen.excess) <= hysteresis / 2.0; }
    // With too much white the exposure becomes shorter at least by the factor fall.
    double NextExposure(double exposure, const Measurement &seen, const sensor::Range &exposures,
                        double fall = 1) const;
    double Limited(double exposure, const sensor::Range &exposures) const; // brought inside all limits
};

// Closes in on the exposure between too little and too much white, and comes to rest where none is right.
class PeakWhiteSearch {
public:
    // The next exposure. Nothing: this one is right, or no other is nearer.
    std::optional<double> Step(const PeakWhite &set, double exposure, const PeakWhite::Measurement &seen,
                               const sensor::Range &exposures);

private:
    static constexpr double noticeable = 1.25; // so many times more light, or less, is another light
    static constexpr int maxPatience = 8;

    struct Trial {
        double exposure = 0, step = 0; // chips may take short exposures in finer steps
        PeakWhite::Measurement seen;
        bool IsAt(double where) const { return std::abs(exposure - where) < step / 2; }
    };
    bool HasLightChanged() const; // between dark and bright
    void Rest(const Trial &at);
    bool Rests(const PeakWhite &set, const Trial &here);

    std::optional<Trial> dark, bright; // the last with too little white, and with too much; none at rest
    std::optional<Trial> rest;         // where the last search has ended
    // A search begins after so many pictures in a row that differ from the one at rest. Under a flickering
    // lamp, where each search ends at about the same place, they become more.
    int patience = 1;
    int differing = 0;
};

} // namespace autocontrol
