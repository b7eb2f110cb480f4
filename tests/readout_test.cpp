// Simulated cameras show the places of the sensor that its registers name.
#include "simulatedcameras.h"
#include "vexo.h"
#include <algorithm>
#include <chrono>
#include <functional>
#include <random>

namespace {

// Takes pictures from simulated cameras and checks pixel by pixel which places of the sensor they
// show. The default picture is a ramp whose brightness follows from column and row, so a pixel
// tells where it was read. A test calls Open first, then makes its settings, and then ExpectRamp
// takes the picture through Take and compares it with the places that the test computes. The
// handle is shared by all helpers, and the destructor closes the camera.
class SimulatedReadout : public SimulatedCameras {
protected:
    void Open(int sensor, const std::string &picture = "ramp")
    {
        Connect("[Camera1]\nSensor=" + std::to_string(sensor) + "\nPicture=" + picture + "\n");
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        // Odd sensor numbers get the raw mode and even ones the monochrome mode. Both have one
        // byte per pixel, which Take and ExpectRamp rely on.
        ASSERT_EQ(vx_SetColorMode(handle, sensor & 1 ? VX_CM_SENSOR_RAW8 : VX_CM_MONO8), 0);
    }
    ~SimulatedReadout() override { vx_ExitCamera(handle); }

    void SetArea(VxRect area) { ASSERT_EQ(vx_AOI(handle, VX_AOI_SET, &area, sizeof area), 0); }
    void Set(uint32_t feature, uint32_t value)
    {
        ASSERT_EQ(vx_DeviceFeature(handle, feature, &value, sizeof value), 0) << feature;
    }
    // The size must be that of the picture which the settings produce. Each call allocates its own
    // memory, and ExpectRamp expects its rows to follow each other without padding.
    const uint8_t *Take(int width, int height)
    {
        char *pixels = nullptr;
        int32_t id = 0;
        EXPECT_EQ(vx_AllocImageMem(handle, width, height, 8, &pixels, &id), 0);
        EXPECT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
        // The pixels are read straight after Take, so the call has to wait until the picture is
        // complete.
        EXPECT_EQ(vx_FreezeVideo(handle, patience / 10), 0);
        return reinterpret_cast<uint8_t *>(pixels);
    }
    using Place = std::function<int(int)>; // on the sensor, of a place in the picture
    // Column 67 and row 302 give 67 + 604 = 671, which is 159 modulo 256. The assertion stops at
    // the first wrong pixel but leaves only this helper, so loops over several pictures ask
    // HasFailure.
    void ExpectRamp(int width, int height, const Place &column, const Place &row)
    {
        const uint8_t *pixels = Take(width, height);
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++)
                ASSERT_EQ(pixels[y * width + x], (column(x) + 2 * row(y)) % 256) << x << ' ' << y;
    }
};

TEST_F(SimulatedReadout, BeginsWithAPictureThatIsNotBurntOut)
{
    constexpr int sensors[] = {19, 81, 109, 129, 151, 153, 581};
    std::string cameras;
    // The sections bear the sensor numbers, but the cameras are opened as 1, 2, 3 and so on, in
    // the order of the list.
    for (const int id : sensors)
        cameras += "[Camera" + std::to_string(id) + "]\nSensor=" + std::to_string(id) + "\n";
    Connect(cameras);
    for (uint32_t number = 1; const int id : sensors) {
        handle = number++;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
        const auto size = Get<VxSize>(vx_AOI, VX_AOI_GET_SIZE);
        const uint8_t *pixels = Take(size.width, size.height);
        // With the settings that a camera starts with, fewer than one pixel in twenty may be at
        // 255.
        EXPECT_LT(std::count(pixels, pixels + size.width * size.height, 255), size.width * size.height / 20)
            << id;
        // Closed before the handle is overwritten, since the destructor knows just the last one.
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }
}

class SeveralAreas : public SimulatedReadout, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Generations, SeveralAreas, testing::Values(538, 561));

TEST_P(SeveralAreas, FollowEachOtherInThePicture)
{
    Open(GetParam());
    uint32_t count = 0;
    ASSERT_EQ(vx_AOI(handle, VX_AOI_GET_LIST_COUNT, &count, sizeof count), 0);
    // The list has as many entries as the camera offers. Those not filled in stay zero and are
    // therefore not in use.
    std::vector<VxAoiEntry> entries(count);
    entries[0] = {400, 200, 160, 20, 1};
    entries[1] = {1000, 700, 120, 10, 1};
    VxAoiList list{count, 0, entries.data()};
    ASSERT_EQ(vx_AOI(handle, VX_AOI_SET_LIST, &list, sizeof list), 0);
    // Two areas that lie diagonally make four blocks, since every chosen row is read at every
    // chosen column: 160 + 120 columns by 20 + 10 rows. Pixel (170, 25) shows column 1010 and row
    // 705.
    ExpectRamp(
        280, 30, [](int x) { return x < 160 ? 400 + x : 1000 + x - 160; },
        [](int y) { return y < 20 ? 200 + y : 700 + y - 20; });
}

class RepeatedReadout : public SimulatedReadout, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Shutters, RepeatedReadout, testing::Values(560, 566));

TEST_P(RepeatedReadout, ShowsItsLinesAtTheRateThatIsReported)
{
    Open(GetParam());
    Set(VX_FEATURE_SET_PARTIAL_READOUT, 1);
    SetArea({64, 0, 256, 400});
    Set(VX_FEATURE_SET_PARTIAL_LINES, 4);
    Set(VX_FEATURE_SET_PARTIAL_POSITION, 300);
    const auto column = [](int x) { return 64 + x; };
    const auto start = std::chrono::steady_clock::now();
    ExpectRamp(256, 400, column, [](int y) { return 300 + y % 4; });
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    double shortest = 0, longest = 0, step = 0;
    ASSERT_EQ(vx_GetFrameTimeRange(handle, &shortest, &longest, &step), 0);
    // Taking the picture may last longer than the frame, so there is just a lower bound, with a
    // little room for rounding.
    EXPECT_GE(time.count(), shortest * 0.999);

    Set(VX_FEATURE_SET_PARTIAL_LINES, 1); // the chip reads at least two lines: the board drops the second
    ExpectRamp(256, 400, column, [](int) { return 300; });
}

// Whatever settings a sensor takes, the picture shows exactly the places that they name, in the order in
// which they lie on the sensor.
class AnyReadout : public SimulatedReadout, public testing::WithParamInterface<int> {
protected:
    // Returns 0 to limit - 1. The limit must be at least 1, as it is a divisor.
    int Below(int limit) { return static_cast<int>(random() % static_cast<uint32_t>(limit)); }
    template <class Record = uint32_t> Record Get(uint32_t feature)
    {
        Record record{};
        EXPECT_EQ(vx_DeviceFeature(handle, feature, &record, sizeof record), 0) << feature;
        return record;
    }
    // Stripes in a row along one side of the sensor, and the places that they cover.
    struct Strip {
        int first, size;
    };
    // Each strip gets an equal room of its own, so strips ascend and cannot overlap. With a side
    // of 1280, two strips and a step of 16, a room is 40 steps. A second strip of 10 steps, moved
    // by 5, begins at (40 + 5) * 16 = 720 and covers 160 places.
    std::vector<int> Scatter(std::vector<Strip> &strips, int side, int min, int step)
    {
        std::vector<int> places;
        const int room = side / static_cast<int>(strips.size()) / step; // in steps
        for (int i = 0; Strip & strip : strips) {
            // The minimum is rounded up to whole steps before up to seven more are added. The cap
            // at the room keeps the limit in the next line at 1 or more.
            const int size = std::min((min + step - 1) / step + Below(8), room);
            strip = {(i++ * room + Below(room - size + 1)) * step, size * step};
            for (int place = 0; place < strip.size; place++) places.push_back(strip.first + place);
        }
        return places;
    }
    void ExpectPlaces(const std::vector<int> &columns, const std::vector<int> &rows)
    {
        ExpectRamp(
            int(columns.size()), int(rows.size()), [&](int x) { return columns[x]; },
            [&](int y) { return rows[y]; });
    }

    // Seeded with the sensor number, so that a failing round comes again in the next run.
    std::mt19937 random{static_cast<uint32_t>(GetParam())};
};
INSTANTIATE_TEST_SUITE_P(Families, AnyReadout, testing::Values(560, 561, 576, 104, 107, 542, 557));

TEST_P(AnyReadout, OfSeveralAreas)
{
    Open(GetParam());
    VxSize min, side, smallest;
    uint32_t count = 0;
    ASSERT_EQ(vx_AOI(handle, VX_AOI_GET_LIST_SIZE_MIN, &min, sizeof min), 0);
    ASSERT_EQ(vx_AOI(handle, VX_AOI_GET_SIZE_MAX, &side, sizeof side), 0);
    ASSERT_EQ(vx_AOI(handle, VX_AOI_GET_SIZE_MIN, &smallest, sizeof smallest), 0);
    ASSERT_EQ(vx_AOI(handle, VX_AOI_GET_LIST_COUNT, &count, sizeof count), 0);
    const size_t maxRows = GetParam() == 542 || GetParam() == 557 ? 4 : 8;
    for (int round = 0; round < 10 && !HasFailure(); round++) {
        // Where an area must be as wide as the sensor, there can be no second stripe beside it.
        std::vector<Strip> across(min.width == side.width ? 1 : 1 + Below(2));
        // Every stripe across meets every stripe down, and each crossing takes an entry: with 8
        // entries and 2 across, at most 4 fit down.
        std::vector<Strip> down(1 + Below(std::min<int>(maxRows, count / across.size())));
        const auto columns = Scatter(across, side.width, std::max(min.width, smallest.width), 16);
        const auto rows = Scatter(down, side.height, std::max(min.height, smallest.height), 2);
        std::vector<VxAoiEntry> entries;
        for (const Strip &x : across)
            for (const Strip &y : down) entries.push_back({x.first, y.first, x.size, y.size, VX_AOI_IN_USE});
        entries.resize(count);
        // The order of the entries, and unused ones between them, must not affect the picture,
        // which is expected in the order of the sensor.
        std::ranges::shuffle(entries, random);
        VxAoiList list{count, 0, entries.data()};
        ASSERT_EQ(vx_AOI(handle, VX_AOI_SET_LIST, &list, sizeof list), 0);
        ExpectPlaces(columns, rows);
    }
}

TEST_P(AnyReadout, ThatIsPartial)
{
    constexpr int height = 48;
    Open(GetParam());
    Set(VX_FEATURE_SET_PARTIAL_READOUT, 1);
    SetArea({64, 0, 256, height});
    int halved = 0;
    for (int round = 0; round < 60 && !HasFailure(); round++) {
        constexpr uint32_t steps[] = {VX_FEATURE_SET_PARTIAL_LINES, VX_FEATURE_SET_PARTIAL_POSITION,
                                      VX_FEATURE_SET_PARTIAL_SECOND_POSITION};
        const int step = Below(3);
        // The first step asks for 48 lines or fewer, by division. The others ask for a random
        // position, or in one case of four for 0, which for the second position means that the
        // picture is not halved.
        uint32_t value = step == 0 ? height / (1 + Below(height)) : Below(4) ? Below(600 * step) : 0;
        // A camera may refuse a random value. The expected rows are built from what it reports
        // afterwards and not from what was asked.
        if (vx_DeviceFeature(handle, steps[step], &value, sizeof value) != 0) continue;
        const int lines = Get(VX_FEATURE_GET_PARTIAL_LINES), first = Get(VX_FEATURE_GET_PARTIAL_POSITION),
                  second = Get(VX_FEATURE_GET_PARTIAL_SECOND_POSITION);
        SCOPED_TRACE(testing::Message() << lines << " lines from " << first << " and " << second);
        halved += second != 0;
        // With a second position each half of the picture repeats half of the lines. For 8 lines
        // from 300 and 500, row 5 shows 301 and row 30 shows 502.
        const auto row = [=](int y) {
            return !second ? first + y % lines : (y < height / 2 ? first : second) + y % (lines / 2);
        };
        ExpectRamp(
            256, height, [](int x) { return 64 + x; }, row);
    }
    // Makes sure that the random rounds did reach the case with two positions.
    EXPECT_GT(halved, 0);
}

TEST_F(SimulatedReadout, PythonRefusesAnAreaBetweenItsKernels)
{
    Open(542);
    std::vector<VxAoiEntry> entries(8);
    // 404 is not a multiple of 16, the step in which AnyReadout places its stripes on this same
    // sensor.
    entries[0] = {404, 200, 160, 20, 1};
    VxAoiList list{8, 0, entries.data()};
    EXPECT_NE(vx_AOI(handle, VX_AOI_SET_LIST, &list, sizeof list), 0);
}

TEST_F(SimulatedReadout, PythonMakesATallImageOfSingleLines)
{
    Open(554);
    SetArea({64, 20, 120, 40});
    Set(VX_FEATURE_SET_PARTIAL_READOUT, 1);
    Set(VX_FEATURE_SET_PARTIAL_LINES, 1);
    Set(VX_FEATURE_SET_PARTIAL_POSITION, 300);
    ExpectRamp(
        120, 8000, [](int x) { return 64 + x; }, [](int) { return 300; });
}

TEST_F(SimulatedReadout, TheBoardCutsWhatThePython480ReadsTooMuch)
{
    Open(573);
    SetArea({8, 6, 120, 10});
    ExpectRamp(
        120, 10, [](int x) { return 8 + x; }, [](int y) { return 6 + y; });
}

struct Mirrored {
    int sensor;
    int x, y; // of the first pixel, from the end of the area
    // Also the index into the modes of the test, so it must be from 1 to 3.
    int factor = 1;
    bool binned = false;
};
class MirroredArea : public SimulatedReadout, public testing::WithParamInterface<Mirrored> {};
constexpr Mirrored mirrored[] = {
    {560, -2, 1},    {561, -2, 0},    {564, -4, 0},   {566, 2, 0},           {560, -2, 1, 2},
    {561, -2, 0, 2}, {560, -2, 1, 3}, {567, 2, 0, 3}, {578, -7, 1, 2, true}, {582, -6, -3, 2, true}};
INSTANTIATE_TEST_SUITE_P(Generations, MirroredArea, testing::ValuesIn(mirrored));

TEST_P(MirroredArea, BeginsAtTheFarCorner)
{
    const Mirrored m = GetParam();
    Open(m.sensor);
    constexpr int modes[] = {0, 0, VX_VERTICAL_2 | VX_HORIZONTAL_2, VX_VERTICAL_3 | VX_HORIZONTAL_3};
    ASSERT_EQ((m.binned ? vx_SetBinning : vx_SetSubSampling)(handle, modes[m.factor]), 0);
    // The area counts in reduced pixels: at factor 2 its left edge at 64 lies at 128 on the
    // sensor.
    SetArea({64, 32, 256, 40});
    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT), 0);
    // Odd sensor numbers keep neighbours in pairs when the picture is reduced: at factor 2, pixel
    // 5 lies 4 * 2 + 1 = 9 places back, against 10 for an even number.
    const auto back = [=](int i) { return m.sensor & 1 ? (i & ~1) * m.factor + i % 2 : i * m.factor; };
    ExpectRamp(
        256, 40, [=](int x) { return (64 + 256) * m.factor + m.x - back(x); },
        [=](int y) { return (32 + 40) * m.factor + m.y - back(y); });
}

class GainBoost : public SimulatedReadout, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(InThePixels, GainBoost, testing::Values(564, 566));

TEST_P(GainBoost, BrightensTheScene)
{
    Open(GetParam(), "scene");
    SetArea({0, 0, 256, 40});
    // Copied into a number before the boost is switched on, as the reference for the second
    // picture.
    const int plain = *Take(256, 40);
    ASSERT_EQ(vx_SetGainBoost(handle, 1), 0);
    EXPECT_GT(*Take(256, 40), 1.5 * plain);
}

} // namespace
