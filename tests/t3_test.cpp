// The CCDs with the T3 timing generator: their numbers, that the simulated chip does what the library
// reports, and their calibrations.
#include "ccdsource.h"
#include "device/sensor/ccd/t3sensor.h"
#include "sensorbench.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include <cstring>
#include <random>
#include <zlib.h>

using namespace sensor;
using namespace devicedriver;

namespace {

constexpr uint32_t samplePlace = 0x05008036; // a field that each calibration has

// Stands between the library and the simulated driver. Each request is counted by its code and
// then passed on unchanged, so tests can tell how many requests one call costs.
class Watch final : public DriverBetween {
public:
    using DriverBetween::DriverBetween;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        requests[static_cast<Request>(code)]++;
        if (static_cast<Request>(code) == Request::SensorRegisters) {
            const auto &block = *reinterpret_cast<RegisterBlock *>(buffer.data());
            // Taken from the latest SensorRegisters request, high byte first: 0x09 and 0xA0 give 9
            // * 256 + 160 = 2464. It stays 0 until such a request has come by.
            voltage = block.data[0] << 8 | block.data[1];
        }
        return DriverBetween::IoControl(code, buffer);
    }
    std::map<Request, int> requests;
    int voltage = 0;
};

struct Bench : SensorBench<Camera, Watch> {
    explicit Bench(uint16_t id, uint8_t board = 0x40, const std::string &calibration = "")
        : SensorBench(id, {.type = board}, calibration)
    {
    }
    // Turns an exception from Open into its code, so that a refused camera can be compared like
    // any other result.
    KEM_RETURN_CODE TryToOpen()
    {
        return CodeOf([&] { Open(); });
    }
    // Needs an earlier successful Open, since it goes through the opened sensor. The same holds
    // for Register.
    KEM_RETURN_CODE SetClock(uint32_t mhz)
    {
        return CodeOf([&] { opened->SetPixelClock(mhz); });
    }
    uint32_t Register(uint32_t id) { return opened->GetTimingGenerator()->GetRegisterMap()->GetValue(id); }
};

// The board is fixed at 0x40 here, whatever board a test opens. The text serves mostly as a trace
// that tells which chip failed.
std::string RowOf(uint16_t id) { return t3::SourceOf(t3::RowFor(id, 0x40)->ccd); }

// Three fragments are compared instead of the whole text, so a change elsewhere in the row doesn't
// fail the test.
TEST(T3, PrintsARowAsItIsForOneCamera)
{
    for (const char *part :
         {"{.rowsAbove = 11, .rows = 1040, ", ".shutter = {244, 366, 0}, .gates = {{{800, 900, 0}, ",
          ".outputs = {{{1, 56, 168, {{168, 336, 728}, 728}, 56}, ",
          "V(3), 0, 0, Gate(0), Gate(0), 0, 0, high, sub, 0}}, .countsSwapped = 1}"})
        EXPECT_NE(RowOf(389).find(part), std::string::npos) << part << " in " << RowOf(389);
}

TEST(T3, HasTheTimesOfItsChip)
{
    // The frame time is in seconds, the other three are in milliseconds. The last one is what the
    // sensor reports when it is asked for 10 ms.
    constexpr struct {
        uint16_t id;
        double frame, min, step, ten;
    } cases[] = {{385, 0.04753429, 0.0429048, 0.0604762, 10.01419},
                 {389, 0.08898857, 0.0428571, 0.0852381, 10},
                 {403, 0.02733105, 0.035381, 0.0449524, 10.009},
                 {155, 0.07731429, 0.027, 0.0785714, 10.00114}};
    for (const auto &c : cases) {
        SCOPED_TRACE(RowOf(c.id));
        Bench bench(c.id);
        CSensorBase &base = bench.Open();
        EXPECT_NEAR(base.Chip().FrameTimes().min, c.frame, 1e-8);
        EXPECT_NEAR(base.Chip().Exposures().min, c.min, 1e-7);
        EXPECT_NEAR(base.Chip().Exposures().step, c.step, 1e-7);
        // Opening makes requests of its own. They are forgotten here so that the comparison below
        // counts what SetExposure alone sends: one write of board registers and no request of
        // another kind.
        bench.between.requests.clear();
        EXPECT_NEAR(base.SetExposure(10), c.ten, 1e-5);
        EXPECT_EQ(bench.between.requests, (std::map<Request, int>{{Request::BoardRegisters, 1}}));
    }
}

// The highest clock belongs to the pair of camera and board, not to the camera: 155 reaches 41 MHz
// on board 0x41 but 46 on 0x86. The last two pairs must be refused.
TEST(T3, IsBuiltOnFiveBoardsWithClocksOfTheirOwn)
{
    constexpr struct {
        uint16_t id;
        uint8_t board;
        uint32_t max; // 0: there is no such camera
    } cases[] = {{155, 0x41, 41}, {154, 0x80, 65}, {155, 0x86, 46}, {386, 0x81, 60},
                 {387, 0x81, 50}, {386, 0x40, 40}, {415, 0x86, 0},  {384, 0x60, 0}};
    for (const auto &c : cases) {
        // The trace is the index of the case. This works because c is a reference into the array;
        // a copy would have an address of its own.
        SCOPED_TRACE(&c - cases);
        Bench bench(c.id, c.board);
        // Has to be an ASSERT, because the next line uses the opened sensor, which a failed
        // TryToOpen doesn't provide.
        ASSERT_EQ(bench.TryToOpen(), c.max ? error::none : error::invalidParameter);
        if (c.max) { EXPECT_EQ(bench.opened->Chip().PixelClocks().max, c.max); }
    }
}

// A watched camera has a sensor without a driver.
TEST(T3, ReportsItsColoursWithoutADriver)
{
    CDriver none(nullptr);
    Camera camera(none, {.type = 0x81});
    // Nothing is opened before this, so the colours must be in the model as soon as the sensor is
    // made.
    EXPECT_EQ(MakeSensor(389, camera)->GetModel().colors->records[2].matrix[8], 1.65);
}

// Sets random combinations of binning, area, clock, frame rate and exposure, then compares what
// the library reports with what the simulated chip reads out of its registers.
TEST(T3, DoesWhatItReports)
{
    // The seed is fixed, so a failing round comes back in the next run. The remainder in below is
    // used instead of a standard distribution, whose results may differ between standard
    // libraries.
    std::mt19937 random(1);
    // Gives 0 to limit - 1, and limit must be positive. Callers that want the upper end included
    // add 1, as in max - min + 1.
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<uint32_t>(limit)); };
    for (const uint16_t id : {154, 157, 384, 387, 388, 389, 392, 403, 408, 415}) {
        SCOPED_TRACE(RowOf(id));
        Bench bench(id, 0x80);
        CSensorBase &base = bench.Open();
        const Sensor &chip = base.Chip();
        // Settings carry over from round to round, so the loop ends at the first failure; later
        // rounds would mostly repeat it.
        for (int round = 0; round < 25 && !HasFailure(); round++) {
            SCOPED_TRACE(testing::Message() << id << ", round " << round);
            const int x = id == 415 ? 1 : 1 + below(4), y = id == 415 ? 1 : 1 + below(4);
            // Comes before the limits are read, because they count binned pixels and change with
            // the factors.
            base.SetBinning(ModeWord::Of(x, y));
            const AoiLimits limits = base.GetAoiLimits();
            // Sizes go down to multiples of 4 and 2. On colour sensors the position is made even
            // as well, so that the area starts on the same colour of the pattern each time.
            const int width = RoundDown(limits.max.width - below(limits.max.width - limits.min.width + 1), 4),
                      height =
                          RoundDown(limits.max.height - below(limits.max.height - limits.min.height + 1), 2),
                      step = chip.IsColor() ? 2 : 1;
            const Rect area = RectOf(RoundDown(below(limits.max.width - width + 1), step),
                                     RoundDown(below(limits.max.height - height + 1), step), width, height);
            base.SetAoi(area);
            // Gives 10 to 40 MHz, as below(31) ends at 30.
            base.SetPixelClock(10 + below(31));
            base.Set(Prop::LongExposure, round % 3 == 2);
            // The exponent runs from -1.5 to 2.49, so the requested rates lie between about 0.03
            // and 309 per second and are spread evenly over the orders of magnitude.
            base.SetFrameRate(std::pow(10, below(400) / 100.0 - 1.5));
            if (!chip.Is(Prop::LongExposure)) {
                // Without long exposure the longest frame is about 10 seconds. It can miss that by
                // up to one step, because frames consist of whole steps.
                EXPECT_NEAR(chip.FrameTimes().max, 10, chip.FrameTimes().step);
            }

            // Both ranges are read after everything else is set, since clock, binning and frame
            // rate move their ends. Each chip in this list must have fine exposures, as the result
            // is dereferenced unchecked.
            const Range all = chip.Exposures(), fine = *chip.FineExposures();
            // The length of one pixel clock in milliseconds: at 40 MHz it is 1e-3 / 40 = 0.000025
            // ms, or 25 ns.
            const double clock = 1e-3 / chip.PixelClock();
            for (const double requested :
                 {all.min, all.max, fine.max, std::lerp(fine.min, fine.max, below(1000) / 1e3),
                  std::lerp(all.min, all.max, below(1000) / 1e3)}) {
                // Up to the end of the fine range, and everywhere with long exposure, a request is
                // met to within one clock. Elsewhere exposures come in whole steps, so the nearest
                // one may be half a step away.
                const bool exact = requested <= fine.max || chip.Is(Prop::LongExposure);
                const double reported = base.SetExposure(requested);
                EXPECT_NEAR(reported, requested, exact ? clock : all.step / 2 + clock);
                const simulation::Readout seen = bench.simulated->GetReadout();
                // The simulation counts in seconds, the library in milliseconds. The tolerance of
                // a tenth of a clock means that both must arrive at the same number of clocks.
                EXPECT_NEAR(seen.exposure * 1000, reported, clock / 10);
                EXPECT_NEAR(seen.frameTime * base.GetFrameRate(), 1, 1e-12);
                // The place is converted to unbinned pixels while the size stays in binned ones:
                // left = 10 with x = 3 starts at column 30 of the chip.
                EXPECT_EQ(seen.columns.strips[0], (simulation::Readout::Strip{area.left * x, width}));
                EXPECT_EQ(seen.rows.strips[0], (simulation::Readout::Strip{area.top * y, height}));
                EXPECT_EQ(std::tuple(seen.factorX, seen.factorY, seen.awake), std::tuple(x, y, true));
            }
        }
    }
}

TEST(T3, AmplifiesAsItReportsButNotItsColouredTestImages)
{
    Bench bench(155);
    CSensorBase &base = bench.Open();
    // Gain 50 tells the two curves apart. The master factor 346 is near the geometric mean of 100
    // and 1200, while the colour factor 300 is halfway between 100 and 500.
    for (const auto &[gain, master, color] :
         {std::array<uint32_t, 3>{0, 100, 100}, {50, 346, 300}, {100, 1200, 500}}) {
        EXPECT_EQ(base.Chip().GainFactors(gain), (std::array{master, color, color, color}));
        // Master and blue are raised together while red and green stay at 0. That is why just the
        // last of the colour gains differs from 1 below.
        base.SetHardwareGain({int(gain), 0, 0, int(gain)});
        EXPECT_NEAR(bench.simulated->GetReadout().gain * 100, master, 1);
        EXPECT_EQ(bench.simulated->GetReadout().colorGains, (std::array{1.0, 1.0, color / 100.0}));
    }
    base.SetSensorTestImage(0x100, 0);
    // The loop left blue at its highest gain, factor 5, which is 5 * 1024 = 5120 in the register.
    // This test image puts it back to factor 1, and switching the image off must bring the 5120
    // back without a new call for the gain.
    EXPECT_EQ(bench.Register(t3::blueGain), 1024u);
    base.SetSensorTestImage(0, 0);
    EXPECT_EQ(bench.Register(t3::blueGain), 5120u);
    // The two refusals have different codes: false as the first argument is an invalid parameter,
    // while true with 5 is not supported.
    EXPECT_EQ(CodeOf([&] { base.SetBlackLevel(false, 0); }), error::invalidParameter);
    EXPECT_EQ(CodeOf([&] { base.SetBlackLevel(true, 5); }), error::notSupported);
}

TEST(T3, HasAWhiteTestImageAndABlackOne)
{
    Bench bench(155);
    CSensorBase &base = bench.Open();
    for (const auto &[image, level] : {std::pair(VX_TEST_IMAGE_WHITE, 1), {VX_TEST_IMAGE_BLACK, 0}}) {
        base.SetSensorTestImage(image, 0);
        EXPECT_EQ(bench.simulated->GetReadout().testLevel, level);
    }
}

// ---- Calibrations

class T3Calibration : public SimulatedCameras {
protected:
    T3Calibration() { Connect(""); }
    // Replaces the whole file, so settings of an earlier call are gone unless they are repeated.
    // The temporary stream is closed at the end of the statement, before a following Open.
    void Allow(const char *settings)
    {
        std::ofstream(folder + "/settings.ini") << "[Parameters]\n" << settings;
    }
    // From 20 to 50 MHz without one; the samples' place is the clock.
    std::string File(const std::string &more = "", int missing = 30)
    {
        std::ofstream file(folder + "/ccd.ini");
        file << "[header]\nversion=2\npclk_min=20\npclk_max=50\n";
        // The missing clock gets a section with registers too and differs just in calibrated=0.
        // That lets a test open it later with OpenUncalibratedCameras. The text in more goes into
        // each section and must end with a line break.
        for (int clock = 20; clock <= 50; clock++)
            file << "[clk_" << clock << "]\ncalibrated=" << (clock != missing) << "\nreg=" << samplePlace
                 << ", " << clock << "\n"
                 << more;
        return folder + "/ccd.ini";
    }
};

TEST_F(T3Calibration, DecidesWhichClocksThereAre)
{
    Bench bench(384, 0x40, File());
    const Clocks clocks = bench.Open().Chip().PixelClocks();
    // The file goes up to 50, but without further settings the camera ends at 40. From 20 to 40
    // there are 21 clocks, and 20 remain when 30 is taken out.
    EXPECT_EQ(std::pair(clocks.min, clocks.max), std::pair(20u, 40u));
    EXPECT_EQ(clocks.List().size(), 20u); // without 30
    EXPECT_EQ(bench.SetClock(40), 0);
    EXPECT_EQ(bench.SetClock(30), error::invalidParameter);
    // The refused 30 must not have written its registers: the value is still that of the 40 set
    // before.
    EXPECT_EQ(bench.Register(samplePlace), 40u);
    EXPECT_EQ(bench.Register(t3::clockMode), 2u);

    // UnlockMaxPclk has no effect alone, although the file marks 45 as calibrated. Both settings
    // are needed, and the camera is opened again after each change of the settings.
    Allow("UnlockMaxPclk=1\n");
    bench.Open();
    EXPECT_EQ(bench.SetClock(45), error::invalidParameter);
    Allow("UnlockMaxPclk=1\nOpenUncalibratedCameras=1\n");
    bench.Open();
    EXPECT_EQ(bench.SetClock(30), 0);
    EXPECT_EQ(bench.SetClock(45), 0);
    // There is no section for 51, so even both settings don't allow it, and the registers stay
    // those of 45.
    EXPECT_EQ(bench.SetClock(51), error::invalidParameter);
    EXPECT_EQ(bench.Register(samplePlace), 45u);
}

TEST_F(T3Calibration, MayLackTheUsualClockAndNameRegistersOfAnEarlierGenerator)
{
    // With 21 marked as missing, the camera starts at the next clock, 22. The extra entry would
    // set coreRuns to 0; that it still reads 1 shows that an entry with the four highest bits set
    // doesn't reach the register.
    Bench bench(384, 0x40, File("reg=" + std::to_string(0xF0000000 | t3::coreRuns) + ", 0\n", 21));
    EXPECT_EQ(bench.Open().Chip().PixelClock(), 22u);
    EXPECT_EQ(bench.Register(t3::coreRuns), 1u);
}

TEST_F(T3Calibration, MayNameGainAndVoltage)
{
    // Places are written as decimal numbers in the file. The entry at 7424 isn't checked through
    // the register map but as the voltage that Watch sees: 69 comes out as 2464.
    const std::string gain = "reg=" + std::to_string(0x09009005) + ", 200\n", voltage = "reg=7424, 69\n";
    Bench bench(156, 0x40, File(gain + voltage));
    CSensorBase &base = bench.Open();
    EXPECT_EQ(bench.between.voltage, 2464);
    EXPECT_EQ(bench.Register(t3::analogGain), 200u);
    // The calibrated 200 is the value after opening. A gain set later replaces it.
    base.SetHardwareGain({.master = 100});
    EXPECT_EQ(bench.Register(t3::analogGain), 774u);
    // The same voltage entry that camera 156 accepts makes 154 fail to open.
    EXPECT_EQ(Bench(154, 0x40, File(voltage)).TryToOpen(), error::unspecified);
}

TEST_F(T3Calibration, MayBeMissingOnlyIfThatIsAllowed)
{
    Bench empty(156, 0x40, "none"), other(156);
    // The span of a string literal includes its closing zero, so five bytes are written.
    other.driver.WriteMemory(memoryMap.t3Voltage, std::as_bytes(std::span("VSCW")));
    EXPECT_EQ(empty.TryToOpen(), error::notCalibrated);

    Allow("OpenUncalibratedCameras=1\n");
    // With the permission the camera opens on built-in values: 43 MHz as the highest clock, 56 at
    // the samples' place and 2800 as the voltage.
    EXPECT_EQ(empty.Open().Chip().PixelClocks().max, 43u);
    EXPECT_EQ(empty.Register(samplePlace), 56u);
    EXPECT_EQ(empty.between.voltage, 2800);
    other.Open();
    EXPECT_EQ(other.between.voltage, 128); // this one keeps the calibration of its own
}

TEST_F(T3Calibration, IsStoredAsRunsAndLists)
{
    CcdCalibration written{.version = 1, .first = 10, .last = 24, .calibrated = 1 << 24};
    // Clocks 10 to 21 get 5 and clocks 22 to 24 get 7, which gives one long stretch and one short
    // one to store.
    for (uint32_t clock = 10; clock <= 24; clock++) written.Set(0x01020304, clock, clock < 22 ? 5 : 7);
    std::vector<std::byte> block = written.ToBlock();
    // A record starts with its kind, the first and last clock and the place, low byte first. Kind
    // 0 is a run with one value: 5 for 10 to 21. Kind 1 is a list with a value for each clock:
    // three times 7 for 22 to 24. The 19 bytes from 41 end at 60, and four bytes of checksum make
    // 64.
    const uint8_t records[] = {0, 10, 21, 4, 3, 2, 1, 5, 1, 22, 24, 4, 3, 2, 1, 7, 7, 7, 0};
    ASSERT_EQ(block.size(), 64u);
    EXPECT_EQ(std::memcmp(&block[41], records, sizeof records), 0);
    for (const auto &[place, value] : {std::pair(16, 64), {19, 10}, {21, 10}, {24, 2}, {28, 1}})
        EXPECT_EQ(block[place], std::byte(value)) << place;
    EXPECT_EQ(CcdCalibration::FromBlock(block, 40).fields, written.fields);
    // Changes the first clock of the second record from 22 to 23. The record would still be
    // readable, so it is the checksum that has to notice.
    block[50] ^= std::byte(1);
    EXPECT_EQ(CodeOf([&] { CcdCalibration::FromBlock(block, 40); }), error::checksum);
}

TEST_F(T3Calibration, OfRandomBytesEndsWithACode)
{
    std::mt19937 random(2);
    Bench bench(386);
    // The intact calibration of the simulated camera. Each round starts from a fresh copy, so
    // damage doesn't pile up.
    const auto good =
        bench.driver.ReadMemory<std::array<uint8_t, CcdCalibration::maxBytes>>(memoryMap.t3Calibration);
    int refused = 0;
    for (int round = 0; round < 100; round++) {
        auto block = good;
        // The length is taken before the damage, which may hit these two bytes as well. The
        // checksum thus lands at the original end.
        const size_t length = block[16] | block[17] << 8;
        for (int i = 0; i < 3; i++)
            block[3 + random() % (round % 2 ? 45 : length - 3)] = static_cast<uint8_t>(random());
        // The checksum is made to fit the damaged bytes. Otherwise each round would end at the
        // checksum and the code that reads the records would not be reached.
        const auto sum = static_cast<uint32_t>(crc32_z(0, block.data(), length - 4));
        std::memcpy(&block[length - 4], &sum, sizeof sum);
        bench.driver.WriteMemory(memoryMap.t3Calibration, std::as_bytes(std::span(block)));
        const KEM_RETURN_CODE code = bench.TryToOpen();
        // Any code will do except the one for an exception that nobody expected. Some damaged
        // blocks still open, for a changed byte may be a mere value.
        EXPECT_NE(code, error::unhandledException);
        refused += code != error::none;
    }
    // Guards the test itself: if hardly any block were refused, the damage would be missing the
    // parts that matter.
    EXPECT_GT(refused, 10);
}

// ---- As applications see it

class T3Camera : public SimulatedCameras {
protected:
    static constexpr int width = 32, height = 120;
    // A failed ASSERT leaves just this function and not the test that called it. The bits must
    // suit the colour mode, as in 16 for VX_CM_MONO12.
    void Open(const std::string &camera, uint32_t colorMode, int bits)
    {
        Connect("[Camera1]\n" + camera);
        std::ofstream(folder + "/settings.ini") << "[Parameters]\nWriteFPGARegisterAllowed=1\n";
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        ASSERT_EQ(vx_SetColorMode(handle, colorMode), 0);
        ASSERT_EQ(SetArea({0, 0, width, height}), 0);
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, bits, &pixels, &id), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    }
    ~T3Camera() override { vx_ExitCamera(handle); }

    int SetArea(VxRect area) { return vx_AOI(handle, VX_AOI_SET, &area, sizeof area); }
    // Takes a new picture each time it is called. The cast keeps samples above 127 positive where
    // char is signed.
    int FirstByte()
    {
        EXPECT_EQ(vx_FreezeVideo(handle, patience / 10), 0);
        return static_cast<uint8_t>(pixels[0]);
    }
    // Gives -1 if the register can't be read. The wider type keeps that apart from 0xFFFFFFFF,
    // which is a possible value.
    int64_t Read(uint32_t address)
    {
        uint32_t value = 0;
        return vx_ReadFPGARegister(handle, VX_SPACE_MAP, address, &value, sizeof value) ? -1 : int64_t{value};
    }

    char *pixels = nullptr;
    int32_t id = 0;
};

TEST_F(T3Camera, SendsTwelveBitsAtTheSameRateFromAnyPlace)
{
    Open("Sensor=154\nPicture=ramp\n", VX_CM_MONO12, 16);
    uint8_t isCcd = 0;
    EXPECT_EQ(vx_IsCCDSensor(handle, &isCcd), 0);
    EXPECT_EQ(isCcd, 1);
    EXPECT_EQ(Read(t3::clockMode), 8);
    for (const int factor : {1, 3}) {
        ASSERT_EQ(vx_SetBinning(handle, ModeWord::Of(factor, factor).bits), 0);
        ASSERT_EQ(SetArea({101, 7, width, height}), 0);
        FirstByte();
        const auto *samples = reinterpret_cast<uint16_t *>(pixels);
        // The ramp grows by 1 per column and 2 per row of the unbinned chip. At factor 3, place
        // (101, 7) is column 303 and row 21, so the sample is 303 + 42 = 345, which is 115 * 3.
        EXPECT_EQ(samples[0], (101 + 2 * 7) * factor);
        EXPECT_EQ(samples[width * height - 1], (101 + width - 1 + 2 * (7 + height - 1)) * factor);
    }
    VxRange fine;
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_GET_FINE_RANGE, &fine, sizeof fine), 0);
    EXPECT_EQ(fine.step, 0.001);
}

TEST_F(T3Camera, MovesOneOfItsRamps)
{
    Open("Sensor=386\n", VX_CM_MONO8, 8);
    // Image 0x20 stands still, while 0x80 is one brighter in the next picture.
    for (const auto &[image, step] : {std::pair(0x20, 0), {0x80, 1}}) {
        ASSERT_EQ(vx_SetSensorTestImage(handle, image, 0), 0);
        const int first = FirstByte();
        EXPECT_EQ(FirstByte() - first, step);
    }
}

TEST_F(T3Camera, ReportsWhyItDoesNotOpen)
{
    Connect("[Camera1]\nSensor=386\nCalibration=none\n[Camera2]\nSensor=386\nBoard=0x60\n");
    // A missing calibration arrives as the internal code plus 1000, whereas the board that doesn't
    // exist gives the public code for a wrong parameter.
    for (auto [camera, code] : {std::pair(1u, 1000 + error::notCalibrated), {2u, VX_INVALID_PARAMETER}}) {
        handle = VX_BY_DEVICE_ID | camera;
        EXPECT_EQ(vx_InitCamera(&handle, nullptr), code);
    }
}

TEST_F(T3Camera, AppliesCurvesItselfAlsoAfterStandby)
{
    Open("Sensor=386\nPicture=flat:64\n", VX_CM_MONO8, 8);
    EXPECT_EQ(FirstByte(), 64);
    for (int32_t gamma : {200, 300, 200}) {
        // The table in use before the change. The new curve must be selected from another one, so
        // the table in use isn't overwritten. The third gamma checks that a table can be used
        // again.
        const int64_t bank = Read(RegisterMap::Field(t3::status, 9, 8));
        ASSERT_EQ(vx_Gamma(handle, VX_GAMMA_SET, &gamma, sizeof gamma), 0);
        EXPECT_NE(Read(RegisterMap::Field(t3::pixelPath, 25, 24)), bank);
        // For a sample of 64, a quarter of the range, gamma 200 gives 256 * 0.5 = 128 and gamma
        // 300 about 161.
        EXPECT_NEAR(FirstByte(), 256 * std::pow(0.25, 100.0 / gamma), 1.5);
    }
    for (const uint32_t standby : {1, 0}) ASSERT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, standby), 0);
    EXPECT_NEAR(FirstByte(), 128, 1);
}

// From one line to the next, the light that is wanted here would be passed over.
TEST_F(T3Camera, LetsAutomaticExposureSettleBetweenTwoLines)
{
    Open("Sensor=386\nPace=free\nPicture=white\nLight=60 60 60\n", VX_CM_MONO8, 8);
    double every = 0, on = 1;
    for (const int code : {VX_AUTO_SET_ONCE, VX_AUTO_SET_EXPOSURE})
        ASSERT_EQ(vx_SetAutoParameter(handle, code, &on, nullptr), 0);
    ASSERT_EQ(vx_SetAutoParameter(handle, VX_AUTO_SET_SKIP, &every, nullptr), 0);
    // The value read back turns 0 once the automatic has settled, which must happen within 60
    // pictures.
    for (int i = 0; i < 60 && on > 0; i++) {
        FirstByte();
        ASSERT_EQ(vx_SetAutoParameter(handle, VX_AUTO_GET_EXPOSURE, &on, nullptr), 0);
    }
    EXPECT_EQ(on, 0);
    EXPECT_NEAR(FirstByte(), 128, 4);
}

TEST_F(T3Camera, LeavesCurvesToABoardWithThreeTables)
{
    Open("Sensor=386\nBoard=0x80\nPicture=flat:64\n", VX_CM_MONO8, 8);
    double red, green, blue;
    ASSERT_EQ(vx_GetCameraLUT(handle, VX_CAMERA_LUT_GET_CHANNELS, 0, &red, &green, &blue), 0);
    EXPECT_EQ(std::tuple(red, green, blue), std::tuple(1, 1, 1));
    int32_t gamma = 200;
    ASSERT_EQ(vx_Gamma(handle, VX_GAMMA_SET, &gamma, sizeof gamma), 0);
    EXPECT_NEAR(FirstByte(), 128, 1);
}

TEST_F(T3Camera, FindsItsHotPixelsInBinnedPictures)
{
    Open("Sensor=154\nPicture=flat:64\nHotPixels=600\n", VX_CM_MONO8, 8);
    ASSERT_EQ(vx_SetBinning(handle, ModeWord::Of(4, 4).bits), 0);
    // In binned pixels, so with factor 4 this covers 1280 x 960 pixels of the chip. The memory
    // from Open is too small for it, hence the new one.
    ASSERT_EQ(SetArea({0, 0, 320, 240}), 0);
    ASSERT_EQ(vx_AllocImageMem(handle, 320, 240, 8, &pixels, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    FirstByte();
    // The factory's list has every second hot pixel. The others stay visible.
    EXPECT_NEAR(std::count_if(pixels, pixels + 320 * 240, [](char sample) { return sample != 64; }), 300, 15);
}

TEST_F(T3Camera, KeepsItsHotPixelsAndItsCalibrationApart)
{
    Open("Sensor=386\nHotPixels=1500\n", VX_CM_MONO8, 8);
    // The list is a count followed by pairs of coordinates. It has room for 503 pairs, one more
    // than the camera holds, so that the count can be raised below.
    std::vector<uint16_t> list(1 + 2 * 503);
    ASSERT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_QUERY_COUNT, nullptr), 502);
    ASSERT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_GET, list.data()), 0);
    EXPECT_LT(*std::max_element(list.begin() + 1, list.end()), 640);
    EXPECT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_SET, list.data()), 0);
    list[0]++;
    EXPECT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_SET, list.data()), VX_INVALID_PARAMETER);
    // The handle is 0 before the camera is opened anew. That it opens shows that writing the full
    // list has left the calibration intact, as this camera is refused without one.
    ASSERT_EQ(vx_ExitCamera(std::exchange(handle, 0)), 0);
    EXPECT_EQ(vx_InitCamera(&handle, nullptr), 0);
}

TEST_F(T3Camera, KeepsALongExposureInParameterSets)
{
    Open("Sensor=387\nBoard=0x81\n", VX_CM_SENSOR_RAW8, 8);
    std::u16string file = std::filesystem::path(folder + "/set.ini").u16string();
    // Long exposure is switched before the time is set, since 100'000 ms, or 100 seconds, is far
    // beyond the frame of about 10 seconds that is possible without it.
    const auto set = [&](uint32_t on, uint32_t clock, double exposure) {
        EXPECT_EQ(vx_PixelClock(handle, VX_PIXEL_CLOCK_SET, &clock, sizeof clock), 0);
        EXPECT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET_LONG_MODE, &on, sizeof on), 0);
        EXPECT_EQ(vx_SetExposureTime(handle, exposure, nullptr), 0);
    };
    for (const auto &[save, load] : {std::pair(VX_PARAMETERS_SAVE_FILE, VX_PARAMETERS_LOAD_FILE),
                                     {VX_PARAMETERS_SAVE_TO_CAMERA, VX_PARAMETERS_LOAD_FROM_CAMERA}}) {
        void *name = save == VX_PARAMETERS_SAVE_FILE ? file.data() : nullptr;
        set(1, 45, 100'000);
        ASSERT_EQ(vx_ParameterSet(handle, save, name, 0), 0);
        set(0, 12, 1);
        ASSERT_EQ(vx_ParameterSet(handle, load, name, 0), 0);
        double exposure = 0;
        ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_GET, &exposure, sizeof exposure), 0);
        EXPECT_NEAR(exposure, 100'000, 1e-3);
    }
}

TEST_F(T3Camera, KeepsWhatApplicationsWriteUntilItsSettingChanges)
{
    Open("Sensor=386\n", VX_CM_MONO8, 8);
    const uint32_t level = 77, field = RegisterMap::Field(t3::clampLevel, 9, 0);
    ASSERT_EQ(vx_WriteFPGARegister(handle, VX_SPACE_MAP, field, &level, nullptr, sizeof level), 0);
    // Gain and area are changed to show that neither rewrites the clamp level. The black level
    // further down owns this field and does replace the 77.
    ASSERT_EQ(vx_SetHardwareGain(handle, 10, VX_KEEP, VX_KEEP, VX_KEEP), 0);
    ASSERT_EQ(SetArea({4, 4, width, height}), 0);
    EXPECT_EQ(Read(field), 77);
    ASSERT_EQ(vx_SetBlCompensation(handle, VX_KEEP, 128, 0), 0);
    EXPECT_EQ(Read(field), 513);

    int existing = 0;
    // Counts the addresses that can be read, so a register added to or removed from the map
    // changes the number.
    for (uint32_t address = 0; address <= 0xFFF; address++) existing += Read(address) >= 0;
    EXPECT_EQ(existing, 1503);
}

} // namespace
