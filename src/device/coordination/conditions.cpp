// What the automatics and the search for the focus have to know of frames, and of their way to the pictures.
#include "device/device.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

namespace {

// What a curve, a gamma and a colour correction make of the light. In samples of 8 bits the most light isn't
// quite at a curve's end. With one table, as for grey pictures of a mono sensor, only the curve of red acts.
autocontrol::Rendering RenderingOf(const renderer::Toning &toning, uint32_t tables,
                                   const renderer::Matrix &correction)
{
    constexpr size_t pieces = renderer::Curve::pieces;
    constexpr double max = 255 / 256.0, partOfLastPiece = max * pieces - (pieces - 1), least = 2 / 255.0;
    autocontrol::Rendering made{.correction = correction};
    std::array<double, 3> levels{1, 1, 1};
    if (toning != renderer::Toning()) {
        const renderer::Curve curve =
            (toning.curve ? toning.curve : renderer::Curve::Straight())->WithGamma(toning.gamma);
        made.negative = true;
        for (size_t color = 0; color < levels.size(); color++) {
            const renderer::Curve::Channel &channel = curve.channels[tables == 1 ? 0 : color];
            levels[color] = std::lerp(channel[channel.size() - 2], channel.back(), partOfLastPiece);
            made.negative &= channel.back() < channel.front();
        }
    }
    for (size_t color = 0; color < levels.size(); color++) {
        const double level = std::inner_product(levels.begin(), levels.end(), &correction[3 * color], 0.0);
        if (made.negative || level > least) // a curve may leave colours out
            made.fullLight[color] = std::clamp(level, 0.0, 1.0);
    }
    return made;
}

} // namespace

void CDevice::UpdateConditions()
{
    if (!sensor) return;
    colors.SetUpCorrection(); // it depends on the binning
    const sensor::Setup &now = sensor->Chip().Current();
    const uint32_t sequenced = sequencer.RunningQuantities();
    const bool test = now.test.image != 0;
    scene.SetVisible(!test && !sequenced);

    autocontrol::Conditions next;
    const bool otherGains = test || sequenced & VX_SEQUENCER_GAIN;
    const uint32_t own = capture.GetColorMode();
    const uint32_t shown = CDisplay::ScreenColorMode(display.GetMode(), own).value_or(own);
    next.balanceRests = otherGains || !autocontrol::HasColors(shown);
    next.gainRests = otherGains || sequenced & VX_SEQUENCER_EXPOSURE ||
                     std::ranges::any_of(now.alternating.InUse(), &sensor::AlternatingArea::detached);
    next.exposureRests = next.gainRests || capture.ExposureFollowsInput();
    const formats::PixelLayout &layout = formats::LayoutOf(shown);
    const renderer::Toning toning = // the conversion leaves raw samples alone
        layout.raw ? renderer::Toning() : colors.curve.ForConversion();
    const renderer::Matrix correction = // grey pictures are made from uncorrected colours
        autocontrol::HasColors(shown) ? colors.correction.Current() : renderer::identity;
    const VxLutSupport &tables = colors.curve.GetPlan().support;
    next.pictures = toning != renderer::Toning()
                        ? RenderingOf(toning, tables.conversion_channels, correction)
                        : RenderingOf(colors.curve.ForCamera(), tables.camera_channels, correction);
    // Boards add up red, green and blue alike. In grey, raw and YCbCr pictures green counts more.
    const bool weighted =
        sensor->Chip().IsColor() && (!autocontrol::HasColors(shown) || layout.family == layout.YCbCr);
    next.byBoard = !weighted && correction == renderer::identity && toning == renderer::Toning();
    automatics.OnConditionsChanged(next);
}
