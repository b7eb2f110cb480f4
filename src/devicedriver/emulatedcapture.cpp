#include "devicedriver/emulatedcapture.h"
#include "oslib/thread.h"
#include <utility>

namespace devicedriver {

// ---- The configuration

Status EmulatedCapture::Configure(const CaptureConfiguration &record)
{
    if (record.size != sizeof record) return status::invalidParameter;
    std::lock_guard lock(control);
    const Status status = Adopt(record, Request::Configure);
    if (status == status::success) queue.Post(entry::configured);
    return status;
}

Status EmulatedCapture::SetTimeouts(const TransferTimeouts &record)
{
    if (record.size != sizeof record) return status::invalidParameter;
    std::lock_guard lock(control);
    CaptureConfiguration next = wanted;
    next.readoutTime = record.readoutTime;
    next.frameTimeout = frameTimeout = record.frameTimeout;
    next.requestTimeout = requestTimeout = record.requestTimeout;
    next.triggerDelay = record.triggerDelay;
    next.framesPerTrigger = record.framesPerTrigger;
    return Adopt(next, Request::Timeouts);
}

Status EmulatedCapture::SetFlash(const IoRecord &record)
{
    if (record.size != sizeof record) return status::invalidParameter;
    std::lock_guard lock(control);
    CaptureConfiguration next = wanted;
    next.io = record;
    return Adopt(next, Request::FlashRecord);
}

Status EmulatedCapture::Adopt(const CaptureConfiguration &next, Request request)
{
    const Status status = Apply(next, request);
    if (status == status::success) wanted = next;
    return status;
}

// ---- Start and stop

Status EmulatedCapture::Answer(CaptureRequest &request)
{
    std::lock_guard lock(control);
    request.answer = capture::refused;
    switch (request.code) {
    case capture::start:
        return Start(request, false);
    case capture::resume:
        if (suspended) return Start(request, true);
        request.answer = capture::doneStopped;
        return status::success;
    case capture::stop:
        Halt();
        suspended = false;
        break;
    case capture::suspend:
        if (!Halt()) {
            request.answer = suspended ? capture::done : capture::doneStopped;
            return status::success;
        }
        suspended = true;
        break;
    default:
        return status::success;
    }
    queue.Post(entry::stateChanged, request.code, asked.single, request.number);
    request.answer = capture::pending | request.code;
    return status::success;
}

Status EmulatedCapture::Start(CaptureRequest &request, bool resumed)
{
    Halt();
    if (!resumed) asked = request;
    asked.number = request.number;
    frameTimeout = wanted.frameTimeout;
    requestTimeout = wanted.requestTimeout;
    if (const Status status = Begin(resumed)) return status;
    first = true;
    if (!Launch(true)) return status::noMemory;
    suspended = false;
    request.answer = capture::pending | capture::start;
    return status::success;
}

// False: there is no thread to be had, and nothing has begun.
bool EmulatedCapture::Launch(bool reports)
{
    stopping = false;
    const auto run = [=, this] {
        if (reports)
            TryTwice([this] { queue.Post(entry::stateChanged, capture::start, asked.single, asked.number); });
        Ending ending = Ending::Unreported;
        if (!Attempt([&] { ending = Run(); }) && !stopping) ending = Ending::Broken;
        End();
        ReportEnding(ending);
    };
    running = true;
    if (Attempt([&] { thread = oslib::StartThread(run); })) return true;
    running = false;
    End();
    return false;
}

// A camera that went has not stopped: its live capture goes on when it is back.
void EmulatedCapture::ReportEnding(Ending ending)
{
    if (ending == Ending::Unreported) return;
    if (ending == Ending::Broken) {
        if (HasGone()) return queue.completed->Set();
        TryTwice([this] { FinishWithoutSlot(framestatus::brokenOff); });
    }
    running = false;
    TryTwice([this] { queue.Post(entry::stateChanged, capture::stop, asked.single, asked.number); });
}

void EmulatedCapture::Stop()
{
    std::lock_guard lock(control);
    Halt();
}

bool EmulatedCapture::Halt()
{
    if (!thread.joinable()) return false;
    stopping = true;
    queue.Interrupt(true);
    Wake();
    thread.join();
    queue.Interrupt(false);
    return running.exchange(false);
}

EmulatedCapture::Pause::~Pause()
{
    if (ran && (capture.Begin(true) != status::success || !capture.Launch(false)))
        capture.ReportEnding(Ending::Broken);
}

// ---- Frames

std::optional<std::chrono::milliseconds> EmulatedCapture::Timeout() const
{
    const uint32_t timeout = first ? requestTimeout : frameTimeout;
    if (timeout == 0 || timeout == UINT32_MAX) return {};
    return std::chrono::milliseconds(timeout);
}

uint32_t EmulatedCapture::Answered(uint32_t status)
{
    first = false;
    return asked.single ? status | framestatus::requestComplete : status;
}

void EmulatedCapture::Finish(FrameQueue::Slot &slot, uint32_t status)
{
    queue.Finish(slot, Answered(status), asked.number);
}

void EmulatedCapture::FinishWithoutSlot(uint32_t status) { queue.Fail(Answered(status), asked.number); }

} // namespace devicedriver
