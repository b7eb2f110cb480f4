// The Aptina 1590 on both of its links.
#include "api/call.h"
#include "core/library.h"
#include "device/hotpixels/places.h"
#include "devicedriver/simulation/places.h"
#include "sensorbench.h"
#include "simulatedcameras.h"

using namespace sensor;
using namespace devicedriver;

namespace {

// Checks one sensor on two kinds of board against a simulated chip. Tests with a Bench drive the
// sensor class directly and compare its times, registers and places with those the chip works out
// for itself. Tests with AptinaCamera go through the whole library and also look at the pixels
// that arrive. A Bench opens its sensor while it is constructed, but an AptinaCamera has neither
// handle nor camera until the test calls Open.
constexpr BoardFacts lvds{.type = 0x60, .abilities = 0x802, .fullRateLink = true, .extendedLogic = true};
constexpr BoardFacts mipi{.type = 0x62, .abilities = 0x802, .secondLink = true};

// A chip that may answer at its other address.
struct OtherAddress final : DriverBetween {
    using DriverBetween::DriverBetween;
    // Flips the lowest bit of the device address in each register message when moved is set, so
    // the chip answers only to a driver that also tries the address beside the usual one. Other
    // requests pass unchanged.
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        if (static_cast<Request>(code) == Request::RegisterMessage)
            reinterpret_cast<RegisterMessageHeader *>(buffer.data())->bus.device ^= moved;
        return DriverBetween::IoControl(code, buffer);
    }
    bool moved = false;
};

struct Watcher : Camera {
    using Camera::Camera;
    // Keeps the latest origin the sensor reports, which the test of hot pixels needs to get from
    // the chip back to the picture.
    void SetOrigin(const Origin &next) override { origin = next; }
    Origin origin;
};

struct Bench : SensorBench<Watcher, OtherAddress> {
    // The comma sets moved before Open runs, as opening already talks to the chip. base is bound
    // to what Open returns.
    explicit Bench(const BoardFacts &facts, bool otherAddress = false)
        : SensorBench(547, facts), base((between.moved = otherAddress, Open()))
    {
    }
    std::vector<uint32_t> Read(std::initializer_list<uint32_t> addresses)
    {
        std::vector<uint32_t> words;
        for (const uint32_t address : addresses) words.push_back(base.Registers().ReadChipRegister(address));
        return words;
    }
    // The chip derives its times from its own registers, so a wrong register shows even where the
    // library's figures agree with each other. Its times are in seconds: an exposure of 0.05 there
    // must be 50 here.
    void ExpectChipToAgree()
    {
        const simulation::Readout chip = simulated->GetReadout();
        EXPECT_TRUE(chip.awake);
        EXPECT_NEAR(chip.frameTime * base.GetFrameRate(), 1, 1e-9);
        EXPECT_NEAR(1000 * chip.exposure, base.GetExposure(), 1e-6);
    }

    CSensorBase &base;
};
using Words = std::vector<uint32_t>;

TEST(AptinaChip, RunsAtEachClockAsTheLibraryReports)
{
    // The list of clocks depends on board, colour mode and bit depth together, so each row names
    // all three with the clocks expected.
    constexpr struct {
        BoardFacts facts;
        uint32_t colorMode, depth;
        size_t count;
        uint32_t standard, fastest, linkControl;
    } rows[] = {{lvds, VX_CM_BGR8_PACKED, 2, 47, 144, 432, 0x122120},
                {lvds, VX_CM_MONO12, 2, 41, 144, 384, 0x112110},
                {lvds, VX_CM_MONO12, 4, 34, 144, 328, 0x112210},
                {mipi, VX_CM_BGR8_PACKED, 0, 9, 140, 260, 0},
                {mipi, VX_CM_MONO12, 0, 3, 144, 144, 0}};
    for (const auto &row : rows) {
        Bench bench(row.facts);
        // The state after opening, checked before a clock is set.
        EXPECT_NEAR(bench.base.GetFrameRate(), 5, 0.001);
        EXPECT_NEAR(bench.base.GetExposure(), 50, 0.02);
        bench.camera.colorMode = row.colorMode;
        // The field alone tells the sensor nothing; this call makes it take up the new mode.
        bench.base.OnColorMode();
        bench.base.Set(Prop::BitDepth, row.depth);
        const Clocks clocks = bench.base.Chip().PixelClocks();
        EXPECT_EQ(std::tuple(clocks.list.size(), clocks.standard, clocks.max),
                  std::tuple(row.count, row.standard, row.fastest));
        for (const uint32_t mhz : clocks.list) {
            SCOPED_TRACE(mhz);
            bench.base.SetPixelClock(mhz);
            bench.ExpectChipToAgree();
        }
        // The lowest two bits are left out of the comparison, so 0x122123 would pass as 0x122120.
        EXPECT_EQ(bench.driver.ReadConfigRegister(0x123) & ~3u, row.linkControl);
    }
}

TEST(AptinaChip, HasItsWindowAndGainsInItsRegisters)
{
    Bench wide(lvds, true), small(mipi);
    // The window starts 8 beyond the place asked for, in both directions: 1000 gives 1008 and 500
    // gives 508.
    wide.base.SetAoi(RectOf(1000, 500, 1920, 1080));
    EXPECT_EQ(wide.Read({0x346, 0x344, 0x34A, 0x348, 0x34C, 0x34E}),
              Words({508, 1008, 1588, 2943, 1938, 1080}));
    // Mirroring moves both ends of the columns down by 18, from 1008 to 990 and from 2943 to 2925,
    // and the width stays the same.
    wide.base.SetMirror(VX_MIRROR_LEFT_RIGHT);
    EXPECT_EQ(wide.Read({0x344, 0x348, 0x34C, 0x3040}), Words({990, 2925, 1938, 0x4041}));
    small.base.SetAoi(RectOf(0, 0, 1920, 1080));
    // Columns 8 to 1939 are 1932, which is the 1920 asked for, 1 of padding before them and 11
    // after.
    EXPECT_EQ(small.Read({0x344, 0x348, 0x34C}), Words({8, 1939, 1932}));
    EXPECT_EQ(small.camera.picture.padding, (formats::LinePadding{1, 11}));

    for (const auto &[gain, word] :
         {std::pair(1, 0x2301u), {2, 0x2391}, {10, 0x20F9}, {50, 0x2143}, {92, 0x27FB}}) {
        small.base.SetHardwareGain({.master = gain});
        // The master gain must reach both registers with the same word.
        EXPECT_EQ(small.Read({0x305E, 0x3058}), Words({word, word}));
    }
    small.base.SetHardwareGain({.red = 100});
    EXPECT_EQ(small.Read({0x305A})[0], 0x8001u);
    wide.base.SetHardwareGain({.master = 100, .red = 100});
    EXPECT_EQ(wide.Read({0x305E, 0x3F1A}), Words({0x4004, 0x1919}));

    // Board or chip applies the colour gains, never both.
    for (const bool byBoard : {false, true}) {
        // Moves the red gain of 4 from one side to the other. The other side must go back to 1, or
        // the two would multiply to 16.
        wide.base.Registers().WriteChipRegister(0x8001, byBoard);
        EXPECT_EQ(wide.simulated->ColorGains()[0], byBoard ? 4 : 1);
        EXPECT_NEAR(wide.simulated->GetReadout().colorGains[0], byBoard ? 1 : 4, 0.01);
    }
    // A write here selects a pixel clock instead of setting a register of the chip.
    wide.base.Registers().WriteChipRegister(0x8301, 4);
    EXPECT_EQ(wide.base.Chip().PixelClock(), 124u);
    // None of these commands may leave the chip with times other than those the library reports.
    for (const uint32_t command : {0x8901, 0x8902, 0x8903, 0x8999}) {
        wide.base.Registers().WriteChipRegister(command, 0);
        wide.ExpectChipToAgree();
    }
    // An address that can't be read must end in an error, not in a made-up value.
    EXPECT_EQ(CodeOf([&] { wide.Read({0x8006}); }), error::invalidParameter);
}

// Goes there and back: the simulation tells which place on the chip a picture point comes from,
// and the library must turn that place into the same point. Each combination of board, mirror and
// reduction gets a new bench, so nothing is carried over.
TEST(AptinaChip, PutsHotPixelsWhereTheLibraryLooksForThem)
{
    for (const BoardFacts &facts : {lvds, mipi})
        for (const uint32_t mirror : {0u, uint32_t{VX_MIRROR_LEFT_RIGHT}})
            for (const auto &[binning, subsampling] : {std::pair(0u, 0u), {3, 0}, {0, 3}, {0, 12}}) {
                SCOPED_TRACE(testing::Message()
                             << +facts.type << ' ' << mirror << ' ' << binning << subsampling);
                Bench bench(facts);
                bench.base.SetBinning({binning});
                bench.base.SetSubsampling({subsampling});
                bench.base.SetMirror(mirror);
                // Set last, so that the origin and the padding read below belong to the final
                // geometry.
                bench.base.SetAoi(RectOf(16, 8, 328, 240));
                const simulation::Places places(bench.simulated->GetReadout(),
                                                {328, 240, 16, 8, 328, 8, 1, 1}, true);
                // The chip sends these columns ahead of the picture, so picture column x is its
                // column x + before.
                const int before = bench.camera.picture.padding.before;
                // Four neighbours take in even and odd columns, which differ in colour.
                for (uint16_t x = 40; x < 44; x++) {
                    const auto repairs = hotpixels::RepairsOf(
                        {{uint16_t(places.columns[x + before]), uint16_t(places.rows[x])}},
                        bench.camera.origin);
                    ASSERT_EQ(repairs.size(), 1u);
                    const auto &[place, left, right] = repairs[0];
                    EXPECT_EQ(std::pair(place.x, place.y), std::pair(x, x));
                }
            }
}

class AptinaCamera : public SimulatedCameras {
protected:
    // A test calls this first. A failed assertion in here ends only this function, not the test
    // that called it.
    void Open(const std::string &board, const std::string &settings = "", const std::string &picture = "ramp")
    {
        Connect("[Camera1]\nSensor=547\nPace=free\nPicture=" + picture + "\nBoard=" + board + "\n");
        // Written before the camera is opened, so that the settings are there when it starts.
        std::ofstream(folder + "/settings.ini") << "[Parameters]\n" << settings;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    }
    void TearDown() override { vx_ExitCamera(handle); }
    int SetFlash(uint32_t mode) { return vx_IO(handle, VX_IO_SET_FLASH_MODE, &mode, sizeof mode); }
    // Tells by its return code alone whether the board has this output; the values are dropped.
    int AskPwm()
    {
        VxPwm pwm;
        return vx_IO(handle, VX_IO_GET_PWM, &pwm, sizeof pwm);
    }
    uint32_t Read(uint32_t address) { return camera->Sensor().Registers().ReadChipRegister(address); }

    std::shared_ptr<CDevice> camera;
};

TEST_F(AptinaCamera, HidesThePaddingThatChangesWithAreaAndClock)
{
    Open("0x62");
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    const Image image = camera->images.Allocate(328, 240, 8);
    camera->images.AddToSequence(image.id);
    const auto expectRamp = [&](uint32_t padding, int factor) {
        EXPECT_EQ(camera->Sensor().GetPicture().padding, (formats::LinePadding{1, padding - 1}));
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        EXPECT_EQ(uint8_t(image.pixels[200 * image.pitch + 318] - image.pixels[0]),
                  uint8_t((318 + 2 * 200) * factor));
    };
    camera->Sensor().SetAoi(RectOf(8, 0, 328, 240));
    expectRamp(8, 1);
    // Subsampling skips pixels, so the ramp climbs twice as fast and the factor becomes 2.
    camera->Sensor().SetSubsampling({3});
    camera->Sensor().SetAoi(RectOf(8, 0, 324, 240));
    expectRamp(4, 2);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    // Changes the clock during live capture, which must still run afterwards, now with 12 columns
    // of padding in place of 4.
    ASSERT_EQ(vx_SetPixelClock(handle, 220), 0);
    EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1);
    // Live capture must end before expectRamp takes single pictures.
    camera->capture.StopCapture();
    expectRamp(12, 2);
}

class AptinaLinks : public AptinaCamera, public testing::WithParamInterface<const char *> {};

TEST_P(AptinaLinks, KeepTheColorsInTheirPlaces)
{
    constexpr uint32_t colorBars = 0x400;
    Open(GetParam(), "", "white");
    // Raw pixels of 10 bits come in words of 16.
    const Image image = camera->images.Allocate(320, 240, 16);
    camera->images.AddToSequence(image.id);
    camera->Sensor().SetAoi(RectOf(8, 0, 320, 240));
    camera->Sensor().SetExposure(2);
    // Takes a new picture and reads one cell of the colour pattern, which starts with red at an
    // even column. The pitch counts bytes, so it is added before the cast.
    const auto cellAt = [&](int x) { // red, green, blue
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        const auto *upper = reinterpret_cast<const uint16_t *>(image.pixels),
                   *lower = reinterpret_cast<const uint16_t *>(image.pixels + image.pitch);
        return std::array{upper[x], upper[x + 1], lower[x + 1]};
    };
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW10), 0);
    for (const uint32_t mirror : {0u, uint32_t{VX_MIRROR_LEFT_RIGHT}}) {
        camera->Sensor().SetMirror(mirror);
        // Turns off the bars that the round before has left on.
        camera->Sensor().SetSensorTestImage(0, 0);
        const auto [red, green, blue] = cellAt(0);
        // White must be neither dark nor at the limit of 1023, where equal colours would prove
        // nothing.
        EXPECT_TRUE(green > 100 && green < 1000) << green;
        // Allows two percent: 10 for a green of 500.
        EXPECT_NEAR(red, green, green / 50);
        EXPECT_NEAR(blue, green, green / 50);
        camera->Sensor().SetSensorTestImage(colorBars, 0);
        // Column 220 lies in a pure red bar with and without mirroring, so swapped colours or a
        // shift by one column show at once.
        EXPECT_EQ(cellAt(220), (std::array<uint16_t, 3>{1023, 0, 0}));
    }
}
INSTANTIATE_TEST_SUITE_P(, AptinaLinks, testing::Values("0x60", "0x62"));

TEST_F(AptinaCamera, DrivesTheFlashOfASmallBoard)
{
    Open("0x62");
    EXPECT_EQ(AskPwm(), VX_NOT_SUPPORTED);
    ASSERT_EQ(SetFlash(VX_FLASH_FREE_RUN_LOW), 0);
    EXPECT_EQ(std::pair(Read(0x3046), Read(0x3048)), std::pair(0x2080u, 0x3FFu));
    ASSERT_EQ(SetFlash(VX_FLASH_FREE_RUN_HIGH), 0);
    ASSERT_EQ(vx_SetFlashDelay(handle, 0, 1000), 0);
    // The flash time is counted in units that depend on the clock, so a new clock must rewrite the
    // register though nobody sets the time again.
    ASSERT_EQ(vx_SetPixelClock(handle, 100), 0);
    EXPECT_EQ(std::pair(Read(0x3046), Read(0x3048)), std::pair(0x2010u, 49u));
}

TEST_F(AptinaCamera, HasLongExposureOrGlobalShutterOnALargeBoard)
{
    // The setting must be there on opening, as the long exposure used below depends on it.
    Open("0x60", "Mtp001LongExpSupport=1\n");
    EXPECT_EQ(AskPwm(), 0);
    EXPECT_EQ(SetFlash(VX_FLASH_FREE_RUN_LOW), VX_NOT_SUPPORTED);
    double degrees = 0;
    EXPECT_EQ(vx_DeviceFeature(handle, VX_FEATURE_GET_TEMPERATURE, &degrees, sizeof degrees), 0);
    EXPECT_NEAR(degrees, 40, 0.1);
    EXPECT_EQ(Read(0x31E0), 0x741u);
    EXPECT_EQ(vx_HotPixel(handle, VX_HOTPIXEL_NOT_BY_SENSOR, nullptr, 0), 0);
    // Once the library is told that the sensor shall not correct hot pixels, the chip's register
    // must change too.
    EXPECT_EQ(Read(0x31E0), 0x81u);

    CSensorBase &sensor = camera->Sensor();
    sensor.SetPixelClock(100);
    sensor.Set(Prop::LongExposure, 1);
    // A line of 10000 clocks at 100 MHz takes 100 microseconds, and 10002 of them make 1000.2 ms.
    EXPECT_DOUBLE_EQ(sensor.SetExposure(1000), 1000.2);
    EXPECT_EQ(std::pair(Read(0x342), Read(0x202)), std::pair(10000u, 10002u));
    // Refused while long exposure is on, so that is switched off before the next attempt.
    EXPECT_EQ(vx_SetGlobalShutter(handle, 1), VX_NOT_SUPPORTED);
    sensor.Set(Prop::LongExposure, 0);
    // Set while it is still allowed. The global shutter with a trigger must then drop it: the
    // query gives 0, a new delay is refused, and only 0 is taken.
    ASSERT_EQ(vx_SetTriggerDelay(handle, 100), 0);
    ASSERT_EQ(vx_SetGlobalShutter(handle, 1), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    EXPECT_EQ(Read(0x3158), 0x1000u);
    EXPECT_EQ(vx_SetTriggerDelay(handle, VX_QUERY), 0);
    EXPECT_EQ(vx_SetTriggerDelay(handle, 100), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetTriggerDelay(handle, 0), 0);
    const std::string file = folder + "/set.ini";
    // Loads a set that asks for both a global shutter and a delay of 100, and returns the delay
    // that came out of it.
    const auto delayWith = [&](int global) { // in a loaded set
        std::ofstream(file) << "[Timing]\nGlobal shutter=" << global
                            << "\n[Trigger and Flash]\nTrigger mode=8\nTrigger delay=100\n";
        EXPECT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
        return vx_SetTriggerDelay(handle, VX_QUERY);
    };
    // Goes back and forth, as the result must not depend on the shutter that was set before the
    // load.
    for (const int global : {1, 0, 1}) EXPECT_EQ(delayWith(global), global ? 0 : 100);
    for (const double requested : {5, 200}) {
        // Starts at 1, so the 0 expected below can only come from the call.
        uint32_t delay = 1, duration = 0;
        const double exposure = sensor.SetExposure(requested);
        EXPECT_EQ(vx_GetGlobalFlashDelays(handle, &delay, &duration), 0);
        // The flash covers the whole exposure, given in whole microseconds: 5 ms would be 5000.
        EXPECT_EQ(std::pair(delay, duration), std::pair(0u, static_cast<uint32_t>(1000 * exposure)));
    }
}

} // namespace
