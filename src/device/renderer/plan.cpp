#include "device/renderer/plan.h"
#include "core/errors.h"
#include <algorithm>
#include <iterator>

namespace renderer {
namespace {

constexpr int byLevel = -1;

// The formats that need a conversion: the bits of the samples that the pixel loops want and what they write;
// for colour sensors how a picture loses its colours, and the columns of a vector step, if they don't follow
// the processor.
constexpr struct Target {
    uint8_t format, bits;
    Layout layout;
    Grey grey = Grey::None;
    int step = byLevel;
} targets[] = {
    {0, 8, Layout::Bytes},
    {1, 8, Layout::Bytes},
    {2, 8, Layout::Rgb565},
    {3, 8, Layout::Rgb555},
    {6, 8, Layout::Grey, Grey::Weighted},
    {12, 8, Layout::Uyvy, Grey::None, 0},
    {13, 8, Layout::GreyUyvy, Grey::Luma, 0},
    {14, 8, Layout::GreyUyvy},
    {15, 8, Layout::Rgb555, Grey::Weighted, 0},
    {16, 8, Layout::Rgb555},
    {17, 8, Layout::Rgb565, Grey::Weighted, 0},
    {18, 8, Layout::Rgb565},
    {19, 8, Layout::Bytes, Grey::Weighted, 16},
    {20, 8, Layout::Bytes},
    {21, 8, Layout::Bytes, Grey::Weighted, 16},
    {22, 8, Layout::Bytes},
    {23, 8, Layout::Uyvy, Grey::None, 0},
    {25, 12, Layout::Packed10},
    {26, 12, Layout::Grey, Grey::Weighted},
    {28, 12, Layout::Grey, Grey::To16},
    {30, 12, Layout::Words},
    {31, 12, Layout::Words},
    {34, 10, Layout::Grey, Grey::Weighted},
    {35, 10, Layout::Words},
};

const Target *FindTarget(uint32_t colorMode)
{
    const auto *target = std::ranges::find(targets, FormatOf(colorMode), &Target::format);
    return target == std::end(targets) ? nullptr : target;
}

bool IsYCbCr(const PixelLayout &layout) { return layout.family == PixelLayout::YCbCr && !layout.raw; }

void PlanMono(Plan &plan, const Wish &wish, int sampleBits)
{
    if (LayoutOf(wish.colorMode).raw) return;
    if (wish.curvesOn) plan.tone = Tone::Curves;
    if (plan.layout == Layout::Uyvy || plan.layout == Layout::GreyUyvy) {
        plan.layout = Layout::GreyUyvy;
        if (wish.curvesOn) plan.grey = Grey::Luma;
    }
    if (FormatOf(wish.colorMode) == 28) {
        if (sampleBits == 16 && !wish.curvesOn)
            plan.bits = 16;
        else
            plan.grey = Grey::Expand;
    }
    plan.copy = plan.layout == Layout::Grey && plan.grey == Grey::None && !wish.curvesOn;
}

Filter BayerFilter(uint32_t mode, const Target &target, bool isPlanar)
{
    if (target.layout == Layout::Rgb565 || target.layout == Layout::Rgb555) return Filter::HalfPixel;
    Require(mode != 3);
    if (target.step != byLevel) return mode == 2 ? Filter::Gradient : Filter::HalfPixel;
    if (mode == 4 && target.grey == Grey::None) {
        Require(target.layout == Layout::Bytes && !isPlanar);
        return Filter::Cell;
    }
    return mode == 1 ? Filter::HalfPixel : Filter::Gradient;
}

void PlanBayer(Plan &plan, const Wish &wish, const Target &target, const Level &level)
{
    if (LayoutOf(wish.colorMode).raw) return;
    plan.filter = BayerFilter(wish.bayerMode, target, wish.colorMode & planar);
    plan.grey = target.grey;
    plan.step = target.step != byLevel ? target.step
                : target.bits > 8      ? level.registerBytes / 2
                                       : level.registerBytes;
    if (plan.filter == Filter::Cell) plan.step = 0;

    const bool weighted = target.grey == Grey::Weighted || target.grey == Grey::To16;
    const bool balancedGrey = target.step > 0 && wish.whiteBalanceOn;
    if (balancedGrey) plan.step = 0;
    if (balancedGrey || (!weighted && (wish.curvesOn || wish.matrixOn)))
        plan.tone = Tone::Color;
    else if (weighted && wish.curvesOn)
        plan.tone = Tone::Curves;
}

} // namespace

int SampleBits(uint32_t colorMode)
{
    const Target *target = FindTarget(colorMode);
    return target ? target->bits : LayoutOf(colorMode).bits[0];
}

Plan MakePlan(const Wish &wish, const Level &level)
{
    const PixelTypeInfo *type = Find(wish.pixelType);
    Require(type && (!(wish.colorMode & planar) || FormatOf(wish.colorMode) == 1));
    const PixelLayout &from = LayoutOf(type->colorMode), &to = LayoutOf(wish.colorMode);
    Plan plan{.bits = from.bits[0]};
    if (type->colorMode == wish.colorMode || (IsYCbCr(from) && IsYCbCr(to)) ||
        (wish.pixelType == PixelType::JPEG && wish.colorMode == 23)) {
        const bool curves = wish.sensorColor == ColorKind::Mono && wish.curvesOn && !to.raw;
        plan.copy = to.family != PixelLayout::Grey || !curves;
        if (plan.copy) return plan;
    }
    if (to.raw && to.family == PixelLayout::Grey && from.family == PixelLayout::Grey)
        return {.copy = true, .bits = to.bits[0]};

    const Target *target = FindTarget(wish.colorMode);
    Require(target != nullptr);
    plan.layout = wish.colorMode & planar ? Layout::Planes : target->layout;
    if (wish.pixelType == PixelType::JPEG || IsYCbCr(from)) {
        Require(target->layout == Layout::Bytes && target->grey == Grey::None && !to.raw, error::unspecified);
        plan.filter = IsYCbCr(from) ? Filter::YCbCr : Filter::Bgr;
        if (wish.curvesOn || wish.matrixOn) plan.tone = Tone::Color;
        return plan;
    }
    Require(from.family == PixelLayout::Grey);
    const int sampleBits = plan.bits;
    plan.bits = target->bits;
    if (wish.sensorColor == ColorKind::Mono)
        PlanMono(plan, wish, sampleBits);
    else
        PlanBayer(plan, wish, *target, level);
    return plan;
}

} // namespace renderer
