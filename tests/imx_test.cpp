// The Sony IMX sensors on simulated boards.
#include "core/library.h"
#include "device/device.h"
#include "devicedriver/simulation/driver.h"
#include "sensorbench.h"
#include "simulatedcameras.h"
#include <sstream>

using namespace sensor;

namespace {

// The board of each Bench whose test names no other. Its ability bits equal those of the network
// board below, so where results differ between them, the board type or the two flags make the
// difference.
constexpr BoardFacts usb{.type = 0x60, .abilities = 0x818C2, .fullRateLink = true, .extendedLogic = true};
constexpr BoardFacts network{.type = 0x84, .abilities = 0x818C2};

// Opens its sensor while it is being constructed. Tests that expect opening to fail, or that must
// change the hardware first, therefore use SensorBench or OtherBench directly.
struct Bench : SensorBench<> {
    explicit Bench(uint16_t id, const BoardFacts &facts = usb) : SensorBench(id, facts) {}
    // The record travels both ways: Command gets it as writable bytes, and what it holds
    // afterwards is returned. A query thus passes a placeholder, as
    // Feature(VX_FEATURE_GET_PARTIAL_LINES, 0) does to read back 40.
    template <class... Words> std::vector<uint32_t> Feature(uint32_t number, Words... words)
    {
        std::vector<uint32_t> record{static_cast<uint32_t>(words)...};
        base.Command(Group::Feature, number, std::as_writable_bytes(std::span(record)));
        return record;
    }
    // Asks the simulated chip, not the library, so a test can tell whether a setting really
    // arrived. Times are in seconds here, while the library's exposures are in milliseconds.
    simulation::Readout GetReadout() { return simulated->GetReadout(); }

    CSensorBase &base = Open();
};

struct Expected {
    uint16_t id;
    const char *name;
    Size size;
    // clock and fastest belong to the row's own id on the usb board, networkClock to the id one
    // lower on the network board.
    uint32_t clock, fastest, networkClock;
    double shortestFrame, frameRate, exposure; // ms, fps, ms
    uint32_t maxGain, maxColorGain;            // percent
    Size minArea;
};
constexpr Expected table[] = {
    {539, "USB174QJ-C", {1936, 1216}, 237, 474, 30, 12.2011, 49.9892, 19.9208, 2400, 400, {96, 4}},
    {551, "USB249QJ-C", {1936, 1216}, 118, 118, 118, 24.4022, 24.9946, 39.8278, 2400, 400, {96, 4}},
    {561, "USB250QJ-C", {2456, 2054}, 237, 430, 118, 22.8032, 24.9989, 39.9087, 2400, 500, {256, 4}},
    {571, "USB252QJ-C", {2056, 1542}, 237, 430, 118, 14.3746, 25.0005, 39.9422, 2400, 500, {256, 4}},
    {579, "USB253QJ-C", {4104, 3006}, 237, 430, 118, 54.6659, 18.2929, 54.5381, 2400, 500, {256, 4}},
    {577, "USB255QJ-C", {4104, 2174}, 237, 430, 118, 39.9373, 24.9949, 39.8802, 2400, 500, {256, 4}},
    {563, "USB264QJ-C", {2456, 2054}, 197, 197, 99, 27.3639, 25.0029, 39.9066, 2400, 500, {256, 4}},
    {569, "USB265QJ-C", {2056, 1542}, 197, 197, 99, 17.3154, 24.9972, 39.9329, 2400, 500, {256, 4}},
    {575, "USB267QJ-C", {4104, 2174}, 395, 395, 99, 29.9987, 25.0011, 39.9056, 2400, 500, {256, 4}},
    {581, "USB304QJ-C", {4104, 3006}, 197, 395, 99, 65.3488, 15.3025, 65.1932, 2400, 500, {256, 4}},
    {583, "USB273QJ-C", {1448, 1086}, 118, 430, 118, 14.1762, 24.9984, 39.8404, 2400, 500, {256, 4}},
    {593, "USB287QJ-C", {720, 540}, 118, 237, 118, 4.2470, 25.0022, 39.9081, 2400, 500, {256, 4}},
    {567, "USB178QJ-C", {3088, 2076}, 237, 474, 118, 28.1347, 24.9992, 39.9796, 1450, 500, {88, 28}},
    {565, "USB290QJ-C", {1936, 1096}, 118, 474, 118, 22.5312, 24.9947, 39.9521, 2000, 500, {32, 4}},
};

TEST(ImxSensors, OpenWithTheNumbersOfTheirModel)
{
    for (const Expected &row : table) {
        SCOPED_TRACE(row.name);
        Bench bench(row.id);
        const Sensor &chip = bench.base.Chip();
        EXPECT_EQ(bench.base.Name(), row.name);
        EXPECT_EQ(bench.camera.picture.area, RectOf(0, 0, row.size.width, row.size.height));
        EXPECT_EQ(chip.PixelClock(), row.clock);
        EXPECT_EQ(chip.PixelClocks().max, row.fastest);
        EXPECT_NEAR(chip.FrameTimes().min * 1000, row.shortestFrame, 1e-4);
        EXPECT_NEAR(bench.camera.frameRate, row.frameRate, 1e-4);
        EXPECT_NEAR(bench.camera.exposure, row.exposure, 1e-4);
        // Factors are percentages: position 0 gives 100, no amplification, and position 100 gives
        // the model's maximum, for example 2400 for a 24-fold gain.
        EXPECT_EQ(chip.GainFactors(0), (std::array<uint32_t, 4>{100, 100, 100, 100}));
        EXPECT_EQ(chip.GainFactors(100)[0], row.maxGain);
        EXPECT_EQ(chip.GainFactors(100)[1], row.maxColorGain);
        EXPECT_EQ(chip.Limits().min, row.minArea);
        EXPECT_EQ(chip.Limits().max, row.size);
        // The chip does what the library says.
        EXPECT_NEAR(bench.GetReadout().frameTime, 1 / row.frameRate, 1e-6);
        EXPECT_NEAR(bench.GetReadout().exposure * 1000, row.exposure, 0.05);
        EXPECT_EQ(bench.camera.suspended, 0);

        // The temporary Bench lives until the end of this statement, so whatever refers into its
        // chip stays valid during the comparison.
        EXPECT_EQ(Bench(row.id - 1, network).base.Chip().PixelClocks().standard, row.networkClock);
    }
}

TEST(ImxSensors, ExposeForSecondsWithLongExposure)
{
    Bench bench(561);
    EXPECT_NEAR(bench.base.Chip().LongExposures()->max, 11194.2, 0.1);
    bench.base.Set(Prop::LongExposure, 1);
    EXPECT_NEAR(bench.base.SetExposure(5000), 5000, 0.01);
    // A frame can't be shorter than its exposure, so 5000 ms push the rate down to 1 / 5 s = 0.2
    // without a call of SetFrameRate().
    EXPECT_NEAR(bench.base.GetFrameRate(), 0.2, 1e-4);
    EXPECT_NEAR(bench.GetReadout().exposure, 5, 0.001);
    bench.base.Set(Prop::LongExposure, 0);
    EXPECT_LT(bench.base.GetExposure(), 1000);
}

// Prop::LongExposure isn't touched here. Writing chip register 1 through the library has to open
// the range of long exposures by itself, and writing zero has to close it again.
TEST(ImxSensors, ObeyServiceTools)
{
    struct {
        uint16_t id, frameLength, lineLength;
    } places[] = {{539, 0x217, 0x21A}, {561, 0x210, 0x214}, {565, 0x218, 0x21C}};
    for (const auto &[id, frameLength, lineLength] : places) {
        SCOPED_TRACE(id);
        Bench bench(id);
        auto &chip = bench.base.Registers();
        // Assembles a number whose lowest byte has the lowest address, starting at the highest:
        // three bytes at 0x217 are read as 0x219, 0x218, 0x217, and what was read before moves up
        // by 8 bits.
        const auto read = [&](uint32_t first, int count) {
            uint32_t value = 0;
            while (count-- > 0) value = value << 8 | chip.ReadChipRegister(first + count);
            return value;
        };
        const double rate = bench.base.SetFrameRate(1);
        chip.WriteChipRegister(1, 2 | 4 | 8 | 16);
        EXPECT_NEAR(bench.base.GetFrameRate(), rate, 1e-3);
        EXPECT_NEAR(bench.base.SetFrameRate(0.25), 0.25, 1e-3);
        EXPECT_NEAR(bench.base.SetExposure(3000), 3000, 0.1);
        EXPECT_NEAR(bench.GetReadout().exposure, 3, 0.001);
        // At 0.25 frames per second a frame lasts 4 s, so the two lengths must multiply to about
        // 296 million ticks of 74 MHz. The product is formed in 32 bits, which is enough for
        // frames up to about 58 s.
        EXPECT_NEAR(read(frameLength, 3) * read(lineLength, 2) / 74e6, 4, 0.001);
        chip.WriteChipRegister(1, 0);
        EXPECT_LE(bench.base.GetExposure(), 1000);
    }
}

TEST(ImxSensors, TheImx290ExposesLongForItsReadoutAtLeast)
{
    Bench bench(565);
    const Sensor &chip = bench.base.Chip();
    // For the sensor's 1096 rows this makes 1118 steps plus 0.004 ms, the least that a long
    // exposure of this model may last.
    const double min = 0.004 + (1096 + 23 - 1) * chip.Exposures().step;
    EXPECT_NEAR(chip.LongExposures()->min, min, 1e-9);
    // One millisecond is fine in the ordinary range. Switching to long exposure must then raise it
    // to the minimum, as no further SetExposure() follows.
    EXPECT_LT(bench.base.SetExposure(1), 1.1);
    bench.base.Set(Prop::LongExposure, 1);
    EXPECT_NEAR(bench.base.GetExposure(), min, 1e-9);
}

// An exposure that was read and is set again must not become a line shorter.
TEST(ImxSensors, KeepTheExposureThatTheyAnswered)
{
    for (const Expected &row : table) {
        SCOPED_TRACE(row.name);
        Bench bench(row.id);
        // Growing by 37 percent, from 0.02 to 0.0274 to 0.0375 ms and so on, puts the requests at
        // uneven places between two steps, where rounding may go either way.
        for (double requested = 0.02; requested < row.exposure; requested *= 1.37) {
            const double exposure = bench.base.SetExposure(requested);
            EXPECT_NEAR(exposure, requested, bench.base.Chip().Exposures().step);
            // Compared exactly, because an answer that is too small by the last digit could be
            // rounded down to the line before when it is set again.
            EXPECT_EQ(bench.base.SetExposure(exposure), exposure);
            EXPECT_NEAR(bench.GetReadout().exposure * 1000, exposure, 0.05);
        }
        const Range range = bench.base.Chip().Exposures();
        EXPECT_EQ(bench.base.SetExposure(range.max), range.max);
        EXPECT_EQ(bench.base.SetExposure(0), range.max);
        EXPECT_EQ(bench.base.SetExposure(1e9), range.max);
    }
}

TEST(ImxSensors, ReportWhenAllLinesAreExposed)
{
    // The exposure is 2 ms, so the durations lie near 2000 µs, with or without a trigger. The
    // trigger changes the last number: for sensor 561 on board 0x60 it falls from 37775 to 32 µs.
    constexpr struct {
        uint16_t id;
        uint8_t board;
        uint32_t duration, afterBegin, afterTrigger; // µs
    } cases[] = {
        {539, 0x60, 1998, 17800, 26}, {539, 0x84, 2077, 93833, 194}, {539, 0x8A, 2037, 93833, 214},
        {561, 0x60, 1999, 37775, 32}, {561, 0x84, 1995, 97552, 63},  {561, 0x8A, 1995, 97733, 63},
    };
    for (const auto &[id, board, duration, afterBegin, afterTrigger] : cases) {
        SCOPED_TRACE(testing::Message() << id << " on " << int{board});
        Bench bench(id, board == usb.type ? usb : BoardFacts{.type = board, .abilities = network.abilities});
        bench.base.SetExposure(2);
        EXPECT_EQ(bench.base.Chip().GlobalFlash(), Flash(0, duration, afterBegin));
        bench.base.SetTrigger(true);
        EXPECT_EQ(bench.base.Chip().GlobalFlash(), Flash(0, duration, afterTrigger));
    }
}

TEST(ImxSensors, TheImx178ReadsItsWholeWindowAfterATriggeredExposure)
{
    Bench bench(567);
    bench.base.SetAoi(RectOf(0, 0, 640, 136));
    bench.base.SetTrigger(true);
    // Ten steps plus 0.005 ms, so that the chip's line count reads exactly 10. The step is asked
    // for after the area and the trigger are set, since it must be the one then in force.
    bench.base.SetExposure(0.005 + 10 * bench.base.Chip().Exposures().step);
    EXPECT_EQ(bench.base.Registers().ReadChipRegister(0x3034), 155u); // where the exposure begins
    EXPECT_EQ(bench.base.Registers().ReadChipRegister(0x3037), 10u);  // and how many lines it lasts
}

TEST(ImxSensors, WakeWithADepthThatLacksTheirClock)
{
    Bench bench(577, network);
    bench.base.SetCameraStandby(true);
    bench.Feature(VX_FEATURE_SET_BIT_DEPTH, 4);
    bench.base.SetCameraStandby(false);
    // 118 is the network clock that the table gives for this model. If the depth chosen during
    // standby doesn't offer it, the nearest one on the new list has to run.
    EXPECT_EQ(bench.base.Chip().PixelClock(), bench.base.Chip().PixelClocks().Nearest(118));
}

// To some of them the network is too slow for any clock of ten bits.
TEST(ImxSensors, FindBackToTheClocksOfTenBits)
{
    for (const Expected &row : table) {
        SCOPED_TRACE(row.name);
        Bench bench(row.id, network);
        if (!bench.base.Chip().Has(Prop::BitDepth)) continue;
        // Writing the mode into the camera tells the sensor nothing, hence the call of
        // OnColorMode() below, before clock and list are recorded.
        bench.camera.colorMode = VX_CM_BGR10_UNPACKED;
        bench.Feature(VX_FEATURE_SET_BIT_DEPTH, VX_BIT_DEPTH_10);
        bench.base.OnColorMode();
        const uint32_t clock = bench.base.Chip().PixelClock();
        const auto offered = bench.base.Chip().PixelClocks().list;
        bench.Feature(VX_FEATURE_SET_BIT_DEPTH, VX_BIT_DEPTH_12);
        bench.Feature(VX_FEATURE_SET_BIT_DEPTH, VX_BIT_DEPTH_10);
        EXPECT_EQ(bench.base.Chip().PixelClocks().list, offered);
        bench.base.SetPixelClock(clock);
        EXPECT_EQ(bench.base.Chip().PixelClock(), clock);
    }
}

// The sensor, the board, or both reduce the picture, and its area has to fit the steps of both.
TEST(ImxSensors, KeepAReducedPictureOverARestart)
{
    for (const Expected &row : table) {
        SCOPED_TRACE(row.name);
        Bench bench(row.id);
        for (const int factor : {2, 3, 4, 5, 6}) {
            const ModeWord mode = ModeWord::Of(factor, factor);
            // One bit outside the supported set is enough to skip a factor, so both directions
            // must be available.
            if (mode.bits & ~bench.base.GetSupportedReductions().subsampling) continue;
            SCOPED_TRACE(factor);
            bench.base.SetSubsampling(mode);
            const auto [width, height] = bench.base.GetAoiLimits().min;
            // Position 7, 7 fits no step of two or more pixels, so the library may have to move
            // the area. The restart must reproduce the area that resulted, not the request.
            bench.base.SetAoi(RectOf(7, 7, width, height));
            const PictureGeometry before = bench.camera.picture;
            EXPECT_EQ(before.area.Width(), width);
            bench.base.SensorInitialize();
            EXPECT_EQ(bench.camera.picture, before);
        }
        // Fails for a model on which the loop skipped each factor and so tested nothing.
        EXPECT_NE(bench.base.GetSubsampling(), ModeWord());
    }
}

TEST(ImxSensors, ShowEverySettingAlsoAfterARestart)
{
    for (const uint16_t id : {538, 560, 578, 592, 566, 564}) {
        SCOPED_TRACE(id);
        Bench bench(id);
        const Sensor &chip = bench.base.Chip();
        const uint32_t clock = chip.PixelClocks().list[3];
        bench.base.SetPixelClock(clock);
        bench.base.SetFrameRate(3);
        bench.base.SetExposure(20);
        bench.base.SetHardwareGain({.master = 50});
        bench.base.SetBlackLevel(false, 128);
        bench.base.SetMirror(chip.Mirrors());
        bench.base.SetBinning({chip.SupportedReductions().binning});
        bench.base.SetAoi(RectOf(64, 32, 320, 240));

        // Checked in detail before standby, because the comparison afterwards would also succeed
        // if none of the settings had reached the chip.
        const simulation::Readout before = bench.GetReadout();
        EXPECT_NEAR(before.frameTime, 1 / bench.base.GetFrameRate(), 1e-6);
        EXPECT_NEAR(before.exposure, 0.020, 2e-4);
        EXPECT_GT(before.gain, 3);
        EXPECT_NEAR(before.blackLevel, 0.062, 0.002);
        EXPECT_EQ(before.leftRight, chip.Mirrors() != 0);
        EXPECT_EQ(before.upDown, chip.Mirrors() != 0);
        EXPECT_EQ(before.factorY, ModeWord{chip.SupportedReductions().binning}.FactorY());

        bench.base.SetCameraStandby(true);
        bench.base.SetCameraStandby(false);
        EXPECT_EQ(bench.GetReadout(), before);
        EXPECT_EQ(chip.PixelClock(), clock);
    }
}

TEST(ImxSensors, RefuseTheChipOfAnotherModelOrColour)
{
    // A Bench would open under the chip's own id. Here the bench stays unopened, and a CSensorBase
    // is started on its camera under the claimed id, which may differ.
    const auto open = [](uint16_t chip, uint16_t id) {
        SensorBench bench(chip, usb);
        return CodeOf([&] { CSensorBase(bench.camera, id).SensorInitialize(); });
    };
    EXPECT_EQ(open(561, 561), error::none);
    EXPECT_EQ(open(561, 563), error::sensorInitialization);
    EXPECT_EQ(open(561, 560), error::sensorInitialization);
}

TEST(ImxSensors, ReadSeveralAreasThatLieInAGrid)
{
    Bench bench(561);
    CSensorBase &base = bench.base;
    std::vector<AoiEntry> entries(base.Chip().GetAreaRules().capacity);
    ASSERT_EQ(entries.size(), 64u);
    // The two areas lie diagonally and span two columns and two rows: 480 + 320 = 800 wide, 400 +
    // 200 = 600 high. The grid's other two cells, at (1200, 200) and (400, 1000), aren't
    // requested, so the library has to add them.
    entries[0] = {400, 200, 480, 400, VX_AOI_IN_USE};
    entries[5] = {1200, 1000, 320, 200, VX_AOI_IN_USE};
    // CheckAoiList() writes statuses and added areas into its argument, so entries keeps the bare
    // request for the calls that follow.
    std::vector<AoiEntry> checked = entries;
    EXPECT_EQ(base.CheckAoiList(checked), (Size{800, 600}));
    EXPECT_EQ(checked[0].status, VX_AOI_IN_USE | VX_AOI_ACCEPTED);
    EXPECT_EQ(checked[1].x, 400); // completes the grid
    EXPECT_EQ(checked[1].y, 1000);
    EXPECT_EQ(checked[1].status, VX_AOI_ADDED | VX_AOI_ACCEPTED);
    base.SetAoiList(entries);
    EXPECT_TRUE(base.GetAoiList().active);

    const auto status = [&](const AoiEntry &entry) {
        checked = entries;
        checked[5] = entry;
        EXPECT_FALSE(base.CheckAoiList(checked).has_value());
        EXPECT_EQ(CodeOf([&] { base.SetAoiList(checked); }), error::invalidParameter);
        return checked[5].status & ~VX_AOI_IN_USE;
    };
    // The first area's columns reach up to 400 + 480 = 880, so one that starts at 800 overlaps
    // them without matching, although the rows are apart.
    EXPECT_EQ(status({800, 1000, 320, 200, VX_AOI_IN_USE}), VX_AOI_CONFLICT);
    EXPECT_EQ(status({2200, 1000, 320, 200, VX_AOI_IN_USE}), VX_AOI_MISPLACED);
    // The right edge exceeds a signed 32-bit number. It must not wrap round to a negative edge
    // that seems to fit.
    EXPECT_EQ(status({1200, 1000, INT32_MAX, 200, VX_AOI_IN_USE}), VX_AOI_MISPLACED);
    EXPECT_EQ(status({1200, 1000, 324, 200, VX_AOI_IN_USE}), VX_AOI_MISPLACED); // the picture's width is off
    base.ResetAoiList();
    EXPECT_FALSE(base.GetAoiList().active);
}

TEST(ImxSensors, GetAClockForLongExposureOnTheNetworkIfTheyHaveOne)
{
    for (const auto &[id, clock] : {std::pair(560, 80u), {570, 70}, {582, 0}, {592, 0}}) {
        Bench bench(static_cast<uint16_t>(id), network);
        auto before = bench.base.Chip().PixelClocks().list;
        if (clock) before.insert(std::ranges::upper_bound(before, clock), clock);
        bench.base.Set(Prop::LongExposure, 1);
        EXPECT_EQ(bench.base.Chip().PixelClocks().list, before) << id;
    }
}

// What no simulated camera has: a board that joins pixels, and a chip with further bits in its identity.
class OtherHardware final : public DriverBetween {
public:
    using DriverBetween::DriverBetween;
    // The simulated driver answers first, and its answer is then altered in the same buffer.
    // Requests other than the two below pass unchanged.
    devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        using namespace devicedriver;
        const Status status = DriverBetween::IoControl(code, buffer);
        if (code == static_cast<uint32_t>(Request::ReadAbility)) {
            const uint32_t which = reinterpret_cast<AbilityHeader *>(buffer.data())->ability;
            // Bit n stands for the factor n + 1: bit 1 for two, bit 3 for four.
            constexpr uint32_t byTwoAndFour = 1 << 1 | 1 << 3;
            if (which == ability::lineBinning || which == ability::columnBinning)
                std::memcpy(&buffer[sizeof(AbilityHeader)], &byTwoAndFour, sizeof byTwoAndFour);
        }
        if (code == static_cast<uint32_t>(Request::RegisterMessage) && identityBits) {
            const size_t header = sizeof(RegisterMessageHeader);
            auto *access = reinterpret_cast<RegisterAccess *>(buffer.data() + header);
            // One message can carry several accesses after its header. Bits are added to what was
            // read from 0x348 instead of replacing it, so the rest of the identity stays as
            // simulated.
            for (size_t i = 0; i < (buffer.size() - header) / sizeof *access; i++)
                if (access[i].operation == operation::read && access[i].address == 0x348)
                    access[i].value |= identityBits;
        }
        return status;
    }
    uint32_t identityBits = 0;
};

// Unlike Bench it leaves opening to the test, which can set identityBits before the identity is
// read.
struct OtherBench : SensorBench<Camera, OtherHardware> {
    explicit OtherBench(uint16_t id) : SensorBench(id, facts) {}
    static constexpr BoardFacts facts = [] {
        BoardFacts binning = usb;
        binning.abilities |= ability::lineBinning | ability::columnBinning;
        return binning;
    }();
};

TEST(ImxSensors, LeaveTheMirrorToTheConversionWhileTheBoardJoinsColours)
{
    OtherBench bench(561);
    CSensorBase &base = bench.Open();
    base.SetMirror(VX_MIRROR_LEFT_RIGHT | VX_MIRROR_UP_DOWN);
    const auto byChip = [&] {
        return bench.simulated->GetReadout().leftRight && bench.simulated->GetReadout().upDown;
    };
    EXPECT_TRUE(byChip());
    // Joining two lines or two columns takes the mirror away from the chip, joining four lines
    // doesn't. Two lines are widened to two both ways. The last row shows that the chip mirrors
    // again once binning ends.
    const struct {
        uint32_t requested, binning;
        bool mirrorsByChip;
    } cases[] = {{VX_VERTICAL_2, byTwo, false},
                 {VX_HORIZONTAL_2, VX_HORIZONTAL_2, false},
                 {VX_VERTICAL_4, VX_VERTICAL_4, true},
                 {0, 0, true}};
    for (const auto &[requested, binning, mirrorsByChip] : cases) {
        base.SetBinning({requested});
        EXPECT_EQ(base.GetBinning().bits, binning);
        EXPECT_EQ(bench.camera.picture.boardBinning.bits, binning);
        EXPECT_EQ(byChip(), mirrorsByChip) << requested;
        // What the chip doesn't mirror is left to the conversion in camera.mirror, so the picture
        // is turned exactly once. GetMirror() answers the same either way.
        EXPECT_EQ(bench.camera.mirror, mirrorsByChip ? 0u : VX_MIRROR_LEFT_RIGHT | VX_MIRROR_UP_DOWN);
        EXPECT_EQ(base.GetMirror(), VX_MIRROR_LEFT_RIGHT | VX_MIRROR_UP_DOWN);
    }
}

TEST(ImxSensors, BinBothWaysOnABoardThatNeedsIt)
{
    for (const auto &[id, binning] :
         {std::pair(538, uint32_t{VX_VERTICAL_2}), {564, byTwo}, {566, byTwo}, {592, byTwo}}) {
        OtherBench bench(static_cast<uint16_t>(id));
        CSensorBase &base = bench.Open();
        base.SetMirror(VX_MIRROR_LEFT_RIGHT);
        const bool mirrorsByChip = bench.simulated->GetReadout().leftRight;
        base.SetBinning({VX_VERTICAL_2});
        EXPECT_EQ(base.GetBinning().bits, binning) << id;
        // A mono sensor has no order of colours that a mirrored picture would change.
        EXPECT_EQ(bench.simulated->GetReadout().leftRight, mirrorsByChip) << id;
    }
}

TEST(ImxSensors, CompareTheWholeIdentityWhereItHasNoFurtherBits)
{
    for (const auto &[id, code] : {std::pair(560, error::none), {570, error::sensorInitialization}}) {
        OtherBench bench(static_cast<uint16_t>(id));
        bench.between.identityBits = 1;
        EXPECT_EQ(CodeOf([&] { bench.Open(); }), code) << id;
    }
}

TEST(ImxSensors, MakeTallImagesByPartialReadout)
{
    Bench bench(561);
    bench.base.Set(Prop::LongExposureRate, 2); // counts only for long exposures
    EXPECT_EQ(bench.Feature(VX_FEATURE_GET_PARTIAL_READOUT, 0), std::vector<uint32_t>{0});
    bench.Feature(VX_FEATURE_SET_PARTIAL_READOUT, 1);
    EXPECT_EQ(bench.base.GetAoiLimits().max.height, 8000);
    bench.base.SetAoi(RectOf(0, 0, 2456, 4000));
    bench.Feature(VX_FEATURE_SET_PARTIAL_LINES, 40);
    EXPECT_EQ(bench.Feature(VX_FEATURE_GET_PARTIAL_LINES, 0), std::vector<uint32_t>{40});
    // 4000 rows in portions of 40 need 100 readouts. Each takes 38 + 40 = 78 lines of 790 ticks,
    // 61620 / 74e6 = 0.833 ms, which makes about 12 whole images per second. The chip itself
    // reports the time of a single portion.
    EXPECT_NEAR(bench.base.GetFrameRate(), 74e6 / (100 * (38 + 40) * 790), 1e-3);
    EXPECT_NEAR(bench.GetReadout().frameTime, (38 + 40) * 790 / 74e6,
                1e-9); // one of the 100 partial readouts
    EXPECT_EQ(CodeOf([&] { bench.Feature(VX_FEATURE_SET_PARTIAL_LINES, 41); }), error::invalidParameter);
    EXPECT_EQ(CodeOf([&] { bench.Feature(VX_FEATURE_SET_PARTIAL_READOUT, 7); }), error::invalidParameter);
    EXPECT_EQ(CodeOf([&] { bench.base.SetMirror(0x08); }), error::unspecified);
    // Partial readout and its 40 lines must survive standby, which the rate of the next area
    // proves.
    bench.base.SetCameraStandby(true);
    bench.base.SetCameraStandby(false);
    bench.base.SetAoi(RectOf(0, 0, 2456, 20));
    // Twenty rows still cost a full portion of 40: 74e6 / 61620 is about 1201 images per second.
    EXPECT_NEAR(bench.base.GetFrameRate(), 74e6 / ((38 + 40) * 790), 1e-3);
    bench.base.SetAoi(RectOf(0, 0, 2456, 8000));
    bench.Feature(VX_FEATURE_SET_PARTIAL_READOUT, 0);
    EXPECT_EQ(bench.camera.picture.area.Height(), 2054);
}

using ImxCameras = SimulatedCameras;

// From the chip into the application's memory: every pixel of the sensor in its place.
TEST_F(ImxCameras, StreamAtTheirFullSize)
{
    // Cameras are numbered from 1, so row i of the table is opened as camera i + 1 below.
    std::ostringstream settings;
    for (size_t i = 0; i < std::size(table); i++)
        settings << "[Camera" << i + 1 << "]\nSensor=" << table[i].id << "\nCameraId=" << i + 1
                 << "\nSerial=" << i + 1 << "\nPicture=ramp\n";
    Connect(settings.str());

    for (size_t i = 0; i < std::size(table); i++) {
        SCOPED_TRACE(table[i].name);
        const auto [width, height] = table[i].size;
        const int handle = CDevice::Open(static_cast<uint32_t>(i + 1));
        const auto camera = CLibrary::Instance().GetDevice(handle);
        camera->capture.SetColorMode(VX_CM_SENSOR_RAW8, VX_CONVERTER_HARDWARE);
        const Image image = camera->images.Allocate(width, height, 8);
        camera->images.AddToSequence(image.id);
        camera->capture.FreezeVideo(1);
        // Four corners reveal a shifted, turned or cropped picture. At 1936 x 1216 the last one
        // must be (1935 + 2 * 1215) % 256 = 4365 % 256 = 13. Lines are found by the pitch, which
        // may exceed the width.
        for (const auto &[x, y] : {std::pair(0, 0), {width - 1, 0}, {0, height - 1}, {width - 1, height - 1}})
            EXPECT_EQ(image.pixels[y * image.pitch + x], (x + 2 * y) % 256) << x << ' ' << y;
        camera->Close();
    }
}

} // namespace
