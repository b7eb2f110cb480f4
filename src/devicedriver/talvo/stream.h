// The frames of a camera behind the SDK. The SDK writes them straight into the library's slots: every free
// slot is queued at its data stream, and the thread hands on those that come back.
#pragma once
#include "devicedriver/emulatedcapture.h"
#include "devicedriver/talvo/camera.h"
#include "devicedriver/talvo/sdk.h"
#include "oslib/time.h"
#include <unordered_map>

namespace talvo {

// All but Feed want the Hold of the camera's features.
class Stream final : public devicedriver::EmulatedCapture {
public:
    Stream(Camera &camera, devicedriver::FrameQueue &queue) : EmulatedCapture(queue), camera(camera) {}

    void Open(std::shared_ptr<Features> opened);
    void Close() noexcept;

    // Queues the slots that have become free. False: the SDK refused one.
    bool Feed() noexcept;
    // Stops, and makes the SDK forget the slots' memory.
    void Revoke() noexcept;

    std::atomic<uint32_t> delivered = 0; // frames, from start to start

private:
    using Status = devicedriver::Status;
    using Slot = devicedriver::FrameQueue::Slot;
    struct Buffer {
        Slot *slot;
        bool queued = false;
    };
    struct Gauges { // what a camera doesn't report of a frame is 0: the frame is good all the same
        Gauge chunkTime, chunkLeft, chunkTop, left, top, blocks, maxBlocks;
    };
    struct Losses {
        int64_t dropped = 0, underruns = 0;
    };

    Status Apply(const devicedriver::CaptureConfiguration &next, devicedriver::Request request) override;
    Status Begin(bool resumed) override;
    Ending Run() override;
    void Wake() noexcept override;
    void End() noexcept override;
    bool HasGone() noexcept override;

    void OpenDataStream();
    void DestroyDataStream() noexcept;
    void Queue(Slot &slot);
    bool IsAnyQueued();
    bool HasRoomForFrames();
    void StartCamera();

    std::optional<std::chrono::milliseconds> BufferTimeout() const;
    std::optional<Handle> WaitForBuffer();
    void Deliver(Handle buffer);
    devicedriver::ImageInformation Describe(Handle buffer) const;
    Losses CountLosses() const;
    void ReportLosses();

    Camera &camera;
    std::shared_ptr<Features> features;
    Gauges gauges;

    // Guards what follows, up to `hungry`. The thread may read `stream` and `dropped` without it.
    std::mutex feeding;
    Owned stream;
    Gauge dropped; // of the stream's own features
    std::unordered_map<Handle, Buffer> buffers;
    std::vector<Handle> announced; // a slot's `content` is its place here, from 1
    bool hungry = false;           // from Begin to End

    // When the library last held all slots: until then no frame could come.
    std::atomic<oslib::Clock::time_point> fed{};

    // While the thread runs, only it uses these.
    bool grabbing = false, armed = false; // the stream, and the camera, must be stopped
    bool stopsItself = false;             // the camera, after a single frame
    bool starting = false; // it may be late with the first frame, unless that waits for a trigger
    Losses atStart;
    int64_t reported = 0; // lost frames, since the start
};

} // namespace talvo
