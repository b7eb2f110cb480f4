/*
 * Computes the timing of one frame from a model's table, the window and the clock, and lays it out
 * for the AD9895. The constructor first places the pulses within a line and then counts the lines,
 * which depend on the line length and gate line found before. An exposure is expressed as a number
 * of shutter pulses: each pulse clears the pixels again, so more of them leave less time before
 * the gate. The Put methods fill only the chip's shadow, which the caller has to flush, while
 * Record returns the counts that travel separately.
 */
#include "device/sensor/ccd/icxframe.h"
#include <algorithm>

namespace sensor::icx {
namespace {

// Positions have 12 bits, so 4095 is the largest. As lines and sweep lines end at 4094, an event
// at `never` doesn't occur.
constexpr int maxLines = 4094, longestLine = 4094, never = 4095;
constexpr int lastFirstLine = 63;
constexpr int slowRows = 5;      // rows right above the area, which are read instead of swept
constexpr int shortestRun = 150; // µs that a Run takes at least, besides one line

} // namespace

// ---- Lines

Frame::Frame(const Timing &timing, const Window &window, int mhz, int wanted)
    : timing(timing), window(window), mhz(mhz)
{
    // CountLines needs the line lengths, origin and gate line from PlacePulses, and MaxExtraLines
    // needs the line count.
    PlacePulses();
    CountLines();
    extraLines = std::clamp(wanted, timing.minExtraLines, MaxExtraLines());
}

// A negative origin means that the window reaches beyond the last column that the line can
// deliver.
bool Frame::IsPossible() const { return origin >= 0 && firstLine <= lastFirstLine; }
int Frame::MaxExtraLines() const { return maxLines - lines; }

// Keeps a pulse equally long in time when the clock changes, rounded to the nearest clock. For 10
// clocks made for 20 MHz, 25 MHz gives (500 + 20) / 40 = 13. If the table names no clock, nothing
// is scaled.
int Frame::Scaled(int clocks) const
{
    return timing.scaledFrom ? (2 * clocks * mhz + timing.scaledFrom) / (2 * timing.scaledFrom) : clocks;
}

Frame::Times Frame::TimesOf(const Pulse &pulse) const
{
    // The unit is scaled before it is multiplied, so that edges given in the same unit stay in
    // step with each other.
    const auto time = [this](int units, int unit) { return units * Scaled(unit) / (thirds ? 3 : 1); };
    return {time(pulse.begin, pulse.unit), time(pulse.high, pulse.highUnit), time(pulse.low, pulse.unit)};
}

void Frame::PlacePulses()
{
    const int firstPeriod = TimesOf(timing.transfer[0]).Period();
    const int rowTime = std::max(firstPeriod, TimesOf(timing.transfer[2]).Period());
    const auto &[unit, units, more] = timing.shiftTime;
    // The table's line has room for one row shift, or two with thirds. Further rows and a slower
    // shift lengthen it: a unit that grows from 10 to 15 clocks adds 40 clocks for 8 units.
    line = timing.line + (Scaled(unit) - unit) * units + (window.factor - (thirds ? 2 : 1)) * rowTime;
    // With lines of 1800 clocks, two make a sweep line of 3600, but three are cut to 4094.
    longLine = std::min(line * timing.sweepLines, longestLine);
    const auto &columns = timing.columns;
    // Columns to the right of the area, and the black ones behind them, are still read at the
    // start of the line. The row shift can't begin before they are out.
    origin = columns.last - (columns.first + window.offset + window.area.right) + columns.blackAfter;

    // With binning the pulses of shutter and gate come later, after the shifts of the further rows.
    const int added = window.binned ? window.factor - 1 : 0;
    const Times clears = TimesOf(timing.shutter), opens = TimesOf(timing.gate);
    shutter.end = origin + added * firstPeriod + clears.begin;
    shutter.begin = shutter.end - clears.high;
    gate.begin = origin + added * rowTime + opens.begin;
    gate.end = gate.begin + opens.high;

    bool late = shutter.begin > line;
    shutterWraps = shutter.end > line;
    // With a line of 2000, a pulse from 1950 to 2050 becomes 1950 to 50 and runs across the line's
    // start. One from 2010 to 2110 moves as a whole to 10 to 110.
    if (shutterWraps) shutter = {late ? shutter.begin % line : shutter.begin, shutter.end % line};
    // The gate pulse isn't split. With a line of 2000 and a length of 100, a pulse from 1950 to
    // 2050 is pulled forward to 1900 to 2000. In that case `late` keeps what the shutter decided.
    if (gate.end <= line)
        late = false;
    else if (gate.begin <= line)
        gate = {line - opens.high, line};
    else if (window.factor > 1 && !window.binned)
        gate = {0, opens.high}, late = false;
    else
        gate = {gate.begin % line, gate.end % line}, late = true;
    // The gate line is 1 or 2. A late pulse moves it from 1 to 2, or from 2 to 1 if the table has
    // the gate in the next line.
    gateLine = 1 + (late != timing.gateInNextLine);
}

void Frame::CountLines()
{
    const auto &rows = timing.rows;
    const int factor = window.factor, late = gateLine - 1;
    const int top = rows.first + window.area.top * factor;
    const int bottom = rows.last - (rows.first + window.area.bottom * factor);
    const int period = TimesOf(timing.sweep[0]).Period();
    // Rounds up to whole lines. To sweep 50 single rows of 100 clocks, with an origin of 99 and
    // lines of 2000, takes 5200 clocks and so 3 lines.
    const auto sweepOf = [&](int swept, int joined, int length) { // lines
        const int clocks = (swept * joined + 1) * period + origin + 1;
        return clocks / (length * joined) + (clocks % length != 0);
    };

    // The lines of the sweep are odd if its rows are, so that the colours keep their places.
    rowsAbove = rows.before + top - slowRows - late + SkipsMore();
    above = sweepOf(rowsAbove, factor, longLine);
    // If 50 rows need 3 lines, the parities differ and a fourth line is added.
    const int evened = (above ^ (rowsAbove - (timing.sweepLines > 1 ? SkipsMore() : 0))) & 1;
    above += evened;

    const int margin = (timing.gateInNextLine ? 4 : 2) + thirds;
    // With 1000 rows, 100 of them above and 100 below, binning by 2 and a margin of 2, this gives
    // (800 + 5) / 2 + 2 = 404 lines. The margin reads rows below the area, so the sweep below has
    // fewer left to do.
    area = (rows.all - evened - bottom - top + slowRows - SkipsMore()) / factor + margin;
    rowsBelow = bottom - margin + rows.after;
    below = std::max(sweepOf(rowsBelow, 1, line), rows.after - margin + 1);
    lines = AreaStart() + area + below;

    firstLine = AreaStart() + 1 + gateLine + (timing.gateInNextLine ? late : -late);
    if (window.binned)
        firstLine -= timing.binsEarly[factor - 1];
    else
        firstLine += (SkipsMore() != 0) - thirds;
}

// ---- Exposure

int64_t Frame::LongestTriggeredExposure() const
{
    // The 64-bit type carries the whole product: 4095 frames of 1000 lines with 2000 clocks are
    // over 8 billion clocks.
    constexpr int64_t maxFrames = 4095;
    return maxFrames * line * (lines + (timing.sweepLines - 1) * above + extraLines - 4) + ShortestExposure();
}

Shutter Frame::ShutterFor(int64_t exposure, bool triggered) const
{
    // Starts from the longest exposure and takes time away. A wish beyond it is therefore cut to
    // it, unless a triggered one may span several frames.
    Shutter found{.clocks = LongestExposure()};
    // With frames of 1000000 clocks, an exposure of 2300000 is 2 whole frames and a rest of
    // 300000, which the pulses then provide.
    if (triggered && exposure > Clocks()) found.frames = static_cast<int>(exposure / Clocks());
    const int64_t rest = found.frames ? exposure % Clocks() : exposure + 1;
    const int64_t wanted = std::max<int64_t>(rest, ShortestExposure());

    // Each further pulse shortens the exposure by a line. The last ones lie in the next frame.
    for (int number = AboveStart(); found.clocks > wanted && !found.half; number++) {
        const int64_t over = found.clocks - wanted;
        // Within the frame the loop stops at the nearest line: less than half a line too much is
        // left as it is.
        if (number < lines + extraLines && 2 * over < line) break;
        // A half step ends the search. PutSecondPulse makes it by moving the second pulse of a
        // sweep line, so it doesn't count as another pulse.
        found.half = IsLong(number) && over <= longLine / 2;
        found.clocks -= LengthOf(number) / (found.half ? 2 : 1);
        found.pulses += !found.half;
    }
    return found;
}

// A run can't be shorter than a certain length. If that is too long for the exposure, the run begins with
// pulses that clear the pixels.
Frame::Run Frame::RunFor(int exposure) const
{
    Run run{.stopLine = AboveStart() + 1};
    int length = AboveStart() * line + longLine;
    // At 20 MHz and 2000 clocks per line the minimum is 150 * 20 + 2000 = 5000 clocks.
    const int min = std::max(length, shortestRun * mhz + line);
    while (length < min) length += LengthOf(run.stopLine++);
    // A run that stops within the sweep counts half a long line less, and may need one more line
    // for that.
    if (run.stopLine <= AreaStart() && (length -= longLine / 2) < min) run.stopLine++, length += longLine;

    // The time from the end of the first clearing pulse to the gate.
    int exposed = length - line + gate.begin - shutter.end;
    if (exposed < exposure) return LongRunFor(exposure);
    // In a sweep line two half steps make up one more pulse; in other lines a step is a whole
    // pulse. The loop ends at or below the wanted exposure.
    while (exposed > exposure) {
        const int number = AboveStart() + run.pulses - 1;
        exposed -= IsLong(number) ? longLine / 2 : line;
        run.half = IsLong(number) && !run.half;
        run.pulses += !run.half;
    }
    return run;
}

// A run for an exposure that is longer than the shortest run: it has so many more lines.
Frame::Run Frame::LongRunFor(int exposure) const
{
    const bool halves = longLine != line;
    Run run{.stopLine = AboveStart() + 1, .half = halves};
    int exposed = gateLine * line + (halves ? longLine / 2 : line) + gate.begin - shutter.end;
    // If even the whole sweep is too short for the exposure, its lines are taken in one go and the
    // loop below is left out.
    if (const int sweep = (above - 1) * longLine; halves && exposed + sweep < exposure)
        exposed += sweep, run.stopLine += above - 1;
    for (; halves && run.stopLine < AreaStart() && exposed < exposure; run.stopLine++) {
        run.half = (exposed += line) >= exposure;
        if (!run.half) exposed += line;
    }
    // Rounds up: 2500 missing clocks need 3 lines of 1000. Nothing is added if the loop has
    // already reached the exposure.
    run.stopLine += std::max(exposure - exposed + line - 1, 0) / line;
    // Behind the sweep the lines are short and have no half, so one line less takes its place.
    if (run.half && run.stopLine > AreaStart() + 1) run.half = false, run.stopLine--;
    return run;
}

devicedriver::ad9895::TimingRecord Frame::Record(const Shutter &of) const
{
    const int all = lines + extraLines;
    const Run shortRun = RunFor(of.clocks);
    Run run = shortRun;
    if (of.frames)
        run = {of.pulses, all};
    else if (of.clocks > Clocks() - extraLines * line)
        run = {1, all - of.pulses + 1};
    // The stop line has to be at least 2, so the run gets one more line and one more pulse to
    // clear it.
    if (run.stopLine == 1) run = {run.pulses + 1, 2};
    return {.firstPulses = run.pulses,
            .stopLine = run.stopLine,
            .shortPulses = shortRun.pulses,
            .minLines = lines,
            .pulses = of.pulses,
            .lines = all,
            .firstLine = firstLine,
            .wholeFrames = of.frames,
            .gateMask = GateMask()};
}

int Frame::UntilPicture() const
{
    // Counts the long lines before the picture. When the picture starts within the sweep, just
    // those up to it matter.
    const int longer = firstLine <= above ? above - 1 + firstLine : above;
    return line * (firstLine + (timing.sweepLines - 1) * longer - gateLine) - gate.begin;
}

// The exposure begins at the end of the last clearing pulse. Pulses within the sweep are a long
// line apart and later ones a normal line, so the three cases depend on where the sweep or the run
// ends.
int Frame::TriggerToExposure(const Shutter &of) const
{
    const auto record = Record(of);
    const int pulses = record.firstPulses.Value(), run = record.stopLine.Value() - AboveStart();
    const int half = longLine / 2, early = run <= above ? half : 0;
    int clocks = (pulses - 1) * longLine;
    if (run < pulses)
        clocks = run * longLine - early + (pulses - run - 1) * line;
    else if (pulses >= above)
        clocks = above * longLine - gateLine % 2 * early + (pulses - above - 1) * line;
    return AboveStart() * line + clocks + (RunFor(of.clocks).half ? half : 0) + shutter.end;
}

// ---- Registers

void Frame::Put(Ad9895 &chip) const
{
    const int belowStart = AreaStart() + area;
    // After the first region come pairs of a line and the region that starts there: sweep above,
    // area, sweep below, then the extra lines, which are read like the area. Unused pairs start at
    // `never`.
    chip.Put(reg::regionOrder,
             {0, gateLine, 0, AboveStart(), 2, AreaStart(), 1, belowStart, 3, lines, 1, never, 0, never, 0});
    chip.Put(reg::firstLine, {firstLine, lines + extraLines});
    chip.Put(reg::shutter, {shutter.begin, shutter.end});
    chip.Put(reg::syncOff, {1});
    chip.Put(reg::preventUpdate, {0});
    PutRegions(chip);
    PutGate(chip);
    PutClamps(chip);
}

// Regions 0 and 1 read rows, 2 and 3 sweep them. A region uses the pattern of its row in the table. If its
// first two phases differ from the others, these use the next pattern.
void Frame::PutRegions(Ad9895 &chip) const
{
    const bool twoForms = timing.transfer[1].high != timing.transfer[2].high;
    const struct {
        const Phases &phases;
        int pattern, repeats, length;
    } regions[] = {{timing.transfer, 0, window.factor, line},
                   {timing.transfer, 0, window.factor, line},
                   {timing.sweep, 2, rowsAbove, longLine},
                   {timing.sweep, 4, rowsBelow, line}};
    const auto &[unit, units, more] = timing.shiftTime;
    // The growth of the line already contains the scaling of the shift, so the unit is used
    // unscaled here.
    const int blankEnd = origin + unit * units + more + line - timing.line;

    for (int number = 0; const auto &[phases, pattern, repeats, length] : regions) {
        const bool sweeps = number >= 2;
        const int address = reg::regions + reg::perRegion * number;
        chip.Put(address, {sweeps, 0, length, number, 0});
        // For a sweep the blanking is empty, as it begins and ends at the line's end.
        chip.Put(reg::blankings + reg::perBlanking * number++,
                 {0, 1, sweeps ? line : origin, sweeps ? line : blankEnd});
        for (int phase = 0; phase < 4; phase++) {
            const Times times = TimesOf(phases[phase]);
            // With two forms the sweep above uses pattern 3 for its first two phases and pattern 2
            // for the others. A pattern is written once, by the first phase that uses it.
            const int own = pattern + (twoForms && phase < 2), inverted = phases[phase].inverted;
            chip.Put(address + 6 + 6 * phase, {own, inverted, own, inverted, origin + times.begin});
            if (phase == 0 || (twoForms && phase == 2))
                chip.Put(reg::patterns + reg::perPattern * own,
                         {1, 0, times.high, times.high, times.Period(), repeats});
        }
    }
    const auto &columns = timing.columns;
    const int left = columns.first + window.offset + window.area.left;
    chip.Put(reg::firstColumn, {blankEnd + columns.dummy + columns.blackBefore + left});
}

void Frame::PutGate(Ad9895 &chip) const
{
    constexpr int firstPattern = 6, firstShort = 8, emptyPattern = 11, nowhere = 4000;
    chip.Put(reg::gateLinePhases, {gate.end >= origin && !shutterWraps});
    chip.Put(reg::gateLine, {gateLine});
    chip.Put(reg::gateMask, {GateMask()});
    chip.Put(reg::gates, {1});
    for (int n = 0; n < 4; n++) {
        chip.Put(reg::gates + reg::perWindow * n + 1, {gate.begin, gate.end});

        const auto [begin, high, low] = TimesOf(timing.gateLine[n]);
        const int pattern = firstPattern + n, address = reg::gateLinePhases + 1 + 4 * n;
        if (pattern < firstShort)
            chip.Put(reg::patterns + reg::perPattern * pattern, {1, 0, high, high, high + low, 1});
        else
            chip.Put(reg::shortPatterns + reg::perShortPattern * (pattern - firstShort),
                     {1, 0, high, high + low, 1});

        // With a line of 2000, a pulse of 300 that begins at 2100 gets the inverted pattern at
        // 2100 + 300 - 2000 = 400.
        const bool wraps = origin + begin > line; // the end of the pulse then lies at the start of the line
        if (high == 0)
            chip.Put(address, {emptyPattern, 0, nowhere});
        else
            chip.Put(address, {pattern, timing.gateLine[n].inverted != wraps,
                               origin + begin + (wraps ? high - line : 0)});
    }
}

// Clamps and blankings have several windows. The lines of the area use the first one of each kind. All other
// lines use the second one, which never opens.
void Frame::PutClamps(Ad9895 &chip) const
{
    constexpr int clampWidth = 20;
    const auto &[unit, units, more] = timing.shiftTime;
    const auto inLine = [this](int place) { return place < 0 ? place + line : place; };
    // The clamp lies in the middle of the black columns: of 40 it leaves 10 free on either side.
    // With fewer than 20 it takes them all.
    const int black = timing.columns.blackAfter, spare = std::max(black - clampWidth, 0);
    const int blackBegin = inLine(origin - black + spare - spare / 2), blackEnd = inLine(origin - spare / 2);
    const int dummies = origin + unit * units + more + 1,
              dummiesEnd = dummies + (timing.columns.dummy + 1) / 2;
    const int from = AreaStart() + 1, until = from + area;

    chip.Put(reg::singleClamp, {1});
    chip.Put(reg::clampLines, {from, until, never});
    // If the clamp crosses the start of the line, its begin is larger than its end, and the
    // polarity is turned round to match.
    chip.Put(reg::blackClamps, {blackBegin < blackEnd, blackBegin, blackEnd});
    chip.Put(reg::dummyClamps, {1, dummies, dummiesEnd});
    chip.Put(reg::preBlankings, {1, origin, dummiesEnd});
    for (int n = 1; n < 4; n++) {
        for (const int clamps : {reg::blackClamps, reg::dummyClamps})
            chip.Put(clamps + reg::perWindow * n, {1, never, never});
        chip.Put(reg::preBlankings + reg::perWindow * n, {n == 1, never, never});
    }
    for (const int clamps : {reg::blackClamps, reg::dummyClamps})
        chip.Put(clamps + 4 * reg::perWindow, {1, 0, 1, 1});
    chip.Put(reg::preBlankings + 4 * reg::perWindow, {1, from, 0, until, 1, never, 1});
}

void Frame::PutSecondPulse(Ad9895 &chip, const Shutter &of, bool triggered) const
{
    const bool half = triggered ? RunFor(of.clocks).half : of.half;
    // Moves the pulse by one line within a sweep line of two: at 1000 clocks per line, 900 becomes
    // 1900. Where sweep lines are single, the remainder brings it back to its place. Without a
    // half step it coincides with the first pulse.
    const auto place = [&](int edge) { return half ? (edge + line) % (line * timing.sweepLines) : edge; };
    chip.Put(reg::secondShutter, {place(shutter.begin), place(shutter.end)});
}

} // namespace sensor::icx
