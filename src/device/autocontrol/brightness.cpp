#include "device/autocontrol/brightness.h"
#include <algorithm>
#include <cmath>
#include <utility>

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

// The longest exposure that can be reached: with a lower frame rate, if that is regulated.
double ReachOf(const Settings &settings, const Dials &dials)
{
    const double longest = settings.Longest(dials.exposures);
    return settings.frameRate ? std::max(longest, 1000 * dials.frameTimes.max - MarginOf(dials)) : longest;
}

// The frame rate that leaves just enough time for an exposure; none if the present one is near enough.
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
    lastMove = {};
    settledSteps = 0;
    status.state = settings.IsOn() ? State::Regulating : State::Idle;
    status.byExposure = settings.exposure;
}

CAutoContrastCtrl::Adjustment CAutoContrastCtrl::Regulate(const Settings &settings, const Dials &dials,
                                                          int brightness, const Rendering &rendering)
{
    if (rendering.negative) { // counted from the other end it is a picture like any other
        Settings counted = settings;
        counted.reference = 255 - settings.reference;
        const Adjustment adjustment = Regulate(counted, dials, 255 - brightness);
        status.measured = brightness;
        status.error = -status.error;
        return adjustment;
    }
    status.measured = std::max(brightness, 1);
    status.error = settings.reference - status.measured;
    lastMove.Note(dials.exposure * dials.factors[dials.gain], status.measured,
                  static_cast<int>(settings.hysteresis) + 1);
    status.byExposure = IsTurnOfExposure(settings, dials);
    Adjustment adjustment = status.byExposure ? StepExposure(settings, dials) : StepGain(settings, dials);
    if (status.byExposure && settings.gain) {
        gainRegulator.Reset();
        if (dials.gain != 0) adjustment.gain = 0;
    }
    if (status.byExposure && settings.frameRate) {
        adjustment.frameRate = FrameRateFor(adjustment.exposure.value_or(dials.exposure), dials);
        if (adjustment.frameRate && !adjustment.exposure) adjustment.exposure = dials.exposure;
    }
    status.state = adjustment.exposure || adjustment.gain ? State::Regulating : State::Settled;

    settledSteps = settings.once && status.state == State::Settled ? settledSteps + 1 : 0;
    adjustment.hurry = settledSteps > 0;
    adjustment.done = settledSteps == stepsToBeSure;
    return adjustment;
}

bool CAutoContrastCtrl::IsTurnOfExposure(const Settings &settings, const Dials &dials) const
{
    if (!settings.exposure || !settings.gain) return settings.exposure;
    const bool atLimit = std::abs(ReachOf(settings, dials) - dials.exposure) <= dials.exposures.step + tiny;
    return !atLimit || (status.error < 0 && dials.gain == 0);
}

// At rest the picture may waver by one more.
bool CAutoContrastCtrl::IsNearEnough(const Settings &settings) const
{
    return std::abs(status.error) <= static_cast<int>(settings.hysteresis) + (status.state == State::Settled);
}

// A step moves at least to the next value of its dial, unless it would lead back to a picture no better.
CAutoContrastCtrl::Adjustment CAutoContrastCtrl::StepExposure(const Settings &settings, const Dials &dials)
{
    const double now = dials.exposure, step = dials.exposures.step, max = ReachOf(settings, dials);
    if (now > max + step) return {.exposure = max};
    if (IsNearEnough(settings)) return {};
    const int64_t delta =
        CAutoRegulator::GetProportionalDelta(settings.reference, status.measured, Microseconds(now));
    const bool atEnd = delta > 0 ? max - now < step - tiny : now - dials.exposures.min < step - tiny;
    if (delta == 0 || atEnd) return {};

    double change = static_cast<double>(exposureRegulator.Step(delta, WeightOf(settings))) / 1000;
    if (std::abs(change) < step) change = delta > 0 ? step : -step;
    const double next = std::clamp(now + change, dials.exposures.min, max);
    const int gain = settings.gain ? 0 : dials.gain; // the gain falls back to 0 together with this step
    if (lastMove.IsUndoneBy(next * dials.factors[gain], settings.reference)) return {};
    return {.exposure = std::min(next + step / 4, max)}; // chips round down
}

CAutoContrastCtrl::Adjustment CAutoContrastCtrl::StepGain(const Settings &settings, const Dials &dials)
{
    if (dials.gain > settings.highestGain) return {.gain = settings.highestGain};
    if (IsNearEnough(settings)) return {};
    const int64_t delta =
        CAutoRegulator::GetProportionalDelta(settings.reference, status.measured, dials.factors[dials.gain]);
    const int next = dials.factors.Move(dials.gain, gainRegulator.Step(delta, WeightOf(settings)), 0,
                                        settings.highestGain);
    if (next == dials.gain || lastMove.IsUndoneBy(dials.exposure * dials.factors[next], settings.reference))
        return {};
    return {.gain = next};
}

// The light may have changed during a move. What the move did to the picture is trusted when the way back has
// shown the same picture as before.
void CAutoContrastCtrl::LastMove::Note(double dial, int measured, int tolerance)
{
    const auto isAsIn = [=](const Trial &trial) {
        return dial == trial.dial && std::abs(measured - trial.measured) <= tolerance;
    };
    if (isAsIn(here)) return;
    trusted = isAsIn(before) && dial != here.dial;
    before = std::exchange(here, {dial, measured});
}

// True: this step would lead back to the former brightness, which was no nearer to the reference.
bool CAutoContrastCtrl::LastMove::IsUndoneBy(double next, int reference) const
{
    constexpr double almost = 0.9; // share of the way back
    const int error = reference - here.measured, there = reference - before.measured;
    return trusted && (next - here.dial) / (before.dial - here.dial) >= almost && error * there < 0 &&
           std::abs(there) >= std::abs(error);
}

} // namespace autocontrol
