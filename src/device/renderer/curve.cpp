/*
 * Builds the curves that map input levels to output levels for three colour channels, and reads
 * values off them. A curve consists of straight pieces with a level of their own at each end, so
 * it can jump between two pieces. Presets and records come with half as many pieces, which Halve
 * splits in two, and ToRecord goes back to the coarser form. Limited and WithGamma return changed
 * copies and leave the curve as it is.
 */
#include "device/renderer/curve.h"
#include "core/errors.h"
#include "oslib/perprocess.h"
#include <algorithm>
#include <cmath>
#include <span>

namespace renderer {
namespace {

constexpr size_t recordPieces = VX_CURVE_VALUES / 2; // pieces of a curve in a record
using Pairs = std::array<double, VX_CURVE_VALUES>;   // level at the start and end of each piece

// The level at one border between pieces, or at several borders in a row.
struct Knot {
    // Not explicit, so that a plain number in a list stands for one border, while {1, 23} means
    // level 1 at 23 borders in a row.
    constexpr Knot(double level, size_t times = 1) : level(level), times(times) {}
    double level;
    size_t times;
};

// Makes a curve from the levels at all 33 borders. With 34 levels it jumps at the border in the middle.
constexpr Pairs Knots(std::initializer_list<Knot> knots)
{
    // There is one place more than there are borders. Only a list that fills it too makes a curve
    // jump.
    std::array<double, recordPieces + 2> levels{};
    auto end = levels.begin();
    for (const Knot &knot : knots) end = std::fill_n(end, knot.times, knot.level);
    Pairs pairs{};
    // The end of a piece and the start of the next read the same level: values 1 and 2 both take
    // level 1. If all 34 are given, the second half reads one further: value 31 takes level 16,
    // value 32 takes level 17. So the first channel of the last map jumps from 0 to 0.275.
    for (size_t i = 0; i < pairs.size(); i++)
        pairs[i] = levels[(i + 1) / 2 + (end == levels.end() && i >= recordPieces)];
    return pairs;
}

// clang-format off
constexpr Pairs colorMaps[][3] = {
    {Knots({0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, {1, 23}}),
     Knots({{0, 12}, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, {1, 12}}),
     Knots({{0, 23}, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, 1})},
    {Knots({0, 0.0625, 0.125, 0.1875, 0.25, 0.3125, 0.375, 0.4375, 0.5, 0.5625, 0.625, 0.6875, 0.75, 0.8125,
            0.875, 0.9375, {1, 17}}),
     Knots({{0, 18}, 0.143, 0.286, 0.429, 0.571, 0.714, 0.857, {1, 9}}),
     Knots({0, 0.0625, 0.125, 0.1875, 0.25, 0.3125, 0.375, 0.4375, 0.5, 0.5, 0.4375, 0.375, 0.3125, 0.25,
            0.1875, 0.125, 0.0625, {0, 9}, 0.143, 0.286, 0.429, 0.571, 0.714, 0.857, 1})},
    {Knots({0, 0.143, 0.286, 0.429, 0.571, 0.714, 0.857, {1, 18}, 0.971, 0.941, 0.912, 0.883, 0.853, 0.824,
            0.794, 0.765}),
     Knots({{0, 9}, 0.143, 0.286, 0.429, 0.571, 0.714, 0.857, {1, 10}, 0.909, 0.819, 0.728, 0.637, 0.547,
            0.456, 0.366, 0.275}),
     Knots({{0, 18}, 0.143, 0.286, 0.429, 0.571, 0.714, 0.857, {1, 9}})},
    {Knots({{0, 12}, 0.2, 0.4, 0.6, 0.8, {1, 17}}),
     Knots({{0, 6}, 0.182, 0.364, 0.546, 0.728, 0.91, 0.925, 0.94, 0.955, 0.97, 0.985, 1, 0.8, 0.6, 0.4, 0.2,
            {0, 7}, 0.2, 0.4, 0.6, 0.8, 1}),
     Knots({0, 0.2, 0.4, 0.6, 0.8, 1, 1, 0.8, 0.6, 0.4, 0.2, {0, 12}, 0.2, 0.4, 0.6, 0.8, {1, 6}})},
    {Knots({0.25, 0.313, 0.375, 0.438, 0.5, 0.375, 0.25, 0.125, {0, 9}, 0.25, 0.5, 0.75, {1, 13}}),
     Knots({{0, 9}, 0.157, 0.313, 0.47, 0.627, 0.69, 0.754, 0.818, 0.882, 0.911, 0.941, 0.971, 1, 0.875, 0.75,
            0.625, 0.5, 0.375, 0.25, 0.125, 0, 0.2, 0.4, 0.6, 0.8}),
     Knots({0.25, 0.313, 0.375, 0.438, 0.5, 0.563, 0.625, 0.688, 0.75, 0.719, 0.689, 0.658, 0.627, 0.47,
            0.314, 0.157, {0, 13}, 0.2, 0.4, 0.6, 0.8})},
    {Knots({0.745, 0.652, 0.558, 0.465, 0.372, 0.278, 0.185, 0.091, {0, 9}, 0.275, 0.366, 0.456, 0.547, 0.637,
            0.728, 0.819, 0.909, {1, 9}}),
     Knots({0.745, 0.652, 0.558, 0.465, 0.372, 0.278, 0.185, 0.091, {0, 17}, 0.091, 0.185, 0.278, 0.372,
            0.465, 0.558, 0.652, 0.745}),
     Knots({{1, 9}, 0.909, 0.819, 0.728, 0.637, 0.547, 0.456, 0.366, 0.275, {0, 9}, 0.091, 0.185, 0.278,
            0.372, 0.465, 0.558, 0.652, 0.745})},
};
// clang-format on

Pairs Line(double start, double slope)
{
    Pairs pairs;
    // Levels stop at 1 but have no lower limit. With slope 2 the line reaches 1 at border 16 of 32
    // and stays there.
    for (size_t i = 0; i < pairs.size(); i++)
        pairs[i] = std::min(start + slope * double((i + 1) / 2) / recordPieces, 1.0);
    return pairs;
}

// Each test relies on those before it and on the order of the preset numbers, so a new preset must
// be put in at the place that fits its number.
Pairs PresetChannel(uint32_t number, uint32_t color)
{
    constexpr double warmth[] = {0.118, 0.059, 0};
    if (number == VX_CURVE_STRAIGHT) return Line(0, 1);
    if (number == VX_CURVE_NEGATIVE) return Line(1, -1);
    if (number <= VX_CURVE_MAP_6) return colorMaps[number - VX_CURVE_MAP_1][color];
    if (number == VX_CURVE_WARM) return Line(warmth[color], 1);
    // The comparison gives slope 1 for the channel that the preset names and 0 for the other two,
    // which stay black.
    if (number <= VX_CURVE_BLUE) return Line(0, number - VX_CURVE_RED == color);
    Require(number <= VX_CURVE_GAIN_8);
    // The slope doubles from one number to the next: 2, 4, 8.
    return Line(0, 2 << (number - VX_CURVE_GAIN_2));
}

Curve::Channel Halve(std::span<const double, VX_CURVE_VALUES> pairs)
{
    Curve::Channel channel;
    for (size_t k = 0; k < recordPieces; k++) {
        const double start = pairs[2 * k], end = pairs[2 * k + 1], middle = (start + end) * 0.5;
        // The middle is NaN if either level is, so one test covers both. Infinite levels can pass,
        // and clamping brings them into range later.
        Require(!std::isnan(middle));
        // A piece from 0.2 to 0.4 becomes two: 0.2 to 0.3 and 0.3 to 0.4. With its own point in
        // the middle, a piece follows a gamma curve more closely.
        std::ranges::copy(std::array{start, middle, middle, end}, &channel[4 * k]);
    }
    return channel;
}

template <class Change> Curve Each(Curve curve, Change change)
{
    // The curve came by value, so the caller's one doesn't change.
    for (Curve::Channel &channel : curve.channels) std::ranges::transform(channel, channel.begin(), change);
    return curve;
}

} // namespace

Curve Curve::Preset(uint32_t number)
{
    Curve curve;
    for (uint32_t color = 0; color < 3; color++) curve.channels[color] = Halve(PresetChannel(number, color));
    return curve;
}

const std::shared_ptr<const Curve> &Curve::Straight()
{
    return oslib::Once([] { return new auto(std::make_shared<const Curve>(Preset(VX_CURVE_STRAIGHT))); });
}

Curve Curve::FromRecord(const VxCurve &record)
{
    Curve curve;
    // If the record says that its channels are equal, the first one counts for all, and whatever
    // stands in the others isn't read.
    for (size_t color = 0; color < 3; color++)
        curve.channels[color] = Halve(record.values[record.channels_equal ? 0 : color]);
    return curve;
}

VxCurve Curve::ToRecord() const
{
    VxCurve record{};
    // Takes the outer levels of each pair of halves: values 0, 1, 2, 3 come from 0, 3, 4, 7. What
    // Halve made is undone exactly, but a middle that gamma has moved is lost.
    for (size_t color = 0; color < 3; color++)
        for (size_t i = 0; i < VX_CURVE_VALUES; i++) record.values[color][i] = channels[color][2 * i + i % 2];
    record.channels_equal = ChannelsEqual();
    return record;
}

Curve Curve::Limited() const
{
    return Each(*this, [](double level) { return std::clamp(level, 0.0, 1.0); });
}

Curve Curve::WithGamma(double gamma) const
{
    if (gamma == 1) return Limited();
    // Limiting comes first, because a negative level to a broken power would be NaN. Levels 0 and
    // 1 stay, and with gamma 2 a level of 0.25 becomes 0.5.
    return Each(Limited(), [=](double level) { return std::pow(level, 1 / gamma); });
}

int Curve::Sample(size_t color, size_t sample, size_t values) const
{
    // The sample must be below values, or the piece lies beyond the end of the curve.
    const size_t piece = sample * pieces / values;
    const auto largest = double(values - 1);
    // Dividing by the largest sample instead of their number lets the last sample reach the very
    // end: with at least as many values as pieces, its part is 1 in the last piece.
    const double part = double(sample) / largest * pieces - double(piece); // may be a little above 1
    const double level = part * channels[color][2 * piece + 1] + (1 - part) * channels[color][2 * piece];
    // Clamped because a curve needn't have been limited before. Adding 0.5 rounds to the nearest:
    // level 0.5 of 255 gives 128.
    return static_cast<int>(std::clamp(level, 0.0, 1.0) * largest + 0.5);
}

} // namespace renderer
