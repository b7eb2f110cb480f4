// The CMOSIS sensors: their numbers, and that the simulated chip does what the library reports.
#include "api/call.h"
#include "device/sensor/cmosis/cmosis.h"
#include "devicedriver/simulation/driver.h"
#include "sensorbench.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include <numeric>

using namespace sensor;

namespace {

struct Bench : SensorBench<> {
    // The bits in lacks are taken away from the abilities of the model, so that a test can have a
    // board that can do less.
    Bench(uint16_t id, uint8_t board, bool extendedLogic = true, const std::vector<uint8_t> &darkLevels = {},
          uint32_t lacks = 0)
        : SensorBench(id, {.type = board,
                           .abilities = simulation::FindModel(id)->abilities & ~lacks,
                           .extendedLogic = extendedLogic}),
          base(OpenWith(darkLevels))
    {
    }
    CSensorBase &OpenWith(const std::vector<uint8_t> &darkLevels)
    {
        // The levels must be in the camera's memory before Open runs, or the sensor would start
        // without them.
        if (!darkLevels.empty())
            driver.WriteMemory(memoryMap.cmosisBlackLevels, std::as_bytes(std::span(darkLevels)));
        return Open();
    }

    // Initialised by OpenWith after the SensorBench part is complete, because OpenWith already
    // uses the driver.
    CSensorBase &base;
};

TEST(Cmosis, OffersTheClocksOfItsBoardAndKeepsTimeWithEach)
{
    // A row holds the sensor, its board and the depth to set, then what is expected: the number of
    // clocks, the highest and the standard one in MHz.
    constexpr struct {
        uint16_t id;
        uint8_t board;
        bool extendedLogic;
        int depth;
        uint32_t count, max, standard;
    } cases[] = {{104, 0x60, true, 2, 60, 344, 160}, {107, 0x64, true, 4, 18, 150, 150},
                 {104, 0x60, false, 4, 2, 35, 33},   {105, 0x84, false, 2, 21, 84, 80},
                 {530, 0x8A, true, 2, 57, 344, 120}, {104, 0x8B, true, 4, 18, 150, 60},
                 {106, 0x8C, true, 2, 4, 120, 120},  {532, 0x8C, true, 4, 2, 60, 60}};
    for (const auto &c : cases) {
        // The distance from the start of the table is the index of the row, which names the
        // failing case.
        SCOPED_TRACE(&c - cases);
        Bench bench(c.id, c.board, c.extendedLogic);
        CSensorBase &base = bench.base;
        base.Set(Prop::BitDepth, c.depth);
        const Clocks clocks = base.Chip().PixelClocks();
        EXPECT_EQ(clocks.list.size(), c.count);
        EXPECT_EQ(std::pair(clocks.max, clocks.standard), std::pair(c.max, c.standard));
        for (const uint32_t mhz : clocks.list) {
            SCOPED_TRACE(mhz);
            base.SetPixelClock(mhz);
            // 5 frames a second leave ample room for 3 ms, while 1000 are beyond reach for the
            // whole area. The checks therefore compare the chip with the values that the setters
            // return, not with those requested.
            for (const double requested : {5.0, 1000.0}) {
                const double fps = base.SetFrameRate(requested),
                             ms = base.SetExposure(requested < 10 ? 3 : 0);
                const simulation::Readout chip = bench.simulated->GetReadout();
                EXPECT_TRUE(chip.awake);
                // The chip's readout is in seconds, the library's exposure in milliseconds.
                EXPECT_NEAR(chip.exposure * 1000, ms, 1e-9);
                EXPECT_NEAR(chip.frameTime, 1 / fps, 70e-6); // one step of the pause between frames
            }
        }
    }
}

TEST(Cmosis, TimesKeepTheirFractionsWhenTheirRangesMove)
{
    Bench bench(104, 0x60);
    CSensorBase &base = bench.base;
    // A line unit is 129 clocks on 4 lanes: 0.129 * 4 / 160 MHz = 0.129 / 40 ms, or 3.225 us. The
    // shortest frame takes 4370 of them, about 14.1 ms, and the shortest exposure 8.3, about 0.027
    // ms.
    constexpr double unit = 0.129 / 40; // ms
    EXPECT_NEAR(base.Chip().FrameTimes().min, (4 * 1088 + 18) * unit / 1000, 1e-12);
    EXPECT_NEAR(base.Chip().Exposures().min, 8.3 * unit, 1e-12);
    base.SetExposure(10);
    // Times stretch by 160 / 120 when the clock slows down, so 10 ms become 13.33 ms.
    base.SetPixelClock(120);
    EXPECT_NEAR(base.GetFrameRate(), 15, 1e-9);
    EXPECT_NEAR(base.GetExposure(), 13.33, 0.05);
    // Half the lines shorten the shortest frame from 4370 to 2194 units. The frame rate moves with
    // its range: 15 * 4370 / 2194 = 29.88.
    base.SetAoi(RectOf(0, 0, 2048, 544));
    EXPECT_NEAR(base.GetFrameRate(), 29.9, 0.1);

    base.SetPixelClock(160);
    base.SetFrameRate(9.3); // too slow for the slowest clock
    base.SetExposure(7.7);
    const auto times = [&] { return std::pair(base.GetFrameRate(), base.GetExposure()); };
    const auto before = times();
    // The rounds end at 160 MHz, where they began, so both times must come back unchanged. A
    // fraction lost in one change of the clock would add up over 150 changes.
    for (int round = 0; round < 50; round++)
        for (const uint32_t mhz : {38, 344, 160}) base.SetPixelClock(mhz);
    EXPECT_DOUBLE_EQ(times().first, before.first);
    EXPECT_EQ(times().second, before.second);

    base.SetPixelClock(344);
    bench.camera.colorMode = VX_CM_MONO12; // makes the sensor send 12 bits, which it can't at this clock
    base.OnColorMode();
    // The bit depth wins over the clock: the sensor goes to 12 bits, for which the value is 4, and
    // the clock drops from 344 to 150 MHz.
    EXPECT_EQ(std::pair(base.Get(Prop::BitDepth), base.Chip().PixelClock()), std::pair(4.0, 150u));
}

TEST(Cmosis, TakesTheFactorysDarkLevelsOnRequest)
{
    // Without levels in the camera's memory the sensor must not offer the switch. The temporary
    // Bench lives until the end of this statement, so its base is still valid here.
    EXPECT_FALSE(Bench(104, 0x60).base.Chip().GetModel().blackLevelKinds.switches);
    Bench bench(104, 0x60, true, {'B', 'L', 'D', 9, 0, 130, 1, 0, 0, 90, 0, 80, 0});
    // Sets the level and reads back the word that the chip got, with the low byte in register 100
    // and the high byte in 101. For 16262 + 100 = 16362 these are 0xEA and 0x3F.
    const auto word = [&](bool automatic) {
        bench.base.SetBlackLevel(automatic, 100);
        Sensor &chip = bench.base.Registers();
        return chip.GetExtendedRegister(100) | chip.GetExtendedRegister(101) << 8;
    };
    EXPECT_EQ(word(false), 16262 + 100);
    // The factory's 130 is subtracted only in automatic mode, which leaves 16332.
    EXPECT_EQ(word(true), 16262 + 200 - 130);
    bench.base.Set(Prop::GainBoost, 1);
    EXPECT_EQ(word(true), 16262); // the level can't go below black
    bench.base.Set(Prop::BitDepth, 4);
    // Another depth has its own base, its own factory level and steps four times as large: 15688 +
    // 4 * 120 = 16168.
    EXPECT_EQ(word(true), 15688 + 4 * (200 - 80));
}

// The voltages come in their order, whichever controller the camera has.
TEST(Cmosis, SwitchesEachKindOfSupply)
{
    using namespace devicedriver;
    using Writes = std::vector<int>; // register and value
    // Stands between CDriver and the simulated driver. It answers the requests for sensor
    // registers itself and notes what is written, and hands all others on.
    struct Controller final : DriverBetween {
        using DriverBetween::DriverBetween;
        Status IoControl(uint32_t code, std::span<std::byte> buffer) override
        {
            if (static_cast<Request>(code) != Request::SensorRegisters)
                return DriverBetween::IoControl(code, buffer);
            auto &block = reinterpret_cast<RegisterBlock &>(buffer[0]);
            // A request for another bus fails as if no chip were there. That is how the cases
            // differ in the controller that can be found.
            if (block.bus != bus) return status::ioError;
            if (block.operation == operation::write)
                writes.push_back((block.flags & block.noAddress ? 0 : block.address << 8) | block.data[0]);
            else
                block.data[0] = block.address == 0 ? wired : 0x55;
            return status::success;
        }
        uint8_t bus = 0, wired = 0;
        Writes writes;
    };
    // The order within a list is the point. In the second row register 1 goes from 0xF0 through
    // 0xF2, 0xF3 and 0xF7 to 0xFF, one more bit at a time. The controller at 0x24 clears bits 2,
    // 1, 0 and 3 instead. The last row has no controller and expects no writes.
    const struct {
        uint8_t bus, wired;
        Writes writes;
    } cases[] = {{0x41, 0xF7, {0x3FF, 0x355, 0x1F7, 0x3F7, 0x1FF, 0x3F7}},
                 {0x41, 0xF0, {0x3FF, 0x355, 0x1F0, 0x3F0, 0x1F2, 0x1F3, 0x1F7, 0x1FF}},
                 {0x41, 0x00, {0x3FF, 0x355}},
                 {0x24, 0, {0xFF, 0xFB, 0xF9, 0xF8, 0xF0}},
                 {0, 0, {}}};
    // Only the order of the writes is checked, so the waits between them can be dropped.
    oslib::ScalePauses(0);
    for (const auto &c : cases) {
        const auto camera = std::make_shared<simulation::Camera>(simulation::CameraSettings{});
        // CDriver takes ownership through the unique_ptr below. The plain pointer is kept for
        // reading the writes and is valid as long as driver lives, to the end of this round.
        auto *controller = new Controller(camera->CreateDriver());
        controller->bus = c.bus, controller->wired = c.wired;
        CDriver driver{std::unique_ptr<IDriver>(controller)};
        const cmosis::Supply supply(driver);
        // The expected lists cover all three calls together, so changing their order here changes
        // the lists too.
        supply.SwitchOff();
        supply.SwitchOn();
        supply.Release();
        EXPECT_EQ(controller->writes, c.writes) << &c - cases;
    }
}

TEST(Cmosis, RefusesGainsThatItsBoardCannotMake)
{
    // The board keeps the other abilities of its model, so the refusal can come only from the
    // missing colour gains.
    Bench bench(104, 0x60, true, {}, ability::colorGains);
    EXPECT_EQ(CodeOf([&] { bench.base.SetHardwareGain({.master = 50}); }), error::notSupported);
}

using CmosisSettings = SimulatedCameras;

TEST_F(CmosisSettings, CompatibilityModeIsForTheOlderNetworkBoard)
{
    Connect("");
    // The temporary stream is closed at the end of this statement, so the setting is on disk
    // before the first Bench opens its sensor.
    std::ofstream(folder + "/settings.ini") << "[Parameters]\nCMOSIS_RJ1_CompatibilityMode=1\n";
    for (const auto &[board, lanes] : {std::pair<uint8_t, int>(0x84, 2), {0x8B, 4}}) {
        Bench bench(104, board, false);
        bench.base.Set(Prop::BitDepth, 4);
        bench.base.SetPixelClock(80);
        // With 2 lanes the shortest exposure is (8 + 4.3) * 0.129 * 2 / 80 = 0.0397 ms, with 4
        // lanes (4 + 4.3) * 0.129 * 4 / 80 = 0.0535 ms.
        EXPECT_NEAR(bench.base.Chip().Exposures().min, (16 / lanes + 4.3) * 0.129 * lanes / 80, 1e-12);
        const double ms = bench.base.SetExposure(3);
        EXPECT_NEAR(bench.simulated->GetReadout().exposure * 1000, ms, 1e-9);
    }
}

// Runs its tests through the public functions, once for each sensor number given as the parameter.
// Expectations that depend on the colour filter ask IsColor.
class CmosisCamera : public SimulatedCameras, public testing::WithParamInterface<int> {
protected:
    static constexpr int width = 64, height = 40;
    void Open(const std::string &picture)
    {
        Connect("[Camera1]\nSensor=" + std::to_string(GetParam()) + "\nPicture=" + picture + "\n");
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        ASSERT_EQ(vx_SetColorMode(handle, IsColor() ? VX_CM_SENSOR_RAW8 : VX_CM_MONO8), 0);
        // The memory has the full width of 2048 whatever area is set later, so lines are always
        // 2048 bytes apart and Column can rely on it.
        ASSERT_EQ(vx_AllocImageMem(handle, 2048, 1088, 8, &pixels, &id), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    }
    // Closes the camera even when an assertion has ended the test early.
    ~CmosisCamera() override { vx_ExitCamera(handle); }

    bool IsColor() const { return GetParam() == 105; }
    int SetArea(VxRect area) { return vx_AOI(handle, VX_AOI_SET, &area, sizeof area); }
    int SetDualRatio(uint32_t percent)
    {
        return vx_Exposure(handle, VX_EXPOSURE_SET_DUAL_RATIO, &percent, 4);
    }
    // The first column of a new picture. In a ramp each sample is twice its line on the sensor.
    std::vector<int> Column(int lines)
    {
        EXPECT_EQ(vx_FreezeVideo(handle, patience / 10), 0);
        std::vector<int> samples(lines);
        // A char may be signed, and samples such as 200 would then come out negative without the
        // cast.
        for (int y = 0; y < lines; y++) samples[y] = static_cast<uint8_t>(pixels[y * 2048]);
        return samples;
    }

    char *pixels = nullptr;
    int32_t id = 0;
};
INSTANTIATE_TEST_SUITE_P(, CmosisCamera, testing::Values(104, 105));

TEST_P(CmosisCamera, TurnsItsPictureUnlessItIsToBeMirrored)
{
    Open("ramp");
    ASSERT_EQ(SetArea({0, 10, width, 4}), 0);
    EXPECT_EQ(Column(4), (std::vector{20, 22, 24, 26}));
    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_UP_DOWN), 0);
    EXPECT_EQ(Column(4), (std::vector{26, 24, 22, 20}));
}

TEST_P(CmosisCamera, SecondExposureFillsOneHalfOfThePicture)
{
    Open("ramp");
    ASSERT_EQ(SetArea({0, 2, width, 8}), 0);
    EXPECT_EQ(SetDualRatio(50), VX_NOT_SUPPORTED);
    ASSERT_EQ(SetArea({0, 4, width, 8}), 0);
    EXPECT_EQ(SetDualRatio(0), VX_INVALID_PARAMETER);
    ASSERT_EQ(SetDualRatio(50), 0);
    EXPECT_EQ(Column(8), IsColor() ? (std::vector{12, 14, 20, 22, 8, 10, 16, 18})
                                   : (std::vector{8, 12, 16, 20, 10, 14, 18, 22}));
}

TEST_P(CmosisCamera, SecondExposureIsDarker)
{
    Open("scene");
    ASSERT_EQ(SetArea({0, 0, width, height}), 0);
    double fps = 0;
    ASSERT_EQ(vx_SetFrameRate(handle, 20, &fps), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, 0, nullptr), 0);
    ASSERT_EQ(SetDualRatio(25), 0);
    const std::vector<int> column = Column(height);
    // Both halves show the same scene, as their lines are interleaved on the sensor, so their sums
    // can be compared directly. The darker half is the lower one with colour and the upper one
    // without.
    const double upper = std::accumulate(column.begin(), column.begin() + height / 2, 0),
                 lower = std::accumulate(column.begin() + height / 2, column.end(), 0);
    EXPECT_NEAR(IsColor() ? lower / upper : upper / lower, 0.28, 0.06);
}

TEST_P(CmosisCamera, FactorysTableTakesTheNoiseOfTheColumnsAway)
{
    Open("white");
    ASSERT_EQ(SetArea({400, 500, 256, 4}), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, 3, nullptr), 0);
    // Sums the differences along the first line of a new picture. On a colour sensor the next
    // sample of the same colour is two columns away, hence x - 2.
    const auto roughness = [&] { // between neighbours of one colour
        Column(1);
        int sum = 0;
        for (int x = 2; x < 256; x++) sum += std::abs(uint8_t(pixels[x]) - uint8_t(pixels[x - 2]));
        return sum;
    };
    // Gives the value after the call, or -1 if the call failed. The queries below pass 9, so that
    // a 0 must have come from the library.
    const auto feature = [&](uint32_t number, uint32_t value) {
        const int code = vx_DeviceFeature(handle, number, &value, sizeof value);
        return code ? -1 : int(value);
    };
    const int before = roughness();
    // Clearing this way leaves the factory's table alone, as the correction can still be switched
    // on two lines below.
    ASSERT_EQ(vx_CalibrateFPN(handle, VX_FPN_CLEAR, nullptr, 0), 0);
    EXPECT_EQ(vx_CalibrateFPN(handle, VX_FPN_CALIBRATE, nullptr, 0), VX_NOT_SUPPORTED);
    ASSERT_EQ(feature(VX_FEATURE_SET_FPN_CORRECTION, 1), 1);
    EXPECT_LT(roughness(), before / 4);

    std::vector<char> table(8192);
    ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_READ_FPN_TABLE, table.data(), 8192), 0);
    // With 4 bytes for each of 2048 columns, dropping the first 4 applies every correction to the
    // wrong column, and the noise returns.
    std::vector<char> shifted(table.begin() + 4, table.end()); // by a column; the new table works at once
    shifted.resize(8192);
    ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_WRITE_FPN_TABLE, shifted.data(), 8192), 0);
    EXPECT_GT(roughness(), before / 2);
    ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_CLEAR_FPN_TABLES, nullptr, 0), 0);
    EXPECT_EQ(feature(VX_FEATURE_GET_FPN_CORRECTION, 9), 0);
    EXPECT_EQ(feature(VX_FEATURE_HAS_FPN_CORRECTION, 9), 0);
    // Without a table the correction can't be switched on, and the failed attempt leaves it off.
    EXPECT_EQ(feature(VX_FEATURE_SET_FPN_CORRECTION, 1), -1);
    EXPECT_EQ(feature(VX_FEATURE_GET_FPN_CORRECTION, 9), 0);
    ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_WRITE_FPN_TABLE, table.data(), 8192), 0);
    ASSERT_EQ(feature(VX_FEATURE_SET_FPN_CORRECTION, 1), 1);
    EXPECT_LT(roughness(), before / 4);
}

TEST_P(CmosisCamera, TakesStripesInTheOldForm)
{
    Open("ramp");
    VxStripe stripes[8] = {{21, 26}, {100, 104}};
    ASSERT_EQ(vx_AOI(handle, VX_AOI_SET_STRIPES, stripes, sizeof stripes), 0);
    EXPECT_EQ(Column(8), (std::vector{40, 42, 44, 46, 200, 202, 204, 206}));
    for (const VxStripe refused : {VxStripe{22, 40}, {200, 100}, {1080, 1096}, {-4, 8}, {50, INT32_MAX}}) {
        stripes[1] = refused;
        EXPECT_EQ(vx_AOI(handle, VX_AOI_SET_STRIPES, stripes, sizeof stripes), VX_INVALID_PARAMETER)
            << refused.first;
    }
    // The refused calls must have changed nothing. The stripes in use come back at the end of the
    // array, with zeros before them.
    ASSERT_EQ(vx_AOI(handle, VX_AOI_GET_STRIPES, stripes, sizeof stripes), 0);
    EXPECT_EQ((std::array{stripes[5].end, stripes[6].first, stripes[6].end, stripes[7].first}),
              (std::array{0, 20, 24, 100}));
}

TEST_P(CmosisCamera, StripesFollowSubsamplingAndMirroring)
{
    Open("ramp");
    VxStripe stripes[8] = {{16, 24}, {96, 104}};
    ASSERT_EQ(vx_AOI(handle, VX_AOI_SET_STRIPES, stripes, sizeof stripes), 0);
    EXPECT_EQ(vx_SetSubSampling(handle, ModeWord::Of(1, 8).bits),
              VX_INVALID_PARAMETER); // too little would be left of the stripes
    ASSERT_EQ(vx_SetSubSampling(handle, ModeWord::Of(2, 2).bits), 0);
    std::vector<int> column = IsColor() ? std::vector{36, 38, 44, 46, 196, 198, 204, 206}
                                        : std::vector{34, 38, 42, 46, 194, 198, 202, 206};
    EXPECT_EQ(Column(8), column);
    ASSERT_EQ(vx_AOI(handle, VX_AOI_GET_STRIPES, stripes, sizeof stripes), 0);
    // Stripes are counted in lines of the subsampled picture: 96 to 104 become 48 to 52. They can
    // therefore be passed back unchanged below.
    EXPECT_EQ(std::pair(stripes[7].first, stripes[7].end), std::pair(48, 52));

    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_UP_DOWN), 0);
    ASSERT_EQ(vx_AOI(handle, VX_AOI_SET_STRIPES, stripes, sizeof stripes), 0);
    // Saving, resetting and loading must bring back the stripes together with the subsampling and
    // the mirroring they depend on.
    ASSERT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_SAVE_TO_CAMERA, nullptr, 0), 0);
    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    ASSERT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_LOAD_FROM_CAMERA, nullptr, 0), 0);
    // Mirroring turns the picture as a whole, so the second stripe comes first.
    std::ranges::reverse(column);
    EXPECT_EQ(Column(8), column);
}

TEST_P(CmosisCamera, PartialReadoutBeginsWithTheLongestExposure)
{
    Open("ramp");
    ASSERT_EQ(vx_SetExposureTime(handle, 0.001, nullptr), 0);
    uint32_t mode = 1;
    ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_SET_PARTIAL_READOUT, &mode, sizeof mode), 0);
    const Sensor &chip = CLibrary::Instance().GetDevice(static_cast<int>(handle))->Sensor().Chip();
    // If the range were a single value, the next check would hold without showing anything.
    EXPECT_GT(chip.Exposures().max, chip.Exposures().min);
    EXPECT_DOUBLE_EQ(chip.Current().exposure, chip.Exposures().max);
}

TEST_P(CmosisCamera, BoardMakesItsTestImage)
{
    // The scene is black, so a rise along the line can come only from the test image.
    Open("flat:0");
    ASSERT_EQ(SetArea({0, 0, width, 4}), 0);
    const std::vector<int> plain = Column(4);
    ASSERT_EQ(vx_SetSensorTestImage(handle, 8, 0), 0);
    Column(4);
    EXPECT_LT(pixels[0], pixels[width - 1]);
    ASSERT_EQ(vx_SetSensorTestImage(handle, 0, 0), 0);
    EXPECT_EQ(Column(4), plain);
}

using CmosisColors = SimulatedCameras;

// A raw picture begins with green, and with red when it is mirrored up and down.
TEST_F(CmosisColors, HistogramAndConversionFindTheRedOfARawPicture)
{
    constexpr int side = 32;
    Connect("[Camera1]\nSensor=105\nLight=20 0 0\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 100, side, side), 0);
    char *raw, *colors = nullptr;
    int32_t rawId, colorsId;
    ASSERT_EQ(vx_AllocImageMem(handle, side, side, 8, &raw, &rawId), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, raw, rawId), 0);
    ASSERT_EQ(vx_SetConvertParam(handle, 0, VX_BAYER_NORMAL, VX_CM_BGR8_PACKED, 100, nullptr), 0);
    // Samples below this count as unlit, which leaves room for the black level and noise.
    constexpr int dark = 16;
    constexpr uint32_t upDown = VX_MIRROR_UP_DOWN, leftRight = VX_MIRROR_LEFT_RIGHT;
    for (const uint32_t mirror : {0U, upDown, leftRight, upDown | leftRight}) {
        SCOPED_TRACE(mirror);
        ASSERT_EQ(vx_SetRopEffect(handle, mirror), 0);
        ASSERT_EQ(vx_FreezeVideo(handle, patience / 10), 0);
        // Both directions are flipped after the capture. Histogram and conversion must go by the
        // mirroring the picture was taken with, not by the setting now in force.
        ASSERT_EQ(vx_SetRopEffect(handle, mirror ^ upDown ^ leftRight), 0); // too late for this picture
        // Unmirrored, the first red sample begins the second line, at index 32. Mirroring up and
        // down moves it to the first line, and mirroring left and right moves it one column on.
        EXPECT_GT(uint8_t(raw[(mirror & upDown ? 0 : side) + (mirror & leftRight ? 1 : 0)]), dark);
        ASSERT_EQ(vx_ConvertImage(handle, raw, rawId, &colors, &colorsId), 0);
        for (const auto &[image, mode] :
             {std::pair(rawId, VX_CM_SENSOR_RAW8), {colorsId, VX_CM_BGR8_PACKED}}) {
            uint32_t counts[3][256];
            ASSERT_EQ(vx_GetImageHistogram(handle, image, mode, counts[0]), 0);
            // Colours are counted in the order blue, green, red for the raw picture as well, so
            // red is 2 for both images.
            const auto lit = [&](int color) {
                return std::accumulate(counts[color] + dark, counts[color] + 256, 0);
            };
            EXPECT_EQ(std::pair(lit(0), lit(1)), std::pair(0, 0)) << mode;
            EXPECT_GT(lit(2), 0) << mode;
        }
    }
    vx_ExitCamera(handle);
}

} // namespace
