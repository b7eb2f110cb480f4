/*
 * Turns part of a picture into one number. Sharpness checks the colour mode and the room in the
 * image, cuts the part to the picture, and fills a job with the address, the strides and the way
 * to get luma from the pixels. Sum runs the window loops on that job, in bands of lines if helpers
 * are worth it, and MeanOf makes the result from the two sums.
 */
#include "device/focus/sharpness.h"
#include "core/workers.h"
#include "formats/component.h"
#include <algorithm>
#include <atomic>

namespace focus {
namespace {

using formats::PixelLayout;
using renderer::SharpnessJob;
using renderer::SharpnessSums;

// The weights of three components add up to 255, which is also the weight of a single one. So the luma of
// white is 254 in every format.
void DescribePixels(SharpnessJob &job, uint32_t colorMode)
{
    constexpr int blueGreenRed[] = {29, 150, 76}, alone = 255;
    const PixelLayout &layout = formats::LayoutOf(colorMode);
    const bool grey = layout.Components() == 1;
    job.elementBytes = grey ? layout.Bytes() : layout.elementBytes;
    job.elements = grey || colorMode & VX_CM_PLANAR ? 1 : layout.elements;
    for (int i = 0; i < (grey ? 1 : 3); i++) {
        const formats::Component component(layout, i);
        const int weight = grey ? alone : blueGreenRed[colorMode & VX_CM_RGB_ORDER ? 2 - i : i];
        // Components wider than 8 bits lose their low bits; narrower ones get a larger weight
        // instead. With 12 bits at shift 0 the shift is 4 and the mask 255; with 5 bits the mask
        // is 31 and the weight is multiplied by 8.
        const int lowest = grey ? 8 * component.offset : component.shift, kept = std::min(component.bits, 8);
        job.parts[i] = {.shift = static_cast<uint16_t>(lowest + component.bits - kept),
                        .mask = static_cast<uint16_t>((1 << kept) - 1),
                        .weight = static_cast<uint16_t>(weight << (8 - kept))};
    }
}

SharpnessSums Sum(const SharpnessJob &job, int lines, bool parallel, const renderer::InstructionSet &set)
{
    constexpr int64_t worthHelpers = 1 << 18; // fewer pixels are done before helpers have woken up
    if (!parallel || int64_t(job.columns) * lines < worthHelpers) return set.loops->sumWindows(job, 0, lines);
    // A multiple of the step, so that each band starts on a line that a single pass would visit
    // too. With step 3 and 500 lines, the bands start at 0, 192 and 384.
    const int band = 64 * job.step;
    std::atomic<int64_t> first = 0, second = 0;
    InParallel((lines + band - 1) / band, [&](int i, int) {
        const SharpnessSums sums = set.loops->sumWindows(job, i * band, std::min(lines, (i + 1) * band));
        first += sums.first;
        second += sums.second;
    });
    return {first, second};
}

double MeanOf(const SharpnessSums &sums, const SharpnessJob &job, int lines)
{
    const auto divide = [](int64_t a, int64_t b) { return b == 0 ? 0 : double(a) / double(b); };
    // Rounds up, since position 0 counts: 10 columns at step 3 are visited at 0, 3, 6 and 9.
    const auto visited = [&](int64_t n) { return (n + job.step - 1) / job.step; };
    const int64_t positions = visited(job.columns) * visited(lines);
    if (job.measure == Measure::Variance)
        return divide(sums.second, sums.first) - divide(sums.first, positions);
    if (job.measure != Measure::Edges) return divide(sums.first + sums.second, positions);
    // Edges at fewer than one of 200 positions are noise.
    const int64_t fewest = int64_t(job.columns) * lines / (job.step * job.step * 200);
    return sums.second < fewest ? 0 : divide(sums.first, sums.second);
}

} // namespace

bool HasSharpness(uint32_t colorMode)
{
    const formats::ColorMode &mode = formats::ModeOf(colorMode);
    const PixelLayout &layout = mode.layout;
    const bool colorsInAByte = layout.Packed() && layout.Bytes() == 1;
    // The number has to match exactly, so a mode that ModeOf answers with another entry is
    // refused.
    return mode.number == colorMode && layout.Components() > 0 && layout.family != PixelLayout::Jpeg &&
           !colorsInAByte;
}

double Sharpness(const Image &image, const Rect &part, const Method &method,
                 const renderer::InstructionSet &set)
{
    const uint32_t colorMode = image.frame.colorMode.value_or(VX_COLOR_MODE_ALL);
    const auto &[column, line] = image.frame.place;
    const Rect &picture = image.frame.area;
    Require(HasSharpness(colorMode), error::notSupported);
    Require(method.step >= 1 && method.step <= UINT8_MAX);
    const int width = picture.Width(), height = picture.Height();
    Require(column + width <= image.width && line + height <= image.height &&
            size_t(column + width) * formats::LayoutOf(colorMode).Bytes() <= image.pitch);

    const Rect seen = Intersection(part, picture);
    const int margin = 1 + ReachOf(method.measure); // no window reaches the last column or line
    const int columns = seen.Width() - margin, lines = seen.Height() - margin;
    if (columns <= 0 || lines <= 0) return 0;

    SharpnessJob job{.measure = method.measure, .columns = columns, .step = method.step};
    DescribePixels(job, colorMode);
    job.pitch = colorMode & VX_CM_PLANAR ? width : static_cast<ptrdiff_t>(image.pitch);
    job.plane = job.pitch * height;
    // The part counts from the same origin as the area, so the area's corner is subtracted before
    // the picture's place in the image is added. With column 8, area left 100 and part left 120,
    // reading starts at column 28.
    job.pixels = image.pixels + (line + seen.top - picture.top) * job.pitch +
                 (column + seen.left - picture.left) * job.elements * job.elementBytes;
    return MeanOf(Sum(job, lines, method.parallel, set), job, lines);
}

} // namespace focus
