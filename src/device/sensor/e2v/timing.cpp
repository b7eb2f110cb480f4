// The times of an e2v sensor. A line lasts a number of units, each 16 periods of the chip's own clock.
#include "device/sensor/e2v/e2v.h"
#include <cmath>

namespace sensor {

using namespace e2v;

namespace {

// In lines. It caps both the normal and the long exposures, and fits the 16 bits of exposureLines.
constexpr int maxShutter = 65534;
constexpr uint32_t usualClocks = 86,
                   maxClock = 128; // MHz: the highest one, and that with Prop::ExtendedClocks

} // namespace

// The board's kind picks the highest clock, then binning or a partial readout may replace it by
// another. Boards that list their clocks also get each value from the lowest to the highest.
Clocks E2vSensor::PixelClocks() const
{
    const BoardFacts &facts = board.Facts();
    const auto &all = row->maxClocks;
    const bool listed = facts.ListsClocks();
    Clocks clocks{row->minClock, 0, facts.StartsFast() ? 84u : 24u, listed ? 0u : 1u};
    if (state.partial) clocks.standard = facts.IsNetwork() ? row->partialClockOnNetwork : row->partialClock;
    if (facts.IsNetwork()) {
        // The order matters: a newer network board uses its own limits even with a twin sensor.
        const E2vModel::MaxClocks &max = facts.Kind().newerNetwork                       ? all.newer
                                         : IsTwin()                                      ? all.twin
                                         : facts.type == devicedriver::firstNetworkBoard ? all.first
                                                                                         : all.older;
        clocks.max = onChip.binning.bits ? max.binned : state.partial ? max.partial : max.plain;
    } else if (facts.IsUsb() && listed) {
        clocks.max = Is(Prop::ExtendedClocks) ? maxClock : all.listed;
    } else if (facts.IsUsb()) {
        constexpr double link = 35; // MHz that it can carry of whole lines
        clocks.max = facts.fullRateLink ? all.usbFullRate : all.usb;
        // A scaler that shrinks the image leaves less to carry, so the link allows a higher clock:
        // a factor of 1.5 gives 35 * 1.5 = 52.5, cut to 52 MHz. With binning on the chip this
        // limit is left out.
        if (!onChip.binning.bits)
            clocks.max = std::min(clocks.max, static_cast<uint32_t>(link * state.scaler.factor));
    }
    // Still 0 if the board is neither a network nor a USB one, or if the table has no clock for
    // this combination.
    Require(clocks.max != 0, error::invalidCameraType);
    // The step may change with the clock reached, and it must be above 0 for the loop to end.
    for (uint32_t mhz = clocks.min; listed && mhz <= clocks.max; mhz += facts.ClockStep(mhz))
        clocks.list.push_back(mhz);
    return clocks;
}

double E2vSensor::DefaultFrameRate() const
{
    const BoardFacts &facts = board.Facts();
    return facts.StartsFast() ? 25 : facts.Kind().startsSlow ? row->rateOnSlowBoards : 15;
}

// A model whose fast.mhz is 0 has no other pace, so it stays at the normal one even with
// ExtendedClocks.
const E2vModel::Pace &E2vSensor::Pace() const
{
    return !Is(Prop::ExtendedClocks) || row->fast.mhz == 0 ? row->normal
           : state.clockMHz > usualClocks                  ? row->fastest
                                                           : row->fast;
}

// A line lasts long enough for the board to take it, and for the chip to convert it.
int E2vSensor::LineUnits() const
{
    const E2vModel::Pace &pace = Pace();
    const int width =
        model.type.width + (onChip.binning.bits ? 4 : 2) + (Is(Prop::HotPixelCorrection) ? 4 : 0);
    // Both times count pairs of periods of the chip's clock. At equal pixel and chip clocks, a
    // width of 1282 takes 641 pairs, and 20 more, before the reserve is applied.
    const double taken = (pace.mhz * 0.5 * width / state.clockMHz + 20) * row->normal.reserve;
    const double converted =
        (2 * (row->pixelReset(*this) >> 8) + 4 + ((pace.converter >> 8) + 1064) * 0.5) * pace.reserve;
    const auto periods = static_cast<int>(std::max(taken, row->roundsUp ? std::ceil(converted) : converted));
    // Eight pairs make a unit of 16 periods, and a begun unit is dropped: 661 / 8 is 82.
    return periods / 8 + (Is(Prop::GainBoost) ? row->boostUnits : 0);
}

// An exposure counts the part of a line in steps, for which the chip has eight bits. So a step takes 1, 2, 4
// or 8 units.
int E2vSensor::DividerCode() const
{
    const int units = LineUnits();
    // The code is the power of two: 600 units give 2, so a step takes 4 units and the line has 150
    // steps. Lines of up to 2040 units stay within 255 steps this way.
    return (units > 255) + (units > 510) + (units > 1020);
}

// Extra blank lines for a slow scaler behind USB 2, needed only above a certain factor and clock.
// Hot pixel correction raises both thresholds and needs fewer lines.
int E2vSensor::ScalerBlank() const
{
    const bool corrects = Is(Prop::HotPixelCorrection);
    const double factor = state.scaler.factor;
    if (!row->slowScaler || board.Facts().Interface() != devicedriver::interface::usb2 ||
        factor <= (corrects ? 2.25 : 2) || state.clockMHz <= (corrects ? 80u : 70u))
        return 0;
    // Without the correction a factor of 2.125 gives 2 lines, 2.25 gives 3, 2.5 gives 5, 3 gives 6
    // and 4 gives 4. These factors are exact in binary, so they can be compared with ==.
    const int lines = (factor > 2.25 && factor < 4) + (factor == 2.5);
    return corrects ? lines
                    : lines + 4 - 2 * (factor == 2.125) - (factor == 2.25 || factor == 2.5) + (factor == 3);
}

LineTiming E2vSensor::Timing() const
{
    // In milliseconds: at 40 MHz, 100 units are 1600 periods or 0.04 ms.
    LineTiming timing{.line = LineUnits() * 16 / (Pace().mhz * 1000),
                      .height = LinesRead(),
                      .overheadLines = 9 + (IsNarrow() ? 2 : Pace().modeLines),
                      .minBlank = 8 + ScalerBlank(),
                      .blankRounding = LineTiming::nearest};
    const auto longest = static_cast<int>(std::lround(row->longestFrame / timing.line));
    // The longest frame, counted in lines, less the lines that are not blank.
    timing.maxBlank = std::min(longest - timing.height - timing.overheadLines, 65520);
    return timing;
}

// A partial readout has a fixed blank and leaves state.blank out of account.
int E2vSensor::Blank() const { return state.partial ? 7 : state.blank; }

// In a partial readout each of the short readouts takes one more line.
double E2vSensor::FrameTime() const { return Timing().FrameTime(Blank() + bool(state.partial)) * Readouts(); }

Range E2vSensor::FrameTimes() const
{
    Range times = Timing().FrameTimes();
    // Here the other settings fix the frame time, so the range shrinks to one value. FrameTime()
    // is in milliseconds, the range in seconds.
    if (state.partial || Is(Prop::LongExposure)) times.min = times.max = FrameTime() / 1000;
    return times;
}

// Empty if the model has no long exposures or the logarithmic response is neither off nor set by
// the exposure.
std::optional<Range> E2vSensor::LongExposures() const
{
    const double mode = state[Prop::LogMode];
    if (!row->longExposure || (mode != int{VX_LOG_RESPONSE_OFF} && mode != int{VX_LOG_RESPONSE_BY_EXPOSURE}))
        return {};
    const double line = Timing().line;
    return Range{Pace().shortest, std::min(line * maxShutter, longestExposure), line};
}

Range E2vSensor::Exposures() const
{
    // If long exposures are on but not possible in this mode, the normal range applies.
    if (const auto range = Is(Prop::LongExposure) ? LongExposures() : std::nullopt) return *range;
    const LineTiming timing = Timing();
    const int read = state.partial ? state.partial.lines + Margin(rows) : timing.height;
    // A normal exposure ends at least one line before the frame does: 1024 lines read, 11 of
    // overhead and a blank of 8 allow 1042 lines.
    const double longest = std::min(read + timing.overheadLines + Blank() - 1, maxShutter) * timing.line;
    return {Pace().shortest, row->longExposure ? std::min(longest, 1000.0) : longest, timing.line};
}

std::optional<Range> E2vSensor::FineExposures() const
{
    Range range = Exposures();
    range.step /= StepsOfLine();
    return range;
}

// Zero or a negative exposure asks for the longest one. The step of Exposures() is a whole line,
// hence the factor. The small addition below makes up for rounding: 999.996 steps become 1000
// instead of 999.
int E2vSensor::StepsFor(double exposure) const
{
    const Range range = Exposures();
    const double requested = exposure > 0 ? std::clamp(exposure, range.min, range.max) : range.max;
    const double steps = requested / range.step * StepsOfLine();
    // Parameter files hold only six digits of a time.
    return static_cast<int>(steps + std::min(steps * 5e-6, 0.5));
}

// A partial readout ignores the wish, since its blank is fixed.
void E2vSensor::ChooseFrameRate(double fps)
{
    if (!state.partial) state.blank = Timing().BlankFor(fps);
}

// Brings the dependent settings in line after a change. The order counts: the modes and windows
// determine the line and the height, these limit the blank, and the blank limits the exposure.
void E2vSensor::Derive()
{
    CheckModes();
    CheckWindows();
    const LineTiming timing = Timing();
    const std::pair now(state.clockMHz, Is(Prop::HotPixelCorrection));
    // A new clock or a switch of the hot pixel correction changes the line time, so the blank is
    // chosen anew to keep the frame rate. Other changes keep the blank as far as its limits allow.
    if (std::exchange(state.blankFor, now) != now) ChooseFrameRate(state.frameRate);
    if (!state.partial) state.blank = std::clamp(state.blank, timing.minBlank, timing.maxBlank);
    state.exposure = NearestExposure(state.exposure);
    if (Is(Prop::LongExposure)) {
        const auto lines = static_cast<int>(std::lround(state.exposure / timing.line));
        // Stretches the frame to hold the exposure: 5000 lines, with 1024 read and 11 of overhead,
        // need a blank of 3965. maxBlank does not apply here.
        state.blank = std::max(lines - timing.height - timing.overheadLines, timing.minBlank);
    }
    // Computed back from the whole lines, so it is the rate really reached and not the one asked
    // for.
    state.frameRate = 1000 / FrameTime();
    DeriveAlternatingAreas();
}

void E2vSensor::AppendExposure(RegisterBatch &batch, uint32_t area, double exposure, int frames) const
{
    const int steps = StepsFor(exposure), ofLine = StepsOfLine();
    batch.Put(area + exposureLines, steps / ofLine);
    // The upper byte holds the frames less one, the lower one the rest of a line. With 164 steps
    // to a line, 1000 steps are 6 lines and 16 steps; 3 frames then give 0x210. StepsOfLine() must
    // not exceed 256, or the rest would run into the frames.
    batch.Put(area + exposureSteps, (frames - 1) << 8 | steps % ofLine);
}

Flash E2vSensor::GlobalFlash() const
{
    const LineTiming timing = Timing();
    // From here on all times are in microseconds.
    const double line = timing.line * 1000, frame = timing.FrameTime(Blank()) * 1000;
    const double lit =
        std::ceil(double(StepsFor(state.exposure)) / StepsOfLine()) * line; // begun lines count
    // Negative times become 0 before they turn into unsigned numbers. The offset counts only with
    // a trigger.
    const auto flash = [this](double delay, double duration, double offset) {
        return Flash{static_cast<int32_t>(std::max(delay, 0.0)),
                     static_cast<uint32_t>(std::max(duration, 0.0)),
                     state.triggered ? static_cast<uint32_t>(offset) : 0};
    };
    if (!IsShutterGlobal()) {
        const double readout = line * onChip.area.Height();
        // With a rolling shutter all rows are lit together only once the exposure outlasts the
        // readout. A shorter one has no such moment, so the flash is refused, though the offset is
        // still given.
        if (lit < readout) return {.offset = flash(0, 0, 10 * line).offset, .refusal = error::unspecified};
        // The flash fills just the common time: 25000 lit and 20000 of readout leave 5000.
        return flash(readout + (state.triggered ? 0 : frame - lit), lit - readout, 10 * line);
    }
    const auto &[lines, less, lead, leadLines] = row->flash;
    if (state.triggered) return flash(0, lit, lines * line - less);
    // Without a trigger the delay is counted back from the end of the frame. A model with a lead
    // gets the exact exposure as duration, the others the begun lines.
    return flash(frame - lit - leadLines * line - lead, lead > 0 ? state.exposure * 1000 : lit, 0);
}

} // namespace sensor
