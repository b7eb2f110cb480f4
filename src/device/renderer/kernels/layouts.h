// Pixel loops, third stage: planes of colours become the pixels of an image, and their sums statistics.
#pragma once
#include "device/renderer/kernels/tones.h"

namespace renderer {
namespace {

template <int elements, class Element> void Interleave(Element *out, int direction, const uint16_t *first,
                                                       const uint16_t *second, const uint16_t *third, int n,
                                                       bool clearFourth)
{
    const auto put = [&](int step) {
        for (int i = 0; i < n; i++) {
            Element *pixel = out + i * step;
            pixel[0] = first[i];
            pixel[1] = second[i];
            pixel[2] = third[i];
            if (elements == 4 && clearFourth) pixel[3] = 0;
        }
    };
    direction > 0 ? put(elements) : put(-elements);
}

template <class Element, class Value>
INLINE void Put(uint8_t *line, int column, int direction, int n, Value value)
{
    Element *out = reinterpret_cast<Element *>(line) + column;
    if (direction > 0)
        for (int i = 0; i < n; i++) out[i] = value(i);
    else
        for (int i = 0; i < n; i++) out[-i] = value(i);
}

// Cb at even columns of the target, Cr at odd ones.
INLINE int Chroma(const ToneTables &t, int column, int r, int g, int b)
{
    const auto *table = t.chroma + (column & 1 ? 0 : 3);
    return Limit((table[0][r] + table[1][g] + table[2][b]) >> 10, 0, 255);
}

// n pixels from source column x on, to target line y.
void Write(const Job &job, int y, int x, int n, const uint16_t *r, const uint16_t *g, const uint16_t *b,
           bool clearFourth)
{
    const int direction = job.mirrored ? -1 : 1, column = job.mirrored ? job.width - 1 - x : x;
    uint8_t *line = job.target + y * job.targetPitch;
    const uint16_t *const first = job.redFirst ? r : b, *const third = job.redFirst ? b : r;
    const uint16_t *const planes[] = {first, g, third};
    const auto pixels = [&](auto *start) {
        auto *out = start + column * job.elements;
        job.elements == 4 ? Interleave<4>(out, direction, first, g, third, n, clearFourth)
                          : Interleave<3>(out, direction, first, g, third, n, false);
    };
    switch (job.layout) {
    case Layout::Bytes:
        return pixels(line);
    case Layout::Words:
        return pixels(reinterpret_cast<uint16_t *>(line));
    case Layout::Planes: // they follow each other without gaps
        for (const uint16_t *plane : planes) {
            Put<uint8_t>(line, column, direction, n, [=](int i) { return plane[i]; });
            line += static_cast<ptrdiff_t>(job.width) * job.height;
        }
        return;
    case Layout::Packed10:
        return Put<uint32_t>(line, column, direction, n, [=](int i) {
            return static_cast<uint32_t>(r[i] >> 2) << 20 | (g[i] >> 2) << 10 | b[i] >> 2;
        });
    case Layout::Rgb565:
        return Put<uint16_t>(line, column, direction, n,
                             [=](int i) { return (r[i] >> 3) << 11 | (g[i] >> 2) << 5 | b[i] >> 3; });
    case Layout::Rgb555:
        return Put<uint16_t>(line, column, direction, n,
                             [=](int i) { return (r[i] >> 3) << 10 | (g[i] >> 3) << 5 | b[i] >> 3; });
    case Layout::Uyvy:
        return Put<uint16_t>(line, column, direction, n, [=, &t = job.tables](int i) {
            return Luma(t, r[i], g[i], b[i]) << 8 | Chroma(t, column + direction * i, r[i], g[i], b[i]);
        });
    case Layout::GreyUyvy:
        return Put<uint16_t>(line, column, direction, n, [=](int i) { return g[i] << 8 | 128; });
    case Layout::Grey:
        if (job.elements == 1 && job.bits == 8)
            return Put<uint8_t>(line, column, direction, n, [=](int i) { return g[i]; });
        return Put<uint16_t>(line, column, direction, n, [=](int i) { return g[i]; });
    }
}

// The sum of the stored values. Formats that drop low bits drop them once in each vector step; step 0: from
// every value.
uint64_t Total(const Plane &plane, int lines, int n, int drop, int step)
{
    uint32_t sum = 0;
    if (step == 0 || drop == 0) {
        for (int a = 0; a < lines; a++)
            for (int i = 0; i < n; i++) sum += plane[a][i] >> drop;
        return sum;
    }
    for (int x = 0; x < n; x += step) {
        uint32_t part = 0;
        for (int a = 0; a < lines; a++)
            for (int i = x; i < x + step; i++) part += plane[a][i];
        sum += part >> drop;
    }
    return sum;
}

} // namespace
} // namespace renderer
