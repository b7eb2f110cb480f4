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
    enum Type : uint32_t { none, byGains = VX_BALANCE_BY_GAINS, byTemperature = VX_BALANCE_BY_TEMPERATURE };
    struct Settings {
        Type type = byTemperature;
        bool once = false;
        bool fullRange = false;              // dark and burnt-out pictures count, too
        uint32_t speed = 50, hysteresis = 2; // 0 to 100; 0 to 10
        int offsetRed = 0, offsetBlue = 0;   // above green, -50 to 50
        int gainMin = 0, gainMax = 100;
        bool operator==(const Settings &) const = default;
    };

    // Where the camera stands, or shall stand.
    struct Dials {
        sensor::Gains gains;
        ColorTemperature temperature;
        bool operator==(const Dials &) const = default;
    };

    // When it is switched on or gets another type; when the range of gains changes meanwhile; when it is off.
    Dials Begin(const Settings &settings, const ColorGains &colors, Dials dials);
    Dials FitToRange(const Settings &settings, Dials dials);
    void Wake() { search = {}; } // whenever other settings have changed
    void End();

    struct Wish {
        Dials dials;
        bool done = false;  // the one time is over
        bool hurry = false; // it is only making sure: no frame needs to be skipped
    };
    // One step, from the means (0 to 255) of a picture that was taken with these dials.
    Wish Regulate(const Settings &settings, const ColorGains &colors, const Dials &dials, const Rgb &means);

    // Of the type by gains.
    struct Channel {
        int measured = 0, error = 0;
        State state = State::Idle;
    };
    const std::array<Channel, 3> &GetChannels() const { return channels; } // red, green, blue
    int GetActiveChannel() const { return active ? 8 << *active : -1; }    // the next to be regulated

private:
    // Dials, and the colours of a picture that was taken with them.
    struct Sight {
        Dials dials;
        double red, blue; // above green, but for the offsets
        double Tint() const { return std::max({red, blue, 0.0}) - std::min({red, blue, 0.0}); }
        bool Resembles(const Sight &other, double tolerance) const
        {
            return std::max(std::abs(red - other.red), std::abs(blue - other.blue)) <= tolerance;
        }
    };
    // For the gains that suit a light. When it is over, the loop rests until the colours change.
    struct Search {
        bool over = false;
        std::optional<Sight> best; // until now; at the end the one that was chosen
        int idle = 0;              // steps in a row that moved nothing
        int turns = 0;             // moves of a gain against its last one; one too far counts for many
        std::array<int, 3> moves{};
    };

    Wish StepTemperature(const Settings &settings, const ColorGains &colors, Dials dials, Rgb means,
                         const Sight &seen);
    Wish StepGains(const Settings &settings, const ColorGains &colors, Dials dials, const Sight &seen);
    Dials BestDials(const Dials &now) const; // the present ones if there are none yet
    int StepGain(size_t color, const Settings &settings, const GainTable &table, sensor::Gains &gains,
                 double tint);
    std::optional<int> SetpointOf(size_t color, const Settings &settings, const sensor::Gains &gains) const;

    std::array<Channel, 3> channels;
    std::array<CAutoRegulator, 3> regulators;
    Search search;
    std::optional<size_t> active;
    int onceCounter = 0;
};

} // namespace autocontrol
