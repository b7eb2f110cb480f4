// Pixel loops, second stage: curves, colour matrix and grey.
#pragma once
#include "device/renderer/kernels/filters.h"
#if VX_REGISTER >= 32
#include <immintrin.h>
#endif

namespace renderer {
namespace {

// Whether the gradient filter's estimates are looked up as they are, even outside 0 to 255.
INLINE bool KeepsEstimates(const Job &job)
{
    return job.filter == Filter::Gradient && job.tone == Tone::Color &&
           (job.layout == Layout::Uyvy || job.grey != Grey::None);
}

using Eight = uint16_t __attribute__((vector_size(16)));

// Replaces each pixel by color(red, green, blue), eight at a time, and each value by limit(eight values).
template <class Color, class Limits> INLINE void Exchange(Chunk &c, int n, Color color, Limits limit)
{
    for (int a = 0; a < 2; a++) {
        for (int i = n; i & 7; i++) c.red[a][i] = c.green[a][i] = c.blue[a][i] = 0;
        for (int i = 0; i < n; i += 8) {
            NarrowAddends pixel[8];
            for (int k = 0; k < 8; k++)
                pixel[k] = color(c.red[a][i + k], c.green[a][i + k], c.blue[a][i + k]);
            Eight four[4], even[2], odd[2]; // from eight pixels to three planes
            for (int k = 0; k < 4; k++)
                four[k] = __builtin_shufflevector(pixel[k], pixel[k + 4], 0, 4, 1, 5, 2, 6, 3, 7);
            for (int k = 0; k < 2; k++) {
                even[k] = __builtin_shufflevector(four[k], four[k + 2], 0, 8, 1, 9, 2, 10, 3, 11);
                odd[k] = __builtin_shufflevector(four[k], four[k + 2], 4, 12, 5, 13, 6, 14, 7, 15);
            }
            const auto put = [&](uint16_t *plane, Eight values) {
                values = limit(values);
                __builtin_memcpy(plane + i, &values, sizeof values);
            };
            put(c.red[a], __builtin_shufflevector(even[0], even[1], 0, 8, 1, 9, 2, 10, 3, 11));
            put(c.green[a], __builtin_shufflevector(even[0], even[1], 4, 12, 5, 13, 6, 14, 7, 15));
            put(c.blue[a], __builtin_shufflevector(odd[0], odd[1], 0, 8, 1, 9, 2, 10, 3, 11));
        }
    }
}

void LookUpNarrow(Chunk &c, int n, const NarrowAddends (&table)[3][256])
{
    const NarrowAddends *const red = table[0], *const green = table[1], *const blue = table[2];
    // Sums wrap at 16 bits: from 32768 on they stand for values below 0.
    const auto limit = [](Eight v) { return v > 32767 ? Eight{} : v > 255 ? Eight{} + 255 : v; };
    Exchange(
        c, n, [=](int r, int g, int b) { return red[r] + green[g] + blue[b]; }, limit);
}

void LookUp(Chunk &c, int n, const Addends *const (&table)[3], int highest)
{
    const Addends *const red = table[0], *const green = table[1], *const blue = table[2];
    const Addends zero = {}, max = zero + highest;
    const auto color = [=](uint16_t r, uint16_t g, uint16_t b) { // estimates may lie below 0
        const auto at = [](uint16_t value) { return static_cast<int16_t>(value); };
        const Addends sum = red[at(r)] + green[at(g)] + blue[at(b)];
        return __builtin_convertvector(sum < zero ? zero : sum > max ? max : sum, NarrowAddends);
    };
    Exchange(c, n, color, [](Eight values) { return values; });
}

void LookUpColors(Chunk &c, int n, const Job &job)
{
    const ToneTables &t = job.tables;
    constexpr int below = ToneTables::below;
    if (job.bits == 8)
        return LookUp(c, n, {t.color8[0] + below, t.color8[1] + below, t.color8[2] + below}, 255);
    const auto all = [&](const auto &table) {
        LookUp(c, n, {table[0], table[1], table[2]}, (1 << job.bits) - 1);
    };
    job.bits == 10 ? all(t.color10) : all(t.color12);
}

template <class Entry> void Curve(Plane &plane, int n, const Entry *table)
{
    for (int a = 0; a < 2; a++) {
#if VX_REGISTER == 64 && !defined(__clang__) // clang can't shuffle two registers by a third
        if (sizeof(Entry) == 1) { // 256 bytes fit four registers: look up a pair of entries, take one
            using Line = uint16_t __attribute__((vector_size(64)));
            Line t[4];
            __builtin_memcpy(t, table, sizeof t);
            for (int i = 0; i < n; i += 32) {
                Line v;
                __builtin_memcpy(&v, plane[a] + i, sizeof v);
                const Line at = v >> 1;
                const Line pair =
                    v < 128 ? __builtin_shuffle(t[0], t[1], at) : __builtin_shuffle(t[2], t[3], at);
                v = pair >> ((v & 1) << 3) & 255;
                __builtin_memcpy(plane[a] + i, &v, sizeof v);
            }
            continue;
        }
#endif
        for (int i = n; i & 7; i++) plane[a][i] = 0;
        for (int i = 0; i < n; i += 8) {
            Eight out;
            for (int k = 0; k < 8; k++) out[k] = table[plane[a][i + k]];
            __builtin_memcpy(plane[a] + i, &out, sizeof out);
        }
    }
}

void Curves(Chunk &c, int n, const Job &job)
{
    const bool one = job.filter == Filter::Same && job.layout == Layout::Grey; // green is the picture
    // Pictures of mono frames go through the first curve alone.
    const bool colorless = one || (job.filter == Filter::Same && job.grey == Grey::Luma);
    const auto all = [&](const auto &curve) {
        Curve(c.green, n, curve[colorless ? 0 : 1]);
        if (one) return;
        Curve(c.red, n, curve[0]);
        Curve(c.blue, n, curve[colorless ? 0 : 2]);
    };
    const ToneTables &t = job.tables;
    job.bits == 8 ? all(t.curve8) : job.bits == 10 ? all(t.curve10) : all(t.curve12);
}

// Calls change(red, green, blue) for every pixel of the chunk.
template <class Change> INLINE void Each(Chunk &c, int n, Change change)
{
    for (int a = 0; a < 2; a++)
#pragma omp simd
        for (int i = 0; i < n; i++) change(c.red[a][i], c.green[a][i], c.blue[a][i]);
}

constexpr int registerBytes = VX_REGISTER, lanes = registerBytes / 4;
using Floats = float __attribute__((vector_size(registerBytes)));
using Integers = int32_t __attribute__((vector_size(registerBytes)));
using Halves = uint16_t __attribute__((vector_size(registerBytes / 2)));

INLINE Floats ToFloats(Halves values)
{
    return __builtin_convertvector(__builtin_convertvector(values, Integers), Floats);
}
INLINE Halves ReadLanes(const uint16_t *samples)
{
    Halves values;
    __builtin_memcpy(&values, samples, sizeof values);
    return values;
}
INLINE void WriteLanes(uint16_t *samples, Integers values)
{
    const Halves halves = __builtin_convertvector(values, Halves);
    __builtin_memcpy(samples, &halves, sizeof halves);
}

// Each instruction set adds in an order of its own, which decides how the sum is rounded.
INLINE Floats Product(const float *m, Floats r, Floats g, Floats b)
{
    const Floats red = Floats{} + m[0], green = Floats{} + m[1], blue = Floats{} + m[2];
#if VX_REGISTER == 64
    return _mm512_fmadd_ps(b, blue, _mm512_fmadd_ps(r, red, g * green));
#elif VX_REGISTER == 32
    return _mm256_fmadd_ps(b, blue, _mm256_fmadd_ps(g, green, r * red));
#else
    return r * red + g * green + b * blue;
#endif
}

// Colours of 10 and 12 bits. Load(color, samples) gives the next values of a colour.
template <class Load> INLINE void FloatMatrix(Chunk &c, int n, const Job &job, Load load)
{
    float m[9];
    __builtin_memcpy(m, job.tables.matrix, sizeof m);
    const Floats zero = {}, max = zero + static_cast<float>((1 << job.bits) - 1);
    for (int a = 0; a < 2; a++)
        for (int i = 0; i < n; i += lanes) {
            const auto get = [&](int color, const uint16_t *plane) {
                return ToFloats(load(color, plane + i));
            };
            const Floats r = get(0, c.red[a]), g = get(1, c.green[a]), b = get(2, c.blue[a]);
            const auto put = [&](uint16_t *plane, int o) {
                Floats sum = Product(m + o, r, g, b);
                sum = sum < zero ? zero : sum;
                sum = (sum > max ? max : sum) + 8388608.0F; // 2^23 rounds to the nearest even integer
                WriteLanes(plane + i, reinterpret_cast<Integers>(sum));
            };
            put(c.red[a], 0);
            put(c.green[a], 3);
            put(c.blue[a], 6);
        }
}

// Luma takes the place of red, chroma that of green: Cb at even columns of the picture, Cr at odd ones.
void ToYCbCr(Chunk &c, int n, bool beginsOdd)
{
    // Each part is cut to a whole 1024th. Some factors are a hair off, so that single precision cuts where
    // exact numbers would be cut.
    constexpr float cb[] = {-173.05602F, -338.94403F, 512}, cr[] = {512, -429.056F, -82.94402F};
    Floats factors[3];
    for (int color = 0; color < 3; color++)
        for (int i = 0; i < lanes; i++) factors[color][i] = (i & 1) == beginsOdd ? cb[color] : cr[color];
    const auto luma = [](Floats color, float factor, float half) {
        return __builtin_convertvector((color * 0.9372549F + 16) * factor + half, Integers);
    };
    const auto chroma = [](Floats color, Floats factor) {
        return __builtin_convertvector(color * factor + 43683.84F, Integers);
    };
    for (int a = 0; a < 2; a++)
        for (int i = 0; i < n; i += lanes) {
            const Floats r = ToFloats(ReadLanes(c.red[a] + i)), g = ToFloats(ReadLanes(c.green[a] + i)),
                         b = ToFloats(ReadLanes(c.blue[a] + i));
            WriteLanes(c.red[a] + i,
                       (luma(r, 306.176F, 0.5F) + luma(g, 601.088F, 0.495F) + luma(b, 116.736F, 0.5F)) >> 10);
            WriteLanes(c.green[a] + i,
                       (chroma(r, factors[0]) + chroma(g, factors[1]) + chroma(b, factors[2])) >> 10);
        }
}

void FixedMatrix(Chunk &c, int n, const Job &job)
{
    int16_t m[9];
    __builtin_memcpy(m, job.tables.matrixFixed, sizeof m);
    Each(c, n, [&](uint16_t &red, uint16_t &green, uint16_t &blue) {
        const auto r = static_cast<int16_t>(red << 7), g = static_cast<int16_t>(green << 7),
                   b = static_cast<int16_t>(blue << 7);
        const auto out = [&](int o) { // (v * factor + 128) >> 8, in the form that is one instruction
            const auto term = [](int16_t v, int16_t factor) {
                return static_cast<int16_t>(((v * factor >> 14) + 1) >> 1);
            };
            const auto sum = static_cast<int16_t>(term(r, m[o]) + term(g, m[o + 1]) + term(b, m[o + 2]));
            return Limit<int16_t>(sum, 0, 255);
        };
        red = out(0);
        green = out(3);
        blue = out(6);
    });
}

// Curves and matrix of the columns that are calculated.
void Calculate(Chunk &c, int n, const Job &job)
{
    const ToneTables &t = job.tables;
    if (job.bits == 8 || !t.matrixOn) {
        if (t.curvesOn) Curves(c, n, job);
        if (t.matrixOn) FixedMatrix(c, n, job);
        return;
    }
    const auto through = [&](const auto &curve) { // in one go with the matrix: a fifth less time
        FloatMatrix(c, n, job, [&](int color, const uint16_t *samples) {
            Halves values;
            for (int i = 0; i < lanes; i++) values[i] = curve[color][samples[i]];
            return values;
        });
    };
    if (t.curvesOn) return job.bits == 10 ? through(t.curve10) : through(t.curve12);
    FloatMatrix(c, n, job, [](int, const uint16_t *samples) { return ReadLanes(samples); });
}

void WeighColors(Chunk &c, int n, const Job &job, bool vector)
{
    const int bits = job.bits;
    const bool wide = job.grey == Grey::To16;
    const auto value = [=](uint32_t sum) {
        return static_cast<uint16_t>(wide ? sum >> 8 | sum >> 16 : sum >> bits);
    };
    if (vector) {
        constexpr uint16_t ofBytes[] = {76, 151, 29}, of10[] = {306, 601, 117}, of12[] = {1225, 2404, 467};
        const uint16_t *w = job.layout == Layout::Bytes ? ofBytes
                            : bits == 8                 ? greyWeights8
                            : bits == 10                ? of10
                                                        : of12;
        const int wr = w[0], wg = w[1], wb = w[2];
        if (bits == 8 && job.layout == Layout::Grey) // green is the picture, and its sums fit 16 bits
            return Each(c, n, [=](uint16_t r, uint16_t &g, uint16_t b) {
                g = static_cast<uint16_t>(r * wr + g * wg + b * wb) >> 8;
            });
        return Each(c, n, [=](uint16_t &r, uint16_t &g, uint16_t &b) {
            r = g = b = value(r * wr + g * wg + b * wb);
        });
    }
    const auto lookUp = [&](const auto &table) {
        for (int a = 0; a < 2; a++)
            for (int i = 0; i < n; i++)
                c.red[a][i] = c.green[a][i] = c.blue[a][i] =
                    value(table[0][c.red[a][i]] + table[1][c.green[a][i]] + table[2][c.blue[a][i]]);
    };
    const ToneTables &t = job.tables;
    bits == 8 ? lookUp(t.grey8) : bits == 10 ? lookUp(t.grey10) : lookUp(t.grey12);
}

// vector: the chunk belongs to the columns that are handled Job::step at a time.
void Colorize(Chunk &c, int n, const Job &job, bool vector)
{
    const ToneTables &t = job.tables;
    const bool weighted = job.grey == Grey::Weighted || job.grey == Grey::To16;
    if (job.tone == Tone::Color) {
        if (job.bits == 8 && !KeepsEstimates(job) && (!vector || (VX_REGISTER < 64 && t.curvesOn)))
            LookUpNarrow(c, n, vector ? t.calculated : t.lookedUp);
        else
            vector ? Calculate(c, n, job) : LookUpColors(c, n, job);
    } else if (job.tone == Tone::Curves && t.curvesOn && (vector || !weighted)) {
        Curves(c, n, job); // the grey tables, for columns that are looked up, include the curves
    }
    if (weighted)
        WeighColors(c, n, job, vector);
    else if (job.grey == Grey::Luma) {
        ToYCbCr(c, n, false);
        Each(c, n, [](uint16_t &luma, uint16_t &g, uint16_t &b) { g = b = luma; });
    } else if (job.grey == Grey::Expand)
        Each(c, n, [](uint16_t &, uint16_t &g, uint16_t &) { g = g << 4 | g >> 8; });
}

} // namespace
} // namespace renderer
