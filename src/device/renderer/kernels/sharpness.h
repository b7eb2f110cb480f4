// Pixel loops that measure how sharp a picture is: lines become luma, and a window slides over the last few.
#pragma once
#include "device/renderer/kernels/kernels.h"
#include <immintrin.h>

namespace renderer {
namespace {

constexpr int maxPositions = 2048; // the squared gradients of this many positions add up to 31 bits
constexpr int windowLines = 4;

#if VX_REGISTER >= 32
// Pixels of three bytes, 16 at a time; the compiler's own shuffles take twice as long. Green is taken twice,
// with a part of its weight each, so that both pairs of products fit 15 bits.
int WeighRegisters(const SharpnessJob &job, const uint8_t *line, int16_t *luma, int n)
{
    const LumaPart *const parts = job.parts;
    const ptrdiff_t pitch = job.pitch;
    const int early = 128 - parts[0].weight, late = parts[1].weight - early;
    const __m256i weights =
        _mm256_set1_epi32(parts[0].weight | early << 8 | parts[2].weight << 16 | late << 24);
    const __m256i places =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 1, 2, 1, 3, 4, 5, 4, 6, 7, 8, 7, 9, 10, 11, 10));
    // Gives two sums a pixel, for four pixels and for the four that lie eight pixels further.
    const auto halves = [&](const uint8_t *pixels) {
        const __m256i bytes = _mm256_loadu2_m128i(reinterpret_cast<const __m128i *>(pixels + 24),
                                                  reinterpret_cast<const __m128i *>(pixels));
        return _mm256_maddubs_epi16(_mm256_shuffle_epi8(bytes, places), weights);
    };
    int i = 0;
    for (; i + 18 <= n; i += 16, line += 48) { // the last load reaches into two more pixels
        __builtin_prefetch(line + pitch);
        const __m256i sums = _mm256_hadd_epi16(halves(line), halves(line + 12));
        _mm256_storeu_si256(reinterpret_cast<__m256i *>(luma + i),
                            _mm256_srli_epi16(_mm256_add_epi16(sums, _mm256_set1_epi16(128)), 8));
    }
    return i;
}
#else
// Pixels of three bytes, 8 at a time. Each is loaded into a lane of its own: SSE2 can't shuffle bytes.
int WeighRegisters(const SharpnessJob &job, const uint8_t *line, int16_t *luma, int n)
{
    const LumaPart *const parts = job.parts;
    const __m128i outer = _mm_set1_epi32(parts[0].weight | parts[2].weight << 16),
                  green = _mm_set1_epi32(parts[1].weight);
    const auto four = [&](const uint8_t *pixels) {
        const auto two = [](const uint8_t *p) {
            return _mm_unpacklo_epi32(_mm_loadu_si32(p), _mm_loadu_si32(p + 3));
        };
        const __m128i bytes = _mm_unpacklo_epi64(two(pixels), two(pixels + 6));
        const __m128i sums = _mm_add_epi32(_mm_madd_epi16(bytes & _mm_set1_epi16(255), outer),
                                           _mm_madd_epi16(_mm_srli_epi16(bytes, 8), green));
        return _mm_srli_epi32(_mm_add_epi32(sums, _mm_set1_epi32(128)), 8);
    };
    int i = 0;
    for (; i + 9 <= n; i += 8, line += 24) // the last load reaches into one more pixel
        _mm_storeu_si128(reinterpret_cast<__m128i *>(luma + i), _mm_packs_epi32(four(line), four(line + 12)));
    return i;
}
#endif

template <class Element, int elements, int components>
void ToLuma(const SharpnessJob &job, const uint8_t *line, int16_t *__restrict luma, int n)
{
    using Unaligned __attribute__((aligned(1), may_alias)) = Element;
    const auto *from = reinterpret_cast<const Unaligned *>(line);
    const ptrdiff_t apart = elements > 1 ? 1 : sizeof(Element) > 1 ? 0 : job.plane;
    const LumaPart parts[] = {job.parts[0], job.parts[1], job.parts[2]};
    ptrdiff_t i = sizeof(Element) == 1 && elements == 3 ? WeighRegisters(job, line, luma, n) : 0;
    for (; i < n; i++) {
        uint16_t sum = 128;
        for (int c = 0; c < components; c++) {
            Element sample = from[i * elements + c * apart];
            if constexpr (sizeof(Element) > 1) // a count that is known to be small keeps the lanes narrow
                sample = static_cast<Element>(sample >> (parts[c].shift & (8 * sizeof(Element) - 1)) &
                                              parts[c].mask);
            sum = static_cast<uint16_t>(sum + static_cast<uint16_t>(sample) * parts[c].weight);
        }
        luma[i] = static_cast<int16_t>(sum >> 8);
    }
}

auto LumaLoopOf(const SharpnessJob &job)
{
    const bool bytes = job.elementBytes == 1;
    if (job.parts[1].weight == 0) return bytes ? ToLuma<uint8_t, 1, 1> : ToLuma<uint16_t, 1, 1>;
    if (job.elements == 3) return bytes ? ToLuma<uint8_t, 3, 3> : ToLuma<uint16_t, 3, 3>;
    if (job.elements == 4) return bytes ? ToLuma<uint8_t, 4, 3> : ToLuma<uint16_t, 4, 3>;
    if (job.elementBytes == 4) return ToLuma<uint32_t, 1, 3>;
    return bytes ? ToLuma<uint8_t, 1, 3> : ToLuma<uint16_t, 1, 3>;
}

// Adds up the windows at the positions of one line. dense: the step is 1.
template <Measure measure, bool dense>
void Slide(const int16_t *const *window, int end, int step, SharpnessSums &sums)
{
    const int16_t *const a = window[0], *const b = window[1], *const c = window[2], *const d = window[3];
    const auto narrow = [](int value) { return static_cast<int16_t>(value); };
    int32_t first = 0, second = 0;
    for (ptrdiff_t x = 0; x < end; x += dense ? 1 : step) {
        if constexpr (measure == Measure::Variance) {
            first += a[x];
            second += a[x] * a[x];
        } else if constexpr (measure == Measure::Diagonal) {
            const int16_t difference = narrow(a[x] + b[x + 1] - c[x + 2] - d[x + 3]);
            first += difference * difference >> 2;
        } else {
            const int16_t falling = narrow(a[x] - c[x + 2]), rising = narrow(c[x] - a[x + 2]);
            const int16_t gx = narrow(falling + rising + 2 * (b[x] - b[x + 2])),
                          gy = narrow(falling - rising + 2 * (a[x + 1] - c[x + 1]));
            if constexpr (measure == Measure::SquaredGradient) {
                first += gx * gx;
                second += gy * gy;
            } else {
                constexpr int16_t minEdge = 30;
                const int16_t edge = narrow((gx < 0 ? -gx : gx) + (gy < 0 ? -gy : gy));
                const int16_t counts = edge >= minEdge;
                first += edge * counts;
                second += counts;
            }
        }
    }
    sums.first += first;
    sums.second += second;
}

template <bool dense> auto SlideOf(Measure measure)
{
    using enum Measure;
    return measure == SquaredGradient ? Slide<SquaredGradient, dense>
           : measure == Diagonal      ? Slide<Diagonal, dense>
           : measure == Variance      ? Slide<Variance, dense>
                                      : Slide<Edges, dense>;
}

SharpnessSums SumWindows(const SharpnessJob &job, int top, int bottom)
{
    const auto toLuma = LumaLoopOf(job);
    const auto slide = job.step == 1 ? SlideOf<true>(job.measure) : SlideOf<false>(job.measure);
    const int reach = ReachOf(job.measure), chunk = maxPositions / job.step * job.step;
    alignas(64) int16_t luma[windowLines][maxPositions + 32];
    SharpnessSums sums;
    for (int x = 0; x < job.columns; x += chunk) {
        const int n = job.columns - x < chunk ? job.columns - x : chunk;
        const uint8_t *const pixels = job.pixels + ptrdiff_t(x) * job.elements * job.elementBytes;
        for (int y = top, unread = top; y < bottom; y += job.step) {
            const int16_t *window[windowLines] = {};
            for (int line = y; line <= y + reach; line++) {
                int16_t *const kept = luma[line % windowLines];
                if (line >= unread) toLuma(job, pixels + line * job.pitch, kept, n + reach);
                window[line - y] = kept;
            }
            unread = y + reach + 1;
            slide(window, n, job.step, sums);
        }
    }
    return sums;
}

} // namespace
} // namespace renderer
