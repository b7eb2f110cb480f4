// What the loops of brightness and white balance share: a regulator, and the table of a gain.
#pragma once
#include "vexo.h"
#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace autocontrol {

// How a loop stands, as applications are told.
enum class State : uint32_t {
    Regulating = VX_AUTO_REGULATING,
    Settled = VX_AUTO_SETTLED,
    Idle = VX_AUTO_IDLE
};

// Makes a calm change of a dial out of the change that would be right at once.
class CAutoRegulator {
public:
    static constexpr size_t longestHistory = 5;
    explicit CAutoRegulator(size_t historyLength = 4) : length(historyLength) {}
    void Reset() { *this = CAutoRegulator(length); }

    // The change of a dial that brings the measured value to the setpoint, if the two are proportional.
    static int64_t GetProportionalDelta(int setpoint, int measured, int64_t dial);

    struct Output {
        int64_t change;
        bool settled; // it swings to and fro by no more than the threshold
    };
    // For an error beyond the hysteresis, which is the caller's to judge. kp: the weight of this delta.
    Output Step(int64_t delta, double kp, int64_t dampThreshold);

private:
    size_t length;
    std::array<int64_t, longestHistory> deltas{}; // the newest first
    std::array<int64_t, 2> outputs{};
};

// The factors of the gains 0 to 100, in percent. They never fall, but several gains may have the same.
struct GainTable {
    static constexpr int most = 100;
    std::array<int, most + 1> factors{};

    int operator[](int gain) const { return factors[static_cast<size_t>(gain)]; }
    std::pair<int, int>
    Nearest(int64_t factor) const; // the lowest and the highest gain of the nearest factor
    int LocalStep(int gain) const; // from one factor to the next, around a gain
};

} // namespace autocontrol
