// The e2v sensors: their numbers, and that the simulated chip does what the library reports.
#include "api/call.h"
#include "devicedriver/simulation/driver.h"
#include "sensorbench.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include <future>
#include <random>

using namespace sensor;
using namespace devicedriver;

namespace {

// A driver in the middle that counts the requests of the library and can forge one answer. It
// inherits the constructor of DriverBetween, so a bench can place it over the simulated driver
// without further setup.
struct Spy final : DriverBetween {
    using DriverBetween::DriverBetween;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        // Counts before forwarding, so a request that fails counts as well. Requests that do not
        // go through IoControl, such as Open or CreateRemoteEvent, are not counted.
        requests++;
        const Status status = DriverBetween::IoControl(code, buffer);
        // The answer is changed after the simulation has filled the buffer, so the chip itself
        // goes on normally and just the library sees 0xC0. Only the first register of a request is
        // looked at: a request that has 0x3E further back passes unchanged.
        if (stuck && static_cast<Request>(code) == Request::BoardRegisters) {
            auto *first = reinterpret_cast<BoardRegister *>(&buffer[sizeof(BoardRegisterHeader)]);
            if (first->address == 0x3E) first->value = 0xC0;
        }
        return status;
    }
    int requests = 0;
    bool stuck = false; // the chip stays busy
};

// Opens one simulated sensor on a chosen board, with the spy between it and the library. The
// abilities come from the simulation's own model of that id, so the cases need to vary only the
// board and its two options.
struct Bench : SensorBench<Camera, Spy> {
    explicit Bench(uint16_t id, uint8_t board = 0x60, bool fullRate = true, bool extendedLogic = true)
        : SensorBench(id, {.type = board,
                           .abilities = simulation::FindModel(id)->abilities,
                           .fullRateLink = fullRate,
                           .extendedLogic = extendedLogic})
    {
    }

    // Asks the simulated camera directly instead of through the driver. The answer is therefore
    // what the chip really holds, is not counted by the spy and is not touched by its stuck flag.
    uint32_t Register(uint16_t address)
    {
        BoardRegister access{address, 0};
        simulated->AccessBoardRegisters({&access, 1}, false);
        return access.value;
    }
    // Sends a feature command below the C interface and returns the error as a code instead of
    // letting it escape. The record is taken by reference, so for a command that reads, the
    // caller's variable receives the answer.
    template <class Record = int32_t> KEM_RETURN_CODE Feature(uint32_t number, Record &&record)
    {
        return CodeOf([&] { base.Command(Group::Feature, number, BytesOf(record)); });
    }

    // Opening is part of construction, through this initialiser. A board that the library refuses
    // therefore makes the constructor throw, which the last check of the clock test relies on.
    CSensorBase &base = Open();
};

TEST(E2v, OffersTheClocksOfItsBoard)
{
    // The last four numbers are the highest clock without binning, the clock to ask for with
    // binning, the length of the list of clocks (0 for none) and the clock after opening, all
    // clocks in MHz.
    constexpr struct {
        uint16_t id;
        uint8_t board;
        bool fullRate, extendedLogic;
        uint32_t max, binned, listed, standard;
    } cases[] = {{80, 0x40, false, false, 35, 85, 0, 24},  {80, 0x60, true, false, 35, 86, 0, 24},
                 {81, 0x62, true, true, 86, 86, 62, 84},   {108, 0x60, true, true, 128, 128, 73, 24},
                 {109, 0x41, false, false, 35, 90, 0, 24}, {108, 0x80, false, false, 102, 102, 0, 24},
                 {84, 0x81, false, false, 71, 85, 0, 24},  {112, 0x86, false, false, 72, 90, 0, 24},
                 {98, 0x8A, false, false, 86, 86, 62, 24}, {110, 0x8C, false, false, 112, 112, 69, 24}};
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        Bench bench(c.id, c.board, c.fullRate, c.extendedLogic);
        const Clocks clocks = bench.base.Chip().PixelClocks();
        // The clock after opening has to be read before binning and the clock are changed below.
        EXPECT_EQ(std::tuple(clocks.max, clocks.list.size(), bench.base.Chip().PixelClock()),
                  std::tuple(c.max, c.listed, c.standard));
        // Asking for one direction gives both on these chips: bit 1 goes in and 3 comes out.
        bench.base.SetBinning({1});
        EXPECT_EQ(bench.base.GetBinning().bits, 3u);
        // The binned clock may exceed what the full image allows, so switching binning off has to
        // bring it down. In the first case 85 is set with binning, and 35 must remain without it.
        bench.base.SetPixelClock(c.binned);
        bench.base.SetBinning({});
        EXPECT_EQ(bench.base.Chip().PixelClock(), c.max);
    }
    // This board carries two sensors side by side, and the library does not accept it with the
    // wider chip.
    EXPECT_EQ(CodeOf([] { Bench(108, 0x88); }), error::invalidCameraType);
}

// Each case opens a fresh camera, applies its settings and then compares chosen registers with
// literal values. Registers are read once at the end, so the order of writes is not tested, only
// what they leave behind. A case without settings checks the state after opening.
TEST(E2v, WritesTheRegistersOfItsSettings)
{
    using Expected = std::vector<std::pair<uint16_t, uint32_t>>;
    // Takes hot pixel correction out and fixes the clock at 40 MHz, so that the expected windows
    // and timings do not depend on the defaults for either.
    const auto plain = [](Bench &b) { b.base.Set(Prop::HotPixelCorrection, 0), b.base.SetPixelClock(40); };
    // The frame rate goes down to 1 first, which gives a frame of a second. Otherwise an exposure
    // such as 100.5 ms might be cut to fit a shorter frame, and the register would be checked for
    // another time than the one asked for.
    const auto log = [](Bench &b, double ms) { b.base.SetFrameRate(1), b.base.SetExposure(ms); };
    const struct {
        uint16_t id;
        std::function<void(Bench &)> set;
        Expected registers;
    } cases[] = {
        {81,
         [](Bench &) {},
         {{0x12, 7}, {0x13, 1028}, {0x14, 6}, {0x15, 1286}, {0x38, 0xF800}, {0x41, 0x971F}, {0x0B, 6}}},
        {512, [](Bench &) {}, {{0x38, 0xF400}, {0x39, 0x145A}, {0x45, 0xA4A5}, {0x46, 0x380}}},
        {109, [](Bench &) {}, {{0x38, 0xDAA5}, {0x49, 0x8874}, {0x13, 1204}, {0x15, 1606}}},
        {80,
         [&](Bench &b) { plain(b), b.base.SetExposure(10); },
         {{4, 0x8000 | 235}, {0x0E, 303}, {0x0F, 45}, {0x12, 8}, {0x15, 1282}}},
        {108, plain, {{4, 0x6800 | 391}, {0x0A, 0x4100}}},
        {80,
         [&](Bench &b) {
             // The scaler works in steps of an eighth above 1. Factor 2 is eight steps, and 0x1A
             // holds that 8 in each of its two bytes.
             plain(b), b.base.SetScaler({1, 2});
         },
         {{0x12, 8}, {0x14, 8}, {0x13, 1024}, {0x15, 1284}, {0x1A, 0x808}}},
        {80,
         [](Bench &b) { b.base.SetAoi(RectOf(100, 0, 200, 4)), b.base.SetMirror(VX_MIRROR_LEFT_RIGHT); },
         {{0x14, 986}}},
        {81,
         [](Bench &b) {
             b.base.SetHardwareGain({65, 33, 0, 100});
         },
         {{0x11, 0x21F}, {0x37, 0xFFBF}, {0x36, 0x8080}}},
        {108,
         [](Bench &b) {
             // The clock changes after the gain and the boost, so the gain register must be right
             // for the final combination and not just at the moment when the gain was set.
             b.base.SetHardwareGain({100}), b.base.Set(Prop::GainBoost, 1), b.base.SetPixelClock(128);
         },
         {{0x11, 0x51E}}},
        {81, [](Bench &b) { b.base.SetBlackLevel(true, 252); }, {{0x38, 0x7F00}}},
        {81, [](Bench &b) { b.base.SetBlackLevel(false, 10); }, {{0x38, 0xF8F5}}},
        {80,
         [](Bench &b) { b.base.Set(Prop::ExtendedClocks, 1), b.base.SetPixelClock(88); },
         {{9, 0x6371}, {0x41, 0x933F}, {0x69, 0x506F}}},
        {108,
         [](Bench &b) { b.Feature(VX_FEATURE_SET_SHUTTER, VX_SHUTTER_GLOBAL_RESET); },
         {{0x0B, 0x16}, {0x38, 0x047B}, {0x46, 0x4222}}},
        {108,
         [](Bench &b) { b.Feature(VX_FEATURE_SET_LINE_SCAN, VX_LINE_SCAN_ON), b.base.SetPixelClock(30); },
         {{0x0B, 0x26}, {0x75, 0x800 + 624}, {0x76, 0x800 + 625}}},
        {80, [&](Bench &b) { log(b, 0.05); }, {{7, 0x3A02}}},
        {80, [&](Bench &b) { log(b, 60); }, {{7, 0x3A00}}},
        {108, [&](Bench &b) { log(b, 100.5); }, {{7, 0x3A05}}},
        {80,
         [](Bench &b) {
             // The mode has to come first, because the value is refused while the mode is off, as
             // the test of refused modes shows.
             b.Feature(VX_FEATURE_SET_LOG_MODE, VX_LOG_RESPONSE_MANUAL),
                 b.Feature(VX_FEATURE_SET_LOG_VALUE, 12), b.Feature(VX_FEATURE_SET_LOG_GAIN, 0);
         },
         {{7, 0x3A0E}, {0x11, 0x100}, {0x46, 0x380}, {0x47, 0x53}}},
        {80,
         [](Bench &b) { b.base.SetHardwareGain({50}), b.base.SetSensorTestImage(1, 0); },
         {{0x11, 0}, {0x39, 0x1F1A}, {0x7B, 4}}},
        {108,
         [](Bench &b) { b.Feature(VX_FEATURE_SET_ANALOG_OPTION, 1), b.base.SetTrigger(true); },
         {{0x41, 0x7B20}, {0x51, 0x308C}, {0x0B, 0x100}, {0x0D, 0}}},
    };
    for (const auto &c : cases) {
        Bench bench(c.id);
        c.set(bench);
        // The message names the case by its index and the register in hexadecimal, since a failure
        // inside the loop would otherwise not tell which entry it belongs to.
        for (const auto &[address, value] : c.registers)
            EXPECT_EQ(bench.Register(address), value)
                << "case " << &c - cases << ", register " << std::hex << address;
    }
}

TEST(E2v, ShowsWhiteAsTheWhiteTestImage)
{
    for (const uint16_t id : {80, 108}) {
        Bench bench(id);
        bench.base.SetSensorTestImage(VX_TEST_IMAGE_WHITE, 0);
        const simulation::Readout chip = bench.simulated->GetReadout();
        EXPECT_EQ(std::pair(chip.test, chip.testLevel), std::pair(simulation::Readout::Test::Level, 1.0))
            << id;
    }
}

// Puts the camera into 40 random states for each sensor and compares what the library returns with
// what the simulation works out from the registers alone. An error in the timing formulas shows up
// as a difference between the two.
TEST(E2v, KeepsTheTimesThatItReports)
{
    // The fixed seed makes a failing round come back when the same build runs again.
    std::mt19937 random(1);
    // Gives 0 to limit - 1. The limit must be above 0, as it is used as a divisor.
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<uint32_t>(limit)); };
    for (const auto &[id, board] :
         {std::pair<uint16_t, uint8_t>(80, 0x60), {81, 0x40}, {109, 0x60}, {108, 0x84}}) {
        Bench bench(id, board, board == 0x60);
        CSensorBase &base = bench.base;
        for (int round = 0; round < 40; round++) {
            SCOPED_TRACE(testing::Message() << id << ", round " << round);
            // Starts each round from the defaults, so that modes left over from the round before
            // do not make the next settings fail.
            base.Apply(base.DefaultSettings());
            for (const Prop prop : {Prop::HotPixelCorrection, Prop::GainBoost, Prop::ExtendedClocks})
                if (base.Chip().Has(prop)) base.Set(prop, below(2));
            // Gives 0 or 3, neither direction or both, since these chips do not bin in one
            // direction alone.
            base.SetBinning({below(2) * 3u});
            // The factor runs from 1 to 1 + 24 / 8 = 4 in eighths. Whether the scaler is on is
            // drawn separately, so a factor above 1 also occurs with the scaler off.
            base.SetScaler({below(2) * 1u, 1 + below(25) / 8.0});
            base.SetAoi(RectOf(2 * below(20), 2 * below(20), 16 + 4 * below(20), 4 + 2 * below(40)));
            base.SetPixelClock(base.Chip().PixelClocks().Nearest(below(130)));
            // About one round in four asks for a partial readout. The code is ignored on purpose
            // of the loop: where other settings rule the mode out, the round goes on without it.
            if (!below(4)) bench.Feature(VX_FEATURE_SET_PARTIAL_READOUT, 1);
            // The rate lies between 0.3 and 0.3 + 2 * 299 = 598.3. It is set before the exposure
            // and compared after it, so the exposure has to adapt to the frame and must not change
            // the rate already reported.
            const double fps = base.SetFrameRate(0.3 + below(3) * below(300)),
                         ms = base.SetExposure(below(900) / 7.0);
            const simulation::Readout chip = bench.simulated->GetReadout();
            // One picture can consist of several readouts of the chip, as in a partial readout.
            // The time of a picture is therefore the frame time multiplied by the number of
            // frames, and that product times the rate must be 1.
            EXPECT_NEAR(chip.frameTime * chip.frames * fps, 1, 1e-9);
            EXPECT_NEAR(chip.exposure * 1000, ms, 1e-9);
            // With several frames to a picture, each one delivers only its share of the lines. An
            // area of 12 lines read in 4 frames needs a strip of 3.
            EXPECT_EQ(chip.rows.strips[0].size * chip.frames, base.GetPicture().area.Height());
            EXPECT_EQ(chip.columns.strips[0].size, base.GetPicture().area.Width());
        }
    }
}

TEST(E2v, SendsANewExposureAsOneRequest)
{
    Bench bench(109);
    // Opening the camera makes requests of its own, so the count starts again here.
    bench.between.requests = 0;
    bench.base.SetExposure(0.5);
    EXPECT_EQ(bench.between.requests, 1);
}

TEST(E2v, GivesUpOnAChipThatStaysBusy)
{
    Bench bench(80);
    // Set only after the camera is open, so that the timeout comes from the feature and not from
    // opening.
    bench.between.stuck = true;
    EXPECT_EQ(bench.Feature(VX_FEATURE_SET_PARTIAL_READOUT, 1), error::timeout);
    // A change that timed out must not be reported as the current mode.
    EXPECT_FALSE(bench.base.Chip().IsPartialReadout());
}

// Each case brings the camera into a first mode and then tries a second step that must fail with
// the given code. Pairs that exclude each other are partly listed in both orders, because each
// setter has to check for the other mode by itself.
TEST(E2v, RefusesModesThatDoNotGoTogether)
{
    using Step = std::function<void(Bench &)>;
    // Makes a step that throws when the feature fails. As a first step it thus ends the test
    // instead of going on in the wrong mode, and as a second step it hands its code to CodeOf.
    // Number and value are captured by copy, as the step runs after this function has returned.
    const auto feature = [](uint32_t number, int32_t value) -> Step {
        return [=](Bench &b) {
            const KEM_RETURN_CODE code = b.Feature(number, int32_t(value));
            Require(code == error::none, code);
        };
    };
    const Step nothing = [](Bench &) {}, bin = [](Bench &b) { b.base.SetBinning({3}); },
               scale =
                   [](Bench &b) {
                       b.base.SetScaler({1, 2});
                   },
               alternating =
                   [](Bench &b) {
                       b.base.SetAlternatingAreas({1, {}});
                   },
               gain = [](Bench &b) { b.base.SetHardwareGain({5}); },
               test = [](Bench &b) { b.base.SetSensorTestImage(1, 0); },
               longer = [](Bench &b) { b.base.Set(Prop::LongExposure, 1); },
               scan = feature(VX_FEATURE_SET_LINE_SCAN, VX_LINE_SCAN_ON),
               manualLog = feature(VX_FEATURE_SET_LOG_MODE, VX_LOG_RESPONSE_MANUAL),
               partial = feature(VX_FEATURE_SET_PARTIAL_READOUT, 1);
    const struct {
        uint16_t id;
        Step first, second;
        // Applies to the cases that name no code of their own.
        KEM_RETURN_CODE code = error::notSupported;
    } cases[] = {{81, nothing, scan},
                 {80, bin, scan},
                 {80, scan, bin},
                 {80, scan, partial},
                 {80, scan, feature(VX_FEATURE_SET_SHUTTER, VX_SHUTTER_ROLLING)},
                 {80, nothing, feature(VX_FEATURE_SET_SCANNED_LINE, 7)},
                 {80, scan, feature(VX_FEATURE_SET_SCANNED_LINE, 1024), error::invalidParameter},
                 {80, scan, [](Bench &b) { b.base.SetExposure(1); }, error::unspecified},
                 {80, alternating, bin},
                 {80, alternating, scale},
                 {80, scale, alternating},
                 {80, partial, scale},
                 {84, nothing, partial},
                 {80, manualLog, gain},
                 {80, manualLog, test},
                 {80, test, gain},
                 {80, nothing, feature(VX_FEATURE_SET_LOG_VALUE, 1)},
                 {80, manualLog, feature(VX_FEATURE_SET_LOG_VALUE, 13), error::invalidParameter},
                 {108, manualLog, longer, error::accessDenied},
                 {108, longer, manualLog},
                 {108, nothing, feature(VX_FEATURE_SET_SHUTTER, VX_SHUTTER_GLOBAL_ALTERNATIVE)},
                 {80, nothing, feature(VX_FEATURE_SET_SHUTTER, 3), error::invalidParameter},
                 {108, nothing, feature(VX_FEATURE_SET_EXPOSURE_WINDOW_MODE, 1)},
                 {108, nothing, [](Bench &b) { b.base.SetBlackLevel(false, 9); }},
                 {80, nothing,
                  [](Bench &b) {
                      // 1.06 lies between factor 1 and the first step of the scaler, 1.125.
                      b.base.SetScaler({1, 1.06});
                  },
                  error::invalidParameter}};
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        Bench bench(c.id);
        c.first(bench);
        // Taken after the first step, so the comparison below concerns the refused step only. A
        // refusal must leave every setting as it was, with nothing half applied.
        const auto before = bench.base.GetSettings();
        EXPECT_EQ(CodeOf([&] { c.second(bench); }), c.code);
        EXPECT_TRUE(bench.base.GetSettings() == before);
    }
}

TEST(E2v, LetsTheFrameFollowALongExposure)
{
    Bench bench(108);
    bench.base.SetPixelClock(10);
    bench.base.Set(Prop::LongExposure, 1);
    // Asks for 20 seconds and gets 10, the longest that is possible at this clock. The low clock
    // of 10 MHz is set first because the limits of the timing depend on it.
    EXPECT_NEAR(bench.base.SetExposure(20'000), 10'000, 0.01);
    EXPECT_NEAR(bench.simulated->GetReadout().frameTime, 10, 0.001);
    // Without the long exposure the frame goes back to a second, and the exposure is cut from 10
    // seconds to fit into it.
    bench.base.Set(Prop::LongExposure, 0);
    EXPECT_NEAR(bench.base.GetFrameRate(), 1, 0.001);
    EXPECT_NEAR(bench.base.GetExposure(), 1000, 0.2);
}

TEST(E2v, SendsTheWindowsThatTheExposureHasRoomFor)
{
    Bench bench(108);
    // Reads back from the camera how many windows were sent to it. The second of the two numbers
    // is the count.
    const auto count = [&] { return bench.driver.ReadAbility<std::array<uint32_t, 2>>(0x2000)[1]; };
    bench.base.SetTrigger(true);
    bench.base.SetExposure(10);
    // Each window is a pause and a length in milliseconds, so the three take 3 ms each and 9 ms
    // together. The other 61 are zero and do not count.
    std::array<VxExposureWindow, 64> windows{{{1, 2}, {1, 2}, {1, 2}}}, reported;
    ASSERT_EQ(bench.Feature(VX_FEATURE_SET_EXPOSURE_WINDOWS, windows), error::none);
    ASSERT_EQ(bench.Feature(VX_FEATURE_SET_EXPOSURE_WINDOW_MODE, 1), error::none);
    EXPECT_EQ(std::pair(bench.Register(0x0B), bench.Register(0x47)), std::pair(0x130u, 0x76Fu));
    bench.base.SetExposure(7);
    // 7 ms have room for two windows of 3 ms but not for the third. The library keeps all three,
    // so they are sent again once the exposure is back at 10.
    EXPECT_EQ(count(), 2u);
    bench.base.SetExposure(10);
    EXPECT_EQ(count(), 3u);
    // NaN is tried in both places because it makes every comparison with a limit false, so a check
    // that only looks for values out of range would let it through.
    for (const VxExposureWindow first :
         {VxExposureWindow{0.04, 2}, {1, 4}, {std::nan(""), 1}, {1, std::nan("")}, {-1, 3}}) {
        windows[0] = first;
        EXPECT_EQ(bench.Feature(VX_FEATURE_SET_EXPOSURE_WINDOWS, windows), error::invalidParameter);
    }
    ASSERT_EQ(bench.Feature(VX_FEATURE_GET_EXPOSURE_WINDOWS, reported), error::none);
    // Also shows that the refused lists did not replace the one that was accepted.
    EXPECT_NEAR(reported[2].length, 2, 1e-9);
    // The windows need the trigger, so it cannot be switched off while their mode is on.
    EXPECT_EQ(CodeOf([&] { bench.base.SetTrigger(false); }), error::notSupported);
}

// ---- As applications see it

class E2vCamera : public SimulatedCameras {
protected:
    // Wide enough for two sensors side by side, 2 * 1280 pixels of one byte. The 1200 lines
    // allocated with it cover the taller chip.
    static constexpr int pitch = 2560;
    void Open(const std::string &camera, const std::string &settings = "")
    {
        Connect("[Camera1]\nPace=free\n" + camera + "\n");
        // The temporary stream is closed at the end of the statement, so the settings are
        // completely on disk before the camera is opened.
        std::ofstream(folder + "/settings.ini") << "[Parameters]\n" << settings;
        OpenConnected(0, VX_CM_MONO8);
    }
    // Opens a camera of the current connection and gives it one image memory. The assertions leave
    // only this function when they fail, so a caller that must stop as well wraps the call in
    // ASSERT_NO_FATAL_FAILURE.
    void OpenConnected(uint32_t number, int colorMode)
    {
        // The variable goes in as the number of the camera and comes back as its handle.
        ASSERT_EQ(vx_InitCamera(&(handle = number), nullptr), 0);
        ASSERT_EQ(vx_SetColorMode(handle, colorMode), 0);
        ASSERT_EQ(vx_AllocImageMem(handle, pitch, 1200, 8, &pixels, &id), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    }
    // Some tests close the camera themselves, so the result of this call is not checked.
    ~E2vCamera() override { vx_ExitCamera(handle); }

    // The size is taken from the type of the record, so the argument needs exactly the type that
    // the command expects. A variable passed here receives the answer of a command that reads.
    template <class Record> int Aoi(uint32_t command, Record &&record)
    {
        return vx_AOI(handle, command, &record, sizeof record);
    }
    template <class Record> int Feature(uint32_t command, Record &&record)
    {
        return vx_DeviceFeature(handle, command, &record, sizeof record);
    }
    std::array<int, 4> Area()
    {
        VxRect area{};
        EXPECT_EQ(Aoi(VX_AOI_GET, area), 0);
        return {area.x, area.y, area.width, area.height};
    }
    void Take() { ASSERT_EQ(vx_FreezeVideo(handle, patience / 10), 0); }
    // The cast matters where char is signed: a pixel of 200 would otherwise come out as -56. Lines
    // are always a full pitch apart, however narrow the area is.
    int At(int x, int y) const { return static_cast<uint8_t>(pixels[y * pitch + x]); }
    // How far two pixels of a ramp lie apart on the sensor: it rises by 1 a column and 2 a line.
    int Rise(int x, int y, int fromX = 0, int fromY = 0) const
    {
        // The ramp wraps around at 256, so the difference is taken modulo 256. Rising from 250 to
        // 4 gives -246 & 0xFF = 10.
        return (At(x, y) - At(fromX, fromY)) & 0xFF;
    }
    // Copies the settings from inside the library, so a test can compare the whole state at once
    // instead of asking for each value through the interface.
    CSensorBase::Settings Settings()
    {
        CSensorBase::Settings now;
        api::Call("", handle, [&](CDevice &camera) { now = camera.Sensor().GetSettings(); });
        return now;
    }

    char *pixels = nullptr;
    int32_t id = 0;
};

TEST_F(E2vCamera, ScalesTheSamePartOfTheScene)
{
    Open("Sensor=80\nPicture=ramp");
    ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{80, 40, 400, 200}), 0);
    ASSERT_EQ(vx_SetSensorScaler(handle, VX_SCALER_ON, 2.5), 0);
    // The area is counted in scaled pixels and shrinks with the image: 80, 40, 400 and 200 divided
    // by 2.5.
    EXPECT_EQ(Area(), (std::array{32, 16, 160, 80}));
    Take();
    // 20 pixels cover 50 columns, a rise of 50. 10 lines cover 25 lines of the sensor, which rise
    // by 2 each and give 50 too.
    EXPECT_EQ(std::pair(Rise(20, 0), Rise(0, 10)), std::pair(50, 50));
    VxSensorScalerInfo info;
    ASSERT_EQ(vx_GetSensorScalerInfo(handle, &info, sizeof info), 0);
    EXPECT_EQ(std::tuple(info.mode, info.step_count, info.max, info.current), std::tuple(1u, 24u, 4.0, 2.5));

    // The list type already contains its first entry, so room for 15 formats needs 14 more.
    std::vector<std::byte> room(sizeof(VxImageFormatList) + 14 * sizeof(VxImageFormat));
    auto *list = new (room.data()) VxImageFormatList{sizeof(VxImageFormat), 15, {}, {}};
    ASSERT_EQ(vx_ImageFormat(handle, VX_IMAGE_FORMAT_GET_LIST, list, uint32_t(room.size())), 0);
    for (VxImageFormat format : std::span(+list->formats, 15)) {
        ASSERT_EQ(vx_ImageFormat(handle, VX_IMAGE_FORMAT_SET, &format.id, 4), 0) << format.name;
        EXPECT_EQ(Area(), (std::array{format.x, format.y, format.width, format.height})) << format.name;
        EXPECT_EQ(Settings().scaler.factor, format.scaler);
    }
}

TEST_F(E2vCamera, ReadsAlternatingAreasEachForItsFrames)
{
    // The sensor sends two lines more than the area has. They must not show.
    Open("Sensor=80\nBoard=0x40\nPicture=ramp");
    ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 0, 64, 8}), 0);
    VxAlternatingArea alternate{};
    // The gain of 101 is out of range, so the first attempt must be refused. The odd x is
    // deliberate and shows its effect in the pictures below.
    alternate.area = 2, alternate.frames = 2, alternate.x = 11, alternate.y = 20, alternate.exposure = 1,
    alternate.gain = 101;
    EXPECT_EQ(Aoi(VX_AOI_SET_ALTERNATING_AREA, alternate), VX_INVALID_PARAMETER);
    VxAlternatingArea follower{};
    follower.area = 1;
    double exposure = 0;
    ASSERT_EQ(vx_SetHardwareGain(handle, 20, VX_KEEP, VX_KEEP, VX_KEEP) |
                  Aoi(VX_AOI_GET_ALTERNATING_AREA, follower),
              0);
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_GET, &exposure, sizeof exposure), 0);
    // An area that is not detached follows the camera, so it reports the general exposure and the
    // gain of 20 just set.
    EXPECT_EQ(std::pair(follower.exposure, follower.gain), std::pair(exposure, 20));
    alternate.gain = 50, alternate.detached = 1;
    ASSERT_EQ(Aoi(VX_AOI_SET_ALTERNATING_AREA, alternate), 0);
    ASSERT_EQ(Aoi(VX_AOI_SET_ALTERNATING_MASK, 3), 0);
    EXPECT_EQ(Area(), (std::array{0, 0, 64, 8}));
    std::vector<int> corners;
    for (int frame = 0; frame < 5; frame++) {
        Take();
        corners.push_back(At(0, 0));
        EXPECT_EQ(At(0, 8), 0);
    }
    // The main area and area 1 give one frame each from the origin, then area 2 gives its two
    // frames, then it starts over. Area 2 shows 10 + 2 * 20 = 50, so its x of 11 was rounded down
    // to 10.
    EXPECT_EQ(corners, (std::vector{0, 0, 50, 50, 0}));

    double ms = 3;
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &ms, sizeof ms), 0);
    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_LEFT_RIGHT), 0);
    const AlternatingAreas alternating = Settings().alternating;
    // Area 1 takes the new exposure over, while the detached area 2 keeps its own.
    EXPECT_EQ(std::pair(alternating.areas[0].exposure, alternating.areas[1].exposure),
              std::pair(ms, alternate.exposure));
    // Mirroring moves each area on the sensor: 1280 - 64 - 0 = 1216 and 1280 - 64 - 10 = 1206.
    EXPECT_EQ(std::pair(alternating.areas[0].x, alternating.areas[1].x), std::pair(1216, 1206));
}

TEST_F(E2vCamera, ShowsWhichAlternatingAreaAPictureIsFrom)
{
    Connect("[Camera1]\nSensor=81\nBoard=0x40\nPicture=ramp\nPace=free\n" // its frames begin with a header
            "[Camera2]\nSensor=109\nBoard=0x60\nPicture=ramp\nPace=free\n"
            "[Camera3]\nSensor=80\nBoard=0x84\nPicture=ramp\nPace=free\n");
    for (uint32_t number = 1; number <= 3; number++) {
        SCOPED_TRACE(number);
        ASSERT_NO_FATAL_FAILURE(OpenConnected(number, VX_CM_SENSOR_RAW8));
        ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 0, 64, 8}) | Aoi(VX_AOI_SET_ALTERNATING_MASK, 7), 0);
        // Areas are named by their bit in the mask, with 0 for the main one. Mask 7 thus gives 0,
        // 1, 2, 4 and then begins again.
        for (const int area : {0, 1, 2, 4, 0}) {
            Take();
            VxImageInfo info;
            ASSERT_EQ(vx_GetImageInfo(handle, id, &info, sizeof info), 0);
            EXPECT_EQ(info.filter_code, area);
            // Checks that the picture itself is unharmed, wherever the board puts the mark of the
            // area.
            EXPECT_EQ(std::pair(Rise(63, 0), Rise(0, 7)), std::pair(63, 14));
        }
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(E2vCamera, ReadsAGridInBothForms)
{
    Open("Sensor=108\nPicture=ramp");
    ASSERT_EQ(Aoi(VX_AOI_SET_GRID, VxAoiGrid{{{11, 44}, {100, 116}}, {{4, 12}, {50, 54}}}), 0);
    // The first columns, 11 to 44, are rounded to 10 and a width of 32. With the 16 of the second
    // strip that makes 48, and the rows add up to 8 + 4 = 12.
    EXPECT_EQ(Area(), (std::array{0, 0, 48, 12}));
    Take();
    EXPECT_EQ(std::pair(Rise(32, 0), Rise(0, 8)), std::pair(90, 92));
    uint32_t active = 1;
    ASSERT_EQ(Aoi(VX_AOI_GET_LIST_ACTIVE, active), 0);
    EXPECT_EQ(active, 0u);
    EXPECT_EQ(vx_SetBinning(handle, VX_VERTICAL_2 | VX_HORIZONTAL_2), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetSensorScaler(handle, VX_SCALER_ON, 2), VX_NOT_SUPPORTED);
    ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 0, 48, 12}), 0);
    Take();
    // A plain area ends the grid, so neighbouring pixels are neighbours on the sensor again.
    EXPECT_EQ(Rise(32, 0), 32);

    VxAoiEntry entries[4] = {{8, 2, 8, 2, VX_AOI_IN_USE}, {40, 10, 8, 2, VX_AOI_IN_USE}};
    ASSERT_EQ(Aoi(VX_AOI_SET_ALTERNATING_MASK, 1), 0);
    EXPECT_EQ(Aoi(VX_AOI_CHECK_LIST, VxAoiList{4, 0, entries}), VX_NOT_SUPPORTED);
    ASSERT_EQ(Aoi(VX_AOI_SET_ALTERNATING_MASK, 0), 0);
    ASSERT_EQ(Aoi(VX_AOI_SET_LIST, VxAoiList{4, 0, entries}), 0);
    Take();
    // The two entries on the diagonal become a grid of two strips each way. The second corner lies
    // 40 - 8 = 32 columns and 10 - 2 = 8 lines further, which gives 32 + 16 = 48.
    EXPECT_EQ(Rise(8, 2), 48);
    VxAoiGrid grid;
    ASSERT_EQ(Aoi(VX_AOI_GET_GRID, grid), 0);
    EXPECT_EQ(std::pair(grid.columns[1].first, grid.rows[1].end), std::pair(40, 12));
    // The second strip starts inside the first and ends at the largest int, where rounding up or
    // adding would overflow.
    EXPECT_EQ(Aoi(VX_AOI_SET_GRID, VxAoiGrid{{{0, 32}, {16, INT32_MAX}}, {{0, 8}}}), VX_INVALID_PARAMETER);
    ASSERT_EQ(vx_AOI(handle, VX_AOI_RESET_GRID, nullptr, 0), 0);
    EXPECT_EQ(Area(), (std::array{0, 0, 1600, 1200}));
}

TEST_F(E2vCamera, RepeatsLinesInLineScanAndPartialReadout)
{
    Open("Sensor=80\nPicture=ramp");
    ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 0, 64, 12}), 0);
    ASSERT_EQ(Feature(VX_FEATURE_SET_LINE_SCAN, VX_LINE_SCAN_ON), 0);
    ASSERT_EQ(Feature(VX_FEATURE_SET_SCANNED_LINE, 0), 0);
    Take();
    EXPECT_EQ(Rise(5, 11), 5);
    ASSERT_EQ(Feature(VX_FEATURE_SET_LINE_SCAN, 0), 0);
    ASSERT_EQ(Feature(VX_FEATURE_SET_PARTIAL_READOUT, 1), 0);
    // 12 lines cannot be divided into parts of 5, but into four parts of 3.
    EXPECT_EQ(Feature(VX_FEATURE_SET_PARTIAL_LINES, 5), VX_INVALID_PARAMETER);
    ASSERT_EQ(Feature(VX_FEATURE_SET_PARTIAL_LINES, 3), 0);
    Take();
    EXPECT_EQ(std::pair(Rise(0, 2), Rise(0, 9)), std::pair(4, 0));
    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_LEFT_RIGHT | VX_MIRROR_UP_DOWN), 0);
    Take();
    // The mirror turns each part by itself. Pixel (0, 0) now lies 5 columns and 2 lines above (5,
    // 2) on the ramp, 5 + 4 = 9, and the parts still begin alike.
    EXPECT_EQ(std::pair(Rise(0, 0, 5, 2), Rise(0, 9)), std::pair(9, 0));
    VxSensorInfo info;
    ASSERT_EQ(vx_GetSensorInfo(handle, &info), 0);
    EXPECT_EQ(info.max_height, 8000u);
}

// Each picture takes a second or longer. The ball of the scene is never away from line 720 for that long.
TEST_F(E2vCamera, ShowsWhatMovesPastInLineScanAndPartialReadout)
{
    Open("Sensor=80");
    for (auto [mode, on, place] :
         {std::tuple(VX_FEATURE_SET_LINE_SCAN, +VX_LINE_SCAN_ON, VX_FEATURE_SET_SCANNED_LINE),
          {VX_FEATURE_SET_PARTIAL_READOUT, 1, VX_FEATURE_SET_PARTIAL_POSITION}}) {
        ASSERT_EQ(Feature(mode, on), 0);
        ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 0, 1280, 1000}), 0);
        ASSERT_EQ(Feature(place, 720), 0);
        ASSERT_EQ(vx_SetFrameRate(handle, 1, nullptr), 0); // a partial readout is as slow by itself
        Take();
        // Compares each of the 1000 lines with the one after it. They are all equal only if
        // nothing moved past, so at least one pair has to differ.
        EXPECT_FALSE(std::equal(pixels, pixels + 999 * pitch, pixels + pitch)) << mode;
        ASSERT_EQ(Feature(mode, 0), 0);
    }
}

TEST_F(E2vCamera, JoinsTwoSensorsAndKeepsTheirBlackLevels)
{
    Open("Sensor=80\nBoard=0x88\nPicture=ramp");
    EXPECT_EQ(Area(), (std::array{0, 0, 2560, 1024}));
    // The area has to span both sensors, so only its height can be reduced.
    EXPECT_NE(Aoi(VX_AOI_SET, VxRect{0, 0, 1280, 8}), 0);
    ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 0, 2560, 8}), 0);
    Take();
    // Column 1283 is column 3 of the second sensor, whose ramp starts again at 1280.
    EXPECT_EQ(Rise(1283, 0), 3);
    uint32_t levels = 0;
    // There is nothing to report until the two levels have been set.
    EXPECT_NE(Feature(VX_FEATURE_GET_TWIN_BLACK_LEVELS, levels), 0);
    ASSERT_EQ(Feature(VX_FEATURE_SET_TWIN_BLACK_LEVELS, 250 << 16 | 40), 0);
    ASSERT_EQ(Feature(VX_FEATURE_GET_TWIN_BLACK_LEVELS, levels), 0);
    EXPECT_EQ(levels, 250u << 16 | 40);
    uint32_t second = 0; // the offset of the second sensor, which is written last
    ASSERT_EQ(vx_ReadFPGARegister(handle, 7, 0x38, &second, 4), 0);
    EXPECT_EQ(second, 0x7F00u);
    EXPECT_EQ(vx_SetSensorTestImage(handle, 1, 0), 0);
}

TEST_F(E2vCamera, ShowsTheSameSceneWithBothSensorsAlsoMirrored)
{
    Open("Sensor=80\nBoard=0x88\nLight=3 3 3");
    ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 200, 2560, 8}), 0);
    for (const int effects : {VX_MIRROR_UP_DOWN, VX_MIRROR_LEFT_RIGHT}) {
        ASSERT_EQ(vx_SetRopEffect(handle, effects), 0);
        Take();
        // Compares the left half of the first line with the right half. Each sensor is mirrored
        // within its own half, and both must end up showing the same part of the scene.
        EXPECT_TRUE(std::equal(pixels, pixels + 1280, pixels + 1280)) << effects;
    }
}

TEST_F(E2vCamera, OpensWithMoreClocksByItsSettingAndMovesTheFlashThen)
{
    Open("Sensor=80", "ExtendedPixelClockE2V=1\n");
    // This clock is beyond the ordinary limit of 86 MHz, so it is accepted only because the
    // setting in the file took effect on opening.
    EXPECT_EQ(vx_SetPixelClock(handle, 128), 0);
    uint32_t standard = 1;
    ASSERT_EQ(Feature(VX_FEATURE_GET_EXTENDED_CLOCKS_DEFAULT, standard), 0);
    EXPECT_EQ(standard, 0u);
    double ms = 2;
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &ms, sizeof ms), 0);
    VxFlashTimes flash;
    ASSERT_EQ(vx_IO(handle, VX_IO_GET_FLASH, &flash, sizeof flash), 0);
    EXPECT_NEAR(flash.duration, 2000, 1);
    ASSERT_EQ(Feature(VX_FEATURE_SET_EXTENDED_CLOCKS, 0), 0);
    // Leaving the extended clocks brings the clock down from 128 to the ordinary limit.
    EXPECT_EQ(Settings().clockMHz, 86u);
}

TEST_F(E2vCamera, HasNoGlobalFlashWhileARollingShutterNeverOpensAllLines)
{
    Open("Sensor=108");
    ASSERT_EQ(Feature(VX_FEATURE_SET_SHUTTER, VX_SHUTTER_ROLLING), 0);
    double ms = 2;
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &ms, sizeof ms), 0);
    VxFlashTimes flash;
    // Reading 1200 lines takes longer than the exposure of 2 ms, so the first line closes before
    // the last one opens. With the 8 lines set below, there is a time when all are open.
    EXPECT_EQ(vx_IO(handle, VX_IO_GET_FLASH_GLOBAL, &flash, sizeof flash), VX_FAILURE);
    ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 0, 64, 8}), 0);
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &ms, sizeof ms), 0);
    EXPECT_EQ(vx_IO(handle, VX_IO_GET_FLASH_GLOBAL, &flash, sizeof flash), 0);
}

TEST_F(E2vCamera, EndsTheAutomaticGainWhenALogarithmicModeTakesItsPlace)
{
    Open("Sensor=80");
    double on = 1;
    ASSERT_EQ(vx_SetAutoParameter(handle, VX_AUTO_SET_GAIN, &on, nullptr), 0);
    ASSERT_EQ(Feature(VX_FEATURE_SET_LOG_MODE, uint32_t{VX_LOG_RESPONSE_MANUAL}), 0);
    EXPECT_EQ(vx_SetExposureTime(handle, 5, nullptr), 0);
    ASSERT_EQ(vx_SetAutoParameter(handle, VX_AUTO_GET_GAIN, &on, nullptr), 0);
    // The variable still held the 1 from switching the gain control on, so the 0 comes from the
    // library.
    EXPECT_EQ(on, 0);
}

TEST_F(E2vCamera, StartsNoSequencerWithTheScalerOrAlternatingAreas)
{
    Open("Sensor=80");
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    const auto configure = [&](uint32_t on = 1) {
        return vx_Sequencer(handle, VX_SEQUENCER_SET_CONFIGURING, &on, sizeof on);
    };
    ASSERT_EQ(vx_SetSensorScaler(handle, VX_SCALER_ON, 2), 0);
    EXPECT_NE(configure(), 0);
    ASSERT_EQ(vx_SetSensorScaler(handle, VX_SCALER_OFF, 1) | Aoi(VX_AOI_SET_ALTERNATING_MASK, 1), 0);
    EXPECT_NE(configure(), 0);
    ASSERT_EQ(Aoi(VX_AOI_SET_ALTERNATING_MASK, 0) | configure(), 0);
    // Configuring has begun with the line before, and from then on a grid is refused. Setting the
    // mask to 0 changes nothing and stays allowed.
    EXPECT_EQ(Aoi(VX_AOI_SET_GRID, VxAoiGrid{{{0, 64}, {}}, {{0, 64}, {}}}), VX_NOT_SUPPORTED);
    ASSERT_EQ(Aoi(VX_AOI_SET_ALTERNATING_MASK, 0), 0);
    EXPECT_EQ(configure(), 0);
}

TEST_F(E2vCamera, KeepsTheWindowsOfItsExposureInFiles)
{
    Open("Sensor=108");
    const std::string file = folder + "/set.ini";
    std::array<VxExposureWindow, 64> windows;
    windows.fill({0.25, 0.125});
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    ASSERT_EQ(Feature(VX_FEATURE_SET_EXPOSURE_WINDOWS, windows), 0);
    VxPwm pwm{100, 0.5};
    ASSERT_EQ(vx_IO(handle, VX_IO_SET_PWM, &pwm, sizeof pwm), 0);
    ASSERT_EQ(Feature(VX_FEATURE_SET_EXPOSURE_WINDOW_MODE, 1), 0);
    EXPECT_EQ(vx_IO(handle, VX_IO_SET_PWM, &pwm, sizeof pwm), VX_NOT_SUPPORTED);
    const sensor::Setup wanted = Settings();
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()) | vx_SaveParameters(handle, "/cam/set1"), 0);
    ASSERT_EQ(vx_LoadParameters(handle, "/cam/set1"), 0);
    // The set in the camera does not contain the windows, so loading it leaves none. This also
    // proves that the file brings them back afterwards.
    EXPECT_TRUE(Settings().windows.empty());
    ASSERT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(Settings().windows.size(), 64u);
    EXPECT_TRUE(wanted == Settings());
    std::ofstream(file) << "[Exposure windows]\nPause 1=1e9\nLength 1=1\n";
    EXPECT_EQ(vx_LoadParameters(handle, file.c_str()), VX_INVALID_PARAMETER);
}

// The camera's memory then holds zeros, or the remains of another set, where the third part would be.
TEST_F(E2vCamera, LoadsSetsThatWereStoredWithoutTheThirdPart)
{
    Open("Sensor=80");
    ASSERT_EQ(Feature(VX_FEATURE_SET_SHUTTER, VX_SHUTTER_ROLLING), 0);
    // Taken before the alternating area is changed, because that change is what the sets below
    // must come back without.
    const sensor::Setup wanted = Settings();
    ASSERT_EQ(Aoi(VX_AOI_SET_ALTERNATING_AREA, VxAlternatingArea{4, 9, 0, 0, 1.5, 30, {}, 1, {}, 0, {}}), 0);
    ASSERT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_SAVE_TO_CAMERA, nullptr, 0), 0);
    for (const uint8_t rest : {0x00, 0x01, 0xFF}) {
        api::Call("", handle, [=](CDevice &camera) {
            // Overwrites bytes 752 to 1023, 272 in all, after the set was saved. The reset that
            // follows makes sure the shutter mode comes from the remaining parts and not from the
            // running camera.
            camera.driver.WriteMemory(MemoryPlace::Eeprom, 752, std::vector(272, std::byte(rest)));
        });
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        EXPECT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_LOAD_FROM_CAMERA, nullptr, 0), 0);
        EXPECT_TRUE(wanted == Settings());
    }
}

// Boards tell only the two chips apart. Each chip meets each board, and each id some board.
struct E2vBoards : E2vCamera, testing::WithParamInterface<const char *> {};

TEST_P(E2vBoards, ShowTheSceneFreeRunningAndTriggered)
{
    constexpr int boards[] = {0x88, 0x40, 0x41, 0x42, 0x60, 0x62, 0x64, 0x65, 0x80,
                              0x81, 0x82, 0x84, 0x86, 0x87, 0x8A, 0x8B, 0x8C};
    const formats::SensorType &type = formats::SensorNamed(GetParam());
    std::vector<uint16_t> ids;
    for (uint16_t sensor = 0; sensor < 1000; sensor++)
        if (type.Has(sensor)) ids.push_back(sensor);
    std::vector<std::string> cameras;
    std::string all;
    // The board for two sensors stands first in the list, so that the wider chip can skip it by
    // dropping one entry. The ids are used in turn and start over when there are more boards than
    // ids.
    for (size_t i = 0; const int board : std::span(boards).subspan(type.width > 1280)) {
        cameras.push_back("Sensor=" + std::to_string(ids[i++ % ids.size()]) +
                          "\nBoard=" + std::to_string(board));
        // The index was already raised above, so the sections count from 1, as the numbers of the
        // cameras do.
        all += "[Camera" + std::to_string(i) + "]\nPace=free\nPicture=ramp\n" + cameras.back() + "\n";
    }
    Connect(all);
    for (uint32_t number = 1; const std::string &camera : cameras) {
        SCOPED_TRACE(camera);
        ASSERT_NO_FATAL_FAILURE(OpenConnected(number++, VX_CM_SENSOR_RAW8));
        const int width = Area()[2];
        ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 0, width, 8}), 0);
        Take();
        // Measured at the right edge, where a wrong line length would show: 10 columns and 6 lines
        // of 2 make 22.
        EXPECT_EQ(Rise(width - 2, 6, width - 12), 22);
        // Clears the free-running picture. Otherwise it would pass the second check even if no
        // triggered picture arrived.
        std::fill_n(pixels, 8 * pitch, 0);
        ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
        // Take blocks until the picture is there, so it runs in a thread of its own. The trigger
        // is repeated every 5 ms, because this thread cannot tell when the camera has begun to
        // wait for one.
        const auto frame = std::async(std::launch::async, [this] { Take(); });
        while (frame.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready)
            vx_ForceTrigger(handle);
        EXPECT_EQ(Rise(width - 2, 6, width - 12), 22);
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }
}
INSTANTIATE_TEST_SUITE_P(, E2vBoards, testing::Values("EV76C560", "EV76C570"));

TEST_F(E2vCamera, GetsItsModesBackFromFilesAndFromItsMemory)
{
    Open("Sensor=108");
    const std::string file = folder + "/set.ini";
    // The modes are split into groups because some exclude each other: the scaler, for instance,
    // cannot be combined with alternating areas.
    const std::function<void()> modes[] = {
        [&] {
            ASSERT_EQ(vx_SetSensorScaler(handle, VX_SCALER_ON, 1.625), 0);
            ASSERT_EQ(Feature(VX_FEATURE_SET_SHUTTER, VX_SHUTTER_GLOBAL_RESET), 0);
            ASSERT_EQ(Feature(VX_FEATURE_SET_LOG_MODE, VX_LOG_RESPONSE_MANUAL) |
                          Feature(VX_FEATURE_SET_LOG_VALUE, 5) | Feature(VX_FEATURE_SET_LOG_GAIN, 2),
                      0);
            ASSERT_EQ(Feature(VX_FEATURE_SET_LINE_SCAN, VX_LINE_SCAN_ON) |
                          Feature(VX_FEATURE_SET_SCANNED_LINE, 77),
                      0);
        },
        [&] {
            ASSERT_EQ(Aoi(VX_AOI_SET, VxRect{0, 0, 64, 8}) | Aoi(VX_AOI_SET_ALTERNATING_MASK, 7), 0);
            // 256 frames do not fit into one byte, so a set that stores the number too narrowly
            // would come back different.
            ASSERT_EQ(Aoi(VX_AOI_SET_ALTERNATING_AREA,
                          VxAlternatingArea{4, 256, 10, 20, 1.5, 30, {}, 1, {}, 0, {}}),
                      0);
        },
        [&] {
            ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE) |
                          Feature(VX_FEATURE_SET_EXPOSURE_WINDOW_MODE, 2),
                      0);
        }};
    for (const auto &set : modes) {
        SCOPED_TRACE(&set - modes);
        set();
        const sensor::Setup wanted = Settings();
        ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_SAVE_TO_CAMERA, nullptr, 0), 0);
        // Without the reset the comparison would succeed even if loading did nothing. The same
        // holds before loading from the camera's memory, and the last reset clears the way for the
        // next group.
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        ASSERT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
        EXPECT_TRUE(wanted == Settings());
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        ASSERT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_LOAD_FROM_CAMERA, nullptr, 0), 0);
        EXPECT_TRUE(wanted == Settings());
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
    }
}

} // namespace
