#include "device/sensor/linetiming.h"
#include "core/settings.h"
#include <algorithm>

namespace sensor {
namespace {

// When a time that was read is set again, its quotient may be a rounding error below the whole number. It
// must not lose a line by that.
int WholeLines(double lines, LineTiming::Rounding rounding, int min, int max)
{
    lines += rounding == LineTiming::nearest ? 0.5 : 1e-6;
    return static_cast<int>(std::clamp<double>(lines, min, std::max(min, max)));
}

} // namespace

Range LineTiming::FrameTimes() const
{
    return {FrameTime(minBlank) / 1000, FrameTime(maxBlank) / 1000, line / 1000};
}

int LineTiming::BlankFor(double fps) const
{
    return WholeLines(1000 / (line * fps) - height - overheadLines, blankRounding, minBlank, maxBlank);
}

int LineTiming::ShutterFor(double exposure) const
{
    constexpr double slack = 1 + 5e-6; // parameter files hold only six digits of a time
    const double lines = exposure > 0 ? (exposure * slack - offset) / line : maxShutter;
    return WholeLines(lines, shutterRounding, minShutter, maxShutter);
}

Flash LineTiming::RollingFlash(int blank, int shutter, bool triggered) const
{
    const int delay = triggered ? height + 2 : 2 * height + overheadLines + blank - 1 - shutter;
    const int duration = shutter - height + (triggered ? 3 : 0);
    if (duration < 0 || (triggered && delay > shutter)) return {.refusal = error::unspecified};
    return {static_cast<int32_t>(delay * line * 1000), static_cast<uint32_t>(duration * line * 1000)};
}

bool UsesSafeTiming()
{
    const uint32_t level = settings::ReadDword("TimingLevel").value_or(3);
    return level == 1 || level == 2;
}

bool IsClockUnlocked() { return settings::ReadDword("UnlockMaxPclk") == 1u; }

} // namespace sensor
