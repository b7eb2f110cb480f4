// Pixel clock, frame, exposure and flash of the Aptina 1590.
#include "device/sensor/aptina/aptina.h"
#include <algorithm>
#include <cmath>

namespace sensor {

using namespace aptina;

namespace {

// Limits the frame, and through LineLength also the length of a line, which stays one below it.
constexpr int maxLines = 65534;

} // namespace

// ---- Pixel clocks

std::vector<Clock> AptinaSensor::Offered() const
{
    // The clocks on offer depend on the colour mode, which is why OnColorMode has to compare
    // again. On the LVDS link a board that converts in the camera gets only rate 1, plain modes go
    // up to 4 and all others up to 2.
    const uint32_t mode = board.ColorMode();
    if (mipi) return MipiClocks(formats::ModeOf(mode).SampleBits() > 8 ? 10 : 8);
    const uint8_t highestRate = board.ConvertsInCamera() ? 1 : formats::IsPlain(mode) ? 4 : 2;
    return LvdsClocks(state[Prop::BitDepth] == int{VX_BIT_DEPTH_12} ? 12 : 10, state.clockOptions,
                      highestRate);
}

Clocks AptinaSensor::PixelClocks() const
{
    std::vector<uint32_t> offered;
    for (const Clock &clock : Offered()) offered.push_back(clock.mhz);
    return Clocks::Of(std::move(offered), 144);
}

Clock AptinaSensor::NearestClock() const
{
    const std::vector<Clock> clocks = Offered();
    // Nearest has to return one of the offered frequencies, as the result of the search is used
    // without a check for the end.
    return *std::ranges::find(clocks, PixelClocks().Nearest(state.clockMHz), &Clock::mhz);
}

void AptinaSensor::DeriveClock()
{
    Require(state[Prop::BitDepth] != int{VX_BIT_DEPTH_12} || extended, error::notSupported);
    // The setting is overwritten with the frequency in use, so that callers read back what they
    // really got.
    state.clock = NearestClock();
    state.clockMHz = state.clock.mhz;
}

void AptinaSensor::OnColorMode()
{
    // Compares whole clocks, so a change of depth or lanes at the same frequency counts too. The
    // edit is empty because no setting changes, only what is derived from them.
    if (NearestClock() != state.clock) Reprogram([] {});
}

uint32_t AptinaSensor::Converters(uint32_t colorMode, uint32_t mask) const
{
    // Above rate 2 only plain modes work, and 0 tells that no converter is left. At rate 2 raw
    // modes keep the whole mask, while the others lose the hardware converter.
    if (state.clock.rate > 2 && !formats::IsPlain(colorMode)) return 0;
    const bool raw = formats::LayoutOf(colorMode).raw;
    return !raw && state.clock.rate > 1 ? mask & ~uint32_t{VX_CONVERTER_HARDWARE} : mask;
}

// ---- Lines

// Reads the chip's limits again, as they may follow its clock.
void AptinaSensor::ReadLimits()
{
    // Until this has run, limits is empty: LineLength and Timing use defaults, and Derive leaves
    // the timing alone.
    const auto read = [this](uint16_t address) { return static_cast<int>(chip->Read(address)); };
    limits = TimingLimits{read(at::minLine), read(at::lineOverhead), read(at::minBlank) + 1};
}

// The length of a line, in pixel clocks.
int AptinaSensor::LineLength() const
{
    const Clock &clock = state.clock;
    // This mode has one fixed length, whatever the area and the chip's limits.
    if (mipi && clock.bits == 10) return 9212;
    const TimingLimits reported = limits.value_or(TimingLimits());
    const int factor = onChip.Factors().width;
    int length = std::max(reported.lineOverhead + onChip.area.Width() / factor, reported.minLine);
    if (factor == 1) length += state.lineMargin;
    length = std::max(length, factor > 1 && clock.lanes == 8 && clock.bits == 10 ? 4000 : 4760);
    // A MIPI line also has to hold the area and 47 clocks more. For a width of 4912 at 260 MHz
    // that is 4959 + 200 = 5159, unless the steps above already gave more than 4959.
    if (mipi) length = std::max(length, onChip.area.Width() + 47) + (clock.mhz >= 260 ? 200 : 0);
    return std::min(length, maxLines - 1);
}

// The timing without long exposure.
LineTiming AptinaSensor::Timing() const
{
    // In ms, as mhz * 1000 clocks pass in each. 4760 clocks at 144 MHz take 0.033 ms, so 30252
    // lines fit into a second; an area of 3000 lines then leaves at most 27252 blank ones.
    const double line = LineLength() / (1000.0 * state.clock.mhz);
    const int height = onChip.area.Height(), min = limits.value_or(TimingLimits()).minBlank;
    const int inOneSecond = static_cast<int>(std::lround(1000 / line));
    const bool reduced = onChip.binning.bits || onChip.subsampling.bits;
    // The exposure must end before the frame does, by one line, or by three with a vertical factor
    // of 2. The longest shutter also counts state.blank, so the result is outdated once that
    // changes.
    const int unexposed = reduced ? onChip.Factors().height + 1 : 1;
    return {.line = line,
            .height = height,
            .minBlank = min,
            .maxBlank = std::max(std::min(inOneSecond, maxLines) - height, min),
            .minShutter = state.triggered && reduced && state.clock.lanes == 8 ? 5 : 1,
            .maxShutter = height + state.blank - unexposed,
            .blankRounding = LineTiming::nearest,
            .shutterRounding = LineTiming::nearest};
}

// The frame time with long exposure, in s: the exposure, and with a trigger the readout after it.
double AptinaSensor::LongFrameTime() const
{
    const int readout = state.triggered ? onChip.area.Height() + 28 + state.lineMargin : 0;
    return double(state.shutter + readout) * state.line / (1e6 * state.clock.mhz);
}

Range AptinaSensor::FrameTimes() const
{
    // With long exposure the frame time follows from the exposure, so the range is a single value.
    if (Is(Prop::LongExposure)) return {LongFrameTime(), LongFrameTime(), 0};
    Range times = Timing().FrameTimes();
    // In seconds: a frame lasts at most one second or maxLines lines, but the shortest time wins
    // if it is longer than that.
    times.max = std::max(std::min(maxLines * times.step, 1.0), times.min);
    return times;
}

Range AptinaSensor::Exposures() const
{
    return Is(Prop::LongExposure) && longExposures ? *LongExposures() : Timing().Exposures();
}

// For long exposures the lines get longer, and the frame has as many more of them, up to what the registers
// hold.
std::optional<Range> AptinaSensor::LongExposures() const
{
    if (!longExposures) return {};
    const double line = LineLength(), perMs = 1000.0 * state.clock.mhz;
    // An exposure is line * (line + 2) clocks, as in DeriveLongExposure. A line of 4760 at 144 MHz
    // gives at least 157.4 ms. One clock more per line adds about 2 * line clocks, hence the step.
    const double min = line * (line + 2);
    return Range{min / perMs, std::max(65535.0 * 65532, min) / perMs, 2 * line / perMs};
}

void AptinaSensor::OnPropSet(Prop prop)
{
    // Starts with the shortest long exposure, because DeriveLongExposure takes 0 as a wish for the
    // longest.
    if (prop == Prop::LongExposure && longExposures) state.exposure = Is(prop) ? LongExposures()->min : 0;
}

void AptinaSensor::ChooseFrameRate(double fps)
{
    state.frameRate = fps;
    // Forgets the size last timed, so that Derive works out the blanking from the new rate and
    // doesn't keep the old one.
    state.timed = {};
}

void AptinaSensor::Derive()
{
    Require(!Is(Prop::LongExposure) || !Is(Prop::GlobalShutter), error::notSupported);
    DeriveTestColor();
    if (!limits) return;
    // Remembers the new size and fetches the one of the last run, which decides below whether the
    // blanking stays.
    const Size size{onChip.area.Width(), onChip.area.Height()}, before = std::exchange(state.timed, size);
    if (Is(Prop::LongExposure)) return DeriveLongExposure();

    // With an area of another size, boards with extended logic keep the frame rate, all others the blanking.
    LineTiming timing = Timing();
    const bool keepsBlank = !extended && before != Size() && before != size;
    state.blank = keepsBlank ? std::clamp(state.blank, timing.minBlank, timing.maxBlank)
                             : timing.BlankFor(state.frameRate);
    // Needed a second time, since the longest shutter depends on the blanking just set.
    timing = Timing();
    state.line = LineLength();
    state.shutter = timing.ShutterFor(state.exposure);
    // Rate and exposure become what whole lines really give, so the settings may differ slightly
    // from the request.
    state.frameRate = 1000 / timing.FrameTime(state.blank);
    state.exposure = timing.Exposure(state.shutter);
}

void AptinaSensor::DeriveLongExposure()
{
    const Range range = Exposures();
    const double requested =
        state.exposure > 0 ? std::clamp(state.exposure, range.min, range.max) : range.max;
    const double perMs = 1000.0 * state.clock.mhz;
    state.blank = limits->minBlank;
    // Line and shutter grow together. 200 ms at 144 MHz are 28,800,000 clocks, whose root gives a
    // line of 5366 and a shutter of 5368, so 200.03 ms. The longest exposure gives 65533 and
    // 65535, which just fits 16 bits.
    state.line = static_cast<int>(std::sqrt(requested * perMs));
    state.shutter = state.line + 2;
    state.exposure = double(state.line) * state.shutter / perMs;
    // Comes last, as LongFrameTime reads the line and the shutter set above.
    state.frameRate = 1 / LongFrameTime();
}

void AptinaSensor::AppendTiming(RegisterBatch &batch) const
{
    // The chip is set to its longest frame, which the next trigger cuts short.
    const bool waits = extended && state.triggered && !Is(Prop::LongExposure);
    batch.Put(at::frameLength, onChip.area.Height() + (waits ? Timing().maxBlank : state.blank));
    batch.Put(at::lineLength, state.line);
    batch.Put(at::shutter, state.shutter);
    if (!extended) return;
    // Counts units of 1024 pixel clocks: 10 ms at 144 MHz give 36 * 10 * 1000 / 256 = 1406. The
    // count is split into 16 low and 8 high bits.
    const auto count = static_cast<uint32_t>(state.clock.mhz / 4.0 * state.exposure * 1000 / 256);
    batch.Write(at::globalExposureLow, count & 0xFFFF);
    batch.Write(at::globalExposureHigh, count >> 16 & 0xFF);
}

// ---- The flash

Flash AptinaSensor::GlobalFlash() const
{
    const double line = 1000 * Timing().line, clock = state.clock.mhz; // µs, MHz
    Flash flash;
    // Without a global shutter, all lines are exposed together only from the start of the last one
    // to the end of the first. A readout of 30,000 µs and an exposure of 50,000 µs give a delay of
    // 30,000 and a duration of 20,000.
    const auto readout = static_cast<uint32_t>(onChip.area.Height() * line);
    const auto exposure = static_cast<uint32_t>(1000 * state.exposure);
    if (state.triggered && Is(Prop::GlobalShutter))
        flash.duration = exposure;
    else if (extended && readout <= exposure)
        flash = {static_cast<int32_t>(readout), exposure - readout};
    if (mipi || !state.triggered) return flash;

    // A formula that fits measured delays.
    const double rows = 4.0 / onChip.Factors().height;
    // Replaces a delay set above, but keeps the duration. The 0.5 at the end rounds to the nearest
    // µs.
    flash.offset = static_cast<uint32_t>(line * (1.1437569 * rows + 66.060907) +
                                         clock * (0.0007296 * clock - 0.0687788 * rows - 0.3690773) +
                                         37.027143 * rows + 134.65586 + 0.5);
    return flash;
}

// Boards with the MIPI link leave the flash to the chip.
std::optional<FlashRanges> AptinaSensor::OwnFlashRanges() const
{
    if (!mipi) return {};
    return FlashRanges{.min = {.delay = 40}, .max = {.delay = 335'000}};
}

void AptinaSensor::OnFlash()
{
    if (mipi && IsRunning()) Write(Frames::KeepRunning);
}

void AptinaSensor::AppendFlash(RegisterBatch &batch) const
{
    constexpr uint32_t on = 0x2000, inverted = 0x80, timed = 0x10;
    if (!mipi) return;
    const auto [function, duration] = board.GetFlash();
    const bool low = function == VX_FLASH_TRIGGERED_LOW || function == VX_FLASH_FREE_RUN_LOW ||
                     function == VX_FLASH_STEADY_LOW;
    // One unit is 512 clocks of the lane, and the added 256 rounds to the nearest. A duration of
    // 1000 at a lane clock of 100 gives 195. The limit is what 16 bits hold.
    const double length = std::min((duration * state.clock.OfLane() + 256) / 512, 65535.0);
    batch.Write(at::flashLength, duration ? static_cast<uint32_t>(length) : 0x3FF);
    batch.Write(at::flash, (function ? on : 0) | (low ? inverted : 0) | (duration ? timed : 0), 1,
                on | inverted | timed);
}

} // namespace sensor
