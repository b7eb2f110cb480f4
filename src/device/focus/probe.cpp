/*
 * A request waits under the mutex until a picture arrives that was taken late enough; its
 * sharpness then goes to the request's function through a task. Scene uses the same test of time
 * to tell pictures of the scene from others.
 */
#include "device/focus/probe.h"
#include "device/capture/unpacked.h"
#include "device/focus/sharpness.h"
#include <cmath>

namespace focus {

using std::chrono::system_clock;

Later::Later(std::chrono::milliseconds wait)
    : after(oslib::FileTime(system_clock::now() + wait)),
      latest(oslib::Clock::now() + wait + std::chrono::seconds(1))
{
}

bool Later::Has(const FrameFacts &frame) const
{
    // A frame without a system time counts as taken at the moment of this call.
    const uint64_t time = frame.systemTime ? frame.systemTime : oslib::FileTime(system_clock::now());
    return time > after || oslib::Clock::now() >= latest;
}

void Scene::SetVisible(bool on)
{
    const std::lock_guard lock(mutex);
    // Repeating the same state must not move the starting moment, or pictures already taken would
    // stop counting.
    if (on == shown.has_value()) return;
    shown = on ? std::optional<Later>(std::chrono::milliseconds(0)) : std::nullopt;
}

bool Scene::IsIn(const FrameFacts &frame) const
{
    const std::lock_guard lock(mutex);
    return shown && shown->Has(frame);
}

void Probe::Measure(const Rect &part, std::chrono::milliseconds wait, Take take)
{
    const std::lock_guard lock(mutex);
    request = Request{part, Later(wait), std::move(take)};
}

void Probe::OnPicture(const Image &picture, TaskThread &tasks) noexcept
{
    const FrameFacts &frame = picture.frame;
    const std::lock_guard lock(mutex);
    if (!request || !request->pictures.Has(frame)) return;
    Attempt([&] { // a picture that can't be measured doesn't count
        std::vector<uint8_t> pixels;
        const double sharpness = Sharpness(Unpacked(picture, pixels), request->part, {.step = 3});
        // Posted before the reset: if measuring throws, the request stays open for the next
        // picture.
        tasks.Post(std::bind_front(request->take, static_cast<int32_t>(std::lround(1000 * sharpness))));
        request.reset();
    });
}

} // namespace focus
