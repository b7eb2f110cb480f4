#include "device/autocontrol/regulator.h"
#include <algorithm>
#include <cstdlib>

namespace autocontrol {

int64_t CAutoRegulator::GetProportionalDelta(int setpoint, int measured, int64_t dial)
{
    const double ratio = double(setpoint) / std::max(measured, 1);
    return static_cast<int64_t>(ratio * static_cast<double>(dial) + 0.5) - dial;
}

CAutoRegulator::Output CAutoRegulator::Step(int64_t delta, double kp, int64_t dampThreshold)
{
    constexpr double ki = 0.05, kd = 0.1;
    constexpr int oscillationCount = 3;

    int64_t sum = delta;
    int turns = 0;
    for (size_t i = 0; i < length; i++) {
        sum += deltas[i];
        turns += (deltas[i] < 0) != ((i ? deltas[i - 1] : delta) < 0);
    }
    const double change = ki * double(sum) + kp * double(delta) + kd * double(delta - deltas[0]);
    Output output{static_cast<int64_t>(change), false};
    if (turns >= oscillationCount) {
        const int64_t amplitude = (std::abs(outputs[0]) + std::abs(outputs[1]) + std::abs(output.change)) / 3;
        output.settled = amplitude <= dampThreshold;
        if (!output.settled) output.change = (outputs[0] + output.change) / 2;
    }
    std::shift_right(deltas.begin(), deltas.end(), 1);
    deltas[0] = delta;
    outputs = {output.change, outputs[0]};
    return output;
}

std::pair<int, int> GainTable::Nearest(int64_t factor) const
{
    const int nearest = std::ranges::min(factors, {}, [=](int entry) { return std::abs(entry - factor); });
    const auto run = std::ranges::equal_range(factors, nearest);
    return {static_cast<int>(run.begin() - factors.begin()),
            static_cast<int>(run.end() - factors.begin()) - 1};
}

int GainTable::LocalStep(int gain) const
{
    if (gain == most) return 0;
    return gain == 0 ? factors[1] - factors[0] : ((*this)[gain + 1] - (*this)[gain - 1]) / 2;
}

} // namespace autocontrol
