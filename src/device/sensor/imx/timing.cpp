// Pixel clocks and the timing of a frame. A frame and its exposure are counted in whole lines; seconds and
// milliseconds exist only towards the application.
#include "device/renderer/colormodes.h"
#include "device/sensor/imx/imx.h"
#include <algorithm>
#include <cmath>
#include <ranges>

namespace sensor {

using namespace imx;

namespace {

constexpr int longestFrame = 0xFFFFF; // lines
constexpr double shortestFrameUs = 1e6 / 3250;
constexpr int untimedClocks = 12; // clocks of a line that the board's line timer doesn't count

// For the flash of a global shutter without a trigger, in lines. It has no delay if the shutter opens before
// line earliestDelayed. On newer network boards it begins later by networkLag.
constexpr double earliestDelayed = 22, networkLag = 8.6146;

// The nearest whole number of lines that the registers can hold.
int WholeLines(double lines)
{
    return static_cast<int>(std::lround(std::clamp<double>(lines, 0, longestFrame)));
}

} // namespace

// ---- Pixel clocks

template <class Value> Value ImxSensor::ByLink(Value slow, Value network, Value fast) const
{
    const BoardFacts &facts = board.Facts();
    return facts.IsNetwork() ? network : facts.IsUsb() && !facts.fullRateLink ? slow : fast;
}

uint32_t ImxSensor::StandardClock() const
{
    const BoardFacts &facts = board.Facts();
    const auto &clock = row.clock;
    return ByLink(clock.slow, clock.network,
                  clock.fastIfExtended && !facts.extendedLogic ? clock.slow : clock.fast);
}

uint32_t ImxSensor::HighestClock() const
{
    const uint32_t mode = board.ColorMode();
    const int bits = formats::ModeOf(mode).SampleBits();
    const auto &limit = row.networkLimit;
    const uint16_t network = bits == 10               ? limit.tenBits
                             : bits >= 12             ? limit.twelveBits
                             : formats::IsPlain(mode) ? limit.plain
                                                      : limit.other;
    return ByLink(row.slowLimit, network, row.fastLimit);
}

bool ImxSensor::IsOffered(const Clock &clock) const
{
    const BoardFacts &facts = board.Facts();
    const uint32_t mode = board.ColorMode();
    if (clock.mhz > HighestClock() || (clock.rate > 1 && board.ConvertsInCamera()) ||
        (clock.rate > 2 && !formats::IsPlain(mode)))
        return false;
    if (clock.kind == Clock::extended) return Is(Prop::ExtendedClocks);
    if (clock.kind != Clock::intermediate || !facts.IsNetwork()) return true;
    return Is(Prop::LongExposure) && std::ranges::count(row.longExposureClocks, clock.mhz);
}

// USB cameras have only the usual clocks, as have network cameras whose link can't carry more.
bool ImxSensor::HasExtendedClocks() const
{
    return board.Facts().IsNetwork() &&
           std::ranges::any_of(std::views::values(AllClocks()), [this](const Clock &clock) {
               return clock.kind == Clock::extended && clock.mhz <= HighestClock();
           });
}

// In some colour modes all clocks of the depth are too fast for a network camera. It then has the slowest one
// of the chip's own.
std::vector<Clock> ImxSensor::OfferedClocks() const
{
    const auto all = std::views::values(AllClocks());
    std::vector<Clock> offered;
    std::ranges::copy_if(all, std::back_inserter(offered), [this](const Clock &c) { return IsOffered(c); });
    if (offered.empty()) offered = {*std::ranges::find(all, Clock::native, &Clock::kind)};
    return offered;
}

Clocks ImxSensor::PixelClocks() const
{
    std::vector<uint32_t> list;
    for (const Clock &clock : OfferedClocks()) list.push_back(clock.mhz);
    return Clocks::Of(std::move(list), StandardClock());
}

// The nearest clock on offer that needs no faster link than the present clock.
Clock ImxSensor::NearestClock(uint32_t mhz) const
{
    std::vector<Clock> offered = OfferedClocks();
    const Clock slowest = offered.front();
    if (state.clock.rate)
        std::erase_if(offered, [this](const Clock &clock) { return clock.rate > state.clock.rate; });
    const auto distance = [mhz](const Clock &clock) { return std::abs(int(clock.mhz) - int(mhz)); };
    return offered.empty() ? slowest : *std::ranges::min_element(offered, {}, distance);
}

// A clock that an application chooses may need a faster link than the present one. If the present clock is no
// longer on offer, its substitute may not.
void ImxSensor::DeriveClock()
{
    DeriveDepth();
    if (state.clockMHz != state.clock.mhz) state.clock.rate = 0;
    state.clock = NearestClock(state.clockMHz);
    state.clockMHz = state.clock.mhz;
}

void ImxSensor::OnColorMode()
{
    if (!IsOffered(state.clock) || state.partial) Reprogram([] {});
}

uint32_t ImxSensor::Converters(uint32_t colorMode, uint32_t mask) const
{
    const uint8_t rate = state.clock.rate;
    const bool raw = formats::LayoutOf(colorMode).raw;
    if (!formats::IsPlain(colorMode) && rate > (board.Facts().IsNetwork() ? 1 : 2)) return 0;
    if (!raw && IsColor() && onChip.area.Height() == 2) return 0;
    return !raw && rate > 1 ? mask & ~uint32_t{VX_CONVERTER_HARDWARE} : mask;
}

// ---- Lines

int ImxSensor::ToLines(double ms) const { return WholeLines((ms - map.exposureOffset) * 1000 / LineUs()); }

int ImxSensor::OverheadLines() const
{
    const auto &overhead = row.overhead;
    int lines = state.partial.mode                    ? overhead.partial
                : state.areas.active                  ? overhead.areas
                : state.clock.kind == Clock::extended ? overhead.extended
                                                      : overhead.normal;
    constexpr double pauseUs = 310; // of network cameras, between frames of a rolling shutter
    if (!model.globalShutter && board.Facts().IsNetwork())
        lines += static_cast<int>(std::lround(pauseUs / LineUs()));
    return lines;
}

int ImxSensor::ReadoutLines() const
{
    if (!state.partial) return OverheadLines() + onChip.area.Height();
    return OverheadLines() + std::max(state.partial.lines, model.globalShutter ? 0 : MinHeight());
}

// How many lines of a frame can't be exposure.
int ImxSensor::MarginLines() const
{
    const Margin &margin = !IsTriggered()            ? row.free
                           : state.partial           ? row.partial
                           : Is(Prop::GlobalShutter) ? row.globalReset
                                                     : row.triggered;
    return margin.lines + (margin.readout ? ReadoutLines() : 0);
}

std::pair<int, int> ImxSensor::ExposureLines(bool longExposure) const
{
    const int frame = state.partial   ? ReadoutLines()
                      : !longExposure ? timing.period
                                      : longestFrame - (model.globalShutter ? 0 : ReadoutLines());
    const double longestMs = longExposure ? row.longestLongExposure : row.longestExposure;
    const int limit = state.options & anyExposure
                          ? longestFrame
                          : static_cast<int>((longestMs - map.exposureOffset) * 1000 / LineUs());
    const int min = longExposure && row.longExposureOutlastsReadout ? ReadoutLines() - 1 : 1;
    return {min, std::max(std::min(frame - MarginLines(), limit), min)};
}

// ---- The ranges that applications are told

Range ImxSensor::FrameTimes() const
{
    const double line = LineUs() / 1e6;
    const int readout = ReadoutLines();
    const auto fixed = [line](int lines) { return Range{lines * line, lines * line, line}; };
    if (state.partial) {
        // With some sensors each readout waits for the end of the exposure.
        const bool waits = IsTriggered() && row.triggered.readout;
        return fixed(Readouts() * readout * (waits ? 2 : 1));
    }
    if (Is(Prop::LongExposure)) {
        int lines = std::clamp(ToLines(state.exposure) + MarginLines(), readout, longestFrame);
        if (state[Prop::LongExposureRate] > 0) {
            const double requested = 1 / state[Prop::LongExposureRate] / line;
            lines = std::max(lines, WholeLines(requested));
        }
        return fixed(lines);
    }
    const int triggered = !IsTriggered() ? 0 : row.triggered.readout ? readout : row.triggerOverhead;
    const bool any = state.options & anyFrameTime;
    const int shortest = any && model.globalShutter ? 0 : static_cast<int>(shortestFrameUs / LineUs()) + 1;
    const double longest = any ? longestFrame * line : std::min(longestFrame * line, row.longestFrame);
    return {std::max(readout + triggered, shortest) * line, longest, line};
}

double ImxSensor::DefaultFrameRate() const
{
    return ByLink(row.frameRate.slow, row.frameRate.network, row.frameRate.fast);
}

void ImxSensor::ChooseFrameRate(double fps)
{
    const Range times = FrameTimes();
    const double slowest = 1 / times.max, fastest = 1 / times.min;
    if (slowest >= fastest) return;
    fps = std::clamp(fps, slowest, fastest);
    state.ratePosition = (fps - slowest) / (fastest - slowest);
    if (Is(Prop::FixedFrameLength)) state.fixedFrameLength = WholeLines(1e6 / fps / LineUs());
}

Range ImxSensor::Exposures() const
{
    const auto [min, max] = ExposureLines(Is(Prop::LongExposure));
    return {ToMs(min), ToMs(max), LineUs() / 1000};
}

std::optional<Range> ImxSensor::LongExposures() const
{
    if (state.partial) return {};
    const auto [min, max] = ExposureLines(true);
    return Range{ToMs(min), ToMs(max), LineUs() / 1000};
}

// ---- The frame

// Without long exposure the frame rate keeps its place in the range that the settings leave, and the exposure
// is cut to the frame. With long exposure the frame gets as long as the exposure needs.
void ImxSensor::Derive()
{
    CheckExclusions();
    if (Is(Prop::FixedFrameLength) != (state.fixedFrameLength != 0))
        state.fixedFrameLength = state.fixedFrameLength ? 0 : timing.period;
    const auto expose = [this] {
        const auto [min, max] = ExposureLines(Is(Prop::LongExposure));
        const bool fits = state.exposure > 0 && state.exposure < ToMs(max);
        timing.exposure = fits ? std::max(ToLines(state.exposure), min) : max;
        state.exposure = ToMs(timing.exposure);
    };
    if (Is(Prop::LongExposure)) expose();
    const Range times = FrameTimes();
    const double slowest = 1 / times.max, fastest = 1 / times.min;
    const double frameTime = state.fixedFrameLength
                                 ? std::clamp(state.fixedFrameLength * times.step, times.min, times.max)
                                 : 1 / (slowest + (fastest - slowest) * state.ratePosition);
    timing.period = WholeLines(frameTime / Readouts() / times.step);
    state.frameRate = 1e6 / (timing.period * Readouts() * LineUs());
    if (!Is(Prop::LongExposure)) expose();

    // A triggered rolling shutter exposes and then waits for the next trigger.
    const int exposed = std::max(timing.exposure + row.free.lines, ReadoutLines() + map.window.extraLines);
    timing.frame = model.globalShutter || !IsTriggered() ? timing.period : exposed;
    timing.shutter = timing.frame - timing.exposure - map.linesToExposure;
}

void ImxSensor::WriteTiming(RegisterBatch batch)
{
    if (map.gainBoost.address) chip.SetBits(map.gainBoost.address, map.gainBoost.bits, Is(Prop::GainBoost));

    const bool waits = IsTriggered() && !IsSoftwareTriggered();
    const int exposure = timing.frame - timing.shutter;
    int rest = timing.period - exposure;
    if (waits && !state.partial) rest = std::max(ReadoutLines() + generation.timerLines - exposure, 0);
    if (Is(Prop::GlobalShutter)) rest = std::max(rest, ReadoutLines());
    rest = std::max<int>(rest, row.minTimer);

    batch.WriteTimer(frameTimer, timing.frame - 1);
    batch.WriteTimer(lineTimer, state.clock.line - untimedClocks);
    batch.WriteTimer(exposureTimer, generation.timesExposure ? 1 : exposure);
    batch.WriteTimer(restTimer, generation.timesExposure ? timing.period : rest + 1);
    batch.Write(map.shutter, timing.shutter, 3);
    if (map.exposure) batch.Write(map.exposure, exposure, 3);
    if (state.options & writesFrameLength && map.frameLength) batch.Write(map.frameLength, timing.frame, 3);
    AppendSignal(batch);
    if (chip.Holds(batch)) return;

    const bool idle = !board.IsCapturing();
    if (IsRunning() && idle && waits) return Rewrite(); // no frame will come that could take the values over
    const bool standing = !IsRunning() || (IsTriggered() && idle);
    chip.Send(batch, standing ? Completion::AtOnce : Completion::BetweenFrames);
    if (Is(Prop::ShutterOption) && IsRunning() && IsTriggered() && (waits || idle)) RenewTrigger();
}

// The flash lasts for as long as all lines are exposed. Its offset is the time from the trigger to the
// exposure.
Flash ImxSensor::GlobalFlash() const
{
    const BoardFacts &facts = board.Facts();
    const double line = LineUs(), exposure = state.exposure * 1000;
    const auto flash = [](double delay, double duration, double offset) {
        const auto whole = [](double us) { return static_cast<uint32_t>(std::max(us, 0.0)); };
        return Flash{static_cast<int32_t>(delay), whole(duration), whole(offset)};
    };
    if (!model.globalShutter) {
        constexpr double minFlash = 40;
        const double offset = (IsTriggered() ? timing.shutter + row.flashLines : row.freeFlashLines) * line;
        const double delay = Is(Prop::GlobalShutter) ? minFlash - offset : onChip.area.Height() * line;
        const double duration = Is(Prop::GlobalShutter) ? exposure : exposure - delay;
        return duration < minFlash ? flash(0, 0, offset) : flash(delay, duration, offset);
    }
    double offset = IsTriggered() ? row.flashLines * line
                                  : (std::max<double>(timing.shutter - earliestDelayed, 0) - 0.5) * line;
    if (generation.flashLags && !IsTriggered() && facts.Kind().newerNetwork)
        offset = std::trunc(offset) + std::trunc(networkLag * line);
    if (!generation.flashLeads || !facts.Kind().flashLeads) return flash(0, exposure, offset);
    // On these boards the flash has to begin a little earlier, depending on the clock.
    constexpr double early[2][3] = {{0, 20, 30}, {20, 30, 35}};
    const bool twelveBits = state.clock.depth == VX_BIT_DEPTH_12;
    const int range = (state.clockMHz > (twelveBits ? 25 : 30)) + (state.clockMHz > (twelveBits ? 49 : 59));
    return flash(0, exposure + 40, offset - early[IsTriggered()][range]);
}

} // namespace sensor
