/*
 * Chooses the filter, tone, grey and layout with which the pixel loops turn a frame into a
 * picture, or finds that a copy is enough. MakePlan settles copies first, then asks TargetOf what
 * the colour mode needs and lets PlanMono or PlanBayer complete the plan by the kind of sensor.
 * JPEG and YCbCr frames take a short way of their own. Combinations that can't be converted end in
 * a failed Require, which IsPossible turns into a plain answer.
 */
#include "device/renderer/plan.h"
#include "core/errors.h"
#include "device/renderer/outside.h"

namespace renderer {
namespace {

constexpr int byRegisters = -1; // the step is as wide as the processor's registers

// What the pixel loops write for a colour mode.
struct Target {
    int bits; // of the samples that they need
    Layout layout;
    Grey grey = Grey::None; // how pictures of colour sensors lose their colours
    int step = byRegisters; // Job::step of colour sensors
};

Target TargetOf(const ColorMode &mode)
{
    const int bits = mode.sourceBits;
    const PixelLayout &to = mode.layout;
    const bool colorless = mode.Is(ColorMode::colorless);
    // Colour modes without source bits can't be written by the pixel loops, so they fail here.
    Require(bits != 0);
    if (to.family == PixelLayout::Grey)
        return {bits, Layout::Grey, to.bits[0] == 16 ? Grey::To16 : Grey::Weighted};
    if (to.family == PixelLayout::YCbCr) {
        if (to.raw) return {bits, Layout::GreyUyvy};
        return colorless ? Target{bits, Layout::GreyUyvy, Grey::Luma, 0}
                         : Target{bits, Layout::Uyvy, Grey::None, 0};
    }
    // The second sample's width tells the packed layouts apart: 5 bits, 6 bits, or else Packed10.
    const Layout layout = !to.Packed()      ? (bits == 8 ? Layout::Bytes : Layout::Words)
                          : to.bits[1] == 5 ? Layout::Rgb555
                          : to.bits[1] == 6 ? Layout::Rgb565
                                            : Layout::Packed10;
    return colorless ? Target{bits, layout, Grey::Weighted, to.Packed() ? 0 : 16} : Target{bits, layout};
}

bool IsYCbCr(const PixelLayout &layout) { return layout.family == PixelLayout::YCbCr && !layout.raw; }

// Changes a plan whose bits and layout already come from the target. Raw modes keep it as it is,
// without curves.
void PlanMono(Plan &plan, const PlanRequest &request, int sampleBits)
{
    if (LayoutOf(request.colorMode).raw) return;
    if (request.curvesOn) plan.tone = Tone::Curves;
    if (plan.layout == Layout::Uyvy || plan.layout == Layout::GreyUyvy) {
        plan.layout = Layout::GreyUyvy;
        if (request.curvesOn) plan.grey = Grey::Luma;
    }
    if (FormatOf(request.colorMode) == VX_CM_MONO16) {
        // Samples of 16 bits pass unchanged if no curves are on. Otherwise the loops read
        // target.bits and expand the result.
        if (sampleBits == 16 && !request.curvesOn)
            plan.bits = 16;
        else
            plan.grey = Grey::Expand;
    }
    // Has to come last, as it depends on the grey chosen above: a 16-bit frame for VX_CM_MONO16 is
    // copied without curves, but a 12-bit one is expanded.
    plan.copy = plan.layout == Layout::Grey && plan.grey == Grey::None && !request.curvesOn;
}

Filter BayerFilter(uint32_t mode, const Target &target, bool isPlanar)
{
    // These layouts take one filter whatever the mode, so this comes before the mode is checked.
    if (target.layout == Layout::Rgb565 || target.layout == Layout::Rgb555) return Filter::HalfPixel;
    Require(mode <= VX_BAYER_BEST || mode == VX_BAYER_NEIGHBORS);
    if (target.step != byRegisters) return mode == VX_BAYER_BEST ? Filter::Gradient : Filter::HalfPixel;
    // Neighbours have a filter of their own only for interleaved colour bytes. Other colour
    // layouts that get here fail, while greys go on to Gradient.
    if (mode == VX_BAYER_NEIGHBORS && target.grey == Grey::None) {
        Require(target.layout == Layout::Bytes && !isPlanar);
        return Filter::Cell;
    }
    return mode == VX_BAYER_NORMAL ? Filter::HalfPixel : Filter::Gradient;
}

void PlanBayer(Plan &plan, const PlanRequest &request, const Target &target, const InstructionSet &set)
{
    if (LayoutOf(request.colorMode).raw) return;
    plan.filter = BayerFilter(request.bayerMode, target, request.colorMode & VX_CM_PLANAR);
    plan.grey = target.grey;
    // A step counts samples, not bytes: registers of 32 bytes hold 32 samples of 8 bits, but 16 of
    // more bits, which take two bytes each.
    plan.step = target.step != byRegisters ? target.step
                : target.bits > 8          ? set.registerBytes / 2
                                           : set.registerBytes;
    if (plan.filter == Filter::Cell) plan.step = 0;

    // Weighted greys can include the curves but not the matrix, so a matrix alone leaves their
    // tone at None.
    const bool weighted = target.grey == Grey::Weighted || target.grey == Grey::To16;
    if (!weighted && (request.curvesOn || request.matrixOn))
        plan.tone = Tone::Color;
    else if (weighted && request.curvesOn)
        plan.tone = Tone::Curves;
}

} // namespace

Plan MakePlan(const PlanRequest &request, const InstructionSet &set)
{
    const PixelTypeInfo *type = Find(request.pixelType);
    Require(type &&
            (!(request.colorMode & VX_CM_PLANAR) || FormatOf(request.colorMode) == VX_CM_BGR8_PACKED));
    const PixelLayout &from = LayoutOf(type->colorMode), &to = LayoutOf(request.colorMode);
    if (IsYCbCr(from) && request.colorMode == VX_CM_UYVY_MONO_PACKED)
        return {.bits = 8, .layout = Layout::GreyUyvy}; // from luma alone
    Plan plan{.bits = from.bits[0]};
    if (type->colorMode == request.colorMode || (IsYCbCr(from) && IsYCbCr(to)) ||
        (request.pixelType == PixelType::JPEG && request.colorMode == VX_CM_CBYCRY_PACKED)) {
        // Curves prevent the copy only for greys of mono sensors. Those go on to PlanMono; other
        // frames that match are copied and the curves have no effect.
        const bool curves = request.sensorColor == ColorKind::Mono && request.curvesOn && !to.raw;
        plan.copy = to.family != PixelLayout::Grey || !curves;
        if (plan.copy) return plan;
    }
    // The bits are the picture's, not the frame's: for a 12-bit frame and a raw mode of 8 bits the
    // plan says 8.
    if (to.raw && to.family == PixelLayout::Grey && from.family == PixelLayout::Grey)
        return {.copy = true, .bits = to.bits[0]};

    const Target target = TargetOf(ModeOf(request.colorMode));
    plan.layout = request.colorMode & VX_CM_PLANAR ? Layout::Planes : target.layout;
    if (request.pixelType == PixelType::JPEG || IsYCbCr(from)) {
        // These frames have their colours already, so only layouts of colour bytes can be made
        // from them.
        Require(target.layout == Layout::Bytes && target.grey == Grey::None && !to.raw, error::unspecified);
        plan.filter = IsYCbCr(from) ? Filter::YCbCr : Filter::Bgr;
        if (request.curvesOn || request.matrixOn) plan.tone = Tone::Color;
        return plan;
    }
    Require(from.family == PixelLayout::Grey);
    // The frame's own depth is kept for PlanMono, as the next line replaces it with what the
    // target needs.
    const int sampleBits = plan.bits;
    plan.bits = target.bits;
    if (request.sensorColor == ColorKind::Mono)
        PlanMono(plan, request, sampleBits);
    else
        PlanBayer(plan, request, target, set);
    return plan;
}

bool IsPossible(const PlanRequest &request, bool outside)
{
    if (outside) return IplRenderer::HasFormats(request.pixelType, request.colorMode);
    return Attempt([&] { MakePlan(request, CurrentInstructionSet()); });
}

} // namespace renderer
