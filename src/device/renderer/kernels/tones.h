// Pixel loops, second stage: curves, colour matrix and grey.
#pragma once
#include "device/renderer/kernels/filters.h"

namespace renderer {
namespace {

// 8 bits: curve and matrix, or the nine tables, with one look-up a sample.
void Apply(Chunk &c, int n, const Mix &mix)
{
    using Eight = uint16_t __attribute__((vector_size(16)));
    const Addends *const red = mix.red, *const green = mix.green, *const blue = mix.blue;
    for (int a = 0; a < 2; a++) {
        for (int i = n; i & 7; i++) c.red[a][i] = c.green[a][i] = c.blue[a][i] = 0;
        for (int i = 0; i < n; i += 8) {
            Addends pixel[8];
            for (int k = 0; k < 8; k++)
                pixel[k] = red[c.red[a][i + k]] + green[c.green[a][i + k]] + blue[c.blue[a][i + k]];
            Eight four[4], even[2], odd[2]; // from eight pixels to three planes
            for (int k = 0; k < 4; k++)
                four[k] = __builtin_shufflevector(pixel[k], pixel[k + 4], 0, 4, 1, 5, 2, 6, 3, 7);
            for (int k = 0; k < 2; k++) {
                even[k] = __builtin_shufflevector(four[k], four[k + 2], 0, 8, 1, 9, 2, 10, 3, 11);
                odd[k] = __builtin_shufflevector(four[k], four[k + 2], 4, 12, 5, 13, 6, 14, 7, 15);
            }
            const auto put = [i](uint16_t *plane, Eight value) {
                value = value > 32767 ? Eight{} : value > 255 ? Eight{} + 255 : value; // 32768 on: below zero
                __builtin_memcpy(plane + i, &value, sizeof value);
            };
            put(c.red[a], __builtin_shufflevector(even[0], even[1], 0, 8, 1, 9, 2, 10, 3, 11));
            put(c.green[a], __builtin_shufflevector(even[0], even[1], 4, 12, 5, 13, 6, 14, 7, 15));
            put(c.blue[a], __builtin_shufflevector(odd[0], odd[1], 0, 8, 1, 9, 2, 10, 3, 11));
        }
    }
}

// Some formats look up what the gradient filter estimates as it is, also outside 0 to 255.
INLINE bool KeepsEstimates(const Job &job)
{
    return job.filter == Filter::Gradient && job.tone == Tone::Color &&
           (job.layout == Layout::Uyvy || job.grey != Grey::None);
}

// The nine tables, for every depth.
void LookUp(Chunk &c, int n, const Job &job)
{
    const ToneTables &t = job.tables;
    const int32_t *table[9];
    for (int i = 0; i < 9; i++)
        table[i] = job.bits == 8    ? t.color8[i] + ToneTables::below
                   : job.bits == 10 ? t.color10[i]
                                    : t.color12[i];
    for (int a = 0; a < 2; a++)
        for (int i = 0; i < n; i++) {
            const int r = static_cast<int16_t>(c.red[a][i]), g = static_cast<int16_t>(c.green[a][i]),
                      b = static_cast<int16_t>(c.blue[a][i]);
            const auto sum = [&](int to) {
                return Limit(table[to][r] + table[to + 1][g] + table[to + 2][b], 0, (1 << job.bits) - 1);
            };
            c.red[a][i] = sum(0);
            c.green[a][i] = sum(3);
            c.blue[a][i] = sum(6);
        }
}

template <class Entry> void Curve(Plane &plane, int n, const Entry *table)
{
    for (int a = 0; a < 2; a++) {
#if VX_REGISTER == 64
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
        for (int i = n; i & 3; i++) plane[a][i] = 0;
        for (int i = 0; i < n; i += 4) { // four samples to a word: fewer loads and stores
            uint64_t four, out = 0;
            __builtin_memcpy(&four, plane[a] + i, sizeof four);
            for (int k = 0; k < 64; k += 16)
                out |= static_cast<uint64_t>(table[static_cast<uint16_t>(four >> k)]) << k;
            __builtin_memcpy(plane[a] + i, &out, sizeof out);
        }
    }
}

void Curves(Chunk &c, int n, const Job &job)
{
    const auto all = [&](const auto &curve) {
        Curve(c.red, n, curve[0]);
        Curve(c.green, n, curve[1]);
        Curve(c.blue, n, curve[2]);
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

INLINE float Product(const float *m, float r, float g, float b) // the levels add in different orders
{
#if VX_REGISTER == 64
    return __builtin_fmaf(b, m[2], __builtin_fmaf(r, m[0], g * m[1]));
#elif VX_REGISTER == 32
    return __builtin_fmaf(b, m[2], __builtin_fmaf(g, m[1], r * m[0]));
#else
    return r * m[0] + g * m[1] + b * m[2];
#endif
}

void Matrix(Chunk &c, int n, const Job &job)
{
    if (job.bits == 8) {
        int16_t m[9];
        __builtin_memcpy(m, job.tables.matrixFixed, sizeof m);
        Each(c, n, [&](uint16_t &red, uint16_t &green, uint16_t &blue) {
            const int16_t r = red << 7, g = green << 7, b = blue << 7;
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
        return;
    }
    float m[9];
    __builtin_memcpy(m, job.tables.matrix, sizeof m);
    const auto max = static_cast<float>((1 << job.bits) - 1);
    Each(c, n, [&](uint16_t &red, uint16_t &green, uint16_t &blue) {
        const float r = red, g = green, b = blue;
        const auto out = [&](int o) { // adding 2^23 rounds to the nearest even integer
            const float sum = Limit(Product(m + o, r, g, b), 0.0F, max) + 8388608.0F;
            uint32_t word;
            __builtin_memcpy(&word, &sum, sizeof word);
            return static_cast<uint16_t>(word);
        };
        red = out(0);
        green = out(3);
        blue = out(6);
    });
}

void WeighColors(Chunk &c, int n, const Job &job, bool vector)
{
    const int bits = job.bits;
    const bool wide = job.grey == Grey::To16;
    const auto value = [=](uint32_t sum) {
        return static_cast<uint16_t>(wide ? sum >> 8 | sum >> 16 : sum >> bits);
    };
    if (vector) {
        constexpr int weights[4][3] = {{77, 150, 29}, {306, 601, 117}, {1225, 2404, 467}, {76, 151, 29}};
        const int *w = weights[job.layout == Layout::Bytes ? 3 : bits / 2 - 4], wr = w[0], wg = w[1],
                  wb = w[2];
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

INLINE int Luma(const ToneTables &t, int r, int g, int b)
{
    return (t.luma[0][r] + t.luma[1][g] + t.luma[2][b]) >> 10;
}

// Vector: the chunk belongs to the columns that are calculated.
void Colorize(Chunk &c, int n, const Job &job, bool vector)
{
    const ToneTables &t = job.tables;
    const bool weighted = job.grey == Grey::Weighted || job.grey == Grey::To16;
    if (job.tone == Tone::Color) {
        if (job.bits == 8 && !KeepsEstimates(job) && (!vector || (VX_REGISTER < 64 && t.curvesOn))) {
            Apply(c, n, t.mix[vector]);
        } else if (!vector) {
            LookUp(c, n, job);
        } else {
            if (t.curvesOn) Curves(c, n, job);
            if (t.matrixOn) Matrix(c, n, job);
        }
    } else if (job.tone == Tone::Curves && t.curvesOn && (vector || !weighted)) {
        Curves(c, n, job); // the tables of grey have them inside
    }
    if (weighted)
        WeighColors(c, n, job, vector);
    else if (job.grey == Grey::Luma)
        Each(c, n, [&](uint16_t &r, uint16_t &g, uint16_t &b) { r = g = b = Luma(t, r, g, b); });
    else if (job.grey == Grey::Expand)
        Each(c, n, [](uint16_t &, uint16_t &g, uint16_t &) { g = g << 4 | g >> 8; });
}

} // namespace
} // namespace renderer
