// The MT9D001, MT9M001 and MT9T001: rolling shutters that hold changes back until all are written.
#include "device/sensor/micron/micron.h"
#include "oslib/time.h"
#include <algorithm>

namespace sensor::micron {

using namespace chips::micron;

namespace {

constexpr uint32_t testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_LEVEL;
// Used by the MT9M001 and the MT9T001; the row of the MT9D001 lists no such write.
constexpr Register restart[] = {{restartFrame, 1}};
// Shared by the MT9M001 and the MT9T001. The MT9D001 has a table of its own with other numbers.
constexpr Switch boost[] = {{{boost1, 0xFFFF}, 3, 7}, {{boost2, 0xFFFF}, 3, 0}};

void AppendTestImage(const MicronSensor &sensor, RegisterBatch &batch, int switches)
{
    // The mask in switches decides which output bits may change. The MT9T001 passes only
    // showsValue, so asking for black sets no bit there; its own AppendSignal makes the picture
    // dark through the levels.
    const auto [image, value] = sensor.OwnTestImage();
    batch.Put(outputControl,
              image == VX_TEST_IMAGE_BLACK   ? showsBlack
              : image == VX_TEST_IMAGE_LEVEL ? showsValue
                                             : 0,
              static_cast<uint32_t>(switches));
    // Zero is written for other images, so that an old value doesn't stay in the register.
    batch.Write(testValue, image == VX_TEST_IMAGE_LEVEL ? value : 0);
}

// The MT9D001 and the MT9M001 skip columns and rows in the same way.
constexpr std::array<Field, 2> columnSkips{{{readOptions, 0x0014}, {readMode, 0x0008}}},
    rowSkips{{{readOptions, 0x0028}, {readMode, 0x0010}}};
// clang-format off
template <int first> constexpr Reading skippedColumns[] = {
    {Reading::plain, 1, {}, first, 1},          {Reading::skipped, 2, {0, 0x08}, first, 2},
    {Reading::skipped, 4, {0x04, 0}, first, 2}, {Reading::skipped, 8, {0x10, 0}, first, 2}};
// The two values in braces belong to the two fields of rowSkips, in that order. Each factor sets a
// single bit and clears the others: 2 sets one in readMode, 4 and 8 set one each in readOptions.
// Both have to be written together, or two factors would mix.
constexpr Reading skippedRows[] = {
    {Reading::plain, 1, {}, 12, -1},          {Reading::skipped, 2, {0, 0x10}, 12, -2},
    {Reading::skipped, 4, {0x08, 0}, 12, -2}, {Reading::skipped, 8, {0x20, 0}, 12, -2}};
// clang-format on

// ---- MT9D001

namespace d001 {

// The factors for each output colour add up to 1, as in 1.15 - 0.12 - 0.03, which keeps grey
// neutral.
constexpr ColorMatrices colors{0x107,
                               {{{1.15, -0.12, -0.03, -0.44, 1.72, -0.28, -0.11, -0.5, 1.61}, {4, 0, 3}},
                                {{1.12, -0.12, 0.0, -0.4, 1.6, -0.2, -0.02, -0.65, 1.67}, {4, 0, 4}},
                                {{1.04, -0.04, 0.0, -0.4, 1.6, -0.2, -0.02, -0.65, 1.67}, {1, 0, 5}}}};

Line LineOf(const ChipGeometry &picture, bool safe)
{
    // A width of 1600 gives 1600 + 19 - 17 + 322 = 1924 clocks, or 1930 with the safe blanking.
    // Narrow pictures don't get below 295 + 322 = 617 clocks, so reducing the width further gains
    // no speed.
    const int blank = safe ? 25 : 19;
    return {std::max(picture.area.Width() + blank - 17, 295) + 322, blank};
}

void AppendSignal(const MicronSensor &sensor, RegisterBatch &batch)
{
    const Setup &settings = sensor.Current();
    const uint32_t image = sensor.OwnTestImage().image;
    // The bit stands for the manual black level, hence the negation.
    batch.Put(blackControl, !settings.automaticBlackLevel, 0x0001);
    // Test images in white and black are made by driving the offset to either end. Otherwise four
    // steps of the setting make one step of the offset, so 255 gives 63.
    batch.Put(blackOffset, image == VX_TEST_IMAGE_WHITE   ? 0x03FF
                           : image == VX_TEST_IMAGE_BLACK ? 0
                                                          : settings.blackLevel / 4);
    AppendTestImage(sensor, batch, showsBlack | showsValue);
}

// clang-format off
constexpr Register start[] = {
    {resetChip, 1}, Pause(20), {resetChip, 0}, {readOptions, 0x0200, 0x0200}, {blackControl, 0x0200, 0x0200},
    {0x4F, 0x000E}, {0x2F, 0x1040}, {0x47, 0x000E}, {outputControl, readsOut, readsOut}};
// Clears only the bit that the last write of the start sequence sets; the other output bits stay.
constexpr Register stop[] = {{outputControl, 0, readsOut}};
constexpr BoardClocks clocks[] = {
    // boards    min    max        standard
    {0x40, 0x42, 5, 4, 36, 7, 50, 21},
    {0x80, 0x86, 5, 0, 55, 5, 60, 21},
};
// clang-format on
constexpr GainRun gains[] = {{0, 1, 10, 62}, {53, 6, 96, 103}};
// Hides the table of the same name outside this namespace.
constexpr Switch boost[] = {{{boost1, 0xFFFF}, 4, 7}, {{boost2, 0xFFFF}, 2, 0}};

} // namespace d001

// ---- MT9M001

namespace m001 {

constexpr ColorMatrices colors{0x107,
                               {{{1.08, -0.02, 0.0, -0.32, 1.53, -0.21, 0.0, -0.58, 1.58}, {5, 0, 4}},
                                {{1.08, -0.02, -0.06, -0.2, 1.4, -0.2, 0.0, -0.55, 1.55}, {6, 0, 6}},
                                {{1.05, -0.05, 0.0, -0.3, 1.5, -0.2, 0.0, -0.55, 1.55}, {3, 0, 7}}}};

// Up to gain 52 each step has a code of its own; above it six steps share one.
constexpr int maxGain = 100, lastFineGain = 52;

// Cameras in which the sensor has an oscillator of its own begin one step higher.
int GainCode(const Sensor &chip, int gain)
{
    // The bool counts as 1. Without the oscillator, gain 0 gives code 11, 52 gives 63, 53 jumps to
    // 96, and 100 gives 103. With it, gain 100 would reach 104, so the limit of 103 is needed.
    gain += chip.GetModel().start.HasFixedClock(chip.Id());
    return gain <= lastFineGain ? gain + 11 : std::min((gain - lastFineGain - 1) / 6 + 96, 103);
}

Amplification GainFactors(const Sensor &chip, int gain)
{
    const int code = GainCode(chip, gain);
    // In percent: code 11 gives 100, 63 gives 620, 96 gives 660 and 103 would give 1220. The
    // highest gain is listed apart with 1300, just as AppendSignal has a separate code for it on
    // monochrome chips.
    const auto factor = static_cast<uint32_t>(gain == maxGain ? 1300
                                              : code <= 64    ? 10 * (code - 1)
                                                              : 80 * (code - 96) + 660);
    return {factor, factor};
}

// The calibration has three lists of four words, one word for each channel. Each list follows a mark: the
// offsets at the gain 0, those at the gain 52, and slopes by the black level.
enum List : size_t { atNoGain = 13, atLastFineGain = 22, slopes = 31 };
// Stands at the start of a list; four words of two bytes, high byte first, follow it. The lists
// adjoin: the first one ends at byte 21, the next mark is byte 22, and the last list reaches byte
// 39, so a record needs at least 40 bytes.
constexpr uint8_t listMark = 0xA8;
constexpr int signBit = 0x100; // of an offset

// The slopes alone decide whether a record is used. If another list has no mark, CalibratedOffset
// takes its words as 0.
bool IsCalibrated(const Calibration &record) { return record[slopes] == listMark; }

int CalibratedOffset(const Calibration &record, size_t channel, int gain, int level)
{
    // Flipping the sign bit puts the offsets on one rising scale, where 0x1FF becomes 255 and
    // 0x000 becomes 256. Only then can values on both sides of zero be interpolated; the last line
    // of the function flips the bit back.
    const auto word = [&](List list, int flipped) {
        const uint8_t *at = &record[list + 1 + 2 * channel];
        return record[list] == listMark ? (at[0] << 8 | at[1]) ^ flipped : 0;
    };
    const int low = word(atNoGain, signBit), high = word(atLastFineGain, signBit);
    // Interpolates up to gain 52 and stays constant above. With low 256, high 308 and gain 26 the
    // base is 282. A slope of 51 at level 30 adds 6, the level itself adds 10, and the sum 298
    // flips to offset 42.
    const int base = low + (high - low) * std::min(gain, lastFineGain) / lastFineGain;
    return (word(slopes, 0) * level / 255 + level / 3 + base) ^ signBit;
}

int Offset(const MicronSensor &sensor, size_t channel)
{
    const Setup &settings = sensor.Current();
    const int level = settings.blackLevel;
    // A calibrated offset follows both gain and level; without calibration the offset follows the
    // level alone.
    if (IsCalibrated(sensor.GetCalibration()))
        return CalibratedOffset(sensor.GetCalibration(), channel, settings.gains.master, level);
    if (sensor.IsColor()) return level / 6;
    // The first two channels move one step for six of the level. The others also take the
    // remainder of that division, doubled, which gives finer steps: level 60 gives 10, and 61
    // gives 12. Level 0 gives 6 for the first two and 0 for the others.
    return channel < 2 ? level / 6 + 6 : level ? 2 * level - 11 * (level / 6) : 0;
}

void AppendSignal(const MicronSensor &sensor, RegisterBatch &batch)
{
    constexpr int white = 0x00FF, highestCode = 0x023F, findsBlack = 0x1498;
    const Setup &settings = sensor.Current();
    const uint32_t image = sensor.OwnTestImage().image;
    // The black test image sets every gain code to 0, and the special code for the highest gain is
    // then left out too.
    const auto code = [&](int gain) { return image == VX_TEST_IMAGE_BLACK ? 0 : GainCode(sensor, gain); };
    if (const int gain = settings.gains.master; sensor.IsColor())
        sensor.AppendColorGains(batch, code);
    else
        batch.Put(globalGain, gain == maxGain && image != VX_TEST_IMAGE_BLACK ? highestCode : code(gain));

    const Calibration &record = sensor.GetCalibration();
    // Byte 12 counts only if the three bytes before it match and it isn't 0 itself; otherwise the
    // bias is 6.
    const bool ownBias = record[9] == 0x34 && record[10] == 0x4E && !record[11] && record[12];
    batch.Put(darkBias, image == VX_TEST_IMAGE_WHITE ? white : ownBias ? record[12] : 6);
    // Bit 0 turns the automatic off. A test image overrides the user's choice: white needs it off,
    // since the chip would otherwise correct the forced bias and offsets, while the other images
    // leave it on.
    batch.Put(blackControl,
              findsBlack | (image ? image == VX_TEST_IMAGE_WHITE : !settings.automaticBlackLevel));
    // The addresses have to be in the channel order of the calibration lists, because the position
    // in this loop selects the word.
    for (size_t channel = 0; const uint32_t address : manualOffsets)
        batch.Put(address, image == VX_TEST_IMAGE_WHITE ? white : Offset(sensor, channel++));
    AppendTestImage(sensor, batch, showsBlack | showsValue);
}

// Makes the chip measure black again: by some fast frames after a new test image, by a step of the gain after
// the automatic was switched on.
void Relevel(const MicronSensor &sensor, std::optional<Darkness> before, RegisterCache &chip)
{
    // Writes a value for a while and then restores what was there. The caller is blocked for that
    // time.
    const auto meanwhile = [&](uint32_t address, uint32_t value, uint32_t ms) {
        const uint32_t kept = chip.Read(address);
        chip.Write(address, value);
        oslib::Sleep(ms);
        chip.Write(address, kept);
    };
    const uint32_t image = sensor.OwnTestImage().image;
    // Runs only if the test image has changed from a known earlier one. White is left out, because
    // AppendSignal turns the automatic off for it. Without a test image the blanking drops to 0
    // for 110 ms; the level image takes the longest, 200 ms.
    if (before && before->testImage != image && image != VX_TEST_IMAGE_WHITE)
        meanwhile(frameBlank, image ? 0x19 : 0, image == VX_TEST_IMAGE_LEVEL ? 200 : 110);
    // Goes on only if the automatic is on now and was off before, or if nothing is known of the
    // time before.
    if (!sensor.Current().automaticBlackLevel || (before && before->automatic)) return;
    oslib::Sleep(310);
    const uint32_t green = sensor.IsColor() ? green1Gain : globalGain;
    // The changed gain is restored at once; the change alone is what sets off the new measurement,
    // so the two writes must not be merged into one.
    meanwhile(green, chip.Read(green) + 0x0400, 0);
}

// clang-format off
constexpr Register start[] = {{readOptions, 0x0600, 0x0600}, {0x4F, 0x0004}, {0x40, 0x0004}, {0x41, 0x0000}};
constexpr ImageFormat imageFormats[] = {
    {25, 0, 0}, {8, 0, 32}, {9, 0, 152}, {28, 128, 0}, {27, 128, 128}, {11, 160, 272}, {29, 240, 212},
    {12, 240, 272}, {24, 256, 224}, {13, 0, 16, 0, 3}, {14, 0, 76, 0, 3}, {15, 120, 136, 0, 3},
    {16, 144, 112, 0, 3}, {17, 176, 80, 0, 3}, {18, 0, 8, 0, 12}, {19, 200, 96, 0, 3}};
constexpr BoardClocks clocks[] = {
    {0x40, 0x42, 5, 0, 36, 7, 48, 24},
    {0x80, 0x86, 2, 0, 61, 0, 61, 24},
};
constexpr Field extended[] = {
    {0x62, 0xFFFF}, {0x4E, 0xFFFF}, {0x60, 0xFFFF}, {0x61, 0xFFFF}, {0x63, 0xFFFF}, {0x64, 0xFFFF},
    {0x01, 0xFFFE}, {0x02, 0xFFFE}, {0x03, 0xFFFF}, {0x04, 0xFFFF}, {0x05, 0xFFFF}, {0x06, 0xFFFF}};
// clang-format on

} // namespace m001

// ---- MT9T001

namespace t001 {

// As above, the factors for each output colour add up to 1, for instance 1.28 - 0.2 - 0.08.
constexpr ColorMatrices colors{0x107,
                               {{{1.28, -0.2, -0.08, -0.48, 1.86, -0.38, -0.15, -0.67, 1.82}, {5, 0, 3}},
                                {{1.27, -0.17, -0.1, -0.36, 1.56, -0.2, -0.09, -0.79, 1.88}, {6, 0, 5}},
                                {{1.15, -0.06, -0.09, -0.39, 1.58, -0.19, -0.1, -0.88, 1.98}, {4, 0, 6}}}};

Line LineOf(const ChipGeometry &picture, bool)
{
    // Picks the entry for a binning of 1, 2 or at least 3. A factor of 0 would index outside the
    // array.
    const auto by = [](int binned, std::array<int, 3> clocks) {
        return clocks[size_t(std::min(binned, 3) - 1)];
    };
    const int x = picture.binning.FactorX(), blank = by(picture.binning.FactorY(), {331, 673, 999});
    // Binning rows lengthens every line. 2048 columns unbinned take 331 + 2048 + 38 + 22 = 2439
    // clocks; 1024 columns binned by two both ways take 673 + 1024 + 22 + 22 = 1741. The second
    // argument of max is the floor for narrow pictures.
    return {blank + std::max(picture.area.Width() + by(x, {38, 22, 14}) + 22, by(x, {316, 632, 948})), 0x16};
}

int AdjustColumns(int place, int binned, bool mirrored)
{
    // Moves the first column to where the chip has to start for this binning. At factor 6 only the
    // bit of value 4 changes, set normally and cleared when mirrored. Otherwise only mirrored
    // pictures move: factor 2 sets bit value 2, factor 3 adds 3, factor 4 sets 6, and factor 1
    // changes nothing.
    if (binned == 6) return mirrored ? place & ~4 : place | 4;
    return !mirrored ? place : binned == 3 ? place + 3 : place | (2 * binned - 2);
}

Amplification GainFactors(const Sensor &, int gain)
{
    // Both factors are relative to gain 0. A master gain of 9 doubles the signal, and so does a
    // colour gain of 16; odd colour gains reach no more than the even one below.
    return {Percent((gain + 9) / 9.0), Percent((gain / 2 + 8) / 8.0)};
}

void AppendSignal(const MicronSensor &sensor, RegisterBatch &batch)
{
    const Setup &settings = sensor.Current();
    // Each colour register carries the master gain in its high byte, so a change of the master
    // rewrites all of them. Master 10 with colour gain 20 gives 0x0B11.
    sensor.AppendColorGains(batch,
                            [&](int gain) { return (settings.gains.master + 1) << 8 | (gain / 2 + 7); });
    const uint32_t image = sensor.OwnTestImage().image;
    // White and black replace both the dark level and the offset; the other images keep the usual
    // values.
    const auto level = [&](int usual) {
        return image == VX_TEST_IMAGE_WHITE ? 0x0FFF : image == VX_TEST_IMAGE_BLACK ? 0 : usual;
    };
    // The automatic always stays on here, in keeping with onlyAutomaticBlackLevel in the model.
    batch.Put(blackControl, 0, 0x0001);
    batch.Put(darkLevel, level(0x000E));
    batch.Put(blackOffset, level(settings.blackLevel));
    AppendTestImage(sensor, batch, showsValue);
}

// clang-format off
constexpr Register start[] = {
    {readOptions, 0x8040}, {readMode, 0x2000}, {0x4E, 0x0020}, {0x4F, 0x0014}, {0x75, 0x420D}, {0x3E, 0x0003},
    {0x4D, 0x0018}, {0x4F, 0x0012}, {0x47, 0x000E}, {0x29, 0x0405}};
// The value fills the whole columnMode register, so a change between skipping and binning leaves
// no old bits. Its lowest hex digit is the factor less one in both kinds: 0x522 for binning by 3,
// and 7 for skipping by 8.
constexpr Reading columns[] = {
    {Reading::plain, 1, {0}, 32, 1},
    {Reading::binned, 2, {0x611}, 32, 2}, {Reading::binned, 3, {0x522}, 30, 4, 1, PixelShift{.pre = 3, .add = 2}},
    {Reading::binned, 4, {0x633}, 32, 2}, {Reading::binned, 6, {0x035}, 24, 5},
    {Reading::skipped, 2, {1}, 32, 2}, {Reading::skipped, 3, {2}, 30, 4}, {Reading::skipped, 4, {3}, 32, 2},
    {Reading::skipped, 5, {4}, 32, 2}, {Reading::skipped, 6, {5}, 29, 5}, {Reading::skipped, 8, {7}, 32, 2}};
// The lowest hex digit again is the factor less one; for binning, the digit above it is set as
// well.
constexpr Reading rows[] = {
    {Reading::plain, 1, {0}, 20, -1},
    {Reading::binned, 2, {0x11}, 20, -2}, {Reading::binned, 3, {0x22}, 20, -2},
    {Reading::binned, 4, {0x23}, 20, -2}, {Reading::binned, 6, {0x25}, 20, -2},
    {Reading::skipped, 2, {1}, 20, -2}, {Reading::skipped, 3, {2}, 20, -2}, {Reading::skipped, 4, {3}, 20, -2},
    {Reading::skipped, 5, {4}, 20, -2}, {Reading::skipped, 6, {5}, 20, -2}, {Reading::skipped, 8, {7}, 20, -2}};
constexpr ImageFormat imageFormats[] = {
    {5, 0, 0}, {6, 0, 0}, {7, 0, 0}, {20, 0, 0}, {30, 0, 0}, {25, 0, 0}, {8, 0, 0}, {9, 0, 0}, {28, 0, 0},
    {27, 0, 0, 3}, {11, 0, 0, 3}, {29, 0, 0, 3}, {12, 0, 0, 3}, {24, 0, 0, 3}, {13, 0, 0, 48}, {14, 0, 0, 48},
    {15, 0, 0, 192}, {16, 0, 0, 192}, {18, 0, 0, 768}, {17, 0, 0, 12}, {19, 0, 0, 12}};
constexpr BoardClocks clocks[] = {
    {0x40, 0x42, 5, 0, 36, 7, 60, 24},
    {0x80, 0x86, 3, 0, 60, 0, 60, 24},
};
constexpr Field extended[] = {
    {0x01, 0xFFFF}, {0x02, 0xFFFF}, {0x03, 0xFFFF}, {0x04, 0xFFFF}, {0x05, 0xFFFF}, {0x06, 0xFFFF},
    {0x08, 0xFFFF}, {0x09, 0xFFFF}};
// clang-format on

uint32_t PauseFor(uint32_t frame, bool newTrigger)
{
    // Only a new trigger needs a pause. A frame of 100 gives 2 * 210 = 420, and a short one of 10
    // gives the minimum of 80.
    return newTrigger ? 2 * std::max(frame * 21 / 10, 40u) : 0;
}

} // namespace t001

} // namespace

// clang-format off
constinit const MicronModel mt9d001{
    .common = {.type = formats::SensorNamed("MT9D001"),
               .globalShutter = false,
               .frames = {.extraColumns = 2},
               .colorHasMaster = false,
               .colors = &d001::colors,
               .automaticBlackLevel = true,
               .testImages = testImages},
    .bus = busAddress,
    .start = d001::start,
    .stop = d001::stop,
    .hold = holdBit,
    .trigger = triggerBit,
    .restart = {.afterClock = 1, .afterTrigger = 1},
    .columns = {columnStart, columnCount, columnSkips, skippedColumns<24>},
    .rows = {rowStart, rowCount, rowSkips, skippedRows},
    .subsamplingKind = keepsColors,
    .clocks = d001::clocks,
    .boards = firstBoards,
    .unlockedClock = 100,
    .frameRate = 10,
    .line = d001::LineOf,
    .overheadLines = 3,
    .blank = {.min = 32, .minSafe = 157, .max = 2047},
    .shutter = {},
    .gains = {d001::gains, [](int code) { return (code < 64 ? code / 8.0 : code - 88) * 0.8; }, globalGain, colorGains},
    .boost = d001::boost,
    .signal = d001::AppendSignal,
};

// Of the three models here, only this one has a calibration record and a Relevel step, and both
// work with its AppendSignal. The ids under fixedClock are those for which GainCode starts one
// step higher.
constinit const MicronModel mt9m001{
    .common = {.type = formats::SensorNamed("MT9M001"),
               .areas = {.min = {32, 4}},
               .globalShutter = false,
               .frames = {.extraColumns = 2},
               .start = {.fixedClock = {60, 61}},
               .colorHasMaster = false,
               .colors = &m001::colors,
               .blackLevelKinds = {.switches = true, .offset = BlackLevelKinds::manualOnly},
               .testImages = testImages},
    .bus = busAddress,
    .start = m001::start,
    .hold = holdBit,
    .trigger = triggerBit,
    .restart = {.writes = restart, .afterClock = 1, .afterTrigger = 1, .rearmsBoard = true},
    .columns = {columnStart, columnCount, columnSkips, skippedColumns<20>},
    .rows = {rowStart, rowCount, rowSkips, skippedRows},
    .subsamplingKind = keepsColors,
    .formats = m001::imageFormats,
    .clocks = m001::clocks,
    .boards = firstBoards,
    .unlockedClock = 100,
    .frameRate = 10,
    .line = [](const ChipGeometry &picture, bool) { return Line{std::max(picture.area.Width(), 230) + 322, 0x60}; },
    .overheadLines = 1,
    .blank = {.min = 48, .minSafe = 148, .max = 2047, .rounding = LineTiming::nearest},
    .shutter = {.rounding = LineTiming::nearest},
    .flashOffset = {8},
    .gains = {.colors = colorGains, .factors = m001::GainFactors},
    .boost = boost,
    .signal = m001::AppendSignal,
    .relevel = m001::Relevel,
    .calibrationVersion = 8,
    .isCalibrated = m001::IsCalibrated,
    .extended = m001::extended,
};

// The fixed clock ids don't shift the gain here, since GainFactors ignores the chip. The column
// table and AdjustColumns belong together: a new binning factor in the table needs a matching
// start column there.
constinit const MicronModel mt9t001{
    .common = {.type = formats::SensorNamed("MT9T001"),
               .globalShutter = false,
               .frames = {.extraColumns = 2},
               .start = {.fixedClock = {68, 69}},
               .colors = &t001::colors,
               .automaticBlackLevel = true,
               .testImages = testImages,
               .hotPixels = {.color = {{.pre = 1}}},
               .logic = {.synchronousTriggers = true}},
    .bus = busAddress,
    .start = t001::start,
    .hold = holdBit,
    .trigger = triggerBit,
    .restart = {.writes = restart, .triggeredToo = false, .afterClock = 1, .pause = t001::PauseFor},
    .columns = {columnStart, columnCount, {{{columnMode, 0xFFFF}}}, t001::columns, false, true, t001::AdjustColumns},
    .rows = {rowStart, rowCount, {{{rowMode, 0xFFFF}}}, t001::rows},
    .binningKind = keepsColors,
    .subsamplingKind = keepsColors,
    .formats = t001::imageFormats,
    .clocks = t001::clocks,
    .boards = firstBoards,
    .unlockedClock = 100,
    .frameRate = 5,
    .line = t001::LineOf,
    .overheadLines = 3,
    .blank = {.min = 31, .minSafe = 176, .max = 2046, .triggered = 3, .minIfTriggered = true},
    .shutter = {.triggeredMore = 3},
    .flashOffset = {4},
    .gains = {.colors = colorGains, .factors = t001::GainFactors},
    .boost = boost,
    .signal = t001::AppendSignal,
    .onlyAutomaticBlackLevel = true,
    .extended = t001::extended,
};
// clang-format on

} // namespace sensor::micron
