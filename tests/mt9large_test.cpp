// The two large Micron sensors: MT9P001 and MT9J001.
#include "api/call.h"
#include "core/library.h"
#include "device/sensor/formats.h"
#include "micronbench.h"
#include "simulatedcameras.h"
#include <random>

using namespace micronbench;

namespace {

constexpr BoardFacts usb2{.type = 0x40}, network{.type = 0x84};
constexpr BoardFacts Usb3(uint8_t type)
{
    return {.type = type, .fullRateLink = true, .extendedLogic = true};
}

// Each round starts from the settings the last one left, so changes are tried in many orders. What
// the library returns is then compared with what the simulated chip really does.
TEST(LargeMicron, ChipsDoWhatTheLibraryReports)
{
    for (const auto &[id, facts] : {std::pair(12, Usb3(0x60)),
                                    {90, {.type = 0x8A}},
                                    {73, usb2},
                                    {62, usb2},
                                    {63, {.type = 0x80}},
                                    {78, network}}) {
        Bench bench(id, facts);
        CSensorBase &base = bench.base;
        // Seeded with the sensor's id, so a failing round, named by the trace, comes up again in
        // the next run.
        std::mt19937 random(id);
        const auto below = [&](int limit) { return int(random() % limit); };
        for (int round = 0; round < 150; round++) {
            SCOPED_TRACE(testing::Message() << id << ", round " << round);
            const ModeWord mode = ModeWord::Of(1 + below(6), 1 + below(8));
            Attempt([&] { below(2) ? base.SetBinning(mode) : base.SetSubsampling(mode); });
            Attempt([&] { base.SetScaler({uint32_t(below(2)), 1 + below(40) / 16.0}); });
            // Read only now, since binning, subsampling and scaler can move the limits that the
            // size must keep to.
            const AoiLimits limits = base.GetAoiLimits();
            // The width is drawn from the whole allowed range, then rounded down to a multiple of
            // 4. The height loses at most max - 4, so it never falls below 4.
            const Size size{RoundDown(limits.max.width - below(limits.max.width - limits.min.width + 1), 4),
                            RoundDown(limits.max.height - below(limits.max.height - 3), 2)};
            base.SetAoi(RectOf(0, 0, size.width, size.height));
            const std::vector<uint32_t> clocks = base.Chip().PixelClocks().List();
            base.SetPixelClock(clocks[below(clocks.size())]);
            const double rate = base.SetFrameRate(0.5 + below(60));
            // A rate the library has returned must be one it can set exactly; asking for it again
            // may not shift it by another rounding step. The same holds for the exposure below.
            EXPECT_EQ(base.SetFrameRate(rate), rate);
            // From 0 to 2 * 999 / 10 = 199.8 ms. More than a third of the draws are 0, which tries
            // the lower end often.
            const double exposure = base.SetExposure(below(3) * below(1000) / 10.0);
            EXPECT_EQ(base.SetExposure(exposure), exposure);

            const simulation::Readout chip = bench.simulated->GetReadout();
            ASSERT_TRUE(chip.awake);
            // The chip counts in seconds, the library in frames per second and milliseconds, hence
            // the product of 1 here and the factor 1000 below.
            ASSERT_NEAR(chip.frameTime * rate, 1, 1e-9);
            ASSERT_NEAR(1000 * chip.exposure, exposure, 1e-6);
            ASSERT_EQ(Size(chip.columns.strips[0].size, chip.rows.strips[0].size), size);
        }
    }
}

TEST(LargeMicron, FormatsHaveTheirSizes)
{
    // The size is checked on the camera's side and the scale on the chip's, so a format that
    // reaches only one of them fails.
    for (const auto &[id, count] : {std::pair(11, 22u), {63, 28u}, {524, 5u}}) {
        Bench bench(id, usb2);
        EXPECT_EQ(bench.base.GetImageFormats().size(), count);
        for (const ImageFormat &format : bench.base.GetImageFormats()) {
            bench.base.SetImageFormat(format.id);
            const Rect &area = bench.camera.picture.area;
            EXPECT_EQ(Size(area.Width(), area.Height()), FindFormat(format.id, {}).size) << format.id;
            EXPECT_EQ(bench.simulated->GetReadout().rows.scale, format.scale) << format.id;
        }
    }
}

TEST(LargeMicron, ClocksFollowBoardAndPicture)
{
    // The column listed holds the length of the clock list, 0 where the list is empty. For sensor
    // 63 the rows with scales 2.5 and 2.5625 lie one sixteenth apart, on both sides of the step
    // from 48 to 80.
    constexpr struct {
        uint16_t id;
        BoardFacts facts;
        int binning;
        double scale;
        uint32_t min, max, standard, listed;
    } rows[] = {
        {12, usb2, 1, 1, 5, 43, 24, 0},
        {12, usb2, 4, 1, 5, 82, 24, 0},
        {12, usb2, 6, 1, 5, 90, 24, 0},
        {12, {.type = 0x80}, 3, 1, 4, 128, 24, 0},
        {11, {.type = 0x62}, 1, 1, 25, 43, 25, 0},
        {11, Usb3(0x65), 1, 1, 25, 104, 96, 52},
        {12, Usb3(0x65), 1, 1, 5, 104, 96, 72},
        {12, {.type = 0x8A}, 1, 1, 5, 104, 24, 72},
        {12, {.type = 0x8A}, 2, 1, 5, 113, 24, 75},
        {72, Usb3(0x62), 1, 1, 24, 24, 24, 0},
        {63, usb2, 1, 1, 5, 36, 24, 0},
        {63, usb2, 1, 1.5, 5, 42, 24, 0},
        {63, usb2, 1, 2.5, 5, 48, 24, 0},
        {63, usb2, 1, 2.5625, 5, 80, 24, 0},
        {63, {.type = 0x80}, 2, 1, 5, 100, 24, 0},
        {63, network, 1, 1, 5, 68, 24, 0},
    };
    for (const auto &row : rows) {
        Bench bench(row.id, row.facts);
        bench.base.SetBinning(ModeWord::Of(row.binning, 1));
        if (row.scale > 1) bench.base.SetScaler({VX_SCALER_ON, row.scale});
        const Clocks clocks = bench.base.Chip().PixelClocks();
        EXPECT_EQ(Words({clocks.min, clocks.max, clocks.standard, uint32_t(clocks.list.size())}),
                  Words({row.min, row.max, row.standard, row.listed}))
            << &row - rows;
    }
    // The refusal comes while the sensor is being opened, so constructing the bench is enough to
    // get the code.
    EXPECT_EQ(CodeOf([] { Bench(63, Usb3(0x60)); }), error::invalidCameraType);
}

TEST(LargeMicron, GainsAreThoseOfTheChip)
{
    for (const uint16_t id : {11, 12, 91, 62, 63}) {
        Bench bench(id, usb2);
        for (int gain = 0; gain <= 100; gain++) {
            const std::array<uint32_t, 4> reported = bench.base.Chip().GainFactors(gain);
            // The overall gain and the first colour gain move together, so both factors are
            // checked at each of the 101 steps.
            bench.base.SetHardwareGain({gain, gain, 0, 0});
            const simulation::Readout chip = bench.simulated->GetReadout();
            // For some sensors the library returns measured factors.
            const double corrected = id == 91 || id / 2 == 31 ? 0.16 : 0.005;
            EXPECT_NEAR(100 * chip.gain / reported[0], 1, corrected) << id << " " << gain;
            if (bench.base.Chip().IsColor()) {
                EXPECT_NEAR(100 * chip.colorGains[0] / reported[1], 1, id == 91 ? 0.04 : 0.005)
                    << id << " " << gain;
            }
        }
    }
    using Factors = std::array<uint32_t, 4>;
    // Factors are in percent: 3000 is thirtyfold, and 100 leaves the signal as it is.
    EXPECT_EQ(Bench(11, usb2).base.Chip().GainFactors(100), Factors({3000, 100, 100, 100}));
    EXPECT_EQ(Bench(12, usb2).base.Chip().GainFactors(100), Factors({1211, 656, 656, 656}));
    EXPECT_EQ(Bench(91, usb2).base.Chip().GainFactors(10), Factors({202, 148, 148, 148}));
    EXPECT_EQ(Bench(63, usb2).base.Chip().GainFactors(0), Factors({100, 100, 100, 100}));
    EXPECT_EQ(Bench(63, usb2).base.Chip().GainFactors(100), Factors({852, 529, 529, 529}));
}

// The records for sensor 12 differ only in their fifth byte; with \3 there, register 0x4D keeps 0
// instead of taking the last two bytes, high byte first. Take care when editing: a hex digit
// straight after an \x escape would become part of it.
TEST(LargeMicron, TakeWhatTheFactoryHasMeasured)
{
    using namespace std::string_view_literals;
    EXPECT_EQ(Bench(12, usb2, "NF1 \4    4M\x12\x34").Read({0x4D}), Words({0x1234}));
    EXPECT_EQ(Bench(12, usb2, "NF1 \3    4M\x12\x34").Read({0x4D}), Words({0}));
    EXPECT_EQ(Bench(62, usb2, "NF1 \6    \xC5\1\2\3\4").Read({0x305A, 0x3056, 0x305C, 0x3058}),
              Words({0x1261, 0x1262, 0x1263, 0x1264}));
}

TEST(Mt9p001, HasItsSettingsInItsRegisters)
{
    Bench bench(91, Usb3(0x60));
    CSensorBase &base = bench.base;
    // The third and fourth values are sizes less one: 1920 rows and 2562 columns.
    EXPECT_EQ(bench.Read({0x01, 0x02, 0x03, 0x04, 0x3E}), Words({64, 32, 1919, 2561, 0x80}));
    base.SetPixelClock(104);
    // The mask keeps bits 7 to 12 and bit 0, so the two fields must hold 7 and 5, and bit 0 must
    // be clear.
    EXPECT_EQ(bench.Read({0x07})[0] & 0x1F81, 7u << 10 | 5 << 7);
    // One line takes 2 * 1732 = 3464 clocks, which at 104 MHz is about 0.0333 ms.
    EXPECT_NEAR(base.Chip().Exposures().step, 2 * (450 + 1282) / 104e3, 1e-12);
    base.SetBinning({3});
    base.SetAoi(RectOf(100, 50, 640, 480));
    // Binning by two doubles the offsets on the chip: rows start at 64 + 2 * 50 = 164, columns at
    // 32 + 2 * 100 = 232.
    EXPECT_EQ(bench.Read({0x01, 0x02, 0x03, 0x04, 0x22, 0x23}), Words({164, 232, 958, 1282, 0x11, 0x11}));
    base.SetSubsampling({0x20});
    base.SetAoi(RectOf(4, 0, 640, 480));
    // Subsampling takes the place of the binning set before: both mode registers lose their 0x11.
    EXPECT_EQ(bench.Read({0x02, 0x22, 0x23}), Words({40, 0, 2}));

    base.SetHardwareGain({20, 10, 0, 0});
    base.SetBlackLevel(false, 4);
    base.SetSensorTestImage(0x10000, 0x123);
    EXPECT_EQ(bench.Read({0x2D, 0x49, 0x62, 0x64, 0xA0, 0x32}), Words({0x064F, 0, 1, 448, 0x21, 0x123}));

    bench.between.written.clear();
    base.SetExposure(1);
    EXPECT_EQ(bench.between.written, Words({0x09}));
    base.SetFrameRate(50);
    // The list was not cleared in between, so it still begins with the write for the exposure.
    // Exact lists also catch needless writes and a changed order.
    EXPECT_EQ(bench.between.written, Words({0x09, 0x06, 0x0B}));
}

// With the rolling shutter, all lines are exposed together only for the part of the exposure that
// exceeds the readout. 1000 lines of 50 µs take 50 ms, so 20 ms leaves no common time and the
// flash is refused, while 59.995 ms leaves 9.995 ms. With the global shutter the flash may last
// the whole exposure.
TEST(Mt9p001, TimesFlashAndBoardForBothShutters)
{
    Bench bench(12, network);
    CSensorBase &base = bench.base;
    base.SetAoi(RectOf(0, 0, 1496, 1000)); // lines of 50 µs
    base.SetPixelClock(48);
    base.SetFrameRate(10);
    base.SetExposure(20);
    EXPECT_EQ(base.Chip().GlobalFlash(), Flash{.refusal = error::unspecified});
    EXPECT_EQ(bench.camera.times, TriggerTimes());
    EXPECT_NEAR(base.SetExposure(60), 59.995, 0.001);
    EXPECT_EQ(base.Chip().GlobalFlash(), Flash(89'954, 9'995));
    EXPECT_EQ(bench.camera.times, TriggerTimes(0, 49'992));
    base.SetTrigger(true);
    EXPECT_EQ(base.Chip().GlobalFlash(), Flash(50'000, 9'995, 400));
    base.Set(Prop::GlobalShutter, 1);
    EXPECT_EQ(base.Chip().GlobalFlash(), Flash(0, 59'995, 1'336));
    EXPECT_EQ(bench.camera.times, TriggerTimes(1'336, 0));
    EXPECT_EQ(bench.Read({0x06, 0x1E, 0x30}), Words({8, 0x0180, 1}));
}

TEST(Mt9j001, HasItsSettingsInItsRegisters)
{
    Bench bench(63, network);
    CSensorBase &base = bench.base;
    base.SetAoi(RectOf(64, 20, 1024, 768));
    // Rows start at 8 + 20 = 28 and end at 28 + 768 - 1 = 795. Columns start at 32 + 64 = 96 and
    // end at 96 + 1026 - 1 = 1121, as the chip puts out two columns more than the picture has.
    EXPECT_EQ(bench.Read({0x3002, 0x3004, 0x3006, 0x3008, 0x034C, 0x034E, 0x300C, 0x3040}),
              Words({28, 96, 795, 1121, 1026, 768, 2146, 0x0041}));
    const double rate = base.SetFrameRate(10);
    base.SetScaler({VX_SCALER_ON | VX_SCALER_SMOOTH, 2});
    // The area is given in pixels of the scaled picture, so position and size are halved, while
    // the start registers on the chip stay at 28 and 96.
    EXPECT_EQ(bench.camera.picture.area, RectOf(32, 10, 512, 384));
    EXPECT_EQ(base.GetAoiLimits().min.width, 224);
    EXPECT_NEAR(base.GetFrameRate(), rate, 0.01);
    // Register 0x0404 holds the scale in sixteenths: 2 * 16 = 32.
    EXPECT_EQ(bench.Read({0x3002, 0x3004, 0x3006, 0x3008, 0x0400, 0x0404, 0x306E}),
              Words({28, 96, 804, 1132, 2, 32, 0x6C30}));
    base.SetScaler({});
    base.SetBinning(ModeWord::Of(4, 2));
    EXPECT_EQ(bench.Read({0x3040, 0x3178, 0x300C}), Words({0x29C3, 0x70, 2040}));
    EXPECT_EQ(bench.camera.times, TriggerTimes(170, 0));

    bench.between.written.clear();
    base.SetExposure(1);
    // The change is enclosed by writes to 0x0104, which leaves at most three writes for the
    // exposure itself.
    EXPECT_EQ(bench.between.written.front(), 0x0104u);
    EXPECT_EQ(bench.between.written.back(), 0x0104u);
    EXPECT_LE(bench.between.written.size(), 5u);
    // Compared with the exposure really set, not the 1 ms asked for; half a unit allows for
    // rounding to a whole register value.
    EXPECT_NEAR(bench.Read({0x3166})[0], 75 + 1500 * base.GetExposure(), 0.5);
    EXPECT_EQ(base.Chip().GlobalFlash(), Flash{.refusal = error::unspecified});
}

// The bench opens with true readings, and only the repeated initialisation meets a spoiled one.
// Naming the second register frees the first, so each error has a single cause.
TEST(Mt9j001, RefusesAnotherChip)
{
    Bench bench(63, usb2);
    bench.between.spoiled = 0x0000;
    EXPECT_EQ(CodeOf([&] { bench.base.SensorInitialize(); }), error::wrongSensor);
    bench.between.spoiled = 0x0002;
    EXPECT_EQ(CodeOf([&] { bench.base.SensorInitialize(); }), error::unspecified);
}

class LargeMicronCamera : public SimulatedCameras {
protected:
    // The camera's id goes in and its handle comes back in the same variable. EXPECT is used
    // because ASSERT cannot stand in a function that returns a value.
    uint32_t Open(uint32_t cameraId)
    {
        EXPECT_EQ(vx_InitCamera(&cameraId, nullptr), 0);
        return handles.emplace_back(cameraId);
    }
    void TearDown() override { std::ranges::for_each(handles, vx_ExitCamera); }
    std::vector<uint32_t> handles;
};

TEST_F(LargeMicronCamera, HasAGlobalShutterWhereTheBoardCanStartIt)
{
    // The two cameras differ only in their board, so the different answers can come from nothing
    // else.
    Connect("[Camera1]\nSensor=63\nBoard=0x86\n[Camera2]\nSensor=63\nBoard=0x80\n");
    EXPECT_EQ(vx_SetGlobalShutter(Open(1), 1), 0);
    EXPECT_EQ(vx_SetGlobalShutter(Open(2), 1), VX_NOT_SUPPORTED);
}

TEST_F(LargeMicronCamera, ExposesLongerIfTheSettingsAllowIt)
{
    Connect("[Camera1]\nSensor=11\n");
    uint32_t on = 1;
    EXPECT_EQ(vx_Exposure(Open(1), VX_EXPOSURE_SET_LONG_MODE, &on, sizeof on), VX_NOT_SUPPORTED);
    // Closed here so that the next Open starts the camera afresh with the settings file in place.
    TearDown();
    // The stream is a temporary, so the file is written out and closed by the end of this
    // statement, before the camera is opened.
    std::ofstream(folder + "/settings.ini") << "[Parameters]\nMtp001LongExpSupport=1\n";
    const uint32_t handle = Open(1);
    CSensorBase &sensor = CLibrary::Instance().GetDevice(static_cast<int>(handle))->Sensor();
    sensor.SetExposure(50);
    // Has to be read before the long mode is switched on, as it is the base of the ratio below.
    const double longest = sensor.Chip().Exposures().max;
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET_LONG_MODE, &on, sizeof on), 0);
    EXPECT_NEAR(sensor.GetExposure(), 50, 0.5);
    // The longer lines stretch the limit: 450 grows to 4096 while 1282 stays, so 5378 / 1732 gives
    // about 3.1 times the exposure.
    EXPECT_NEAR(sensor.Chip().LongExposures()->max / longest, (4096 + 1282) / 1732.0, 0.001);
    // The register holds the 4096 less one.
    EXPECT_EQ(sensor.Registers().GetExtendedRegister(26), 0x0FFF);
}

} // namespace
