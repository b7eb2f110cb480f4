// Changes that lead back: whatever was set in between, the camera does what it did before.
#include "api/call.h"
#include "sensorcamera.h"
#include "simulatedcameras.h"
#include <random>

namespace {

class ThereAndBack : public SimulatedCameras,
                     public testing::WithParamInterface<std::pair<uint16_t, uint8_t>> {
protected:
    // A picture that leaves room for all changes: a short exposure in a frame that is neither short nor long.
    void SetUp() override
    {
        const auto [id, board] = GetParam();
        Connect("[Camera1]\nSensor=" + std::to_string(id) + "\nBoard=" + std::to_string(board) +
                "\nPicture=white\n");
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        for (const int automatic : {VX_AUTO_SET_SENSOR_EXPOSURE, VX_AUTO_SET_SENSOR_GAIN}) {
            // The result is ignored on purpose, as not each camera has these automatics.
            double off = 0; // modules open with automatics of their own
            vx_SetAutoParameter(handle, automatic, &off, nullptr);
        }
        const sensor::Sensor &chip = Sensor().Chip();
        const auto times = chip.FrameTimes();
        // The frame time lies at 40 % of its range but at most at 0.3 s: a range of 0.05 to 10 s
        // would give 4.03, so 0.3 is taken.
        vx_SetFrameRate(handle, 1 / std::min(times.min + (times.max - times.min) * 0.4, 0.3), nullptr);
        // Read after the frame rate is set, because the longest exposure depends on it. The
        // exposure then lies at 3 % of the range, at most at 3.17 ms.
        const auto exposures = chip.Exposures();
        vx_SetExposureTime(handle, std::min(exposures.min + (exposures.max - exposures.min) * 0.03, 3.17),
                           nullptr);
        const sensor::Size whole = Sensor().GetAoiLimits().max;
        SetArea(52, 26, whole.width * 3 / 4, whole.height * 3 / 4); // sensors with a fixed area refuse it
    }
    ~ThereAndBack() override { vx_ExitCamera(handle); }

    // Goes past the public functions to the sensor object itself, so tests can compare exact
    // settings.
    CSensorBase &Sensor() { return CLibrary::Instance().GetDevice(static_cast<int>(handle))->Sensor(); }
    sensor::Setup Now() { return Sensor().GetSettings(); }
    int Any(int count) { return static_cast<int>(random() % static_cast<uint32_t>(count)); }
    // Rounds the size down to multiples of 16 and 8, so 970 x 770 becomes 960 x 768. The result is
    // 0 if the camera took the area.
    int SetArea(int x, int y, int width, int height)
    {
        return vx_SetImageAOI(handle, uint32_t(x), uint32_t(y), uint32_t(width / 16 * 16),
                              uint32_t(height / 8 * 8));
    }

    // Changes something, if the sensor can do it.
    void Wander()
    {
        constexpr int modes[] = {VX_CM_SENSOR_RAW8, VX_CM_SENSOR_RAW12, VX_CM_MONO8,
                                 VX_CM_MONO12,      VX_CM_BGR8_PACKED,  VX_CM_BGR12_UNPACKED};
        const sensor::Size max = Sensor().GetAoiLimits().max;
        switch (Any(7)) {
        case 0:
            // Tries a single one of 14 mode bits. Many sensors refuse many of them; the result is
            // ignored, and a refusal just makes this step do nothing.
            vx_SetBinning(handle, 1 << Any(14));
            break;
        case 1:
            vx_SetSubSampling(handle, 1 << Any(14));
            break;
        case 2:
            // Factors from 1 to 3.875 in steps of an eighth.
            vx_SetSensorScaler(handle, VX_SCALER_ON, 1 + Any(24) / 8.0);
            break;
        case 3:
            vx_SetRopEffect(handle, Any(2) ? VX_MIRROR_UP_DOWN : VX_MIRROR_LEFT_RIGHT);
            break;
        case 4:
            vx_SetColorMode(handle, modes[Any(std::size(modes))]);
            break;
        case 5:
            vx_SetExternalTrigger(handle, Any(2) ? VX_TRIGGER_SOFTWARE : VX_TRIGGER_OFF);
            break;
        default:
            // Just a successful change of the area is remembered. If there was none, Return leaves
            // the area alone, and the library has to restore it by itself when the modes are
            // switched back.
            moved |= SetArea(0, 0, max.width / 2, max.height / 2) == 0;
        }
    }
    // Changes something else, which the way back doesn't know.
    void WanderFurther()
    {
        const auto feature = [this](uint32_t number, int value) { Set(vx_DeviceFeature, number, value); };
        const sensor::Size max = Sensor().GetAoiLimits().max;
        const int width = max.width / 16 * 4, height = max.height / 16 * 4;
        constexpr int triggers[] = {VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE, VX_TRIGGER_SOFTWARE,
                                    VX_TRIGGER_OFF};
        switch (Any(10)) {
        case 0:
            vx_EnableHdr(handle, Any(2));
            break;
        case 1:
            vx_SetPixelClock(handle, AnyClock());
            break;
        case 2:
            // Two by two fields with gaps of 16 columns and 8 rows. For a width of 1280 each field
            // has 320 columns: 16 to 336 and 352 to 672.
            Set(vx_AOI, VX_AOI_SET_GRID,
                VxAoiGrid{.columns = {{16, 16 + width}, {32 + width, 32 + 2 * width}},
                          .rows = {{8, 8 + height}, {16 + height, 16 + 2 * height}}});
            break;
        case 3:
            feature(VX_FEATURE_SET_SHUTTER, 1 << Any(8));
            break;
        case 4:
            vx_SetTriggerDelay(handle, Any(2) * 100);
            break;
        case 5:
            vx_SetExternalTrigger(handle, triggers[Any(3)]);
            break;
        case 6:
            feature(VX_FEATURE_SET_LOG_MODE, Any(4));
            break;
        case 7:
            feature(VX_FEATURE_SET_BIT_DEPTH, Any(2) ? VX_BIT_DEPTH_10 : VX_BIT_DEPTH_12);
            break;
        case 8:
            vx_SetBadPixelCorrection(handle, Any(8), 0);
            break;
        default:
            vx_SetHardwareGain(handle, Any(101), Any(101), Any(101), Any(101));
        }
    }
    // Takes back what Wander may have changed. Exposure and frame rate are left out deliberately:
    // the tests expect them to return without being set.
    void Return(const sensor::Setup &to, int colorMode)
    {
        vx_SetExternalTrigger(handle, VX_TRIGGER_OFF);
        // Asks for a change only where a mode is on, so sensors without binning or subsampling
        // aren't bothered.
        const auto reduce = [&] {
            if (Now().binning.bits) vx_SetBinning(handle, 0);
            if (Now().subsampling.bits) vx_SetSubSampling(handle, 0);
        };
        // Chance decides whether binning and subsampling go before or after the colour mode, as
        // both orders must lead back to the same state.
        const bool first = Any(2);
        if (first) reduce();
        ASSERT_EQ(vx_SetColorMode(handle, colorMode), 0);
        if (Now().scaler) vx_SetSensorScaler(handle, 0, 1);
        if (!first) reduce();
        vx_SetRopEffect(handle, 0);
        vx_SetPixelClock(handle, to.clockMHz);
        const Rect &area = to.area;
        // Comes last, since the area kept in the setup fits the modes and clock restored above.
        // The flag is cleared for the next round.
        if (std::exchange(moved, false)) SetArea(area.left, area.top, area.Width(), area.Height());
    }
    std::vector<char> Shot()
    {
        char *pixels = nullptr;
        int32_t id = 0;
        const Rect area = Now().area;
        EXPECT_EQ(vx_AllocImageMem(handle, area.Width(), area.Height(), 32, &pixels, &id), 0);
        EXPECT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        // Copied before the memory is freed. Four bytes per pixel match the 32 bits allocated
        // above.
        std::vector<char> shot(pixels, pixels + size_t(area.Width()) * size_t(area.Height()) * 4);
        vx_FreeImageMem(handle, pixels, id);
        return shot;
    }

    int Sets(uint32_t command) { return vx_ParameterSet(handle, command, nullptr, 0); }
    // Some sensors list their clocks, others have a range. For a range of 20 to 40, Any(21)
    // includes both ends.
    uint32_t AnyClock()
    {
        const sensor::Clocks clocks = Sensor().Chip().PixelClocks();
        return clocks.list.empty() ? clocks.min + uint32_t(Any(int(clocks.max - clocks.min) + 1))
                                   : clocks.list[size_t(Any(int(clocks.list.size())))];
    }

    // The seed is the sensor's number, so a failing camera repeats its own sequence whichever
    // other tests run.
    std::mt19937 random{GetParam().first};
    bool moved = false;
};

TEST_P(ThereAndBack, LeavesNoTrace)
{
    const int colorMode = vx_SetColorMode(handle, VX_QUERY);
    const sensor::Setup before = Now();
    const auto shot = Shot();
    for (int round = 0; round < 30 && !HasFailure(); round++) {
        for (int i = 0; i < 4; i++) Wander();
        Return(before, colorMode);
        // Compared exactly, not nearly: a rounding error left by one change would add up over the
        // rounds.
        EXPECT_EQ(Now().exposure, before.exposure);
        EXPECT_TRUE(Now().area == before.area);
    }
    EXPECT_TRUE(Shot() == shot);

    // A new size leaves the place where it was chosen.
    const int half = VX_VERTICAL_2 | VX_HORIZONTAL_2;
    // Sensors that can't halve both directions are done here.
    if (vx_SetSubSampling(handle, half) != 0) return;
    Set(vx_AOI, VX_AOI_SET_SIZE, VxSize{Now().area.Width() - 16, Now().area.Height() - 8});
    const Rect smaller = Now().area;
    EXPECT_EQ(vx_SetSubSampling(handle, 0) | vx_SetSubSampling(handle, half), 0);
    EXPECT_TRUE(Now().area == smaller);
}

TEST_P(ThereAndBack, ClocksKeepTimes)
{
    const sensor::Setup before = Now();
    // Times may have to be rounded to fit each clock. If the rounded value became the new wish, 30
    // changes would drift away from the start and the exact comparison below would fail.
    for (int i = 0; i < 30; i++) vx_SetPixelClock(handle, AnyClock());
    vx_SetPixelClock(handle, before.clockMHz);
    EXPECT_EQ(Now().exposure, before.exposure);
    EXPECT_EQ(Now().frameRate, before.frameRate);
}

TEST_P(ThereAndBack, SavedSettingsComeBackWhateverTheCameraDoes)
{
    const std::string file = folder + "/set.ini";
    const auto settings = [this] {
        CDevice::Settings all = CLibrary::Instance().GetDevice(static_cast<int>(handle))->GetSettings();
        all.sensor.family = {}; // which follows from the others
        return all;
    };
    // Mixes both kinds of change, since saved settings must also cover those that Return can't
    // take back.
    const auto wander = [this] {
        for (int i = 0; i < 6; i++) Any(2) ? Wander() : WanderFurther();
    };
    for (int round = 0; round < 20 && !HasFailure(); round++) {
        SCOPED_TRACE(round);
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        // In about half the rounds a file with this one setting is loaded first, so both ways of
        // loading are tried. The reset at the start of the round ends its effect.
        if (Any(2)) { // later sets are loaded on top of what is set then
            std::ofstream(file) << "[Ini File Settings]\nSettings replacement method=1\n";
            ASSERT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
        }
        wander();
        // Noted before saving. The second wander then moves the camera away, so that equal
        // settings at the end can come just from the loaded set.
        const CDevice::Settings saved = settings();
        const bool inCamera = Any(2);
        ASSERT_EQ(inCamera ? Sets(VX_PARAMETERS_SAVE_TO_CAMERA) : vx_SaveParameters(handle, file.c_str()), 0);
        wander();
        ASSERT_EQ(inCamera ? Sets(VX_PARAMETERS_LOAD_FROM_CAMERA) : vx_LoadParameters(handle, file.c_str()),
                  0);
        EXPECT_TRUE(settings() == saved);
    }
}

std::vector<std::pair<uint16_t, uint8_t>> Cameras()
{
    std::vector<std::pair<uint16_t, uint8_t>> all;
    // Several rows may lead to the same pair of sensor and board. Each pair is kept once, because
    // the pair makes the test's name and names must be unique.
    for (size_t row = 0; row < std::size(formats::sensorTypes); row++)
        for (const auto &kind : KindsOfSensor(row))
            if (!std::ranges::count(all, kind)) all.push_back(kind);
    return all;
}

INSTANTIATE_TEST_SUITE_P(, ThereAndBack, testing::ValuesIn(Cameras()), [](const auto &camera) {
    return std::to_string(camera.param.first) + "_" + std::to_string(camera.param.second);
});

} // namespace
