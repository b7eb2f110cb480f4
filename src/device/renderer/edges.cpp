#include "device/renderer/edges.h"
#include "device/renderer/formats.h"
#include "device/renderer/lines.h"
#include <algorithm>
#include <bit>
#include <cstring>

namespace renderer {
namespace {

// The samples of a line that are filtered: every stride-th from one to below another, each against those at
// the distance of a pixel.
struct Samples {
    int from, to, stride, distance;
};

// The byte formats are filtered in whole groups of eight bytes or pixels only.
Samples SamplesOf(const PixelLayout &layout, int width, int component)
{
    const int elements = layout.elements;
    if (layout.family == PixelLayout::YCbCr) // the luma
        return {3, 2 * std::min((width - 2) / 8 * 8, width - (width % 8 ? 4 : 8)), 2, 2};
    if (layout.elementBytes == 1) return {elements, elements + elements * (width - 2) / 8 * 8, 1, elements};
    return {elements + component, elements * (width - 1), elements, elements};
}

template <class Sample, class Divide> void Sharpen(const uint8_t *source, size_t pitch, uint8_t *target,
                                                   const Samples &samples, int strength, int max,
                                                   Divide divide)
{
    const auto *above = reinterpret_cast<const Sample *>(source - pitch),
               *line = reinterpret_cast<const Sample *>(source),
               *below = reinterpret_cast<const Sample *>(source + pitch);
    auto *out = reinterpret_cast<Sample *>(target);
    const auto [from, to, stride, next] = samples;
    const auto filter = [&](int i) {
        const auto column = [&](int x) { return above[x] + line[x] + below[x]; };
        const int sum = line[i] * (strength + 9) - column(i - next) - column(i) - column(i + next);
        out[i] = static_cast<Sample>(std::min<int>(divide(std::max(sum, 0)), max));
    };
    if (stride == 1)
        for (int i = from; i < to; i++) filter(i);
    else
        for (int i = from; i < to; i += stride) filter(i);
}

// Several components in one element.
template <class Pixel, class Divide> void SharpenPacked(const uint8_t *source, size_t pitch, uint8_t *target,
                                                        int width, int strength, const PixelLayout &layout,
                                                        Divide divide)
{
    const auto *line = reinterpret_cast<const Pixel *>(source);
    const auto step = static_cast<ptrdiff_t>(pitch / sizeof(Pixel));
    for (int x = 1; x < width - 1; x++) {
        uint32_t result = 0;
        for (int component = 0, shift = 0; component < 3; shift += layout.bits[component++]) {
            const int max = (1 << layout.bits[component]) - 1;
            int sum = 0;
            for (const ptrdiff_t y : {-step, ptrdiff_t(0), step})
                for (int dx = -1; dx <= 1; dx++) sum -= line[y + x + dx] >> shift & max;
            sum += static_cast<int>(line[x] >> shift & max) * (strength + 9);
            result |= static_cast<uint32_t>(std::min<int>(divide(std::max(sum, 0)), max)) << shift;
        }
        reinterpret_cast<Pixel *>(target)[x] = static_cast<Pixel>(result);
    }
}

} // namespace

void EdgeEnhancement::Apply(uint8_t *pixels, size_t pitch, int width, int height, uint32_t colorMode,
                            int strength, bool parallel)
{
    if (width < 3 || height < 3) return;
    if (colorMode & planar) {
        for (int plane = 0; plane < 3; plane++)
            Apply(pixels + size_t(plane) * width * height, width, width, height, 6, strength, parallel);
        return;
    }
    const PixelLayout &layout = LayoutOf(colorMode);
    const size_t lineBytes = size_t(width) * layout.Bytes();
    copy.resize(lineBytes * height);
    ForEachLine(height, parallel,
                [&](int y) { std::memcpy(copy.data() + y * lineBytes, pixels + y * pitch, lineBytes); });

    const int shift = std::countr_zero(static_cast<unsigned>(strength));
    const auto factor = static_cast<uint16_t>((65536 - strength) / strength);
    const auto byShift = [=](int sum) { return sum >> shift; };
    const auto byFactor = [=](int sum) {
        return (static_cast<uint16_t>(sum) * static_cast<uint32_t>(factor)) >> 16;
    };
    const auto byWideFactor = [=](int sum) {
        return static_cast<int>(static_cast<uint64_t>(sum) * factor >> 16);
    };
    const auto exactly = [=](int sum) { return sum / strength; };
    ForEachLine(height - 2, parallel, [&](int i) {
        const uint8_t *source = copy.data() + (i + 1) * lineBytes;
        uint8_t *target = pixels + (i + 1) * pitch;
        if (layout.Packed() && layout.elementBytes == 2)
            return SharpenPacked<uint16_t>(source, lineBytes, target, width, strength, layout, exactly);
        if (layout.Packed())
            return SharpenPacked<uint32_t>(source, lineBytes, target, width, strength, layout, byWideFactor);
        if (layout.elementBytes == 2) {
            for (int component = 0; component < std::min<int>(layout.elements, 3); component++)
                Sharpen<uint16_t>(source, lineBytes, target, SamplesOf(layout, width, component), strength,
                                  (1 << layout.bits[0]) - 1, byWideFactor);
            return;
        }
        const Samples samples = SamplesOf(layout, width, 0);
        std::has_single_bit(static_cast<unsigned>(strength))
            ? Sharpen<uint8_t>(source, lineBytes, target, samples, strength, 255, byShift)
            : Sharpen<uint8_t>(source, lineBytes, target, samples, strength, 255, byFactor);
    });
}

} // namespace renderer
