/*
 * Drives the MT9P001 and its revised type, mono and colour, by means of tables and a few
 * overrides. MakeMt9p001 finds the table row that fits a chip's id, and the MicronSensor base does
 * the common work from that row. The overrides add what depends on the current binning, clock and
 * board: line length, exposure offset, flash and trigger times, and the writes that restart a
 * frame. Most of them read `state` and `onChip`, which therefore have to be up to date before
 * times are asked for or registers written.
 */
#include "device/sensor/micron/mt9p001.h"
#include "core/settings.h"
#include "oslib/time.h"
#include <algorithm>

namespace sensor {

using namespace micron;
using namespace chips::micron;

namespace {

// clang-format off
constexpr ColorMatrices firstColors{0x107, {
    {{1.10, -0.10,  0.00, -0.30, 1.55, -0.25, -0.10, -0.60, 1.70}, {6, 0, 6}},
    {{1.28, -0.23, -0.05, -0.33, 1.71, -0.38, -0.07, -0.67, 1.74}, {14, 0, 8}},
    {{1.14, -0.08, -0.06, -0.38, 1.76, -0.38, -0.09, -0.67, 1.76}, {8, 0, 10}}}, VX_COLOR_CORRECTION_1};
constexpr ColorMatrix revisedMatrix{{1.35, -0.30, -0.05, -0.37, 1.39, -0.02, -0.05, -0.70, 1.75}, {2, 0, 12}};
// The one revised matrix fills all three places, so the choice among them makes no difference for
// this type.
constexpr ColorMatrices revisedColors{0x105, {revisedMatrix, revisedMatrix, revisedMatrix}, VX_COLOR_CORRECTION_1};

constexpr Register colorStart[] = {{readMode, 0x0020, 0x0020}, {readOptions, 0, 0x4000}};
// Mono chips get fixed values for the two boost registers here. Colour chips get the `boost`
// switches instead, through RowOf.
constexpr Register monoStart[] = {colorStart[0], colorStart[1], {boost1, 0}, {boost2, 7}};
constexpr Switch boost[] = {{{boost1, 0xFFFF}, 2, 7}, {{boost2, 0xFFFF}, 3, 0}};

// The last three rows of `columns` and of `rows` are for colour chips only.
constexpr size_t ofColorChips = 3;
// The high digit of a binning code is the number of joined pixels less one, and Joined relies on
// that. Factor 3 has the code for skipping, 0x02, and so counts as joining nothing.
constexpr Reading columns[] = {
    {Reading::plain,   1, {0x00}, 32, 1},    {Reading::skipped, 2, {0x01}, 32, 2},
    {Reading::skipped, 3, {0x02}, 32, 2, 8}, {Reading::skipped, 4, {0x03}, 32, 2},
    {Reading::skipped, 5, {0x04}, 32, 2},    {Reading::skipped, 6, {0x05}, 32, 2},
    {Reading::binned,  2, {0x11}, 32, 2},    {Reading::binned,  3, {0x02}, 32, 2, 8, PixelShift()}, // skips
    {Reading::binned,  4, {0x33}, 32, 2},    {Reading::binned,  6, {0x15}, 32, 2},
};
constexpr Reading rows[] = {
    {Reading::plain,   1, {0x00}, 64, -1}, {Reading::skipped, 2, {0x01}, 64, -2},
    {Reading::skipped, 3, {0x02}, 64, -2}, {Reading::skipped, 4, {0x03}, 64, -2},
    {Reading::skipped, 5, {0x04}, 64, -2}, {Reading::skipped, 6, {0x05}, 64, -2},
    {Reading::skipped, 8, {0x07}, 64, -2}, {Reading::binned,  2, {0x11}, 64, -2},
    {Reading::binned,  3, {0x22}, 64, -2}, {Reading::binned,  4, {0x33}, 64, -2},
    {Reading::binned,  6, {0x35}, 64, -2},
};
constexpr ImageFormat imageFormats[] = {
    {23, 0, 0},            {5, 256, 192},        {6, 320, 420},        {7, 464, 348},
    {20, 480, 360},        {30, 600, 448},       {25, 640, 448},       {8, 0, 0, 3},
    {9, 0, 120, 3},        {28, 768, 448},       {27, 128, 96, 3},     {11, 160, 240, 0, 3},
    {29, 24, 20, 0, 48},   {12, 24, 80, 0, 48},  {24, 40, 32, 0, 48},  {13, 0, 0, 0, 12},
    {14, 0, 60, 0, 12},    {15, 12, 40, 0, 768}, {16, 36, 16, 0, 768}, {18, 52, 40, 0, 768},
    {17, 112, 16, 0, 192}, {19, 92, 0, 0, 768},
};
// The first two rows are for mono chips only.
constexpr BoardClocks clocks[] = {
    // boards    min    max           standard
    {0x62, 0x62, 25, 0, 30, 13,  90, 25},
    {0x65, 0x65, 25, 0, 30, 13,  90, 25},
    {0x40, 0x42,  5, 0, 30, 13,  90, 24},
    {0x60, 0x65,  5, 0, 30, 13,  90, 24},
    {0x80, 0x80,  4, 0, 83, 20, 128, 24},
    {0x81, 0x86,  4, 0, 79, 17, 113, 24},
    {0x8A, 0x8C,  5, 0, 95,  9, 113, 24},
};
constexpr uint8_t boards[] = {
    0x40, 0x41, 0x42, 0x60, 0x62, 0x64, 0x65, 0x80, 0x81, 0x82, 0x84, 0x86, 0x8A, 0x8B, 0x8C};
constexpr Field extended[] = {
    {0x0F, 0xFFFF}, {0x22, 0xFFFF}, {0x29, 0xFFFF}, {0x2A, 0xFFFF}, {0x30, 0xFFFF}, {0x3C, 0xFFFF},
    {0x3D, 0xFFFF}, {0x3E, 0xFFFF}, {0x3F, 0xFFFF}, {0x42, 0xFFFF}, {0x43, 0xFFFF}, {0x45, 0xFFFF},
    {0x46, 0xFFFF}, {0x47, 0xFFFF}, {0x48, 0xFFFF}, {0x4A, 0xFFFF}, {0x4C, 0xFFFF}, {0x4D, 0xFFFF},
    {0x4E, 0xFFFF}, {0x4F, 0xFFFF}, {0x51, 0xFFFF}, {0x57, 0xFFFF}, {0x59, 0xFFFF}, {0x62, 0xFFFF},
    {0x01, 0xFFFE}, {0x02, 0xFFFE}, {0x05, 0xFFFF},
};
// clang-format on

constexpr uint32_t anyTestImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_HORIZONTAL_RAMP |
                                   VX_TEST_IMAGE_VERTICAL_RAMP | VX_TEST_IMAGE_DIAGONAL_RAMP |
                                   VX_TEST_IMAGE_LEVEL | VX_TEST_IMAGE_HORIZONTAL_BARS |
                                   VX_TEST_IMAGE_VERTICAL_BARS,
                   colorTestImages = VX_TEST_IMAGE_COLOR_BARS | VX_TEST_IMAGE_RED | VX_TEST_IMAGE_GREEN |
                                     VX_TEST_IMAGE_BLUE;

// Evaluated at compile time. The spans and pointers in the result refer to the tables above, so
// those need static storage.
constexpr MicronModel RowOf(bool revised, bool color)
{
    // Cuts the colour-only rows off the end for a mono chip: of the 10 column readings 7 are left,
    // up to binning by 2. New readings for both kinds therefore have to go before the last three.
    const auto readings = [=](std::span<const Reading> all) {
        return all.first(all.size() - (color ? 0 : ofColorChips));
    };
    return {
        .common = {.type = formats::SensorNamed(revised ? "MT9P001R" : "MT9P001"),
                   .areas = {.min = {32, 4}},
                   .globalShutter = false,
                   .frames = {.extraColumns = 2},
                   .start = {.fixedClock = {72, 73}},
                   .colors = revised ? &revisedColors : &firstColors,
                   .blackLevelKinds = {.switches = color},
                   .automaticBlackLevel = true,
                   .testImages = anyTestImages | (color ? colorTestImages : 0u),
                   .hotPixels = {.mono = {{.pre = 1}}}},
        .bus = addressOfP001,
        .start = color ? std::span<const Register>(colorStart) : monoStart,
        .hold = holdBit,
        .trigger = triggerBit,
        .restart = {.afterTrigger = 2},
        .columns = {columnStart, columnCount, {{{columnMode, 0xFFFF}}}, readings(columns)},
        .rows = {rowStart, rowCount, {{{rowMode, 0xFFFF}}}, readings(rows)},
        .binningKind = keepsColors,
        .subsamplingKind = keepsColors,
        .formats = imageFormats,
        .clocks = std::span(clocks).subspan(color ? 2 : 0),
        .boards = boards,
        .unlockedClock = 128,
        .frameRate = 3,
        .line = nullptr,
        .blank = {.min = 48, .max = 2047, .triggered = 8},
        .shutter = {.min = 2, .more = -2, .moreLines = -1},
        .gains = {.master = globalGain, .colors = colorGains},
        .boost = std::span(boost).first(color ? 2 : 0),
        .calibrationVersion = 4,
        .onlyAutomaticBlackLevel = !color,
        .extended = extended,
    };
}

// When the chip bins by a factor it may only join some of the pixels, and skip the others. Returns how many
// it joins, less one.
int Joined(const Direction &direction, int binned)
{
    // For columns, factor 6 has the code 0x15, which gives 1: two pixels of six are joined. For
    // rows it has 0x35, which gives 3: four are joined.
    for (const Reading &one : direction.readings)
        if (one.kind == Reading::binned && one.factor == binned) return one.codes[0] >> 4;
    // Also the result for factor 1, which has no binned reading. Callers can thus use the value
    // without asking whether the chip bins.
    return 0;
}

// How steep the edges of the chip's outputs are: of its data, and of its clock.
int SlewBits(uint32_t mhz, bool network)
{
    // Starts at 2 and gains one for each limit reached. 96 MHz gives 5 on other boards but 4 on
    // network boards, whose last limit is 100.
    const int data =
        2 + (mhz >= (network ? 30 : 25)) + (mhz >= (network ? 70 : 50)) + (mhz >= (network ? 100 : 75));
    // The data's value goes to bits 7 to 9, the clock's to bits 10 to 12. From 104 MHz data is 5,
    // so the clock gets 7, the most that three bits hold.
    return data << 7 | (mhz >= 104 ? data + 2 : data) << 10;
}

} // namespace

std::unique_ptr<ProgrammedSensor> MakeMt9p001(uint16_t id, Board &board)
{
    // Indexed by revised, then by colour. Being static, the rows outlive every sensor made from
    // them.
    static constexpr MicronModel models[2][2] = {{RowOf(false, false), RowOf(false, true)},
                                                 {RowOf(true, false), RowOf(true, true)}};
    for (const bool revised : {false, true}) {
        // The type is the same in the mono and the colour row, so either will do for the lookup.
        const formats::SensorType &type = models[revised][0].common.type;
        const bool color = type.ColorOf(id) == formats::ColorKind::Bayer;
        // The flag passed on is set only for revised colour chips. A revised mono chip uses the
        // revised row, yet is treated like the first type in PowerUp.
        if (type.Has(id))
            return std::make_unique<Mt9p001>(models[revised][color], id, board, revised && color);
    }
    return nullptr;
}

// The setting is read once, here. A change to it takes effect only with a new object.
Mt9p001::Mt9p001(const MicronModel &row, uint16_t id, Board &board, bool revised)
    : MicronSensor(row, id, board), revised(revised),
      longExposures(settings::ReadDword("Mtp001LongExpSupport") == 1u)
{
}

std::optional<PropRange> Mt9p001::RangeOf(Prop prop) const
{
    // AppendSettings leaves the global shutter's registers alone while frames keep running, so a
    // change of that property has to stop them.
    if (prop == Prop::GlobalShutter || (prop == Prop::LongExposure && longExposures))
        return PropRange{.frames = Frames::Stop};
    return MicronSensor::RangeOf(prop);
}

std::optional<Sequenced> Mt9p001::SequencedRegisters()
{
    const AddressRange gains =
        IsColor() ? AddressRange{green1Gain, green2Gain} : AddressRange{row.gains.master};
    return Sequenced{.chip = chip,
                     .exposure = {.registers = {{row.shutter.address}}},
                     .gain = {.registers = {gains}},
                     .x = {.registers = {{row.columns.place}}},
                     .y = {.registers = {{row.rows.place}}}};
}

// ---- Registers

void Mt9p001::PowerUp()
{
    MicronSensor::PowerUp();
    const Calibration &record = GetCalibration(); // may have a trim for this very chip
    // The trim counts only behind the mark "4M" and if neither of its bytes is 0xFF. The high byte
    // comes first: 0x12, 0x34 is written as 0x1234.
    if (record[9] == '4' && record[10] == 'M' && record[11] != 0xFF && record[12] != 0xFF)
        chip.Write(0x4D, static_cast<uint32_t>(record[11] << 8 | record[12]));
    chip.Write(0x3E, revised ? 0x0080 : 0x0081);
    if (board.Facts().persistentMemory) chip.SetBits(clockControl, 0x8000, true);
}

void Mt9p001::PowerDown()
{
    RestartFrame(true);
    LetBoardWait(2);
}

// Begins a new frame. With `pause` the chip waits at the start of that frame.
void Mt9p001::RestartFrame(bool pause)
{
    // Bit 0 restarts the frame and bit 1 holds the chip there. Writing 1 therefore also ends an
    // earlier pause, which Start relies on.
    wiring.Write(board.Driver(), restartFrame, pause ? 3u : 1u);
    // A division of whole numbers, so only slow clocks lead to a wait. With 2592 columns a line is
    // 5226 clocks: at 5 MHz that gives 1 and a sleep of 11 ms, at 24 MHz it gives 0 and none.
    const uint32_t line = static_cast<uint32_t>(2 * onChip.area.Width() + 42) / (1000 * state.clockMHz); // ms
    if (line) oslib::Sleep(line + 10);
}

void Mt9p001::Stop()
{
    const BoardFacts &facts = board.Facts();
    // Only a board with a full-rate link on USB 2 leaves the chip running here. PowerDown pauses
    // it in any case.
    if (!facts.fullRateLink || facts.Interface() != devicedriver::interface::usb2) RestartFrame(true);
}

void Mt9p001::Write(Frames frames)
{
    // The short way is enough if frames need not keep running, if a trigger starts them, or if the
    // blanking in the chip is already the wanted one. The comparison must come before the write,
    // which replaces the old value.
    if (frames != Frames::KeepRunning || state.triggered || int(chip.Read(row.blank.address)) == state.blank)
        return MicronSensor::Write(frames);
    // Lives to the end of the function, so the board's pause spans both the write and the restart.
    const Board::Pause pause(board); // a frame of the old length could still take long
    MicronSensor::Write(frames);
    RestartFrame(false);
}

void Mt9p001::Start()
{
    RestartFrame(false);
    MicronSensor::Start();
}

void Mt9p001::AppendSettings(RegisterBatch &batch, Frames frames) const
{
    MicronSensor::AppendSettings(batch, frames);
    if (frames != Frames::KeepRunning) {
        // The mask 0x1F80 covers just the six bits that SlewBits fills.
        if (!model.start.HasFixedClock(id))
            batch.Put(outputControl, SlewBits(state.clockMHz, board.Facts().IsNetwork()), 0x1F80);
        batch.Put(globalReset, Is(Prop::GlobalShutter));
        batch.Put(readOptions, Is(Prop::GlobalShutter) << 7, 0x0080);
        AppendTestImage(batch);
    }
    // Gains and black level stay outside the condition, so they are also written while frames keep
    // running.
    AppendGains(batch);
    AppendBlackLevel(batch);
}

// ---- Time

Clocks Mt9p001::PixelClocks() const
{
    const BoardFacts &facts = board.Facts();
    Clocks offer = MicronSensor::PixelClocks();
    if (model.start.HasFixedClock(id)) return offer;
    if (facts.StartsFast()) offer.standard = 96;
    if (!facts.ListsClocks()) return offer;

    const bool fastest = facts.Kind().newerNetwork && onChip.Factors().width > 1;
    // The step may change with the clock and has to be above zero, or the loop would not end.
    for (uint32_t mhz = std::max(offer.min, 5u); mhz <= (fastest ? 112 : 104); mhz += facts.ClockStep(mhz))
        offer.list.push_back(mhz);
    if (fastest) offer.list.push_back(113);
    // The maximum is the last clock listed, which can be below the loop's limit if a step passes
    // over it.
    offer.max = offer.list.back();
    offer.step = 0;
    return offer;
}

// The length of a line. The chip counts it in pairs of pixel clocks.
Line Mt9p001::LineWith(bool longExposure) const
{
    const int joinedRows = Joined(row.rows, onChip.binning.FactorY());
    // Joined columns shorten the dark part as well: 80 columns become 40 when two are joined and
    // 20 when four are.
    const int darkColumns = 80 / (Joined(row.columns, onChip.binning.FactorX()) + 1);
    const int factor = onChip.Factors().width;
    const int pairs = (factor * onChip.area.Width() + (factor > 1 ? 3 : 2)) / (2 * factor) + 1;
    const int blank = longExposure ? 0x0FFF : 0, transfer = 346 * (joinedRows + 1);
    const int sent = std::max(blank + 1, transfer + 64 + darkColumns / 2) + pairs;
    // The line must fit both the sending of its pixels and the reading of its rows; the longer one
    // counts. For 2592 columns without binning, sending takes 450 + 1298 = 1748 pairs against 634,
    // so a line has 3496 clocks. A long exposure raises the 450 to 4096, which makes 10788 clocks.
    return {2 * std::max(sent, transfer + 288 + 140 * joinedRows), blank};
}

double Mt9p001::ShutterOverhead() const
{
    // In pixel clocks: 231.96 without binning, 647.96 when two rows are joined.
    return 2 * (208 * Joined(row.rows, onChip.binning.FactorY()) + 115.98);
}

LineTiming Mt9p001::Timing() const
{
    LineTiming timing = MicronSensor::Timing();
    // Clocks divided by 1000 times the MHz are milliseconds, the unit of the offset.
    timing.offset -= ShutterOverhead() / (state.clockMHz * 1000.0);
    return timing;
}

std::optional<Range> Mt9p001::LongExposures() const
{
    return longExposures ? std::optional(Exposures()) : std::nullopt;
}

// The exposure is cut to whole lines of the new length. Half of an old line makes up for that.
void Mt9p001::OnPropSet(Prop prop)
{
    // The property already has its new value here, so its opposite gives the old line. At 96 MHz
    // an old line of 3496 clocks adds about 0.018 ms.
    if (prop == Prop::LongExposure) state.exposure += LineWith(!Is(prop)).clocks / (state.clockMHz * 2000.0);
}

Flash Mt9p001::GlobalFlash() const
{
    const double line = 1000 * Timing().line, exposure = 1000 * state.exposure; // µs
    // Cuts to whole microseconds. The small addition keeps a value such as 99.9999999 from
    // becoming 99.
    const auto whole = [](double us) { return static_cast<uint32_t>(us + 1e-6); };
    if (state.triggered && Is(Prop::GlobalShutter)) {
        // Resetting all lines takes so many pairs of clocks, as was measured.
        const double mhz = state.clockMHz;
        const double pairs = 0.0009188052276 * mhz * mhz - 11.906136 * mhz + 32637.66374;
        // At 24 MHz without row binning the formula gives about 32352 pairs, hence an offset of
        // 2696 µs.
        return {0, whole(exposure), whole(2 * (pairs + (onChip.binning.FactorY() > 1 ? 501 : 1)) / mhz)};
    }
    const double readout = onChip.area.Height() * line;
    const double delay = state.triggered ? readout : readout - line + 1e6 / state.frameRate - exposure;
    const uint32_t offset = state.triggered ? whole(8 * line) : 0;
    // With a rolling shutter all lines are exposed together only for the time by which the
    // exposure exceeds the readout. With 1000 lines of 40 µs and an exposure of 50000 µs that
    // leaves 10000 µs; when triggered, the flash is delayed by the 40000 µs of readout. Shorter
    // exposures are refused.
    if (exposure < readout) return {.offset = offset, .refusal = error::unspecified};
    return {static_cast<int32_t>(whole(delay)), whole(exposure - readout), offset};
}

TriggerTimes Mt9p001::TriggerTiming() const
{
    constexpr uint32_t leadClocks = 64128; // to reset all lines
    // In whole microseconds: 2672 at 24 MHz.
    if (Is(Prop::GlobalShutter)) return {.lead = leadClocks / state.clockMHz};
    const double readout =
        1000 * Timing().line * onChip.area.Height() - (ShutterOverhead() + 150) / state.clockMHz;
    // The readout is reported only if the exposure lasts at least 99 % of it; otherwise it is 0.
    return {.readout = 1000 * state.exposure >= 0.99 * readout ? static_cast<uint32_t>(readout) : 0};
}

} // namespace sensor
