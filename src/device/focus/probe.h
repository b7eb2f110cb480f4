// Measures sharpness for a sensor that moves its own lens: one picture for each request.
#pragma once
#include "core/taskthread.h"
#include "device/capture/images.h"

namespace focus {

// The pictures that are taken from some moment on.
class Later {
public:
    explicit Later(std::chrono::milliseconds wait);
    bool Has(const FrameFacts &frame) const;

private:
    uint64_t after; // file time
    // From then on any picture counts, in case somebody has set the system's clock back.
    oslib::Clock::time_point latest;
};

// Whether pictures show the scene, and not a test image or the like. Any thread.
class Scene {
public:
    void SetVisible(bool on); // in the pictures that are taken from now on
    bool IsIn(const FrameFacts &frame) const;

private:
    mutable std::mutex mutex;
    std::optional<Later> shown{std::chrono::milliseconds(0)};
};

class Probe {
public:
    using Take = std::function<void(int32_t sharpness)>; // times 1000

    // Replaces a request that is still open.
    void Measure(const Rect &part, std::chrono::milliseconds wait, Take take);
    // Called on the frame thread. The request's function gets the value in a task.
    void OnPicture(const Image &picture, TaskThread &tasks) noexcept;

private:
    struct Request {
        Rect part;
        Later pictures;
        Take take;
    };
    std::mutex mutex;
    std::optional<Request> request;
};

} // namespace focus
