// Pixel loops, first stage: from raw samples to planes of red, green and blue.
#pragma once
#include "device/renderer/kernels/kernels.h"
#include <type_traits>
#include <utility>

namespace renderer {
namespace {

constexpr int columns = 512; // of a chunk; a multiple of every set's vector step
using Plane = uint16_t[2][columns];
struct alignas(64) Chunk { // the colours of two lines, in up to 512 columns
    Plane red, green, blue;
};
// Value is an int, or a register with the same pixel of many cells.
template <class Value> struct Rgb {
    Value red, green, blue;
};

#define INLINE inline __attribute__((always_inline))
#define INLINED __attribute__((always_inline)) // for lambdas

template <class Lane, int Bytes> using Vector __attribute__((vector_size(Bytes))) = Lane;

template <class Value> INLINE Value Limit(Value value, int low, int high)
{
    Value min{}, max{};
    if constexpr (sizeof(Value) > sizeof(int)) {
        using Lane = std::remove_reference_t<decltype(value[0])>;
        min += static_cast<Lane>(low), max += static_cast<Lane>(high);
    } else {
        min = static_cast<Value>(low), max = static_cast<Value>(high);
    }
    value = value < min ? min : value;
    return value > max ? max : value;
}

// Lines are read in pairs of samples: registers then load without gaps, and a lane has room for the sums.
template <class Sample> using PairOf = std::conditional_t<sizeof(Sample) == 1, int16_t, int32_t>;

template <class Value, class Sample> INLINE Value Samples(const Sample *line, int dx)
{
    if constexpr (sizeof(Value) == sizeof(int)) {
        return line[dx];
    } else {
        Vector<std::make_unsigned_t<PairOf<Sample>>, sizeof(Value)> pairs;
        __builtin_memcpy(&pairs, line + (dx & ~1), sizeof pairs);
        return reinterpret_cast<Value>(dx & 1 ? pairs >> 8 * sizeof(Sample) : pairs & Sample(~0));
    }
}

// Writes the even and the odd pixels of cells in turn.
template <class Value, int... i>
INLINE void Zip(uint16_t *out, Value even, Value odd, std::integer_sequence<int, i...>)
{
    constexpr int n = sizeof...(i);
    const Value first = __builtin_shufflevector(even, odd, (i / 2 + i % 2 * n)...),
                second = __builtin_shufflevector(even, odd, (n / 2 + i / 2 + i % 2 * n)...);
    __builtin_memcpy(out, &first, sizeof first);
    __builtin_memcpy(out + n, &second, sizeof second);
}
template <class Value> INLINE void Zip(uint16_t *out, Value even, Value odd)
{
    if constexpr (sizeof(Value) == sizeof(int)) {
        out[0] = static_cast<uint16_t>(even);
        out[1] = static_cast<uint16_t>(odd);
    } else if constexpr (sizeof even[0] == 2) {
        Zip(out, even, odd, std::make_integer_sequence<int, sizeof even / 2>());
    } else {
        using Pairs = Vector<uint32_t, sizeof(Value)>;
        const Pairs both = reinterpret_cast<Pairs>(even) | reinterpret_cast<Pairs>(odd) << 16;
        __builtin_memcpy(out, &both, sizeof both);
    }
}

// In the filters (A, B) is the pixel's place in its cell of 2 x 2, at(dy, dx) a sample beside the pixel and
// near(line, column) a sample counted from the cell's first one.

template <int A, int B, int Low, int High, class Value, class At, class Green>
INLINE Rgb<Value> Gradient(At at, Green green)
{
    const auto pair = [&](int dy, int dx) INLINED { return at(dy, dx) + at(-dy, -dx); };
    const Value own = Limit(at(0, 0), 0, High), diagonal = pair(1, 1) + pair(1, -1);
    if (A == B) {
        const Value sum = 4 * green(0, 0) + 2 * (green(-1, 0) + green(1, 0) + green(0, -1) + green(0, 1)) -
                          (green(-2, 0) + green(2, 0) + green(0, -2) + green(0, 2));
        const Value other =
            Limit((12 * at(0, 0) + 4 * diagonal - 3 * (pair(0, 2) + pair(2, 0))) >> 4, Low, High);
        return {A ? other : own, Limit(sum >> 3, Low, High), A ? own : other};
    }
    const Value common = 10 * at(0, 0) - 2 * diagonal;
    const Value row = Limit((common + 8 * pair(0, 1) - 2 * pair(0, 2) + pair(2, 0)) >> 4, Low, High);
    const Value column = Limit((common + 8 * pair(1, 0) - 2 * pair(2, 0) + pair(0, 2)) >> 4, Low, High);
    return {A ? column : row, own, A ? row : column};
}

template <int A, int B, class Value, class Near> INLINE Rgb<Value> HalfPixel(Near near, Value green)
{
    const auto mean = [&](int y, int x, int otherY, int otherX) INLINED { // 9 : 3 : 3 : 1
        const auto along = [&](int line) INLINED { return 3 * near(line, x) + near(line, otherX); };
        return (3 * along(y) + along(otherY)) >> 4;
    };
    return {mean(2 * A, 2 * B, 2 - 2 * A, 2 - 2 * B), green, mean(1, 1, 4 * A - 1, 4 * B - 1)};
}

template <int A, int B, class Value, class At> INLINE Rgb<Value> Cell(At at, Value green)
{
    const Value own = at(0, 0), row = (at(0, -1) + at(0, 1)) >> 1, column = (at(-1, 0) + at(1, 0)) >> 1;
    if (A != B) return {A ? column : row, green, A ? row : column};
    const Value diagonal = (at(-1, -1) + at(-1, 1) + at(1, -1) + at(1, 1)) >> 2;
    return {A ? diagonal : own, green, A ? own : diagonal};
}

// Pixel (A, B) of the cell at column x; row[2] is the cell's first line. The samples that an edge cell misses
// beyond the line come from inside.
template <Filter filter, int A, int B, int Low, int High, bool Edge, class Value, class Sample>
INLINE Rgb<Value> Pixel(const Sample *const *row, int x, int width)
{
    const auto sample = [=](int line, int dx) INLINED {
        return Samples<Value>(row[line] + x, Edge ? Limit(dx, -x, width - 1 - x) : dx);
    };
    const auto near = [=](int line, int dx) INLINED { // the nearest column of the same colour
        return sample(2 + line, Edge && x + dx < 0 ? dx + 2 : Edge && x + dx >= width ? dx - 2 : dx);
    };
    const auto at = [=](int dy, int dx) INLINED { // mirrored about the pixel
        const int column = x + B + dx;
        return sample(2 + A + dy, Edge && (column < 0 || column >= width) ? B - dx : B + dx);
    };
    if constexpr (filter == Filter::Gradient) { // in the first cell green mirrors the lines above, too
        return Gradient<A, B, Low, High, Value>(
            at, [=](int dy, int dx) INLINED { return at(Edge && x == 0 && A + dy < 0 ? -dy : dy, dx); });
    } else {
        const bool last = Edge && x + B + 1 == width; // only one of the two greens is inside
        const Value green = !last ? (near(2 * A, 1) + near(1, 2 * B)) >> 1 : B ? near(2 * A, 1) : near(1, 0);
        if (filter == Filter::Cell) return Cell<A, B>(at, green);
        const Rgb<Value> color = HalfPixel<A, B>(near, green);
        if (High == Sample(~0)) return color; // no mean lies above the greatest sample
        return {Limit(color.red, Low, High), Limit(color.green, Low, High), Limit(color.blue, Low, High)};
    }
}

template <class Value> INLINE Value Weigh(const Rgb<Value> &color)
{
    const uint16_t wr = greyWeights8[0], wg = greyWeights8[1], wb = greyWeights8[2];
    const auto weigh = [=](auto r, auto g, auto b) INLINED { return (r * wr + g * wg + b * wb) >> 8; };
    if constexpr (sizeof(Value) == sizeof(int)) {
        return weigh(color.red, color.green, color.blue);
    } else { // the sum needs all 16 bits
        using Unsigned = Vector<uint16_t, sizeof(Value)>;
        return Value(weigh(Unsigned(color.red), Unsigned(color.green), Unsigned(color.blue)));
    }
}

// Calculates all four pixels before it stores one: after a store the compiler would load every sample again.
template <Filter filter, int Low, int High, bool Edge, class Value, class Sample>
INLINE void Interpolate(Chunk &c, int i, const Sample *const *row, int x, int width)
{
    const auto first = Pixel<filter, 0, 0, Low, High, Edge, Value>(row, x, width),
               second = Pixel<filter, 0, 1, Low, High, Edge, Value>(row, x, width),
               third = Pixel<filter, 1, 0, Low, High, Edge, Value>(row, x, width),
               fourth = Pixel<filter, 1, 1, Low, High, Edge, Value>(row, x, width);
    const auto put = [&](int a, const Rgb<Value> &even, const Rgb<Value> &odd) INLINED {
        if constexpr (filter == Filter::HalfPixelGrey) {
            Zip(c.green[a] + i, Weigh(even), Weigh(odd));
        } else {
            Zip(c.red[a] + i, even.red, odd.red);
            Zip(c.green[a] + i, even.green, odd.green);
            Zip(c.blue[a] + i, even.blue, odd.blue);
        }
    };
    put(0, first, second);
    put(1, third, fourth);
}

template <Filter filter, int Low, int High, class Sample>
__attribute__((noinline)) void InterpolateEdge(Chunk &c, int i, const Sample *const *row, int x, int width)
{
    Interpolate<filter, Low, High, true, int>(c, i, row, x, width);
}

// Takes the widest registers that the columns fill. The last register overlaps the one before.
template <Filter filter, int Low, int High, int Bytes, class Sample>
void InterpolateInside(Chunk &c, int from, int to, const Sample *const *rows, int x)
{
    const Sample *const row[6] = {rows[0], rows[1], rows[2], rows[3], rows[4], rows[5]};
    if constexpr (Bytes < 16) {
        for (int i = from; i < to; i += 2) Interpolate<filter, Low, High, false, int>(c, i, row, x + i, 0);
    } else {
        constexpr int step = Bytes / sizeof(Sample);
        if (to - from < step)
            return InterpolateInside<filter, Low, High, (Bytes > 16 ? 16 : 0)>(c, from, to, rows, x);
        for (int next = from; next < to; next += step) {
            const int i = next < to - step ? next : to - step;
            Interpolate<filter, Low, High, false, Vector<PairOf<Sample>, Bytes>>(c, i, row, x + i, 0);
        }
    }
}

// Interpolates n columns from column x on. Low and High limit the results, which the tones then use as
// indexes of their tables.
template <Filter filter, int Low, int High, class Sample>
void Demosaic(Chunk &c, const Sample *const *row, int x, int n, int width)
{
    int from = 0, to = (n + 1) & ~1;
    if (x == 0) InterpolateEdge<filter, Low, High>(c, 0, row, 0, width), from = 2;
    for (; to > from && x + to + 1 >= width; to -= 2)
        InterpolateEdge<filter, Low, High>(c, to - 2, row, x + to - 2, width);
    InterpolateInside<filter, Low, High, VX_REGISTER>(c, from, to, row, x);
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
        // In 65536ths.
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
