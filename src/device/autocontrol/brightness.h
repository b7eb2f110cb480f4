// Decides on exposure, master gain and frame rate that make a picture as bright as it should be. Exposure
// comes first; the gain takes over at its limit, and is the first to be given back.
#pragma once
#include "device/autocontrol/regulator.h"
#include "device/sensor/sensor.h"

namespace autocontrol {

class CAutoContrastCtrl {
public:
    struct Settings {
        bool exposure = false, gain = false, frameRate = false; // what is regulated
        bool once = false;
        int reference = 128;
        uint32_t speed = 50, hysteresis = 2; // 0 to 100; 0 to 10
        int highestGain = 100;
        double longestExposure = 0; // ms; 0: as long as the frame allows
        bool operator==(const Settings &) const = default;

        bool IsOn() const { return exposure || gain; }
        double Longest(const sensor::Range &exposures) const; // the longest exposure in force
    };

    // The present settings of the camera, and how far they can go.
    struct Dials {
        double exposure, frameRate;
        int gain;
        sensor::Range exposures, frameTimes; // ms; s
        GainTable factors;
    };
    struct Adjustment { // to be set in this order
        std::optional<double> frameRate = {}, exposure = {};
        std::optional<int> gain = {};
        bool done = false;  // Settings::once is fulfilled
        bool hurry = false; // the next frame is to be measured, without skipping any
    };
    struct Status {
        int measured = 0, error = 0;
        State state = State::Idle;
        bool byExposure = false;
    };

    void Begin(const Settings &settings); // call it whenever exposure or gain was switched on or off
    // One step, from the brightness (0 to 255) of a picture that was taken with these dials.
    Adjustment Regulate(const Settings &settings, const Dials &dials, int brightness,
                        const Rendering &rendering = {});
    const Status &GetStatus() const { return status; }

private:
    // What the last move of a dial did to the picture. The dial is exposure times gain.
    struct LastMove {
        // Call it before each step, with what the present dial has brought.
        void Note(double dial, int measured, int tolerance);
        bool IsUndoneBy(double next, int reference) const;

        struct Trial {
            double dial = 0;
            int measured = 0;
        } before, here;
        bool trusted = false;
    };

    bool IsTurnOfExposure(const Settings &settings, const Dials &dials) const;
    bool IsNearEnough(const Settings &settings) const;
    Adjustment StepExposure(const Settings &settings, const Dials &dials);
    Adjustment StepGain(const Settings &settings, const Dials &dials);

    CAutoRegulator exposureRegulator, gainRegulator; // in µs, and in percent
    LastMove lastMove;
    Status status;
    int settledSteps = 0;
};

} // namespace autocontrol
