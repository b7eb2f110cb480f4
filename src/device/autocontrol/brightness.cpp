#include "device/autocontrol/brightness.h"
#include <algorithm>
#include <cmath>

namespace autocontrol {
namespace {

using Settings = CAutoContrastCtrl::Settings;
using Dials = CAutoContrastCtrl::Dials;

constexpr double tiny = 0.0001; // ms
constexpr int stepsToBeSure = 4;

double WeightOf(const Settings &settings) { return 0.05 + 0.45 * settings.speed / 100; }
int64_t Microseconds(double milliseconds) { return std::llround(milliseconds * 1000); }

// By how much a frame has to be longer than its exposure, in ms.
double MarginOf(const Dials &dials)
{
    return std::max(0.25, 1000 / dials.frameRate - dials.exposures.max + dials.exposures.step);
}

// With the frame rate's help, if that is regulated.
double ReachOf(const Settings &settings, const Dials &dials)
{
    const double longest = settings.Longest(dials.exposures);
    return settings.frameRate ? std::max(longest, 1000 * dials.frameTimes.max - MarginOf(dials)) : longest;
}

// The frame is no longer than the exposure needs it.
std::optional<double> FrameRateFor(double exposure, const Dials &dials)
{
    const double time =
        std::clamp((exposure + MarginOf(dials)) / 1000, dials.frameTimes.min, dials.frameTimes.max);
    const double spare = 1000 * (1 / dials.frameRate - time - dials.frameTimes.step);
    if (exposure > dials.exposures.max + tiny || spare > 0.25) return 1 / time;
    return {};
}

} // namespace

double Settings::Longest(const sensor::Range &exposures) const
{
    return longestExposure == 0 || frameRate ? exposures.max
                                             : std::clamp(longestExposure, exposures.min, exposures.max);
}

void CAutoContrastCtrl::Begin(const Settings &settings)
{
    exposureRegulator.Reset();
    gainRegulator.Reset();
    settledSteps = 0;
    status.state = settings.IsOn() ? State::Regulating : State::Idle;
    status.byExposure = settings.exposure;
}

CAutoContrastCtrl::Wish CAutoContrastCtrl::Regulate(const Settings &settings, const Dials &dials,
                                                    int brightness)
{
    status.measured = std::max(brightness, 1);
    status.error = settings.reference - status.measured;
    status.byExposure = IsTurnOfExposure(settings, dials);
    Wish wish = status.byExposure ? StepExposure(settings, dials) : StepGain(settings, dials);
    if (status.byExposure && settings.gain) {
        gainRegulator.Reset();
        if (dials.gain != 0) wish.gain = 0;
    }
    if (status.byExposure && settings.frameRate) {
        wish.frameRate = FrameRateFor(wish.exposure.value_or(dials.exposure), dials);
        if (wish.frameRate && !wish.exposure) wish.exposure = dials.exposure;
    }
    status.state = wish.exposure || wish.gain ? State::Regulating : State::Settled;

    settledSteps = settings.once && status.state == State::Settled ? settledSteps + 1 : 0;
    wish.hurry = settledSteps > 0;
    wish.done = settledSteps == stepsToBeSure;
    return wish;
}

bool CAutoContrastCtrl::IsTurnOfExposure(const Settings &settings, const Dials &dials) const
{
    if (!settings.exposure || !settings.gain) return settings.exposure;
    const bool atLimit = std::abs(ReachOf(settings, dials) - dials.exposure) <= dials.exposures.step + tiny;
    return !atLimit || (status.error < 0 && dials.gain == 0);
}

// A step moves at least to the next value that the dial has. There is none when no value is nearer to what is
// needed than the present one.
CAutoContrastCtrl::Wish CAutoContrastCtrl::StepExposure(const Settings &settings, const Dials &dials)
{
    const double now = dials.exposure, step = dials.exposures.step, most = ReachOf(settings, dials);
    if (now > most + step) return {.exposure = most};
    if (std::abs(status.error) <= static_cast<int>(settings.hysteresis)) return {};
    const int64_t delta =
        CAutoRegulator::GetProportionalDelta(settings.reference, status.measured, Microseconds(now));
    const bool atEnd = delta > 0 ? most - now < step - tiny : now - dials.exposures.min < step - tiny;
    if (atEnd || std::abs(delta) <= Microseconds(step / 2)) return {};

    const auto output = exposureRegulator.Step(delta, WeightOf(settings), Microseconds(step));
    if (output.settled) return {};
    double change = static_cast<double>(output.change) / 1000;
    if (std::abs(change) < step) change = delta > 0 ? step : -step;
    return {.exposure = std::clamp(now + change + step / 4, dials.exposures.min, most)}; // chips round down
}

CAutoContrastCtrl::Wish CAutoContrastCtrl::StepGain(const Settings &settings, const Dials &dials)
{
    const GainTable &factors = dials.factors;
    if (dials.gain > settings.highestGain) return {.gain = settings.highestGain};
    if (std::abs(status.error) <= static_cast<int>(settings.hysteresis)) return {};
    const int now = factors[dials.gain];
    const int64_t delta = CAutoRegulator::GetProportionalDelta(settings.reference, status.measured, now);
    const auto gainFor = [&](int64_t change) {
        return std::min(factors.Nearest(now + change).first, settings.highestGain);
    };
    // Only the gain 0 gives the turn back to the exposure, also where others have its factor.
    if (factors[gainFor(delta)] == now)
        return delta < 0 && dials.gain && !gainFor(delta) ? Wish{.gain = 0} : Wish{};

    const auto output = gainRegulator.Step(delta, WeightOf(settings), factors.LocalStep(dials.gain));
    if (output.settled) return {};
    int gain = gainFor(output.change);
    while (factors[gain] == now) gain += delta > 0 ? 1 : -1;
    return {.gain = gain};
}

} // namespace autocontrol
