// A simulated camera with the parts that capture needs, and without the rest of a camera object.
#pragma once
#include "core/taskthread.h"
#include "device/capture/engine.h"
#include "devicedriver/simulation/camera.h"
#include <array>
#include <atomic>
#include <thread>

// The object is the receiver of its own capture engine: it counts the events, ignores the pictures
// and runs the posted tasks on a thread of its own. Tests work directly on the public members.
class CaptureCamera : CaptureEvents {
public:
    explicit CaptureCamera(const simulation::CameraSettings &settings)
        : simulated(std::make_shared<simulation::Camera>(settings)), driver(simulated->CreateDriver())
    {
        capture.SetColorMode(VX_CM_SENSOR_RAW8, VX_CONVERTER_HARDWARE);
        Open();
    }
    // A colour camera behind the SDK. The test sets its features to the size of the picture, as there is no
    // sensor layer here that would.
    CaptureCamera(std::unique_ptr<devicedriver::IDriver> device, int width, int height)
        : driver(std::move(device))
    {
        capture.SetColorMode(VX_CM_SENSOR_RAW8, VX_CONVERTER_HARDWARE);
        // The driver fills in the pixel types that it offers. With this constructor simulated
        // stays null, so Open and whatever else uses that member must not be called.
        devicedriver::CapabilityBlock offered{};
        driver.Control(devicedriver::Request::PixelTypes, offered);
        capture.InitCapture({.boardType = 0xE1,
                             .pixelTypes = offered.pixelTypes,
                             .color = formats::ColorKind::Bayer,
                             .width = width,
                             .height = height,
                             .framesPerTrigger = true});
    }

    void Open()
    {
        // The facts that the engine needs come from the model of the simulated camera. It has to
        // exist by now.
        CaptureFacts facts;
        facts.boardType = simulated->settings.boardType;
        facts.pixelTypes = simulated->PixelTypes();
        facts.color = formats::ColorKind::Bayer;
        // A camera that makes colours itself counts as YCbCr, and all pixel types are allowed for
        // it.
        if (simulated->MakesColors()) facts.color = formats::ColorKind::YCbCr, facts.pixelTypes = UINT64_MAX;
        facts.width = simulated->model.type.width;
        facts.height = simulated->model.type.height;
        facts.framesPerTrigger = true;
        facts.fullRateLink = simulated->model.fullRateLink;
        // All modes but the two synchronous ones.
        facts.triggerModes = ~uint32_t{VX_TRIGGER_FALLING_SYNC | VX_TRIGGER_RISING_SYNC};
        capture.InitCapture(facts);
    }

    // The thread has to stop first, as a task could otherwise still use members that are being
    // destroyed.
    ~CaptureCamera() override { tasks.Stop(); }

    void SetArea(const Rect &area) { capture.SetPicture({.area = area, .sent = area}); }
    void AddImages(int count, int width, int height, int bitsPerPixel = 8)
    {
        for (int i = 0; i < count; i++) images.AddToSequence(images.Allocate(width, height, bitsPerPixel).id);
    }

    uint32_t CountOf(CaptureEvent event) const { return counts[static_cast<size_t>(event)]; }

    std::shared_ptr<simulation::Camera> simulated;
    CDriver driver;
    ImageStore images;
    renderer::CEngine engine;
    std::recursive_mutex handle;               // as the application's calls hold it
    std::function<void(CaptureEvent)> onEvent; // set before the capture begins

private:
    void OnCapture(CaptureEvent event, uint32_t) override
    {
        // Counting comes before the handler, which therefore finds its own event included in
        // CountOf.
        counts[static_cast<size_t>(event)]++;
        if (onEvent) onEvent(event);
    }
    void OnPicture(const Image &, uint32_t, const renderer::CameraStatistics &) noexcept override {}
    void Post(TaskThread::Task task) override { tasks.Post(std::move(task)); }
    // If a call holds the handle, the task is not run, and the result says so. The short sleep
    // keeps repeated attempts from taking up a processor.
    bool RunLocked(const TaskThread::Task &action)
    {
        const std::unique_lock lock(handle, std::try_to_lock);
        lock ? action() : std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return lock.owns_lock();
    }

    // The value of an event is the index, so it has to stay below 32.
    std::array<std::atomic<uint32_t>, 32> counts{};
    TaskThread tasks{[this](const auto &task) { return RunLocked(task); }};

public:
    // Declared last because it refers to the members above: it is constructed after them and
    // destroyed before them.
    CCaptureEngine capture{driver, images, engine, *this};
};
