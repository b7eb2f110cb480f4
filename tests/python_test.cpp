// The PYTHON sensors on simulated boards.
#include "sensorbench.h"
#include "simulatedcameras.h"

using namespace sensor;

namespace {

// The board for a Bench unless a test names another. It has the same abilities as the network
// board but differs in its link and its further features, so the two offer different clocks for
// the same kind of sensor.
constexpr BoardFacts usb{.type = 0x60,
                         .abilities = 0x481002,
                         .fullRateLink = true,
                         .persistentMemory = true,
                         .extendedLogic = true};
constexpr BoardFacts network{.type = 0x8B, .abilities = 0x481002};

// One sensor on a simulated board, ready for use once constructed. Tests set values through base
// and then check either the registers, with the index operator, or what the simulated chip makes
// of them, with simulated->GetReadout().
struct Bench : SensorBench<> {
    explicit Bench(uint16_t id, const BoardFacts &facts = usb) : SensorBench(id, facts) {}
    uint32_t operator[](uint32_t address) { return base.Registers().ReadChipRegister(address); }
    // Reduces the offer to its limits and its count, which is enough to compare it with a row of
    // the table.
    std::tuple<uint32_t, uint32_t, size_t> Clocks()
    {
        const sensor::Clocks clocks = base.Chip().PixelClocks();
        return {clocks.min, clocks.max, clocks.list.size()};
    }

    // Initialized after the SensorBench part, so the sensor is open before the constructor of
    // Bench ends.
    CSensorBase &base = Open();
};

using Python = SimulatedCameras;

TEST_F(Python, OffersTheClocksThatItsLinkCarries)
{
    Connect("");
    std::ofstream(folder + "/settings.ini") << "[Parameters]\nOnSemiSmallExtendedRangeSupported=1\n";
    using Offer = std::tuple<uint32_t, uint32_t, size_t>; // first, last, how many
    const struct {
        uint16_t id;
        const BoardFacts &facts;
        uint32_t standard;
        // Two equal offers mean that the sensor has no extended clocks on that board, as for 558
        // on the network. The extended offer replaces the usual one: for 543 its upper limit falls
        // from 152 to 136.
        Offer usual, more;
    } rows[] = {
        {572, usb, 40, {30, 70, 21}, {30, 80, 26}},        {554, usb, 160, {120, 288, 22}, {120, 320, 27}},
        {543, network, 120, {120, 152, 5}, {20, 136, 10}}, {586, usb, 200, {120, 400, 14}, {120, 480, 19}},
        {559, usb, 200, {120, 400, 14}, {120, 448, 17}},   {558, network, 120, {120, 160, 2}, {120, 160, 2}},
    };
    for (const auto &row : rows) {
        SCOPED_TRACE(row.id);
        Bench bench(row.id, row.facts);
        EXPECT_EQ(bench.base.Chip().PixelClock(), row.standard);
        EXPECT_EQ(bench.Clocks(), row.usual);
        const bool hasMore = row.more != row.usual;
        // Where there is nothing more to offer, switching it on must fail and leave the usual
        // clocks in place.
        EXPECT_EQ(CodeOf([&] { bench.base.Set(Prop::ExtendedClocks, 1); }),
                  hasMore ? error::none : error::notSupportedByCamera);
        EXPECT_EQ(bench.Clocks(), row.more);

        // At each of them the chip does what the library reports, by its own timing and by the board's.
        for (const uint32_t mhz : bench.base.Chip().PixelClocks().list)
            for (const bool triggered : {false, true}) {
                SCOPED_TRACE(mhz);
                bench.base.SetPixelClock(mhz);
                bench.base.SetTrigger(triggered);
                // The rate is set first: 10 pictures per second give a frame time of 100 ms, which
                // has room for an exposure of 20 ms.
                const double rate = bench.base.SetFrameRate(10), exposure = bench.base.SetExposure(20);
                const simulation::Readout chip = bench.simulated->GetReadout();
                EXPECT_TRUE(chip.awake);
                // The chip reports seconds, so its frame time multiplied by the rate must be about
                // 1.
                EXPECT_NEAR(chip.frameTime * rate, 1, 0.01);
                // The reported exposure must match the chip within 0.002 ms, but the requested 20
                // ms only within 0.1 ms, because the chip cannot take any value exactly.
                EXPECT_NEAR(chip.exposure * 1000, exposure, 0.002);
                EXPECT_NEAR(exposure, 20, 0.1);
            }
    }
}

TEST_F(Python, WritesWhatItsChipsNeed)
{
    const struct {
        uint16_t id;
        // A plain function pointer, so the lambdas capture nothing. Where a row makes two calls,
        // the comma operator runs them from left to right, so the extended clocks are on before
        // 480 is set.
        void (*set)(CSensorBase &);
        // Address and expected value. In the area row for 572, register 256 holds the columns in
        // units of four: 8 / 4 = 2 in the low byte and (8 + 400) / 4 - 1 = 101, or 0x65, in the
        // high byte. Register 257 does the same for the lines. Long exposure makes register 199 of
        // sensor 542 64 times as large, 12736 instead of 199.
        std::vector<std::pair<uint32_t, uint32_t>> registers;
    } rows[] = {
        {586,
         [](CSensorBase &base) { base.SetPixelClock(120); },
         {{2, 12}, {199, 162}, {204, 0x21E3}, {205, 128}, {193, 0}}},
        {557, [](CSensorBase &base) { base.SetHardwareGain({100}); }, {{2, 1}, {204, 0x2021}, {205, 133}}},
        {558,
         [](CSensorBase &base) { base.Set(Prop::ExtendedClocks, 1), base.SetPixelClock(480); },
         {{199, 336}, {197, 0x206}, {32, 0x2003}}},
        {558,
         [](CSensorBase &base) { base.SetSensorTestImage(0x80000, 0); },
         {{144, 9}, {146, 0x9100}, {148, 0xD544}, {150, 0xFA50}}},
        {558,
         [](CSensorBase &base) { base.SetExposure(5), base.GetHdr()->Enable(true); },
         {{41, 0x087A}, {385, 0xF001}}},
        {542,
         [](CSensorBase &base) { base.SetHardwareGain({75}); },
         {{199, 199}, {204, 0x2061}, {205, 145}, {66, 0x5367}}},
        {542, [](CSensorBase &base) { base.Set(Prop::LongExposure, 1); }, {{199, 12736}, {204, 0x20E3}}},
        {554,
         [](CSensorBase &base) { base.SetSensorTestImage(0x80000, 0); },
         {{146, 0x4400}, {147, 0xFF88}, {150, 0xE4}}},
        {554, [](CSensorBase &base) { base.SetBlackLevel(false, 127); }, {{129, 0x8402}, {128, 0x4700}}},
        {572,
         [](CSensorBase &base) { base.SetAoi(RectOf(8, 4, 400, 300)); },
         {{256, 0x6502}, {257, 0x4B01}, {195, 1}}},
    };
    for (const auto &row : rows) {
        // Names the row by its index, since the same sensor appears in several rows.
        SCOPED_TRACE(&row - rows);
        // A new bench for each row, so that no register keeps a value from the row before.
        Bench bench(row.id);
        row.set(bench.base);
        for (const auto &[address, value] : row.registers) EXPECT_EQ(bench[address], value) << address;
    }
}

TEST_F(Python, HasARangeOnlyForItsGreyTestImage)
{
    Bench bench(554);
    EXPECT_EQ(bench.base.GetTestImageValueRange(0x20000), std::pair(0u, 1023u));
    // Another test image gives an error instead of an empty range.
    EXPECT_EQ(CodeOf([&] { bench.base.GetTestImageValueRange(0x1); }), error::notSupported);
}

TEST_F(Python, ObeysServiceTools)
{
    // These two addresses control the driver's behaviour and lie above the range in which 512 is
    // already refused.
    constexpr uint32_t options = 0x1001, rowLength = 0x1002;
    Bench bench(558);
    // Turns the exception of a refused write into its code, with 0 for success.
    const auto write = [&](uint32_t address, uint32_t value) {
        return CodeOf([&] { bench.base.Registers().WriteChipRegister(address, value); });
    };
    bench.base.Set(Prop::ExtendedClocks, 1);
    EXPECT_EQ(write(options, 0x90), 0); // the low clocks, and a link of 8 bits
    EXPECT_EQ(bench.base.Chip().PixelClock(), 240u);
    EXPECT_EQ(bench.Clocks(), std::tuple(40u, 480u, size_t(24)));
    // A clock from the new range, to check that the chip's timing still agrees with the reported
    // frame rate on the changed link.
    bench.base.SetPixelClock(440);
    EXPECT_EQ(std::pair(bench[32] & 8, bench[129] & 0x2000), std::pair(8u, 0x2000u));
    EXPECT_NEAR(bench.simulated->GetReadout().frameTime * bench.base.GetFrameRate(), 1, 0.01);

    // The write succeeds but has no effect yet: the driver's own row length of 408 is still read
    // back.
    EXPECT_EQ(write(rowLength, 1000), 0);
    EXPECT_EQ(bench[rowLength], 408u);
    // This option puts the stored row length into effect, so the earlier write was not lost.
    // Register 199 follows with half of it, 500.
    EXPECT_EQ(write(options, 0x08), 0);
    EXPECT_EQ(std::pair(bench[rowLength], bench[199]), std::pair(1000u, 500u));

    EXPECT_EQ(write(205, 77), 0);
    // Setting an exposure makes the driver write to the chip again, and the value that was written
    // by hand must survive that.
    bench.base.SetExposure(1);
    EXPECT_EQ(bench[205], 77u);
    EXPECT_EQ(write(512, 0), error::invalidParameter);
    EXPECT_EQ(write(rowLength, 0), error::invalidParameter);
}

TEST_F(Python, DumpsItsRegistersInAnyLocale)
{
    // Groups digits in threes, so a stream that uses the global locale would print 1234 as 1,234.
    struct Grouped : std::numpunct<char> {
        std::string do_grouping() const override { return "\3"; }
    };
    Connect("");
    // The dump goes to a file without a directory in its name, so the test moves to its own folder
    // first.
    std::filesystem::current_path(folder);
    // Set before the dump is made, because a stream takes the global locale when it is
    // constructed. The locale owns the new facet and deletes it.
    std::locale::global(std::locale(std::locale(), new Grouped));
    Bench bench(554);
    bench.base.Registers().WriteChipRegister(199, 0x1234);
    // This write produces the file, so it has to follow the one whose value is looked up.
    bench.base.Registers().WriteChipRegister(0x1099, 1);
    std::ifstream file("RegisterMap.txt");
    const std::string dump(std::istreambuf_iterator<char>(file), {});
    // Address 199 is c7 in hexadecimal; both numbers must appear without separators.
    EXPECT_NE(dump.find("\nc7  | 1234\n"), dump.npos);
}

TEST_F(Python, KneePointsOutlastANewClock)
{
    Bench bench(542);
    Hdr &hdr = *bench.base.GetHdr();
    bench.base.SetExposure(2);
    // Given with the later point first, while the chip reports them in ascending order below: 0.7,
    // then 0.92.
    hdr.SetPoints({{92, 90}, {70, 60}});
    hdr.Enable(true);
    // A new clock changes the length of a line, so the points have to be written again to keep
    // their parts of the exposure.
    bench.base.SetPixelClock(200);
    EXPECT_EQ(bench[41] & 0xFF, 0x9Du);
    EXPECT_EQ(bench[385], 0xF401u); // the sequencer program for two knee points
    EXPECT_NEAR(bench.simulated->GetReadout().knees[0].part, 0.7, 0.01);
    EXPECT_NEAR(bench.simulated->GetReadout().knees[1].part, 0.92, 0.01);

    hdr.SetPoints({{70, 60}});
    EXPECT_EQ(hdr.Points().size(), 1u);
    // A part of 1 means the whole exposure: the second knee is gone and has not kept its old
    // place.
    EXPECT_EQ(bench.simulated->GetReadout().knees[1].part, 1);
    EXPECT_EQ(CodeOf([&] { bench.base.SetBinning({3}); }), error::notSupportedByCamera);
    hdr.Enable(false);
    EXPECT_EQ(bench[385], 0xFB1Fu);
}

TEST_F(Python, OffersOnlyClocksThatBinningAndKneePointsAllow)
{
    Connect("");
    std::ofstream(folder + "/settings.ini") << "[Parameters]\nOnSemiSmallExtendedRangeSupported=1\n";
    for (const uint16_t id : {554, 558})
        for (const bool knees : {false, true}) {
            Bench bench(id);
            bench.base.Set(Prop::ExtendedClocks, 1);
            // Binning and knee points are tried on separate benches, each after the extended
            // clocks are on, so that the longest list gets restricted.
            knees ? bench.base.GetHdr()->Enable(true)
                  : bench.base.SetBinning({VX_VERTICAL_2 | VX_HORIZONTAL_2});
            // The list must already leave out what the current mode forbids, so that no clock in
            // it is refused.
            for (const uint32_t mhz : bench.base.Chip().PixelClocks().list)
                EXPECT_EQ(CodeOf([&] { bench.base.SetPixelClock(mhz); }), 0) << id << " " << mhz;
        }
}

TEST_F(Python, FrameRateAndExposureKeepTheirPlacesWithAnotherClock)
{
    Bench bench(542);
    // A reference, so the limits read below are those of the clock that is set at that moment.
    const Sensor &chip = bench.base.Chip();
    // Half of the highest rate. If the shortest frame took 4 ms, this would ask for 125 per
    // second; should the new clock make it 5 ms, the rate has to become 100.
    bench.base.SetFrameRate(0.5 / chip.FrameTimes().min);
    bench.base.SetExposure(chip.Exposures().max / 4);
    bench.base.SetPixelClock(288);
    EXPECT_NEAR(bench.base.GetFrameRate() * chip.FrameTimes().min, 0.5, 0.01);
    EXPECT_NEAR(bench.base.GetExposure() / chip.Exposures().max, 0.25, 0.01);

    const auto times = [&] { return std::pair(bench.base.GetFrameRate(), bench.base.GetExposure()); };
    const auto before = times();
    // Each round ends at 288, the clock at which the values were taken. They must be exactly equal
    // after 50 rounds, so rounding may not add up from one change to the next.
    for (int round = 0; round < 50; round++)
        for (const uint32_t mhz : {chip.PixelClocks().min, chip.PixelClocks().max, 288u})
            bench.base.SetPixelClock(mhz);
    EXPECT_EQ(times(), before);
}

TEST_F(Python, ExposesForALineAtLeast)
{
    constexpr uint32_t exposure = 201; // in half lines
    Bench bench(542);
    for (const uint32_t mhz : bench.base.Chip().PixelClocks().List()) {
        bench.base.SetPixelClock(mhz);
        // Far less than a line takes, so the chip gets the shortest exposure, which is 2 half
        // lines.
        bench.base.SetExposure(0.001);
        EXPECT_EQ(bench[exposure], 2u) << mhz;
        const double longest = bench.base.Chip().Exposures().max;
        // An exposure of 0 asks for the longest one that is possible at this clock.
        EXPECT_EQ(bench.base.SetExposure(0), longest) << mhz;
    }
}

} // namespace
