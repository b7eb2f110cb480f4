// An opened camera and its data stream. A frame is drawn by the thread that waits for it, straight into its
// buffer.
#pragma once
#include "camera.h"
#include <deque>

namespace standin {

struct Announced {
    void *memory;
    size_t size;
    void *userPointer;
    talvo::RevokedCallback revoked;
    void *context;
};

struct Buffer : Object, Announced {
    explicit Buffer(const Announced &announced) : Announced(announced) {}

    bool queued = false;
    Camera::Frame frame{}; // the one with which it was last delivered
    bool incomplete = false;

    const Shot &GetShot() const
    {
        Require(frame.shot != nullptr, Code::notAvailable, "The buffer holds no frame");
        return *frame.shot;
    }
};

class Stream : public NodeMap, public std::enable_shared_from_this<Stream> {
public:
    explicit Stream(std::shared_ptr<Camera> camera);
    void Close(); // a call that waits for a frame may still hold the stream, and ends then

    Buffer &Announce(const Announced &announced);
    void Queue(Buffer &buffer);
    void Revoke(Buffer &buffer);
    void Flush();
    void Start(uint64_t count);
    void Stop();
    Handle Wait(uint64_t milliseconds);
    void KillWait(); // ends the present wait, or the next one

    bool HasBuffers() const { return !buffers.empty(); }

    Features &GetFeatures() override { return features; }
    uint64_t Underruns() const { return underruns; }

private:
    Handle Deliver(const Camera::Frame &frame);
    void AwaitDrawing() { std::lock_guard lock(camera->sensor.drawing); }
    void RequireIdle(const Buffer &buffer) const;

    const std::shared_ptr<Camera> camera;
    const uint32_t life = camera->life;
    Features features;
    std::unordered_map<Handle, std::unique_ptr<Buffer>> buffers;
    std::deque<Buffer *> queue;
    bool grabbing = false, killed = false, closed = false;
    uint64_t wanted = 0;
    uint64_t underruns = 0; // of all captures, while "StreamDroppedFrameCount" begins anew in each
};

// A device is also its own remote device, and the descriptor of its one stream.
class Device : public NodeMap {
public:
    Device(std::shared_ptr<Camera> camera, bool controls);
    ~Device() override;

    Camera &GetFeatures() override;
    bool MayWrite() const override { return controls; }
    Stream &OpenStream();
    void CloseStream();

    const std::shared_ptr<Camera> camera;
    std::shared_ptr<Stream> stream;

private:
    const uint32_t life = camera->life;
    const bool controls;
};

} // namespace standin
