#include "device/autocontrol/meter.h"
#include "oslib/time.h"
#include <algorithm>
#include <utility>

namespace autocontrol {
namespace {

using Turns = std::array<bool, Meter::loops>;

// Some boards measure by themselves, before the conversion.
Meter::Readings Read(const Meter::Orders &orders, const Turns &turns, const Image &picture, uint32_t flags,
                     const renderer::CameraStatistics &byCamera)
{
    using namespace renderer::conversionflags;
    const auto meanOf = [](uint32_t sum, uint32_t count) {
        return std::min(static_cast<double>(sum) / count, 255.0);
    };
    Meter::Readings readings;
    std::optional<Window::Means> means;
    if (auto &brightness = readings[Meter::brightness]; turns[Meter::brightness]) {
        if (const uint32_t count = byCamera.brightnessCount; flags & cameraBrightness && count)
            brightness = {{std::trunc(meanOf(byCamera.brightness, count))}, orders.frames};
        else if ((means = Window(picture, orders.areas[Meter::brightness]).Sample()))
            brightness = {{static_cast<double>(means->brightness)}, orders.pictures};
    }
    if (turns[Meter::colors] && HasColors(picture.frame.colorMode.value_or(VX_COLOR_MODE_ALL))) {
        auto &colors = readings[Meter::colors];
        if (const uint32_t count = byCamera.colorCount; flags & cameraColorStatistics && count) {
            colors = {
                {meanOf(byCamera.red, count), meanOf(byCamera.green, count), meanOf(byCamera.blue, count)},
                orders.frames};
        } else {
            if (!means || orders.areas[Meter::colors] != orders.areas[Meter::brightness])
                means = Window(picture, orders.areas[Meter::colors]).Sample();
            if (means) colors = {means->colors, orders.pictures};
        }
    }
    if (turns[Meter::peakWhite])
        if (const auto seen = orders.peak.Evaluate(picture, orders.pictures))
            readings[Meter::peakWhite] = {{seen->excess, seen->stretch}, orders.pictures};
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
    Forget();
    wanted = std::ranges::any_of(orders.skip, [](const auto &skip) { return skip.has_value(); });
}

void Meter::Discard()
{
    std::lock_guard lock(mutex);
    Forget();
}

void Meter::Forget()
{
    discards++;
    newest = {};
    means = {};
    taken = {};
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

    Turns turns{}, complete{};
    for (size_t loop = 0; loop < loops; loop++) {
        if (!orders.skip[loop]) continue;
        turns[loop] = skipped[loop] >= *orders.skip[loop];
        complete[loop] = turns[loop] && ++taken[loop] == orders.round;
        if (!turns[loop]) skipped[loop]++;
        if (complete[loop]) skipped[loop] = 0, taken[loop] = 0;
    }
    if (turns == Turns{}) return false;

    const auto [present, discardsBefore] = std::pair(orders, discards);
    lock.unlock();
    const Readings readings = Read(present, turns, picture, flags, byCamera);
    lock.lock();
    if (discards != discardsBefore) return false;
    for (size_t loop = 0; loop < loops; loop++) {
        if (!readings[loop]) continue;
        Reading &mean = means[loop];
        mean.rendering = readings[loop]->rendering;
        for (size_t i = 0; i < mean.values.size(); i++)
            mean.values[i] += readings[loop]->values[i] / present.round;
        if (complete[loop]) newest[loop] = std::exchange(mean, {});
    }
    return complete != Turns{} && !std::exchange(told, true);
}

} // namespace autocontrol
