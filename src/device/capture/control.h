// The capture protocol: the driver's configuration, the requests that start and stop capture, and the thread
// that reads what the driver reports. Requests are made one after another, under the handle's lock.
#pragma once
#include "device/capture/timeouts.h"
#include "devicedriver/capturerecords.h"
#include "devicedriver/cdriver.h"
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

namespace CapEng {

inline constexpr uint32_t triggerCodeMask = 0xFFFF; // of the configuration's trigger word

// What the driver asks of the rest of capture. Called on the two threads of CaptureControl; ResumeFrames also
// by a caller whose configuration was refused, and by Exit.
class ControlEvents {
public:
    virtual ~ControlEvents() = default;
    // Between ReclaimSlots and ResumeFrames no frame is delivered: the driver has all slots.
    virtual void ReclaimSlots() = 0;
    virtual void ResumeFrames() = 0;
    virtual void OnStatus(devicedriver::entry::Name name) = 0;
    virtual void OnNotify() = 0;
    // A while after RemindLater, or after the state has changed though nobody waited for the change.
    virtual void OnReminder() = 0;
};

// For a thread that fetches what an event has reported. If that fails though the camera is there, the thread
// wakes again soon, as drivers report nothing twice.
void WakeAfterFailure(oslib::CEvent &event, KEM_RETURN_CODE failure);

class CaptureControl {
public:
    CaptureControl(CDriver &driver, ControlEvents &events) : driver(driver), events(events) {}
    ~CaptureControl() { Exit(); }

    // separateTimeouts: the driver takes time-outs at any time, without a new configuration.
    void Init(bool separateTimeouts);
    void Exit() noexcept;
    void Interrupt() noexcept; // ends every wait with a time-out, until the next Init

    // The wanted configuration. It reaches the driver with the next start or resume.
    devicedriver::CaptureConfiguration Configuration() const;
    template <class Change> void Configure(Change change)
    {
        std::lock_guard lock(mutex);
        change(wanted);
    }
    void Resend(); // the next start or resume sends the configuration even if it has not changed
    // SetIo and SendTimeouts tell the driver at once, even while capture runs.
    void SetIo(const devicedriver::IoRecord &io);
    void SendTimeouts();
    // Shorter time-outs wait until the frame that is under way has come, and ApplyPendingTimeouts is called.
    void SetTimeouts(const Timeouts &timeouts);
    void ApplyPendingTimeouts();

    uint32_t Start(bool single);             // returns the number that the frames of this request carry
    bool Stop();                             // false: nothing ran
    void Suspend();                          // until Resume; pairs of the two nest
    bool Resume();                           // false: nothing ran before, or other pairs still hold it
    void OnRequestComplete(uint32_t number); // nothing more comes for this request
    void RemindLater() noexcept;             // it needs no memory

    bool IsInterrupted() const;
    bool IsRunning() const;
    bool IsIdle() const;          // no frames come, and none will after a Resume
    uint32_t TriggerCode() const; // 0: no trigger
    oslib::CEvent &BufferEvent() const { return *bufferEvent; }

private:
    void Push();
    uint32_t Request(uint32_t code, bool single = true);
    void AwaitAnswer(const devicedriver::CaptureRequest &request);
    // True: nobody waited for this change, as when a live capture breaks off. So capture may have to start
    // again.
    bool OnStateChanged(uint32_t code, bool single, uint32_t number);
    void StatusThread();
    void Dispatch(const devicedriver::StatusEntry &entry);

    CDriver &driver;
    ControlEvents &events;

    mutable std::mutex mutex; // guards everything down to the events
    std::condition_variable changed;
    devicedriver::CaptureConfiguration wanted;
    std::optional<devicedriver::CaptureConfiguration> applied; // what the driver has
    bool pushed = false;  // the driver has taken the configuration that was sent last
    bool knowsIo = false; // the driver was told wanted.io
    std::optional<devicedriver::TransferTimeouts> sentTimeouts;
    std::optional<Timeouts> pendingTimeouts;
    enum State { Stopped, Running, Suspended } state = Stopped;
    // The state that a request leads to, by its code and number.
    State StateAfter(uint32_t code, uint32_t number) const;
    uint32_t sent = 0, handled = 0, complete = 0; // numbers of requests
    uint32_t givenUp = 0;                         // the last request that the driver didn't confirm in time
    int suspensions = 0;
    bool interrupted = false;

    bool separateTimeouts = false;
    std::shared_ptr<oslib::CEvent> bufferEvent, reclaimedEvent, statusEvent, notifyEvent;
    std::atomic<bool> stopping = false, reminds = false;
    std::thread statusThread, notifyThread;
};

} // namespace CapEng
