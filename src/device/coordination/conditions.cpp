// What the automatics and the search for the focus have to know of frames, and of their way to the pictures.
#include "device/device.h"
#include <algorithm>
#include <cmath>

namespace {

// What a curve makes of the most light, if it falls. In samples of 8 bits that is not quite its end.
std::optional<double> NegativeOf(const renderer::Toning &toning)
{
    constexpr size_t pieces = renderer::Curve::pieces;
    constexpr double max = 255 / 256.0, partOfLastPiece = max * pieces - (pieces - 1);
    if (!toning.curve) return {};
    double level = 0;
    for (const renderer::Curve::Channel &channel : toning.curve->WithGamma(toning.gamma).channels) {
        if (channel.back() >= channel.front()) return {};
        level = std::max(level, std::lerp(channel[channel.size() - 2], channel.back(), partOfLastPiece));
    }
    return level;
}

} // namespace

void CDevice::UpdateConditions()
{
    if (!sensor) return;
    const sensor::Setup &now = sensor->Chip().Current();
    const uint32_t sequenced = sequencer.RunningQuantities();
    const bool test = now.test.image != 0;
    scene.Show(!test && !sequenced);

    autocontrol::Conditions next;
    const bool otherGains = test || sequenced & VX_SEQUENCER_GAIN;
    const uint32_t own = capture.GetColorMode();
    const uint32_t shown = CDisplay::ScreenColorMode(display.GetMode(), own).value_or(own);
    next.balanceRests = otherGains || !autocontrol::HasColors(shown);
    next.gainRests = otherGains || sequenced & VX_SEQUENCER_EXPOSURE ||
                     std::ranges::any_of(now.alternating.InUse(), &sensor::AlternatingArea::detached);
    next.exposureRests = next.gainRests || capture.ExposureFollowsInput();
    next.pictures.negative = NegativeOf(colors.curve.ForCamera());
    const renderer::Toning toning = colors.curve.ForConversion();
    const bool raw =
        formats::LayoutOf(capture.GetColorMode()).raw; // the conversion leaves such samples alone
    if (const auto negative = NegativeOf(toning); negative && !raw) next.pictures.negative = negative;
    next.pictures.correction = colors.correction.Current();
    // Boards add up red, green and blue alike. In grey, raw and YCbCr pictures green counts more.
    const formats::PixelLayout &layout = formats::LayoutOf(shown);
    const bool weighted =
        sensor->Chip().IsColor() && (layout.family == layout.Grey || layout.family == layout.YCbCr);
    next.byBoard =
        !weighted && next.pictures.correction == renderer::identity && toning == renderer::Toning();
    automatics.OnConditionsChanged(next);
}
