/*
 * Turns the error of a loop into a damped change of a dial, and a change of a factor into a new
 * gain. Step remembers the latest deltas, so it has to see them in order.
 */
#include "device/autocontrol/regulator.h"
#include <algorithm>
#include <cstdlib>

namespace autocontrol {

int64_t CAutoRegulator::GetProportionalDelta(int setpoint, int measured, int64_t dial)
{
    const double ratio = double(setpoint) / std::max(measured, 1);
    return static_cast<int64_t>(ratio * static_cast<double>(dial) + 0.5) - dial;
}

int64_t CAutoRegulator::Step(int64_t delta, double kp)
{
    constexpr double ki = 0.05, kd = 0.1;
    constexpr int oscillationCount = 3;

    int64_t sum = delta;
    int reversals = 0;
    for (size_t i = 0; i < length; i++) {
        sum += deltas[i];
        reversals += (deltas[i] < 0) != ((i ? deltas[i - 1] : delta) < 0);
    }
    auto change =
        static_cast<int64_t>(ki * double(sum) + kp * double(delta) + kd * double(delta - deltas[0]));
    if (reversals >= oscillationCount) change = (lastChange + change) / 2;
    // Rounding towards 0 could stop the dial short: a first delta of 1 with kp 0.05 gives 0.2,
    // hence 0, and is raised to 1.
    change =
        delta < 0 ? std::clamp<int64_t>(change, delta, -1) : std::clamp<int64_t>(change, delta > 0, delta);
    std::shift_right(deltas.begin(), deltas.end(), 1);
    deltas[0] = delta;
    return lastChange = change;
}

int GainTable::Nearest(int64_t factor) const
{
    const auto nearest =
        std::ranges::min_element(factors, {}, [=](int entry) { return std::abs(entry - factor); });
    return static_cast<int>(nearest - factors.begin());
}

int GainTable::Move(int gain, int64_t change, int min, int max) const
{
    const auto [same, above] = std::equal_range(factors.begin(), factors.end(), (*this)[gain]);
    int64_t factor = (*this)[gain] + change;
    // With the factors 100, 100, 110, gain 0 and change 3, the nearest to 103 is 100 again. Taking
    // at least 110 gets the gain off the spot.
    if (change < 0 && same != factors.begin()) factor = std::min<int64_t>(factor, same[-1]);
    if (change > 0 && above != factors.end()) factor = std::max<int64_t>(factor, *above);
    // Nearest returns the lowest gain of equal factors, which may lie below max.
    return factor >= (*this)[max] ? max : std::clamp(Nearest(factor), min, max);
}

} // namespace autocontrol
