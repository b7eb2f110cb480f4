#include "device/autocontrol/whitebalance.h"
#include <algorithm>
#include <cmath>
#include <Eigen/LU>
#include <numeric>
#include <utility>

namespace autocontrol {
namespace {

enum Color : size_t { red, green, blue };
// Settings::once ends after so many steps in a row with settled gains; by temperature after so many in all.
constexpr int onceSteps = 12;
constexpr int maxReversals = 10; // of gains that follow one another, and might go round in circles
// The exposure follows the gains that a search has found, and may show them in other colours, so that the
// next search begins. In the light of one lamp each therefore waits four times as long as the last one, in
// steps with a tint. Steps at rest make the next wait shorter.
constexpr int leastPatience = 64, maxPatience = 4096, forgottenAtRest = 8;

// A picture that is too dark or burnt out says nothing about its light. The limits are wider by one if
// pictures with the same dials have shown the light before.
bool ShowsColor(double darkest, const Rgb &means, bool hasShown)
{
    return darkest >= 5 - hasShown && std::ranges::min(means) < 251 + hasShown;
}

// The colours, from 1 to 255, that a picture had before its correction; what becomes grey counts as grey. A
// correction may leave next to nothing of a difference between colours. The damping keeps noise from being
// taken for it.
Rgb Uncorrected(const Rgb &means, const renderer::Matrix &correction)
{
    using Matrix = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
    const Matrix forth = Eigen::Map<const Matrix>(correction.data()), damping = 0.2 * Matrix::Identity();
    const Matrix back = (forth.transpose() * forth + damping).inverse() * (forth.transpose() + damping);
    const Eigen::Vector3d colors = back * Eigen::Map<const Eigen::Vector3d>(means.data()),
                          grey = back * Eigen::Vector3d::Ones();
    Rgb light;
    for (const Color color : {red, green, blue})
        light[color] = std::min(std::max(1.0, colors[color] / grey[color]), 255.0); // 1 if that is no number
    return light;
}

// The colours of the lamp, whatever gains and correction a picture of it has.
Rgb LampOf(const Rgb &seen, const ColorGains &colors, const sensor::Gains &gains,
           const renderer::Matrix &correction)
{
    Rgb lamp = Uncorrected(seen, correction);
    for (const Color color : {red, green, blue}) lamp[color] /= colors.Factor(color, gains);
    return lamp;
}

// Pictures show the colours of a lamp to a few hundredths; its brightness doesn't count.
bool AreAlike(const Rgb &lamp, const Rgb &other)
{
    const auto [min, max] =
        std::minmax({lamp[red] / other[red], lamp[green] / other[green], lamp[blue] / other[blue]});
    return max < 1.06 * min;
}

// More than the least gain would only amplify noise, so one of the colours has it.
bool HasMin(const sensor::Gains &gains, int min)
{
    return std::min({gains.red, gains.green, gains.blue}) <= min;
}

// By how much a gain's factor has to change before the light becomes grey: all colours come up to the one
// that is brightest with the least gain. They meet one that can't come up so far half way.
int64_t MissingFactor(size_t color, const CAutoWBCtrl::Settings &settings, const ColorGains &colors,
                      const sensor::Gains &gains, const Rgb &lamp)
{
    double brightest = 0, reachable = 255;
    for (const Color other : {red, green, blue}) {
        const GainTable &table = colors.tables[other];
        brightest = std::max(brightest, lamp[other] * table[settings.gainMin]);
        reachable = std::min(reachable, lamp[other] * table[settings.gainMax]);
    }
    const double level = std::midpoint(brightest, std::min(brightest, reachable));
    return std::llround(level / lamp[color]) - colors.Factor(color, gains);
}

} // namespace

CAutoWBCtrl::Dials CAutoWBCtrl::Begin(const Settings &settings, const ColorGains &colors, Dials dials)
{
    active = red;
    onceCounter = 0;
    searched = false;
    patience = waited = 0;
    if (settings.type == byTemperature) {
        ColorTemperature &temperature = dials.temperature;
        temperature.kelvin = std::max(temperature.kelvin, GetMinKelvin(colors, temperature.rgbModel));
        dials.gains = ComputeGains(colors, temperature, dials.gains);
    } else if (dials.gains.green > 10) {
        dials.gains.green = settings.gainMin;
    }
    return FitToRange(settings, dials);
}

CAutoWBCtrl::Dials CAutoWBCtrl::FitToRange(const Settings &settings, Dials dials)
{
    regulators.fill(CAutoRegulator(CAutoRegulator::longestHistory));
    Wake();
    if (settings.type != byGains) return dials;
    sensor::Gains &gains = dials.gains;
    const int max = HasMin(gains, settings.gainMin) ? settings.gainMax : settings.gainMin;
    for (const auto dial : ColorGains::dials) gains.*dial = std::clamp(gains.*dial, settings.gainMin, max);
    return dials;
}

void CAutoWBCtrl::End()
{
    Wake();
    channels[red] = channels[blue] = {};
    channels[green].state = State::Idle;
}

CAutoWBCtrl::Adjustment CAutoWBCtrl::Regulate(const Settings &settings, const ColorGains &colors,
                                              const Dials &dials, const Rgb &means,
                                              const Rendering &rendering)
{
    if (rendering.negative) return RegulateNegative(settings, colors, dials, means, rendering);
    searched |= search.over;
    if (settings.speed == 0 || settings.type == none || !active) return {dials};
    const bool stepsGains = settings.type == byGains;
    const Measurement seen{
        dials, {means[red] - settings.offsetRed, means[green], means[blue] - settings.offsetBlue}};
    if (stepsGains)
        for (const Color color : {red, green, blue}) {
            channels[color].measured = static_cast<int>(means[color]);
            channels[color].error = static_cast<int>(seen.colors[green] - seen.colors[color]);
        }
    // A matrix may leave nothing of a colour that is there.
    const double darkest = rendering.correction != renderer::identity ? std::ranges::max(means)
                           : stepsGains                               ? means[*active]
                                                                      : std::ranges::min(means);
    const Dials best = BestDials(dials);
    if (!settings.fullRange && !ShowsColor(darkest, means, search.best && best == dials)) {
        // A move may have gone too far: go back to the best dials. If they don't help, the light has changed.
        if (best == dials)
            Wake();
        else
            search.over = (search.reversals += maxReversals / 2) >= maxReversals;
        return {best};
    }
    const Rgb lamp = LampOf(seen.colors, colors, dials.gains, rendering.correction);
    if (search.over) {
        // What the gains couldn't take out of a tint wavers with the brightness.
        const double tolerance =
            std::max(settings.hysteresis + 1.0, search.best->Tint() / (stepsGains ? 4 : 8));
        const bool hasTint = seen.TintAgainst(*search.best) > tolerance;
        const bool isNew = best != dials || !AreAlike(lamp, searchedLamp);
        if (!hasTint) {
            patience = std::max(patience - forgottenAtRest, 0);
            waited = 0;
        } else if (isNew || waited++ >= patience) {
            patience = isNew ? 0 : std::clamp(4 * patience, leastPatience, maxPatience);
            waited = 0;
            searchedLamp = lamp;
            Wake();
        }
    }
    return stepsGains ? StepGains(settings, colors, dials, seen, lamp)
                      : StepTemperature(settings, colors, dials, means, seen);
}

// Counted from the other end, a negative is a picture like any other. Only what applications see is counted
// as it looks.
CAutoWBCtrl::Adjustment CAutoWBCtrl::RegulateNegative(Settings settings, const ColorGains &colors,
                                                      const Dials &dials, Rgb means, Rendering rendering)
{
    const auto invert = [this] {
        for (Channel &channel : channels) channel.measured = 255 - channel.measured, channel.error *= -1;
    };
    for (double &mean : means) mean = 255 - mean;
    settings.offsetRed *= -1;
    settings.offsetBlue *= -1;
    rendering.negative = false;
    invert();
    const Adjustment adjustment = Regulate(settings, colors, dials, means, rendering);
    invert();
    return adjustment;
}

CAutoWBCtrl::Adjustment CAutoWBCtrl::StepTemperature(const Settings &settings, const ColorGains &colors,
                                                     Dials dials, Rgb means, const Measurement &seen)
{
    constexpr int nearEnough = 100, maxTemperatureReversals = 16; // in K; between red and blue

    if (!search.over) {
        // The light is judged as the standard gains would show it: the picture is corrected already.
        for (const Color color : {red, green, blue})
            means[color] = std::max(means[color], 1.0) * colors.Factor(color, colors.standard) /
                           colors.Factor(color, dials.gains);
        ColorTemperature &temperature = dials.temperature;
        const uint32_t estimate =
            std::clamp(RgbToKelvin(means, temperature.rgbModel), GetMinKelvin(colors, temperature.rgbModel),
                       ColorTemperature::highest);
        const int now = static_cast<int>(temperature.kelvin), distance = static_cast<int>(estimate) - now;
        search.best = seen;
        const int move = distance / 4;
        search.reversals += std::exchange(search.moves[0], move) * move < 0;
        search.over = std::abs(distance) < nearEnough || search.reversals >= maxTemperatureReversals;
        if (!search.over) temperature.kelvin = static_cast<uint32_t>(now + move);
        dials.gains = ComputeGains(colors, temperature, dials.gains); // the present ones may be set manually
    }
    onceCounter = settings.once ? onceCounter + 1 : 0;
    return {.dials = dials, .done = settings.once && (search.over || onceCounter >= onceSteps)};
}

CAutoWBCtrl::Adjustment CAutoWBCtrl::StepGains(const Settings &settings, const ColorGains &colors,
                                               Dials dials, const Measurement &seen, const Rgb &lamp)
{
    constexpr double kpMin = 0.05, kpMax = 0.5;
    constexpr int all = 3, maxArrived = 3 * all;
    if (!search.over) {
        const size_t color = *active;
        active = color == red ? blue : color == blue ? green : red;
        const GainTable &table = colors.tables[color];
        int &gain = dials.gains.*ColorGains::dials[color];
        const int before = gain, min = settings.gainMin, max = settings.gainMax;
        const bool hasMin = HasMin(dials.gains, min);
        const bool isGrey = hasMin && seen.Tint() <= settings.hysteresis;
        // Once all gains have arrived, earlier pictures don't count: they may have been dark or burnt out.
        if (!search.best || isGrey || search.arrived == all ||
            (hasMin && seen.RelativeTint() < search.best->RelativeTint()))
            search.best = seen;

        // White only means that there is at least so much of a colour.
        const int64_t missing = channels[color].measured > 250
                                    ? -table[gain] / 3
                                    : MissingFactor(color, settings, colors, dials.gains, lamp);
        const int nearest = std::clamp(table.Nearest(table[gain] + missing), min, max);
        // If a tint is left where all gains have arrived, each tries a neighbour and comes back. A gain that
        // has to come back has still arrived; one that has to go on follows the light.
        const bool goesBack = search.arrived > all && search.moves[color] * missing < 0;
        search.arrived = goesBack || table[nearest] == table[gain] ? search.arrived + 1 : 0;
        gain = std::clamp(gain, min, max);
        if (!isGrey && (search.arrived == 0 || search.arrived > all)) {
            const double kp = kpMin + (kpMax - kpMin) / 100 * settings.speed;
            gain = table.Move(gain, regulators[color].Step(missing, kp), min, max);
        }
        const int move = gain - before;
        if (move) search.reversals += std::exchange(search.moves[color], move) * move < 0;
        channels[color].state = move ? State::Regulating : State::Settled;
        search.over = (isGrey && !move) || search.arrived == maxArrived || search.reversals >= maxReversals;
        if (search.over) dials = BestDials(dials);
    }
    if (search.over)
        for (Channel &channel : channels) channel.state = State::Settled;
    onceCounter = settings.once && search.over ? onceCounter + 1 : 0;
    return {.dials = dials, .done = onceCounter >= onceSteps, .hurry = onceCounter > 0};
}

// The white balance never changes the master gain.
CAutoWBCtrl::Dials CAutoWBCtrl::BestDials(const Dials &now) const
{
    Dials best = search.best ? search.best->dials : now;
    best.gains.master = now.gains.master;
    return best;
}

} // namespace autocontrol
