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
    Require(mode <= VX_AUTO_ONCE && skip <= maxSkip && granularity <= 2 && channelMode <= VX_PEAK_AVERAGE);
    Require(reference > 0 && reference <= maxReference && hysteresis <= maxHysteresis);
    Require(channel == VX_PEAK_ALL_COLORS || (channel <= VX_PEAK_BLUE && std::has_single_bit(channel)));
    Require(std::isfinite(shortest) && std::isfinite(longest) &&
            (shortest == 0 || longest == 0 || shortest < longest));
}

std::optional<PeakWhite::Measurement> PeakWhite::Evaluate(const Image &picture,
                                                          const Rendering &rendering) const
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

    const Measurement seen{shareOf([&](int which) { return window.CountWhite(which); }) - reference};
    if (seen.excess > 0 || IsRight(seen)) return seen;

    // Too dark: which value would have to become white? Only this takes histograms.
    const uint32_t white = window.White(one.value_or(Window::mean));
    thread_local std::array<std::vector<uint32_t>, Window::mean + 1> histograms;
    const auto bins = [](int which) -> auto & { return histograms[static_cast<size_t>(which)]; };
    for (int which = one.value_or(0); which <= one.value_or(2); which++) {
        bins(which).assign(window.Largest() + 1, 0);
        window.Count(which, bins(which));
        std::partial_sum(bins(which).rbegin(), bins(which).rend(), bins(which).rbegin());
    }
    for (uint32_t value = white - 1; value > 0; value--) {
        const auto countOf = [&](int which) { // rounded up, so that black never counts
            return bins(which)[(value * window.White(which) + white - 1) / white];
        };
        if (shareOf(countOf) >= reference) return Measurement{seen.excess, double(white) / value};
    }
    return Measurement{seen.excess, 2};
}

double PeakWhite::NextExposure(double exposure, const Measurement &seen, const sensor::Range &exposures,
                               double fall) const
{
    const double lower = seen.excess < 0.03 * all ? 0.99 : seen.excess < 0.5 * all ? 0.75 : 0.5;
    const double factor = seen.excess < 0 ? seen.stretch : std::min(lower, fall);
    const double next = exposure * factor + (factor > 1 ? exposures.step : -exposures.step) / 2;
    return Limited(next, exposures);
}

double PeakWhite::Limited(double exposure, const sensor::Range &exposures) const
{
    const double max = longest == 0 ? exposures.max : std::min(longest, exposures.max);
    return std::max({std::min(exposure, max), shortest, exposures.min});
}

// The dark picture shows how much more light it would need. If the bright one had much less than that, the
// light has changed between them. A gamma may make that need look like its square.
bool PeakWhiteSearch::HasLightChanged() const
{
    if (!dark || !bright) return false;
    const double apart = bright->exposure / dark->exposure;
    return apart <= 1 || dark->seen.stretch > noticeable * apart * apart;
}

void PeakWhiteSearch::Rest(const Trial &at)
{
    const bool again =
        rest && std::max(at.exposure, rest->exposure) < noticeable * std::min(at.exposure, rest->exposure);
    patience = again ? std::min(2 * patience, maxPatience) : 1;
    differing = 0;
    rest = at;
    dark = bright = {};
}

bool PeakWhiteSearch::Rests(const PeakWhite &set, const Trial &here)
{
    if (dark || bright || !rest || !rest->IsAt(here.exposure)) return false;
    // Where no exposure is right, noise alone may change the share by much. So "once" doesn't begin again.
    const double tolerance = set.mode == VX_AUTO_ONCE  ? PeakWhite::all
                             : set.IsRight(rest->seen) ? set.hysteresis
                                                       : set.hysteresis + PeakWhite::all / 100.0;
    const bool same = std::abs(here.seen.excess - rest->seen.excess) <= tolerance &&
                      here.seen.stretch <= noticeable * rest->seen.stretch;
    differing = same ? 0 : differing + 1;
    return differing < patience;
}

std::optional<double> PeakWhiteSearch::Step(const PeakWhite &set, double exposure,
                                            const PeakWhite::Measurement &seen,
                                            const sensor::Range &exposures)
{
    const Trial here{exposure, exposures.step, seen};
    // A limit that was set since counts even where the share is right.
    if (const double limited = set.Limited(exposure, exposures); std::abs(limited - exposure) > here.step)
        return limited;
    if (Rests(set, here)) return {};
    if (set.IsRight(seen)) {
        Rest(here);
        return {};
    }
    const bool tooDark = seen.excess < 0;
    const std::optional<Trial> before = std::exchange(tooDark ? dark : bright, here);
    if (HasLightChanged()) (tooDark ? bright : dark).reset();

    // Little too much white may still be far too much light, so the steps down grow.
    const double fall = before ? std::max(std::pow(exposure / before->exposure, 2), 0.5) : 1;
    double next = set.NextExposure(exposure, seen, exposures, fall);
    if (dark && bright) {
        const double step = std::max(dark->step, bright->step); // chips round down, so a quarter is added
        if (bright->exposure - dark->exposure < 1.5 * step) {
            Rest(std::abs(dark->seen.excess) <= std::abs(bright->seen.excess) ? *dark : *bright);
            next = rest->exposure + rest->step / 4;
        } else if (next < dark->exposure + step || next > bright->exposure - step) {
            next = std::midpoint(dark->exposure, bright->exposure) + step / 4;
        }
    }
    return here.IsAt(next) ? std::nullopt : std::optional(next);
}

} // namespace autocontrol
