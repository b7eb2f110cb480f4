// What the engine and its pixel loops share. The loops are compiled once for each instruction set.
#pragma once
#include <cstddef>
#include <cstdint>

namespace renderer {

// How the samples of a raw frame become red, green and blue.
enum class Filter : uint8_t {
    Same,          // one sample is all three: mono frames
    HalfPixel,     // Bayer: every colour in the middle of four pixels
    HalfPixelGrey, // as HalfPixel, but only grey is kept, in green's plane; the loops choose it by themselves
    Gradient,      // Bayer: at the pixel, corrected by the gradients of its own colour
    Cell,          // Bayer: at the pixel from its direct neighbours, green in the middle of four
    YCbCr,         // Cb Y Cr Y
    Bgr,           // processed colours
};

inline constexpr int neighbourLines = 2; // that the filters of a mosaic read above and below a line pair
static constexpr bool IsMosaic(Filter filter)
{
    return filter >= Filter::HalfPixel && filter <= Filter::Cell;
}

// What happens to the colours after the filter.
enum class Tone : uint8_t {
    None,
    Curves, // each colour goes through its curve
    Color,  // the colours go through curves and colour matrix
};

// How the three colours of a pixel become grey. All three planes then hold the grey value.
enum class Grey : uint8_t {
    None,
    Weighted, // the weighted sum of the colours
    To16,     // the weighted sum, on the 16-bit scale
    Expand,   // of mono frames: 12-bit samples become 16-bit ones
    Luma,     // the luma of YCbCr
};

// The weights of 8-bit red, green and blue in grey, in 256ths. They are defined outside the loops' sources:
// g++ replaces factors that it knows by chains of shifts, which are slower.
extern const uint16_t greyWeights8[3];

// How the pixels lie in the target.
enum class Layout : uint8_t { Bytes, Planes, Words, Packed10, Rgb565, Rgb555, Grey, Uyvy, GreyUyvy };

// What a sample of one colour adds to red, green and blue. With tables of these, one look-up does the work of
// curve and matrix. For 8-bit samples there is also a narrow form, whose sums wrap at 16 bits.
using Addends = int32_t __attribute__((vector_size(16)));
using NarrowAddends = uint16_t __attribute__((vector_size(8)));

// The tables for Tone and Grey. Their first index is the colour.
struct ToneTables {
    // From 8-bit samples the gradient filter estimates values from -below to above - 1.
    static constexpr int below = 200, above = 450;
    bool curvesOn = false, matrixOn = false;

    uint8_t curve8[3][256];
    uint16_t curve10[3][1024], curve12[3][4096];
    int16_t matrixFixed[9] = {}; // times 256
    float matrix[9] = {};

    Addends color8[3][below + above], color10[3][1024], color12[3][4096];
    NarrowAddends lookedUp[3][256];   // color8 in the narrow form
    NarrowAddends calculated[3][256]; // what curve8 and matrixFixed come to; rounded unlike lookedUp
    uint32_t grey8[3][256], grey10[3][1024], grey12[3][4096];
};

// One area to convert. The pitch counts bytes, and is negative when the picture is flipped.
struct Job {
    uint8_t *target;
    ptrdiff_t targetPitch;
    int width, height;

    Filter filter;
    Tone tone;
    Grey grey;
    Layout layout;
    int bits;     // of a source sample: 8, 10 or 12, in 16 bits when more than 8
    int elements; // of a target pixel
    bool redFirst, mirrored;
    // Most columns are handled this many at a time: there curves and matrix are calculated. In the few
    // columns that remain at the edges they are looked up, which rounds differently. 0: look up everywhere.
    int step;
    const ToneTables &tables;
};

// Which samples of a line are sharpened: those in the elements from the second pixel up to "end".
struct EdgeJob {
    int elementBytes, distance, end; // distance: elements from one pixel to the next
    int firstBit = 0, bits[3];       // widths of the samples in an element, from firstBit on; 0: no more
    int strength;
    uint16_t factor; // 1 / strength in 65536ths
};

// A pixel stands out when it lies above or below the means of all four pairs of its neighbours, and twice
// each distance, squared, exceeds sample * slope + offset.
struct OutlierJob {
    static constexpr uint32_t maxSlope = 1 << 18, maxOffset = 1 << 27; // the sum stays below 2^31
    int width;
    bool wide, bayer; // wide: up to 12 bits in 16
    uint32_t slope, offset;
};

// What a window that slides over the luma of a picture adds to the two sums at each position. The numbers are
// those that applications know.
enum class Measure : uint32_t {
    SquaredGradient = 1, // Gx² and Gy² of Sobel's filters
    Diagonal = 2,        // the square of the step between two pairs of pixels down the diagonal
    Variance = 4,        // the luma and its square
    Edges = 16,          // |Gx| + |Gy| and 1, where the sum is at least 30
};
struct SharpnessSums {
    int64_t first = 0, second = 0;
};

// How many pixels a window reaches beyond its position, to the right and below.
static constexpr int ReachOf(Measure measure)
{
    return measure == Measure::Variance ? 0 : measure == Measure::Diagonal ? 3 : 2;
}

// A component's share of the luma, in 256ths: its element, shifted down and masked, times the weight.
struct LumaPart {
    uint16_t shift = 0, mask = 0, weight = 0;
};

struct SharpnessJob {
    Measure measure;
    int columns, step;               // how many columns of positions there are, step pixels apart
    const uint8_t *pixels = nullptr; // of the first position
    ptrdiff_t pitch = 0, plane = 0;  // plane: from one colour's plane to the next
    int elementBytes = 0, elements = 0;
    LumaPart parts[3] = {}; // grey pictures have only the first
};

struct Loops {
    // Brings n samples from one number of bits to another.
    void (*rescale)(const uint8_t *line, uint8_t *out, int n, int from, int to);
    // Finds the pixels of line y that stand out, writes their columns and returns their number. Line y is the
    // middle one of the five.
    int (*findOutliers)(const OutlierJob &, const uint8_t *const (&lines)[5], int y, int *columns);
    // Converts the lines from top, which is even, to the one before bottom. "lines" begins with the
    // neighbourLines above top, and has whole pairs of lines.
    void (*convert)(const Job &, const uint8_t *const *lines, int top, int bottom);
    // Writes a sharpened line; "own" is a copy of the old one.
    void (*sharpen)(const EdgeJob &, const uint8_t *above, const uint8_t *own, const uint8_t *below,
                    uint8_t *out);
    // Adds up the windows whose positions lie in the lines from top to the one before bottom.
    SharpnessSums (*sumWindows)(const SharpnessJob &, int top, int bottom);
};
extern const Loops portableLoops, sse41Loops, avx2Loops, avx512Loops;

} // namespace renderer
