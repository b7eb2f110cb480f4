// The automatics as applications see them, and what they measure in a picture.
#include "api/call.h"
#include "cameraevents.h"
#include "devicedriver/simulation/driver.h"
#include "oslib/time.h"
#include "simulatedcameras.h"
#include "xserver.h"
#include <cmath>
#include <thread>

namespace {

using autocontrol::Window;

// The tests share one opened camera, whose handle comes from the base class. Start writes the
// camera's section and calls Open, which a test with several cameras calls again after setting
// handle. Then the test takes pictures one at a time, so that an automatic has its chance to act
// between them, and reads what it has done from Settings or from pixels.
class Automatics : public SimulatedCameras {
protected:
    static constexpr int width = 256, height = 64;

    void Start(const std::string &lines = "")
    {
        Connect("[Camera1]\nPace=free\n" + lines);
        Open();
    }
    void Open()
    {
        // The handle goes in as the number of the wanted camera, or as 0 for the next one that is
        // free, and comes back as the handle for the later calls.
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_BGR8_PACKED), 0);
        ASSERT_EQ(vx_SetImageAOI(handle, 128, 64, width, height), 0);
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, 24, &pixels, &id), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
        ASSERT_EQ(vx_SetFrameRate(handle, 20, nullptr), 0);
        // By default only every fifth frame is a step of an automatic. Here each one is.
        Set(VX_AUTO_SET_SKIP, 0), Set(VX_AUTO_SET_WHITE_BALANCE_SKIP, 0);
    }
    // The result is ignored, as the camera may have been closed already:
    // PeakWhiteOnceEndsUnderEveryLight closes both of its own.
    ~Automatics() override { vx_ExitCamera(handle); }

    using SimulatedCameras::Set;
    int Set(int code, double value) { return vx_SetAutoParameter(handle, code, &value, nullptr); }
    double Get(int code)
    {
        // Starting at -1 keeps a failed call from looking like a 0, which the tests take to mean
        // that an automatic is off.
        double value = -1;
        EXPECT_EQ(vx_SetAutoParameter(handle, code, &value, nullptr), 0) << code;
        return value;
    }
    template <class Record> int Call(uint32_t command, Record &&record)
    {
        // The size sent along is that of the argument's type. Modes must therefore be passed as
        // 32-bit values, such as 0u, and a record that is too short can be tried with an array of
        // bytes.
        return vx_AutoParameter(handle, command, &record, sizeof record);
    }
    VxAutoInfo Info()
    {
        VxAutoInfo info{};
        EXPECT_EQ(vx_GetAutoInfo(handle, &info), 0);
        return info;
    }
    // The lock is a temporary that lives to the end of the statement, so the settings are copied
    // while it is held.
    CDevice::Settings Settings() { return CameraApiLock(int(handle))->GetSettings(); }

    void Take(int frames)
    {
        while (frames--) ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    }
    bool TakeUntil(int max, const std::function<bool()> &done)
    {
        // The condition is checked before the count goes down. If it holds at the last picture,
        // max is still 1 and the result true; if it fails there, max becomes 0 and the result
        // false.
        do Take(1);
        while (!done() && --max);
        return max;
    }
    // A test must have set a trigger and watch the image event beforehand, or Await has nothing to
    // wait for. Each round waits for its own picture.
    void TakeTriggered(int frames)
    {
        while (frames--) {
            ASSERT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT) | vx_ForceTrigger(handle), 0);
            ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
        }
    }
    double Mean(int color)
    {
        double sum = 0;
        // Colours count from red = 0, while the memory holds blue, green, red: red is byte 2 - 0 =
        // 2 of a pixel and blue byte 2 - 2 = 0. This needs 24 bits a pixel and lines without
        // padding.
        for (int i = 0; i < width * height; i++) sum += uint8_t(pixels[3 * i + 2 - color]);
        return sum / (width * height);
    }
    double Brightness() { return (Mean(0) + Mean(1) + Mean(2)) / 3; }
    double FindPeakWhite(uint32_t channel = VX_PEAK_ALL_COLORS, int pictures = 60) // the exposure
    {
        // Reading the record first keeps the limits and the share that a test has set. The search
        // has ended when its mode falls back to 0, and the exposure it leaves is the result.
        VxPeakWhite peak{};
        peak.version = 1;
        EXPECT_EQ(Call(VX_AUTO_PEAK_GET, peak), 0);
        peak.skip = 0, peak.channel = channel;
        EXPECT_EQ(Call(VX_AUTO_PEAK_SET, peak), 0);
        EXPECT_EQ(Call(VX_AUTO_PEAK_SET_MODE, VX_AUTO_ONCE), 0);
        EXPECT_TRUE(TakeUntil(pictures, [&] { return !Settings().automatics.peakWhite.mode; }));
        return Settings().sensor.exposure;
    }
    void SetCurve(std::array<double, 3> ends) // of straight lines for red, green and blue
    {
        // The factor (i + 1) / 2 is 0 for i = 0, 1 for 1 and 2, and 2 for 3 and 4, so neighbours
        // share a value where two lines meet. With an even number of values the last factor is
        // VX_CURVE_VALUES / 2, and the curve ends exactly at ends[color].
        VxCurve curve{};
        for (size_t color = 0; color < ends.size(); color++)
            for (int i = 0; i < VX_CURVE_VALUES; i++)
                curve.values[color][i] = ends[color] * ((i + 1) / 2) / (VX_CURVE_VALUES / 2);
        ASSERT_EQ(Set(vx_LUT, VX_LUT_SET_CURVE, curve) | Set(vx_LUT, VX_LUT_SET_ENABLED, 1U), 0);
    }

    char *pixels = nullptr;
    int32_t id = 0;
};

class AutomaticsOf : public Automatics, public testing::WithParamInterface<std::string> {};

TEST_P(AutomaticsOf, ExposureComesFirstThenGainAndNeitherHunts)
{
    Start(GetParam());
    ASSERT_EQ(vx_SetExposureTime(handle, 0.2, nullptr), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, VX_AUTO_SET_EXPOSURE, nullptr), 0);
    const auto settled = [&] { return Info().brightness_state == VX_AUTO_SETTLED; };
    for (const double reference : {60, 20, 40}) {
        Set(VX_AUTO_SET_REFERENCE, reference);
        ASSERT_TRUE(TakeUntil(20, settled)) << reference;
        EXPECT_NEAR(Brightness(), reference, 5);
    }

    // The last reference was 40, so this exposure is what 40 needs. As the limit, it makes
    // references above 40 need gain, while 20 has to be reached with the gain back at 0.
    const double limit = Settings().sensor.exposure;
    EXPECT_EQ(Set(VX_AUTO_SET_LONGEST_EXPOSURE, limit), VX_FAILURE);
    Set(VX_AUTO_SET_EXPOSURE, 0), Set(VX_AUTO_SET_LONGEST_EXPOSURE, limit), Set(VX_AUTO_SET_EXPOSURE, 1);
    ASSERT_EQ(vx_SetHardwareGain(handle, VX_AUTO_SET_GAIN, -1, -1, -1), 0);
    for (const double reference : {73, 91, 58, 20}) {
        Set(VX_AUTO_SET_REFERENCE, reference);
        ASSERT_TRUE(TakeUntil(20, settled)) << reference;
        EXPECT_NEAR(Brightness(), reference, 5);
        EXPECT_EQ(Settings().sensor.gains.master > 0, reference > 40);
        EXPECT_LE(Settings().sensor.exposure, limit * 1.001);
    }
    const auto reached = Settings().sensor;
    // Forty pictures without a change in the sensor's settings show that exposure and gain don't
    // pass brightness back and forth.
    Take(40);
    EXPECT_TRUE(Settings().sensor == reached);

    ASSERT_EQ(vx_SetExposureTime(handle, 1, nullptr), 0);
    ASSERT_EQ(vx_SetHardwareGain(handle, 3, -1, -1, -1), 0);
    EXPECT_EQ(Get(VX_AUTO_GET_EXPOSURE) + Get(VX_AUTO_GET_GAIN), 0);
}

TEST_P(AutomaticsOf, TheFrameRateGivesWayInTheDarkAndComesBack)
{
    Start(GetParam() + "Light=0.2 0.2 0.2\n");
    ASSERT_EQ(vx_SetFrameRate(handle, 1e4, nullptr), 0);
    const double fastest = Settings().sensor.frameRate;
    ASSERT_EQ(Set(VX_AUTO_SET_EXPOSURE, 1) | Set(VX_AUTO_SET_FRAME_RATE, 1) | Set(VX_AUTO_SET_REFERENCE, 25),
              0);
    const auto settled = [&] { return Info().brightness_state == VX_AUTO_SETTLED; };
    ASSERT_TRUE(TakeUntil(20, settled));
    EXPECT_NEAR(Brightness(), 25, 5);
    const double slow = Settings().sensor.frameRate;
    EXPECT_LT(slow, fastest / 2);
    // About half the light is enough for 12 instead of 25, so the exposure shrinks and the rate
    // must rise again by itself.
    Set(VX_AUTO_SET_REFERENCE, 12);
    ASSERT_TRUE(TakeUntil(20, settled));
    EXPECT_GT(Settings().sensor.frameRate, slow * 1.3);
}

TEST_P(AutomaticsOf, WhiteBalanceTakesOutTheLampOnceAndReportsSo)
{
    Start(GetParam() + "Light=1.28 1 0.68\n");
    Watch(handle, VX_EVENT_WHITE_BALANCE_DONE);
    for (const uint32_t type : {VX_WHITE_BALANCE_BY_GAINS, VX_WHITE_BALANCE_BY_TEMPERATURE}) {
        // Red gets 30 more on top of a lamp that is reddish already. This also undoes what the
        // first type has reached, so the second starts from a tint of its own.
        ASSERT_EQ(vx_SetHardwareGain(handle, -1, 30, 0, 0), 0);
        Take(1);
        const double tint = Mean(0) - Mean(2);
        ASSERT_EQ(Call(VX_AUTO_WHITE_BALANCE_SET_TYPE, uint32_t(type)) |
                      Call(VX_AUTO_WHITE_BALANCE_SET_MODE, VX_AUTO_ONCE),
                  0);
        ASSERT_TRUE(TakeUntil(60, [&] { return !Get(VX_AUTO_GET_WHITE_BALANCE); }));
        EXPECT_LT(std::abs(Mean(0) - Mean(2)), tint / 5) << type;
        EXPECT_EQ(Await(handle, VX_EVENT_WHITE_BALANCE_DONE), 0);
    }
}

TEST_F(Automatics, WhiteBalanceActsAgainWhenTheNextDisplayAfterAGreyOneFails)
{
    XServer server;
    Start("Light=1.28 1 0.68\n");
    const uint32_t window = server.OpenWindow(width, height);
    CameraApiLock(int(handle))->display.SetWindow(window);
    ASSERT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_OPENGL | VX_DISPLAY_GRAY), 0);
    // Closing the window makes the following switch to colour fail. If the camera still counted as
    // grey after that, white balance would have no reason to act and its mode would stay on.
    server.CloseWindow(window);
    ASSERT_NE(vx_SetDisplayMode(handle, VX_DISPLAY_OPENGL), 0);
    ASSERT_EQ(Call(VX_AUTO_WHITE_BALANCE_SET_MODE, VX_AUTO_ONCE), 0);
    EXPECT_TRUE(TakeUntil(60, [&] { return !Get(VX_AUTO_GET_WHITE_BALANCE); }));
}

TEST_P(AutomaticsOf, WhiteBalanceByGainsBringsTheMeansTogetherAndRests)
{
    Start(GetParam() + "Light=1.28 1 0.68\n");
    ASSERT_EQ(Call(VX_AUTO_WHITE_BALANCE_SET_TYPE, uint32_t(VX_WHITE_BALANCE_BY_GAINS)), 0);
    for (const auto &[red, blue] : {std::pair(0, 0), {90, 0}, {0, 100}}) {
        ASSERT_EQ(vx_SetHardwareGain(handle, -1, red, 8, blue), 0);
        ASSERT_EQ(Call(VX_AUTO_WHITE_BALANCE_SET_MODE, VX_AUTO_ON), 0);
        Take(40);
        const auto [min, max] = std::minmax({Mean(0), Mean(1), Mean(2)});
        EXPECT_LT(max - min, 3) << red << " " << blue;
        int steps = 0;
        for (int frame = 0; frame < 40; frame++) {
            const sensor::Gains before = Settings().sensor.gains;
            Take(1);
            steps += Settings().sensor.gains != before;
        }
        EXPECT_LE(steps, 1); // the scene has a moving ball
        ASSERT_EQ(Call(VX_AUTO_WHITE_BALANCE_SET_MODE, 0u), 0);
    }
}

TEST_P(AutomaticsOf, PeakWhiteFindsItsShare)
{
    Start(GetParam() + "Light=4 4 4\n");
    VxPeakWhite peak{};
    peak.version = 1;
    ASSERT_EQ(Call(VX_AUTO_PEAK_GET_DEFAULT, peak), 0);
    peak.skip = 0, peak.hysteresis = 6, peak.channel = VX_PEAK_GREEN;
    ASSERT_EQ(Call(VX_AUTO_PEAK_SET, peak), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, 0.5, nullptr), 0);
    ASSERT_EQ(Call(VX_AUTO_PEAK_SET_MODE, VX_AUTO_ONCE), 0);
    ASSERT_TRUE(TakeUntil(20, [&] { return !Settings().automatics.peakWhite.mode; }));
    int white = 0; // the colour correction's rounding may take three levels from it
    for (int i = 0; i < width * height; i++) white += uint8_t(pixels[3 * i + 1]) >= 252;
    EXPECT_NEAR(100.0 * white / (width * height), 20, 3);
}

TEST_P(AutomaticsOf, PeakWhiteIsWhatCorrectionAndCurveMakeOfTheMostLight)
{
    Start(GetParam() + "Light=4 4 4\n");
    // The changes below alter what full light becomes in the picture, but not the light itself, so
    // the exposure has to stay about the same.
    const double plain = FindPeakWhite();
    ASSERT_EQ(vx_SetSaturation(handle, 20, 20), 0);
    EXPECT_NEAR(FindPeakWhite(), plain, 0.15 * plain);
    constexpr uint32_t own = VX_COLOR_CORRECTION_USER | VX_COLOR_CORRECTION_WITH_MATRIX;
    for (const double others : {0.5, 1.0}) {
        // With others at 0.5 full light comes out at half in each colour; with 1.0 just blue is
        // halved. White has to be what the matrix makes of full light, as 255 may be out of reach.
        double darker[] = {others, 0, 0, 0, others, 0, 0, 0, 0.5};
        ASSERT_EQ(vx_SetColorCorrection(handle, own, darker), 0);
        EXPECT_NEAR(FindPeakWhite(), plain, 0.15 * plain) << others;
    }
    ASSERT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_OFF, nullptr), 0);
    SetCurve({0.7, 0.7, 0.7});
    EXPECT_NEAR(FindPeakWhite(), plain, 0.15 * plain);

    // A new limit counts even where the share of white is right.
    VxPeakWhite peak{};
    peak.version = 1;
    ASSERT_EQ(Call(VX_AUTO_PEAK_GET, peak), 0);
    // The limit is half of what the share needs, so the search has to end at the limit, not at the
    // share.
    peak.longest_exposure = plain / 2;
    ASSERT_EQ(Call(VX_AUTO_PEAK_SET, peak), 0);
    EXPECT_NEAR(FindPeakWhite(), plain / 2, 0.05 * plain);
}

// With few bits a colour, white must be met to the level. With many, the search must not creep, nor wait for
// the other colours that the correction mixes in.
TEST_F(Automatics, PeakWhiteIsFoundAsSoonWithAColorCorrectionInEveryDepth)
{
    Start("Light=5 4 2.7\n");
    struct { // the first two matrices make white darker, and the first and the last mix the colours
        uint32_t channel;
        double matrix[9];
    } cases[] = {{VX_PEAK_ALL_COLORS, {0.68, -0.2, -0.08, -0.12, 0.64, -0.12, 0.02, -0.26, 0.64}},
                 {VX_PEAK_RED, {0.4, 0, 0, 0, 0.4, 0, 0, 0, 0.4}},
                 {VX_PEAK_RED, {0.99, 0.005, 0.005, 0.005, 0.99, 0.005, 0.005, 0.005, 0.99}}};
    for (const auto &[mode, bits] : {std::pair<int, int>(VX_CM_BGR5_PACKED, 16),
                                     {VX_CM_BGR565_PACKED, 16},
                                     {VX_CM_BGR8_PACKED, 24},
                                     {VX_CM_BGR10_UNPACKED, 48},
                                     {VX_CM_BGR12_UNPACKED, 48}}) {
        ASSERT_EQ(vx_SetColorMode(handle, mode) |
                      vx_AllocImageMem(handle, width, height, bits, &pixels, &id) |
                      vx_SetActiveImageMem(handle, pixels, id),
                  0);
        for (auto &[channel, matrix] : cases) {
            SCOPED_TRACE(testing::Message() << mode << ' ' << channel);
            const auto findWith = [&](uint32_t correction) {
                EXPECT_EQ(vx_SetColorCorrection(handle, correction, correction ? matrix : nullptr), 0);
                // Both searches begin at 0.3, so that they have the same way to go. The 40
                // pictures bound it: a search that creeps runs out of them and fails inside
                // FindPeakWhite.
                EXPECT_EQ(vx_SetExposureTime(handle, 0.3, nullptr), 0);
                return FindPeakWhite(channel, 40);
            };
            const double plain = findWith(VX_COLOR_CORRECTION_OFF);
            EXPECT_NEAR(findWith(VX_COLOR_CORRECTION_USER | VX_COLOR_CORRECTION_WITH_MATRIX), plain,
                        0.08 * plain);
        }
    }
}

TEST_F(Automatics, PeakWhiteOfAMonoSensorGoesByTheCurveOfRed)
{
    Start("Sensor=18\nLight=4 4 4\n");
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8) |
                  vx_AllocImageMem(handle, width, height, 8, &pixels, &id) |
                  vx_SetActiveImageMem(handle, pixels, id),
              0);
    const double plain = FindPeakWhite();
    // Red keeps its straight curve and the others end at 0.3. If these counted for the mono
    // picture, the exposure would move away from plain.
    SetCurve({1, 0.3, 0.3});
    EXPECT_NEAR(FindPeakWhite(), plain, 0.15 * plain);
}

// Network boards measure by themselves, before the conversion.
TEST_P(AutomaticsOf, PicturesBecomeBrightAndGreyWhateverIsDoneToThem)
{
    Start(GetParam() + "Light=5 4 2.7\nPicture=white\n");
    const auto curve = [&](uint32_t number) {
        VxCurvePreset preset{};
        preset.number = number;
        return vx_LUT(handle, VX_LUT_GET_PRESET, &preset, sizeof preset) |
               Set(vx_LUT, VX_LUT_SET_CURVE, preset) | Set(vx_LUT, VX_LUT_SET_ENABLED, 1U);
    };
    // The cases aren't independent. Each works on what the ones before have left, so the curve
    // made negative in the first is still there when the second moves it to the conversion.
    const std::function<int()> cases[] = {
        [&] { return curve(VX_CURVE_NEGATIVE); },
        [&] { return Set(vx_LUT, VX_LUT_SET_LOCATION, uint32_t{VX_LUT_LOCATION_CONVERSION}); },
        [&] { return curve(VX_CURVE_WARM); },
        [&] { return curve(VX_CURVE_STRAIGHT) | vx_SetGamma(handle, 180); },
        [&] { return vx_SetGamma(handle, 100) | vx_SetColorCorrection(handle, 1, nullptr); },
    };
    const auto settles = [&](int once, int automatic, int isOn) {
        EXPECT_EQ(Set(once, 1) | Set(automatic, 1), 0);
        return TakeUntil(80, [&] { return !Get(isOn); });
    };
    for (const auto &change : cases) {
        ASSERT_EQ(change(), 0);
        for (const double start : {0.2, 10.0}) {
            SCOPED_TRACE(testing::Message() << &change - cases << ' ' << start);
            ASSERT_EQ(vx_SetExposureTime(handle, start, nullptr), 0);
            ASSERT_TRUE(settles(VX_AUTO_SET_ONCE, VX_AUTO_SET_EXPOSURE, VX_AUTO_GET_EXPOSURE));
            EXPECT_NEAR(Brightness(), 128, 5);
            ASSERT_TRUE(settles(VX_AUTO_SET_WHITE_BALANCE_ONCE, VX_AUTO_SET_WHITE_BALANCE,
                                VX_AUTO_GET_WHITE_BALANCE));
            const auto [min, max] = std::minmax({Mean(0), Mean(1), Mean(2)});
            EXPECT_LT(max - min, 5);
        }
    }
}

TEST_P(AutomaticsOf, GreyPicturesBecomeAsBrightAsOthers)
{
    Start(GetParam() + "Light=5 1 2\nPicture=white\n");
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8) |
                  vx_AllocImageMem(handle, width, height, 8, &pixels, &id) |
                  vx_SetActiveImageMem(handle, pixels, id),
              0);
    ASSERT_EQ(Set(VX_AUTO_SET_ONCE, 1) | Set(VX_AUTO_SET_EXPOSURE, 1), 0);
    ASSERT_TRUE(TakeUntil(80, [&] { return !Get(VX_AUTO_GET_EXPOSURE); }));
    EXPECT_NEAR(uint8_t(pixels[width * height / 2]), 128, 6);
}

// The conversion leaves out a curve where it passes on raw samples.
TEST_P(AutomaticsOf, GreyAndRawDisplaysAreExposedLikeSuchPictures)
{
    XServer server;
    Start(GetParam() + "Light=5 1 2\nPicture=white\n");
    VxCurvePreset negative{};
    negative.number = VX_CURVE_NEGATIVE;
    ASSERT_EQ(vx_LUT(handle, VX_LUT_GET_PRESET, &negative, sizeof negative), 0);
    ASSERT_EQ(Set(vx_LUT, VX_LUT_SET_LOCATION, uint32_t(VX_LUT_LOCATION_CONVERSION)) |
                  Set(vx_LUT, VX_LUT_SET_CURVE, negative) | Set(vx_LUT, VX_LUT_SET_ENABLED, 1U),
              0);
    const auto findExposure = [&] {
        EXPECT_EQ(vx_SetExposureTime(handle, 0.5, nullptr), 0);
        EXPECT_EQ(Set(VX_AUTO_SET_ONCE, 1) | Set(VX_AUTO_SET_EXPOSURE, 1), 0);
        EXPECT_TRUE(TakeUntil(80, [&] { return !Get(VX_AUTO_GET_EXPOSURE); }));
        return Settings().sensor.exposure;
    };
    CameraApiLock(int(handle))->display.SetWindow(server.OpenWindow(width, height));
    std::array<double, 2> shown;
    for (size_t i = 0; const int what : {VX_DISPLAY_GRAY, VX_DISPLAY_RAW}) {
        ASSERT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_OPENGL | what), 0);
        shown[i++] = findExposure();
    }
    ASSERT_EQ(vx_SetDisplayMode(handle, VX_DISPLAY_BITMAP), 0);
    // The index pairs grey display with grey memory and raw display with raw memory. A ratio
    // within a tenth of 1 means that both are judged alike. The memory was made for 24 bits a
    // pixel and is large enough for 8.
    for (size_t i = 0; const int mode : {VX_CM_MONO8, VX_CM_SENSOR_RAW8}) {
        ASSERT_EQ(vx_SetColorMode(handle, mode), 0);
        EXPECT_NEAR(shown[i++] / findExposure(), 1, 0.1) << mode;
    }
}

// The longest exposure may be too short, and others may jump over the share.
TEST_P(AutomaticsOf, PeakWhiteOnceEndsUnderEveryLight)
{
    Start(GetParam() + "Light=1 1 1\n[Camera2]\nPace=free\n" + GetParam() + "Light=40 40 40\n");
    ASSERT_EQ(vx_ExitCamera(handle), 0);
    for (const uint32_t camera : {1, 2}) {
        SCOPED_TRACE(camera);
        handle = camera;
        Open();
        VxPeakWhite peak{};
        peak.version = 1;
        ASSERT_EQ(Call(VX_AUTO_PEAK_GET, peak), 0);
        peak.skip = 0;
        ASSERT_EQ(Call(VX_AUTO_PEAK_SET, peak) | Call(VX_AUTO_PEAK_SET_MODE, VX_AUTO_ONCE), 0);
        EXPECT_TRUE(TakeUntil(120, [&] { return !Settings().automatics.peakWhite.mode; }));
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }
}
// Every TEST_P above runs once for each of these cameras. Each text needs its last line end, as
// the tests append further lines directly.
INSTANTIATE_TEST_SUITE_P(, AutomaticsOf, testing::Values("Sensor=19\n", "Sensor=561\nBoard=0x8A\n"));

// A sequencer, alternating areas and test images bring frames that the dials haven't made.
TEST_F(Automatics, WaitWhileFramesAreTakenWithOtherValues)
{
    Start("Sensor=81\nLight=9 8 5\n");
    Watch(handle, VX_EVENT_IMAGE_READY);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    // The set is stored with an exposure of 0.1, for exposure and gain, and then waits: the
    // sequencer isn't running until the second case starts it.
    ASSERT_EQ(Set(vx_Sequencer, VX_SEQUENCER_SET_CONFIGURING, 1U), 0);
    for (const uint64_t feature : {VX_SEQUENCER_EXPOSURE, VX_SEQUENCER_GAIN}) {
        ASSERT_EQ(Set(vx_Sequencer, VX_SEQUENCER_SELECT_FEATURE, feature), 0);
        ASSERT_EQ(Set(vx_Sequencer, VX_SEQUENCER_SET_FEATURE_ENABLED, 1U), 0);
    }
    ASSERT_EQ(vx_SetExposureTime(handle, 0.1, nullptr), 0);
    ASSERT_EQ(vx_Sequencer(handle, VX_SEQUENCER_STORE_SET, nullptr, 0), 0);
    ASSERT_EQ(Set(vx_Sequencer, VX_SEQUENCER_SET_CONFIGURING, 0U), 0);
    VxAlternatingArea dark{};
    dark.area = dark.detached = 1, dark.frames = 3, dark.exposure = 0.1;
    ASSERT_EQ(vx_AOI(handle, VX_AOI_SET_ALTERNATING_AREA, &dark, sizeof dark), 0);

    ASSERT_EQ(Set(VX_AUTO_SET_EXPOSURE, 1) | Set(VX_AUTO_SET_GAIN, 1), 0);
    ASSERT_EQ(Set(VX_AUTO_SET_WHITE_BALANCE, VX_WHITE_BALANCE_BY_GAINS), 0);
    TakeTriggered(60);
    const auto reached = Settings().sensor;
    const double brightness = Brightness();
    EXPECT_NEAR(brightness, 128, 5);
    const std::function<int(uint32_t)> cases[] = {
        [&](uint32_t on) { return vx_SetSensorTestImage(handle, on ? VX_TEST_IMAGE_WHITE : 0, 0); },
        [&](uint32_t on) { return Set(vx_Sequencer, VX_SEQUENCER_SET_RUNNING, on); },
        [&](uint32_t on) { return Set(vx_AOI, VX_AOI_SET_ALTERNATING_MASK, on); },
    };
    for (const auto &change : cases) {
        SCOPED_TRACE(&change - cases);
        ASSERT_EQ(change(1), 0);
        TakeTriggered(20);
        // This shows that the change really reaches the pictures; without it, the steady settings
        // below would prove nothing.
        EXPECT_GT(std::abs(Brightness() - brightness), 20);
        ASSERT_EQ(change(0), 0);
        TakeTriggered(1);
        EXPECT_NEAR(Brightness(), brightness, 4);
        EXPECT_EQ(Settings().sensor.exposure, reached.exposure);
        EXPECT_TRUE(Settings().sensor.gains == reached.gains);
    }
}

TEST_F(Automatics, EndTogetherAtTheReference)
{
    Start("Light=6 2 1.5\nPicture=white\n");
    for (const double exposure : {0.1, 1.0, 4.0, 20.0}) {
        SCOPED_TRACE(exposure);
        ASSERT_EQ(vx_SetExposureTime(handle, exposure, nullptr) | vx_SetHardwareGain(handle, -1, 60, 0, 0),
                  0);
        ASSERT_EQ(Set(VX_AUTO_SET_ONCE, 1) | Set(VX_AUTO_SET_EXPOSURE, 1), 0);
        ASSERT_EQ(Set(VX_AUTO_SET_WHITE_BALANCE_ONCE, 1) |
                      Set(VX_AUTO_SET_WHITE_BALANCE, VX_WHITE_BALANCE_BY_GAINS),
                  0);
        EXPECT_TRUE(
            TakeUntil(150, [&] { return !Get(VX_AUTO_GET_EXPOSURE) && !Get(VX_AUTO_GET_WHITE_BALANCE); }));
        EXPECT_NEAR(Brightness(), 128, 4.5);
    }
}

// Each colour gain of these sensors changes the brightness by much, and the next exposure the colours.
TEST_F(Automatics, DoNotChaseOneAnother)
{
    constexpr struct {
        const char *camera;
        int saturation;
    } cases[] = {{"Sensor=17\nPicture=white\nLight=0.797 1 1.120\n", 100},
                 {"Sensor=47\nPicture=white\nLight=4.25 4.8 5.81\n", 141}};
    // Both cameras are in one configuration. Each round opens with the handle 0, which takes the
    // next camera, so the order of the sections has to be that of the rows.
    Connect(std::string("[Camera1]\nPace=free\n") + cases[0].camera + "[Camera2]\nPace=free\n" +
            cases[1].camera);
    for (const auto &[camera, saturation] : cases) {
        SCOPED_TRACE(camera);
        handle = 0;
        Open();
        ASSERT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_1, nullptr) |
                      vx_SetSaturation(handle, saturation, saturation),
                  0);
        ASSERT_EQ(Set(VX_AUTO_SET_EXPOSURE, 1) | Set(VX_AUTO_SET_WHITE_BALANCE, VX_WHITE_BALANCE_BY_GAINS),
                  0);
        Take(250);
        const auto reached = Settings().sensor;
        Take(40);
        EXPECT_TRUE(Settings().sensor == reached);
    }
}

// A free camera is far ahead of this program, with pictures from before.
TEST_F(Automatics, JudgeOnlyPicturesThatShowWhatWasSetManually)
{
    Start("Picture=white\n");
    ASSERT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_OFF, nullptr), 0); // slow when sanitized
    uint32_t done = VX_EVENT_BRIGHTNESS_DONE;
    Watch(handle, done);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    for (int i = 0; i < 8; i++) {
        SCOPED_TRACE(i);
        // Even rounds start with a long exposure and odd ones with a short one, so a picture from
        // the round before would mislead the automatic.
        ASSERT_EQ(vx_SetExposureTime(handle, i % 2 ? 0.05 : 40, nullptr), 0);
        ASSERT_EQ(Set(VX_AUTO_SET_ONCE, 1) | Set(VX_AUTO_SET_EXPOSURE, 1), 0);
        ASSERT_EQ(Await(handle, done, 10 * patience), 0); // it takes many frames
        EXPECT_EQ(vx_Event(handle, VX_EVENT_RESET, &done, sizeof done), 0);
        EXPECT_NEAR(Info().brightness, 128, 5);
        // Both starts, 0.05 and 40, lie outside these bounds, so an automatic that was content
        // with an old picture is caught.
        ASSERT_LT(Settings().sensor.exposure, 20);
        ASSERT_GT(Settings().sensor.exposure, 0.1);
    }
}

TEST_F(Automatics, LeaveTheExposureToASynchronousTrigger)
{
    Start("Sensor=10\nBoard=0x40\nLight=20 20 20\n");
    ASSERT_EQ(Set(VX_AUTO_SET_EXPOSURE, 1) | Set(VX_AUTO_SET_GAIN, 1), 0);
    Take(40);
    const double brightness = Brightness();
    Watch(handle, VX_EVENT_IMAGE_READY);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING_SYNC), 0);
    // It is read after the trigger has been set, since from here on it must stay. The higher
    // reference then has to be reached by gain alone.
    const double exposure = Settings().sensor.exposure;
    Set(VX_AUTO_SET_REFERENCE, 200);
    TakeTriggered(30);
    EXPECT_NEAR(Brightness(), 200, 5);
    EXPECT_EQ(Settings().sensor.exposure, exposure);
    Set(VX_AUTO_SET_REFERENCE, 128);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
    Take(1);
    EXPECT_NEAR(Brightness(), brightness, 3);
}

TEST_F(Automatics, KeepTheExposureIfTheSensorRefusesASynchronousTrigger)
{
    Start("Sensor=10\nBoard=0x40\nLight=20 20 20\n");
    ASSERT_EQ(Set(VX_AUTO_SET_EXPOSURE, 1), 0);
    // The simulated driver is told to fail, so the trigger isn't accepted and the exposure remains
    // the automatic's to change.
    simulation::Driver::failAt = 1;
    ASSERT_NE(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING_SYNC), 0);
    const double exposure = Settings().sensor.exposure;
    Take(10);
    EXPECT_NE(Settings().sensor.exposure, exposure);
}

TEST_F(Automatics, KeepTheirGainWhenASynchronousTriggerHasEndedWithAReset)
{
    Start("Sensor=10\nBoard=0x40\n");
    ASSERT_EQ(vx_SetHardwareGain(handle, 60, -1, -1, -1), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING_SYNC) | vx_ResetToDefault(handle), 0);
    ASSERT_EQ(Set(VX_AUTO_SET_GAIN, 1), 0);
    const int gain = Settings().sensor.gains.master;
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    // What counts is the gain after the reset. A gain remembered from the time of the synchronous
    // trigger must not come back with the next trigger.
    EXPECT_EQ(Settings().sensor.gains.master, gain);
}

TEST_F(Automatics, RefuseOneAnotherAndLeaveAllAsItWas)
{
    Start();
    // The -1 isn't a code of the interface. The lambda set turns it into a call that sets the mode
    // of peak white.
    constexpr int peak = -1, invalid = VX_INVALID_PARAMETER, unsupported = VX_NOT_SUPPORTED;
    // A row starts one automatic with the value 1 and then tries a code beside it. The answers
    // tell apart what can't be combined or changed now and what is wrong in itself.
    constexpr struct {
        int running, code;
        double value;
        int answer;
    } cases[] = {
        {peak, VX_AUTO_SET_GAIN, 1, unsupported},
        {peak, VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, 1, unsupported},
        {peak, VX_AUTO_SET_SENSOR_EXPOSURE, 1, VX_FAILURE},
        {VX_AUTO_SET_GAIN, peak, 1, unsupported},
        {VX_AUTO_SET_GAIN, VX_AUTO_SET_FRAME_RATE, 1, VX_FAILURE},
        {VX_AUTO_SET_EXPOSURE, VX_AUTO_SET_SENSOR_GAIN, 1, VX_FAILURE},
        {VX_AUTO_SET_EXPOSURE, VX_AUTO_SET_LONGEST_EXPOSURE, 3, VX_FAILURE},
        {VX_AUTO_SET_SENSOR_EXPOSURE, VX_AUTO_SET_EXPOSURE, 1, VX_FAILURE},
        {VX_AUTO_SET_SENSOR_EXPOSURE, peak, 1, VX_FAILURE},
        {VX_AUTO_SET_SENSOR_GAIN, VX_AUTO_SET_HYSTERESIS, 1, unsupported},
        {VX_AUTO_SET_SENSOR_GAIN, VX_AUTO_SET_SPEED, 101, VX_FAILURE},
        {VX_AUTO_SET_WHITE_BALANCE, VX_AUTO_SET_WHITE_BALANCE_SPEED, -1e300, VX_FAILURE},
        {VX_AUTO_SET_WHITE_BALANCE, VX_AUTO_SET_REFERENCE, NAN, invalid},
        {VX_AUTO_SET_WHITE_BALANCE, VX_AUTO_GET_SKIP_RANGE, 0, invalid}, // without its second value
        {VX_AUTO_SET_WHITE_BALANCE, 0x802A, 0, invalid},
    };
    const auto set = [&](int code, double value) {
        return code == peak ? Call(VX_AUTO_PEAK_SET_MODE, uint32_t(value)) : Set(code, value);
    };
    for (const auto &[running, code, value, answer] : cases) {
        ASSERT_EQ(set(running, 1), 0) << running;
        const auto before = Settings();
        EXPECT_EQ(set(code, value), answer) << running << ' ' << code;
        // A refused call must not leave half of its work behind, so the whole settings are
        // compared, not just the one concerned.
        EXPECT_TRUE(Settings() == before) << running << ' ' << code;
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
    }
    EXPECT_EQ(set(peak, 1) | Set(VX_AUTO_SET_EXPOSURE, 1), 0);
    EXPECT_EQ(Settings().automatics.peakWhite.mode, 0U);
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    EXPECT_EQ(Set(VX_AUTO_SET_WHITE_BALANCE, 0.5), 1000 + error::whiteBalanceColorMode);
}

TEST_F(SimulatedCameras, AManualMasterGainEndsTheSensorsOwnOrIsRefused)
{
    constexpr struct {
        int sensor, running; // VX_AUTO_SET_SENSOR_...
        bool refused = false;
    } cases[] = {{74, VX_AUTO_SET_SENSOR_GAIN},
                 {518, VX_AUTO_SET_SENSOR_GAIN},
                 {76, VX_AUTO_SET_SENSOR_GAIN},
                 {540, VX_AUTO_SET_SENSOR_GAIN},
                 {24, VX_AUTO_SET_SENSOR_GAIN},
                 {24, VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, true},
                 {522, VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, true}};
    // Sections are numbered from 1 in the order of the rows, and each vx_InitCamera with 0 takes
    // the next one, so the sensor opened is that of the row.
    std::string cameras;
    for (const auto &row : cases)
        cameras += "[Camera" + std::to_string(&row - cases + 1) +
                   "]\nPicture=flat:9\nSensor=" + std::to_string(row.sensor) + "\n";
    Connect(cameras);
    for (const auto &[sensor, running, refused] : cases) {
        SCOPED_TRACE(std::to_string(sensor) + ' ' + std::to_string(running));
        uint32_t handle = 0;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
        double on = 1;
        ASSERT_EQ(vx_SetAutoParameter(handle, running, &on, nullptr), 0);
        const uint32_t before = camera->automatics.RunningInSensor();
        // A gain of 101 is out of range. It must be refused before it has any effect, so the
        // sensor's automatic keeps running.
        EXPECT_EQ(vx_SetHardwareGain(handle, 101, -1, -1, -1), VX_INVALID_PARAMETER);
        EXPECT_EQ(camera->automatics.RunningInSensor(), before);

        // Just the bit for gain goes; an automatic exposure in the sensor would keep running. If
        // the call is refused, no bit may change.
        const uint32_t after = refused ? before : before & ~uint32_t{VX_AUTO_SENSOR_SUPPORTS_GAIN};
        EXPECT_EQ(vx_SetHardwareGain(handle, 50, -1, -1, -1), refused ? VX_NOT_SUPPORTED : 0);
        EXPECT_EQ(camera->automatics.RunningInSensor(), after);
        if (!refused) { EXPECT_EQ(vx_SetHardwareGain(handle, VX_GAIN_QUERY, 0, 0, 0), 50); }

        // The same is tried a second time through the factors. The factor of gain 0 serves as the
        // smallest, and a successful call returns the factor that was set.
        ASSERT_EQ(vx_SetAutoParameter(handle, running, &on, nullptr), 0);
        const int min = vx_SetHWGainFactor(handle, VX_GAIN_FACTOR_GET_OF_GAIN, 0);
        EXPECT_EQ(vx_SetHWGainFactor(handle, VX_GAIN_FACTOR_SET, static_cast<uint32_t>(min)),
                  refused ? VX_FAILURE : min);
        EXPECT_EQ(camera->automatics.RunningInSensor(), after);
    }
}

TEST_F(Automatics, OfTheSensorStandStillWithoutSpeed)
{
    Start("Light=2 2 2\n");
    for (const int automatic : {VX_AUTO_SET_SENSOR_EXPOSURE, VX_AUTO_SET_SENSOR_GAIN}) {
        SCOPED_TRACE(automatic);
        ASSERT_EQ(vx_SetExposureTime(handle, 5, nullptr), 0);
        Take(1);
        const double manual = Brightness();
        ASSERT_EQ(Set(automatic, 1), 0);
        Take(60);
        const double reached = Brightness();
        EXPECT_GT(reached, 1.5 * manual);
        // At speed 0 the brightness must neither go on rising nor fall back to the manual value.
        ASSERT_EQ(Set(VX_AUTO_SET_SPEED, 0), 0);
        Take(2);
        EXPECT_NEAR(Brightness(), reached, 2);
        ASSERT_EQ(Set(VX_AUTO_SET_SPEED, 100) | Set(automatic, 0), 0);
    }
}

TEST_F(Automatics, PeakWhiteKeepsItsRecordWholeAndComesBackFromAFile)
{
    Start();
    VxPeakWhite peak{1, {130, 70, 100, 50}, 7, 15, 123, VX_PEAK_BLUE, 20, 2, VX_PEAK_LARGEST, 1, {}};
    ASSERT_EQ(Call(VX_AUTO_PEAK_SET, peak) | Call(VX_AUTO_PEAK_SET_MODE, VX_AUTO_ON), 0);
    const auto kept = Settings().automatics;
    // Each function spoils a fresh copy of the valid record in one way. An x of INT32_MAX would
    // overflow when the width of 100 is added to it.
    for (void (*spoil)(VxPeakWhite &) : std::initializer_list<void (*)(VxPeakWhite &)>{
             [](VxPeakWhite &bad) { bad.reference = 201; }, [](VxPeakWhite &bad) { bad.area.x = INT32_MAX; },
             [](VxPeakWhite &bad) { bad.channel = 3; }, [](VxPeakWhite &bad) { bad.skip = 1001; },
             [](VxPeakWhite &bad) { bad.shortest_exposure = 50, bad.longest_exposure = 100; }}) {
        VxPeakWhite bad = peak;
        spoil(bad);
        EXPECT_EQ(Call(VX_AUTO_PEAK_SET, bad), VX_INVALID_PARAMETER);
        EXPECT_TRUE(Settings().automatics == kept);
    }
    EXPECT_EQ(Call(VX_AUTO_PEAK_GET, std::array<uint8_t, 87>{1}), VX_INVALID_PARAMETER); // has no granularity

    const std::string file = folder + "/set.ini";
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
    // The picture moves from 128, 64 to 132, 58, that is by 4 and -6, and takes the area along
    // from 130, 70 to 134, 64.
    VxPoint place{132, 58};
    ASSERT_EQ(vx_AOI(handle, VX_AOI_MOVE, &place, sizeof place), 0);
    EXPECT_EQ(Settings().automatics.peakWhite.area, RectOf(134, 64, 100, 50)); // it moves along
    // Setting the position this way drops the area, though it would still lie within the picture.
    // Loading the file has to bring it back.
    ASSERT_EQ(vx_SetImagePos(handle, 124, 64), 0);
    EXPECT_FALSE(Settings().automatics.peakWhite.area);
    ASSERT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
    EXPECT_TRUE(Settings().automatics == kept);
    VxPeakWhite read{};
    read.version = 1;
    ASSERT_EQ(Call(VX_AUTO_PEAK_GET, read), 0);
    EXPECT_EQ(std::memcmp(&read, &peak, sizeof peak), 0);
    for (const double longest : {-1.0, 20.0}) { // the first must not keep the second out
        read.shortest_exposure = 0, read.longest_exposure = longest;
        EXPECT_EQ(Call(VX_AUTO_PEAK_SET, read), 0) << longest;
    }
}

using ThreadsAutomatics = Automatics;

TEST_F(ThreadsAutomatics, RegulateALivePictureWhileAllElseChanges)
{
    Start();
    uint32_t done = VX_EVENT_BRIGHTNESS_DONE;
    Watch(handle, done);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    const std::function<int(int)> changes[] = {
        [&](int i) { return Set(VX_AUTO_SET_EXPOSURE, 1) | Call(VX_AUTO_PEAK_SET_MODE, uint32_t(i % 3)); },
        [&](int i) { return Set(VX_AUTO_SET_WHITE_BALANCE, i % 3); },
        [&](int i) { return vx_SetImageAOI(handle, 4 * i, 0, width, height - i % 2 * 8); },
        [&](int i) {
            // Colour mode and trigger are changed after live capture was stopped; a single picture
            // is then waited for before capture starts again. The other threads keep calling
            // meanwhile.
            int codes = vx_StopLiveVideo(handle, VX_WAIT);
            codes |= vx_SetColorMode(handle, i % 2 ? VX_CM_BGR8_PACKED : VX_CM_RGB8_PACKED);
            for (const int trigger : {VX_TRIGGER_SOFTWARE, VX_TRIGGER_OFF})
                codes |= vx_SetExternalTrigger(handle, trigger);
            codes |= vx_FreezeVideo(handle, VX_WAIT);
            return codes | vx_CaptureVideo(handle, VX_WAIT);
        },
    };
    {
        // The threads join when this block ends, so the steps after it run alone.
        std::vector<std::jthread> threads;
        for (const auto &change : changes)
            threads.emplace_back([&] {
                for (int i = 0; i < 20; i++) EXPECT_EQ(change(i), 0) << &change - changes;
            });
    }
    ASSERT_EQ(Call(VX_AUTO_PEAK_SET_MODE, VX_AUTO_OFF) | vx_Event(handle, VX_EVENT_RESET, &done, sizeof done),
              0);
    // No picture is that bright, however long it has waited for its turn.
    ASSERT_EQ(vx_SetExposureTime(handle, 1, nullptr) | Set(VX_AUTO_SET_REFERENCE, 1000), 0);
    ASSERT_EQ(Set(VX_AUTO_SET_ONCE, 1) | Set(VX_AUTO_SET_EXPOSURE, 1), 0);
    ASSERT_EQ(Await(handle, done), 0);
    // The exposure has gone to the end of the room that 20 frames a second leave, which is at most
    // 1000 / 20 = 50 ms.
    EXPECT_GT(Settings().sensor.exposure, 45);
    EXPECT_EQ(Get(VX_AUTO_GET_EXPOSURE), 0);
}

TEST(AutomaticsMeter, PassesOverPicturesFromBeforeAChangeButNotForEver)
{
    uint8_t pixels[16] = {};
    Image picture;
    picture.pixels = pixels;
    picture.pitch = 4;
    picture.frame.area = RectOf(0, 0, 4, 4);
    picture.frame.colorMode = VX_CM_MONO8;
    autocontrol::Meter meter;
    meter.SetRequest({.skip = {0U}});
    const auto counts = [&](std::chrono::seconds age) {
        picture.frame.systemTime = oslib::FileTime(std::chrono::system_clock::now() - age);
        meter.Measure(picture, 0, {});
        return meter.Fetch()[autocontrol::Meter::brightness].has_value();
    };
    meter.AwaitNewPicture();
    EXPECT_FALSE(counts(std::chrono::hours(1)));
    EXPECT_TRUE(counts({}));
    meter.AwaitNewPicture();
    // A picture an hour old is refused at first, but the waiting ends after a while and old
    // pictures count again, so they can't hold up the automatics for good.
    EXPECT_TRUE(Soon([&] { return counts(std::chrono::hours(1)); }));
}

// Peak white before a wall, which turns white at once if it is evenly lit. Short exposures have finer steps
// than those around the place.
struct Wall {
    static constexpr double coarse = 0.037;
    double exposure;
    double shade = 0; // so much more light its darkest part needs
    autocontrol::PeakWhiteSearch search = {};

    // One picture and one step: from the exposure it works out what a meter would see, asks the
    // search and moves to the next lower exposure that the sensor can make.
    bool Moves(double turnsWhite)
    {
        using autocontrol::PeakWhite;
        const PeakWhite set;
        const auto stepAt = [](double time) { return time < 1 ? 0.001 : coarse; };
        // At an exposure of 6.4 and white at 6.43 this is about -0.005, so nothing is white. With
        // a shade of 0.2 and a tenth more light than needed, 0.1 / 0.2 = half of the wall is.
        const double more = exposure / turnsWhite - 1; // light than its brightest part needs
        const double white = more < 0 ? 0 : more < shade ? more / shade : 1;
        // This is the light for the wanted share, as a multiple of the light at which the first
        // white appears. Divided by the present light it says how much is lacking, and is held at
        // 1 when there is enough.
        const double enough = 1 + shade * set.reference / PeakWhite::all;
        const PeakWhite::Measurement seen{white * PeakWhite::all - set.reference,
                                          std::max(enough / (1 + more), 1.0)};
        const auto next = search.Step(set, exposure, seen, {0.03, 20, stepAt(exposure)});
        // The new exposure decides on the step, not the old one. A wish of 6.45 becomes 174 *
        // 0.037 = 6.438.
        const double step = stepAt(next.value_or(exposure));
        return next && std::exchange(exposure, std::floor(*next / step) * step) != exposure;
    }
};

TEST(AutomaticsPeakWhite, RestsJustBelowWhiteAlsoWhenTheLightHasChanged)
{
    constexpr double turnsWhite = 6.43;
    for (const double start : {0.317, 6.4, 19.0})
        for (const double before : {turnsWhite, 1.6, 4.5, 9.1, 18.0})
            for (const int pictures : {2, 5, 40}) {
                SCOPED_TRACE(testing::Message() << start << ' ' << before << ' ' << pictures);
                Wall wall{start};
                // The search first follows another light for 2, 5 or 40 pictures, so the change
                // may come while it is still searching or long after it has come to rest.
                for (int i = 0; i < pictures; i++) wall.Moves(before);
                for (int i = 0; i < 30; i++) wall.Moves(turnsWhite);
                EXPECT_FALSE(wall.Moves(turnsWhite));
                EXPECT_LT(wall.exposure, turnsWhite);
                // The steps around the place are 172 * 0.037 = 6.364, 6.401 and 6.438. The last is
                // beyond 6.43, so either of the first two is accepted.
                EXPECT_GT(wall.exposure, turnsWhite - 2 * Wall::coarse);
            }
}

TEST(AutomaticsPeakWhite, RestsUnderAFlickeringLamp)
{
    Wall wall{0.317, 0.2};
    int moves = 0;
    // The light swings by 3 percent. Moves stands before the comparison so that it runs in the
    // first 100 rounds too, in which the search may settle; the moves of the last 100 count.
    for (int i = 0; i < 200; i++) moves += wall.Moves(6.43 * (1 + 0.03 * std::sin(i))) && i >= 100;
    EXPECT_LT(moves, 10);
}

TEST(AutomaticsMeter, ReportsTheMeanOfARound)
{
    uint8_t pixels[16];
    Image picture;
    picture.pixels = pixels;
    picture.pitch = 4;
    picture.frame.area = RectOf(0, 0, 4, 4);
    picture.frame.colorMode = VX_CM_MONO8;
    autocontrol::Meter meter;
    meter.SetRequest({.skip = {0U}, .round = 3});
    for (const int first : {10, 70}) {
        for (const int grey : {first, first + 10, first + 50}) {
            // Before each of the three pictures nothing may be ready, also in the second round,
            // which shows that a result is handed out once.
            EXPECT_FALSE(meter.Fetch()[autocontrol::Meter::brightness]) << grey;
            std::ranges::fill(pixels, static_cast<uint8_t>(grey));
            meter.Measure(picture, 0, {});
        }
        // For 10, 20 and 60 the mean is 30, for 70, 80 and 120 it is 90, thus first + 20. Sums
        // carried over from the first round would spoil the second.
        EXPECT_NEAR(meter.Fetch()[autocontrol::Meter::brightness].value()[0], first + 20, 0.001);
    }
}

TEST(AutomaticsWindow, SamplesAllColorsOfRawPictures)
{
    // Two lines of red, green, green and blue; in the last mode the samples lie behind a byte of colour.
    const std::pair<uint32_t, std::vector<uint16_t>> cases[] = {
        {VX_CM_SENSOR_RAW12, {0x100, 0x200, 0x200, 0x300}},
        {VX_CM_SENSOR_RAW10, {0x040, 0x080, 0x080, 0x0C0}},
        {VX_CM_UYVY_BAYER_PACKED, {0x1080, 0x2080, 0x2080, 0x3080}}};
    for (const auto &[colorMode, cell] : cases) {
        constexpr size_t side = 16;
        std::vector<uint16_t> pixels(side * side);
        for (size_t i = 0; i < pixels.size(); i++) pixels[i] = cell[i / side % 2 * 2 + i % 2];
        Image picture;
        picture.pixels = reinterpret_cast<uint8_t *>(pixels.data());
        picture.pitch = 2 * side;
        picture.frame.area = RectOf(0, 0, side, side);
        picture.frame.colorMode = colorMode;
        // In 8 bits red, green and blue are 0x10, 0x20 and 0x30 in each mode, with the mean 0x20.
        // A sampler that kept to even columns would miss blue and come out too dark.
        EXPECT_EQ(Window(picture, {}).Sample().value().brightness, 0x20) << colorMode;
    }
}

TEST(AutomaticsWindow, ReadsEveryLayoutAndNothingOutside)
{
    struct Case {
        uint32_t colorMode;
        std::vector<uint8_t> pixel;
        std::array<double, 3> colors;
        int white; // the channel that is
    };
    // In the third row the bytes make 0x081F: blue has its five bits set, 31 * 8 = 248, and red is
    // 1 * 8 = 8. Blue thus counts as white although it comes out as 248.
    for (const auto &[colorMode, pixel, colors, white] : std::vector<Case>{
             {VX_CM_BGR8_PACKED, {10, 20, 255}, {255, 20, 10}, 0},
             {VX_CM_RGB_ORDER | VX_CM_BGRA8_PACKED, {10, 20, 255, 255}, {10, 20, 255}, 2},
             {VX_CM_BGR565_PACKED, {0x1F, 0x08}, {8, 0, 248}, 2},
             {VX_CM_BGR12_UNPACKED, {0, 1, 255, 255, 0, 2}, {32, 255, 16}, 1}, // with bits beyond the twelve
             {VX_CM_SENSOR_RAW8, {255}, {255, 255, 255}, 0},
         }) {
        constexpr int width = 101, height = 5;
        std::vector<uint8_t> pixels;
        for (int i = 0; i < width * height; i++) pixels.insert(pixels.end(), pixel.begin(), pixel.end());
        // The memory is to end with the last pixel, so that a memory checker notices a read beyond
        // it.
        pixels.shrink_to_fit();
        Image picture;
        picture.pixels = pixels.data();
        picture.pitch = width * pixel.size();
        picture.frame.area = RectOf(64, 32, width, height);
        picture.frame.colorMode = colorMode;

        // Clipped to the picture, the window runs from 66 to 165 and keeps the five lines, which
        // makes 99 * 5 = 495 pixels.
        const Window clipped(picture, RectOf(66, 30, 500, 500));
        EXPECT_EQ(clipped.Sample().value().colors, colors) << colorMode;
        EXPECT_EQ(clipped.CountWhite(white), 99U * height) << colorMode;
        EXPECT_EQ(clipped.CountWhite(Window::mean), pixel.size() == 1 ? 99U * height : 0) << colorMode;
        std::vector<uint32_t> bins(clipped.Largest() + 1);
        clipped.Count(white, bins);
        EXPECT_EQ(bins.back(), 99U * height) << colorMode;
        // Turned round, white falls into the lowest bin and black becomes white. Channel 1 is 0 in
        // just one row, so there it counts fully.
        const Window negative(picture, RectOf(66, 30, 500, 500), {.negative = true, .fullLight = {}});
        negative.Count(white, bins);
        EXPECT_EQ(bins.front(), 99U * height) << colorMode;
        EXPECT_EQ(negative.CountWhite(white), 0U) << colorMode;
        EXPECT_EQ(negative.CountWhite(1), colors[1] == 0 ? 99U * height : 0) << colorMode;
        // This window ends at 64, 32, where the picture begins: they touch at a corner but share
        // no pixel.
        EXPECT_FALSE(Window(picture, RectOf(0, 0, 64, 32)).Sample());
    }
}

} // namespace
