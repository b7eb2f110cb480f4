// Clock, frame, exposure and flash of the MT9J001.
#include "chips/mt9j001.h"
#include "device/sensor/micron/mt9j001.h"
#include "oslib/time.h"
#include <algorithm>
#include <cmath>

namespace sensor {

using namespace chips::mt9j001;

namespace {

constexpr uint32_t minClock = 5, maxClock = 100; // MHz

// From the board's 24 MHz the chip makes two clocks: the pixel clock, and one of twice that to read its
// pixels.
struct Pll {
    uint32_t upTo;                                         // pixel clock, MHz
    uint32_t inputDivider, perMHz;                         // perMHz * pixel clock is the multiplier
    uint32_t readSystem, readPixel, sendSystem, sendPixel; // dividers for the two clocks
};
// clang-format off
constexpr Pll plls[] = {
    {  9, 3, 10, 8, 5, 8, 10},
    { 15, 3,  5, 4, 5, 4, 10},
    { 23, 4,  4, 4, 3, 2, 12},
    { 34, 3,  2, 4, 2, 2,  8},
    { 50, 4,  2, 2, 3, 1, 12},
    { 96, 3,  1, 2, 2, 1,  8},
    {100, 6,  1, 1, 2, 1,  4},
};
// clang-format on

// The more the scaler shrinks the picture, the less the link has to carry.
uint32_t MaxClockOnUsb(double scale)
{
    // Scales in 16ths; each allows 1 MHz more.
    constexpr int steps[] = {17, 18, 20, 21, 22, 24, 25, 26, 28, 29, 30, 32};
    const auto sixteenths = static_cast<int>(16 * scale);
    if (sixteenths > 40) return 80;
    return 36 + static_cast<uint32_t>(std::ranges::upper_bound(steps, sixteenths) - std::begin(steps));
}

} // namespace

// ---- The clock

Clocks Mt9j001::PixelClocks() const
{
    const BoardFacts &facts = board.Facts();
    Require(std::ranges::count(micron::firstBoards, facts.type) != 0, error::invalidCameraType);
    const uint32_t max = facts.IsUsb()                  ? MaxClockOnUsb(state.scaler.factor)
                         : HasGlobalShutter()           ? 68
                         : onChip.binning.FactorX() > 1 ? maxClock
                                                        : 90;
    return {.min = minClock, .max = max, .standard = 24, .unlocked = clockUnlocked ? maxClock : 0};
}

void Mt9j001::WriteClock()
{
    constexpr uint32_t slewSteps[] = {15, 30, 60, 80, 95}; // MHz from which the outputs need steeper edges
    const uint32_t mhz = state.clockMHz;
    const Pll &pll = *std::ranges::lower_bound(plls, mhz, {}, &Pll::upTo);
    const auto slew =
        2 + static_cast<uint32_t>(std::ranges::upper_bound(slewSteps, mhz) - std::begin(slewSteps));
    RegisterBatch batch;
    batch.Write(inputDivider, pll.inputDivider, 2);
    batch.Write(multiplier, pll.perMHz * mhz, 2);
    batch.Write(systemDivider, pll.readSystem, 2);
    batch.Write(linkSystemDivider, pll.sendSystem, 2);
    batch.Write(pixelDivider, pll.readPixel, 2);
    batch.Write(linkPixelDivider, pll.sendPixel, 2);
    batch.Write(0x3016, 0x0101, 2, 0x0303);
    batch.Write(outputControl, slew << 13 | slew << 10, 2, 0xFC00);
    if (chip.Holds(batch)) return;
    WriteHeld(batch);
    oslib::Sleep(30); // until the clock is steady
}

// ---- Frame and exposure

Rect Mt9j001::BeforeScaler(const Rect &area) const
{
    const double scale = state.scaler.factor;
    if (scale == 1) return area;
    const auto place = [=](int value) { return static_cast<int>(value * scale + 0.5); };
    const auto size = [=](int value) { return static_cast<int>(std::ceil((value + 1) * scale)); };
    return RectOf(place(area.left), place(area.top), size(area.Width()), size(area.Height()));
}

int Mt9j001::LineLength(int width) const
{
    const int factor = onChip.Factors().width;
    const int min = factor > 1 ? 3264 : 1648, blank = factor > 1 ? 2082 : 1134;
    const int length = std::max({min, blank + width / (2 * factor) + 1, 2 * (width + 2) + 94});
    return factor == 4 ? length * 5 / 8 : length;
}

LineTiming Mt9j001::Timing() const
{
    const Rect window = BeforeScaler(onChip.area);
    const Size margins = Margins();
    const double clock = 1 / (state.clockMHz * 2000.0); // ms
    const double length = LineLength(window.Width());
    // Clocks of an exposure besides its lines.
    const double overhead = onChip.Factors().width > 1 ? 2278 : 1166;
    const auto blank = [&](int lines) { // a frame has to last as long as one with the margins would
        const double frame =
            (window.Height() + margins.height + lines) * 1.0 * LineLength(window.Width() + margins.width);
        return static_cast<int>(frame / length + 0.5) - window.Height();
    };
    return {.line = length * clock,
            .height = window.Height(),
            .minBlank = blank(onChip.subsampling.FactorY() > 1 ? 265 : 145),
            .maxBlank = blank(16000),
            .minShutter = 3,
            .maxShutter = static_cast<int>(window.Height() + state.blank - 0.5 - overhead / length),
            .offset = overhead * clock,
            .blankRounding = LineTiming::nearest,
            .shutterRounding = LineTiming::nearest};
}

void Mt9j001::ChooseFrameRate(double fps)
{
    state.blank = Timing().BlankFor(fps);
    state.blankedFor = state.scaler;
}

// A new area or clock keeps the blanking, a new scale the frame rate.
void Mt9j001::Derive()
{
    Require(state.automaticBlackLevel);
    if (state.blankedFor != state.scaler) ChooseFrameRate(state.frameRate);
    const LineTiming frame = Timing();
    state.blank = std::clamp(state.blank, frame.minBlank, frame.maxBlank);
    state.frameRate = 1000 / frame.FrameTime(state.blank);
    state.shutter = Timing().ShutterFor(state.exposure); // the new blanking limits it
    state.exposure = frame.Exposure(state.shutter);
}

void Mt9j001::AppendTime(RegisterBatch &batch) const
{
    const Rect window = BeforeScaler(onChip.area);
    batch.Write(lineLength, static_cast<uint32_t>(LineLength(window.Width())), 2);
    batch.Write(frameLength, static_cast<uint32_t>(window.Height() + state.blank), 2);
    batch.Write(shutterRows, static_cast<uint32_t>(state.shutter), 2);

    // With a global shutter a timer begins and ends the exposure.
    const double ticksPerMs = state.clockMHz * 2000.0 / 32;
    const auto begin = static_cast<uint32_t>(0.05 * ticksPerMs + 0.5);
    const auto end = static_cast<uint32_t>(state.exposure * ticksPerMs + begin + 0.5);
    batch.Write(timerStart, begin, 2);
    batch.Write(timerEndHigh, end >> 16, 2);
    batch.Write(timerEndLow, end & 0xFFFF, 2);
}

// ---- Global shutter and flash

// For a global shutter the board has to start the chip's timer. All types of network boards can do that,
// except the oldest one.
bool Mt9j001::HasGlobalShutter() const { return board.Facts().type > devicedriver::firstNetworkBoard; }

std::optional<PropRange> Mt9j001::RangeOf(Prop prop) const
{
    return RangeIf(prop == Prop::GlobalShutter && HasGlobalShutter());
}

TriggerTimes Mt9j001::TriggerTiming() const
{
    return {.lead = HasGlobalShutter()
                        ? static_cast<uint32_t>(2 * LineLength(onChip.area.Width())) / state.clockMHz
                        : 0};
}

Flash Mt9j001::GlobalFlash() const
{
    const LineTiming timing = Timing();
    const auto flash = [](double delay, double duration) {
        return Flash{static_cast<int32_t>(1000 * delay + 0.5), static_cast<uint32_t>(1000 * duration + 0.5)};
    };
    if (state.triggered && Is(Prop::GlobalShutter)) return flash(timing.line + 0.05, state.exposure);
    const double skew = (timing.height - 1) * timing.line, together = state.exposure - skew;
    if (together < timing.line) return {.refusal = error::unspecified};
    return flash(state.triggered ? 2 * timing.line + skew : timing.FrameTime(state.blank) - together,
                 together);
}

} // namespace sensor
