/*
 * Describes the MT9V022 in one constant table row and adds the register settings that depend on
 * its version, clock or test image. The tables and the two free functions feed that row, through
 * which the shared MicronSensor code works. PowerUp has to run before the settings are written,
 * since it reads the chip version and the idle test register that AppendSettings and TestPattern
 * use. AppendSettings lets the base class write first, then adds its own registers, the knee
 * points and the regulators.
 */
#include "device/sensor/micron/mt9v022.h"
#include "chips/mt9v022.h"

namespace sensor {

using namespace micron;
using namespace chips::mt9v022;

namespace {

// The three factors for each output colour add up to 1, as in 1.1 + 0.0 - 0.1, so the factors
// leave a neutral grey neutral. Keep that sum when changing one of them.
constexpr ColorMatrices colors{0x107,
                               {{{1.1, 0.0, -0.1, -0.4, 1.6, -0.2, -0.2, -0.5, 1.7}, {13, 0, 7}},
                                {{1.3, -0.2, -0.1, -0.37, 1.5, -0.13, -0.2, -0.55, 1.75}, {11, 0, 12}},
                                {{1.1, -0.08, -0.02, -0.37, 1.5, -0.13, -0.2, -0.55, 1.75}, {4, 0, 13}}}};

Line LineOf(const ChipGeometry &picture, bool)
{
    // The width is counted in unbinned columns. From 640 on the blanking is fixed: 752 columns
    // take 752 + 113 + 1 = 866 clocks. Below that it fills the line up to the minimum, so that 320
    // unbinned columns get 363 clocks of blanking and the line takes 684.
    const int x = picture.binning.FactorX(), width = picture.area.Width() * x;
    const int min = x == 1 ? 683 : x == 2 ? 693 : 713; // clocks of a line with its blanking
    const int blank = width < 640 ? min - width : 113;
    return {width + blank + 1, blank};
}

void AppendBlackLevel(const MicronSensor &sensor, RegisterBatch &batch)
{
    const Setup &settings = sensor.Current();
    const bool plain =
        settings.test.image == VX_TEST_IMAGE_WHITE || settings.test.image == VX_TEST_IMAGE_BLACK;
    // Apart from the plain images the level is at least 1: setting 0 gives 1, and 255 gives 64.
    batch.Put(darkLevel, plain ? 0 : settings.blackLevel / 4 + 1);
    batch.Put(blackControl, !settings.automaticBlackLevel, 0x0001);
    batch.Put(manualOffset, 0x007F); // counts only without the automatic black level
}

// clang-format off
constexpr Register start[] = {
    {pixelControl, 0, 0x0004}, {regulators, 0x0000}, {0x10, 0x002D}, {0x15, 0x8032}, {0x22, 0x0028},
    {0x46, 0x1606}, {rowNoise, 0x0032}, {0x73, 0x0307}, {0x2E, 0x0004}, {0x2B, 0x0003}, {0x13, 0x2D30},
    {0xC2, 0x0010, 0x0010},
};
// The values in braces go into the mode bits that the model names for columns, 0x000C; those of
// the rows go into 0x0003 of the same register.
constexpr Reading columns[] = {
    {Reading::plain, 1, {0}, 1, 1}, {Reading::binned, 2, {4}, 1, 3}, {Reading::binned, 4, {8}, 1, 5}};
constexpr Reading rows[] = {
    {Reading::plain, 1, {0}, 5, 0}, {Reading::binned, 2, {1}, 5, 1}, {Reading::binned, 4, {2}, 5, 1}};
constexpr ImageFormat imageFormats[] = {
    {13, 56, 0}, {14, 56, 60}, {16, 200, 96}, {17, 232, 64}, {19, 256, 80}};
constexpr BoardClocks clocks[] = {
    // boards    min    max         standard
    {0x40, 0x6F, 12, 4, 24,  0, 24, 24, {82, 83}, 12},
    {0x80, 0x8F, 12, 0, 24,  0, 24, 24, {82, 83}, 12},
    {0x40, 0x6F,  5, 4, 20, 20, 60, 20},
    {0x80, 0x8F,  5, 0, 32, 14, 60, 20},
};
constexpr uint8_t boards[] = {
    0x40, 0x41, 0x42, 0x60, 0x62, 0x64, 0x65, 0x80, 0x81, 0x84, 0x86, 0x8A, 0x8B, 0x8C};
// Two steps of the gain make one step of the code, which runs from 16 to 64. ReachedGain does the
// reverse: 16 gives 0, and 64 gives 96.
constexpr GainRun gains[] = {{0, 2, 16, 64}};
constexpr Switch boost[] = {{{reference, 0xFFFF}, 6, 0}}, companding[] = {{{toneControl, 0x0001}}};
constexpr Field extended[] = {
    {0x20, 0xFFFF}, {0x21, 0xFFFF}, {0x22, 0xFFFF}, {0x29, 0xFFFF}, {0xC2, 0xFFFF}, {0xAF, 0x0003},
    {0xA5, 0x003F}, {0xBC, 0x003F}, {0xA6, 0x000F}, {0xA8, 0x0003}, {0xBB, 0xFFFF}, {0xBD, 0xFFFF},
    {0xA9, 0x000F}, {0xAB, 0x0003}, {0xBA, 0x007F}, {0x36, 0x007F}, {0xB0, 0xFFFF}, {0x08, 0xFFFF},
    {0x09, 0xFFFF}, {0x0A, 0xFFFF}, {0x0F, 0xFFFF}, {0x31, 0xFFFF}, {0x32, 0xFFFF}, {0x33, 0xFFFF},
    {0x34, 0xFFFF}, {0x0B, 0xFFFF}, {0xC1, 0xFFFF}, {0x15, 0xFFFF}, {0x2F, 0xFFFF}, {0x01, 0xFFFF},
    {0x02, 0xFFFF}, {0x48, 0x00FF},
};
// clang-format on

} // namespace

// Being constinit, the row is ready before any constructor of another static object runs. Its
// shutter minimum also bounds the regulator's longest shutter, and its addresses for shutter,
// gain, place and size are reused by SequencedRegisters.
constinit const MicronModel micron::mt9v022{
    .common = {.type = formats::SensorNamed("MT9V022"),
               .withoutClockSearch = {82, 83},
               .frames = {.extraColumns = 1},
               .colors = &colors,
               .blackLevelKinds = {.switches = true},
               .automaticBlackLevel = true,
               .testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_HORIZONTAL_RAMP |
                             VX_TEST_IMAGE_VERTICAL_RAMP | VX_TEST_IMAGE_DIAGONAL_RAMP | VX_TEST_IMAGE_GRAY,
               .hotPixels = {.mono = {{.pre = 1}, {.add = 1}}},
               .byBoard = {.subsampling = byTwo | byFour},
               .quirks = {.plainTestImages = true}},
    .bus = busAddress,
    .start = start,
    .trigger = {{chipControl, 0x0010}},
    .restart = {.afterClock = 1, .afterTrigger = 1},
    .columns = {columnStart, columnCount, {{{readMode, 0x000C}}}, columns},
    .rows = {rowStart, rowCount, {{{readMode, 0x0003}}}, rows},
    .binningKind = losesColors,
    .formats = imageFormats,
    .clocks = clocks,
    .boards = boards,
    .frameRate = 30,
    .line = LineOf,
    .blank = {.min = 50, .minSafe = 80, .max = 31743, .triggered = 4},
    .shutter = {.address = shutterRows, .min = 3, .more = -2, .moreLines = 1, .earlyClocks = earlyClocks},
    .gains = {gains, GainFactor, gain},
    .boost = boost,
    .gamma = companding,
    .signal = AppendBlackLevel,
    .extended = extended,
};

Mt9v022::Mt9v022(const MicronModel &row, uint16_t id, Board &board) : MicronSensor(row, id, board)
{
    // These are only settings; no register is touched here. They have to pass the checks in
    // Derive, so a single knee point needs both coordinates between 57 and 100.
    state.hdr.points = {{87, 57}};
    state.automatics = {.reference = 232, .speed = 100, .interval = 8, .highestGain = 100};
}

// Boards with a full-rate link and the extended logic have faster clocks, from a list. It also has those that
// a setting unlocks.
Clocks Mt9v022::PixelClocks() const
{
    Clocks offer = MicronSensor::PixelClocks();
    const BoardFacts &facts = board.Facts();
    if (!facts.fullRateLink || !facts.extendedLogic || offer.step != 1) return offer;
    // Reducing the width allows a faster clock: factor 1 gives 46 MHz, factor 2 gives 60, and
    // higher factors stay at 60.
    offer.max = std::min(32 + 14 * static_cast<uint32_t>(onChip.Factors().width), 60u);
    const uint32_t last = std::max(offer.max, offer.unlocked);
    // The step may change along the way, which is why a list is needed. ClockStep has to be above
    // 0, or the loop would not end.
    for (uint32_t mhz = offer.min; mhz <= last; mhz += facts.ClockStep(mhz)) offer.list.push_back(mhz);
    offer.step = 0;
    return offer;
}

void Mt9v022::PowerUp()
{
    MicronSensor::PowerUp();
    // Both values are read before anything here is written. TestPattern later returns to this
    // register value when no test image is wanted.
    version = Read(chipVersion);
    testPattern = Read(testControl);
    RegisterBatch batch;
    batch.Put(0x74, board.Facts().IsNetwork() ? 0 : 16);
    batch.Put(exposureControl, version == version3 ? 3 : 2);
    batch.Put(0x20, version == version3 ? 0x03D5 : 0x01D1);

    // The chip could treat tiles of the picture differently. One tile gets the whole picture, the others lie
    // outside.
    for (uint32_t tile = 0x81; tile <= 0x98; tile++) batch.Put(tile, 0x0004);
    // The registers come in pairs six addresses apart, 0x9B with 0xA1 up to 0x9E with 0xA4. They
    // get 752 and 480, the full width and height of the chip.
    for (uint32_t edge = 0xA1; edge <= 0xA4; edge++) {
        batch.Put(edge - 6, 0x02F0);
        batch.Put(edge, 0x01E0);
    }
    chip.Write(batch.registers);
}

void Mt9v022::AppendSettings(RegisterBatch &batch, Frames frames) const
{
    MicronSensor::AppendSettings(batch, frames);
    // These values follow the clock and the row binning, so a change of either must not be made
    // with KeepRunning. At 24 MHz without binning they are 14, 17 and 23. The signed difference
    // keeps a clock below 5 MHz from wrapping around.
    if (frames != Frames::KeepRunning) {
        const int y = onChip.binning.FactorY(), above5 = static_cast<int>(state.clockMHz) - 5;
        batch.Put(0x28, above5 * 18 / 36 + 5);
        batch.Put(0x21, above5 * (y == 2 ? 8 : y == 4 ? 4 : 16) / 36 + 9);
        batch.Put(0x29, above5 * (y == 2 ? 5 : y == 4 ? 2 : 11) / 36 + 18);
    }
    // Only this version switches with the exposure; for the others the value from PowerUp stays.
    if (version == version1) batch.Put(exposureControl, state.exposure < 10 ? 3 : 2);
    batch.Write(testControl, TestPattern());
    AppendKnees(batch);
    AppendRegulators(batch);
}

std::optional<Sequenced> Mt9v022::SequencedRegisters()
{
    return Sequenced{
        .chip = chip,
        .exposure = {.registers = {{kneeRows1, kneeRows2}, {row.shutter.address}, {exposureControl}}},
        .gain = {.registers = {{row.gains.master}},
                 .record = IsColor() ? Sequenced::colorGains : Sequenced::Record()},
        .x = {.registers = {{row.columns.place}, {row.columns.size}}},
        .y = {.registers = {{row.rows.place}, {row.rows.size}}}};
}

Flash Mt9v022::GlobalFlash() const
{
    if (state.triggered || state.clockMHz == 0) return {};
    const LineTiming timing = Timing();
    // The exposure ends at a fixed point of the frame, so a longer one begins earlier and shortens
    // the delay. Times are in milliseconds here and are returned in microseconds. If the exposure
    // doesn't fit into the frame, no flash is offered.
    const double duration = state.shutter * timing.line, delay = timing.FrameTime(state.blank - 5) - duration;
    if (delay < 0) return {};
    return {static_cast<int32_t>(delay * 1000), static_cast<uint32_t>(duration * 1000), 0};
}

std::pair<uint32_t, uint32_t> Mt9v022::TestImageRange(uint32_t image) const
{
    return {0, image == VX_TEST_IMAGE_GRAY ? 1023 : 0};
}

uint32_t Mt9v022::TestPattern() const
{
    const auto [image, value] = OwnTestImage();
    // clang-format off
    switch (image) {
    case 0: return testPattern;
    // The same as the grey image at its highest value, 0x2400 | 1023.
    case VX_TEST_IMAGE_WHITE: return 0x27FF;
    case VX_TEST_IMAGE_BLACK: return testPattern | 0x2000u;
    case VX_TEST_IMAGE_HORIZONTAL_RAMP: return 0x2800;
    case VX_TEST_IMAGE_VERTICAL_RAMP: return 0x3000;
    case VX_TEST_IMAGE_DIAGONAL_RAMP: return 0x3800;
    // The value needs the low ten bits, which 0x2400 leaves free; TestImageRange limits it to
    // 1023.
    case VX_TEST_IMAGE_GRAY: return 0x2400 | value;
    default: Fail(error::notSupportedByCamera);
    }
    // clang-format on
}

} // namespace sensor
