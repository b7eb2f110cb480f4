// Makes the frames of a simulated camera.
#pragma once
#include "devicedriver/emulatedcapture.h"
#include "devicedriver/simulation/imagememory.h"
#include "devicedriver/simulation/picture.h"
#include "oslib/time.h"

namespace simulation {

using devicedriver::Status;

class Capture final : public devicedriver::EmulatedCapture {
public:
    Capture(Camera &camera, devicedriver::FrameQueue &queue) : EmulatedCapture(queue), camera(camera) {}
    ~Capture() { Stop(); }

    using EmulatedCapture::Answer;
    Status Answer(const devicedriver::ImageMemoryCommand &record) { return memory.Answer(record); }

    bool Trigger();       // false: no frame waits for one
    uint32_t Bandwidth(); // MiB a second of live frames at the sensor's rate

private:
    enum class Event { Frame, Timeout, Stopped, Unplugged };
    using Time = oslib::Clock::time_point;

    Status Apply(const devicedriver::CaptureConfiguration &next, devicedriver::Request request) override;
    Status Begin(bool resumed) override;
    Ending Run() override;
    void Wake() noexcept override { wake.Set(); }
    void End() noexcept override;

    Event WaitForFrame();
    Event Wait(Time until);
    // The two ways of a frame. True: with it, a request for a single frame has its answer.
    bool Send(Event event); // into a slot
    bool Keep();            // in the camera's own memory
    void Deliver(devicedriver::FrameQueue::Slot &slot);
    void Take(devicedriver::FrameQueue::Slot &slot);
    void SendToGroup(const devicedriver::FrameQueue::Slot &slot, bool damaged);
    uint8_t AreaInTurn(); // its number; 0 also if none take turns
    void AddHeader(devicedriver::FrameQueue::Slot &slot);
    void AddTrailer(std::span<uint8_t> image, bool changed);
    void Describe(devicedriver::ImageInformation &information);

    Camera &camera;
    ImageMemory memory{queue};
    oslib::CEvent wake;                 // a trigger, or the end
    std::atomic<uint32_t> triggers = 0; // that have come and are still to begin a frame
    std::atomic<bool> busy = false;     // with the frames of a trigger
    std::atomic<uint32_t> triggerDelay = 0, framesPerTrigger = 1; // can change while frames come

    // While the thread runs, only it uses these.
    devicedriver::CaptureConfiguration configuration;
    std::unique_ptr<Picture> picture;
    uint32_t pictures = 0; // made so far. A slot notes this number: its picture may still be the present one
    uint32_t frames = 0, framesOfTrigger = 0;
    uint64_t systemTimeAtZero = 0;
    uint32_t sent = 0; // since the camera was plugged in
    Time begin, end;   // of the frame under way
};

} // namespace simulation
