/*
 * Holds the constant data by which one sensor class drives chips of different sizes. A model row
 * joins the settings from Common() with a reference to its series, which in turn points to tables
 * of clocks, knee levels and startup programs. PythonSensor finds its row through Models() and
 * reads clocks, timing limits and register words from it. Nothing here changes at run time, and
 * rows refer to shared tables, so an edit to a series reaches each model that uses it.
 */
#include "device/sensor/python/models.h"
#include "device/sensor/python/startup.h"

namespace sensor::python {
namespace {

// clang-format off
constexpr uint32_t tinyClocks[] = {
    30, 32, 34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 64, 66, 68, 70, 72, 74, 76, 78, 80};
// The clocks must ascend, as WriteNoiseCorrection() searches them with lower_bound. The index it
// finds also serves as the number of the calibration pass: 160 MHz has index 12.
constexpr uint32_t smallClocks[] = {
    20, 40, 80, 88, 96, 104, 112, 120, 128, 136, 144, 152, 160, 168, 176, 184, 192, 200, 208, 216, 224, 232,
    240, 248, 256, 264, 272, 280, 288, 296, 304, 312, 316, 320};
constexpr uint32_t largeClocks[] = {
    40, 80, 88, 96, 104, 112, 120, 160, 200, 240, 256, 272, 288, 304, 320, 336, 352, 368, 384, 400, 416, 432,
    448, 464, 480};

constexpr KneeLevels smallKneeLevels[] = {
    {120, 320, 968, 8}, {128, 339, 977, 8}, {136, 335, 923, 9}, {144, 342, 929, 9}, {152, 349, 935, 9},
    {160, 354, 939, 9}, {168, 362, 944, 9}, {176, 368, 949, 9}, {184, 374, 952, 9}, {192, 380, 957, 9},
    {200, 385, 960, 9}, {208, 393, 965, 9}, {216, 398, 968, 9}, {224, 402, 973, 9}, {232, 408, 980, 9},
    {240, 415, 922, 10}, {248, 419, 929, 10}, {256, 425, 934, 10}, {264, 432, 939, 10}, {272, 438, 943, 10},
    {280, 454, 945, 10}, {288, 450, 948, 10}, {296, 454, 949, 10}, {304, 459, 949, 10}, {312, 461, 950, 10},
};
constexpr auto largeKneeLevels = [] { // the same for each clock; the fastest one allows no knee points
    std::array<KneeLevels, std::size(largeClocks) - 1> levels;
    // The codes span the whole range from 15 to 0 here: a level of 50 % gives (1 - 511.5 / 1020) *
    // 15 + 0.5 = 7.98, so code 7.
    for (size_t i = 0; i < levels.size(); i++) levels[i] = {largeClocks[i], 0, 1020, 0};
    return levels;
}();

// Without a knee program, AppendKnees() returns at once and the constructor sets no points.
constexpr Series tiny{
    .kind = Series::tiny, .start = {tinyStart, tinyProgram},
    .clocks = tinyClocks, .standardClock = {30, 40, 40}, .channels = 1, .noiseLow = 280, .noiseHigh = 312,
    .kernel = 2, .windowUnit = 4, .windows = 4,
    .frameLines = -1, .binningLines = 50, .longestFrame = 1000, .longestExposure = 5000,
    .gainSteps = {1, 1.14, 1.33, 1.57, 2, 2.67, 4}, .gainStage = 1.2};
// The gain steps are those of the tiny series, so a change there applies here too.
constexpr Series small{
    .kind = Series::small, .start = {smallStart, smallProgram},
    .knees = {smallKneeStart, smallKneeProgram}, .kneeLevels = smallKneeLevels,
    .clocks = smallClocks, .standardClock = {160, 120, 160}, .channels = 4, .noiseLow = 280, .noiseHigh = 312,
    .kernel = 8, .windowUnit = 8, .windows = 8,
    .frameLines = -1, .binningLines = 50, .longestFrame = 1000, .longestExposure = 5000,
    .gainSteps = tiny.gainSteps};
constexpr Series large{
    .kind = Series::large, .start = {largeStart, largeProgram},
    .knees = {largeKneeStart, largeKneeProgram}, .kneeLevels = largeKneeLevels,
    .clocks = largeClocks, .standardClock = {120, 120, 200}, .channels = 8, .noiseLow = 400, .noiseHigh = 464,
    .kernel = 16, .windowUnit = 16, .windows = 16,
    .frameLines = -3, .binningLines = 96, .longestFrame = 500, .longestExposure = 1000,
    .gainSteps = {1, 1.14, 1.32, 1.57, 1.94, 2.67, 4}};

constexpr Throttle throttles500[] = {
    {296, 18432, 37700}, {304, 16384, 32900}, {312, 14848, 28700}, {316, 9216, 15100}};
constexpr Throttle throttles1300[] = {
    {296, 17664, 58000}, {304, 15104, 47200}, {312, 12288, 35000}, {316, 6656, 14800}};

constexpr ImageFormat formats480[] = {
    {36, 0, 0}, {29, 0, 4}, {12, 0, 64}, {24, 16, 16}, {42, 24, 64}, {44, 40, 16}, {43, 40, 64}, {13, 80, 64},
    {14, 80, 124}, {15, 0, 32, 0, 3}, {16, 24, 8, 0, 3}, {18, 40, 32, 0, 3}, {17, 256, 128}, {19, 280, 144},
};
constexpr ImageFormat formats500[] = {
    {29, 0, 0}, {13, 80, 60}, {14, 80, 120}, {15, 0, 30, 0, 3}, {16, 24, 6, 0, 3}, {18, 40, 30, 0, 3},
    {17, 256, 124}, {19, 280, 140},
};
constexpr ImageFormat formats1300[] = {
    {25, 0, 0}, {8, 0, 32}, {9, 0, 152}, {28, 128, 0}, {27, 128, 128}, {29, 240, 212}, {13, 0, 16, 0, 3},
    {18, 160, 136, 0, 3},
};
constexpr ImageFormat formats2000[] = {
    {35, 0, 0}, {6, 0, 60}, {20, 160, 0}, {25, 320, 88}, {8, 320, 120}, {9, 320, 240}, {28, 448, 88},
    {27, 448, 216}, {29, 80, 0, 0, 3}, {13, 160, 60, 0, 3}, {18, 320, 180, 0, 3},
};
constexpr ImageFormat formats5000[] = {
    {36, 0, 0}, {40, 272, 0}, {35, 336, 424}, {6, 336, 484}, {20, 496, 424}, {25, 0, 0, 0, 3},
    {8, 0, 32, 0, 3}, {9, 0, 152, 0, 3}, {28, 128, 0, 0, 3}, {27, 128, 128, 0, 3}, {29, 240, 212, 0, 3},
    {13, 320, 272, 0, 3}, {18, 480, 392, 0, 3},
};

// Each row of three adds up to about 1 (the first: 1.076 - 0.159 + 0.085 = 1.002), which keeps
// gray areas gray.
constexpr ColorMatrices colors = ColorMatrices::Of(0x105, {
    { 1.076442717864164,   -0.15944885000734668, 0.08450613214318277,
     -0.1835439637735864,   1.142778888748544,   0.041665075025042415,
     -0.01838379877790417, -0.9471532913513454,  1.9655370901292495}, {8, 0, 32}});
// clang-format on

constexpr Model Common(std::string_view name, const Series &series, const char *wholeFormat = nullptr)
{
    const bool isLarge = series.kind == Series::large, isTiny = series.kind == Series::tiny;
    // The smallest widths are multiples of this step: 128 = 8 * 16 and 120 = 15 * 8. Keep that
    // when changing either.
    const Size step{isLarge ? 16 : 8, 2};
    return {.type = formats::SensorNamed(name),
            .areas = {.min = {isLarge ? 128 : 120, 2}, .positionStep = step, .sizeStep = step},
            .ownPower = true,
            .colors = &colors,
            .blackLevelKinds = {.switches = true},
            .automaticBlackLevel = true,
            .testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_GRAY |
                          uint32_t{isTiny ? VX_TEST_IMAGE_COLUMN_TEST : VX_TEST_IMAGE_VERTICAL_BARS},
            .withoutTestValue = error::notSupported,
            .hotPixels = {.boardRepairsRaw = false},
            .byBoard = allItCanDo,
            .wholeFormat = wholeFormat,
            .reportsWholeSize = true,
            .logic = {.pwmOnSmallLogic = !isTiny}};
}

// The third value is compared with the chip's own register when it is started. It tells sizes
// apart within a series but not between them, as the PYTHON1300 and the PYTHON5000 both have 0.
// The PYTHON480 has none, so its check is skipped.
constexpr PythonModel models[] = {
    {Common("PYTHON480", tiny), tiny, {}, formats480},
    {Common("PYTHON500", small), small, 0x200, formats500, throttles500},
    {Common("PYTHON1300", small), small, 0, formats1300, throttles1300},
    {Common("PYTHON2000", large), large, 0x100, formats2000},
    {Common("PYTHON5000", large, "2592 x 2048  (5.3M)"), large, 0, formats5000},
};

} // namespace

// The rows live as long as the program, so pointers and references into them stay valid.
std::span<const PythonModel> Models() { return models; }

} // namespace sensor::python
