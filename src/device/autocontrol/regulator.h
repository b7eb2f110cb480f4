// What the loops of brightness and white balance share: a regulator, the table of a gain, and how pictures
// show their light.
#pragma once
#include "device/renderer/tables.h"
#include "vexo.h"
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace autocontrol {

// How a loop stands, as applications are told.
enum class State : uint32_t {
    Regulating = VX_AUTO_REGULATING,
    Settled = VX_AUTO_SETTLED,
    Idle = VX_AUTO_IDLE
};

// What has happened to the levels of a picture since the sensor took them.
struct Rendering {
    bool negative = false;                            // a curve falls: more light makes a picture darker
    std::array<double, 3> fullLight{1, 1, 1};         // what the most light becomes in each colour, 0 to 1
    renderer::Matrix correction = renderer::identity; // it has mixed the colours
    bool operator==(const Rendering &) const = default;
};

// Makes a calm change of a dial out of the change that would be right at once.
class CAutoRegulator {
public:
    static constexpr size_t longestHistory = 5;
    explicit CAutoRegulator(size_t historyLength = 4) : length(historyLength) {}
    void Reset() { *this = CAutoRegulator(length); }

    // The change of a dial that brings the measured value to the setpoint, if the two are proportional.
    static int64_t GetProportionalDelta(int setpoint, int measured, int64_t dial);

    // Call it only for errors beyond the hysteresis. kp: the weight of this delta. The change that is
    // returned has the sign of the delta, and is never larger.
    int64_t Step(int64_t delta, double kp);

private:
    size_t length;
    std::array<int64_t, longestHistory> deltas{}; // the newest first
    int64_t lastChange = 0;
};

// The factors of the gains 0 to 100, in percent. They never fall, but several gains may have the same.
struct GainTable {
    static constexpr int max = 100;
    std::array<int, max + 1> factors{};

    int operator[](int gain) const { return factors[static_cast<size_t>(gain)]; }
    int Nearest(int64_t factor) const; // the lowest gain of the nearest factor
    // The gain whose factor differs by "change" from this gain's; at least the next one with another factor.
    int Move(int gain, int64_t change, int min, int max) const;
};

} // namespace autocontrol
