/*
 * Works out which clocks, areas, gains and partial readouts are possible from the model, the board
 * and the settings in Current(). Nothing is stored in the sensor here, so an answer holds only
 * until the settings change. Clocks::Of relies on Nearest and that on List, as FindGain does on
 * GainFactors and MeasuredInFrame on MirroredByConversion.
 */
#include "device/sensor/sensor.h"
#include <algorithm>

namespace sensor {

Clocks Clocks::Of(std::vector<uint32_t> list, uint32_t standard)
{
    // The list must not be empty. Its ends are read before it is moved, as values in braces are
    // evaluated from left to right.
    Clocks clocks{list.front(), list.back(), 0, 0, std::move(list)};
    clocks.standard = clocks.Nearest(standard);
    return clocks;
}

std::vector<uint32_t> Clocks::List() const
{
    // With step 0 the loop below would never end, unless min equals max.
    if (step == 0 && min != max) return list;
    std::vector<uint32_t> all{min};
    while (all.back() < max) all.push_back(all.back() + step);
    return all;
}

uint32_t Clocks::Nearest(uint32_t mhz) const
{
    // Unlocked clocks count only with step 1: if max is 40 and unlocked 48, 45 stays and 50
    // becomes 48.
    if (step == 1) return std::clamp(mhz, min, std::max(max, unlocked));
    return std::ranges::min(List(), {},
                            [=](uint32_t clock) { return std::max(clock, mhz) - std::min(clock, mhz); });
}

AoiLimits Sensor::Limits() const
{
    const auto [x, y] = onChip.Factors();
    AoiLimits limits = model.areas;
    const auto scaled = [this](int size) { return static_cast<int>(size / Current().scaler.factor); };
    limits.max = {RoundDown(scaled(model.size.width) / x, limits.sizeStep.width),
                  RoundDown(scaled(model.size.height) / y, limits.sizeStep.height)};
    if (model.onlyFormats) limits.max = model.size; // a mode doesn't shrink them
    return limits;
}

std::optional<PartialReadoutRules> Sensor::GetPartialReadoutRules() const
{
    if (!PartialReadoutModes(VX_TRIGGER_OFF)) return {};
    PartialReadoutRules rules = OwnReadoutRules();
    // This may leave no mode at all. The rules are returned even then, since the camera has
    // partial readouts, just not with the present trigger.
    rules.modes &= PartialReadoutModes(board.TriggerMode());
    return rules;
}

Rect Sensor::Align(const Rect &area) const
{
    Require(area.left % 2 == 0 && area.top % 2 == 0); // the pattern of the colours stays
    return area;
}

// The conversion also turns the pictures of sensors that send the last line first.
uint32_t Sensor::MirroredByConversion() const
{
    const uint32_t turned = model.quirks.bottomUp ? VX_MIRROR_UP_DOWN : 0;
    // If the chip sends the last line first and up-down mirroring is left to the conversion, the
    // two cancel out and no line has to move.
    return (Current().mirror & ~Mirrors()) ^ turned;
}

Rect Sensor::MeasuredInFrame(Measuring kind) const
{
    const Rect &image = Current().area;
    const Rect part = Current().measuring[static_cast<size_t>(kind)].value_or(image);
    const uint32_t mirror = MirroredByConversion();
    // A mirrored part is counted from the opposite edge: in an image from 0 to 100, a part from 10
    // to 30 then begins at 70.
    return RectOf(mirror & VX_MIRROR_LEFT_RIGHT ? image.right - part.right : part.left - image.left,
                  mirror & VX_MIRROR_UP_DOWN ? image.bottom - part.bottom : part.top - image.top,
                  part.Width(), part.Height());
}

std::array<uint32_t, 4> Sensor::GainFactors(int gain) const
{
    const Amplification all = AmplificationAt(gain);
    const auto [master, red, green, blue] = IsColor() ? all : Amplification{all.master};
    return {master, red, green, blue};
}

std::optional<int> Sensor::FindGain(int channel, uint32_t factor) const
{
    uint32_t low = GainFactors(0)[channel];
    for (int gain = 0; gain < 100; gain++) {
        const uint32_t high = GainFactors(gain + 1)[channel];
        // The check keeps both unsigned differences from wrapping. A tie goes to the lower gain:
        // between 100 and 110, 105 still gives the gain of 100. Where the factors are all equal,
        // the first gain is found.
        if (low <= factor && factor <= high) return factor - low > high - factor ? gain + 1 : gain;
        low = high;
    }
    return {};
}

PixelShifts Sensor::HotPixelShifts() const
{
    const HotPixelTraits &traits = model.hotPixels;
    return IsColor() ? traits.color : board.Facts().Kind().smallLogic ? traits.monoOnSmallLogic : traits.mono;
}

// For sensors without commands of their own. Most groups have a number that asks what the sensor can do. The
// answer is 0.
void Sensor::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    Require(group != Group::Feature, error::notSupported);
    if (group == Group::MultiIo) {
        if (number == VX_MULTI_IO_HAS_BOARD && record.size() >= sizeof(uint32_t))
            std::ranges::fill(record.first(sizeof(uint32_t)), std::byte(0));
        Fail(error::unspecified);
    }
    const uint32_t query = group == Group::ScenePreset ? VX_SCENE_GET_SUPPORTED : 0;
    const bool scale = group == Group::Sharpness || group == Group::Saturation;
    if (scale || number == query) Require(record.size() == sizeof(uint32_t));
    if (number == query || (scale && number < VX_LEVEL_SET)) std::ranges::fill(record, std::byte(0));
    // The record is filled before this refuses, so a scene preset query gets its 0 along with the
    // error.
    Require(number == query && group != Group::ScenePreset, error::notSupportedByCamera);
}

} // namespace sensor
