/*
 * Holds what the National sensors share: clock limits, line timing, power-up and the wait when a
 * trigger is switched on. The figures come from the sensor's row, while the derived class supplies
 * SwitchClock, which UpdateClock calls only when the board's clock differs from the state's.
 * Derive fits the requested times to whole lines before anything is written.
 */
#include "device/sensor/national/national.h"
#include "chips/national.h"
#include "oslib/time.h"
#include <utility>

namespace sensor {
namespace {

constexpr AddressRange uncached[] = {{chips::national::update, chips::national::version}};
constexpr uint32_t minClock = 5, unlockedClock = 60; // MHz

} // namespace

constinit const Wiring NationalSensor::wiring{Wiring::Transport::I2c,
                                              I2cBus(chips::national::busAddress, 1, 1), false, uncached};

NationalSensor::NationalSensor(const NationalModel &row, uint16_t id, Board &board)
    : Programmed(row.common, id, board), chip(board.Driver(), wiring), row(row), safeTiming(UsesSafeTiming()),
      clockUnlocked(IsClockUnlocked())
{
}

Reductions NationalSensor::SupportedReductions() const
{
    return {row.bins ? byTwo : 0, row.bins ? UsualKind() : 0, byTwo, UsualKind()};
}

std::optional<PropRange> NationalSensor::RangeOf(Prop prop) const { return RangeIf(prop == Prop::GainBoost); }

// ---- Time

Clocks NationalSensor::PixelClocks() const
{
    return {.min = onChip.Factors().width > 1 ? row.minReducedClock : minClock,
            .max = row.maxClock,
            .standard = row.standardClock,
            .unlocked = clockUnlocked ? unlockedClock : 0};
}

void NationalSensor::DeriveClock()
{
    Require(onChip.Factors().width == 1 || state.clockMHz >= row.minReducedClock, error::invalidPixelClock);
    Programmed::DeriveClock();
}

LineTiming NationalSensor::Timing() const
{
    // In milliseconds, as the clock is in MHz.
    return {.line = (row.lineClocks + row.clocksPerColumn * onChip.area.Width()) / (state.clockMHz * 1000.0),
            .height = onChip.area.Height(),
            .minBlank = safeTiming ? row.minSafeBlank : row.minBlank,
            .maxBlank = row.maxBlank,
            .minShutter = 1,
            .maxShutter = std::min(onChip.area.Height() + state.blank, row.maxShutter)};
}

void NationalSensor::Derive()
{
    const LineTiming timing = Timing();
    // Exposure and shutter are worked out in both directions: the wish becomes a number of lines,
    // and the exposure is then what those lines really last. A wish of 0 gives shutter 0.
    state.shutter = state.exposure > 0 ? timing.ShutterFor(state.exposure) : 0;
    state.exposure = timing.Exposure(state.shutter);
    state.frameRate = 1000 / timing.FrameTime(state.blank);
    if (!HasMasterGain()) state.gains.master = 0;
    // Keeps the master gain and sets the three colour gains back to their defaults.
    if (!HasColorGains()) state.gains = {.master = state.gains.master};
}

// ---- The chip

void NationalSensor::PowerUp()
{
    chip.Invalidate();
    // With the clock forgotten, UpdateClock below is sure to call SwitchClock.
    boardClock.reset();
    triggered = false;
    UpdateClock();
    oslib::Sleep(30);
}

bool NationalSensor::UpdateClock()
{
    // Compared before SendIfChanged, after which both would be equal.
    const bool another = boardClock != state.clockMHz;
    SendIfChanged(boardClock, state.clockMHz, [this](uint32_t) { SwitchClock(); });
    return another;
}

// After a trigger was switched on, waits for the frames that still come by themselves. One of them would pass
// for the first triggered one.
void NationalSensor::Start()
{
    // The exchange records the trigger at each start, but only a change from off to on waits.
    if (!std::exchange(triggered, state.triggered) && triggered) AwaitFrames(row.lastFrames);
}

void NationalSensor::AwaitFrames(int count) const
{
    // Two frames at 20 per second make 100 + 10 = 110 ms.
    oslib::Sleep(static_cast<uint32_t>(count * 1000 / state.frameRate) + 10);
}

} // namespace sensor
