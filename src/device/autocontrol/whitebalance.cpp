#include "device/autocontrol/whitebalance.h"
#include <algorithm>
#include <cstdlib>

namespace autocontrol {
namespace {

enum Color : size_t { red, green, blue };
constexpr int onceSteps = 12; // by gains: in a row that find all settled; by temperature: at most

// Too dark or burnt out, a picture tells nothing about its light.
bool TellsColor(double darkest, const Rgb &means) { return darkest >= 5 && std::ranges::min(means) < 251; }

// A colour has only every third step, so its regulator remembers a green that has long moved on. Whatever it
// says, the step goes towards the setpoint: as many percent of the way as the speed, and at most all of it.
int64_t Towards(int64_t delta, int64_t change, uint32_t speed)
{
    const int64_t least = delta * speed / 100;
    return std::clamp(change, std::min(least, delta), std::max(least, delta));
}

} // namespace

CAutoWBCtrl::Dials CAutoWBCtrl::Begin(const Settings &settings, const ColorGains &colors, Dials dials)
{
    active = red;
    onceCounter = 0;
    if (settings.type == byTemperature) {
        ColorTemperature &temperature = dials.temperature;
        temperature.kelvin = std::max(temperature.kelvin, GetMinKelvin(colors, temperature.rgbModel));
        dials.gains = ComputeGains(colors, temperature, dials.gains);
    } else if (dials.gains.green > 10) {
        dials.gains.green = settings.gainMin;
    }
    dials = FitToRange(settings, dials);
    for (const Color color : {red, green, blue}) lastFactors[color] = colors.Factor(color, dials.gains);
    return dials;
}

// One gain is the least: more would only amplify noise.
CAutoWBCtrl::Dials CAutoWBCtrl::FitToRange(const Settings &settings, Dials dials)
{
    regulators.fill(CAutoRegulator(CAutoRegulator::longestHistory));
    if (settings.type != byGains) return dials;
    sensor::Gains &gains = dials.gains;
    const bool allAbove = std::min({gains.red, gains.green, gains.blue}) > settings.gainMin;
    for (const auto dial : ColorGains::dials)
        if (allAbove || gains.*dial < settings.gainMin) gains.*dial = settings.gainMin;
    return dials;
}

void CAutoWBCtrl::End()
{
    channels[red] = channels[blue] = {};
    channels[green].state = State::Idle;
}

CAutoWBCtrl::Wish CAutoWBCtrl::Regulate(const Settings &settings, const ColorGains &colors,
                                        const Dials &dials, const Rgb &means)
{
    if (settings.speed == 0 || settings.type == none || !active) return {dials};
    if (settings.type == byTemperature) {
        if (!settings.fullRange && !TellsColor(std::ranges::min(means), means)) return {dials};
        return StepTemperature(settings, colors, dials, means);
    }
    for (const Color color : {red, green, blue}) channels[color].measured = static_cast<int>(means[color]);
    if (!settings.fullRange && !TellsColor(means[*active], means)) return {dials};
    return StepGains(settings, colors, dials, means);
}

CAutoWBCtrl::Wish CAutoWBCtrl::StepTemperature(const Settings &settings, const ColorGains &colors,
                                               Dials dials, Rgb means)
{
    constexpr int nearEnough = 100; // K

    // The light is judged as the standard gains would show it, not by the picture that is corrected already.
    for (const Color color : {red, green, blue})
        means[color] = std::max(means[color], 1.0) * colors.Factor(color, colors.standard) /
                       colors.Factor(color, dials.gains);
    ColorTemperature &temperature = dials.temperature;
    const uint32_t estimate =
        std::clamp(RgbToKelvin(means, temperature.rgbModel).value_or(ColorTemperature().kelvin),
                   GetMinKelvin(colors, temperature.rgbModel), ColorTemperature::highest);

    const int now = static_cast<int>(temperature.kelvin), distance = static_cast<int>(estimate) - now;
    const bool converged = std::abs(distance) < nearEnough;
    if (!converged) {
        temperature.kelvin = static_cast<uint32_t>(now + distance / 4);
        dials.gains = ComputeGains(colors, temperature, dials.gains);
    }
    onceCounter = settings.once ? onceCounter + 1 : 0;
    return {.dials = dials, .done = settings.once && (converged || onceCounter >= onceSteps)};
}

CAutoWBCtrl::Wish CAutoWBCtrl::StepGains(const Settings &settings, const ColorGains &colors, Dials dials,
                                         const Rgb &means)
{
    constexpr double kpMin = 0.05, kpMax = 0.5;
    const size_t color = *active;
    active = color == red ? blue : color == blue ? green : red;
    Channel &channel = channels[color];
    const GainTable &table = colors.tables[color];
    int &gain = dials.gains.*ColorGains::dials[color];

    CAutoRegulator::Output output{.change = 0, .settled = true};
    if (const std::optional<int> setpoint = SetpointOf(color, settings, dials.gains)) {
        channel.error = *setpoint - channel.measured;
        const int64_t delta =
            color == green && *setpoint == 0
                ? table[settings.gainMin] - table[gain]
                : CAutoRegulator::GetProportionalDelta(*setpoint, channel.measured, table[gain]);
        const double kp = kpMin + (kpMax - kpMin) / 100 * settings.speed;
        // Red and blue may each be near enough to green, and yet too far from one another. The means are
        // cut to whole numbers, so a distance may be almost one more than it seems.
        const bool apart = std::abs(means[red] - settings.offsetRed - means[blue] + settings.offsetBlue) >=
                           settings.hysteresis;
        if (std::abs(channel.error) > (apart ? 0 : static_cast<int>(settings.hysteresis))) {
            output = regulators[color].Step(delta, kp, table.LocalStep(gain));
            // A part of the last bit of the way would end at the same entry of the table.
            constexpr uint32_t lastSpeed = 75;
            const bool near = std::abs(delta) <= 2 * table.LocalStep(gain);
            output.change =
                Towards(delta, output.change, near ? std::max(settings.speed, lastSpeed) : settings.speed);
        }
    }
    if (output.settled && gain >= settings.gainMin && gain <= settings.gainMax)
        channel.state = State::Settled;
    else
        gain = Move(color, settings, table, gain, output.change);

    const bool makingSure =
        settings.once && std::ranges::count(channels, State::Settled, &Channel::state) == 3;
    onceCounter = makingSure ? onceCounter + 1 : 0;
    return {.dials = dials, .done = onceCounter >= onceSteps, .hurry = makingSure};
}

// Red and blue follow green. Green sinks (0) while no gain is the least, and meets those that are stuck.
std::optional<int> CAutoWBCtrl::SetpointOf(size_t color, const Settings &settings,
                                           const sensor::Gains &gains) const
{
    const auto level = [](int value) { return std::clamp(value, 0, 255); };
    if (color != green)
        return level(channels[green].measured + (color == red ? settings.offsetRed : settings.offsetBlue));

    if (std::min({gains.red, gains.green, gains.blue}) > settings.gainMin) return 0;
    const auto stuck = [&](Color other, int gain) {
        return channels[other].state == State::Settled &&
               (gain == settings.gainMin || gain == settings.gainMax);
    };
    const bool redStuck = stuck(red, gains.red), blueStuck = stuck(blue, gains.blue);
    const int byRed = channels[red].measured - settings.offsetRed,
              byBlue = channels[blue].measured - settings.offsetBlue;
    if (!redStuck && !blueStuck) return {};
    return level(redStuck && blueStuck ? (byRed + byBlue) / 2 : redStuck ? byRed : byBlue);
}

// The gain for a change of the factor. A channel that asks in vain for the same as before is settled.
int CAutoWBCtrl::Move(size_t color, const Settings &settings, const GainTable &table, int gain,
                      int64_t change)
{
    const int64_t least = table[settings.gainMin], most = table[settings.gainMax];
    const int64_t target = std::clamp(table[gain] + change, least, most);
    const auto [lowest, highest] = table.Nearest(target);
    const int next = target == least ? settings.gainMin
                     : target == most
                         ? settings.gainMax
                         : std::clamp(std::clamp(gain, lowest, highest), settings.gainMin, settings.gainMax);
    const bool again = std::exchange(lastFactors[color], target) == target;
    channels[color].state = again && next == gain ? State::Settled : State::Regulating;
    return next;
}

} // namespace autocontrol
