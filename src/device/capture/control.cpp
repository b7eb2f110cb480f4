/*
 * Starts, stops, suspends and resumes a capture through the driver, and keeps its own view of the
 * state in line with the driver's messages. Callers send a numbered request and, if it is pending,
 * sleep on the condition variable until the status thread reports that number. Push brings a
 * changed configuration to the driver before a start or resume, and waits for its confirmation in
 * the same way. The mutex guards the state, the numbers and the configuration, and is released
 * during driver calls, because the status thread needs it to deliver the messages others wait for.
 * Init has to come first, and Exit ends both threads.
 */
#include "device/capture/control.h"
#include "oslib/thread.h"
#include <algorithm>

namespace CapEng {
namespace {

using namespace std::chrono_literals;
using namespace devicedriver;

// The longest waits for a stop, for any other request, and for the confirmation of a
// configuration.
constexpr auto stopLimit = 12s, requestLimit = 10s, configurationLimit = 5s;
constexpr uint32_t statusEntries = 20;

struct StatusRecord {
    StatusHeader header{};
    StatusEntry entries[statusEntries] = {};
};
static_assert(sizeof(StatusRecord) == 820);

} // namespace

// Sets the event again after a failed read, so that the thread waiting on it tries once more. The
// pause keeps a lasting failure from becoming a busy loop. Without a camera there is nothing to
// retry, so the event stays as it is.
void WakeAfterFailure(oslib::CEvent &event, KEM_RETURN_CODE failure)
{
    if (failure == error::none || failure == error::noCamera) return;
    std::this_thread::sleep_for(10ms);
    event.Set();
}

void CaptureControl::Init(bool takesSeparateTimeouts)
{
    Exit();
    separateTimeouts = takesSeparateTimeouts;
    {
        std::lock_guard lock(mutex);
        applied.reset();
        IoRecord atFirst{.mode = wanted.io.mode};
        atFirst.SetFlashFunction(VX_FLASH_OFF);
        // If the wanted record is just this initial one, with the flash off, SetIo need not send
        // it. Otherwise the next SetIo sends it even when it is unchanged.
        knowsIo = wanted.io == atFirst;
        sentTimeouts.reset();
        state = Stopped;
        suspensions = 0;
        interrupted = false;
    }
    bufferEvent = driver.CreateRemoteEvent(RemoteEvent::BufferCompleted);
    reclaimedEvent = driver.CreateRemoteEvent(RemoteEvent::Reclaimed);
    statusEvent = driver.CreateRemoteEvent(RemoteEvent::StatusPending);
    notifyEvent = driver.CreateRemoteEvent(RemoteEvent::Notify);
    // The notify event is optional, and without it only its thread is missing. A failure here
    // comes before any thread starts, so a later Exit returns at once.
    Require(bufferEvent && reclaimedEvent && statusEvent, error::ioRequestFailed);

    stopping = false;
    statusThread = oslib::StartThread([this] { StatusThread(); });
    if (notifyEvent)
        notifyThread = oslib::StartThread([this] {
            for (notifyEvent->Wait(); !stopping; notifyEvent->Wait()) Attempt([this] { events.OnNotify(); });
        });
}

void CaptureControl::Exit() noexcept
{
    if (!statusThread.joinable()) return;
    // Has to come while the status thread still runs, since that thread delivers the confirmation
    // Stop may wait for. As both threads are joined below, Exit must not be called from either of
    // them.
    Attempt([this] { Stop(); });
    // Set before the events, because each thread checks it right after waking.
    stopping = true;
    statusEvent->Set();
    statusThread.join();
    if (notifyThread.joinable()) {
        notifyEvent->Set();
        notifyThread.join();
    }
    events.ResumeFrames();
    std::lock_guard lock(mutex);
    state = Stopped;
}

void CaptureControl::Interrupt() noexcept
{
    {
        std::lock_guard lock(mutex);
        // Stays set until the next Init, so waits end early and new requests fail with noCamera.
        // Changing it under the mutex makes sure that no waiter misses it between its check and
        // its sleep.
        interrupted = true;
    }
    changed.notify_all();
}

CaptureConfiguration CaptureControl::Configuration() const
{
    std::lock_guard lock(mutex);
    return wanted;
}

void CaptureControl::SetIo(const IoRecord &io)
{
    const bool connected = statusThread.joinable();
    {
        std::lock_guard lock(mutex);
        if (wanted.io == io && (knowsIo || !connected)) return;
    }
    IoRecord record = io;
    // Sent before wanted changes, so a failure leaves the stored configuration as it was.
    if (connected) driver.Control(devicedriver::Request::FlashRecord, record);
    std::lock_guard lock(mutex);
    wanted.io = io;
    knowsIo = connected;
    // Keeps Push from seeing a difference and sending a whole configuration for what the driver
    // already has.
    if (applied) applied->io = io;
}

void CaptureControl::SendTimeouts()
{
    TransferTimeouts record;
    {
        std::lock_guard lock(mutex);
        record = {sizeof record,         wanted.readoutTime,  wanted.frameTimeout,
                  wanted.requestTimeout, wanted.triggerDelay, wanted.framesPerTrigger};
        if (!statusThread.joinable() || sentTimeouts == record) return;
        // Noted before sending, so that a second caller doesn't send the same record. A failure
        // forgets it, and the next call tries again.
        sentTimeouts = record;
    }
    ChangeOrUndo([&] { driver.Control(devicedriver::Request::Timeouts, record); },
                 [this] {
                     std::lock_guard lock(mutex);
                     sentTimeouts.reset();
                 });
}

void CaptureControl::SetTimeouts(const Timeouts &timeouts)
{
    {
        std::lock_guard lock(mutex);
        // During a capture, times that are not longer wait for ApplyPendingTimeouts. If either is
        // longer, both count at once: with 1000 and 500 wanted, 200 and 500 are put off, but 2000
        // and 100 are taken immediately and replace anything pending.
        if (state == Running && timeouts.frame <= wanted.frameTimeout &&
            timeouts.request <= wanted.requestTimeout) {
            pendingTimeouts = timeouts;
        } else {
            pendingTimeouts.reset();
            wanted.frameTimeout = timeouts.frame;
            wanted.requestTimeout = timeouts.request;
        }
    }
    SendTimeouts(); // also when only other times of the record have changed
}

void CaptureControl::ApplyPendingTimeouts()
{
    {
        std::lock_guard lock(mutex);
        if (!pendingTimeouts) return;
        wanted.frameTimeout = pendingTimeouts->frame;
        wanted.requestTimeout = pendingTimeouts->request;
        pendingTimeouts.reset();
    }
    SendTimeouts();
}

void CaptureControl::Resend()
{
    // With nothing noted as applied, the next Push sends the configuration even if it hasn't
    // changed.
    std::lock_guard lock(mutex);
    applied.reset();
}

// Brings the wanted configuration to the driver. It may ask for all slots before it takes a new one.
void CaptureControl::Push()
{
    CaptureConfiguration next;
    {
        std::lock_guard lock(mutex);
        next = wanted;
        // Where timeouts travel in their own record, a difference in these three alone must not
        // cause a new configuration.
        if (applied && separateTimeouts) {
            applied->readoutTime = next.readoutTime;
            applied->frameTimeout = next.frameTimeout;
            applied->requestTimeout = next.requestTimeout;
        }
        if (applied == next) return;
        // Until the driver confirms, its configuration counts as unknown, so after a failure the
        // next Push sends again. Both are reset before the request, as the confirmation may come
        // before Control returns.
        applied.reset();
        pushed = false;
    }
    CaptureConfiguration record = next;
    auto code = CodeOf([&] { driver.Control(devicedriver::Request::Configure, record); });
    if (code == error::none) {
        std::unique_lock lock(mutex);
        changed.wait_for(lock, configurationLimit, [this] { return pushed || interrupted; });
        if (pushed) {
            applied = next;
            knowsIo = true;
            return;
        }
        // An interrupted wait reports timeout, and one that ran out reports unspecified.
        code = interrupted ? error::timeout : error::unspecified;
    }
    // Dispatch does this when the confirmation comes; without one it has to happen here.
    events.ResumeFrames();
    Fail(code);
}

uint32_t CaptureControl::Start(bool single)
{
    Push();
    return Request(capture::start, single);
}

bool CaptureControl::Stop()
{
    {
        std::lock_guard lock(mutex);
        if (state == Stopped) return false;
    }
    const KEM_RETURN_CODE code = CodeOf([this] { Request(capture::stop); });
    if (code == error::none) return true;
    {
        std::lock_guard lock(mutex);
        // Any other failure goes to the caller and leaves the state alone, so that Stop can be
        // tried again.
        Require(interrupted || code == error::noCamera, code);
        state = Stopped;
    }
    // A camera that went has stopped by itself. But a wait is also interrupted when a camera is closed that
    // is still there, so it gets the request, but we don't wait for an answer.
    CaptureRequest request{capture::stop, 1, 1, UINT32_MAX, 0};
    // Request would refuse to send after an interruption, so this goes directly to the driver.
    Attempt([&] { driver.Control(devicedriver::Request::Capture, request); });
    return true;
}

void CaptureControl::Suspend()
{
    {
        std::lock_guard lock(mutex);
        // Only the outermost call during a running capture sends a request; others are just
        // counted. After two calls, the first Resume lowers the count to 1 and returns false, and
        // the second resumes.
        if (suspensions > 0 || state != Running) {
            suspensions++;
            return;
        }
    }
    Request(capture::suspend);
    std::lock_guard lock(mutex);
    // Counted only after success, so a Suspend that failed needs no Resume.
    suspensions++;
}

bool CaptureControl::Resume()
{
    {
        std::lock_guard lock(mutex);
        suspensions = std::max(suspensions - 1, 0); // a new set-up may lie between suspend and resume
        if (suspensions > 0 || state != Suspended) return false;
    }
    // The configuration may have changed meanwhile. If this or the request fails, the count is
    // already 0, and IsIdle reports the suspended capture as idle.
    Push();
    Request(capture::resume);
    return true;
}

uint32_t CaptureControl::Request(uint32_t code, bool single)
{
    CaptureRequest request{code, code == capture::stop, single, 0, 0};
    {
        std::lock_guard lock(mutex);
        Require(!interrupted, error::noCamera);
        // Numbers wrap from UINT32_MAX to 1, so 0 is never given to a request.
        if (++sent == 0) sent = 1;
        request.number = sent;
    }
    driver.Control(devicedriver::Request::Capture, request);
    AwaitAnswer(request);
    return request.number;
}

// Brings the state in line with the driver's answer. After "pending" it waits until the request is done.
void CaptureControl::AwaitAnswer(const CaptureRequest &request)
{
    std::unique_lock lock(mutex);
    if (request.answer & (capture::pending | capture::pendingStop)) {
        const bool stops = request.code == capture::stop;
        changed.wait_for(lock, stops ? stopLimit : requestLimit, [&] {
            return handled == request.number || complete == request.number || interrupted;
        });
        const bool confirmed = handled == request.number || complete == request.number;
        // Remembered so that a late message about this request makes StateAfter choose Suspended
        // instead of Running.
        if (!confirmed) givenUp = request.number;
        if (!confirmed && request.code == capture::start) state = StateAfter(request.code, request.number);
        Require(!interrupted, error::timeout);
        Require(confirmed, stops ? error::timeout : error::unspecified);
        return;
    }
    // From here on OnStateChanged ignores messages with other numbers, until the next request is
    // sent.
    handled = request.number;
    if (request.answer == capture::done)
        state = StateAfter(request.code, request.number);
    else if (request.answer == capture::doneStopped || request.answer == capture::alsoStopped)
        state = Stopped;
    else
        Fail(error::unspecified);
}

void CaptureControl::OnRequestComplete(uint32_t number)
{
    {
        std::lock_guard lock(mutex);
        complete = number;
        // The end of an older request must not stop a newer one: if 7 completes when 8 was sent
        // last, the state stays.
        if (number == sent) state = Stopped;
    }
    changed.notify_all();
}

// A message of the driver may be older than its answer to the last request, or than the frame of that
// request. Such a message is ignored.
bool CaptureControl::OnStateChanged(uint32_t code, bool single, uint32_t number)
{
    bool mayStartAgain;
    {
        std::lock_guard lock(mutex);
        if (number != sent && (handled == sent || complete == sent)) return false;
        // A stop request has a number of its own. So a stop with the number handled last, such as
        // that of the start, means that the capture ended without being asked.
        const bool endsByItself = code == capture::stop && number == handled;
        // A single capture that ends by itself runs until its frame is delivered: see OnRequestComplete.
        if (single && endsByItself) return false;
        mayStartAgain = endsByItself || number == givenUp;
        handled = number;
        state = StateAfter(code, number);
    }
    changed.notify_all();
    return mayStartAgain;
}

CaptureControl::State CaptureControl::StateAfter(uint32_t code, uint32_t number) const
{
    // The frame of a single capture may overtake the answer to its start. Its number is then
    // already complete, and Running would be wrong. Needs the mutex held.
    if (code == capture::stop || number == complete) return Stopped;
    // The driver may begin what was given up, with a configuration that was undone since. So this counts like
    // a capture that could not be resumed: it is idle, but stopped before the next start.
    return code == capture::suspend || number == givenUp ? Suspended : Running;
}

void CaptureControl::RemindLater() noexcept
{
    // Comes before the event, so that the woken thread finds it set and changes to the limited
    // wait.
    reminds = true;
    statusEvent->Set();
}

bool CaptureControl::IsInterrupted() const
{
    std::lock_guard lock(mutex);
    return interrupted;
}

bool CaptureControl::IsRunning() const
{
    std::lock_guard lock(mutex);
    return state == Running;
}

// A capture that could not be resumed is idle, too, for instance because the camera went.
bool CaptureControl::IsIdle() const
{
    std::lock_guard lock(mutex);
    return state == Stopped || (state == Suspended && suspensions == 0);
}

uint32_t CaptureControl::TriggerCode() const
{
    std::lock_guard lock(mutex);
    return wanted.trigger & triggerCodeMask;
}

void CaptureControl::StatusThread()
{
    constexpr auto later = 500ms;
    for (;;) {
        // A reminder comes once, after 500 ms without an event; every event before that starts the
        // wait anew.
        if (!reminds)
            statusEvent->Wait();
        else if (!statusEvent->WaitFor(later) && reminds.exchange(false))
            Attempt([this] { events.OnReminder(); });
        if (stopping) return;
        StatusRecord status;
        status.header.size = sizeof status;
        status.header.capacity = statusEntries;
        const auto code = CodeOf([&] { driver.Control(devicedriver::Request::ReadStatus, status); });
        WakeAfterFailure(*statusEvent, code);
        if (code != error::none) continue;
        const uint32_t filled = std::min(status.header.filled, statusEntries);
        // Each entry has its own Attempt, so a failing one doesn't cost the others.
        for (uint32_t i = 0; i < filled; i++) Attempt([&] { Dispatch(status.entries[i]); });
        // With 45 entries waiting, the reads bring 20, 20 and 5, and the last one ends the series.
        if (filled == statusEntries) statusEvent->Set(); // there may be more
    }
}

void CaptureControl::Dispatch(const StatusEntry &entry)
{
    const entry::Name name{entry.kind, entry.code};
    if (name == entry::reclaim) {
        events.ReclaimSlots();
        // Tells the driver that the slots are back, so it must follow ReclaimSlots.
        reclaimedEvent->Set();
    } else if (name == entry::stateChanged) {
        // No event is needed here, as this is the status thread itself, which looks at reminds
        // before its next wait.
        if (OnStateChanged(entry.values[0], entry.values[1] != 0, entry.values[2])) reminds = true;
    } else if (name == entry::configured) {
        // Done before Push is woken, so that frames are resumed by the time a start or resume is
        // sent.
        events.ResumeFrames();
        {
            std::lock_guard lock(mutex);
            pushed = true;
        }
        changed.notify_all();
    } else {
        events.OnStatus(name);
    }
}

} // namespace CapEng
