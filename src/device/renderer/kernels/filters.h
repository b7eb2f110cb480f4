// Pixel loops, first stage: from raw samples to planes of red, green and blue.
#pragma once
#include "device/renderer/kernels/kernels.h"

namespace renderer {
namespace {

constexpr int columns = 256; // of a chunk; a multiple of every level's vector step
using Plane = uint16_t[2][columns];
struct Chunk { // of a line pair
    Plane red, green, blue;
};
struct Rgb {
    int red, green, blue;
};

#define INLINE inline __attribute__((always_inline))
template <class T> INLINE T Limit(T value, T low, T high)
{
    return value < low ? low : value > high ? high : value;
}

// A line is read in pairs of samples, an even and an odd column: vectors then load without gaps.
template <class Sample> struct PairOf {
    using Type = uint32_t;
};
template <> struct PairOf<uint8_t> {
    using Type = uint16_t;
};

// In the filters (A, B) is the pixel's place in its cell of 2 x 2, at(dy, dx) a sample beside the pixel and
// near(line, column) a sample counted from the cell's first one.

template <int A, int B, int Low, int High, class At, class Green> INLINE Rgb Gradient(At at, Green green)
{
    const auto pair = [&](int dy, int dx) { return at(dy, dx) + at(-dy, -dx); };
    const int own = at(0, 0) < High ? at(0, 0) : High, diagonal = pair(1, 1) + pair(1, -1);
    if (A == B) {
        const int sum = 4 * green(0, 0) + 2 * (green(-1, 0) + green(1, 0) + green(0, -1) + green(0, 1)) -
                        (green(-2, 0) + green(2, 0) + green(0, -2) + green(0, 2));
        const int other = (12 * at(0, 0) + 4 * diagonal - 3 * (pair(0, 2) + pair(2, 0))) >> 4;
        const int limited = Limit(other, Low, High);
        return {A ? limited : own, Limit(sum >> 3, Low, High), A ? own : limited};
    }
    const int common = 10 * at(0, 0) - 2 * diagonal;
    const int row = Limit((common + 8 * pair(0, 1) - 2 * pair(0, 2) + pair(2, 0)) >> 4, Low, High);
    const int column = Limit((common + 8 * pair(1, 0) - 2 * pair(2, 0) + pair(0, 2)) >> 4, Low, High);
    return {A ? column : row, own, A ? row : column};
}

template <int A, int B, class Near> INLINE Rgb HalfPixel(Near near, int green)
{
    const auto mean = [&](int y, int x, int otherY, int otherX) {
        return (9 * near(y, x) + 3 * (near(y, otherX) + near(otherY, x)) + near(otherY, otherX)) >> 4;
    };
    return {mean(2 * A, 2 * B, 2 - 2 * A, 2 - 2 * B), green, mean(1, 1, 4 * A - 1, 4 * B - 1)};
}

template <int A, int B, class At> INLINE Rgb Cell(At at, int green)
{
    const int own = at(0, 0), row = (at(0, -1) + at(0, 1)) >> 1, column = (at(-1, 0) + at(1, 0)) >> 1;
    if (A != B) return {A ? column : row, green, A ? row : column};
    const int diagonal = (at(-1, -1) + at(-1, 1) + at(1, -1) + at(1, 1)) >> 2;
    return {A ? diagonal : own, green, A ? own : diagonal};
}

// Pixel (A, B) of the cell at column x; row[2] is the cell's first line. The samples that an edge cell misses
// beyond the line come from inside.
template <Filter filter, int A, int B, int Low, int High, bool Edge, class Sample>
INLINE Rgb Pixel(const Sample *const *row, int x, int width)
{
    const auto sample = [=](int line, int dx) -> int {
        if (Edge) return row[line][Limit(x + dx, 0, width - 1)];
        typename PairOf<Sample>::Type pair;
        __builtin_memcpy(&pair, row[line] + x + (dx & ~1), sizeof pair);
        return static_cast<int>(dx & 1 ? pair >> 8 * sizeof(Sample) : static_cast<Sample>(pair));
    };
    const auto near = [=](int line, int dx) { // the nearest column of the same colour
        return sample(2 + line, Edge && x + dx < 0 ? dx + 2 : Edge && x + dx >= width ? dx - 2 : dx);
    };
    const auto at = [=](int dy, int dx) { // mirrored about the pixel
        const int column = x + B + dx;
        return sample(2 + A + dy, Edge && (column < 0 || column >= width) ? B - dx : B + dx);
    };
    if (filter == Filter::Gradient) // in the first cell green mirrors the lines above, too
        return Gradient<A, B, Low, High>(
            at, [=](int dy, int dx) { return at(Edge && x == 0 && A + dy < 0 ? -dy : dy, dx); });
    const bool last = Edge && x + B + 1 == width; // only one of the two greens is inside
    const int green = !last ? (near(2 * A, 1) + near(1, 2 * B)) >> 1 : B ? near(2 * A, 1) : near(1, 0);
    if (filter == Filter::Cell) return Cell<A, B>(at, green);
    const Rgb color = HalfPixel<A, B>(near, green);
    return {Limit(color.red, Low, High), Limit(color.green, Low, High), Limit(color.blue, Low, High)};
}

// Calculates all four pixels before it stores one: after a store the compiler would load every sample again.
template <Filter filter, int Low, int High, bool Edge, class Sample>
INLINE void Interpolate(Chunk &c, int i, const Sample *const *row, int x, int width)
{
    const Rgb cell[2][2] = {{Pixel<filter, 0, 0, Low, High, Edge>(row, x, width),
                             Pixel<filter, 0, 1, Low, High, Edge>(row, x, width)},
                            {Pixel<filter, 1, 0, Low, High, Edge>(row, x, width),
                             Pixel<filter, 1, 1, Low, High, Edge>(row, x, width)}};
    for (int a = 0; a < 2; a++)
        for (int b = 0; b < 2; b++) {
            c.red[a][i + b] = static_cast<uint16_t>(cell[a][b].red);
            c.green[a][i + b] = static_cast<uint16_t>(cell[a][b].green);
            c.blue[a][i + b] = static_cast<uint16_t>(cell[a][b].blue);
        }
}

template <Filter filter, int Low, int High, class Sample>
__attribute__((noinline)) void InterpolateEdge(Chunk &c, int i, const Sample *const *row, int x, int width)
{
    Interpolate<filter, Low, High, true>(c, i, row, x, width);
}

// n columns from column x on. The limits make every result an index into the tables that follow.
template <Filter filter, int Low, int High, class Sample>
void Demosaic(Chunk &c, const Sample *const *rows, int x, int n, int width)
{
    const Sample *const row[6] = {rows[0], rows[1], rows[2], rows[3], rows[4], rows[5]};
    int from = 0, to = (n + 1) & ~1;
    if (x == 0) InterpolateEdge<filter, Low, High>(c, 0, row, 0, width), from = 2;
    for (; to > from && x + to + 1 >= width; to -= 2)
        InterpolateEdge<filter, Low, High>(c, to - 2, row, x + to - 2, width);
#pragma omp simd
    for (int i = from; i < to; i += 2) Interpolate<filter, Low, High, false>(c, i, row, x + i, width);
}

// ---- Frames that are no Bayer mosaic: n pixels of one line.

template <class Sample> void Spread(Chunk &c, int a, const Sample *line, int n, int max)
{
    const auto highest = static_cast<Sample>(max);
#pragma omp simd
    for (int i = 0; i < n; i++)
        c.red[a][i] = c.green[a][i] = c.blue[a][i] = line[i] < highest ? line[i] : highest;
}

void Separate(Chunk &c, int a, const uint8_t *line, int n)
{
    for (int i = 0; i < n; i++, line += 3) {
        c.blue[a][i] = line[0];
        c.green[a][i] = line[1];
        c.red[a][i] = line[2];
    }
}

void FromYCbCr(Chunk &c, int a, const uint8_t *line, int n)
{
    uint16_t *const red = c.red[a], *const green = c.green[a], *const blue = c.blue[a];
#pragma omp simd
    for (int i = 0; i < n; i += 2) {
        uint32_t group;
        __builtin_memcpy(&group, line + 2 * i, sizeof group);
        const int cb = static_cast<int>(group & 255) - 128, cr = static_cast<int>(group >> 16 & 255) - 128;
        const int toRed = 89849 * cr, toGreen = -22020 * cb - 45744 * cr, toBlue = 113508 * cb;
        const auto put = [=](int at, int y) {
            const int luma = (y - 1 + (y > 127) + (y > 253)) * 65536; // stretches 1..254 to 0..255
            const auto color = [=](int added) {
                return static_cast<uint16_t>(Limit((luma + added) >> 16, 0, 255));
            };
            red[at] = color(toRed);
            green[at] = color(toGreen);
            blue[at] = color(toBlue);
        };
        put(i, static_cast<int>(group >> 8 & 255));
        put(i + 1, static_cast<int>(group >> 24));
    }
}

} // namespace
} // namespace renderer
