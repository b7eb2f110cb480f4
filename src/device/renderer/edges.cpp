#include "device/renderer/edges.h"
#include "device/renderer/colormodes.h"
#include "device/renderer/lines.h"
#include <algorithm>
#include <bit>
#include <cstring>

namespace renderer {
namespace {

// The factor that divides by a strength, in 65536ths; a flat area gets darker by one.
constexpr int FactorOf(int strength) { return (65536 - strength) / strength; }

// A line of the unsharpened copy, and where it is sharpened: the elements from one to below another, each
// against those at the distance of a pixel.
struct Line {
    const uint8_t *source;
    size_t pitch;
    uint8_t *target;
    int from, to, distance;
    int strength;
};

void SharpenBytes(const Line &line)
{
    constexpr int chunk = 512;
    const int strength = line.strength, distance = line.distance;
    const auto pitch = static_cast<ptrdiff_t>(line.pitch);
    const auto weight = static_cast<int16_t>(strength + 9);
    // Powers of two divide bytes exactly. All fits 16 bits with a sign, which multiply fastest.
    const bool exact = std::has_single_bit(static_cast<unsigned>(strength));
    const auto scale = static_cast<int16_t>(exact ? 2 : 1);
    const auto factor = static_cast<int16_t>(std::min(exact ? 32768 / strength : FactorOf(strength), 32767));
    for (int start = line.from; start < line.to; start += chunk) {
        const int n = std::min(chunk, line.to - start);
        const uint8_t *own = line.source + start;
        uint8_t *target = line.target + start;
        int16_t columns[chunk + 2 * 4]; // sums of three lines, from a pixel to the left on
        for (int i = 0; i < n + 2 * distance; i++) {
            const uint8_t *sample = own + i - distance;
            columns[i] = static_cast<int16_t>(*(sample - pitch) + *sample + *(sample + pitch));
        }
#pragma omp simd
        for (int i = 0; i < n; i++) {
            const int around = columns[i] + columns[i + distance] + columns[i + 2 * distance];
            const auto sum = static_cast<int16_t>(own[i] * weight - around);
            const auto positive = static_cast<int16_t>((sum > 0 ? sum : 0) * scale);
            const auto result = static_cast<int16_t>(positive * static_cast<int32_t>(factor) >> 16);
            target[i] = static_cast<uint8_t>(result < 255 ? result : 255);
        }
    }
}

// One component of larger elements: so many bits from a first one on. Sum holds its greatest value times the
// strength and 9.
template <class Element, class Sum>
void SharpenComponent(const Line &line, int first, int bits, uint16_t factor)
{
    using Unaligned __attribute__((aligned(1), may_alias)) = Element;
    constexpr int chunk = 512;
    const int distance = line.distance;
    const auto pitch = static_cast<ptrdiff_t>(line.pitch / sizeof(Element));
    const Sum max = (1 << bits) - 1, weight = line.strength + 9;
    const Element others = ~(Element(max) << first);
    for (int start = line.from; start < line.to; start += chunk) {
        const int n = std::min(chunk, line.to - start);
        const auto *own = reinterpret_cast<const Element *>(line.source) + start;
        auto *target = reinterpret_cast<Unaligned *>(line.target) + start;
        const auto at = [=](ptrdiff_t i) -> Sum { return own[i] >> first & max; };
        Sum columns[chunk + 2 * 4];
        for (int i = 0; i < n + 2 * distance; i++) {
            const int x = i - distance;
            columns[i] = at(x - pitch) + at(x) + at(x + pitch);
        }
#pragma omp simd
        for (int i = 0; i < n; i++) {
            const Sum around = columns[i] + columns[i + distance] + columns[i + 2 * distance];
            const Sum weighted = at(i) * weight, sum = std::max(weighted, around) - around;
            const Sum share = sum * factor >> 16, result = share < max ? share : max;
            target[i] = (target[i] & others) | Element(result) << first;
        }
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

    const int elements = layout.elements, bits = layout.bits[0];
    const auto darkening = static_cast<uint16_t>(FactorOf(strength)),
               exact = static_cast<uint16_t>(std::min((65535 + strength) / strength, 65535));
    ForEachLine(height - 2, parallel, [&](int i) {
        Line line{copy.data() + (i + 1) * lineBytes,
                  lineBytes,
                  pixels + (i + 1) * pitch,
                  elements,
                  elements * (width - 1),
                  elements,
                  strength};
        if (layout.Packed()) {
            for (int component = 0, first = 0; component < 3; first += layout.bits[component++])
                layout.elementBytes == 2
                    ? SharpenComponent<uint16_t, uint16_t>(line, first, layout.bits[component], exact)
                    : SharpenComponent<uint32_t, uint16_t>(line, first, layout.bits[component], darkening);
        } else if (layout.family == PixelLayout::YCbCr) { // luma, in groups of eight pixels
            line.from = line.distance = 1;
            line.to = std::min((width - 2) / 8 * 8, width - (width % 8 ? 4 : 8));
            const bool divides = std::has_single_bit(static_cast<unsigned>(strength));
            SharpenComponent<uint16_t, uint16_t>(line, 8, 8, divides ? exact : darkening);
        } else if (bits == 8) { // in groups of eight bytes
            line.to = elements + elements * (width - 2) / 8 * 8;
            SharpenBytes(line);
        } else if (bits == 10) {
            SharpenComponent<uint16_t, uint16_t>(line, 0, bits, darkening);
        } else if (bits == 12) {
            SharpenComponent<uint16_t, uint32_t>(line, 0, bits, darkening);
        } else {
            SharpenComponent<uint16_t, uint64_t>(line, 0, bits, darkening);
        }
        if (elements == 4 && bits == 12) // the fourth stays as it was
            for (int x = 1; x < width - 1; x++)
                std::memcpy(line.target + 8 * x + 6, line.source + 8 * x + 6, 2);
    });
}

} // namespace renderer
