/*
 * Builds a constant table with a row for each supported CCD and hands it out whole through Models.
 * A row comes together at compile time: Common fills its Model, InCorner turns bare ids into
 * formats, and the timing, gains and start program are written in place. Rows do not own their
 * colours and formats but point at constants of this namespace, which must therefore keep static
 * storage. Frame reads the arrays that go by factor at index factor - 1, and index 0 for the gate
 * mask when it bins: by 4, ICX274 uses 0xFDE when subsampling but 0xFC0 when binning.
 */
#include "device/sensor/ccd/icxmodels.h"
#include "device/sensor/ccd/programs.h"

namespace sensor::icx {
namespace {

// Keeps the address of `colors`, so a temporary cannot be passed: the constexpr table would no
// longer compile. In the rows that pass `boardSubsampling` it is twice the `subsampling` of the
// same row (0x2 and 0x1, 0x8 and 0x4, 0xA and 0x5), so the two have to change together.
constexpr Model Common(std::string_view name, const ColorMatrices &colors, uint32_t boardSubsampling = 0,
                       Size min = {16, 120})
{
    // Steps of two in both directions keep the 2 x 2 colour pattern in phase wherever the area
    // lies.
    return {.type = formats::SensorNamed(name),
            .areas = {.min = min, .positionStep = {2, 2}},
            .colors = &colors,
            .standardGains = colors.GainsOf(2),
            .automaticBlackLevel = true,
            .testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK,
            .byBoard = {0x2A, boardSubsampling}};
}

// The compiler deduces `count` from the braces, so a list can grow without a size to correct.
template <size_t count> constexpr std::array<ImageFormat, count> InCorner(const uint32_t (&ids)[count])
{
    // Only the id is set below; everything else in a format keeps the default of ImageFormat.
    std::array<ImageFormat, count> formats{};
    for (size_t i = 0; i < count; i++) formats[i].id = ids[i];
    return formats;
}

// Ids stay in the order written here, which is not ascending, and a row sees them in that order.
constexpr auto formats204 = InCorner({27, 11, 29, 12, 24, 13, 14, 15, 16, 18, 17, 19});
constexpr auto formats205 = InCorner({25, 8, 9, 28, 27, 11, 29, 12, 24, 13});
// The list of ICX205 with 20 and 30 put in front.
constexpr auto formats274 = InCorner({20, 30, 25, 8, 9, 28, 27, 11, 29, 12, 24, 13});
// The row of ICX424 uses this list too, so a change here reaches both models.
constexpr auto formats414 = InCorner({13, 14, 15, 16, 18, 17, 19});
constexpr auto formats415 = InCorner({24, 13, 14, 15, 16, 18, 17, 19});

// clang-format off
constexpr ColorMatrices colors098{0x107, {
    {{1, 0, 0, -0.25, 1.5, -0.25, 0, -0.4, 1.4}, {30, 0, 25}},
    {{1.05, 0, -0.05, -0.2, 1.42, -0.22, 0, -0.4, 1.4}, {41, 0, 38}},
    {{1, 0, 0, -0.2, 1.42, -0.22, 0, -0.4, 1.4}, {17, 0, 40}}}};
// The coefficients of each matrix add up to 1 in every group of three, here -0.25 + 1.6 - 0.35, so
// that equal red, green and blue stay equal. Whoever changes one coefficient has to balance it
// within its group.
constexpr ColorMatrices colors204{0x107, {
    {{1, 0, 0, -0.25, 1.6, -0.35, 0, -0.4, 1.4}, {40, 0, 30}},
    {{1.05, 0, -0.05, -0.22, 1.51, -0.29, 0, -0.39, 1.39}, {44, 0, 36}},
    {{1, 0, 0, -0.25, 1.52, -0.27, 0, -0.39, 1.39}, {23, 0, 39}}}};
constexpr ColorMatrices colors205{0x107, {
    {{1, 0, 0, -0.25, 1.55, -0.3, 0, -0.45, 1.45}, {40, 0, 25}},
    {{1.05, 0, -0.05, -0.2, 1.43, -0.23, 0, -0.4, 1.4}, {44, 0, 29}},
    {{1, 0, 0, -0.2, 1.43, -0.23, 0, -0.4, 1.4}, {24, 0, 33}}}};
// The matrices equal those of colors204; only the triples behind them differ.
constexpr ColorMatrices colors274{0x107, {
    {{1, 0, 0, -0.25, 1.6, -0.35, 0, -0.4, 1.4}, {40, 0, 20}},
    {{1.05, 0, -0.05, -0.22, 1.51, -0.29, 0, -0.39, 1.39}, {47, 0, 25}},
    {{1, 0, 0, -0.25, 1.52, -0.27, 0, -0.39, 1.39}, {28, 0, 28}}}};
// Has the matrices of colors098 with triples of its own.
constexpr ColorMatrices colors414{0x107, {
    {{1, 0, 0, -0.25, 1.5, -0.25, 0, -0.4, 1.4}, {40, 0, 25}},
    {{1.05, 0, -0.05, -0.2, 1.42, -0.22, 0, -0.4, 1.4}, {40, 0, 32}},
    {{1, 0, 0, -0.2, 1.42, -0.22, 0, -0.4, 1.4}, {20, 0, 35}}}};
constexpr ColorMatrices colors415{0x107, {
    {{1, 0, 0, -0.25, 1.5, -0.25, 0, -0.5, 1.5}, {35, 0, 25}},
    {{1.05, 0, -0.05, -0.2, 1.42, -0.22, 0, -0.42, 1.42}, {38, 0, 32}},
    {{1, 0, 0, -0.2, 1.4, -0.2, 0, -0.5, 1.5}, {19, 0, 35}}}};
// Apart from the triples, this differs from colors414 only in the first group of the second
// matrix, 1.06 and -0.06.
constexpr ColorMatrices colors424{0x107, {
    {{1, 0, 0, -0.25, 1.5, -0.25, 0, -0.4, 1.4}, {40, 0, 25}},
    {{1.06, 0, -0.06, -0.2, 1.42, -0.22, 0, -0.4, 1.4}, {38, 0, 33}},
    {{1, 0, 0, -0.2, 1.42, -0.22, 0, -0.4, 1.4}, {18, 0, 38}}}};

// In every row the columns fill the line exactly: shift time, dummy, both black parts, and last +
// 1. For ICX098 that is 72 + 16 + 2 + 31 + 659 = 780. A pulse with `begin` 1 has its start in
// `unit`: the gate of ICX098 starts at clock 475 and lasts 31. The shutter's `begin` gives an end,
// 6 * 12 = 72, so its 23 clocks start at 49. ICX414, ICX415 and ICX424 have three phases and give
// V4 no clocks. `rows.last` is not always `all` - 1: these two CCDs with 504 rows end at 493.
constexpr IcxModel models[] = {
    {.common = Common("ICX098", colors098, 0x2), .program = programs::icx098,
     .timing = {
         .line = 780, .shiftTime = {12, 6, 0},
         .columns = {16, 2, 31, 18, 658}, .rows = {14, 494, 21, 4, 493},
         .transfer = {{{1, 0, 12, 3, 12, 3}, {0, 1, 12, 3, 12, 2}, {0, 1, 12, 3, 12, 2}, {1, 2, 12, 3, 12, 1}}},
         .sweep =    {{{1, 0, 6, 3, 6, 3}, {0, 1, 6, 3, 6, 2}, {0, 1, 6, 3, 6, 2}, {1, 2, 6, 3, 6, 1}}},
         .gateLine = {{{1, 1, 72, 1, 404, 0}, {}, {}, {}}},
         .shutter = {1, 6, 12, 1, 23, 0}, .gate = {1, 1, 475, 1, 31, 0},
         .sweepLines = 1, .gateMasks = {0, 0x8, 0, 0}, .skipsMore = {0, 1, 0, 0}},
     .frameRate = 30, .minGainCode = {530, 402},
     .subsampling = 0x1, .subsamplingKind = keepsColors, .longestExposure = 1'800'000},

    {.common = Common("ICX204", colors204), .program = programs::icx204,
     .timing = {
         .line = 1270, .shiftTime = {20, 8, 4},
         .columns = {29, 3, 40, 11, 1033}, .rows = {9, 788, 7, 1, 787},
         .transfer = {{{1, 0, 20, 4, 20, 3}, {0, 2, 20, 4, 20, 1}, {0, 2, 20, 4, 20, 1}, {1, 3, 20, 4, 20, 0}}},
         .sweep =    {{{1, 0, 20, 3, 20, 3}, {0, 1, 20, 3, 20, 2}, {0, 1, 20, 3, 20, 2}, {1, 2, 20, 3, 20, 1}}},
         .gateLine = {{{1, 8, 20, 1, 643, 0}, {}, {}, {}}},
         .shutter = {1, 1, 80, 1, 40, 0}, .gate = {1, 40, 20, 1, 51, 0},
         .scaledFrom = 20, .gateInNextLine = true, .binsEarly = {0, 1, 1, 1}},
     .frameRate = 15, .minGainCode = {520, 440}, .formats = formats204,
     .subsamplingKind = keepsColors, .offsets = {-2, 0}, .factoryColumn = 8, .retimes = false,
     .pairsLieHigher = true},

    {.common = Common("ICX205", colors205, 0x8), .program = programs::icx205,
     .timing = {
         .line = 1662, .shiftTime = {32, 6, 16},
         .columns = {20, 2, 40, 64, 1391}, .rows = {12, 1040, 2, 2, 1039},
         .transfer = {{{1, 0, 32, 3, 32, 3}, {0, 1, 32, 3, 32, 2}, {0, 1, 32, 3, 32, 2}, {1, 2, 32, 3, 32, 1}}},
         .sweep =    {{{1, 0, 32, 3, 32, 3}, {0, 1, 32, 3, 32, 2}, {0, 1, 32, 3, 32, 2}, {1, 2, 32, 3, 32, 1}}},
         .gateLine = {{{1, 1, 192, 1, 536, 0}, {}, {}, {}}},
         .shutter = {1, 1, 192, 1, 64, 0}, .gate = {1, 1, 911, 1, 90, 0},
         .minExtraLines = 166, .gateMasks = {0, 0, 0, 0x8}, .binsEarly = {0, 1, 0, 0}},
     .frameRate = 10, .minGainCode = {480, 374}, .formats = formats205,
     .subsampling = 0x4, .subsamplingKind = keepsColors, .offsets = {-48, 48}, .factoryColumn = 56,
     .minWidthBinned = 640},

    {.common = Common("ICX274", colors274, 0xA, {320, 240}), .program = programs::icx274,
     .timing = {
         .line = 1920, .shiftTime = {18, 11, 6},
         .columns = {28, 12, 48, 11, 1627}, .rows = {12, 1248, 39, 2, 1247},
         .transfer = {{{0, 1, 18, 3, 18, 5}, {0, 3, 18, 3, 18, 5}, {1, 0, 18, 5, 18, 3}, {1, 2, 18, 5, 18, 3}}},
         .sweep =    {{{0, 0, 18, 3, 18, 5}, {0, 2, 18, 3, 18, 3}, {1, 0, 18, 5, 18, 3}, {1, 1, 18, 5, 18, 2}}},
         .gateLine = {{{1, 4, 18, 1, 132, 0}, {}, {1, 8, 18, 1, 2000, 0}, {}}},
         .shutter = {1, 7, 18, 1, 60, 0}, .gate = {1, 1, 1100, 1, 150, 0},
         .reducesFast = true, .gateMasks = {0xFC0, 0xFC8, 0, 0xFDE}, .skipsMore = {0, 1, 0, 4}},
     .frameRate = 5, .minGainCode = {480, 372}, .formats = formats274,
     .subsampling = 0x5, .subsamplingKind = keepsColors, .longestExposure = 5000, .offsets = {-2, 0},
     .factoryColumn = 26, .retimes = false, .pairsLieHigher = true},

    {.common = Common("ICX414", colors414), .program = programs::icx414, .uncalibrated = programs::uncalibrated414,
     .timing = {
         .line = 780, .shiftTime = {12, 6, 0},
         .columns = {16, 2, 31, 14, 658}, .rows = {16, 504, 8, 0, 493},
         .transfer = {{{1, 0, 12, 3, 12, 3}, {0, 1, 12, 3, 12, 2}, {1, 2, 12, 3, 12, 1}, {}}},
         .sweep =    {{{1, 0, 12, 3, 12, 9}, {0, 1, 12, 3, 12, 8}, {1, 2, 12, 3, 12, 7}, {}}},
         .gateLine = {},
         .shutter = {1, 5, 12, 1, 17, 0}, .gate = {1, 1, 585, 1, 74, 0}},
     .frameRate = 30, .minGainCode = {405, 270}, .formats = formats414,
     .offsets = {-4, 8}, .repeatsGain = true, .pairsLieHigher = true},

    {.common = Common("ICX415", colors415), .program = programs::icx415,
     .timing = {
         .line = 944, .shiftTime = {16, 6, 6},
         .columns = {19, 3, 38, 12, 781}, .rows = {16, 582, 20, 0, 581},
         .transfer = {{{1, 0, 16, 3, 16, 3}, {0, 1, 16, 3, 16, 2}, {1, 2, 16, 3, 16, 1}, {}}},
         .sweep =    {{{1, 0, 16, 3, 16, 9}, {0, 1, 16, 3, 16, 8}, {1, 2, 16, 3, 16, 7}, {}}},
         .gateLine = {},
         .shutter = {1, 5, 16, 1, 23, 0}, .gate = {1, 1, 42, 1, 74, 0},
         .binsEarly = {0, 1, 1, 1}},
     .frameRate = 25, .minGainCode = {480, 366}, .formats = formats415},

    {.common = Common("ICX424", colors424), .program = programs::icx414, .uncalibrated = programs::uncalibrated414,
     .timing = {
         .line = 780, .shiftTime = {12, 6, 0},
         .columns = {16, 2, 31, 14, 658}, .rows = {16, 504, 9, 0, 493},
         .transfer = {{{1, 0, 12, 3, 12, 3}, {0, 1, 12, 3, 12, 2}, {1, 2, 12, 3, 12, 1}, {}}},
         .sweep =    {{{1, 0, 20, 3, 20, 9}, {0, 1, 20, 3, 20, 8}, {1, 2, 20, 3, 20, 7}, {1}}},
         .gateLine = {},
         .shutter = {1, 5, 12, 1, 17, 0}, .gate = {1, 1, 585, 1, 74, 0}},
     .frameRate = 30, .minGainCode = {405, 305}, .formats = formats414,
     .repeatsGain = true, .pairsLieHigher = true},
};
// clang-format on

} // namespace

// The span refers to the constant table itself, so it and pointers to its rows stay valid for the
// whole run.
std::span<const IcxModel> Models() { return models; }

} // namespace sensor::icx
