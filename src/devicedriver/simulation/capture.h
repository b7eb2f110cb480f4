// Makes the frames of a simulated camera: a thread that lives while capture runs.
#pragma once
#include "devicedriver/framequeue.h"
#include "devicedriver/simulation/imagememory.h"
#include "devicedriver/simulation/picture.h"
#include "oslib/time.h"
#include <atomic>
#include <thread>

namespace simulation {

using devicedriver::Status;

class Capture {
public:
    Capture(Camera &camera, devicedriver::FrameQueue &queue) : camera(camera), queue(queue) {}
    ~Capture() { Stop(); }

    // Each answers the request of its record.
    Status Configure(const devicedriver::CaptureConfiguration &record);
    Status SetTimeouts(const devicedriver::TransferTimeouts &record);
    Status SetFlash(const devicedriver::IoRecord &record);
    Status Answer(devicedriver::CaptureRequest &request);
    Status Answer(const devicedriver::ImageMemoryCommand &record) { return memory.Answer(record); }

    void Trigger();
    void Stop();
    uint32_t Bandwidth(); // MiB a second of live frames at the sensor's rate

private:
    enum class Event { Frame, Timeout, Stopped };
    using Time = oslib::Clock::time_point;

    uint32_t AnswerOf(const devicedriver::CaptureRequest &request);
    // Refuses when the camera can't send what the configuration wants.
    uint32_t Start(const devicedriver::CaptureRequest &request, bool resumed);
    bool Halt(); // false: nothing ran, or a single frame has just ended it

    void Run();
    Event WaitForFrame();
    Event Wait(Time until);
    // The two ways of a frame. True: a request for a single one has its answer.
    bool Send(Event event);
    bool Keep();
    void Deliver(devicedriver::FrameQueue::Slot &slot);
    void Take(devicedriver::FrameQueue::Slot &slot);
    void Finish(devicedriver::FrameQueue::Slot &slot, uint32_t status);
    void AddTrailer(std::span<uint8_t> image, bool changed);
    void Describe(devicedriver::ImageInformation &information);

    Camera &camera;
    devicedriver::FrameQueue &queue;
    ImageMemory memory{queue};

    std::mutex control; // one request after the other
    devicedriver::CaptureConfiguration wanted;
    bool suspended = false;

    std::thread thread;
    oslib::CEvent wake; // a trigger, or the end
    std::atomic<bool> stopping = false;
    std::atomic<uint32_t> triggers = 0, frameTimeout = 0, requestTimeout = 0;

    // Of the thread while it runs.
    devicedriver::CaptureConfiguration configuration;
    devicedriver::CaptureRequest order{};
    std::unique_ptr<Picture> picture;
    uint32_t pictures = 0; // made so far: tells a slot that holds the present one
    uint32_t frames = 0, missed = 0, framesOfTrigger = 0;
    uint32_t missedInAll = 0; // since the start, as the trailer counts them
    uint32_t sent = 0;        // since the camera was plugged in
    bool first = true;        // the request still waits for its first frame
    bool running = false;
    Time begin, end; // of the frame under way
};

} // namespace simulation
