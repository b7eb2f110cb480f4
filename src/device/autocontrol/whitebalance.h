// Decides on the colour gains that take the tint out of a picture: by the gains themselves, one after the
// other, or by the temperature of the light.
#pragma once
#include "device/autocontrol/colortemperature.h"
#include <algorithm>
#include <cmath>
#include <optional>

namespace autocontrol {

class CAutoWBCtrl {
public:
    enum Type : uint32_t {
        none,
        byGains = VX_WHITE_BALANCE_BY_GAINS,
        byTemperature = VX_WHITE_BALANCE_BY_TEMPERATURE
    };
    struct Settings {
        Type type = byTemperature;
        bool once = false;
        bool fullRange = false;              // dark and burnt-out pictures count, too
        uint32_t speed = 50, hysteresis = 2; // 0 to 100; 0 to 10
        int offsetRed = 0, offsetBlue = 0;   // above green, -50 to 50
        int gainMin = 0, gainMax = 100;
        bool operator==(const Settings &) const = default;
    };

    // What the camera is set to, or shall be set to.
    struct Dials {
        sensor::Gains gains;
        ColorTemperature temperature;
        bool operator==(const Dials &) const = default;
    };

    // Begin: the white balance was switched on, or got another type. FitToRange: the range of gains has
    // changed while it is on. Both return what the camera shall be set to.
    Dials Begin(const Settings &settings, const ColorGains &colors, Dials dials);
    Dials FitToRange(const Settings &settings, Dials dials);
    void Wake() { search = {}; } // whenever other settings have changed
    void End();                  // it was switched off

    struct Adjustment {
        Dials dials;
        bool done = false;  // Settings::once is fulfilled
        bool hurry = false; // the next frame is to be measured, without skipping any
    };
    // One step, from the means (0 to 255) of a picture that was taken with these dials.
    Adjustment Regulate(const Settings &settings, const ColorGains &colors, const Dials &dials,
                        const Rgb &means, const Rendering &rendering = {});

    // How each colour stands, with byGains.
    struct Channel {
        int measured = 0, error = 0;
        State state = State::Idle;
    };
    const std::array<Channel, 3> &GetChannels() const { return channels; } // red, green, blue
    int GetActiveChannel() const { return active ? 8 << *active : -1; }    // the next to be regulated
    bool IsSearching() const { return search.best && !search.over; }       // for gains that suit the light
    bool HasSearched() const { return searched; } // since Begin it has come to rest at least once

private:
    // Dials, and the colours of a picture that was taken with them, without the offsets.
    struct Measurement {
        Dials dials;
        Rgb colors{};
        double Tint() const { return TintAgainst({}); }
        // Dark pictures show less of the same tint. Above half of white, brightness doesn't count: parts of
        // the picture may be burnt out.
        double RelativeTint() const { return Tint() / std::clamp(std::ranges::max(colors), 1.0, 128.0); }
        double TintAgainst(const Measurement &other) const
        {
            const auto [min, max] = std::minmax(
                {colors[0] - other.colors[0], colors[1] - other.colors[1], colors[2] - other.colors[2]});
            return max - min;
        }
    };
    // The search for the gains that suit a light. After it the white balance rests until the colours change.
    struct Search {
        bool over = false;
        std::optional<Measurement> best; // the best so far; at the end the chosen one
        int arrived = 0;   // steps in a row that found a gain where the light wants it, or just beyond
        int reversals = 0; // moves of a gain against its last move; a move too far counts for many
        std::array<int, 3> moves{};
    };

    Adjustment StepTemperature(const Settings &settings, const ColorGains &colors, Dials dials, Rgb means,
                               const Measurement &seen);
    Adjustment StepGains(const Settings &settings, const ColorGains &colors, Dials dials,
                         const Measurement &seen, const Rgb &lamp);
    Adjustment RegulateNegative(Settings settings, const ColorGains &colors, const Dials &dials, Rgb means,
                                Rendering rendering);
    Dials BestDials(const Dials &now) const; // the present dials if no best ones are known yet

    std::array<Channel, 3> channels;
    std::array<CAutoRegulator, 3> regulators;
    Search search;
    bool searched = false;
    Rgb searchedLamp{1, 1, 1}; // the light in which a tint last began a search
    int patience = 0;          // steps with a tint that pass before the next search in the same light
    int waited = 0;            // such steps until now
    std::optional<size_t> active;
    int onceCounter = 0;
};

} // namespace autocontrol
