// Frame rate and exposure of a PYTHON sensor. The chip counts both in lines; with a trigger the board times
// them, in µs. The odd numbers in the formulas were measured on the chips.
#include "device/sensor/linetiming.h"
#include "device/sensor/python/python.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace sensor {

using namespace python;

namespace {

// HalfLines doubles a count of lines, so the largest it makes of maxLines is 65534, which still
// fits 16 bits.
constexpr int maxLines = 32767, longLine = 64; // a long line takes 64 times as long as a usual one
constexpr double shortestFrame = 1000.0 / 3250, minLongExposure = 500, maxExposure = 1000; // ms
constexpr double maxTimed = 4278189.825; // ms, of the board's timer
constexpr double slack = 1e-4;           // so that an exposure of whole lines or ticks stays what it is

int Truncated(double value) { return static_cast<int>(value); }

// The part of an exposure that the board's timer doesn't count, in ms.
double Untimed(const python::Timing &time) { return time.period * 2000; }

// What the large series needs between two frames, in ms.
double PaddingOfLarge(const Timing &time, bool shortRows, int width, int rows)
{
    if (!shortRows) {
        // Measured in pieces: 1000 rows need 744 * 15.925 + 940 = 12788.2 clocks, besides the 96
        // lines.
        const double clocks = rows > 1148  ? (rows - 256) * 6.7478 + 14675
                              : rows > 256 ? (rows - 256) * 15.925 + 940
                                           : 470;
        return time.line * 96 + clocks * time.period;
    }
    // Divisions of whole numbers: 200 rows of width 320 add 20 + 1 = 21 lines, 200 rows of width
    // 800 only 80 / 35 = 2.
    const int lines =
        rows < 400 && width < 400 ? (400 - rows) / 10 + (400 - width) / 80 : std::max(280 - rows, 0) / 35;
    return (6 + rows) * 27 * time.period + lines * time.line;
}

} // namespace

// Rounds to the nearest line, then adds the chip's own frameLines: a net time of 99.6 lines with
// frameLines 1 gives 101. The clamp works on the double, as converting one that is too large for
// an int is undefined.
int Timing::LinesOf(double frameTime) const
{
    const double lines = frameLines + std::trunc((frameTime - (before + after) + correction) / line + 0.5);
    return static_cast<int>(std::clamp<double>(lines, 1, maxLines));
}

// The inverse of LinesOf, term by term. Both have to change together, or Whole no longer returns a
// time that the chip can keep.
double Timing::TimeOf(int lines) const
{
    return lines * line + (before + after) - correction - frameLines * line;
}

// Everything else here builds on these times. The mode is a parameter so that LongExposures can
// ask for the range of a mode that isn't on.
python::Timing PythonSensor::TimingOf(bool longExposure) const
{
    const python::Clock clock = Clock();
    const bool large = series.kind == Series::large, smallKnees = !large && state.hdr.on;
    const Rect window = onChip.SensorArea();
    const Size whole = model.size;
    const int width = window.Width() / onChip.subsampling.FactorX(),
              rows = window.Height() / onChip.subsampling.FactorY();
    const auto kernels = [&](int columns) { return (columns + series.kernel - 1) / series.kernel; };

    python::Timing time;
    if (large)
        time.rowLength = clock.shortRows ? width / 4 + 24 : width / 8 + 84;
    else
        time.rowLength = 2 * kernels(width) + (clock.shortRows ? 4 : 78);
    // The order matters: a given row length replaces the computed one, including the factor for
    // long lines.
    if (longExposure) time.rowLength *= longLine;
    if (HasOption(givenRowLength)) time.rowLength = static_cast<int>(state.rowLength);
    // In ms, as the link's clock is in MHz: ten bits at 360 MHz over all channels give 5 / 360 /
    // 1000, about 13.9 ns. With half the channels it is twice that.
    time.period = (clock.eightBits ? 4.0 : 5.0) * (series.channels / clock.channels) / clock.link / 1000;
    time.line = time.rowLength * time.period;
    time.before = time.period * (smallKnees ? 160 : 200);
    time.after = time.period * (large ? 3500 : smallKnees ? 800 : 3100);
    // The part of an exposure that stays the same however many lines it has. ExposedLines takes it
    // off before counting, WholeExposure adds it again.
    time.exposureOffset = time.period * 20 + std::max(time.after, 0.05) - time.period * 632 - 0.0073;
    time.frameLines = series.frameLines;

    const auto rowClocks = [&](int columns) {
        return clock.shortRows ? std::max(2 * kernels(columns) + 4, 64) : 2 * kernels(columns) + 68;
    };
    const int darkRows = clock.shortRows ? 7 : 5;
    // The fewer rows are read, the smaller the share of the throttling: 256 rows of 1024 bear a
    // quarter of it. The max keeps the divisor from being 0.
    const int throttled = Throttle().clocks / std::max(whole.height / rows, 1);
    time.readout =
        (rowClocks(width) * rows + rowClocks(whole.width) * darkRows + throttled) * time.period / Readouts();

    const double unread = double(whole.width - width) / whole.width;
    if (large) {
        // Gets the window as it lies on the chip, so its width isn't divided by the subsampling as
        // `width` is.
        time.padding = PaddingOfLarge(time, clock.shortRows, window.Width(), window.Height() / Readouts());
        time.correction =
            width * (time.period * 942) / 2464 - time.period * (window.Height() > 1148 ? 437 : 470);
        time.marginLines = 11 + std::max(800 - window.Width(), 0) / 16;
    } else {
        time.padding = 58 * time.line;
        time.correction = unread * time.line + 1.175 * time.line;
        time.marginLines = 21;
    }

    double lines = unread + 0.175 + (onChip.binning.FactorY() > 1 ? series.binningLines : 0);
    // Narrow images need extra lines, fewer the more rows are left out: at the least width with
    // 600 rows unread, 84 - 0.093 * 600 = 28.2 lines. The outer max keeps this from shortening the
    // frame.
    if (const int min = model.areas.min.width; width < 720)
        lines += std::max(84.0 * (720 - width) / (720 - min) -
                              (0.093 - (width - min) * 0.00015) * (whole.height - rows / Readouts()),
                          0.0);
    time.narrowing = std::max(lines * time.line, board.Facts().Kind().newerNetwork ? 0.1 : 0);
    return time;
}

// ---- Ranges

double PythonSensor::DefaultFrameRate() const
{
    const BoardFacts &facts = board.Facts();
    const bool fast = facts.fullRateLink && facts.persistentMemory;
    if (series.kind != Series::large) return fast ? 50 : 20;
    return fast ? 25 : facts.extendedLogic ? 20 : 7.5;
}

// With long exposure, and in a partial readout, only one frame time is possible.
Range PythonSensor::FrameTimes() const
{
    const python::Timing time = Timing();
    double min = time.Whole(time.readout + time.padding + time.before + time.after + time.narrowing);
    double max = time.line * maxLines;
    if (state.hdr.on) min += 38 * time.line;
    // The frame follows the exposure here, so state.exposure has to be settled before. With binned
    // rows the readout can't share the time of the exposure and is added.
    if (Is(Prop::LongExposure)) {
        const double needed = state.exposure + (onChip.binning.FactorY() > 1 ? time.readout : 0);
        min = max = std::max(min, std::min(needed, max));
    } else {
        if (!HasOption(anyFrameTime)) max = std::min(max, series.longestFrame);
        if (!state.partial) min = std::max(min, shortestFrame);
    }
    // min is rounded first, as max is then held against it; so the range can't turn over.
    min = time.Whole(min), max = std::max(time.Whole(max), min);
    // A whole image takes Readouts() frames, so the limit of the shortest frame applies to their
    // sum. The result is in seconds, unlike the times above.
    if (state.partial) min = max = std::max(Readouts() * min, shortestFrame);
    return {min / 1000, max / 1000, time.line / 1000};
}

// Without long exposure the upper end comes from state.frameLines, so DeriveFrame has to run
// before: 1000 lines with a margin of 21 leave 979 lines and the offset.
Range PythonSensor::ExposureRange(bool longExposure) const
{
    const python::Timing time = TimingOf(longExposure);
    const double line = time.line, offset = time.exposureOffset;
    double min = offset + (IsTriggered() ? 0 : line);
    double max = std::max(state.frameLines - time.marginLines, 0) * line + offset;
    if (onChip.binning.FactorY() > 1) max -= time.readout + time.padding + time.before + time.after;
    // Replaces the limit by the frame. Otherwise exposure and frame time would each wait for the
    // other in this mode.
    if (longExposure) max = IsTriggered() ? maxTimed : line * 65535;
    if (!HasOption(anyExposure)) {
        // Cuts down to whole lines, or with a trigger to whole µs but at least one. Without the
        // slack, 979 lines that come out as 978.9999999 would lose a line at each pass.
        const auto cut = [&](double ms) {
            if (!IsTriggered()) return Truncated((ms - offset) / line + slack) * line + offset;
            return Truncated(std::max((ms - Untimed(time)) * 1000 + slack, 1.0)) / 1000.0 + Untimed(time);
        };
        max = cut(std::min(max, longExposure ? series.longestExposure : maxExposure));
        min = cut(std::max(min, longExposure ? minLongExposure : 0));
    }
    // Knee points need a longer exposure: rows of 400 periods add 3424 / 400 = 8, and 3 more, so
    // 11 lines.
    if (state.hdr.on) min += (Truncated(time.period * 3424 / line) + 3) * line;
    // WholeExposure clamps to this range, and std::clamp is undefined when the upper end is below
    // the lower one.
    return {min, std::max(min, max), line};
}

std::optional<Range> PythonSensor::LongExposures() const
{
    return state.partial ? std::nullopt : std::optional(ExposureRange(true));
}

// ---- Derived times

void PythonSensor::Derive()
{
    CheckExclusions();
    if (IsColor()) state.partial.first = RoundDown(state.partial.first, 2); // keeps the colours' pattern
    // `before` keeps the old basis for the comparisons below. Its mhz is 0 the first time, when
    // there are no fractions to apply yet.
    const PythonState::Basis before =
        std::exchange(state.basis, {state.clockMHz,
                                    {onChip.SensorArea().Width(), onChip.SensorArea().Height()},
                                    onChip.subsampling,
                                    bool(state.partial)});
    // With long exposure the exposure comes first, as the frame time depends on it. In the other
    // branch the frame comes first, as it limits the exposure.
    if (Is(Prop::LongExposure)) {
        state.exposure = WholeExposure(state.exposure);
        DeriveFrame();
    } else {
        const Range times = FrameTimes();
        // 0 where only one frame time is possible; the fraction then stays as it is and nothing is
        // divided by 0. With 1 to 200 frames per second and a fraction of 0.5 the new rate is
        // 99.5.
        const double rates = 1 / times.min - 1 / times.max;
        if (before.mhz && before != state.basis && rates > 0)
            state.frameRate = state.requested.frameRate.asked = state.rateFraction * rates;
        DeriveFrame();
        // The fraction changes only if it no longer leads to the same number of lines. Taking it
        // anew from the rounded rate each time would let it drift.
        if (rates > 0 && FrameLinesFor(state.rateFraction * rates) != state.frameLines)
            state.rateFraction = state.frameRate / rates;
        if (state.requested.exposure.kept && before.mhz != state.clockMHz)
            state.exposure = state.requested.exposure.asked = state.exposureFraction * Exposures().max;
        state.exposure = WholeExposure(state.exposure);
    }
    KeepFraction(state.exposureFraction, state.requested.exposure.asked, Exposures(),
                 [this](double ms) { return WholeExposure(ms); });
    DeriveKnees();
}

int PythonSensor::FrameLinesFor(double fps) const
{
    const Range times = FrameTimes();
    // Clamped in seconds, then turned into ms for one readout: 50 frames per second in 2 readouts
    // are 10 ms each.
    return Timing().LinesOf(std::clamp(1 / fps, times.min, times.max) * 1000 / Readouts());
}

// Replaces the wanted rate by the one that whole lines give, so state.frameRate tells what the
// chip does.
void PythonSensor::DeriveFrame()
{
    state.frameLines = FrameLinesFor(state.frameRate);
    state.frameRate = 1000 / (Timing().TimeOf(state.frameLines) * Readouts());
}

double PythonSensor::WholeExposure(double ms) const
{
    const python::Timing time = Timing();
    const Range range = Exposures();
    const double possible = ms == 0 ? range.max : std::clamp(ms, range.min, range.max);
    if (!IsTriggered()) return ExposedLines(possible) * time.line + time.exposureOffset;
    const Ticks ticks = TimerTicks(possible);
    // Counted back from the ticks, so the result includes what the prescaler cut off.
    return double(ticks.exposure) * ticks.prescaler / 1000 + Untimed(time);
}

// ---- What chip and board are told

// Exposures longer than this, in ms, begin while the frame before is still read out.
double PythonSensor::OverlapThreshold() const
{
    const python::Timing time = Timing();
    const double w = onChip.SensorArea().Width(), h = onChip.SensorArea().Height();
    const double lines = (h * 4.74e-08 - 3.58593e-05) * w * w + (0.08323 - h * 0.0001145) * w +
                         (h * 0.0963231198 - 76.38231198);
    return Exposures().max - (13 * time.line + time.readout + std::max(time.after, 0.05)) - lines * time.line;
}

int PythonSensor::ExposedLines(double exposure) const
{
    const python::Timing time = Timing();
    return Truncated(std::clamp<double>((exposure - time.exposureOffset) / time.line + 0.5, 0, maxLines));
}

// An overlapping exposure takes one half line off the frame: 1000 lines become 1999, while an
// exposure of 500 lines stays 1000.
std::pair<int, int> PythonSensor::HalfLines() const
{
    const bool overlaps = !IsTriggered() && state.exposure > OverlapThreshold();
    return {2 * state.frameLines - overlaps, 2 * ExposedLines(state.exposure)};
}

PythonSensor::Ticks PythonSensor::TimerTicks(double exposure) const
{
    const python::Timing time = Timing();
    const double exposed = std::max(std::trunc((exposure - Untimed(time)) * 1000 + slack), 1.0);
    const double frame = 1e6 / state.frameRate - (time.after - time.before) * 1000;
    // For long exposures the rest is one µs whatever the frame rate, so Derive can round the
    // exposure before it derives the frame.
    const double rest = Is(Prop::LongExposure) ? 1 : std::max(frame - exposed, 1.0) / Readouts();
    // Both timers share the prescaler, so the longer time sets it and keeps the ticks within 24
    // bits: 20,000,000 µs give prescaler 2 and 10,000,000 ticks. The 4278189825 µs of maxTimed
    // give 255 and 16777215.
    const uint32_t prescaler = static_cast<uint32_t>(std::max(exposed, rest) / 0x1000000) + 1;
    const auto ticks = [=](double us) { return std::max(static_cast<uint32_t>(us / prescaler), 1u); };
    return {ticks(exposed), ticks(rest), prescaler};
}

void PythonSensor::AppendTiming(RegisterBatch &batch) const
{
    const auto [frame, exposure] = HalfLines();
    // The unit of the two counts below. Half the row length goes with the doubled lines of
    // HalfLines.
    batch.Put(halfRow, Timing().rowLength / 2);
    batch.Put(exposedHalfRows, exposure);
    batch.Put(frameHalfRows, frame);
    const Ticks ticks = TimerTicks(state.exposure);
    batch.WriteTimer(exposureTimer, ticks.exposure);
    batch.WriteTimer(restTimer, ticks.rest);
    batch.WriteTimer(prescaler, ticks.prescaler);
}

// Without a trigger the exposure lies at the end of its frame.
Flash PythonSensor::GlobalFlash() const
{
    const double c = state.clockMHz;
    int offset = c == 20 ? 10 : c == 40 ? 5 : 2;
    if (!IsTriggered()) {
        const auto [frame, exposure] = HalfLines();
        const double early =
            c == 20   ? -317
            : c == 40 ? -162
                      : c * c * c * 1.096262321e-05 - c * c * 0.007579066846 + c * 1.842911994 - 187.266487;
        // From the start of the frame to that of the exposure, in µs: 1000 half lines of a 0.25 ms
        // line are 125000, less 317 at 20 MHz. A short wait can come out negative, which would
        // wrap in the unsigned result, hence the max below.
        offset = Truncated(Timing().line * 0.5 * (frame - exposure) * 1000) + Truncated(early);
    }
    return {0, static_cast<uint32_t>(state.exposure * 1000), static_cast<uint32_t>(std::max(offset, 0))};
}

} // namespace sensor
