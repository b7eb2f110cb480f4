#include "device/autocontrol/meter.h"
#include "oslib/time.h"
#include <algorithm>
#include <utility>

namespace autocontrol {
namespace {

using Turns = std::array<bool, Meter::loops>;

Meter::Readings Read(const Meter::Orders &orders, const Turns &turns, const Image &picture, uint32_t flags,
                     const renderer::CameraStatistics &byCamera)
{
    using namespace renderer::conversionflags;
    const auto meanOf = [](uint32_t sum, uint32_t count) {
        return std::min(static_cast<double>(sum) / count, 255.0);
    };
    Meter::Readings readings;
    std::optional<Window::Means> means;
    if (turns[Meter::brightness]) {
        if (flags & cameraBrightness && byCamera.brightnessCount)
            readings.brightness = static_cast<int>(meanOf(byCamera.brightness, byCamera.brightnessCount));
        else if ((means = Window(picture, orders.areas[Meter::brightness]).Sample()))
            readings.brightness = means->brightness;
    }
    if (turns[Meter::colors] && HasColors(picture.frame.colorMode.value_or(VX_COLOR_MODE_ALL))) {
        if (const uint32_t count = byCamera.colorCount; flags & cameraColorStatistics && count) {
            readings.colors = {meanOf(byCamera.red, count), meanOf(byCamera.green, count),
                               meanOf(byCamera.blue, count)};
        } else {
            if (!means || orders.areas[Meter::colors] != orders.areas[Meter::brightness])
                means = Window(picture, orders.areas[Meter::colors]).Sample();
            if (means) readings.colors = means->colors;
        }
    }
    if (turns[Meter::peakWhite]) readings.peak = orders.peak.Evaluate(picture);
    return readings;
}

} // namespace

bool HasColors(uint32_t colorMode)
{
    const formats::ColorMode &mode = formats::ModeOf(colorMode);
    return mode.layout.family != mode.layout.Grey && !mode.layout.raw && !mode.Is(mode.colorless);
}

void Meter::Order(const Orders &next)
{
    std::lock_guard lock(mutex);
    if (next == orders) return;
    orders = next;
    discards++;
    newest = {};
    wanted = std::ranges::any_of(orders.skip, [](const auto &skip) { return skip.has_value(); });
}

void Meter::Discard()
{
    std::lock_guard lock(mutex);
    discards++;
    newest = {};
}

void Meter::AwaitNewPicture()
{
    constexpr int longestBacklog = 256; // pictures; a camera whose clock lags must not stop the loops
    Discard();
    std::lock_guard lock(mutex);
    changedAt = oslib::FileTime(std::chrono::system_clock::now());
    patience = longestBacklog;
}

void Meter::Hurry(Loop loop)
{
    std::lock_guard lock(mutex);
    skipped[loop] = UINT32_MAX;
}

Meter::Readings Meter::Fetch()
{
    std::lock_guard lock(mutex);
    told = false;
    return std::exchange(newest, {});
}

bool Meter::Measure(const Image &picture, uint32_t flags, const renderer::CameraStatistics &byCamera)
{
    if (!wanted.load(std::memory_order_relaxed)) return false;
    std::unique_lock lock(mutex);
    const uint64_t takenAt = picture.frame.systemTime;
    patience = takenAt && takenAt < changedAt ? std::max(patience - 1, 0) : 0;
    if (patience) return false;

    Turns turns{};
    for (size_t loop = 0; loop < loops; loop++) {
        if (!orders.skip[loop]) continue;
        turns[loop] = skipped[loop] >= *orders.skip[loop];
        skipped[loop] = turns[loop] ? 0 : skipped[loop] + 1;
    }
    if (turns == Turns{}) return false;

    const auto [present, discardsBefore] = std::pair(orders, discards);
    lock.unlock();
    const Readings readings = Read(present, turns, picture, flags, byCamera);
    lock.lock();
    if (discards != discardsBefore) return false;
    if (readings.brightness) newest.brightness = readings.brightness;
    if (readings.colors) newest.colors = readings.colors;
    if (readings.peak) newest.peak = readings.peak;
    return !std::exchange(told, true);
}

} // namespace autocontrol
