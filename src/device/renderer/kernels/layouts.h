// Pixel loops, third stage: planes of colours become the pixels of an image.
#pragma once
#include "device/renderer/kernels/tones.h"
#if VX_REGISTER >= 32
#include <immintrin.h>
#endif

namespace renderer {
namespace {

// Memories of applications may begin anywhere, so values are stored byte by byte as far as the language goes.
template <class Element> INLINE void Store(uint8_t *line, int i, Element value)
{
    __builtin_memcpy(line + i * static_cast<int>(sizeof value), &value, sizeof value);
}

template <class Element, class Value> INLINE void Put(uint8_t *line, int n, Value value)
{
    for (int i = 0; i < n; i++) Store(line, i, static_cast<Element>(value(i)));
}

#if VX_REGISTER >= 32
// Byte i of output register k is byte at[k][color][i] of a colour's register; 0x80: it is another colour's.
template <int size> struct Shuffles {
    uint8_t at[3][3][32] = {};
    constexpr Shuffles()
    {
        for (int i = 0; i < 48; i++)
            for (int color = 0; color < 3; color++) {
                const int element = i / size;
                const auto from =
                    static_cast<uint8_t>(element % 3 == color ? element / 3 * size + i % size : 0x80);
                at[i / 16][color][i % 16] = at[i / 16][color][i % 16 + 16] = from;
            }
    }
};

// Writes pixels as long as they fill three registers, and returns their number.
template <class Element> int InterleaveRegisters(uint8_t *out, const uint16_t *const *colors, int n)
{
    static constexpr Shuffles<sizeof(Element)> shuffles;
    constexpr int pixels = 32 / sizeof(Element);
    int i = 0;
    for (; i + pixels <= n; i += pixels, out += 96) {
        __m256i color[3], part[3];
        for (int k = 0; k < 3; k++) {
            color[k] = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(colors[k] + i));
            if (sizeof(Element) == 1) {
                const auto *next = reinterpret_cast<const __m256i *>(colors[k] + i + 16);
                color[k] =
                    _mm256_permute4x64_epi64(_mm256_packus_epi16(color[k], _mm256_loadu_si256(next)), 0xD8);
            }
        }
        for (int k = 0; k < 3; k++) {
            const auto taken = [&](int c) {
                const auto *at = reinterpret_cast<const __m256i *>(shuffles.at[k][c]);
                return _mm256_shuffle_epi8(color[c], _mm256_loadu_si256(at));
            };
            part[k] = _mm256_or_si256(_mm256_or_si256(taken(0), taken(1)), taken(2));
        }
        auto *to = reinterpret_cast<__m256i *>(out);
        _mm256_storeu_si256(to, _mm256_permute2x128_si256(part[0], part[1], 0x20));
        _mm256_storeu_si256(to + 1, _mm256_permute2x128_si256(part[2], part[0], 0x30));
        _mm256_storeu_si256(to + 2, _mm256_permute2x128_si256(part[1], part[2], 0x31));
    }
    return i;
}

// Writes each sample three times, for 32 pixels at a time; a fourth element is 0. Returns the number of
// pixels that are done: all or none.
template <int elements> int TripleRegisters(uint8_t *out, const uint8_t *next, const uint8_t *line, int n)
{
    static constexpr struct Places {
        int first[elements] = {}; // number of the first of the 16 samples that a register is made from
        uint8_t at[elements][32] = {};
        constexpr Places()
        {
            for (int k = 0; k < elements; k++) first[k] = k < 2 ? 8 * k : 16;
            for (int i = 0; i < 32 * elements; i++)
                at[i / 32][i % 32] =
                    static_cast<uint8_t>(i % elements == 3 ? 0x80 : i / elements - first[i / 32]);
        }
    } places;
    const auto triple = [=](int i) INLINED {
        auto *to = reinterpret_cast<__m256i *>(out + i * elements);
        for (int k = 0; k < elements; k += 2) __builtin_prefetch(next + i * elements + 32 * k, 1);
        for (int k = 0; k < elements; k++) {
            const __m128i samples =
                _mm_loadu_si128(reinterpret_cast<const __m128i *>(line + i + places.first[k]));
            const __m256i at = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(places.at[k]));
            _mm256_storeu_si256(to + k, _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(samples), at));
        }
    };
    if (n < 32) return 0;
    for (int i = 0; i < n - 32; i += 32) triple(i);
    triple(n - 32); // overlaps the pixels before
    return n;
}
#else
template <int> int TripleRegisters(uint8_t *, const uint8_t *, const uint8_t *, int) { return 0; }
template <class Element> int InterleaveRegisters(uint8_t *, const uint16_t *const *, int) { return 0; }
#endif

template <class Element> struct __attribute__((packed, may_alias)) Three {
    Element first, second, third;
};

// The fourth element of a pixel is 0.
template <class Element, class Half>
void Interleave(uint8_t *line, int elements, const uint16_t *const *colors, int n)
{
    const uint16_t *const first = colors[0], *const second = colors[1], *const third = colors[2];
    if (elements == 4) { // in two halves, which keep the lanes narrow
        for (int i = 0; i < n; i++) {
            Store(line, 2 * i, static_cast<Half>(first[i] | Half(second[i]) << 8 * sizeof(Element)));
            Store(line, 2 * i + 1, Half(third[i]));
        }
        return;
    }
    auto *pixels = reinterpret_cast<Three<Element> *>(line);
    for (int i = InterleaveRegisters<Element>(line, colors, n); i < n; i++) {
        pixels[i].first = static_cast<Element>(first[i]);
        pixels[i].second = static_cast<Element>(second[i]);
        pixels[i].third = static_cast<Element>(third[i]);
    }
}

// Writes mono samples as colours. They need no planes, as nothing changes them. Only the stores take time, so
// the memory of the next target line is fetched meanwhile.
void Repeat(uint8_t *__restrict out, const uint8_t *next, int elements, const uint8_t *__restrict line, int n)
{
    if (elements == 4) {
        for (int i = TripleRegisters<4>(out, next, line, n); i < n; i++) Store(out, i, line[i] * 0x010101U);
        return;
    }
    for (int i = TripleRegisters<3>(out, next, line, n); i < n; i++)
        out[3 * i] = out[3 * i + 1] = out[3 * i + 2] = line[i];
}

INLINE int PixelBytes(const Job &job)
{
    switch (job.layout) {
    case Layout::Bytes:
        return job.elements;
    case Layout::Words:
        return 2 * job.elements;
    case Layout::Planes:
        return 1;
    case Layout::Packed10:
        return 4;
    case Layout::Grey:
        return job.bits == 8 ? 1 : 2;
    default:
        return 2;
    }
}

// Fetches the memory of n pixels ahead of time, so that their stores don't wait. Must be inlined: g++ takes a
// function that only prefetches for one without effect, and drops it.
INLINE void Prefetch(const Job &job, int y, int x, int n)
{
    const int bytes = PixelBytes(job);
    const uint8_t *pixels = job.target + y * job.targetPitch + x * bytes;
    for (int i = 0; i < n * bytes; i += 64) __builtin_prefetch(pixels + i, 1);
}

// Writes n pixels into target line y, from column x on.
void Write(const Job &job, int y, int x, int n, const uint16_t *r, const uint16_t *g, const uint16_t *b)
{
    uint8_t *line = job.target + y * job.targetPitch;
    const uint16_t *const colors[] = {job.redFirst ? r : b, g, job.redFirst ? b : r};
    switch (job.layout) {
    case Layout::Bytes:
        return Interleave<uint8_t, uint16_t>(line + x * job.elements, job.elements, colors, n);
    case Layout::Words:
        return Interleave<uint16_t, uint32_t>(line + 2 * x * job.elements, job.elements, colors, n);
    case Layout::Planes: // they follow each other without gaps
        for (const uint16_t *color : colors) {
            Put<uint8_t>(line + x, n, [=](int i) { return color[i]; });
            line += static_cast<ptrdiff_t>(job.width) * job.height;
        }
        return;
    case Layout::Packed10:
        return Put<uint32_t>(line + 4 * x, n, [=](int i) {
            return static_cast<uint32_t>(colors[2][i] >> 2) << 20 | (g[i] >> 2) << 10 | colors[0][i] >> 2;
        });
    case Layout::Rgb565:
        return Put<uint16_t>(line + 2 * x, n, [=](int i) {
            return (colors[2][i] >> 3) << 11 | (g[i] >> 2) << 5 | colors[0][i] >> 3;
        });
    case Layout::Rgb555:
        return Put<uint16_t>(line + 2 * x, n, [=](int i) {
            return (colors[2][i] >> 3) << 10 | (g[i] >> 3) << 5 | colors[0][i] >> 3;
        });
    case Layout::Uyvy: // ToYCbCr has put luma into red, chroma into green
        return Put<uint16_t>(line + 2 * x, n, [=](int i) { return r[i] << 8 | g[i]; });
    case Layout::GreyUyvy:
        return Put<uint16_t>(line + 2 * x, n, [=](int i) { return g[i] << 8 | 128; });
    case Layout::Grey:
        if (job.bits == 8) return Put<uint8_t>(line + x, n, [=](int i) { return g[i]; });
        return Put<uint16_t>(line + 2 * x, n, [=](int i) { return g[i]; });
    }
}

void Mirror(const Plane &plane, Plane &out, int n)
{
    for (int a = 0; a < 2; a++)
#pragma omp simd
        for (int i = 0; i < n; i++) out[a][i] = plane[a][n - 1 - i];
}

} // namespace
} // namespace renderer
