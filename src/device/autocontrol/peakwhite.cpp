#include "device/autocontrol/peakwhite.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

namespace autocontrol {
namespace {

bool CanJudge(const Window &window)
{
    const formats::PixelLayout &layout = window.Layout();
    const bool rgb = layout.family == layout.Color && layout.bits[0] >= 5 &&
                     formats::FormatOf(window.ColorMode()) != VX_CM_BGRY8_PACKED;
    return window.Pixels() && (rgb || layout.family == layout.Grey);
}

// The channel that counts; empty: all three, each by itself.
std::optional<int> ChannelOf(const PeakWhite &set, const formats::PixelLayout &layout)
{
    if (layout.Components() == 1) return 0;
    if (set.channel != VX_PEAK_RED && set.channelMode != VX_PEAK_AS_CHOSEN) return {};
    if (set.channel == VX_PEAK_ALL_COLORS) return Window::mean;
    const int channel = std::countr_zero(set.channel);
    return layout.Bytes() == 2 ? 2 - channel : channel; // in pixels of 16 bits the first one is blue
}

} // namespace

void PeakWhite::Check() const
{
    Require(mode <= VX_AUTO_ONCE && skip <= mostSkip && granularity <= 2 && channelMode <= VX_PEAK_AVERAGE);
    Require(reference > 0 && reference <= mostReference && hysteresis <= mostHysteresis);
    Require(channel == VX_PEAK_ALL_COLORS || (channel <= VX_PEAK_BLUE && std::has_single_bit(channel)));
    Require(std::isfinite(shortest) && std::isfinite(longest) &&
            (shortest == 0 || longest == 0 || shortest < longest));
}

std::optional<PeakWhite::Sight> PeakWhite::Evaluate(const Image &picture, const Rendering &rendering) const
{
    const Window window(picture, area, rendering);
    if (!CanJudge(window)) return {};
    const std::optional<int> one = ChannelOf(*this, window.Layout());
    const auto shareOf = [&](auto countOf) {
        const auto count = [&](int which) { return static_cast<double>(countOf(which)); };
        const double pixels = one                              ? count(*one)
                              : channelMode == VX_PEAK_LARGEST ? std::max({count(0), count(1), count(2)})
                                                               : (count(0) + count(1) + count(2)) / 3;
        return pixels * all / static_cast<double>(window.Pixels());
    };

    const Sight seen{shareOf([&](int which) { return window.CountWhite(which); }) - reference};
    if (seen.excess > 0 || IsRight(seen)) return seen;

    // Too dark: which value would have to become white? Only this takes histograms.
    const uint32_t white = window.White();
    thread_local std::array<std::vector<uint32_t>, Window::mean + 1> histograms;
    const auto bins = [](int which) -> auto & { return histograms[static_cast<size_t>(which)]; };
    for (int which = one.value_or(0); which <= one.value_or(2); which++) {
        bins(which).assign(window.Largest() + 1, 0);
        window.Count(which, bins(which));
        std::partial_sum(bins(which).rbegin(), bins(which).rend(), bins(which).rbegin());
    }
    for (uint32_t value = white - 1; value > 0; value--)
        if (shareOf([&](int which) { return bins(which)[value]; }) >= reference)
            return Sight{seen.excess, double(white) / value};
    return Sight{seen.excess, 2};
}

double PeakWhite::NextExposure(double exposure, const Sight &seen, const sensor::Range &exposures) const
{
    const double factor = seen.excess < 0            ? seen.stretch
                          : seen.excess < 0.03 * all ? 0.99
                          : seen.excess < 0.5 * all  ? 0.75
                                                     : 0.5;
    const double next = exposure * factor + (factor > 1 ? exposures.step : -exposures.step) / 2;
    const double most = longest == 0 ? exposures.max : std::min(longest, exposures.max);
    return std::max({std::min(next, most), shortest, exposures.min});
}

std::optional<double> PeakWhiteSearch::Step(const PeakWhite &set, double exposure,
                                            const PeakWhite::Sight &seen, const sensor::Range &exposures)
{
    if (chosen) {
        // Noise alone may change the share by much, so "once" doesn't begin anew.
        const double tolerance =
            set.mode == VX_AUTO_ONCE ? PeakWhite::all : set.hysteresis + PeakWhite::all / 100.0;
        if (chosen->IsAt(exposure) && std::abs(seen.excess - chosen->excess) <= tolerance) return {};
        *this = {};
    }
    if (set.IsRight(seen)) {
        *this = {};
        return {};
    }
    const Trial here{exposure, exposures.step, seen.excess};
    const bool tooDark = seen.excess < 0;
    (tooDark ? dark : bright) = here;
    if (dark && bright && dark->exposure >= bright->exposure) // the light has changed
        (tooDark ? bright : dark).reset();

    double next = set.NextExposure(exposure, seen, exposures);
    if (dark && bright) {
        const double step = std::max(dark->step, bright->step); // chips round down, so a quarter is added
        if (bright->exposure - dark->exposure < 1.5 * step) {
            chosen = std::abs(dark->excess) <= std::abs(bright->excess) ? dark : bright;
            next = chosen->exposure + chosen->step / 4;
        } else if (next < dark->exposure + step || next > bright->exposure - step) {
            next = std::midpoint(dark->exposure, bright->exposure) + step / 4;
        }
    }
    return here.IsAt(next) ? std::nullopt : std::optional(next);
}

} // namespace autocontrol
