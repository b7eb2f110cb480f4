// Pixel loops that work on the samples of one line: before a conversion their bits, after it the edges.
#pragma once
#include "device/renderer/kernels/filters.h"

namespace renderer {
namespace {

template <class From, class To> void Shift(const uint8_t *line, uint8_t *out, int n, int down, int up)
{
    const auto *from = reinterpret_cast<const From *>(line);
    auto *to = reinterpret_cast<To *>(out);
    // Counts that are known to be small keep the lanes at 16 bits.
    if (down > 0) {
#pragma omp simd
        for (int i = 0; i < n; i++) to[i] = static_cast<To>(from[i] >> (down & 15));
    } else {
#pragma omp simd
        for (int i = 0; i < n; i++) to[i] = static_cast<To>(from[i] << (up & 15));
    }
}

void Rescale(const uint8_t *line, uint8_t *out, int n, int from, int to)
{
    if (from == 8) return Shift<uint8_t, uint16_t>(line, out, n, 0, to - from);
    if (to == 8) return Shift<uint16_t, uint8_t>(line, out, n, from - to, 0);
    Shift<uint16_t, uint16_t>(line, out, n, from - to, to - from);
}

// Sharpens samples that lie in their elements from bit "first" on. Whole: a sample fills its element. Sum has
// room for the greatest sample times strength + 9, Product for that times the factor.
template <class Element, class Sum, class Product, bool Whole>
void SharpenBits(const EdgeJob &job, const uint8_t *const *lines, uint8_t *out, int first, int bits)
{
    using Unaligned __attribute__((aligned(1), may_alias)) = Element;
    constexpr int chunk = 1024, maxDistance = 4;
    const int distance = job.distance, end = job.end;
    const auto max = static_cast<Sum>(Whole ? Element(~0) : (1 << bits) - 1),
               weight = static_cast<Sum>(job.strength + 9);
    const uint16_t factor = job.factor;
    const auto others = static_cast<Element>(~(uint32_t(max) << first));
    const auto sample = [=](Element e) { return static_cast<Sum>(Whole ? e : e >> first & max); };
    for (int start = distance; start < end; start += chunk) {
        const int n = end - start < chunk ? end - start : chunk;
        const auto from = [&](int i) { return reinterpret_cast<const Unaligned *>(lines[i]) + start; };
        const Unaligned *const above = from(0) - distance, *const own = from(1) - distance,
                               *const below = from(2) - distance;
        Unaligned *const target = reinterpret_cast<Unaligned *>(out) + start;
        // The sums of three lines in each column, beginning one pixel to the left.
        Sum three[chunk + 2 * maxDistance];
#pragma omp simd
        for (int i = 0; i < n + 2 * distance; i++)
            three[i] = static_cast<Sum>(sample(above[i]) + sample(own[i]) + sample(below[i]));
#pragma omp simd
        for (int i = 0; i < n; i++) {
            const auto around = static_cast<Sum>(three[i] + three[i + distance] + three[i + 2 * distance]);
            const auto weighted = static_cast<Sum>(sample(own[i + distance]) * weight);
            const auto sum = static_cast<Sum>((weighted > around ? weighted : around) - around);
            const auto share = static_cast<Sum>(Product(sum) * factor >> 16);
            const Sum result = share < max ? share : max;
            target[i] =
                static_cast<Element>(Whole ? result : (target[i] & others) | Element(result) << first);
        }
    }
}

void Sharpen(const EdgeJob &job, const uint8_t *above, const uint8_t *own, const uint8_t *below, uint8_t *out)
{
    const uint8_t *const lines[] = {above, own, below};
    int first = job.firstBit;
    for (const int bits : job.bits) {
        if (bits == 0) return;
        const auto sharpen = job.elementBytes == 1   ? SharpenBits<uint8_t, uint16_t, uint32_t, true>
                             : job.elementBytes == 4 ? SharpenBits<uint32_t, uint16_t, uint32_t, false>
                             : bits <= 10            ? SharpenBits<uint16_t, uint16_t, uint32_t, false>
                             : bits == 12            ? SharpenBits<uint16_t, uint32_t, uint32_t, false>
                                                     : SharpenBits<uint16_t, uint32_t, uint64_t, true>;
        sharpen(job, lines, out, first, bits);
        first += bits;
    }
}

} // namespace
} // namespace renderer
