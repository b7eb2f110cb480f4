#include "device/sensor/ccd/t3.h"
#include <numeric>

namespace sensor::t3 {
namespace {

constexpr int regionCount = 9, firstPattern = 16; // each region has a pattern of its own, from 16 on
constexpr int blackRowsBelow = 2;
constexpr int firstShutterLine = 3;
constexpr int never = 0x1FFF; // an edge that doesn't come

// Most registers hold two places of 13 bits.
constexpr int Pair(int first, int second) { return first | second << 13; }
int EdgesOf(const Ccd::Pulse &pulse, int later = 0)
{
    return Pair(pulse.first + later, pulse.second + later);
}

std::optional<size_t> GateOn(uint8_t bus)
{
    return (bus & 3) == 2 ? std::optional(size_t{bus} >> 2) : std::nullopt;
}

// The gate whose pulse ends last: that is the end of the exposure.
size_t LastGate(const Ccd &ccd)
{
    std::optional<size_t> last;
    for (const uint8_t bus : ccd.buses)
        if (const auto gate = GateOn(bus);
            gate && (!last || ccd.gates[*gate].second > ccd.gates[*last].second))
            last = gate;
    return last.value();
}

// Clocks from the end of the shutter's pulse to the end of the last gate's, as if both lay in the same line.
int ToGate(const Ccd &ccd) { return ccd.gates[LastGate(ccd)].second - ccd.shutter.second; }

// ---- The lines of a frame

struct Region {
    int lines = 1;
    int rows = 1;       // moved in one go: by each line, or by all lines of a sweep
    bool swept = false; // the rows are moved as fast as they can be, and thrown away
};
enum { above = 1, picture, below };

std::array<Region, 6> RegionsOf(const Frame &frame)
{
    const Ccd &ccd = frame.ccd;
    const int start = std::ranges::max(ccd.outputs, {}, &Ccd::Output::start).start, line = frame.Line();
    const auto sweep = [&](int rows) {
        return Region{(rows * ccd.transfer + start + line - 1) / line + 1, rows, true};
    };
    const int top = ccd.top + frame.area.top, height = frame.area.Height();
    std::array<Region, 6> all;
    all[above] = sweep(ccd.rowsAbove + top);
    all[picture] = {height / frame.rows, frame.rows};
    all[below] = sweep(ccd.rows - top - height + blackRowsBelow);
    return all;
}

// The lines from the start of a region to the end of the shortest frame.
int64_t LinesFrom(const Frame &frame, size_t first)
{
    const auto all = RegionsOf(frame);
    return std::accumulate(all.begin() + first, all.end(), frame.ccd.additionalLines,
                           [](int sum, const Region &region) { return sum + region.lines; });
}

// The exposure begins with the last pulse of the shutter. It comes in the line with this number, or some
// clocks earlier than usual in a line; then further lines follow until the frame ends.
struct Shutter {
    int64_t line, following, earlier;
};

Shutter ShutterOf(const Frame &frame)
{
    const int64_t line = frame.Line(), lines = LinesFrom(frame, 0), requested = frame.exposure;
    const auto exact = [&](int64_t following) {
        return requested - (following + 1) * line - ToGate(frame.ccd);
    };
    if (frame.longExposure) {
        const int64_t following = (requested - frame.ShortestExposure()) / line;
        return {lines, following, exact(following)};
    }
    // The pulse can only leave its usual place in the line after the picture, where it disturbs no pixel.
    const int64_t all = lines + frame.extraLines, after = LinesFrom(frame, below) + frame.extraLines;
    const int64_t at =
        std::min(firstShutterLine + (frame.LongestExposure() - requested + (line - 1) / 2) / line, all);
    return {at, all - at, requested <= (after + 1) * line + ToGate(frame.ccd) ? exact(all - at) : 0};
}

// ---- Registers

void AppendFrontEnd(const Ccd &ccd, RegisterBatch &batch)
{
    // clang-format off
    static constexpr std::pair<uint16_t, int> values[] = {
        {0x010, 1}, {0x001, 8}, {frontEnd, 0x1F}, {0x002, 0}, {0x003, 0xFFFFFF}, // reset, and asleep
        {0x007, 0}, {0x008, 0}, {0x009, 0}, {0x00A, 0}, {0x00B, 0}, {0x00C, 0}, {0x00D, 0},
        {0x012, 0}, {0x013, 0}, {0x016, 0}, {0x018, 0}, {0x019, 0}, {0x020, 0}, {0x021, 0}, {0x022, 0},
        {0x023, 0x24}, {0x024, 0}, {0x025, 0}, {0x026, 0}, {0x027, 0},
        {0x03E, 0x4B020}, {outputPower, 0xF}, {outputFormat, 0x200}, {0x042, 0}, {0x04B, 0}, // outputs off
        // Edges and strengths of the horizontal clocks, until the calibration knows better.
        {0x030, 0x12000}, {0x031, 0x12000}, {0x032, 0x12000}, {0x033, 0x10D00}, {0x034, 0xF},
        {0x035, 0x555555}, {0x036, 0x10738}, {0x037, 0x800},
        {0x028, 0}, {0x02A, 1}, {0x02B, 0}, {0x02C, 0}}; // there is one field, the first
    // clang-format on
    for (const auto &[address, value] : values) batch.Put(address, value);
    batch.Put(0x004, ccd.cdsGain);
}

void AppendFields(const Ccd &ccd, RegisterBatch &batch)
{
    constexpr int inAllRegions = 0x1FF;
    for (uint32_t field = fields; field < fields + 16 * regionCount; field += 16) {
        batch.Put(field + 8, inAllRegions);
        batch.Put(field + 12, ccd.preblanking.polarity ? inAllRegions : 0);
        for (const uint32_t mask : {9U, 10U, 11U, 13U, 14U, 15U}) batch.Put(field + mask, Pair(never, 0));
    }
    batch.Put(fields + 4, never);
    std::array<int, 2> choices{};
    for (size_t region = 0; region < regionCount; region++)
        choices[region / 5] |= (firstPattern + int(region)) << 5 * (region % 5);
    batch.Put(fields + 5, choices[0]);
    batch.Put(fields + 6, choices[1]);
}

void AppendOutputs(const Ccd &ccd, RegisterBatch &batch)
{
    constexpr size_t busRegisters[] = {0, 5, 6, 11, 13}; // the first bus in each
    for (uint32_t i = 0; i + 1 < std::size(busRegisters); i++) {
        int value = 0;
        for (size_t bus = busRegisters[i + 1]; bus-- > busRegisters[i];) value = value << 5 | ccd.buses[bus];
        batch.Put(buses + i, value);
    }
    constexpr int inverted = 1 << 26;
    batch.Put(shutterPulse, EdgesOf(ccd.shutter) | inverted);
    for (const uint8_t bus : ccd.buses)
        if (const auto gate = GateOn(bus))
            batch.Put(gates + static_cast<uint32_t>(*gate), EdgesOf(ccd.gates[*gate]) | inverted);

    // Each output has two waves. The first one is for the line that fetches the charges from the pixels.
    uint32_t address = waves;
    for (const Ccd::Output &output : ccd.outputs)
        for (const auto &[edges, length] : {output.fetch, Ccd::Wave{{output.edge}, ccd.transfer}}) {
            batch.Put(address++, Pair(edges[0], edges[1]));
            batch.Put(address++, Pair(edges[2], length));
        }
}

// Binning moves further rows in each line, which makes it longer. So the blanking ends later, and what comes
// after it moves along.
void AppendPattern(const Ccd &ccd, int number, int longer, RegisterBatch &batch)
{
    constexpr int once = 1 << 13, holdsH1AndHl = 5 << 21, holdsH2 = 2 << 21, none = Pair(never, never);
    const int blanking = Pair(ccd.blanking.first, ccd.blanking.second + longer),
              clamp = EdgesOf(ccd.clamp, ccd.clamp.second >= ccd.transferOffset ? longer : 0),
              preblanking = EdgesOf(ccd.preblanking);
    auto address = static_cast<uint32_t>(patterns + 16 * number);
    for (const int value : {blanking, none, none, blanking, none, none, 0, 0, 0,
                            once | (ccd.blanking.polarity ? holdsH1AndHl : holdsH2), 0})
        batch.Put(address++, value);
    for (const int value : {clamp, clamp, preblanking, preblanking}) batch.Put(++address, value);
}

void AppendRegion(const Ccd &ccd, int number, const Region &region, int line, RegisterBatch &batch)
{
    constexpr int delay = 12;
    const bool fetches = number == 0;
    const int converter = fetches ? 2 : number == 5 ? 3 : 0;
    const auto wave = [&](int output) { return 2 * output + !fetches; };
    const auto polarity = [&](size_t output) { return int{ccd.outputs[output].polarity}; };
    const auto start = [&](size_t output) {
        const int at = fetches ? ccd.outputs[output].fetchStart : ccd.outputs[output].start;
        return at ? at + delay : 0;
    };
    auto address = static_cast<uint32_t>(regions + 8 * number);
    batch.Put(address++,
              Pair(line - 2, converter) | wave(0) << 15 | wave(1) << 19 | wave(2) << 23 | region.swept << 27);
    batch.Put(address++, wave(3) | wave(4) << 4 | wave(5) << 8 | start(0) << 12 | polarity(0) << 25 |
                             polarity(1) << 26 | polarity(2) << 27);
    batch.Put(address++, Pair(start(1), start(2)) | polarity(3) << 26 | polarity(4) << 27);
    batch.Put(address++, Pair(start(3), start(4)) | polarity(5) << 26);
    batch.Put(address, Pair(start(5), region.rows - 1));
}

} // namespace

int64_t Frame::Shortest() const { return LinesFrom(*this, 0) * Line(); }

int64_t Frame::Length() const
{
    const Shutter shutter = ShutterOf(*this);
    return (shutter.line + shutter.following) * Line();
}

int64_t Frame::Exposure() const
{
    const Shutter shutter = ShutterOf(*this);
    return (shutter.following + 1) * Line() + shutter.earlier + ToGate(ccd);
}

int64_t Frame::ShortestExposure() const { return ccd.gates[LastGate(ccd)].second; }

int64_t Frame::LongestExposure() const
{
    return (LinesFrom(*this, 0) + extraLines - firstShutterLine + 1) * Line() + ToGate(ccd);
}

int64_t Frame::LongestFineExposure() const
{
    return (LinesFrom(*this, below) + extraLines - 1) * Line() + ToGate(ccd);
}

void AppendStart(const Ccd &ccd, RegisterBatch &batch)
{
    constexpr int lastRegion = 5;
    AppendFrontEnd(ccd, batch);
    AppendFields(ccd, batch);
    AppendOutputs(ccd, batch);
    batch.Put(frameControl, lastRegion | static_cast<int>(LastGate(ccd)) << 4);
    batch.Put(linesAfterStandby, 2 * (ccd.rowsAbove + ccd.rows + blackRowsBelow));
}

void AppendLayout(const Frame &frame, RegisterBatch &batch)
{
    const Ccd &ccd = frame.ccd;
    const auto all = RegionsOf(frame);
    const int longer = frame.Line() - ccd.line, inUse = static_cast<int>(all.size());
    for (int number = 0; number < regionCount; number++) {
        // The lines after the last region in use already belong to the next one.
        const int more = number <= inUse ? longer : 0;
        AppendPattern(ccd, firstPattern + number, more, batch);
        AppendRegion(ccd, number, number < inUse ? all[size_t(number)] : Region(), ccd.line + more, batch);
    }

    std::array<int, 8> begins{};
    for (size_t i = 0; i < all.size(); i++) begins[i + 1] = begins[i] + all[i].lines;
    begins.back() = never - 1;
    for (uint32_t i = 0; i < begins.size(); i += 2) batch.Put(fields + i / 2, Pair(begins[i], begins[i + 1]));
    // The chip finds the black level only in the lines of the picture.
    batch.Put(fields + 9, Pair(0, begins[picture] + 2));
    batch.Put(fields + 10, Pair(begins[below], never));
    batch.Put(windowColumns, Pair(ccd.left + longer + frame.area.left, frame.area.Width()));
    batch.Put(windowLines, Pair(begins[picture], all[picture].lines));

    constexpr int joins = joinsColumns | 1 << 14, joinMask = joins | 7 << 15 | 1 << 21;
    batch.Put(pixelPath, frame.columns > 1 ? joins | (frame.columns - 1) << 15 : 0, joinMask);
}

void AppendExposure(const Frame &frame, RegisterBatch &batch)
{
    const Ccd &ccd = frame.ccd;
    const Shutter shutter = ShutterOf(frame);
    int first = ccd.shutter.first - static_cast<int>(shutter.earlier),
        second = ccd.shutter.second - static_cast<int>(shutter.earlier);
    const bool inLineBefore = first < 0;
    if (inLineBefore) first += frame.Line();
    if (second < 0) second += frame.Line();
    const int counted = static_cast<int>(shutter.line) - inLineBefore - 2;
    batch.Put(lastShutterPulse, Pair(first, second));
    batch.Put(firstCount, ccd.countsSwapped ? counted : 1);
    batch.Put(secondCount, ccd.countsSwapped ? 1 : counted);
    batch.Put(exposedLines, static_cast<int>(shutter.following) + inLineBefore);
}

} // namespace sensor::t3
