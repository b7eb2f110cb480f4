// The older CCD cameras: their numbers, what their simulated chip makes of them, and calibrations.
#include "device/sensor/ccd/ad9895.h"
#include "device/sensor/timinggenerator.h"
#include "sensorbench.h"
#include "simulatedcameras.h"
#include <numeric>
#include <random>
#include <zlib.h>

using namespace sensor;
using namespace devicedriver;
using Block = ad9895::Calibration;

namespace {

// Keeps the packets for the AD9895.
struct Tap final : DriverBetween {
    using DriverBetween::DriverBetween;
    // Notes a packet before passing it on, so one that the driver below refuses is noted too. Each
    // request goes on unchanged.
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        if (static_cast<Request>(code) == Request::VendorCommand) {
            const Packet &packet = reinterpret_cast<PacketRecord *>(buffer.data())->packet;
            if (packet.GetCommand() == Packet::OperateAd9895) Note(packet);
        }
        return DriverBetween::IoControl(code, buffer);
    }
    // Byte 2 tells the kind of packet. For registers, byte 3 holds how many there are, bytes 4 and
    // 5 the first number, and the values follow from byte 6, one for each register. A number
    // beyond the table throws.
    void Note(const Packet &packet)
    {
        packets++;
        if (packet.Get(2) == ad9895::sync) syncs.push_back(packet.Get(3));
        if (packet.Get(2) == ad9895::timing) record = packet.Get<ad9895::TimingRecord>(6);
        for (int i = 0; packet.Get(2) == ad9895::registers && i < packet.Get(3); i++)
            values.at(packet.Get<uint16_t>(4) + i) = packet.Get(6 + i);
    }
    // A pair spreads one number over two registers with the low six bits in the first: 1350 is 6
    // in the low one and 21 in the high one, as 21 * 64 + 6 = 1350.
    int operator[](const std::string &name) const // a register or a pair
    {
        const int low = icx::FindRegister(name);
        const bool pair = icx::RowOf(low).kind == icx::RegisterRow::low;
        return values[low] | (pair ? values[low + 1] << 6 : 0);
    }

    int packets = 0;
    std::vector<int> syncs;
    ad9895::TimingRecord record;
    // The last value sent for each register, or 0 if none was sent.
    std::array<int, ad9895::registerCount> values{};
};

// A camera on the bench with the Tap in front of its driver. Tests can thus compare three things:
// what the sensor class reports, what it sent, and what the simulated chip makes of that.
struct Rig : SensorBench<Camera, Tap> {
    explicit Rig(uint16_t id)
        : SensorBench(id, {.type = 0x40, .abilities = simulation::FindModel(id)->abilities})
    {
    }
    // Changes the block in the camera's memory and leaves the rest of it as it was. The sensor
    // sees the change when it is opened next, and the checksum is renewed only if the change does
    // so itself.
    void Recalibrate(const std::function<void(Block &)> &change)
    {
        auto block = driver.ReadMemory<Block>(memoryMap.ad9895Calibration);
        change(block);
        driver.WriteMemory(memoryMap.ad9895Calibration, BytesOf(block));
    }
    // Where the simulated chip really starts to read, which can be negative if the picture is
    // shifted to the left.
    int FirstColumn() { return simulated->GetReadout().columns.strips[0].first; }
};

class Icx : public SimulatedCameras {
protected:
    void SetUp() override { Connect("[Camera1]\nSensor=137\nPicture=ramp\nPace=free\nHotPixels=100\n"); }
    // Replaces the whole file. The tests write before they open a camera, since the settings are
    // taken at that point.
    void WriteFile(const std::string &name, const std::string &text)
    {
        std::ofstream(folder + "/" + name) << text;
    }
};

TEST_F(Icx, HasTheTimesOfItsTiming)
{
    // Frame times are in seconds, exposures in milliseconds. The last number is what a request for
    // 10 ms becomes: for 129 that is 0.0995 + 156 * 0.0635 = 10.0055.
    const struct {
        uint16_t id;
        double shortest, longest, min, step, ten;
    } rows[] = {{129, 0.0499745, 0.260096, 0.0995, 0.0635, 10.0055},
                {151, 0.0999693, 0.3402945, 0.11905, 0.0831, 10.00795},
                {153, 0.119904, 0.39312, 0.1447, 0.096, 10.0327},
                {147, 0.0287448, 0.1933784, 0.0453, 0.0472, 10.0045}};
    for (const auto &[id, shortest, longest, min, step, ten] : rows) {
        SCOPED_TRACE(id);
        Rig rig(id);
        CSensorBase &base = rig.Open();
        EXPECT_NEAR(base.Chip().FrameTimes().min, shortest, 1e-9);
        EXPECT_NEAR(base.Chip().FrameTimes().max, longest, 1e-9);
        EXPECT_NEAR(base.Chip().Exposures().step, step, 1e-9);
        EXPECT_NEAR(base.Chip().Exposures().min, min, 1e-9);
        EXPECT_NEAR(base.SetExposure(min), min, 1e-9);
        // Opening and the exposure before have sent packets of their own; counting from zero shows
        // that a change of exposure takes a single one.
        rig.between.packets = 0;
        EXPECT_NEAR(base.SetExposure(ten), ten, 1e-9);
        EXPECT_EQ(rig.between.packets, 1);
        EXPECT_NEAR(base.SetExposure(10), ten, 1e-9);
    }
}

// The expected registers were worked out by hand.
TEST_F(Icx, PutsItsFrameIntoRegistersAndRecord)
{
    Rig rig(129);
    CSensorBase &base = rig.Open();
    // At 20 MHz a line of 1270 clocks lasts 0.0635 ms, the step of this sensor's exposure. HDLEN2
    // holds twice that, 2540.
    const std::pair<const char *, int> expected[] = {
        {"VTPRCP1", 2},          {"VTPRCP2", 3},        {"VTPRCP3", 5},      {"VTPRCP4", 781},
        {"VTPRCP5", 785},        {"HDLEN2", 2540},      {"VTPREP2", 4},      {"VTPREP4", 22},
        {"VDRISE", 9},           {"HDRISE", 246},       {"SUBCK1TOG1", 79},  {"SGTOG1_3", 839},
        {"SGTOG2_0", 890},       {"SGACTLINE", 2},      {"V4_8START1", 99},  {"CLPOBTOG1_0", 9},
        {"CLPOBTOG2_0", 29},     {"CLPDMTOG2_0", 219},  {"PBLKSCP2", 782},   {"VTPLEN6", 643},
        {"V1START_SGLINE", 199}, {"V2SPTR_SGLINE", 11}, {"HBLKTOG2_1", 203}, {"H1DRV", 4},
        {"HDLASTLEN", 1270}};
    for (const auto &[name, value] : expected) EXPECT_EQ(rig.between[name], value) << name;

    // An exposure of 40 lines and the way to the gate; then one of three frames and a clock, which must not
    // become four frames.
    base.SetFrameRate(1000);
    // The trigger comes first, because it allows exposures longer than a frame.
    base.SetTrigger(true);
    // Clocks divided by 20e3 are milliseconds: 40 * 1270 + 720 = 51520 clocks, or 2.576 ms. The
    // shortest exposure follows in the same way from one line: 1990 clocks, or 0.0995 ms.
    EXPECT_NEAR(base.SetExposure((40 * 1270 + 720) / 20e3), 2.576, 1e-9);
    EXPECT_EQ(std::pair(rig.between.record.stopLine.Value(), rig.between.record.firstPulses.Value()),
              std::pair(39, 1));
    // 0.00005 ms is one clock. What goes beyond the three frames can't be shorter than the
    // shortest exposure, so it grows to 0.0995 ms.
    EXPECT_NEAR(base.SetExposure(3 * 49.9745 + 0.00005), 3 * 49.9745 + 0.0995, 1e-9);
    EXPECT_EQ(rig.between.record.wholeFrames.Value(), 3);
    base.OnStopLive();
    EXPECT_EQ(rig.between.syncs.back(), 3);
    base.SetTrigger(false);
    // Without the trigger an exposure has to fit into a frame, so the three frames are cut to the
    // longest one allowed.
    EXPECT_EQ(base.GetExposure(), base.Chip().Exposures().max);

    base.SetPixelClock(30); // the pulses in a line keep their times, so it gets more clocks
    EXPECT_EQ(rig.between["HDLEN0"], 1350);
}

// The expected times were worked out by hand. With a trigger the offset is the time until the last pulse of
// the shutter, with which the exposure begins.
TEST_F(Icx, ReportsWhenToFlash)
{
    Rig rig(129);
    CSensorBase &base = rig.Open();
    // No sensor here is that fast; the request selects the shortest frame, on which the delay in
    // the first case depends.
    base.SetFrameRate(1000);
    // Delay, duration and offset are in microseconds. The request for 10 ms becomes 10.0055 ms and
    // is reported as 10005; 0.163 ms is the shortest exposure and one line, 0.0995 + 0.0635.
    const std::tuple<bool, double, Flash> cases[] = {{false, 10, {39439, 10005}},
                                                     {false, 0, {}},
                                                     {true, 2.576, {0, 2576, 196}},
                                                     {true, 0.163, {0, 163, 450}}};
    for (const auto &[triggered, ms, expected] : cases) {
        base.SetTrigger(triggered);
        base.SetExposure(ms);
        const Flash reported = base.Chip().GlobalFlash();
        EXPECT_EQ(std::tie(reported.delay, reported.duration, reported.offset),
                  std::tie(expected.delay, expected.duration, expected.offset));
    }
}

// Sets random modes, areas, clocks, rates and exposures and compares what the class reports with
// what the simulated chip reads from its registers. The fixed seed makes a failing round come
// again.
TEST_F(Icx, ReportsWhatTheChipDoes)
{
    std::mt19937 random(1);
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<uint32_t>(limit)); };
    for (const uint16_t id : std::initializer_list<uint16_t>{128, 131, 136, 145, 146, 151, 152}) {
        Rig rig(id);
        CSensorBase &base = rig.Open();
        const Sensor &chip = base.Chip();
        // Stops at the first round that fails, so its trace isn't buried under those of later
        // ones.
        for (int round = 0; round < 120 && !HasFailure(); round++) {
            SCOPED_TRACE(testing::Message() << id << ", round " << round);
            const ModeWord mode = ModeWord::Of(1, 1 + below(4));
            // Rows are skipped in about half of the rounds, if the chip can skip by that factor;
            // otherwise they are joined. Factor 1 counts as joining, which is why average is
            // expected there too.
            const bool skips = below(2) && mode.bits & chip.SupportedReductions().subsampling;
            // Starts each round from the defaults, so that an area left from the round before
            // can't get in the way of the new mode.
            base.Apply(base.DefaultSettings());
            skips ? base.SetSubsampling(mode) : base.SetBinning(mode);
            const auto [min, max, place, size, first] = base.GetAoiLimits();
            const int width = RoundDown(max.width - below(max.width - min.width + 1), size.width);
            const int height = RoundDown(max.height - below(max.height - min.height + 1), size.height);
            // Drawn from what the width leaves free, so the area can't reach beyond the sensor.
            const int left = RoundDown(below(max.width - width + 1), place.width);
            const int top = RoundDown(below(max.height - height + 1), place.height);
            base.SetAoi(RectOf(left, top, width, height));
            base.SetPixelClock(8 + below(23));
            // The clock changes the possible frame times, so these are read after it has been set.
            const double requested =
                std::lerp(chip.FrameTimes().min, chip.FrameTimes().max, below(101) / 100.0);
            const double rate = base.SetFrameRate(1 / requested);
            EXPECT_NEAR(1 / rate, requested, chip.FrameTimes().step);
            // A reported value that is set again must come back exactly; otherwise it would drift
            // each time an application saves and restores it.
            EXPECT_EQ(base.SetFrameRate(rate), rate);

            const bool triggered = below(3) == 0;
            base.SetTrigger(triggered);
            // The names are bound by position: the shortest and longest exposure, then the step,
            // which is the time of a line.
            const auto [shortest, longest, line] = chip.Exposures();
            // Many requests lie near the ends, as a frame's last line has another length.
            const double near = below(40) * line / 3;
            // The thirds of a line in near put many requests between two possible exposures, up to
            // 13 lines from either end.
            const double requests[] = {shortest + near, longest - near,
                                       std::lerp(shortest, longest, below(100) / 100.0)};
            for (const double ms : requests) {
                const double reported = base.SetExposure(ms);
                EXPECT_NEAR(reported, ms, (triggered ? 2 : 1) * line);
                EXPECT_EQ(base.SetExposure(reported), reported);
                // With a trigger the firmware has other uses for the second pulse.
                EXPECT_NEAR(rig.simulated->GetReadout().exposure * 1000, reported,
                            triggered ? std::min(line * 1.001, reported / 10) : 1e-9);
            }
            const simulation::Readout now = rig.simulated->GetReadout();
            EXPECT_NEAR(now.frameTime, 1 / rate, 1e-12);
            // The area counts joined or skipped rows as one, the chip counts its own: top 34 with
            // a factor of 2 is row 68. Columns are not reduced here, so left stays as it is.
            EXPECT_EQ(
                std::tuple(now.columns.strips[0].first, now.rows.strips[0].first, now.factorY, now.average),
                std::tuple(left, top * mode.FactorY(), mode.FactorY(), !skips));
        }
    }
}

TEST_F(Icx, AmplifiesAsItSays)
{
    Rig color(129), mono(128);
    // Factors are in percent, the common gain first and then the three colours. The sensor without
    // colours keeps those at 100.
    EXPECT_EQ(color.Open().Chip().GainFactors(100), (std::array<uint32_t, 4>{759, 416, 416, 416}));
    EXPECT_EQ(mono.Open().Chip().GainFactors(50), (std::array<uint32_t, 4>{323, 100, 100, 100}));
    color.opened->SetHardwareGain({50, 0, 0, 50});
    EXPECT_NEAR(color.simulated->GetReadout().gain, 2.745, 0.005);
    EXPECT_NEAR(color.simulated->GetReadout().colorGains[2], 2.04, 0.005);
    EXPECT_EQ(color.simulated->GetReadout().colorGains[0], 1);
    // The boost exists on the sensor without colours alone. There it nearly doubles the signal, to
    // 1.95.
    EXPECT_EQ(CodeOf([&] { color.opened->Set(Prop::GainBoost, 1); }), error::notSupportedByCamera);
    mono.opened->Set(Prop::GainBoost, 1);
    EXPECT_NEAR(mono.simulated->GetReadout().gain, 1.95, 0.005);
    // Ends with 0 to show that the chip goes back to its picture. Image 1 is the full level and
    // image 2 the level 0, so the level alone can't tell image 2 from none.
    for (const uint32_t image : {1, 2, 0}) {
        mono.opened->SetSensorTestImage(image, 0);
        const simulation::Readout now = mono.simulated->GetReadout();
        EXPECT_EQ(std::pair(now.test == simulation::Readout::Test::Level, now.testLevel),
                  std::pair(image != 0, 1.0 * (image == 1)));
    }
}

TEST_F(Icx, LeavesTheColumnsToTheBoardAndRefusesWhatGetsTooSmall)
{
    Rig rig(150);
    CSensorBase &base = rig.Open();
    EXPECT_EQ(base.GetSupportedReductions().binning, 0x3Fu);
    EXPECT_EQ(base.GetSupportedReductions().subsampling, 0xCu);
    // The smallest width falls with the columns that are joined: 640 / 2 = 320, and 640 / 3 = 213,
    // which is rounded down to 212. Mode 0x1 does without this limit and goes down to 16.
    for (const auto &[mode, width] : {std::pair(0x4u, 640), {0x6, 320}, {0x24, 212}, {0x1, 16}}) {
        base.SetBinning({mode});
        EXPECT_EQ(base.GetAoiLimits().min.width, width);
    }
    base.SetBinning({});
    // One area is 4 columns too narrow for mode 0x4, the other a row too low. The refused mode
    // must leave the area untouched.
    for (const Rect &area : {RectOf(1, 1, 636, 480), RectOf(1, 1, 640, 479)}) {
        base.SetAoi(area);
        EXPECT_EQ(CodeOf([&] { base.SetBinning({0x4}); }), error::invalidImageSize);
        EXPECT_EQ(base.GetPicture().area, area);
    }
}

TEST_F(Icx, OpensOnlyWithASoundCalibration)
{
    // The checksum leaves out the first three bytes of the block and covers the 732 that follow.
    const auto sum = [](Block &block) {
        block.checksum = static_cast<uint32_t>(crc32(0, reinterpret_cast<Bytef *>(&block) + 3, 732));
    };
    const std::pair<std::function<void(Block &)>, int> cases[] = {
        {sum, error::none},
        {[&](Block &block) { sum(block), block.tables[3][9]++; }, error::checksum},
        {[](Block &block) { block.tag[2] = 0; }, error::notCalibrated},
        {[](Block &block) { block.length = 737; }, error::notCalibrated},
        {[](Block &block) { block.firstClock = 42; }, error::notCalibrated},
        {[](Block &block) { block.firstClock = 41; }, error::none},
    };
    // Each case runs without and with the setting that lets cameras open uncalibrated. With it,
    // opening succeeds whatever the block holds.
    for (const bool mayLack : {false, true})
        for (const auto &[change, code] : cases) {
            WriteFile("settings.ini", "[Parameters]\nOpenUncalibratedCameras=" + std::to_string(mayLack));
            Rig rig(130);
            rig.Recalibrate(change);
            EXPECT_EQ(CodeOf([&] { rig.Open(); }), mayLack ? error::none : code);
            if (mayLack) {
                // With the setting on, the clock stays fixed, even where the calibration is sound.
                EXPECT_EQ(CodeOf([&] { rig.opened->SetPixelClock(21); }), error::invalidParameter);
                // Where the block was unusable, the phase has a value of its own, 49.
                if (code) { EXPECT_EQ(rig.between["DOUTPHASE"], 49); }
            }
        }
}

TEST_F(Icx, TakesTheCalibrationOfItsClock)
{
    Rig rig(136);
    rig.Recalibrate([](Block &block) {
        for (auto &table : block.tables)
            std::iota(table, std::end(table), uint8_t(&table == &block.tables[Block::retimedShp]));
        block.firstClock = 0, block.version = 4;
    });
    CSensorBase &base = rig.Open();
    const auto look = [&] {
        return std::array{rig.between["DOUTPHASE"], rig.between["H3NEGLOC"], rig.between["SHPPOSLOC"]};
    };
    // At a clock of 20 the entry is 20, and the 21 of SHPPOSLOC shows that it comes from the table
    // that starts at 1.
    EXPECT_EQ(look(), (std::array{20, 20, 21}));
    base.SetPixelClock(5);
    // At 5 the same table gives 5 + 1 = 6. The other two registers no longer hold the bare entry,
    // and the picture starts a column later.
    EXPECT_EQ(look(), (std::array{50, 8, 6}));
    EXPECT_EQ(std::pair(rig.between["H1HBLKRETIME"], rig.FirstColumn()), std::pair(1, 1));

    // Just the first clock changes; the numbered tables stay from before. The first two registers
    // then show entry 33, although the clock is lower.
    rig.Recalibrate([](Block &block) { block.firstClock = 33; }); // above the fastest clock
    rig.Open();
    EXPECT_EQ(look(), (std::array{33, 33, 31}));
}

TEST_F(Icx, MovesItsPictureByFileAndByRegister)
{
    // Sensor 137 moves by even columns, so that its colours keep their order: -3 becomes -4 and 7
    // becomes 6. Shifts end at 8, hexadecimal is understood, and text that is no number means no
    // shift.
    const std::tuple<uint16_t, const char *, int> files[] = {
        {136, "-3", -3}, {137, "-3", -4}, {137, "0x7", 6}, {136, "100", 8}, {136, "x", 0}};
    for (const auto &[id, text, column] : files) {
        WriteFile("vexo_sony_icx_414.ini", std::string("[ROI]\nHorizontalOffset=") + text);
        Rig rig(id);
        rig.Open();
        EXPECT_EQ(rig.FirstColumn(), column) << text;
    }

    Rig rig(130);
    TimingGenerator &generator = *rig.Open().GetTimingGenerator();
    const auto write = [&](uint8_t value, uint32_t number, bool apply = true) {
        return CodeOf([&] { generator.WriteTimingRegister(value, number, apply); });
    };
    // The braces make sure that the register is written before the column is read; in a call with
    // parentheses the order would be open. The value counts to the left, so 10 gives -10.
    EXPECT_EQ((std::pair{write(10, 4097), rig.FirstColumn()}), std::pair(0, -10));
    EXPECT_EQ(write(255, 4096), error::invalidParameter); // beyond the line
    Rig color(131);
    color.Open().GetTimingGenerator()->WriteTimingRegister(5, 4097, true);
    EXPECT_EQ(color.FirstColumn(), -4); // the pattern of the colours stays
    // This register is accepted but doesn't move the picture.
    EXPECT_EQ((std::pair{write(3, 4098), rig.FirstColumn()}), std::pair(0, -10));
    EXPECT_EQ(std::pair(write(0, 672), write(0, 48)), std::pair(-1, -1));
    // Without apply the value is kept and not sent; even a new exposure doesn't take it along.
    write(1, 25, false);
    rig.opened->SetExposure(1);
    EXPECT_EQ(rig.between["UPDATE"], 0);
    write(0xC2, 26);
    // The second write sends both halves. Six bits of each value count, so 0xC2 leaves 2, and 1 +
    // 2 * 64 = 129.
    EXPECT_EQ(rig.between["UPDATE"], 129);
}

// The ramp gives each sample a value made of its column and row, so two samples show whether the
// area lies where it was asked for.
TEST_F(Icx, SendsTheSamplesOfItsArea)
{
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    char *pixels = nullptr;
    int32_t memory = 0;
    ASSERT_EQ(vx_AllocImageMem(handle, 64, 120, 8, &pixels, &memory), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, memory), 0);
    ASSERT_EQ(vx_SetBinning(handle, 0x1), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 22, 34, 64, 120), 0);
    ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(uint8_t(pixels[0]), 22 + 2 * 70); // of this sensor, joined rows lie a line higher
    // The memory is 64 wide, so this is column 5 of the second row: 22 + 5 = 27. One joined row
    // further is two rows on the sensor, 70 + 2 = 72. The cast is needed as char may be signed and
    // these values exceed 127.
    EXPECT_EQ(uint8_t(pixels[64 + 5]), 27 + 2 * 72);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

// A longer list would run into the calibration.
TEST_F(Icx, KeepsTheFactoryListShortAndInItsOwnColumns)
{
    WriteFile("vexo_sony_icx_414.ini", "[ROI]\nHorizontalOffset=4");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    // Room for 21 pixels, 1 + 2 * 21 words, which is one more than the memory takes. With the
    // count set to 1 the same array is a valid list of the pixel at 100, 7.
    std::array<uint16_t, 43> list{21, 100, 7};
    EXPECT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_SET, list.data()), VX_INVALID_PARAMETER);
    list[0] = 1;
    EXPECT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_SET, list.data()), 0);
    EXPECT_EQ(vx_ExitCamera(handle), 0);

    WriteFile("vexo_sony_icx_414.ini", "");
    handle = 0;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    EXPECT_EQ(vx_HotPixel(handle, VX_HOTPIXEL_GET_FACTORY_LIST, list.data(), 6), 0);
    // The pixel was given while the picture was shifted by 4, and is kept by the chip's own
    // column, 100 + 4. A later change of the shift therefore doesn't make the list wrong.
    EXPECT_EQ(list[1], 104);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

// Fills the tables with random bytes under a fixed seed, opens the camera and goes to its slowest
// clock. The values may spoil the picture, but the chip has to wake up.
TEST_F(Icx, WakesWithWhateverItsCalibrationHolds)
{
    Rig rig(128);
    std::mt19937 random(2);
    for (int round = 0; round < 20; round++) {
        rig.Recalibrate([&](Block &block) {
            for (auto &table : block.tables) std::ranges::generate(table, [&] { return uint8_t(random()); });
            block.firstClock = uint8_t(random() % Block::clocks), block.version = uint8_t(random() % 6);
        });
        CSensorBase &base = rig.Open();
        base.SetPixelClock(base.Chip().PixelClocks().min);
        EXPECT_TRUE(rig.simulated->GetReadout().awake);
    }
}

} // namespace
