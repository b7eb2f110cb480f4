/*
 * Keeps the buffers that an application lends to a camera's stream and fills them in the order in
 * which they were queued. Wait sleeps until the camera's next frame is due, takes it and hands it
 * to Deliver, which draws it with the world's lock released and the sensor's drawing lock held.
 * Revoke, Flush and Stop take that drawing lock for a moment, so they go on only when no frame is
 * being drawn. Start and Wait refuse once the camera's life number has changed.
 */
#include "stream.h"
#include <algorithm>
#include <utility>

namespace standin {

Stream::Stream(std::shared_ptr<Camera> camera) : camera(std::move(camera))
{
    features.Add(Life::Passing, {{Kind::Integer, "StreamDroppedFrameCount", "fixed 0"}});
}

void Stream::Close()
{
    closed = true;
    // Revoke refuses queued buffers, so the queue is emptied first.
    Flush();
    while (!buffers.empty()) Revoke(*buffers.begin()->second);
    world.changed.notify_all();
}

Buffer &Stream::Announce(const Announced &announced)
{
    auto buffer = std::make_unique<Buffer>(announced);
    auto &place = buffers[buffer->handle];
    return *(place = std::move(buffer));
}

void Stream::RequireIdle(const Buffer &buffer) const
{
    Require(buffers.contains(buffer.handle), Code::invalidHandle, "The buffer is of another stream");
    Require(!buffer.queued, Code::badAccess, "The buffer is queued");
}

void Stream::Queue(Buffer &buffer)
{
    RequireIdle(buffer);
    queue.push_back(&buffer);
    buffer.queued = true;
    if (queue.size() == 1) world.changed.notify_all();
}

void Stream::Revoke(Buffer &buffer)
{
    RequireIdle(buffer);
    AwaitDrawing();
    buffer.revoked(buffer.memory, buffer.userPointer, buffer.context);
    // A copy of the handle, as the original lies in the buffer that erase destroys.
    buffers.erase(Handle(buffer.handle));
}

void Stream::Flush()
{
    AwaitDrawing();
    for (Buffer *buffer : std::exchange(queue, {})) buffer->queued = false;
}

void Stream::Start(uint64_t count)
{
    Require(camera->life == life, Code::notAvailable, "The camera is gone");
    Require(!std::exchange(grabbing, true), Code::badAccess, "The stream is started already");
    wanted = count;
    world.changed.notify_all();
}

void Stream::Stop()
{
    Require(std::exchange(grabbing, false), Code::badAccess, "The stream isn't started");
    AwaitDrawing();
}

void Stream::KillWait()
{
    killed = true;
    world.changed.notify_all();
}

Handle Stream::Wait(uint64_t milliseconds)
{
    // Keeps the stream alive until the wait returns, even if its device closes and drops it
    // meanwhile.
    const std::shared_ptr<Stream> alive = shared_from_this();
    double now = Now();
    for (const double limit = now + double(milliseconds) / 1000;; now = Now()) {
        // The exchange uses up the mark of KillWait, so one call ends one wait.
        Require(!std::exchange(killed, false) && !closed, Code::aborted, "The wait was ended");
        Require(camera->life == life, Code::notAvailable, "The camera is gone");
        const bool ready = grabbing && !(queue.empty() && camera->WaitsForBuffers());
        const double due = ready ? camera->NextFrameAt() : limit + 1;
        if (now < due) {
            Require(now < limit, Code::timeout, "No frame came in time");
            // Sleeps 60 s at most, so that the duration stays small however distant the limit is;
            // the loop then looks again.
            world.changed.wait_for(world.mutex,
                                   std::chrono::duration<double>(std::min({due, limit, now + 60}) - now));
        } else if (const auto frame = camera->TakeFrame()) {
            const bool dropped = camera->DropsFrame();
            if (!frame->number) features.Set("StreamDroppedFrameCount", {0});
            if (!dropped && !queue.empty()) return Deliver(*frame);
            // Only a missing buffer counts as an underrun, while the next line counts frames
            // dropped for either reason.
            underruns += !dropped;
            features.Set("StreamDroppedFrameCount", {features.NumberOf("StreamDroppedFrameCount") + 1});
        }
    }
}

Handle Stream::Deliver(const Camera::Frame &frame)
{
    Buffer &buffer = *queue.front();
    queue.pop_front();
    // A count of 1 ends the capture here, while 0 wraps round to the largest number and goes on
    // practically without end.
    grabbing = --wanted; // it ends with its last frame
    buffer.queued = false;
    // At free pace a still picture isn't drawn again into the same buffer. So a benchmark measures the
    // library, and not the drawing.
    const bool holdsIt = camera->settings.freePace && buffer.frame.shot == frame.shot && !buffer.incomplete;
    // holdsIt needs the shot of the last delivery, so it is worked out before this line replaces
    // it.
    buffer.frame = frame;
    buffer.incomplete = frame.lost || buffer.size < frame.shot->Bytes();
    if (buffer.incomplete) return buffer.handle;

    Sensor &sensor = camera->sensor;
    std::unique_lock drawing(sensor.drawing);
    buffer.incomplete = !sensor.Prepare(frame.shot);
    if (buffer.incomplete || (holdsIt && sensor.IsStill())) return buffer.handle;

    const Handle delivered = buffer.handle;
    // Gives up the drawing lock before it takes the world's. The other order could deadlock with
    // AwaitDrawing, where a thread that holds the world's lock waits for the drawing.
    struct Outside { // of the world's lock
        std::unique_lock<std::mutex> &drawing;
        ~Outside() { drawing.unlock(), world.mutex.lock(); }
    } outside{drawing};
    world.mutex.unlock();
    sensor.Draw(static_cast<uint8_t *>(buffer.memory), uint32_t(frame.number));
    return delivered;
}

Device::Device(std::shared_ptr<Camera> opened, bool controls) : camera(std::move(opened)), controls(controls)
{
    Require(camera->IsReachable(), Code::badAccess, "The camera's address doesn't fit the interface");
    // Tested last, so that a camera out of reach isn't marked as controlled.
    Require(!controls || !std::exchange(camera->controlled, true), Code::badAccess, "The camera is in use");
}

Device::~Device()
{
    CloseStream();
    if (controls && camera->life == life) camera->Release();
}

Camera &Device::GetFeatures()
{
    Require(camera->life == life, Code::notAvailable, "The camera is gone");
    return *camera;
}

Stream &Device::OpenStream()
{
    GetFeatures();
    Require(controls && !stream, Code::badAccess,
            "The stream is open already, or the camera only for reading");
    stream = std::make_shared<Stream>(camera);
    return *stream;
}

void Device::CloseStream()
{
    if (stream) std::exchange(stream, nullptr)->Close();
}

} // namespace standin
