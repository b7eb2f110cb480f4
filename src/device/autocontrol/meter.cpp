/*
 * Measures pictures at the pace each loop asks for and gathers the means until they are fetched.
 * Measure picks the due loops under the mutex, lets Read work without it on a copy of the request,
 * then locks again to add up the results. Whatever makes earlier pictures worthless goes through
 * Forget, whose counter tells a running Measure to drop its result. Fetch empties the store and
 * lets Measure announce readings again.
 */
#include "device/autocontrol/meter.h"
#include <algorithm>
#include <utility>

namespace autocontrol {
namespace {

using Loops = std::array<bool, Meter::loops>;

Meter::Readings Read(const Meter::Request &request, const Loops &due, const Image &picture, uint32_t flags,
                     const renderer::CameraStatistics &byCamera)
{
    using namespace renderer::conversionflags;
    if (!request.byBoard) flags = 0;
    const auto meanOf = [](uint32_t sum, uint32_t count) {
        return std::min(static_cast<double>(sum) / count, 255.0);
    };
    Meter::Readings readings;
    std::optional<Window::Means> means;
    if (auto &brightness = readings[Meter::brightness]; due[Meter::brightness]) {
        if (const uint32_t count = byCamera.brightnessCount; flags & cameraBrightness && count)
            brightness = {std::trunc(meanOf(byCamera.brightness, count))};
        else if ((means = Window(picture, request.areas[Meter::brightness]).Sample()))
            brightness = {static_cast<double>(means->brightness)};
    }
    if (due[Meter::colors]) {
        auto &colors = readings[Meter::colors];
        if (const uint32_t count = byCamera.colorCount; flags & cameraColorStatistics && count) {
            colors = {meanOf(byCamera.red, count), meanOf(byCamera.green, count),
                      meanOf(byCamera.blue, count)};
        } else {
            // One pass over the pixels serves both loops if their areas agree. If the camera
            // supplied the brightness, means is still empty here.
            if (!means || request.areas[Meter::colors] != request.areas[Meter::brightness])
                means = Window(picture, request.areas[Meter::colors]).Sample();
            if (means) colors = means->colors;
        }
    }
    if (due[Meter::peakWhite])
        if (const auto seen = request.peak.Evaluate(picture, request.pictures))
            readings[Meter::peakWhite] = {seen->excess, seen->stretch};
    return readings;
}

} // namespace

bool HasColors(uint32_t colorMode)
{
    const formats::ColorMode &mode = formats::ModeOf(colorMode);
    // Raw pictures are ruled out because Window::Sample gives them three equal means.
    return mode.layout.family != mode.layout.Grey && !mode.layout.raw && !mode.Is(mode.colorless);
}

void Meter::SetRequest(const Request &next)
{
    std::lock_guard lock(mutex);
    if (next == request) return;
    request = next;
    Forget();
    wanted = std::ranges::any_of(request.skip, [](const auto &skip) { return skip.has_value(); });
}

void Meter::Discard()
{
    std::lock_guard lock(mutex);
    Forget();
}

void Meter::Forget()
{
    // Callers hold the mutex. The pace counted in skipped goes on undisturbed.
    discards++;
    newest = {};
    means = {};
    taken = {};
}

void Meter::AwaitNewPicture(size_t inFlight)
{
    constexpr size_t inCamera = 2; // that a slow camera may hold; a faster one has sent all within a second
    std::lock_guard lock(mutex);
    Forget();
    changedAt = oslib::FileTime(std::chrono::system_clock::now());
    // With 3 pictures in flight, 5 older ones are passed over, and further ones only within the
    // second below.
    patience = inFlight + inCamera;
    // A camera whose clock lags must not stop the loops.
    latest = oslib::Clock::now() + std::chrono::seconds(1);
}

void Meter::Hurry(Loop loop)
{
    std::lock_guard lock(mutex);
    // This reaches whatever skip is set, and can't overflow, as Measure counts up only while the
    // loop isn't due.
    skipped[loop] = UINT32_MAX;
}

Meter::Readings Meter::Fetch()
{
    std::lock_guard lock(mutex);
    reported = false;
    return std::exchange(newest, {});
}

bool Meter::Measure(const Image &picture, uint32_t flags, const renderer::CameraStatistics &byCamera)
{
    if (!wanted.load(std::memory_order_relaxed)) return false;
    std::unique_lock lock(mutex);
    const uint64_t takenAt = picture.frame.systemTime;
    // A picture without a time can't be compared, so it is accepted and ends the waiting.
    if (takenAt && takenAt < changedAt && (patience || oslib::Clock::now() < latest)) {
        if (patience) patience--;
        return false;
    }
    patience = 0, latest = {};

    Loops due{}, complete{};
    for (size_t loop = 0; loop < loops; loop++) {
        if (!request.skip[loop]) continue;
        // With a skip of 2 and a round of 3, three pictures in a row are measured and the next two
        // are passed over.
        due[loop] = skipped[loop] >= *request.skip[loop];
        complete[loop] = due[loop] && ++taken[loop] == request.round;
        if (!due[loop]) skipped[loop]++;
        if (complete[loop]) skipped[loop] = 0, taken[loop] = 0;
    }
    if (due == Loops{}) return false;

    const auto [present, discardsBefore] = std::pair(request, discards);
    lock.unlock();
    const Readings readings = Read(present, due, picture, flags, byCamera);
    lock.lock();
    if (discards != discardsBefore) return false;
    for (size_t loop = 0; loop < loops; loop++) {
        if (!readings[loop]) continue;
        Reading &mean = means[loop];
        // In a round of 4, brightnesses of 100, 104, 96 and 100 add 25, 26, 24 and 25, which makes
        // 100.
        for (size_t i = 0; i < mean.size(); i++) mean[i] += (*readings[loop])[i] / present.round;
        if (complete[loop]) newest[loop] = std::exchange(mean, {});
    }
    // Rounds completed before the next Fetch replace the readings but aren't announced again.
    return complete != Loops{} && !std::exchange(reported, true);
}

} // namespace autocontrol
