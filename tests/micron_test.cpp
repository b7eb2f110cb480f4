// The Micron sensors that are only rows of the library's tables, and what holds for MT9P001 and MT9J001, too.
#include "core/library.h"
#include "device/device.h"
#include "micronbench.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include <future>
#include <random>

using namespace micronbench;

namespace {

// Checks how settings of Micron sensors become register values, and how pictures come out in an
// application. The first tests use a bench that joins a sensor object to a simulated chip: they
// change a setting through the object, then read the chip's registers or its readout and compare.
// The later ones mostly connect whole simulated cameras and go through the vx_ calls. The
// constants name the colour ids that the tables of cases use; other sensors appear by their
// number.
constexpr uint16_t v403 = 17, d001 = 8, d131 = 23, m001 = 41, m131 = 21, t001 = 10, p001 = 12,
                   j001 = 63; // in colour
// The sensors for the tests that run over many. The ids p001 and j001 are not among them and take
// part only where a test names them.
constexpr uint16_t all[] = {v403, d001, d131, m001, m131, t001, 16, 7, 22, 40, 20, 9, 61, 68};

// The same area is set on each sensor, at 8, 10 and of 200 x 100 pixels. For d001, register 1 is
// 12 + 10 = 22 and register 2 is 24 + 8 = 32. With the subsampling 0x009, rows count twice and
// columns four times: 12 + 2 * 10 = 32 and 24 + 4 * 8 = 56.
TEST(Micron, SetsWindowAndLineOfAnArea)
{
    const struct {
        uint16_t id;
        uint32_t binning, subsampling;
        Words window; // registers 1 to 5
        int clocks;
        // Registers that show the reduction, and what they must hold. Both lists are empty where a
        // case has nothing to check there.
        Words mode = {}, modeHolds = {};
    } cases[] = {
        {v403, 0, 0, {18, 18, 120, 216, 0}, 671},
        {d001, 0, 0, {22, 32, 99, 201, 19}, 617},
        {d001, 0, 0x009, {32, 56, 198, 802, 19}, 617, {0x1E, 0x20}, {0x204, 0x10}},
        {d131, 0, 0, {32, 62, 100, 202, 302}, 504},
        {d131, 1, 0, {42, 70, 200, 405, 915}, 1117, {0x20}, {0x8000}},
        {d131, 0, 0x408, {102, 86, 800, 809, 302}, 504, {0x20}, {0xB8}},
        {m001, 0, 0x402, {92, 36, 798, 402, 0x60}, 552, {0x1E, 0x20}, {0x620, 0x08}},
        {m131, 0, 0, {18, 34, 102, 202, 0xD8}, 418},
        {m131, 0, 0x009, {28, 60, 202, 813, 0xD8}, 418, {0x20}, {0x24}},
        {t001, 0, 0, {30, 40, 99, 201, 0x16}, 647},
        {t001, 0x21, 0, {40, 54, 198, 604, 0x16}, 1621, {0x22, 0x23}, {0x11, 0x522}},
        {t001, 0x300, 0, {80, 76, 598, 1205, 0x16}, 1947, {0x22, 0x23}, {0x25, 0x35}},
        {t001, 0, 0x240, {70, 77, 498, 1205, 0x16}, 647, {0x22, 0x23}, {4, 5}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(&one - cases);
        Bench bench(one.id);
        bench.base.SetBinning({one.binning});
        bench.base.SetSubsampling({one.subsampling});
        bench.base.SetAoi(RectOf(8, 10, 200, 100));
        EXPECT_EQ(bench.Read({1, 2, 3, 4, 5}), one.window);
        EXPECT_EQ(bench.Read(one.mode), one.modeHolds);
        // The step of the exposure is the time of one line in milliseconds. Times 1000 and the
        // clock in MHz it gives the line's length in clocks, whatever clock the sensor started
        // with.
        EXPECT_NEAR(bench.base.Chip().Exposures().step * 1000 * bench.base.Chip().PixelClock(), one.clocks,
                    1e-6);
    }
}

TEST(Micron, ChipsDoWhatIsReported)
{
    // The constant seed and the plain remainder, in place of a library distribution, keep the
    // sequence of numbers the same from run to run, so a failing round can be repeated.
    std::mt19937 random(1);
    const auto below = [&](int limit) { return int(random() % uint32_t(limit)); };
    for (const uint16_t id : all) {
        Bench bench(id, 0x84);
        CSensorBase &base = bench.base;
        for (int round = 0; round < 60 && !HasFailure(); round++) {
            SCOPED_TRACE(testing::Message() << id << ", round " << round);
            const Reductions modes = base.GetSupportedReductions();
            // One bit at an even place and one at an odd place, which stand for the two
            // directions: draws of 0 and 1 give 1 | 8 = 0x009. The mask below drops what the
            // sensor cannot do, so a round may reduce one direction only, or none.
            const uint32_t mode = 1u << 2 * below(7) | 2u << 2 * below(7);
            round % 2 ? base.SetBinning({mode & modes.binning})
                      : base.SetSubsampling({mode & modes.subsampling});
            base.SetMirror(below(2) ? VX_MIRROR_LEFT_RIGHT : 0);
            // Has to be read after the reduction and the mirror are set, because the limits depend
            // on the reduction.
            const Size max = base.GetAoiLimits().max;
            // Steps of 4 columns and 2 rows down from the largest area. With a limit of 640
            // columns the widths run from 640 to 36.
            const int width = max.width - 4 * below(max.width / 4 - 8),
                      height = max.height - 2 * below(max.height / 2 - 2);
            // The + 1 lets the area touch the far border, and keeps the divisor from becoming 0
            // when the area is as large as the limit. The masks round the position down to steps
            // of 4 and 2.
            base.SetAoi(RectOf(below(max.width - width + 1) & ~3, below(max.height - height + 1) & ~1, width,
                               height));
            const Clocks clocks = base.Chip().PixelClocks();
            // The range is read after the area is set. Where minimum and maximum are equal, as
            // with a fixed clock, the draw is from 1 value and adds 0.
            base.SetPixelClock(clocks.min + uint32_t(below(int(clocks.max - clocks.min + 1))));
            // Both calls return what was really set, not what was asked for. The chip is compared
            // with these values, so rounding in the library is no error, but a wrong report is.
            const double rate = base.SetFrameRate(1 + below(200)),
                         exposure = base.SetExposure(below(400) / 10.0);
            const Gains gains{below(101), below(101), below(101), 0};
            base.SetHardwareGain(gains);

            const simulation::Readout chip = bench.simulated->GetReadout();
            EXPECT_NEAR(chip.frameTime * rate, 1, 1e-9);
            EXPECT_NEAR(chip.exposure * 1000 / exposure, 1, 1e-9);
            const Rect &area = base.GetPicture().sent;
            EXPECT_EQ(std::pair(chip.columns.strips[0].size, chip.rows.strips[0].size),
                      std::pair(width, height));
            // The area counts pixels of the reduced picture, the chip counts its own columns and
            // rows. The position is therefore multiplied by the factor of each direction.
            EXPECT_EQ(std::pair(chip.columns.strips[0].first, chip.rows.strips[0].first),
                      std::pair(area.left * chip.factorX, area.top * chip.factorY));
            // The library reports factors in hundredths, so 100 means an unchanged signal. Channel
            // 0 is the master gain, channel 1 the red one.
            const auto factor = [&](int gain, size_t channel) {
                return base.Chip().GainFactors(gain)[channel] / 100.0;
            };
            // Only the product is compared, as sensors divide the gain differently over their
            // amplifiers. The codes of the gains have coarse steps, hence the wide tolerance of 7
            // %.
            EXPECT_NEAR(chip.gain * chip.colorGains[0] / (factor(gains.master, 0) * factor(gains.red, 1)), 1,
                        0.07);
        }
    }
}

TEST(Micron, ClocksFollowBoardAndReduction)
{
    const struct {
        uint16_t id;
        uint8_t board;
        uint32_t subsampling, min, max;
    } cases[] = {{v403, 0x60, 0, 5, 22},  {d001, 0x40, 8, 16, 50}, {d001, 0x81, 8, 5, 60},
                 {d131, 0x42, 0, 5, 43},  {d131, 0x80, 0, 3, 60},  {d131, 0x86, 0, 3, 56},
                 {m001, 0x41, 2, 5, 48},  {m001, 0x84, 0, 2, 61},  {m131, 0x8A, 0, 5, 40},
                 {t001, 0x40, 32, 5, 57}, {61, 0x40, 2, 24, 24},   {68, 0x80, 0, 24, 24}};
    for (const auto &[id, board, subsampling, min, max] : cases) {
        Bench bench(id, board);
        bench.base.SetSubsampling({subsampling});
        const Clocks clocks = bench.base.Chip().PixelClocks();
        EXPECT_EQ(std::pair(clocks.min, clocks.max), std::pair(min, max)) << id;
    }
    // A reduction that does not go with the clock is refused, and the error names the clock.
    EXPECT_EQ(CodeOf([] { Bench(d001).base.SetSubsampling({VX_HORIZONTAL_8}); }), error::invalidPixelClock);
    // Some pairs of sensor and board do not exist; the constructor of the bench already fails for
    // them.
    for (const uint16_t id : {m001, uint16_t{18}})
        EXPECT_EQ(CodeOf([=] { Bench(id, 0x82); }), error::invalidCameraType);

    Bench steps(82, 0x81); // makes 12 and 24 MHz only, whatever a parameter set says
    auto loaded = steps.base.GetSettings();
    // Loaded settings are adapted rather than refused: 20 MHz becomes 24. A direct call with a
    // clock that is not offered is an error, as the next block shows.
    loaded.clockMHz = 20;
    steps.base.Apply(loaded);
    EXPECT_EQ(steps.base.Chip().PixelClock(), 24);

    // With binning, this sensor takes 60 MHz but not 51. Without it the limit is 46, so taking the
    // binning away must lower a clock that was valid until then.
    Bench listed(19, BoardFacts{.type = 0x60, .fullRateLink = true, .extendedLogic = true});
    listed.base.SetBinning({VX_HORIZONTAL_2});
    EXPECT_EQ(CodeOf([&] { listed.base.SetPixelClock(51); }), error::invalidParameter);
    listed.base.SetPixelClock(60);
    listed.base.SetBinning({});
    EXPECT_EQ(listed.base.Chip().PixelClock(), 46);

    Bench bench(m131);
    // The board has to supply twice the pixel clock here, 80 MHz for 40.
    bench.base.SetPixelClock(40);
    EXPECT_EQ(bench.between.boardClock, 80);
    EXPECT_EQ(bench.Read({0x3F, 0x3B}), (Words{0x1720, 0x1C}));

    // Register 0xF0 selects a page, and 0x0A is another register on each page: it holds 1 on page
    // 0 and 6 on page 1. A change of the clock must end on page 0, or later accesses to plain
    // addresses would go astray.
    Bench paged(d131, 0x80);
    paged.base.SetPixelClock(45);
    EXPECT_EQ(paged.Read({0xF0, 0x0A}), (Words{0, 1}));
    paged.driver.WriteRegister16(0x5D, 0xF0, 1);
    EXPECT_EQ(paged.Read({0x0A}), Words{6});
}

// Gains are given as master, red, green, blue, but the registers from 0x2B hold green, blue, red,
// green. For m131, the colour gains 1, 2 and 3 thus read back as 0x1A8 for green 2, 0x1A9 for blue
// 3, 0x1A7 for red 1 and 0x1A8 again.
TEST(Micron, CodesItsGains)
{
    const struct {
        uint16_t id;
        Gains gains;
        Words codes; // green, blue, red, green
        std::array<uint32_t, 4> highest;
    } cases[] = {
        {v403, {50, 100, 25, 0}, {2, 6, 6, 18}, {100, 900, 900, 900}},
        {16, {50}, {10, 10, 10, 10}, {900, 100, 100, 100}},
        {d001, {50, 52, 53, 100}, {96, 103, 62, 96}, {100, 1200, 1200, 1200}},
        {m001, {0, 52, 53, 100}, {96, 103, 63, 96}, {100, 1300, 1300, 1300}},
        {40, {100}, {575, 575, 575, 575}, {1300, 100, 100, 100}},
        {60, {0}, {12, 12, 12, 12}, {1300, 100, 100, 100}},
        {d131, {40, 100, 0, 15}, {0xA6, 0xB5, 0xFF, 0xA6}, {580, 310, 310, 310}},
        {m131, {100, 1, 2, 3}, {0x1A8, 0x1A9, 0x1A7, 0x1A8}, {427, 310, 310, 310}},
        {t001, {10, 5, 0, 100}, {0xB07, 0xB39, 0xB09, 0xB07}, {1211, 725, 725, 725}},
    };
    for (const auto &[id, gains, codes, highest] : cases) {
        SCOPED_TRACE(id);
        Bench bench(id);
        bench.base.SetHardwareGain(gains);
        EXPECT_EQ(bench.Read({0x2B, 0x2C, 0x2D, 0x2E}), codes);
        EXPECT_EQ(bench.base.Chip().GainFactors(100), highest);
        // A highest factor of 100 means that the sensor has no master amplifier. The master gain
        // that was asked for is then dropped and reads back as 0.
        EXPECT_EQ(bench.base.GetHardwareGains().master, highest[0] > 100 ? gains.master : 0);
    }
}

TEST(Micron, SendsOnlyWhatChangesAndGainsTogether)
{
    // A new exposure touches one register. Anything more would cost requests to the camera at
    // every step of an exposure control.
    for (const uint16_t id : all) {
        Bench bench(id);
        EXPECT_EQ(bench.Written([&] { bench.base.SetExposure(3); }), Words{0x09}) << id;
    }
    Bench bench(d001);
    // Green stays at 0, so only red, 0x2D, and blue, 0x2C, are written. The two accesses to 0x07
    // enclose them, which makes both gains take effect together.
    EXPECT_EQ(bench.Written([&] {
        bench.base.SetHardwareGain({0, 52, 0, 100});
    }),
              (Words{0x07, 0x2D, 0x2C, 0x07}));
}

TEST(Micron, TestImagesGiveTheBlackLevelBack)
{
    for (const uint16_t id : {d001, d131, m001, m131, t001}) {
        SCOPED_TRACE(id);
        Bench bench(id);
        // The m001 gets a manual level, the others keep the automatic one. The check on the level
        // below makes sure that there is something to give back at all.
        bench.base.SetBlackLevel(id != m001, 120);
        const simulation::Readout before = bench.simulated->GetReadout();
        EXPECT_GT(before.blackLevel, 0.015);
        // Images 1 and 2 have fixed levels, full and none, and ignore the value. Image 0x10000
        // takes it as a share of 4095, so 819 gives 0.2. Sensors without an image skip it.
        for (const auto &[image, level] : {std::pair(1u, 1.0), {2, 0}, {0x10000, 819 / 4095.0}}) {
            if (!(bench.base.GetSupportedTestImages() & image)) continue;
            bench.base.SetSensorTestImage(image, 819);
            EXPECT_EQ(bench.simulated->GetReadout().test, simulation::Readout::Test::Level);
            EXPECT_EQ(bench.simulated->GetReadout().testLevel, level);
            bench.base.SetSensorTestImage(0, 0);
            // Compares the whole readout, so gains or offsets that were moved for the test image
            // must return as well.
            EXPECT_TRUE(bench.simulated->GetReadout() == before) << image;
        }
    }
    // This sensor cannot leave its automatic black level.
    EXPECT_EQ(CodeOf([] { Bench(t001).base.SetBlackLevel(false, 0); }), error::invalidParameter);
}

TEST(Micron, CalibratedBlackLevelFollowsTheGain)
{
    const Words offsets{0x4E, 0x60, 0x61, 0x63, 0x64};
    // clang-format off
    uint8_t record[] = {'N', 'F', '1', 0, 8, 0, 0, 0, 0, 0x34, 0x4E, 0, 9,
                        0xA8, 0, 10, 0, 20, 0, 30, 0, 40,  0xA8, 0, 62, 0, 20, 0, 4, 0, 41,
                        0xA8, 0, 51, 0, 0, 0, 0, 0, 0};
    // clang-format on
    const std::string_view bytes(reinterpret_cast<const char *>(record), sizeof record);
    // With a valid calibration record the sensor starts with a manual black level, without one
    // with the automatic.
    Bench bench(40, {.type = 0x40}, bytes);
    EXPECT_FALSE(bench.base.IsAutomaticBlackLevel());
    bench.base.SetBlackLevel(false, 60);
    EXPECT_EQ(bench.Read(offsets), (Words{9, 42, 40, 50, 60}));
    // The black level stays at 60; only the gain changes, and the offsets must be written again
    // with it. Over the three steps, register 0x60 goes from 42 to 68 and 94, and 0x63 from 50 to
    // 37 and 24.
    bench.base.SetHardwareGain({26});
    EXPECT_EQ(bench.Read(offsets), (Words{9, 68, 40, 37, 60}));
    bench.base.SetHardwareGain({90});
    EXPECT_EQ(bench.Read(offsets), (Words{9, 94, 40, 24, 61}));

    // The view refers to the array, so the second bench sees this change without a new view. It
    // must then behave as if there were no record.
    record[4] = 7; // a version that is too old
    Bench plain(40, {.type = 0x40}, bytes);
    EXPECT_TRUE(plain.base.IsAutomaticBlackLevel());
    plain.base.SetBlackLevel(false, 60);
    EXPECT_EQ(plain.Read(offsets), (Words{6, 16, 16, 10, 10}));
}

TEST(Micron, TriggersChangeBlankingAndFlash)
{
    const struct {
        uint16_t id;
        uint8_t board;
        uint32_t blank, flashOffset;
    } cases[] = {{v403, 0x40, 0, 0},     {d131, 0x40, 0x7FFF, 926}, {d131, 0x81, 0x7FFF, 1052},
                 {m001, 0x40, 473, 534}, {m131, 0x40, 576, 98},     {t001, 0x40, 3, 406}};
    for (const auto &[id, board, blank, flashOffset] : cases) {
        SCOPED_TRACE(id);
        Bench bench(id, board);
        // Blanking and exposure of the free-running sensor. Both must come back exactly when the
        // trigger is switched off, even where the trigger mode replaced them.
        const Words free = bench.Read({0x06, 0x09});
        bench.base.SetTrigger(true);
        EXPECT_EQ(bench.Read({0x06}), Words{blank});
        EXPECT_EQ(bench.base.Chip().GlobalFlash().offset, flashOffset);
        bench.base.SetTrigger(false);
        EXPECT_EQ(bench.Read({0x06, 0x09}), free);
    }

    Bench bench(t001);
    bench.base.SetTrigger(true);
    EXPECT_EQ(bench.Read({0x09}), Words{1539});
    // A frame takes 1570 lines of 2439 clocks at 24 MHz, which gives about 6.27 frames per second.
    EXPECT_NEAR(bench.base.GetFrameRate(), 24e6 / 2439 / 1570, 1e-9);
    // The flash lasts 6 lines, 6 * 2439 / 24 = 609.75 microseconds.
    EXPECT_NEAR(bench.base.Chip().GlobalFlash().duration, 6 * 2439 / 24.0, 1);
    // An exposure set while triggered must outlast the return to free running, so the value kept
    // is the one that the call really reached.
    const double exposure = bench.base.SetExposure(10);
    bench.base.SetTrigger(false);
    EXPECT_EQ(bench.base.GetExposure(), exposure);
}

TEST(Micron, BoardsHearOfANewClockOrTrigger)
{
    const struct {
        uint16_t id;
        uint8_t board;
        const char *clock, *on, *off; // frames that it waits, and levels of its trigger line
    } cases[] = {{d001, 0x40, "1", "1", "1"}, {m001, 0x40, "1", "1", "1_^_"}, {m001, 0x81, "1", "1", "1"},
                 {t001, 0x40, "1", "", ""},   {p001, 0x40, "", "2", "2"},     {m131, 0x40, "", "", ""}};
    for (const auto &[id, board, clock, on, off] : cases) {
        SCOPED_TRACE(id);
        Bench bench(id, board);
        // Turns the commands since the last call into a short text, in the order they were sent: a
        // digit for a told timing, ^ or _ for a level of the line. So 1_^_ means a timing, then
        // low, high, low. The list is emptied on the way, so each step sees only its own commands.
        const auto heard = [&] {
            std::string text;
            for (const Packet &command : std::exchange(bench.between.commands, {})) {
                if (command.GetCommand() == Packet::SetLevels) text += command.Get(4) ? '^' : '_';
                if (command.GetCommand() == Packet::TellTiming)
                    text += std::to_string(command.Get<uint32_t>(8) / command.Get<uint16_t>(6));
            }
            return text;
        };
        // Drops what was sent while the bench was set up.
        heard();
        bench.base.SetPixelClock(30);
        EXPECT_EQ(heard(), clock);
        bench.base.SetTrigger(true);
        EXPECT_EQ(heard(), on);
        bench.base.SetTrigger(false);
        EXPECT_EQ(heard(), off);
    }
    EXPECT_EQ(Bench(d131, 0x80).camera.logic, (Words{2, 0x1000, 128}));
    EXPECT_EQ(Bench(d131, 0x81).camera.logic, Words());
}

// The number of an extended register is not its address: number 6 of m001 is register 0x01. Where
// the lowest bit is masked, 0x0123 arrives as 0x0122, and reading must report what the chip holds
// rather than what was written. Numbers run from 0 to count - 1.
TEST(Micron, ExtendedRegistersKeepWhatIsMasked)
{
    const struct {
        uint16_t id;
        uint32_t count, number, address, held; // after 0x0123 was written
    } cases[] = {{d131, 1, 0, 0x20, 0x123}, {m001, 12, 6, 0x01, 0x122},  {m131, 12, 10, 0x41, 0x123},
                 {t001, 8, 7, 0x09, 0x123}, {p001, 27, 25, 0x02, 0x122}, {j001, 36, 19, 0x301E, 0x123}};
    for (const auto &[id, count, number, address, held] : cases) {
        SCOPED_TRACE(id);
        Bench bench(id);
        auto &registers = bench.base.Registers();
        registers.SetExtendedRegister(number, 0x0123);
        EXPECT_EQ(bench.Read({address}), Words{held});
        EXPECT_EQ(registers.GetExtendedRegister(number), held);
        EXPECT_EQ(CodeOf([&] { registers.GetExtendedRegister(count - 1); }), error::none);
        EXPECT_EQ(CodeOf([&] { registers.GetExtendedRegister(count); }), error::unspecified);
    }
}

// ---- As applications see them

class MicronCamera : public SimulatedCameras {
protected:
    // The parameter is a copy that vx_InitCamera can replace with the handle, so callers must go
    // on with the returned value.
    uint32_t Open(uint32_t camera)
    {
        EXPECT_EQ(vx_InitCamera(&camera, nullptr), 0);
        return camera;
    }
    // The reference does not keep the camera alive. It may be used only until the camera is
    // closed.
    static CDevice &Device(uint32_t handle) { return *CLibrary::Instance().GetDevice(int(handle)); }
};

TEST_F(MicronCamera, SettingsLengthenTheBlankingAndUnlockTheClock)
{
    Connect("");
    // Must be written before the first bench is made. The temporary stream closes the file at the
    // end of the statement.
    std::ofstream(folder + "/settings.ini") << "[Parameters]\nTimingLevel=2\nUnlockMaxPclk=1\n";
    const struct {
        uint16_t id;
        Words blanking; // of a line and of the shortest frame
        uint32_t clock;
    } cases[] = {{d001, {25, 157}, 100}, {m001, {0x60, 148}, 100}, {t001, {0x16, 176}, 100},
                 {m131, {0xD8, 42}, 60}, {p001, {0, 48}, 128},     {61, {0x60, 148}, 24}};
    for (const auto &[id, blanking, clock] : cases) {
        SCOPED_TRACE(id);
        Bench bench(id);
        const uint32_t reported = bench.base.Chip().PixelClocks().max;
        // Unlocking does not change the maximum that is reported; it only lets a higher clock
        // through, up to a limit of its own. Sensor 61 has one fixed clock and gains nothing.
        EXPECT_TRUE(reported < clock || id == 61) << reported;
        EXPECT_EQ(CodeOf([&] { bench.base.SetPixelClock(clock + 1); }), error::invalidParameter);
        bench.base.SetPixelClock(clock);
        bench.base.SetAoi(RectOf(0, 0, 320, 240));
        EXPECT_EQ(std::pair(bench.base.Chip().PixelClock(), bench.base.Chip().PixelClocks().max),
                  std::pair(clock, reported));
        // No sensor here reaches 1000 frames per second, so this gives the shortest frame, whose
        // blanking is read next.
        EXPECT_NEAR(bench.base.SetFrameRate(1000) * bench.simulated->GetReadout().frameTime, 1, 1e-9);
        EXPECT_EQ(bench.Read({5, 6}), blanking);
    }
    Bench listed(19, BoardFacts{.type = 0x60, .fullRateLink = true, .extendedLogic = true});
    // Without the setting, this sensor takes 60 MHz only with binning, as an earlier test shows.
    listed.base.SetPixelClock(60);
    EXPECT_EQ(listed.base.Chip().PixelClocks().max, 46u);
}

struct MicronPicture : MicronCamera, testing::WithParamInterface<const char *> {};

// Each board gets another of the sensor's colour ids.
TEST_P(MicronPicture, HasItsColoursFreeAndTriggeredOnEachBoard)
{
    // The parameter must be the exact name of a row in the table, as the result of the search is
    // used without a check.
    const formats::SensorType &type =
        *std::ranges::find(formats::sensorTypes, GetParam(), &formats::SensorType::name);
    Words ids, boards{0x40, 0x41, 0x42, 0x80, 0x81, 0x84, 0x86};
    // A 0 in the row stands for a missing colour id and is left out, so the remainder below picks
    // real sensors only.
    std::ranges::remove_copy(type.bayer, std::back_inserter(ids), 0);
    // Only these three types are tried on the further boards, which makes 15 cameras instead of 7.
    if (type.Has(v403) || type.Has(m131) || type.Has(p001))
        boards.insert(boards.end(), {0x60, 0x62, 0x64, 0x65, 0x82, 0x8A, 0x8B, 0x8C});
    std::string cameras;
    for (size_t i = 0; i < boards.size(); i++)
        cameras += "[Camera" + std::to_string(i + 1) +
                   "]\nPicture=white\nPace=free\nSensor=" + std::to_string(ids[i % ids.size()]) +
                   "\nBoard=" + std::to_string(boards[i]) + "\n";
    Connect(cameras);
    for (uint32_t number = 1; number <= boards.size(); number++) {
        SCOPED_TRACE(boards[number - 1]);
        const uint32_t handle = Open(number);
        CSensorBase &sensor = Device(handle).Sensor();
        sensor.SetAoi(RectOf(8, 2, 448, 8));
        sensor.SetExposure(1);
        Gains gains = sensor.GetHardwareGains();
        // Raised from the sensor's own default, so red must stand out by more than a quarter while
        // blue and green stay equal. With the colours in the wrong order, another byte would be
        // the brightest.
        gains.red += 30;
        sensor.SetHardwareGain(gains);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_BGR8_PACKED), 0);
        // Correction would mix the channels and blur the difference that is checked below.
        ASSERT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_OFF, nullptr), 0);
        char *pixels;
        int32_t image;
        ASSERT_EQ(vx_AllocImageMem(handle, 448, 8, 24, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
        for (const uint32_t trigger : {VX_TRIGGER_OFF, VX_TRIGGER_SOFTWARE}) {
            // Row 4, column 32, away from the borders: 3 * (4 * 448 + 32) = 5472 bytes from the
            // start. It is cleared for each round, so the picture of the round before cannot pass.
            auto *pixel = reinterpret_cast<uint8_t *>(pixels) + 3 * (4 * 448 + 32);
            std::fill_n(pixel, 3, 0);
            ASSERT_EQ(vx_SetExternalTrigger(handle, trigger), 0);
            // The call blocks until a picture is there, so it runs on its own thread while this
            // one sends triggers. One trigger could come before the sensor waits for it, so it is
            // repeated every 5 ms.
            auto taken = std::async(std::launch::async, vx_FreezeVideo, handle, VX_WAIT);
            while (taken.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready)
                if (trigger) vx_ForceTrigger(handle);
            ASSERT_EQ(taken.get(), 0);
            EXPECT_NEAR(pixel[0], pixel[1], 3);
            EXPECT_GT(pixel[2], pixel[1] * 1.25);
        }
        vx_ExitCamera(handle);
    }
}

INSTANTIATE_TEST_SUITE_P(, MicronPicture,
                         testing::Values("MT9V403", "MT9D001", "MT9D131", "MT9M001", "MT9M131", "MT9T001",
                                         "MT9P001", "MT9J001"));

TEST_F(MicronCamera, FindsListedPixelsInReducedPictures)
{
    const struct {
        int id;
        uint32_t binning, subsampling;
    } cases[] = {{v403, 0, 0}, {d001, 0, 3},  {d131, 3, 0},  {22, 3, 0},     {40, 0, 12}, {m131, 0, 3},
                 {t001, 3, 0}, {t001, 48, 0}, {t001, 12, 0}, {t001, 768, 0}, {9, 768, 0}, {t001, 0, 48}};
    std::string cameras;
    for (const auto &one : cases)
        cameras +=
            "[Camera" + std::to_string(&one - cases + 1) +
            "]\nPicture=flat:100\nPace=free\nHotPixels=400\nSerial=1\nSensor=" + std::to_string(one.id) +
            "\n";
    Connect(cameras);
    for (uint32_t number = 1; const auto &[id, binning, subsampling] : cases) {
        SCOPED_TRACE(number);
        const uint32_t handle = Open(number++);
        CSensorBase &sensor = Device(handle).Sensor();
        sensor.SetBinning({binning});
        sensor.SetSubsampling({subsampling});
        // Has to follow the reductions, which change the size of the picture and so of the image
        // memory.
        const int width = sensor.GetPicture().area.Width(), height = sensor.GetPicture().area.Height();
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
        char *pixels;
        int32_t image;
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, 8, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
        // The picture is flat at 100 and raw, so each pixel with another value is a hot one that
        // was not corrected.
        const auto visible = [&](uint32_t mode) {
            EXPECT_EQ(vx_HotPixel(handle, mode, nullptr, 0), 0);
            EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
            return width * height - int(std::count(pixels, pixels + width * height, 100));
        };
        // The count comes first, then x and y of each pixel. Sensor, serial number and amount must
        // match the camera's section above, or the simulation would give other pixels.
        std::vector<uint16_t> list{0};
        for (const auto &defect :
             simulation::DefectsOf({.sensorId = uint16_t(id), .serial = "1", .hotPixels = 400}))
            list[0]++, list.push_back(defect.x), list.push_back(defect.y);
        ASSERT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_SET, list.data()), 0);
        EXPECT_GT(visible(VX_HOTPIXEL_OFF), 10);
        // The list has places on the full sensor. That no hot pixel is left shows that they are
        // converted correctly for each kind of reduction.
        EXPECT_EQ(visible(VX_HOTPIXEL_BY_CAMERA_LIST), 0);
        vx_ExitCamera(handle);
    }
}

TEST(Micron, RefusesTheRangeOfATestImageWithoutOne)
{
    constexpr struct {
        uint8_t board;
        uint32_t image;
        KEM_RETURN_CODE code;
    } cases[] = {{0x60, 0x20000, error::none},
                 {0x60, 0x1, error::notSupportedByCamera},   // takes no value
                 {0x40, 0x400, error::notSupportedByCamera}, // neither sensor nor board has it
                 {0x60, 0x400, error::invalidParameter}};    // the board makes other images
    // Each case gets a fresh bench, and a call that throws nothing counts as error::none.
    for (const auto &c : cases)
        EXPECT_EQ(CodeOf([&] { Bench(18, c.board).base.GetTestImageValueRange(c.image); }), c.code)
            << c.image;
}

// The colour gains are 0 meanwhile.
TEST_F(MicronCamera, ATestImageLeavesAutomaticGainOnAndKeepsWhatWasSet)
{
    Connect("[Camera1]\nSensor=19\n");
    const uint32_t handle = Open(1);
    const auto gains = [&] { return Device(handle).Sensor().GetHardwareGains(); };
    const std::string file = folder + "/set.ini";
    ASSERT_EQ(vx_SetHardwareGain(handle, 10, 20, 30, 40), 0);
    ASSERT_EQ(vx_SetHardwareGain(handle, VX_AUTO_SET_GAIN, VX_KEEP, VX_KEEP, VX_KEEP), 0);
    ASSERT_EQ(vx_SetSensorTestImage(handle, VX_TEST_IMAGE_WHITE, 0), 0);
    EXPECT_EQ(gains(), (sensor::Gains{10, 0, 0, 0}));
    // Set while the test image holds the colour gains at 0. The new blue gain must be remembered
    // and appear only when the image is switched off.
    ASSERT_EQ(vx_SetHardwareGain(handle, VX_KEEP, VX_KEEP, VX_KEEP, 5), 0);
    // Saved while the test image is on: the file must hold the remembered gains, not the zeros in
    // effect, as loading it shows later.
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
    ASSERT_EQ(vx_SetSensorTestImage(handle, 0, 0), 0);
    EXPECT_EQ(gains(), (sensor::Gains{10, 20, 30, 5}));
    EXPECT_TRUE(Device(handle).automatics.GetSettings().brightness.gain);
    ASSERT_EQ(vx_ResetToDefault(handle) | vx_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(gains(), (sensor::Gains{10, 20, 30, 5}));
    vx_ExitCamera(handle);
}

TEST_F(MicronCamera, EachHasItsPeculiarities)
{
    Connect("[Camera1]\nSensor=66\n[Camera2]\nSensor=10\n[Camera3]\nSensor=16\n");
    const uint32_t masterOnly = Open(1), synchronous = Open(2), locked = Open(3);

    EXPECT_EQ(vx_SetHardwareGain(masterOnly, 10, 20, VX_KEEP, VX_KEEP), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetExternalTrigger(masterOnly, VX_TRIGGER_RISING_SYNC), VX_NOT_SUPPORTED);
    ASSERT_EQ(vx_SetExternalTrigger(synchronous, VX_TRIGGER_RISING_SYNC), 0);
    double exposure = 5;
    // With this trigger mode the exposure cannot be set, and the call answers as if the camera
    // were in standby.
    EXPECT_EQ(vx_Exposure(synchronous, VX_EXPOSURE_SET, &exposure, sizeof exposure), VX_IN_STANDBY);

    // To write the list the sensor is reset. Its settings must outlast that.
    uint16_t list[] = {1, 5, 6};
    ASSERT_EQ(vx_SetHardwareGain(locked, 50, VX_KEEP, VX_KEEP, VX_KEEP), 0);
    ASSERT_EQ(vx_SetBadPixelEEPROMList(locked, VX_BAD_PIXELS_SET, list), 0);
    // Reads the register from the chip itself, so settings that only the library remembers would
    // not pass. A master gain of 50 has the code 10 on this sensor.
    EXPECT_EQ(ReadRegister16(Device(locked).driver, 0x5C, 0x2B), 10);
    for (const uint32_t handle : {masterOnly, synchronous, locked}) vx_ExitCamera(handle);
}

} // namespace
