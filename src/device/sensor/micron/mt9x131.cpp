// The MT9D131 and MT9M131: rolling shutters with an image processor, which is set to pass the samples
// through.
#include "device/sensor/micron/micron.h"
#include "oslib/time.h"
#include <algorithm>
#include <cmath>

namespace sensor::micron {

using namespace chips::micron;

namespace {

// A white test image puts the first value into the pedestal register. Otherwise the second is the
// base to which half the black level and a small offset are added.
constexpr int white = 0x07FF, noPedestal = 0x0400;

// The master gain has three stages, and fine steps within each.
constexpr int fineSteps = std::size(fineGains);
// Indexed by step / fineSteps, so a step must stay below three times fineSteps. The highest step
// here is 25, for master gain 100 on the MT9D131.
constexpr int stageCodes[] = {0x000, 0x080, 0x180};
constexpr uint32_t stageBits = 0x0380;

// Splits one step of the master gain: the quotient picks the stage, which shares a register with
// each colour gain, and the remainder picks the entry of the fine gain register. Both must come
// from the same step. With dark set the colour gain registers get 0, which drops stage and boost
// as well.
void AppendGains(const MicronSensor &sensor, RegisterBatch &batch, int step, uint32_t mask, bool dark)
{
    const int boosted = sensor.Is(Prop::GainBoost) ? 0x0400 : 0;
    const int above = boosted | stageCodes[step / fineSteps];
    // The cap of 127 keeps a colour gain within seven bits, below the stage bits. Gain 0 gives 38,
    // and from 89 on the value stays at 127. Gain 30 in the second stage with boost gives 0x0400 |
    // 0x0080 | 68 = 0x04C4.
    sensor.AppendColorGains(
        batch, [=](int gain) { return dark ? 0 : above | std::min(gain + 38, 127); }, mask);
    batch.Put(fineGain, fineGains[step % fineSteps]);
}

// Works out in hundredths what a setting amplifies, first as master gain, then as colour gain.
// With the numbers of the MT9D131, step 0 gives 100 and step 25 gives 580. Colour gains run from
// 100 to 310 and stop growing at 90, about where the register value reaches its cap.
Amplification GainFactors(int gain, int step, double scale, double rate)
{
    return {static_cast<uint32_t>(100 * (scale * std::exp(rate * (1 + step / 10.0)) + 0.05)),
            static_cast<uint32_t>(100.5 + 2.33 * std::min(gain, 90))};
}

// ---- MT9D131

namespace d131 {

// In each matrix every group of three coefficients adds up to 1, so grey stays grey; keep this
// when changing one. The first record's gains, 10, 0 and 15, are also the standard gains, as the
// model sets no others.
constexpr ColorMatrices colors{0x107,
                               {{{1.0, -0.0, 0.0, -0.4, 1.55, -0.15, -0.25, -0.75, 2.0}, {10, 0, 15}},
                                {{1.1, -0.1, 0.0, -0.4, 1.55, -0.15, -0.25, -0.75, 2.0}, {18, 0, 11}},
                                {{1.0, 0.0, 0.0, -0.4, 1.55, -0.15, -0.25, -0.75, 2.0}, {6, 0, 12}}},
                               VX_COLOR_CORRECTION_1};

// Used both for the registers and for the reported factors, which must agree. Master gains 0 to
// 100 become steps 0 to 25, and 96 to 99 all share step 24.
constexpr int gainsPerStep = 4;

Line LineOf(const ChipGeometry &picture, bool)
{
    const int width = picture.area.Width();
    // Narrow pictures need a longer blank. Binned, widths from 160 to 444 all come to a line of
    // 1117, and from 445 on the blank is 470. Without binning, widths from 160 to 171 come to 475,
    // and wider ones keep a blank of 302.
    const int blank = picture.binning.bits ? width < 160   ? width + 1131
                                             : width < 445 ? 1115 - width
                                                           : 470
                      : width < 160        ? 473
                                           : std::max(473 - width, 302);
    return {width + 2 + blank, blank};
}

void Prepare(const MicronSensor &sensor, Board &board, RegisterCache &chip)
{
    if (board.Facts().type == devicedriver::firstNetworkBoard)
        Attempt([&] { board.WriteLogic(2, 0x1000, 128); }); // it may refuse
    // Lowers the five-bit field by 4 only where it is above 4, so the subtraction can't borrow
    // from the bits above: 5 becomes 1, while 4 stays. The change is relative, so a second run on
    // the written value would lower it again.
    if (const uint32_t bias = chip.Read(analogBias); (bias & 0x1F) > 4) chip.Write(analogBias, bias - 4);
    chip.Write(0x42, sensor.Id() == 70 || sensor.Id() == 71 ? 0x0077 : 0x0097);
}

void AppendSignal(const MicronSensor &sensor, RegisterBatch &batch)
{
    const Setup &settings = sensor.Current();
    const uint32_t image = sensor.OwnTestImage().image;
    // Each comparison adds 0 or 1: the field is 4 below 25 MHz, 5 from 25 and 6 from 45.
    batch.Put(page1 | 0x0A, 4 + (settings.clockMHz >= 25) + (settings.clockMHz >= 45), 0x0007);
    // A mono sensor writes only the stage bits; the colour mask also covers the seven gain bits
    // and the boost bit.
    AppendGains(sensor, batch, settings.gains.master / gainsPerStep, sensor.IsColor() ? 0x07FF : stageBits,
                false);
    // The division drops the remainder, so black levels 10 and 11 both give 0x0411.
    batch.Put(pedestal, image == VX_TEST_IMAGE_WHITE ? white : noPedestal + settings.blackLevel / 2 + 12);
    batch.Put(blackTest, image == VX_TEST_IMAGE_BLACK ? 0x8000 : 0, 0x8000);
}

// Acts only when a black test image was shown before and no test image is now. Without a known
// earlier state, or when changing to the white image, it returns at once. Otherwise the caller is
// held up by the sleep.
void Relevel(const MicronSensor &sensor, std::optional<Darkness> before, RegisterCache &chip)
{
    if (!before || before->testImage != VX_TEST_IMAGE_BLACK || sensor.OwnTestImage().image) return;
    chip.SetBits(0x60, 0x1000, true);
    oslib::Sleep(1000);
}

// clang-format off
constexpr Register start[] = {
    {0x0A, 0x0001}, {page1 | 0x09, 0, 0x0003}, {page1 | 0x08, 0, 0x07FF}, {page1 | 0xC3, 0, 0x0002},
    {page1 | 0xC3, 1, 0x0001}, {page1 | 0x0B, 0, 0x0030}, {0xF2, 0x000B, 0x000B}, {readMode, 0, 0x0300},
    {0x5F, 0x0A01}, {0x3B, 0x0023}, {0x22, 0x050F}};
constexpr Register restart[] = {{resetChip, 0x0002}};
// The mode bits go into readMode under the mask 0x80E0, which shares no bit with the 0x001C of the
// rows, so neither direction disturbs the other.
constexpr Reading columns[] = {
    {Reading::plain, 1, {0}, 54, 2},       {Reading::binned, 2, {0x8000}, 54, 5},
    {Reading::skipped, 2, {0x80}, 54, 5},  {Reading::skipped, 4, {0xA0}, 54, 9},
    {Reading::skipped, 8, {0xC0}, 54, 17}, {Reading::skipped, 16, {0xE0}, 54, 33}};
// Binning has no bits of its own here: 0x8000 in the column table stands for both directions,
// which fits binsBothWays in the model.
constexpr Reading rows[] = {
    {Reading::plain, 1, {0}, 22, 0},      {Reading::binned, 2, {0}, 22, 0},
    {Reading::skipped, 2, {0x10}, 22, 0}, {Reading::skipped, 4, {0x14}, 22, 0},
    {Reading::skipped, 8, {0x18}, 22, 0}, {Reading::skipped, 16, {0x1C}, 22, 0}};
constexpr ImageFormat imageFormats[] = {
    {20, 0, 0}, {30, 0, 0}, {25, 0, 0}, {8, 0, 0}, {9, 0, 0}, {28, 0, 0}, {27, 0, 0}, {11, 0, 0},
    {29, 0, 0, 3}, {12, 0, 0, 3}, {24, 0, 0, 3}, {13, 0, 0, 3}, {14, 0, 0, 3}, {15, 0, 0, 0, 12},
    {16, 0, 0, 0, 12}, {17, 0, 0, 3}, {18, 0, 0, 0, 12}, {19, 0, 0, 3}};
constexpr BoardClocks clocks[] = {
    // boards    min    max        standard
    {0x40, 0x42, 5, 0, 36, 7, 60, 24},
    {0x80, 0x80, 3, 0, 60, 0, 60, 24},
    {0x81, 0x86, 3, 0, 56, 0, 56, 24},
};
// clang-format on
constexpr Field extended[] = {{readMode, 0xFFFF}};

} // namespace d131

// ---- MT9M131

namespace m131 {

constexpr ColorMatrices colors{0x107,
                               {{{1.08, -0.08, 0.0, -0.35, 1.5, -0.15, -0.11, -0.7, 1.81}, {15, 0, 25}},
                                {{1.16, -0.09, -0.07, -0.36, 1.52, -0.16, -0.06, -0.67, 1.73}, {18, 0, 18}},
                                {{1.05, -0.01, -0.04, -0.42, 1.59, -0.17, -0.08, -0.7, 1.78}, {6, 0, 20}}},
                               VX_COLOR_CORRECTION_1};

// Master gains 0 to 100 become steps 0 to 20, for the registers and the reported factors alike.
constexpr int gainsPerStep = 5;

Line LineOf(const ChipGeometry &picture, bool)
{
    const int width = picture.area.Width();
    // From 112 columns on, the line is the width, 2 more and the blank of 216, so 640 gives 858.
    // Narrower pictures all take 325.
    return {width < 112 ? 325 : width + 218, 0xD8};
}

void AppendSignal(const MicronSensor &sensor, RegisterBatch &batch)
{
    const Setup &settings = sensor.Current();
    const uint32_t image = sensor.OwnTestImage().image;
    // The clock table starts at 5 MHz and ends at 40, so this runs from 0 to 35. It is made an int
    // before the subtraction, which keeps the arithmetic signed.
    const int above5 = static_cast<int>(settings.clockMHz) - 5;
    // Multiplying before dividing matters, as 14 / 35 alone would be 0 in integers. The upper byte
    // goes from 9 to 23; at 24 MHz it is 19 * 14 / 35 + 9 = 16, which gives 0x1020.
    batch.Put(0x3F, (above5 * 14 / 35 + 9) << 8 | 0x20);
    batch.Put(0x3B, above5 * 6 / 35 + 22);
    // Unlike on the MT9D131, either test image sets the colour gains to 0.
    AppendGains(sensor, batch, settings.gains.master / gainsPerStep, wholeRegister, image != 0);
    batch.Put(pedestal, image == VX_TEST_IMAGE_WHITE ? white : noPedestal + settings.blackLevel / 2 + 10);
    // The bit is set in normal pictures and cleared for the black image, the reverse of the
    // MT9D131's test bit.
    batch.Put(signalControl, image == VX_TEST_IMAGE_BLACK ? 0 : 0x0100, 0x0100);
}

// clang-format off
constexpr Register start[] = {
    {page1 | 0x3A, 0x1000, 0x1000}, {page1 | 0x05, 0x0000}, {page1 | 0x06, 0x0010}, {0xC8, 0x000B},
    {0x5F, 0x0A01}, {0x33, 0x1B49}, {0x24, 0x806F}, {readMode, 0x0000}, {0x3D, 0x211E}, {0x3E, 0x2021},
    Pause(210), {processorGain, 0x003F}, Pause(210), {processorGain, 0x0026}};
// Each factor has a bit of its own, and the plain reading clears both, as the mask 0x0028 covers
// them.
constexpr Reading columns[] = {
    {Reading::plain, 1, {0}, 26, 2}, {Reading::skipped, 2, {0x08}, 28, 5}, {Reading::skipped, 4, {0x20}, 28, 13}};
constexpr Reading rows[] = {
    {Reading::plain, 1, {0}, 8, 2}, {Reading::skipped, 2, {0x04}, 8, 2}, {Reading::skipped, 4, {0x10}, 8, 2}};
constexpr ImageFormat imageFormats[] = {
    {25, 0, 0}, {8, 0, 0}, {9, 0, 0}, {28, 0, 0}, {27, 0, 0}, {11, 0, 0}, {29, 0, 0}, {12, 0, 0}, {24, 0, 0},
    {13, 0, 0, 0, 3}, {14, 0, 0, 0, 3}, {15, 0, 0, 0, 3}, {16, 0, 0, 0, 3}, {17, 0, 0, 0, 3},
    {18, 0, 0, 0, 12}, {19, 0, 0, 0, 3}};
constexpr BoardClocks clocks[] = {{0x40, 0x8F, 5, 0, 40, 0, 40, 24}};
constexpr Field extended[] = {
    {0x62, 0xFFFF}, {0x4E, 0xFFFF}, {0x60, 0xFFFF}, {0x61, 0xFFFF}, {0x63, 0xFFFF}, {0x2B, 0xFFFF},
    {0x2C, 0xFFFF}, {0x2D, 0xFFFF}, {0x2E, 0xFFFF}, {0x2F, 0xFFFF}, {0x41, 0xFFFF}, {0x20, 0xFFFF}};
// clang-format on

} // namespace m131

} // namespace

// clang-format off
constinit const MicronModel mt9d131{
    .common = {.type = formats::SensorNamed("MT9D131"),
               .areas = {.min = {32, 4}},
               .globalShutter = false,
               .frames = {.extraColumns = 2},
               .colors = &d131::colors,
               .automaticBlackLevel = true,
               .testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK,
               .hotPixels = {.mono = {{.pre = -1}}},
               .binsBothWays = true},
    .bus = busAddress,
    .start = d131::start,
    .prepare = d131::Prepare,
    .paged = true,
    .restart = {.writes = d131::restart, .triggeredToo = false},
    .columns = {columnStart, columnCount, {{{readMode, 0x80E0}}}, d131::columns},
    .rows = {rowStart, rowCount, {{{readMode, 0x001C}}}, d131::rows},
    .binningKind = keepsColors,
    .subsamplingKind = keepsColors,
    .formats = d131::imageFormats,
    .clocks = d131::clocks,
    .boards = firstBoards,
    .unlockedClock = 100,
    .boardClocks = 2,
    .frameRate = 10,
    .line = d131::LineOf,
    .blank = {.min = 36, .max = 32767, .triggered = 0x7FFF},
    .shutter = {.earlyClocks = 262, .rounding = LineTiming::nearest},
    .flashOffset = {12, -26, 100},
    .gains = {.colors = colorGains,
              .factors = [](const Sensor &, int gain) { return GainFactors(gain, gain / d131::gainsPerStep, 0.4628, 0.7202); }},
    .boostsColors = true,
    .signal = d131::AppendSignal,
    .relevel = d131::Relevel,
    .extended = d131::extended,
};

// This sensor has no binned readings, so only subsampling gets a kind. Standby switches off supply
// bit 2, or bits 2 and 4 on boards with a full-rate link; bit 1 stays on in both cases.
constinit const MicronModel mt9m131{
    .common = {.type = formats::SensorNamed("MT9M131"),
               .areas = {.min = {32, 4}},
               .globalShutter = false,
               .frames = {.extraColumns = 2},
               .supplies = {.standby = 2, .fullRateStandby = 6},
               .masterOnly = {66, 67, 588},
               .colors = &m131::colors,
               .automaticBlackLevel = true,
               .testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK},
    .bus = busAddress,
    .start = m131::start,
    .paged = true,
    .columns = {columnStart, columnCount, {{{readMode, 0x0028}}}, m131::columns},
    .rows = {rowStart, rowCount, {{{readMode, 0x0014}}}, m131::rows},
    .subsamplingKind = keepsColors,
    .formats = m131::imageFormats,
    .clocks = m131::clocks,
    .boardClocks = 2,
    .frameRate = 10,
    .line = m131::LineOf,
    .overheadLines = 2,
    .overheadLinesReduced = 0,
    .blank = {.min = 42, .max = 32767},
    .shutter = {},
    .flashOffset = {2, -26, 100},
    .gains = {.colors = colorGains,
              .factors = [](const Sensor &, int gain) { return GainFactors(gain, gain / m131::gainsPerStep, 0.451, 0.7455); }},
    .boostsColors = true,
    .signal = m131::AppendSignal,
    .extended = m131::extended,
};
// clang-format on

} // namespace sensor::micron
