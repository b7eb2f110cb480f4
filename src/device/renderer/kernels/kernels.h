// What the engine and its pixel loops share. The loops have one source and are compiled once for each
// instruction-set level.
#pragma once
#include <cstddef>
#include <cstdint>

namespace renderer {

// How the samples of a raw frame become red, green and blue.
enum class Filter : uint8_t {
    Same,          // one sample is all three: mono frames
    HalfPixel,     // Bayer: every colour in the middle of four pixels
    HalfPixelGrey, // as HalfPixel, weighed at once into green; the loops choose it where they can
    Gradient,      // Bayer: at the pixel, corrected by the gradients of its own colour
    Cell,          // Bayer: at the pixel from its direct neighbours, green in the middle of four
    YCbCr,         // Cb Y Cr Y
    Bgr,           // finished colours
};

inline constexpr int neighbourLines = 2; // that the filters of a mosaic read above and below a line pair
static constexpr bool IsMosaic(Filter filter)
{
    return filter >= Filter::HalfPixel && filter <= Filter::Cell;
}

// What happens to the colours then.
enum class Tone : uint8_t {
    None,
    Curves, // each goes through its curve
    Color,  // and through the colour matrix
};

// How they become one value; all three planes then hold it.
enum class Grey : uint8_t {
    None,
    Weighted,
    To16,   // weighted, on the 16-bit scale
    Expand, // a 12-bit sample to 16 bits
    Luma,   // of YCbCr
};

// Of 8-bit red, green and blue, in 256ths. Out of the loops' sight: g++ makes chains of shifts of factors
// that it knows, which are slower.
extern const uint16_t greyWeights8[3];

enum class Layout : uint8_t { Bytes, Planes, Words, Packed10, Rgb565, Rgb555, Grey, Uyvy, GreyUyvy };

// What one colour's sample adds to red, green and blue: one look-up does the work of curve and matrix. 8-bit
// samples have a narrow form, too, whose sums wrap at 16 bits.
using Addends = int32_t __attribute__((vector_size(16)));
using NarrowAddends = uint16_t __attribute__((vector_size(8)));

// All that the tones read; the first index is the colour.
struct ToneTables {
    static constexpr int below = 200, above = 450; // estimates of the gradient filter from 8-bit samples
    bool curvesOn = false, matrixOn = false;

    uint8_t curve8[3][256];
    uint16_t curve10[3][1024], curve12[3][4096];
    int16_t matrixFixed[9] = {}; // times 256
    float matrix[9] = {};

    Addends color8[3][below + above], color10[3][1024], color12[3][4096];
    NarrowAddends lookedUp[3][256], calculated[3][256]; // from color8, and from curve and matrix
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
    // Columns that are handled this many at a time: there the matrix is calculated, elsewhere it is looked
    // up. 0: look up everywhere.
    int step;
    const ToneTables &tables;
};

// The samples of a line whose edges are enhanced: those of its elements from the second pixel to below the
// end.
struct EdgeJob {
    int elementBytes, distance, end; // the distance is that of two pixels
    int firstBit = 0, bits[3];       // of the samples that follow each other in an element; 0: no more
    int strength;
    uint16_t factor; // that divides by the strength, in 65536ths
};

// A pixel stands out when it lies above or below the means of all four pairs of its neighbours, and twice
// each distance, squared, exceeds sample * slope + offset.
struct OutlierJob {
    static constexpr uint32_t mostSlope = 1 << 18, mostOffset = 1 << 27; // the sum stays below 2^31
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

// Of the window, to the right of its position and below it.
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
    int columns, step;               // that the positions span, and between two of them
    const uint8_t *pixels = nullptr; // of the first position
    ptrdiff_t pitch = 0, plane = 0;  // colours of one byte a pixel lie in planes
    int elementBytes = 0, elements = 0;
    LumaPart parts[3] = {}; // of grey only the first
};

struct Loops {
    // n samples from so many bits to so many.
    void (*rescale)(const uint8_t *line, uint8_t *out, int n, int from, int to);
    // Writes the columns of line y that stand out, and counts them. The line has all its neighbours.
    int (*findOutliers)(const OutlierJob &, const uint8_t *const (&lines)[5], int y, int *columns);
    // From top, which is even, to below bottom. The lines are whole pairs, after the places of their
    // neighbours.
    void (*convert)(const Job &, const uint8_t *const *lines, int top, int bottom);
    // Own is a copy of the line that is written.
    void (*sharpen)(const EdgeJob &, const uint8_t *above, const uint8_t *own, const uint8_t *below,
                    uint8_t *out);
    // Of the positions in the lines from top to below bottom.
    SharpnessSums (*sumWindows)(const SharpnessJob &, int top, int bottom);
};
extern const Loops portableLoops, sse41Loops, avx2Loops, avx512Loops;

} // namespace renderer
