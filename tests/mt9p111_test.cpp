// The MT9P111: as applications see it, and what passes between the library and the chip.
#include "devicedriver/simulation/driver.h"
#include "modulecamera.h"
#include "sensorbench.h"
#include <cmath>
#include <deque>

namespace {

using Weights = std::array<uint32_t, 25>;

// The sensor id is taken up by Open(), not by the constructor, so a test can put another into
// sensorId as long as it does so before opening.
struct Mt9p111 : ModuleCamera {
    Mt9p111() : ModuleCamera(523) {}
};

TEST_F(Mt9p111, OpensAsAModuleWithoutTriggersFlashAndGamma)
{
    Open();
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET).height, 720);
    EXPECT_EQ(Get(vx_ImageFormat, VX_IMAGE_FORMAT_GET_COUNT), 10);
    EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 1024, 768), CodeFor(error::invalidImageSize));
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_QUERY_SUPPORTED), 0);
    EXPECT_EQ(Get(vx_IO, VX_IO_GET_FLASH_LINES), 0);
    EXPECT_EQ(Set(vx_Gamma, VX_GAMMA_SET, 160), CodeFor(error::notSupported));
    const std::string file = folder + "/set.ini";
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
    // The temporary stream is closed at the end of this statement, so the added line is in the
    // file before it is loaded. The load has to succeed although it asks for a gamma of 2, and the
    // curve has to stay at 1.
    std::ofstream(file, std::ios::app) << "[Parameters]\nGamma=2\n";
    EXPECT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
    const auto settings = CLibrary::Instance().GetDevice(static_cast<int>(handle))->GetSettings();
    EXPECT_EQ(settings.curve.gamma, 1);
    EXPECT_EQ(vx_SetBinning(handle, VX_REDUCTION_QUERY_SUPPORTED), 0);
    EXPECT_EQ(vx_SetBinning(handle, 3), VX_NOT_SUPPORTED);
    EXPECT_EQ(Set(vx_ColorTemperature, VX_COLOR_TEMPERATURE_GET, 0), CodeFor(error::notSupported));
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_CONTINUOUS), 1);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_POSITION), 180);
    EXPECT_NEAR(Get<double>(vx_DeviceFeature, VX_FEATURE_GET_TEMPERATURE), 39.8, 0.05);
    EXPECT_EQ(Auto(VX_AUTO_SET_SENSOR_GAIN, 1), CodeFor(error::notSupported));

    // Zoom is kept in hundredths, so 1.236 reads back as 1.24. The change of image format in
    // between must not reset it.
    ASSERT_EQ(Set(vx_Zoom, VX_ZOOM_SET, 1.236), 0);
    ASSERT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, 13), 0);
    EXPECT_EQ(Get<double>(vx_Zoom, VX_ZOOM_GET), 1.24);
    // The range runs from 1 to 4. NaN has its own place here because each comparison with it is
    // false: a check for "too small or too large" would let it through.
    for (const double refused : {0.99, 4.01, std::nan("")})
        EXPECT_EQ(Set(vx_Zoom, VX_ZOOM_SET, refused), VX_INVALID_PARAMETER);
    // Without colour conversion to BGR there is no zoom: changing to this mode puts it back to 1,
    // and setting it is then refused as denied, not as an invalid value.
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    EXPECT_EQ(Get<double>(vx_Zoom, VX_ZOOM_GET), 1);
    EXPECT_EQ(Set(vx_Zoom, VX_ZOOM_SET, 2.0), CodeFor(error::accessDenied));
}

TEST_F(Mt9p111, ItsSisterHasNoPresets)
{
    // This has to come before Open(), which makes the sensor from the id.
    sensorId = 522;
    Open();
    EXPECT_EQ(Set(vx_ColorTemperature, VX_COLOR_TEMPERATURE_SET_PRESET, 8), CodeFor(error::notSupported));
}

TEST_F(Mt9p111, AllKindsOfFramesShowTheSameScene)
{
    OpenAndKeepPicture(9);
    // A black picture would agree with any other black picture, so the comparisons below mean
    // something only if the kept one is bright enough.
    EXPECT_GT(MeanOf(1), 60);

    for (const uint32_t mode : {VX_CM_MONO8, VX_CM_SENSOR_RAW8, VX_CM_BGR565_PACKED, VX_CM_BGR5_PACKED}) {
        SCOPED_TRACE(mode);
        const bool words = mode == VX_CM_BGR565_PACKED || mode == VX_CM_BGR5_PACKED;
        ASSERT_EQ(vx_SetColorMode(handle, mode), 0);
        // The memory is allocated anew for each mode because the size of a pixel differs. The
        // lambda below finds a pixel at (y * width + x) times one or two bytes, which relies on
        // lines without padding.
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, words ? 16 : 8, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
        Take();
        // Gives the signed difference between the new frame and the kept BGR picture at one place.
        // The coordinates are copies, so rounding them down for the raw mode, as from (37, 21) to
        // (36, 20), doesn't disturb the caller.
        const auto off = [&](int x, int y) {
            if (mode == VX_CM_SENSOR_RAW8) x &= ~1, y &= ~1; // the red pixel of this group of four
            const auto *at = reinterpret_cast<uint8_t *>(pixels) + (y * width + x) * (1 + words);
            // The weights for blue, green and red add up to 256, so white stays 255. A kept pixel
            // of 100, 200, 50 gives (2900 + 30000 + 3850) / 256 = 143.
            if (mode == VX_CM_MONO8)
                return *at - (29 * Kept(x, y, 0) + 150 * Kept(x, y, 1) + 77 * Kept(x, y, 2)) / 256;
            // Red sits in the upper byte of a word. With five bits for green it starts one bit
            // lower, so it is shifted up first: 0x7C becomes 0xF8. With six bits for green it is
            // at the top already, and the mask just removes the green below it.
            const int red = !words ? *at : mode == VX_CM_BGR5_PACKED ? at[1] << 1 & 0xF8 : at[1] & 0xF8;
            return red - Kept(x, y, 2);
        };
        // The absolute value keeps errors of opposite sign from cancelling. Five bits of red lose
        // up to 7 of 255, hence the wider limit for modes other than grey.
        EXPECT_LT(Mean([&](int x, int y) { return std::abs(off(x, y)); }), mode == VX_CM_MONO8 ? 1 : 9);
    }
}

TEST_F(Mt9p111, PictureFollowsItsSettings)
{
    OpenAndKeepPicture();

    // The chip's command for mirroring must leave effect and exposure as they are.
    ASSERT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_EFFECT, VX_EFFECT_NEGATIVE), 0);
    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_LEFT_RIGHT), 0);
    // Mirrored and negative at once: column 0 has to show 255 minus the kept last column. If the
    // mirror command had cleared the effect, the picture would be mirrored but positive.
    EXPECT_LT(Differs([&](int x, int y) { return 255 - Kept(width - 1 - x, y); }), 4);
    ASSERT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_EFFECT, VX_EFFECT_NONE), 0);
    // Effect and mirror are taken back first, so that the zoomed picture can be compared with the
    // kept one directly.
    ASSERT_EQ(vx_SetRopEffect(handle, 0), 0);
    ASSERT_EQ(Set(vx_Zoom, VX_ZOOM_SET, 2.0), 0);
    // Zoom 2 shows the middle half: x = 0 comes from width / 4, and the last column from just
    // below three quarters. Two neighbours share one kept pixel here, so the limit is looser than
    // for the mirror.
    EXPECT_LT(Differs([&](int x, int y) { return Kept(width / 4 + x / 2, height / 4 + y / 2); }), 10);
    ASSERT_EQ(Set(vx_Saturation, VX_LEVEL_SET, -100), 0);
    Take();
    // Without saturation blue and red have to be equal on average. The picture needn't match the
    // kept one, as the zoom is still on.
    EXPECT_NEAR(MeanOf(0), MeanOf(2), 1);
}

TEST_F(Mt9p111, WhatItsAutomaticsReachStays)
{
    OpenForPictures("Light=0.6 0.5 0.4\n");
    Take();
    // The first frame is taken before the automatics have had time to work, and is the measure for
    // what they add: from 50 the green mean has to rise above 60.
    const double dark = MeanOf(1);
    Take(5);
    const Color reached{int(MeanOf(0)), int(MeanOf(1)), int(MeanOf(2))};
    EXPECT_GT(reached[1], dark * 1.2);
    // The clock changes while the automatics are still on, and then they are switched off. If a
    // number of lines were kept instead of a time, the longer lines would make the next picture
    // brighter than the reached one.
    ASSERT_EQ(vx_SetPixelClock(handle, 18), 0); // longer lines
    ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, 0), 0);
    ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_WHITE_BALANCE, 0), 0);
    // The gain that the automatics found has to be readable once they are off, since it goes on
    // being used.
    EXPECT_GT(vx_SetHardwareGain(handle, VX_GAIN_QUERY, -1, -1, -1), 5);
    Take();
    for (const int color : {0, 1, 2}) EXPECT_NEAR(MeanOf(color), reached[color], 8);
    // The offsets have to act even though automatic white balance is off: red must rise and blue
    // must fall, each by more than 10.
    ASSERT_EQ(Auto(VX_AUTO_SET_WHITE_BALANCE_OFFSETS, 121, 34), 0);
    Take();
    EXPECT_GT(MeanOf(2), reached[2] + 10);
    EXPECT_LT(MeanOf(0), reached[0] - 10);
}

TEST_F(Mt9p111, ParameterSetsKeepItsSettings)
{
    Open();
    // The 21 weights not named are 0. The 7 reads back as 0 further down, while 33, 50 and 66 come
    // back unchanged.
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_ZONES, Weights{50, 66, 7, 33}), 0);
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_WINDOW, VxRect{10, 20, 100, 0}), 0);
    ASSERT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_NOISE_REDUCTION, 0), 0);
    ASSERT_EQ(Auto(VX_AUTO_SET_BACKLIGHT_COMPENSATION, 1), 0);
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    // A copy, since the settings themselves are changed by the reset below.
    const auto before = camera->Sensor().GetSettings();
    std::u16string path = std::filesystem::path(folder + "/set.ini").u16string();
    for (const auto &[save, load] : {std::pair(VX_PARAMETERS_SAVE_FILE, VX_PARAMETERS_LOAD_FILE),
                                     {VX_PARAMETERS_SAVE_TO_CAMERA, VX_PARAMETERS_LOAD_FROM_CAMERA}}) {
        SCOPED_TRACE(save);
        ASSERT_EQ(vx_ParameterSet(handle, save, path.data(), 0), 0);
        // The reset makes sure that the load has something to bring back. Zone 6, the second in
        // the second row, was set to 0 above, so 66 there shows that the defaults have returned.
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        EXPECT_EQ(Get<Weights>(vx_Focus, VX_FOCUS_GET_ZONES)[6], 66U);
        ASSERT_EQ(vx_ParameterSet(handle, load, path.data(), 0), 0);
        EXPECT_TRUE(camera->Sensor().GetSettings().module == before.module);
        EXPECT_EQ(Get<Weights>(vx_Focus, VX_FOCUS_GET_ZONES), (Weights{50, 66, 0, 33}));
    }
    // Positions end at 255, and the window is 100 wide: 255 - 100 = 155. For the same reason x =
    // 256 is refused even with a width of 0.
    EXPECT_EQ(Get<VxPoint>(vx_Focus, VX_FOCUS_GET_WINDOW_POSITION_MAX).x, 155);
    EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_WINDOW, VxRect{256, 0, 0, 0}), VX_INVALID_PARAMETER);
}

TEST_F(Mt9p111, TakesRecordsOfAnySizeAndContent)
{
    Open();
    for (const Function function : {vx_Focus, vx_Zoom, vx_DeviceFeature})
        for (uint32_t command = 0; command < 70; command++)
            for (const uint32_t size : {0, 1, 4, 8, 15, 16, 24, 100}) {
                // The record is exactly as long as announced, so a memory checker can notice an
                // access behind it. Filled with 0xFF it holds -1 for an int and NaN for a double.
                // The results are ignored: what counts is that 1680 calls do no harm.
                std::vector<uint8_t> record(size, 0xFF);
                function(handle, command, record.data(), size);
            }
    // None of those values may have got into the settings: window, zoom and quality are still the
    // ones from the opening.
    EXPECT_EQ(Get<VxRect>(vx_Focus, VX_FOCUS_GET_WINDOW).width, 191);
    EXPECT_EQ(Get<double>(vx_Zoom, VX_ZOOM_GET), 1);
    EXPECT_EQ(Get(vx_DeviceFeature, VX_FEATURE_GET_JPEG_QUALITY), 2);
}

using ThreadsMt9p111 = Mt9p111;

TEST_F(ThreadsMt9p111, SingleSearchEndsAtTheSharpPlace)
{
    Open();
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 240), 0);
    // The watch starts before the search, otherwise a quick end could come unnoticed and the wait
    // would time out.
    Watch(handle, VX_EVENT_FOCUS_ENDED);
    ASSERT_EQ(vx_Focus(handle, VX_FOCUS_START_ONCE, nullptr, 0), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED), 0);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_STATE), VX_FOCUS_FOUND);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_POSITION), 180);
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 112), 0);
    ASSERT_EQ(vx_Focus(handle, VX_FOCUS_START_ONCE, nullptr, 0),
              0); // the camera is closed during this search
}

// ---- The sensor alone

using namespace devicedriver;

// Counts the requests. It can make a register read as 0, and a search last until it is ended.
struct Spy : DriverBetween {
    using DriverBetween::DriverBetween;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        requests++;
        // The chip gets the request first, and the answer is altered afterwards. So the simulation
        // keeps its true state, and only the library is deceived.
        const Status status = DriverBetween::IoControl(code, buffer);
        // For other requests the buffer holds something else, so it must not be read as a register
        // block.
        if (static_cast<Request>(code) != Request::SensorRegisters) return status;
        auto &block = *reinterpret_cast<RegisterBlock *>(buffer.data());
        if (block.address == mute) std::ranges::fill(block.data, 0);
        // A write is remembered, and reads return what was written last. So a started search seems
        // to run until a 0 is written, whatever the chip has found meanwhile.
        if (slow && block.address == 0xB006) {
            if (block.operation == operation::write)
                searching = block.data[0];
            else
                block.data[0] = searching, looks++;
        }
        return status;
    }
    // The -1 is no register's address, so nothing is muted at first.
    int requests = 0, mute = -1, looks = 0;
    bool slow = false, searching = false;
};

// A camera whose tasks wait until the test runs them.
struct ModuleBoard : Camera {
    using Camera::Camera;
    uint32_t Converter() const override { return converter; }
    // The number that comes with the task is dropped. Tasks run in the order of their posting and
    // without waiting, which lets a test go through a long search at once.
    void Post(uint32_t, std::function<void()> task) override { tasks.push_back(std::move(task)); }
    void OnFocusEnded() override { ended++; }

    uint32_t converter = VX_CONVERTER_JPEG;
    std::deque<std::function<void()>> tasks;
    int ended = 0;
};

struct Mt9p111Chip : testing::Test, SensorBench<ModuleBoard, Spy> {
    Mt9p111Chip() : SensorBench(523, {.type = 0x40}) {}
    // Reads the chip itself and not what the sensor class remembers, so a test sees what has
    // really arrived there.
    uint32_t Word(uint16_t address)
    {
        return sensor::Wiring{sensor::Wiring::Transport::I2c, sensor::I2cBus(0x3C, 2, 1)}.Read(driver,
                                                                                               address, 2);
    }
    // The value goes in and comes out through the same bytes: for a query the result is what the
    // command wrote over the 0.
    uint32_t Focus(uint32_t command, uint32_t value = 0)
    {
        base.Command(sensor::Group::Focus, command, BytesOf(value));
        return value;
    }
    // A task may post its successor, which then runs in the same loop. It is removed only after it
    // has run, and adding to the end of a deque leaves the running one in place. With a limit, the
    // rest stays for a later call.
    int RunTasks(int max = INT32_MAX)
    {
        int count = 0;
        for (; count < max && !camera.tasks.empty(); count++, camera.tasks.pop_front())
            camera.tasks.front()();
        return count;
    }

    // Opens the sensor while the fixture is constructed, so each test begins with it running.
    CSensorBase &base = Open();
};

TEST_F(Mt9p111Chip, KeepsTheTimesThatAreReported)
{
    EXPECT_NEAR(base.GetFrameRate(), 15, 0.01);
    // The automatics would choose an exposure of their own and spoil the comparison.
    base.GetAutomatics()->Switch(sensor::Automatics::autoBoth, false);
    for (const uint32_t converter : {VX_CONVERTER_JPEG, VX_CONVERTER_HARDWARE})
        for (const sensor::ImageFormat &format : base.GetImageFormats())
            for (const uint32_t clock : {9, 18, 30, 35}) {
                SCOPED_TRACE(testing::Message() << converter << ", " << format.id << ", " << clock);
                camera.converter = converter;
                base.OnColorMode();
                base.SetImageFormat(format.id);
                base.SetFrameRate(clock);
                // The id serves merely as a handy number of milliseconds that differs between
                // formats. The clock comes last because it changes the length of a line, after
                // which rate and exposure have to be worked out again.
                base.SetExposure(format.id);
                base.SetPixelClock(clock);
                const simulation::Readout chip = simulated->GetReadout();
                EXPECT_NEAR(chip.frameTime * base.GetFrameRate(), 1, 1e-9);
                EXPECT_NEAR(1000 * chip.exposure / base.GetExposure(), 1, 1e-9);
            }
    // A rate of 0.5 would need frames of 2 seconds. The longest possible one lasts 1.17, so about
    // 0.855 is set and returned.
    EXPECT_NEAR(base.SetFrameRate(0.5), 1 / 1.17, 0.001);

    base.SetImageFormat(8);
    base.SetPixelClock(30);
    EXPECT_EQ((std::array{Word(0x0010), Word(0x0012), Word(0x002A), Word(0x300C)}),
              (std::array{0x0323U, 0xD0U, 0x7836U, 5080U}));
    // Counting starts here, so that just the change of exposure is measured: it may cost two
    // requests and no more.
    between.requests = 0;
    base.SetExposure(5);
    EXPECT_EQ(between.requests, 2);
}

TEST_F(Mt9p111Chip, ItsAutomaticsKeepTheirExposureWithOtherLines)
{
    simulated->Regulate(1);
    const double reached = base.GetExposure();
    EXPECT_LT(reached, 20);
    base.SetPixelClock(9);
    // Exposure moves in steps, so after the change of clock it may miss the reached time by one
    // step of the new clock.
    EXPECT_NEAR(base.GetExposure(), reached, base.Chip().Exposures().step);
}

TEST_F(Mt9p111Chip, EachSearchEndsOnce)
{
    EXPECT_EQ((std::array{Word(0xB008), Word(0xB00A), Word(0xB00C), Word(0xB00E)}),
              (std::array{0x0001U, 0x557FU, 0x5FD7U, 0xF555U}));
    // What interferes with a running search, the state that has to follow, and where the lens has
    // to be. Stopping and starting again before the tasks go on counts as one search with one
    // event. The muted register stays muted, so that case has to be the last.
    const struct {
        std::function<void()> meanwhile;
        uint32_t state, place;
    } cases[] = {
        {[&] { Focus(VX_FOCUS_STOP), Focus(VX_FOCUS_START_ONCE), base.SetPixelClock(18); }, VX_FOCUS_FOUND,
         180},
        {[&] { Focus(VX_FOCUS_SET_POSITION, 240); }, VX_FOCUS_STOPPED, 240},
        {[&] { Focus(VX_FOCUS_START_CONTINUOUS); }, VX_FOCUS_STOPPED, 180},
        {[&] { base.SetCameraStandby(true), base.SetCameraStandby(false); }, VX_FOCUS_STOPPED, 128},
        {[&] { simulation::Driver::failAt = 1; }, VX_FOCUS_GIVEN_UP, 128},
        {[&] { between.mute = 0xB000; }, VX_FOCUS_TIMED_OUT, 180},
    };
    for (const auto &[meanwhile, state, place] : cases) {
        SCOPED_TRACE(state);
        camera.ended = 0;
        Focus(VX_FOCUS_SET_POSITION, 112);
        Focus(VX_FOCUS_START_ONCE);
        // One task brings the search under way without finishing it, so that the interference
        // meets it in the middle.
        RunTasks(1);
        EXPECT_EQ(Focus(VX_FOCUS_GET_STATE), VX_FOCUS_SEARCHING);
        meanwhile();
        // The limit shows that the search gives up by itself even when the chip doesn't answer as
        // expected.
        EXPECT_LT(RunTasks(), 1200);
        EXPECT_EQ(camera.ended, 1);
        EXPECT_EQ(Focus(VX_FOCUS_GET_STATE), state);
        EXPECT_EQ(Focus(VX_FOCUS_GET_POSITION), place);
        // The chip counts the other way round, from 256 down, in the bits from 6 upwards: place
        // 180 gives 76 << 6 = 0x1300, and with the top bit 0x9300.
        EXPECT_EQ(Word(0x0620), 0x8000 | (256 - place) << 6);
    }
}

TEST_F(Mt9p111Chip, ASlowSearchHoldsTheCallerForASecond)
{
    between.slow = true;
    // The continuous search from the opening is used first. Setting a position ends it, so the
    // second round has none to resume.
    for (const bool continuous : {true, false}) {
        if (!continuous) Focus(VX_FOCUS_SET_POSITION, 200);
        between.looks = 0;
        // Changing the window interrupts a running search, and the caller waits until the chip
        // reports its end, which the spy withholds.
        base.EditModule([](auto &next) { next.window.x++; });
        // With 35 ms between two looks, 26 to 31 of them fit the limits.
        EXPECT_NEAR(between.looks * 35, 1000, 100);
        // Afterwards the continuous search has to be running again, while a position set by hand
        // must stay without a new search.
        EXPECT_EQ(between.searching, continuous);
    }
    EXPECT_EQ(Word(0x0620), 0x8000U | (256 - 200) << 6);
}

TEST_F(Mt9p111Chip, LoadedShadingStaysUntilAPresetOrAFailure)
{
    constexpr sensor::Register loaded[] = {{0x3640, 0x1234}, {0x3642, 0x5678}};
    base.GetModule()->LoadRegisters(loaded);
    base.SetPixelClock(9);
    EXPECT_EQ(Word(0x3640), 0x1234U);
    base.EditModule([](auto &next) { next.preset = 2; });
    EXPECT_EQ(Word(0x3640), 0x0150U);
    // The third request fails, when part of the loaded values may have reached the chip already.
    // The values of the preset have to be back afterwards, not a mixture.
    simulation::Driver::failAt = 3;
    EXPECT_NE(CodeOf([&] { base.GetModule()->LoadRegisters(loaded); }), error::none);
    EXPECT_EQ(Word(0x3640), 0x0150U);
    EXPECT_EQ(Word(0x3210) & 8, 8U);
}

TEST_F(Mt9p111Chip, AStartFailsWithItsPatch)
{
    // The failure comes late enough for the patch to be partly in the chip, as the first word
    // below shows. The start has to end there with an error.
    simulation::Driver::failAt = 500;
    EXPECT_NE(CodeOf([&] { base.SensorInitialize(); }), error::none);
    EXPECT_EQ(Word(0x886C), 0xC0F1U);
    EXPECT_EQ(Word(0x8002), 0U);
}

} // namespace
