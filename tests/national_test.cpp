// The National sensors, the fx4 and the NSC1003: their numbers, and that the simulated chips do what the
// library reports.
#include "api/call.h"
#include "devicedriver/simulation/driver.h"
#include "sensorbench.h"
#include "simulatedcameras.h"
#include <future>
#include <numeric>
#include <random>

using namespace sensor;
using namespace devicedriver;

namespace {

// Notes what goes to board and chip, and can keep an fx4 from ending its change of the frame.
struct Watch final : DriverBetween {
    using DriverBetween::DriverBetween;
    // The request is passed on first and looked at afterwards, so answers already stand in the
    // buffer when it is noted or altered. The caller still gets the status of the real call.
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        const Status status = DriverBetween::IoControl(code, buffer);
        requests += Request(code) == Request::SensorRegisters || Request(code) == Request::BoardRegisters;
        if (Request(code) == Request::VendorCommand) Note(reinterpret_cast<PacketRecord &>(buffer[0]).packet);
        // With bit 27 of register 1 set in whatever comes back, a caller that polls this bit for
        // the end of a change never sees it fall. Only the first register of a request is touched.
        if (stuck && Request(code) == Request::BoardRegisters) {
            auto &first = *reinterpret_cast<BoardRegister *>(&buffer[sizeof(BoardRegisterHeader)]);
            if (first.address == 1) first.value |= 1 << 27;
        }
        return status;
    }
    // Each step ends in a space, so the steps can be compared as one string. A supply packet with
    // a nonzero byte 2, 7 in byte 3 and 12 in the word at byte 4 becomes "on7@12 ".
    void Note(const Packet &packet)
    {
        if (packet.GetCommand() == Packet::SwitchReset) steps += packet.Get(2) ? "reset " : "go ";
        const std::string mhz = std::to_string(packet.Get<uint16_t>(4));
        if (packet.GetCommand() == Packet::SwitchSupplies)
            steps += (packet.Get(2) ? "on" : "off") + std::to_string(packet.Get(3)) + "@" + mhz + " ";
        if (packet.GetCommand() == Packet::SetPixelClock)
            steps += packet.Get(2) == 2 ? "halt " : packet.Get(2) == 3 ? "resume " : mhz + "MHz ";
    }
    std::string steps;
    // Counts register requests to chip and board, not vendor commands. A test sets it to zero just
    // before the call it measures.
    int requests = 0;
    bool stuck = false;
};

struct Bench : SensorBench<Camera, Watch> {
    explicit Bench(uint16_t id, bool fullRateLink = false)
        : SensorBench(id, {.type = 0x40, .fullRateLink = fullRateLink})
    {
    }
    // Initialised after the bench itself, so what opening the sensor sends is already in the noted
    // steps when a test begins.
    CSensorBase &base = Open();
};

// Reading through these wirings asks the simulated chip by way of the driver, so a test need not
// rely on what the library remembers.
constexpr Wiring ofNational{Wiring::Transport::I2c, I2cBus(0x55, 1, 1)};
constexpr Wiring ofFx4{Wiring::Transport::Board, boardBus};

TEST(OlderChips, DoWhatTheLibraryReports)
{
    // The default seed gives the same settings on every run, so a failing id and round can be
    // repeated. One more draw anywhere shifts everything after it.
    std::mt19937 random;
    // Gives 0 to limit - 1. The limit must be above zero, which is why the ranges below add 1;
    // that also makes their upper end reachable.
    const auto below = [&](int limit) { return int(random() % limit); };
    for (const uint16_t id : {1, 2, 3, 4, 74, 519}) {
        Bench bench(id);
        CSensorBase &base = bench.base;
        // The chip's own gain control would move the gain away from the one set below.
        if (base.GetAutomatics()) base.GetAutomatics()->Switch(Automatics::autoGain, false);
        for (int round = 0; round < 40; round++) {
            SCOPED_TRACE(testing::Message() << id << ", round " << round);
            const Reductions modes = base.GetSupportedReductions();
            // The mask drops modes the chip lacks. A refused mode does no harm, as the checks use
            // the factors the library reports afterwards.
            Attempt([&] { base.SetSubsampling({below(4) & modes.subsampling}); }); // the clock may be too low
            // The product is zero for five of the eight pairs of draws, so many rounds run without
            // binning.
            Attempt([&] { base.SetBinning({below(4) * below(2) & modes.binning}); });
            const Clocks clocks = base.Chip().PixelClocks();
            base.SetPixelClock(clocks.min + below(clocks.max - clocks.min + 1));
            const auto [min, max, place, step, first] = base.GetAoiLimits();
            // With widths from 32 to 752, below(181) picks one of 32, 36 and so on up to 752.
            const int width = min.width + 4 * below((max.width - min.width) / 4 + 1);
            const int height = min.height + 2 * below((max.height - min.height) / 2 + 1);
            // Drawn after the size, so that left + width stays within the largest width.
            const int left = 4 * below((max.width - width) / 4 + 1);
            const int top = 2 * below((max.height - height) / 2 + 1);
            base.SetAoi(RectOf(left, top, width, height));
            // The rate really reached is kept, since the one asked for may not be possible.
            const double fps = base.SetFrameRate(1 + below(60));
            base.SetExposure(below(3) * below(30));
            const int gain = below(101);
            base.SetHardwareGain({gain, gain, gain, gain});

            const simulation::Readout chip = bench.simulated->GetReadout();
            const auto [x, y] = FactorsOf(base.GetBinning(), base.GetSubsampling());
            EXPECT_EQ(std::pair(chip.factorX, chip.factorY), std::pair(x, y));
            EXPECT_NEAR(chip.frameTime * fps, 1, 1e-5);
            const auto factors = base.Chip().GainFactors(gain);
            // The library gives gain factors in hundredths: a gain of 1.5 on the chip is 150 here.
            // Its first factor is the overall gain, so the colours are one index further on than
            // the chip's.
            EXPECT_NEAR(chip.gain * 100, factors[0], 1);
            EXPECT_NEAR(chip.colorGains[2] * 100, factors[3], 1);
            if (base.GetAutomatics()) continue;
            EXPECT_NEAR(chip.exposure * 1000 / base.GetExposure(), 1, 1e-5);
            // The position counts full pixels on the chip, the size counts pixels delivered. With
            // a factor of 2, left 8 starts at column 16, while a width of 100 stays 100.
            EXPECT_EQ(chip.columns.strips[0], (simulation::Readout::Strip{left * x, width}));
            EXPECT_EQ(chip.rows.strips[0], (simulation::Readout::Strip{top * y, height}));
        }
    }
}

TEST(OlderChips, GetTheirPowerInTheirOwnOrder)
{
    constexpr struct {
        uint16_t id;
        const char *steps; // what happens until it stands by
        // Id 20 stands in the list twice because this alone changes how it goes to standby.
        bool fullRateLink = false;
    } cases[] = {
        {1, "on7@12 12MHz reset go 24MHz "}, // ids 1 and 16 have no standby
        {16, "on7@14 14MHz reset go 14MHz "},
        {20, "on7@24 24MHz reset go 48MHz off2@0 "},
        {20, "on7@24 24MHz reset go 48MHz resume halt off6@5 ", true},
        {60, "on7@24 reset go off1@0 off6@24 "},
        {62, "on7@24 reset go 24MHz off1@0 off6@5 "},
        {68, "on7@24 reset go off1@0 off6@24 "},
        {72, "on7@24 reset go off1@0 off6@24 "},
        {74, "on7@15 go 15MHz off1@0 off6@5 "},
        {80, "on7@24 24MHz halt reset go 24MHz off0@0 "},
        {108, "on7@24 24MHz reset go 24MHz off0@0 "},
        {523, "off7@30 reset on7@30 30MHz go reset go off6@9 "},
    };
    for (const auto &[id, steps, fullRateLink] : cases) {
        SCOPED_TRACE(id);
        Bench bench(id, fullRateLink);
        // An id without standby refuses this, and its steps up to then are still compared.
        Attempt([&] { bench.base.SetCameraStandby(true); });
        EXPECT_EQ(bench.between.steps, steps);
    }
}

TEST(National, KeepsItsLimitsAndSendsOnlyWhatChanges)
{
    Bench bench(2);
    CSensorBase &base = bench.base;
    // The board clock stays at 24 and the chip divides it: 128 + 24 / 12 is 130, 128 + 24 / 6 is
    // 132.
    for (const auto &[mhz, divider] : {std::pair(12u, 130u), std::pair(6u, 132u)}) {
        base.SetPixelClock(mhz);
        EXPECT_EQ(bench.between.boardClock, 24);
        EXPECT_EQ(ofNational.Read(bench.driver, 5, 1), divider);
    }
    // Depends on the 6 MHz the loop leaves behind, as do the frame rate and exposure below.
    EXPECT_EQ(CodeOf([&] { base.SetSubsampling({2}); }), error::invalidPixelClock);
    EXPECT_EQ(CodeOf([&] { base.SetPixelClock(15); }), error::invalidParameter);
    // 100 is cut to the fastest possible: 6e6 clocks a second over 390780 clocks a frame, about
    // 15.35.
    EXPECT_NEAR(base.SetFrameRate(100), 6e6 / (780 * 501), 1e-9);
    // The shortest exposure is one row: 780 clocks at 6 MHz are 0.13 ms.
    EXPECT_DOUBLE_EQ(base.SetExposure(0.001), 0.13);
    bench.between.requests = 0;
    base.SetExposure(1);
    EXPECT_EQ(bench.between.requests, 2); // a byte of it, and the word to take it
}

TEST(Fx4, KeepsItsFrameAndTestImage)
{
    Bench bench(74);
    CSensorBase &base = bench.base;
    const Range times = base.Chip().FrameTimes();
    EXPECT_NEAR(1 / times.min, 27.13, 0.005);
    EXPECT_NEAR(1 / times.max, 0.958, 0.0005);
    EXPECT_EQ(ofFx4.Read(bench.driver, 11, 1), 196608u << 1);
    const double fps = base.GetFrameRate();
    // 28 is beyond the limit of 27.13, so the rate stays exactly as it was. The limit itself must
    // be accepted, though its reciprocal is rounded.
    EXPECT_EQ(base.SetFrameRate(28), fps);
    EXPECT_NEAR(base.SetFrameRate(1 / times.min) * times.min, 1, 1e-9);

    // Set before the clock, so that the register read next shows whether the test image outlives
    // the change.
    base.SetSensorTestImage(0x10000000, 0);
    base.SetPixelClock(30);
    EXPECT_EQ(ofFx4.Read(bench.driver, 0, 1) >> 24, 0x09u);
    // The rate was at its maximum before the change of clock and must be at the maximum that holds
    // now.
    EXPECT_NEAR(base.GetFrameRate() * base.Chip().FrameTimes().min, 1, 1e-9);

    bench.between.stuck = true;
    const double before = base.GetFrameRate();
    EXPECT_EQ(CodeOf([&] { base.SetFrameRate(10); }), error::timeout);
    // A change that timed out must not alter the rate the library reports.
    EXPECT_EQ(base.GetFrameRate(), before);
}

class OlderCamera : public SimulatedCameras {
protected:
    void Open(int id, const std::string &more = "")
    {
        Connect("[Camera1]\nPace=free\nSensor=" + std::to_string(id) + "\n" + more);
        OpenNext();
    }
    // Closes the camera before, if there is one, and opens the next number, counting from 1 in
    // each test.
    void OpenNext()
    {
        if (handle) vx_ExitCamera(handle);
        handle = ++opened;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
        const Size size = camera->Sensor().Chip().GetModel().firstArea;
        // Raw 8 bit gives one byte a pixel, which Mean() relies on.
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
        image = camera->images.Allocate(size.width, size.height, 8);
        camera->images.AddToSequence(image.id);
    }
    ~OlderCamera() override { vx_ExitCamera(handle); }

    double Mean()
    {
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        const auto *pixels = reinterpret_cast<const uint8_t *>(image.pixels);
        // Averages the first 400 rows, including any padding in the pitch, so the image must have
        // at least 400 rows.
        return std::accumulate(pixels, pixels + 400 * image.pitch, 0.0) / (400 * image.pitch);
    }
    double TriggeredMean()
    {
        // Mean() blocks until a frame arrives, so it waits on another thread while this one
        // triggers. The trigger is repeated every 5 ms because one sent too early might bring no
        // frame.
        auto mean = std::async(std::launch::async, [this] { return Mean(); });
        while (mean.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready)
            vx_ForceTrigger(handle);
        return mean.get();
    }
    int SetAuto(uint32_t command, double value)
    {
        return vx_SetAutoParameter(handle, command, &value, nullptr);
    }
    uint32_t Automatics()
    {
        VxAutoInfo info{};
        EXPECT_EQ(vx_GetAutoInfo(handle, &info), 0);
        return info.supported;
    }

    uint32_t opened = 0;
    std::shared_ptr<CDevice> camera;
    Image image;
};

TEST_F(OlderCamera, The9648TakesTriggersWhileItsExposureFollowsTheFrame)
{
    Open(4);
    EXPECT_EQ(Automatics(), uint32_t{VX_AUTO_SUPPORTS_EXPOSURE | VX_AUTO_SUPPORTS_WHITE_BALANCE});
    double fps = 0, exposure = 0;
    ASSERT_EQ(vx_SetFrameRate(handle, 8, &fps), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, VX_QUERY, &exposure), 0);
    // The exposure in ms fills the whole frame: 125 ms at 8 frames a second.
    EXPECT_NEAR(exposure * fps, 1000, 1e-6);
    ASSERT_EQ(vx_SetExposureTime(handle, exposure, nullptr), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    // While triggered, the exposure can't leave the length of the frame.
    EXPECT_NE(vx_SetExposureTime(handle, 5, nullptr), 0);
    EXPECT_GT(TriggeredMean(), 30);
    // The image is already brighter than 30, so a reference of 5 calls for less light than the
    // exposure can give here. The results are joined by |, which is zero only if both calls
    // succeed.
    EXPECT_EQ(SetAuto(VX_AUTO_SET_REFERENCE, 5) | SetAuto(VX_AUTO_SET_SKIP, 0), 0);
    EXPECT_EQ(SetAuto(VX_AUTO_SET_ONCE, 1) | SetAuto(VX_AUTO_SET_EXPOSURE, 1), 0);
    for (int i = 0; i < 8; i++) TriggeredMean();
    EXPECT_FALSE(camera->automatics.GetSettings().brightness.exposure); // at its limit
    // Saved while triggered, for the load at the end of the test.
    const std::string file = folder + "/set.ini";
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);

    EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 1), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_QUERY), VX_TRIGGER_SOFTWARE & ~VX_TRIGGER_LIVE);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
    uint32_t lit = 0;
    EXPECT_EQ(vx_GetGlobalFlashDelays(handle, nullptr, &lit), 0);
    // All rows expose together for the exposure less the time to read them: 1021 rows of 1463
    // clocks at 20 MHz take 74686 us, which leaves about 50314 of 125000 us.
    EXPECT_NEAR(lit, 1000 * exposure - 1021 * 1463 / 20.0, 1);
    // 5 ms is shorter than that readout, so there is no common time to light and the trigger is
    // refused too.
    ASSERT_EQ(vx_SetExposureTime(handle, 5, nullptr), 0);
    EXPECT_EQ(vx_GetGlobalFlashDelays(handle, nullptr, &lit), -1);
    EXPECT_EQ(lit, 0u);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 1000 + error::invalidExposureTime);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_QUERY), VX_TRIGGER_OFF);
    // The exposure in force forbids the trigger, so loading must bring back the long exposure as
    // well for the trigger to be accepted.
    EXPECT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
    EXPECT_TRUE(camera->Sensor().Chip().Current().triggered);
}

// Each board gets another of the ids.
TEST_F(OlderCamera, ShowsTheSceneOnEachBoard)
{
    // There are fewer ids than boards, so they start over: board 0x84 gets id 1 again.
    constexpr int ids[] = {1, 2, 3, 4, 74, 75, 518, 519, 522, 523};
    constexpr int boards[] = {0x40, 0x41, 0x42, 0x60, 0x62, 0x64, 0x65, 0x80,
                              0x81, 0x82, 0x84, 0x86, 0x87, 0x8A, 0x8B, 0x8C};
    std::vector<std::string> cameras;
    for (size_t i = 0; i < std::size(boards); i++)
        cameras.push_back("[Camera" + std::to_string(cameras.size()) +
                          "]\nPace=free\nSensor=" + std::to_string(ids[i % std::size(ids)]) +
                          "\nBoard=" + std::to_string(boards[i]) + "\n");
    Connect(std::accumulate(cameras.begin(), cameras.end(), std::string()));
    for (const std::string &settings : cameras) {
        SCOPED_TRACE(settings);
        // A failed ASSERT leaves only OpenNext(), so without this the loop would go on with a
        // camera that isn't open.
        ASSERT_NO_FATAL_FAILURE(OpenNext());
        EXPECT_GT(Mean(), 30);
        if (!vx_SetExternalTrigger(handle, VX_TRIGGER_QUERY_SUPPORTED)) continue;
        ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
        EXPECT_GT(TriggeredMean(), 30);
    }
}

TEST_F(OlderCamera, The9628FindsHotPixelsByTheThresholds)
{
    Open(1);
    const auto state = [&] {
        return std::pair(ofNational.Read(camera->driver, 2, 1) >> 5, ofNational.Read(camera->driver, 39, 4));
    };
    ASSERT_EQ(vx_SetBadPixelCorrection(handle, VX_HOTPIXEL_BY_SENSOR, 0x0DEF0ABC), 0);
    // Each half of the parameter is a threshold, moved up by four bits and swapped: 0x0ABC becomes
    // 0xABC0 and comes first, 0x0DEF becomes 0xDEF0.
    EXPECT_EQ(state(), std::pair(1u, 0xABC0DEF0));
    // Initialising the sensor anew must keep the correction and its thresholds.
    camera->Sensor().SensorInitialize();
    EXPECT_EQ(state(), std::pair(1u, 0xABC0DEF0));
    EXPECT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(state().first, 0u);
}

TEST_F(OlderCamera, TheFx4RegulatesItsGainAndKeepsWhatItReached)
{
    // The dim light leaves the gain room to rise.
    Open(75, "Light=0.3 0.3 0.3\n");
    EXPECT_EQ(Automatics(), uint32_t{VX_AUTO_SUPPORTS_GAIN | VX_AUTO_SENSOR_SUPPORTS_GAIN});
    EXPECT_EQ(vx_GetGlobalFlashDelays(handle, nullptr, nullptr), VX_NOT_SUPPORTED);
    const double dark = Mean();
    for (int frame = 0; frame < 4; frame++) Mean();
    const double reached = Mean();
    EXPECT_GT(reached, 2 * dark);
    EXPECT_EQ(SetAuto(VX_AUTO_SET_SENSOR_EXPOSURE, 1), VX_NOT_SUPPORTED);
    // Register 10 is read before the automatic goes off, as register 11 must then hold the same
    // code with bit 0 clear.
    const uint32_t code = ofFx4.Read(camera->driver, 10, 1);
    ASSERT_EQ(SetAuto(VX_AUTO_SET_SENSOR_GAIN, 0), 0);
    EXPECT_EQ(ofFx4.Read(camera->driver, 11, 1), code & ~1u);
    EXPECT_GT(vx_SetHardwareGain(handle, VX_GAIN_QUERY, VX_KEEP, VX_KEEP, VX_KEEP), 70);

    // The library's own automatic reaches the brightness by the gain alone, too.
    ASSERT_EQ(vx_SetHardwareGain(handle, 20, VX_KEEP, VX_KEEP, VX_KEEP), 0);
    // Starts from a low gain, so that a doubled brightness can only come from the automatic.
    const double low = Mean();
    ASSERT_EQ(SetAuto(VX_AUTO_SET_GAIN, 1), 0);
    for (int frame = 0; frame < 12; frame++) Mean();
    EXPECT_GT(Mean(), 2 * low);

    // Both modes must be accepted. The order matters, as the offset below is queried in mode 1.
    for (uint32_t mode : {0u, 1u}) ASSERT_EQ(vx_Blacklevel(handle, VX_BLACK_LEVEL_SET_MODE, &mode, 4), 0);
    EXPECT_EQ(vx_SetBlCompensation(handle, VX_BLACK_LEVEL_QUERY_OFFSET, 0, 0), 128);
}

} // namespace
