// The older Micron sensors, except for the MT9V022 and MT9J001: registers of 16 bits, high byte first, that
// lie alike in all of them. What a chip makes of its registers is the function in its row.
#include "chips/micron.h"
#include "devicedriver/boards.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <array>
#include <cmath>

namespace simulation {
namespace {

using namespace chips::micron;
using Registers = std::array<uint16_t, 256>; // of a page

// In clocks and lines.
struct Times {
    // The overhead is added to the window's rows for the length of a frame; early is counted in
    // clocks and taken off the exposure.
    int line, overheadLines;
    double early = 0; // by which an exposure is shorter than its lines
};

// All that tells the models apart. Micron runs the same code for each of them and calls read with
// the registers in force; read fills in the window, gains and test picture and returns the timing.
struct Row {
    uint16_t version;
    uint8_t bus;
    Times (*read)(const Registers &registers, bool color, Readout &now);
    double sensitivity;      // so that the longest exposure at the first frame rate fills the pixels
    uint8_t allGains = 0;    // the register that writes all four gains; 0: there is none
    bool processor = false;  // the chip has pages of registers, and halves the board's clock
    bool holds = !processor; // its output control can hold changes back
};

// ---- Windows

// A window is set a little larger than its samples.
void Place(const Registers &r, Readout &now, int firstColumn, int firstRow, int moreRows)
{
    // Both factors must be set before, since the counts are divided by them. An even start keeps
    // the order of the colours. A column count of 2047 at factor 2 gives 1023, cut to 1020.
    now.columns.strips[0] = {(r[columnStart] - firstColumn) & ~1, r[columnCount] / now.factorX & ~3};
    // moreRows comes off first: a count of 1535 with -2 gives 1537, cut to 1536 rows.
    now.rows.strips[0] = {r[rowStart] - firstRow, (r[rowCount] - moreRows) / now.factorY & ~1};
}
int Width(const Readout &now) { return now.columns.strips[0].size; }

// Binned colours lie further apart than their cells.
void Bin(Readout &now, bool color, int shift)
{
    // Needs factorX: at factor 2 the odd columns of a colour chip are moved by 2, at factor 3 by
    // 4.
    now.columns.shift = shift;
    now.columns.oddShift = color ? 2 * (now.factorX - 1) : 0;
}

// ---- Signal

void Amplify(const Registers &r, Readout &now, auto factor)
{
    // The first green gain stands for the whole picture, and red and blue are kept relative to it:
    // with 0.8 for green and 1.6 for red, red gets 2. At a green gain of 0 the division is left
    // out and the colour gains stay as they were.
    now.gain = factor(r[green1Gain]);
    if (now.gain > 0) now.colorGains = {factor(r[redGain]) / now.gain, 1, factor(r[blueGain]) / now.gain};
}

void Show(Readout &now, double level)
{
    now.test = Readout::Test::Level;
    now.testLevel = level;
}

void Lift(Readout &now, double level)
{
    // An offset that fills the whole range leaves nothing of the scene, so a plain picture at full
    // level takes its place.
    now.blackLevel = level;
    if (level >= 1) Show(now, 1);
}

// ---- MT9D001, MT9M001, MT9T001

void Skip(const Registers &r, Readout &now)
{
    // Bit 0 asks for the columns, bit 1 for the rows. The smallest reduction wins when several
    // bits are set: 2 goes before 4, and 4 before 8.
    const auto factor = [&](int bit) {
        return r[readMode] & 8 << bit       ? 2
               : r[readOptions] & 4 << bit  ? 4
               : r[readOptions] & 16 << bit ? 8
                                            : 1;
    };
    now.factorX = factor(0);
    now.factorY = factor(1);
}

void Finish(const Registers &r, Readout &now)
{
    // Must come after Amplify, which sets the gain anew. The colour gains are ratios and need no
    // change.
    if (r[boost1] == 7) now.gain *= 2;
    if (r[outputControl] & showsBlack) Show(now, 0);
    // The last Show wins: the test value goes before black, and both replace what Lift may have
    // shown.
    if (r[outputControl] & showsValue) Show(now, r[testValue] / 4095.0);
}

Times ReadD001(const Registers &r, bool, Readout &now)
{
    Skip(r, now);
    Place(r, now, 24, 12, -2);
    // Code 8 gives 0.8, code 96 gives 6.4.
    Amplify(r, now, [](int code) { return code < 64 ? code * 0.1 : (code - 88) * 0.8; });
    Lift(now, r[blackOffset] / 1023.0);
    Finish(r, now);
    now.awake = r[outputControl] & readsOut;
    // However narrow the window, a line takes at least 295 + 322 = 617 clocks.
    return {std::max(Width(now) + r[lineBlank] - 17, 295) + 322, 3};
}

Times ReadM001(const Registers &r, bool, Readout &now)
{
    Skip(r, now);
    Place(r, now, 20, 12, -2);
    Amplify(r, now, [](int code) {
        return code <= 64 ? (code - 1) * 0.1 : code < 128 ? (code - 87.75) * 0.8 : 13;
    });
    // Bit 8 is the sign and the low eight bits are the amount: 0x110 gives -16 / 1023.
    const double offset = (r[manualOffsets[0]] & 0xFF) / (r[manualOffsets[0]] & 0x100 ? -1023.0 : 1023.0);
    // The offset counts only while bit 0 is set. A bias of 0xFF then makes the level 1, which Lift
    // turns into a plain full picture.
    if (r[blackControl] & 1) Lift(now, r[darkBias] == 0xFF ? 1 : offset);
    Finish(r, now);
    return {std::max(Width(now) + r[lineBlank] + 226, 552), 1};
}

Times ReadT001(const Registers &r, bool color, Readout &now)
{
    const int rowBits = r[rowMode], columnBits = r[columnMode];
    // The fields can hold 3, but the tables for the timing below have three entries, so 2 is the
    // limit.
    const size_t rowBins = std::min(rowBits >> 4 & 3, 2), columnBins = std::min(columnBits >> 4 & 3, 2);
    now.factorX = (columnBits & 7) + 1;
    now.factorY = (rowBits & 7) + 1;
    now.average = rowBins || columnBins;
    Place(r, now, 32, 20, -2);

    // Reduced lines begin with a whole group of cells.
    const int group = 2 * now.factorX, lead = now.factorX == 3 ? 2 : now.factorX == 6 ? 8 : 0;
    // Replaces the start that Place has set and keeps its size. At factor 3 a group has 6 columns
    // and the lead is 2: start 42 gives (10 + 2) / 6 * 6 = 12.
    now.columns.strips[0].first = (r[columnStart] - 32 + lead) / group * group;
    if (columnBins && color) Bin(now, color, now.factorX == 3 ? -2 : 0);

    // The low byte counts eighths and the high byte ninths: code 8 gives 9 / 8 * 8 / 9 = 1, and
    // 0x0808 gives 2.
    Amplify(r, now, [](int code) { return ((code & 0xFF) + 1) / 8.0 * ((code >> 8) + 8) / 9; });
    Lift(now, r[blackOffset] / 4095.0);
    // Stands before Finish, so that a test value can still replace the black picture.
    if (r[darkLevel] == 0) Show(now, 0);
    Finish(r, now);
    constexpr int blank[] = {331, 673, 999}, overhead[] = {38, 22, 14}, min[] = {316, 632, 948};
    // Joined rows choose the blank part and joined columns the overhead and the minimum. Without
    // either, a line takes at least 331 + 316 = 647 clocks.
    return {blank[rowBins] + std::max(Width(now) + overhead[columnBins] + r[lineBlank], min[columnBins]), 3};
}

// ---- MT9P001

void ShowPattern(const Registers &r, Readout &now)
{
    using Test = Readout::Test;
    constexpr Test patterns[16] = {Test::Level, Test::Columns, Test::Rows,    Test::Diagonal, Test::Level,
                                   Test::None,  Test::Rows,    Test::Columns, Test::Bars};
    // The pattern's number stands above bit 3, and bit 0 is the switch that ReadP001 has tested:
    // 0x41 gives 8, the bars.
    const int pattern = r[testPattern] >> 3 & 15;
    const auto level = [&](size_t address) { return (r[address] & 0xFFF) / 4095.0; };
    now.test = patterns[pattern];
    now.testLevel = pattern == 0 ? 1 : level(testValue);
    // Pattern 0 is a plain picture whose colours come from their own registers, so its level stays
    // 1 and only scales them.
    if (pattern == 0) now.testColor = {level(testRed), level(testGreen), level(testBlue)};
}

// With the least gain, in eighths, a full pixel just fills the converter.
template <int minColorGain> Times ReadP001(const Registers &r, bool color, Readout &now)
{
    // The registers hold the number of joined cells and the skip factor less one, so 0 means no
    // reduction.
    const int rowBins = (r[rowMode] >> 4 & 3) + 1, columnBins = (r[columnMode] >> 4 & 3) + 1;
    now.factorX = (r[columnMode] & 7) + 1;
    now.factorY = (r[rowMode] & 7) + 1;
    now.average = rowBins > 1 || columnBins > 1;
    Place(r, now, 32, 64, -2);
    if (columnBins > 1) Bin(now, color, color ? 0 : now.factorX - 1);

    Amplify(r, now, [&](int code) {
        // Bit 6 doubles the analog part, and a code of 0 counts as 1. For colour with a least gain
        // of 9, 0x0109 gives 9 / 9 * 9 / 9 = 1, and 0x0149 gives 2.
        const double analog = std::max(code & 0x3F, 1) << (code >> 6 & 1);
        return analog / (color ? minColorGain : 14) * (8 + (code >> 8 & 0x7F)) / 9;
    });
    if (color && r[boost1] == 7) now.gain *= 1.5;
    // Bit 0 chooses the offset set by hand, where 447 is zero and a step counts 8: 460 gives 104 /
    // 4095.
    Lift(now, (r[blackControl] & 1 ? 8 * (r[manualOffsets[0]] - 447) : r[blackOffset]) / 4095.0);
    if (r[testPattern] & 1) ShowPattern(r, now);
    now.awake = !(r[restartFrame] & 2);

    // The chip counts pairs of clocks.
    const int columns = (r[columnCount] + 1) / (2 * now.factorX) + 1;
    // Joined rows need more time, so they raise the least blank. A column count of 2591 without
    // reduction gives 1297 pairs; with the least blank of 450 a line has 1747 pairs, or 3494
    // clocks.
    const int blank = std::max(r[lineBlank] + 1, 346 * rowBins + 64 + 40 / columnBins);
    const int line = 2 * std::max(columns + blank, 486 * rowBins + 148);
    // The exposure is shorter by a whole line and, without joined rows, by another 2 * 115.98
    // clocks.
    return {line, 0, line + 2 * (208 * rowBins - 92.02)};
}

// ---- MT9D131, MT9M131

void AmplifyInStages(const Registers &r, Readout &now, double scale, double rate)
{
    // The step is the place of the value in the table. A value that isn't there counts as the step
    // after the last one.
    const auto step = static_cast<int>(std::ranges::find(fineGains, r[fineGain]) - fineGains);
    Amplify(r, now, [&](int code) {
        // Bits 7 and 8 add one stage each, whichever of them is set, and bit 10 doubles the
        // result.
        const int stage = (code >> 7 & 1) + (code >> 8 & 1), boost = code & 0x400 ? 2 : 1;
        const double master = scale * std::exp(rate * (1 + 0.1 * step + 0.9 * stage)) + 0.05;
        // Code 38 gives the master gain alone, which is why Reset writes it. Code 0 gives no gain,
        // and Amplify then leaves the colour gains.
        return code ? master * (1 + 0.0233 * ((code & 0x7F) - 38)) * boost : 0;
    });
    Lift(now, (r[pedestal] & 0x3FF) / 1023.0);
}

Times ReadD131(const Registers &r, bool color, Readout &now)
{
    // Bit 15 halves both directions and overrules the rest. Otherwise bit 2 of the field switches
    // the reduction on and the two low bits choose it: 6 gives 2 << 2 = 8.
    const auto factor = [&](int bits) { return r[readMode] & 0x8000 ? 2 : bits & 4 ? 2 << (bits & 3) : 1; };
    now.factorX = factor(r[readMode] >> 5);
    now.factorY = factor(r[readMode] >> 2);
    now.average = r[readMode] & 0x8000;
    if (now.average) Bin(now, color, color ? -2 : -1);
    Place(r, now, 54, 22, 0);
    AmplifyInStages(r, now, 0.4628, 0.7202);
    if (r[blackTest] & 0x8000) Show(now, 0);
    return {Width(now) + 2 + r[lineBlank], 0, 262};
}

Times ReadM131(const Registers &r, bool, Readout &now)
{
    // Factor 2 goes before 4 when both bits are set.
    const auto factor = [](int bits) { return bits & 1 ? 2 : bits & 4 ? 4 : 1; };
    now.factorX = factor(r[readMode] >> 3);
    now.factorY = factor(r[readMode] >> 2);
    Place(r, now, now.factorX > 1 ? 28 : 26, 8, 2);
    AmplifyInStages(r, now, 0.451, 0.7455);
    if (!(r[signalControl] & 0x100)) Show(now, 0);
    // A window narrower than 112 columns takes the time of 107.
    return {(Width(now) < 112 ? 107 : Width(now)) + 2 + r[lineBlank], now.factorY > 1 ? 0 : 2};
}

// ---- MT9V403

Times ReadV403(const Registers &r, bool, Readout &now)
{
    // On this chip the count registers hold ends, so the start comes off: rows from 8 with an end
    // of 500 give 490.
    now.columns.strips[0] = {r[columnStart] - 10, r[columnCount] + 2 - r[columnStart]};
    now.rows.strips[0] = {r[rowStart] - 8, r[rowCount] - 2 - r[rowStart]};
    // GetReadout clears this again on a board that isn't on USB.
    now.rows.early = 1;
    const int green = r[v403::green1Gain], offset = r[v403::blackOffset];
    now.gain = green / 2.0;
    if (green) now.colorGains = {r[v403::redGain] / 2.0 / now.gain, 1, r[v403::blueGain] / 2.0 / now.gain};
    // Bit 6 is the sign of the offset, which counts only while bit 1 of the control is set.
    if (r[v403::blackControl] & 2) now.blackLevel = (offset & 0x3F) / (offset & 0x40 ? -255.0 : 255.0);
    return {671, 3};
}

// ---- The chip

class Micron final : public Chip {
public:
    Micron(const Row &row, bool color) : row(row), color(color) { Reset(); }

    // The board type and the clock belong to the board and outlast a reset. The copy into shown
    // comes last, so that held changes are dropped too.
    void Reset() override
    {
        pages = {};
        page = 0;
        Registers &first = pages[0];
        first[chipVersion] = row.version;
        first[analogBias] = 0x0018;
        std::fill_n(&first[green1Gain], 4, row.processor ? 38 : 8);
        shown = first;
    }
    void SetBoard(uint8_t type) override { onUsb = devicedriver::IsOnUsb(type); }
    // At least 1, since GetReadout divides by it; halving 1 would give 0.
    void SetClock(uint16_t mhz) override { clockMHz = std::max(row.processor ? mhz / 2 : mhz, 1); }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        // The address moves on with each word, so one message can fill a row of registers.
        for (size_t i = 0; i < data.size(); i += 2, address++)
            Write(address, static_cast<uint16_t>(data[i] << 8 | data[i + 1]));
        // Copies the page after the whole message. The message that ends the holding thus brings
        // in all changes made meanwhile at once.
        if (!row.holds || !(pages[0][outputControl] & holdsChanges)) shown = pages[0];
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        for (size_t i = 0; i < data.size(); i += 2, address++) {
            // The page choice can be read on whichever page is chosen; other addresses come from
            // that page.
            const uint16_t value = row.processor && address == pageChoice ? page : pages[page][address];
            data[i] = static_cast<uint8_t>(value >> 8);
            data[i + 1] = static_cast<uint8_t>(value);
        }
        return true;
    }

    Readout GetReadout() const override
    {
        Readout now;
        now.sensitivity = row.sensitivity;
        // Has to run before the lines below, because it sets the window whose rows they count.
        const auto [line, overheadLines, early] = row.read(shown, color, now);
        if (!onUsb) now.rows.early = 0; // the board drops it
        const double clock = 1 / (clockMHz * 1e6);
        const int rows = now.rows.strips[0].size + overheadLines, shutter = shown[shutterRows];
        // 100 lines of 647 clocks at 24 MHz give 2.7 ms. A shutter shorter than what comes off
        // gives 0, not a negative time.
        now.exposure = std::max(shutter * line - early, 0.0) * clock;
        // A shutter longer than the frame stretches it. After a trigger the exposure and the
        // reading follow each other, so their lines are added.
        now.frameTime = std::max(rows + shown[frameBlank], shutter) * clock * line;
        now.triggeredTime = (rows + shutter) * clock * line;
        return now;
    }

private:
    bool Answers(uint8_t bus, uint16_t address, size_t bytes) const
    {
        // Only whole words that end within the page: two bytes at 255 fit, four don't.
        return bus == row.bus && bytes % 2 == 0 && address + bytes / 2 <= 256;
    }

    void Write(uint16_t address, uint16_t value)
    {
        if (row.processor && address == pageChoice) {
            // The mask keeps the page within the four that exist.
            page = value & 3;
        } else if (page) {
            // The other pages only store values: shown is a copy of the first.
            pages[page][address] = value;
        } else if (address != chipVersion) {
            // These bits aren't stored, so they read back as 0 at once.
            const int fleeting = address == restartFrame ? 1 : row.processor && address == resetChip ? 2 : 0;
            pages[0][address] = static_cast<uint16_t>(value & ~fleeting);
            // The four gains lie side by side from green1Gain on.
            if (address == row.allGains) std::fill_n(&pages[0][green1Gain], 4, value);
        }
    }

    // Refers to one of the constants below, which outlive the chip.
    const Row &row;
    const bool color;
    bool onUsb = true;
    int clockMHz = 24; // some chips never get another one from the board
    uint16_t page = 0;
    std::array<Registers, 4> pages;
    // GetReadout looks only at this one, while Read returns what was written.
    Registers shown; // the first page, without changes that are held back
};

// The row is a template argument, so that each model gets a plain function to put into its table
// entry.
template <const Row &row> std::unique_ptr<Chip> Make(const Model &, bool color)
{
    return std::make_unique<Micron>(row, color);
}

using formats::SensorNamed;
constexpr std::array<uint8_t, 2> boards{0x40, 0x84};
// clang-format off
constexpr Row v403{0x0403, addressOfV403, ReadV403, 1.4, 0, false, false},
              d001{0x8511, busAddress, ReadD001, 0.3, globalGain},
              m001{0x8431, busAddress, ReadM001, 0.33, globalGain},
              t001{0x1621, busAddress, ReadT001, 0.165, globalGain},
              p001{0x1801, addressOfP001, ReadP001<9>, 0.1, globalGain},
              p001r{0x1801, addressOfP001, ReadP001<10>, 0.1, globalGain},
              d131{0x1519, busAddress, ReadD131, 0.33, processorGain, true},
              m131{0x143A, busAddress, ReadM131, 0.33, processorGain, true};
constexpr Model models[] = {
    {.type = SensorNamed("MT9V403"), .red = 1,    .blue = 1,     .make = Make<v403>, .boards = boards},
    {.type = SensorNamed("MT9D001"), .red = 1.4,  .blue = 1.3,   .make = Make<d001>, .boards = boards},
    {.type = SensorNamed("MT9M001"), .red = 1.5,  .blue = 1.4,   .make = Make<m001>, .boards = boards},
    {.type = SensorNamed("MT9T001"), .red = 1.25, .blue = 1.125, .make = Make<t001>, .boards = boards,
     .synchronousTriggers = true},
    {.type = SensorNamed("MT9P001"), .red = 1.33, .blue = 1.33,  .make = Make<p001>, .fullRateLink = true},
    {.type = SensorNamed("MT9P001R"), .red = 1.1, .blue = 1.6,   .make = Make<p001r>, .fullRateLink = true},
    {.type = SensorNamed("MT9D131"), .red = 1.23, .blue = 1.35,  .make = Make<d131>, .boards = boards},
    {.type = SensorNamed("MT9M131"), .red = 1.35, .blue = 1.58,  .make = Make<m131>, .boards = boards},
};
// clang-format on

} // namespace

std::span<const Model> MicronModels() { return models; }

} // namespace simulation
