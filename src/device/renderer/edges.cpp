#include "device/renderer/edges.h"
#include "device/renderer/formats.h"
#include "device/renderer/lines.h"
#include <algorithm>
#include <bit>
#include <cstring>

namespace renderer {
namespace {

// The factor that divides by a strength, in 65536ths; a flat area gets darker by one.
constexpr int FactorOf(int strength) { return (65536 - strength) / strength; }

// The bytes from one to below another, each against those at the distance of a pixel. Luma: only odd ones.
template <bool luma> void SharpenBytes(const uint8_t *source, size_t pitch, uint8_t *target, int from, int to,
                                       int distance, int strength)
{
    constexpr int chunk = 512;
    const auto weight = static_cast<int16_t>(strength + 9);
    // Powers of two divide bytes exactly. All fits 16 bits with a sign, which multiply fastest.
    const bool exact = std::has_single_bit(static_cast<unsigned>(strength));
    const auto scale = static_cast<int16_t>(exact ? 2 : 1);
    const auto factor = static_cast<int16_t>(std::min(exact ? 32768 / strength : FactorOf(strength), 32767));
    for (int start = from; start < to; start += chunk) {
        const int n = std::min(chunk, to - start);
        const uint8_t *line = source + start;
        int16_t columns[chunk + 2 * 4]; // sums of three lines, from a pixel to the left on
        for (int i = 0; i < n + 2 * distance; i++) {
            const uint8_t *sample = line + i - distance;
            columns[i] = static_cast<int16_t>(*(sample - pitch) + *sample + *(sample + pitch));
        }
#pragma GCC ivdep
        for (int i = 0; i < n; i++) {
            const int around = columns[i] + columns[i + distance] + columns[i + 2 * distance];
            const auto sum = static_cast<int16_t>(line[i] * weight - around);
            const auto positive = static_cast<int16_t>((sum > 0 ? sum : 0) * scale);
            const auto result = static_cast<int16_t>(positive * static_cast<int32_t>(factor) >> 16);
            const auto byte = static_cast<uint8_t>(result < 255 ? result : 255);
            target[start + i] = luma && (start + i) % 2 == 0 ? line[i] : byte;
        }
    }
}

// One component of each pixel but the outermost.
void SharpenWords(const uint8_t *source, size_t pitch, uint8_t *target, int width, int component,
                  const PixelLayout &layout, int strength)
{
    const auto *above = reinterpret_cast<const uint16_t *>(source - pitch),
               *line = reinterpret_cast<const uint16_t *>(source),
               *below = reinterpret_cast<const uint16_t *>(source + pitch);
    const int next = layout.elements, max = (1 << layout.bits[0]) - 1;
    const uint64_t factor = FactorOf(strength);
    for (int i = next + component; i < next * (width - 1); i += next) {
        const auto column = [&](int x) { return above[x] + line[x] + below[x]; };
        const int sum = line[i] * (strength + 9) - column(i - next) - column(i) - column(i + next);
        const auto result = static_cast<int>(std::max(sum, 0) * factor >> 16);
        reinterpret_cast<uint16_t *>(target)[i] = static_cast<uint16_t>(std::min(result, max));
    }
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

    // The byte formats are filtered in whole groups of eight bytes or pixels only.
    const int elements = layout.elements, groups = elements * (width - 2) / 8 * 8;
    const bool luma = layout.family == PixelLayout::YCbCr;
    const int from = luma ? 3 : elements,
              to = luma ? 2 * std::min((width - 2) / 8 * 8, width - (width % 8 ? 4 : 8)) : elements + groups;
    const uint64_t factor = FactorOf(strength);
    ForEachLine(height - 2, parallel, [&](int i) {
        const uint8_t *source = copy.data() + (i + 1) * lineBytes;
        uint8_t *target = pixels + (i + 1) * pitch;
        if (layout.Packed() && layout.elementBytes == 2)
            SharpenPacked<uint16_t>(source, lineBytes, target, width, strength, layout,
                                    [=](int sum) { return sum / strength; });
        else if (layout.Packed())
            SharpenPacked<uint32_t>(source, lineBytes, target, width, strength, layout,
                                    [=](int sum) { return static_cast<int>(sum * factor >> 16); });
        else if (luma)
            SharpenBytes<true>(source, lineBytes, target, from, to, 2, strength);
        else if (layout.elementBytes == 1)
            SharpenBytes<false>(source, lineBytes, target, from, to, elements, strength);
        else
            for (int component = 0; component < std::min(elements, 3); component++)
                SharpenWords(source, lineBytes, target, width, component, layout, strength);
    });
}

} // namespace renderer
