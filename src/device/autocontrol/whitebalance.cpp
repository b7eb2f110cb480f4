#include "device/autocontrol/whitebalance.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace autocontrol {
namespace {

enum Color : size_t { red, green, blue };
// Settings::once ends after so many steps in a row with settled gains; by temperature after so many in all.
constexpr int onceSteps = 12;
constexpr int mostReversals = 16; // of gains that follow one another, and might go round in circles

// A picture that is too dark or burnt out tells nothing about its light. The limits are wider by one if
// pictures with the same dials have shown the light before.
bool TellsColor(double darkest, const Rgb &means, bool hasShown)
{
    return darkest >= 5 - hasShown && std::ranges::min(means) < 251 + hasShown;
}

} // namespace

CAutoWBCtrl::Dials CAutoWBCtrl::Begin(const Settings &settings, const ColorGains &colors, Dials dials)
{
    active = red;
    onceCounter = 0;
    searched = false;
    if (settings.type == byTemperature) {
        ColorTemperature &temperature = dials.temperature;
        temperature.kelvin = std::max(temperature.kelvin, GetMinKelvin(colors, temperature.rgbModel));
        dials.gains = ComputeGains(colors, temperature, dials.gains);
    } else if (dials.gains.green > 10) {
        dials.gains.green = settings.gainMin;
    }
    return FitToRange(settings, dials);
}

// At least one gain is the least that is allowed, as more would only amplify noise.
CAutoWBCtrl::Dials CAutoWBCtrl::FitToRange(const Settings &settings, Dials dials)
{
    regulators.fill(CAutoRegulator(CAutoRegulator::longestHistory));
    Wake();
    if (settings.type != byGains) return dials;
    sensor::Gains &gains = dials.gains;
    const bool allAbove = std::min({gains.red, gains.green, gains.blue}) > settings.gainMin;
    for (const auto dial : ColorGains::dials)
        gains.*dial =
            allAbove ? settings.gainMin : std::clamp(gains.*dial, settings.gainMin, settings.gainMax);
    return dials;
}

void CAutoWBCtrl::End()
{
    Wake();
    channels[red] = channels[blue] = {};
    channels[green].state = State::Idle;
}

CAutoWBCtrl::Wish CAutoWBCtrl::Regulate(const Settings &settings, const ColorGains &colors,
                                        const Dials &dials, const Rgb &means, const Rendering &rendering)
{
    if (rendering.negative) return RegulateNegative(settings, colors, dials, means, rendering);
    searched |= search.over;
    if (settings.speed == 0 || settings.type == none || !active) return {dials};
    const bool stepsGains = settings.type == byGains;
    if (stepsGains)
        for (const Color color : {red, green, blue})
            channels[color].measured = static_cast<int>(means[color]);
    // A matrix may leave nothing of a colour that is there.
    const double darkest = rendering.corrected ? std::ranges::max(means)
                           : stepsGains        ? means[*active]
                                               : std::ranges::min(means);
    const Dials best = BestDials(dials);
    if (!settings.fullRange && !TellsColor(darkest, means, search.best && best == dials)) {
        // A move may have gone too far: go back to the best dials. If they don't help, the light has changed.
        if (best == dials)
            Wake();
        else
            search.over = (search.reversals += mostReversals / 2) >= mostReversals;
        return {best};
    }
    const Sight seen{dials, means[red] - means[green] - settings.offsetRed,
                     means[blue] - means[green] - settings.offsetBlue};
    // What the gains couldn't take out of a tint wavers with the brightness.
    if (search.over &&
        !seen.Resembles(*search.best, std::max(settings.hysteresis + 1.0, search.best->Tint() / 8)))
        Wake();
    return stepsGains ? StepGains(settings, colors, dials, seen)
                      : StepTemperature(settings, colors, dials, means, seen);
}

// Counted from the other end it is a picture like any other. Only what is told of it counts as it looks.
CAutoWBCtrl::Wish CAutoWBCtrl::RegulateNegative(Settings settings, const ColorGains &colors,
                                                const Dials &dials, Rgb means, Rendering rendering)
{
    const auto invert = [this] {
        for (Channel &channel : channels) channel.measured = 255 - channel.measured, channel.error *= -1;
    };
    for (double &mean : means) mean = 255 - mean;
    settings.offsetRed *= -1;
    settings.offsetBlue *= -1;
    rendering.negative.reset();
    invert();
    const Wish wish = Regulate(settings, colors, dials, means, rendering);
    invert();
    return wish;
}

CAutoWBCtrl::Wish CAutoWBCtrl::StepTemperature(const Settings &settings, const ColorGains &colors,
                                               Dials dials, Rgb means, const Sight &seen)
{
    constexpr int nearEnough = 100; // K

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
        search.over = std::abs(distance) < nearEnough || search.reversals >= mostReversals;
        if (!search.over) temperature.kelvin = static_cast<uint32_t>(now + move);
        dials.gains = ComputeGains(colors, temperature, dials.gains); // the present ones may be set by hand
    }
    onceCounter = settings.once ? onceCounter + 1 : 0;
    return {.dials = dials, .done = settings.once && (search.over || onceCounter >= onceSteps)};
}

CAutoWBCtrl::Wish CAutoWBCtrl::StepGains(const Settings &settings, const ColorGains &colors, Dials dials,
                                         const Sight &seen)
{
    constexpr int mostIdle = 6; // green moves only when red and blue are stuck: each gets a second look
    if (!search.over) {
        const int least = std::min({dials.gains.red, dials.gains.green, dials.gains.blue});
        if (!search.best || (least <= settings.gainMin && seen.Tint() < search.best->Tint()))
            search.best = seen;
        const size_t color = *active;
        active = color == red ? blue : color == blue ? green : red;
        const int move = StepGain(color, settings, colors.tables[color], dials.gains, seen.Tint());
        search.idle = move ? 0 : search.idle + 1;
        if (move) search.reversals += std::exchange(search.moves[color], move) * move < 0;

        if (search.idle == mostIdle) search.best = seen;
        search.over = search.idle == mostIdle || search.reversals >= mostReversals;
        if (search.over) dials = BestDials(dials);
    }
    if (search.over)
        for (Channel &channel : channels) channel.state = State::Settled;
    const bool makingSure =
        settings.once && std::ranges::count(channels, State::Settled, &Channel::state) == 3;
    onceCounter = makingSure ? onceCounter + 1 : 0;
    return {.dials = dials, .done = onceCounter >= onceSteps, .hurry = makingSure};
}

// The white balance never changes the master gain.
CAutoWBCtrl::Dials CAutoWBCtrl::BestDials(const Dials &now) const
{
    Dials best = search.best ? search.best->dials : now;
    best.gains.master = now.gains.master;
    return best;
}

// Returns by how much the gain was moved.
int CAutoWBCtrl::StepGain(size_t color, const Settings &settings, const GainTable &table,
                          sensor::Gains &gains, double tint)
{
    constexpr double kpMin = 0.05, kpMax = 0.5;
    Channel &channel = channels[color];
    int &gain = gains.*ColorGains::dials[color];
    int next = std::clamp(gain, settings.gainMin, settings.gainMax);
    if (const std::optional<int> setpoint = SetpointOf(color, settings, gains)) {
        channel.error = *setpoint - channel.measured;
        const int64_t delta =
            color == green && *setpoint == 0
                ? table[settings.gainMin] - table[gain]
                : CAutoRegulator::GetProportionalDelta(*setpoint, channel.measured, table[gain]);
        // Red and blue may each be near enough to green, and yet too far from one another.
        const bool apart =
            tint > settings.hysteresis + 1 && table[table.Nearest(table[gain] + delta)] != table[gain];
        if (apart || std::abs(channel.error) > static_cast<int>(settings.hysteresis))
            next = table.Move(gain,
                              regulators[color].Step(delta, kpMin + (kpMax - kpMin) / 100 * settings.speed),
                              settings.gainMin, settings.gainMax);
    }
    const int move = next - gain;
    gain = next;
    channel.state = move ? State::Regulating : State::Settled;
    return move;
}

// The mean that a colour should have; empty: leave its gain. Red and blue follow green. Green sinks, towards
// 0, while no gain is at its least; and it comes to meet red or blue if they are stuck at a limit.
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

} // namespace autocontrol
