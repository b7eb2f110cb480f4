// The order of capture requests, states and status entries, for every driver that lives in this process.
// Frames are made by a thread that lives while capture runs; where they come from is up to a derived class.
#pragma once
#include "core/errors.h"
#include "devicedriver/capturerecords.h"
#include "devicedriver/framequeue.h"
#include "devicedriver/requests.h"
#include <atomic>
#include <optional>
#include <thread>

namespace devicedriver {

class EmulatedCapture {
public:
    // Each answers the request that carries this record.
    Status Configure(const CaptureConfiguration &record);
    Status SetTimeouts(const TransferTimeouts &record);
    Status SetFlash(const IoRecord &record);
    Status Answer(CaptureRequest &request);

    void Stop(); // without a status entry about it

    // No frames are made while one lives, and the library doesn't notice. Pauses nest.
    class Pause {
    public:
        explicit Pause(EmulatedCapture &capture)
            : capture(capture), lock(capture.control), ran(capture.Halt())
        {
        }
        ~Pause();

    private:
        EmulatedCapture &capture;
        const std::lock_guard<std::recursive_mutex> lock;
        const bool ran;
    };

protected:
    enum class Ending {
        Unreported, // it was asked for, or the camera went: nobody needs to be told
        Complete,   // a single frame has come
        Broken,     // by a failure
    };

    explicit EmulatedCapture(FrameQueue &queue) : queue(queue) {}
    ~EmulatedCapture() = default; // a derived class stops first

    // What the request makes of the wanted configuration, which stays as it is after a failure.
    virtual Status Apply(const CaptureConfiguration &next, Request request) = 0;
    virtual Status Begin(bool resumed) = 0;           // a failure leaves nothing to end
    virtual Ending Run() = 0;                         // on the thread, until it is stopping
    virtual void Wake() noexcept = 0;                 // ends the wait in Run
    virtual void End() noexcept {}                    // after Run: the source holds no slot any more
    virtual bool HasGone() noexcept { return false; } // whether frames broke off because the camera went

    bool IsLive() const { return thread.joinable() && !asked.single; }
    // Whether a frame is still to come. Only under the lock.
    bool ExpectsFrames() const { return (running || suspended) && (first || !asked.single); }
    // How long the next frame may take; nothing: any time.
    std::optional<std::chrono::milliseconds> Timeout() const;
    // That limit comes from the application, which waits only that long for the first frame.
    bool IsLimitedByCaller() const { return first && requestTimeout != frameTimeout; }
    // Hand the library a frame, or tell it of one that failed. The status: bits of framestatus.
    void Finish(FrameQueue::Slot &slot, uint32_t status);
    void FinishWithoutSlot(uint32_t status);

    FrameQueue &queue;
    std::recursive_mutex control; // one request after the other
    CaptureConfiguration wanted;
    std::atomic<bool> stopping = false;

    // While the thread runs, only it changes these.
    CaptureRequest asked{};
    std::atomic<bool> first = true; // the request still waits for its first frame

private:
    Status Adopt(const CaptureConfiguration &next, Request request);
    Status Start(CaptureRequest &request, bool resumed);
    bool Launch(bool reports);
    bool Halt(); // false: nothing ran, or it has just ended of itself
    void ReportEnding(Ending ending);
    uint32_t Answered(uint32_t status);

    std::thread thread;
    std::atomic<uint32_t> frameTimeout = 0, requestTimeout = 0; // ms
    std::atomic<bool> running = false;
    bool suspended = false;
};

} // namespace devicedriver
