// From a capture request to the delivered picture. Calls that change capture are made under the camera's
// handle lock; queries may come from any thread. One thread delivers frames, one reads what the driver
// reports, and a third waits for its event Notify, which no present driver has. None of them ever waits for
// the handle's lock.
#pragma once
#include "device/capture/flash.h"
#include "device/capture/frames.h"
#include "device/capture/timeouts.h"
#include "device/capture/transfer.h"
#include "device/capture/triggerinput.h"
#include "formats/picture.h"

class CCaptureEngine : private CapEng::ControlEvents {
public:
    static constexpr uint32_t noWait = VX_DONT_WAIT, waitForever = VX_WAIT,
                              longestWait = 429496729; // other numbers are times, in steps of 10 ms

    CCaptureEngine(CDriver &driver, ImageStore &images, renderer::CEngine &engine, CaptureEvents &events,
                   FrameRepairer *repairer = nullptr)
        : driver(driver), images(images), events(events), queue(images), control(driver, *this), pool(driver),
          frames(control, pool, images, engine, queue, cameraImages, events, repairer)
    {
    }
    ~CCaptureEngine() override { ExitCapture(); }

    // All settings can be made before InitCapture, and outlast ExitCapture: when a lost camera has come back,
    // the same calls set capture up again.
    void InitCapture(const CaptureFacts &facts);
    void ExitCapture() noexcept;
    // Whether the caller is on the frame thread, as in a callback of the application.
    bool IsFrameThread() const { return frames.IsThisThread(); }
    bool HasMoreFrames() const { return pool.HasCompleted(); } // that wait already; asked by the frame thread
    void AwaitRest() { frames.AwaitRest(); }                   // before a step that ends deliveries
    void Interrupt() noexcept; // the camera went: every wait ends with a time-out. Any thread
    const CaptureFacts &Facts() const { return facts; }
    // While an object of this class lives, waits for a frame time out at once; capture goes on. Any thread.
    class NoWaiting {
    public:
        explicit NoWaiting(CCaptureEngine &capture) : frames(capture.frames) { frames.AddWaitBan(1); }
        ~NoWaiting() { frames.AddWaitBan(-1); }
        NoWaiting(const NoWaiting &) = delete;

    private:
        CapEng::FrameThread &frames;
    };

    // What the application has asked for. It lasts until the application ends it: changes, long operations
    // and a camera that is away only keep it waiting. A single picture also ends when it has come.
    enum class RequestedCapture { Nothing, Single, Live };
    // FreezeVideo takes one frame, CaptureVideo live frames until StopCapture. With a wait they return when
    // the first frame is there. Neither waits for an image that stays in the camera. A module ends its last
    // photograph in the first step, before each request for the frame, and takes a new one in the second,
    // after it.
    using Step = std::function<void()>;
    void FreezeVideo(uint32_t wait, const Step &before = {}, const Step &after = {});
    void CaptureVideo(uint32_t wait);
    void Check(RequestedCapture next, uint32_t wait) const; // refuses what these two would refuse
    void StopCapture();                                     // afterwards no frame is delivered any more
    void EndSinglePicture();                                // a live one goes on

    // While one lives, no frames come, so that what they are can change. After the last one, what the
    // application has asked for goes on, with the next image of the ring.
    class CaptureBlocker {
    public:
        explicit CaptureBlocker(CCaptureEngine &capture) : capture(capture) { capture.BlockCapture(); }
        ~CaptureBlocker() { capture.UnblockCapture(); }
        CaptureBlocker(const CaptureBlocker &) = delete;
        // The last step of a change: the destructor can't report a failure.
        void ResumeOrThrow() { capture.RestartIfWanted(true); }

    private:
        CCaptureEngine &capture;
    };
    void BlockCapture();
    void UnblockCapture() noexcept;
    // Begins what the application has asked for, unless it runs, or anything but the caller's own blocker
    // keeps it waiting.
    void RestartIfWanted(bool blockedByCaller);

    // For a long operation that captures for itself, under a CaptureBlocker. Its frames go into an image of
    // the library's own, and nobody else hears of them. It may also choose another trigger: the old one comes
    // back.
    void RunExclusively(const std::function<void()> &operation);
    // For such an operation, before each wait: fails when the camera went, or is about to be closed.
    void ThrowIfInterrupted() const;
    // Between SuspendCapture and ResumeCapture no frame is transferred, so that the sensor can be
    // reprogrammed. Pairs of the two nest. If frames can't be resumed, RestartIfWanted helps.
    void SuspendCapture();
    void ResumeCapture() noexcept;
    bool IsCaptureRunning() const { return control.IsRunning(); }
    size_t MaxFramesInFlight() const { return IsCaptureRunning() ? pool.SlotCount() : 0; }
    RequestedCapture GetRequestedCapture() const { return asked.capture; }
    bool IsLiveRequested() const { return asked.capture == RequestedCapture::Live; }

    double GetFramesPerSecond() const { return frames.GetFramesPerSecond(); } // by the last two frames
    VxCaptureErrors GetCaptureStatus() const { return frames.GetErrors(); }
    void ResetCaptureStatus() { frames.ResetErrors(); }

    // Only the area's place can change while capture runs.
    void SetPicture(const formats::PictureGeometry &next);
    void SetMirror(uint32_t effects); // VX_MIRROR_... effects that the conversion makes
    // Chooses what the camera sends for a colour mode.
    void SetColorMode(uint32_t colorMode, uint32_t converter);
    uint32_t GetColorMode() const { return picture.colorMode; }
    uint32_t GetConverter() const { return picture.converter; }
    formats::PixelType GetPixelType() const { return picture.pixelType; }
    // With a colour mode, frames go into an image of the library's own, for the display, in place of the
    // ring. That image follows the picture's size. Can be called while capture runs.
    void SetScreen(std::optional<uint32_t> colorMode);
    // While frames go into the display's image: converts the next one into the ring's first free image, too.
    void Steal(uint32_t colorMode, bool wait);

    // The trigger as applications set it. What they have asked for keeps the trigger that it began with:
    // another one waits until that has ended, or all settings change.
    struct Trigger {
        uint32_t mode = VX_TRIGGER_OFF;      // a VX_TRIGGER_... kind, with or without VX_TRIGGER_LIVE
        std::optional<uint32_t> frames = {}; // that one trigger starts; none: the mode's least
        bool operator==(const Trigger &) const = default;

        bool FollowsLevel() const { return mode & (VX_TRIGGER_WHILE_LOW | VX_TRIGGER_WHILE_HIGH); }
        // 0: as many frames as fit while the input is active.
        uint32_t MinFrames() const { return FollowsLevel() ? 0 : 1; }
        uint32_t Frames() const { return frames.value_or(MinFrames()); }
    };
    void SetTriggerMode(uint32_t mode);
    const Trigger &GetChosenTrigger() const { return pendingTrigger ? *pendingTrigger : trigger; }
    uint32_t GetTriggerMode() const { return trigger.mode; } // of the trigger in force
    bool IsTriggerModeSet() const { return control.TriggerCode() != 0; }
    static bool IsSynchronous(uint32_t mode) // then the exposure follows the input
    {
        return mode & (VX_TRIGGER_FALLING_SYNC | VX_TRIGGER_RISING_SYNC);
    }
    bool ExposureFollowsInput() const { return IsSynchronous(trigger.mode); }
    // Called when another trigger is in force. A sensor that refuses it throws, and the old one comes back.
    std::function<void()> onTrigger;
    void ForceTrigger(); // any thread
    // Ends a single picture that has come, if the chosen trigger waits for its end to be put in force. Each
    // call of the application begins with this.
    void EndSinglePictureIfDone();
    static constexpr uint32_t shortestDelay = 15, longestDelay = 4'000'000;
    void SetTriggerDelay(uint32_t delay); // µs; 0: none
    uint32_t GetTriggerDelay() const { return control.Configuration().triggerDelay; }
    static constexpr uint32_t maxFramesPerTrigger = 1023;
    void SetFramesPerTrigger(uint32_t count); // of the chosen trigger
    uint32_t GetFramesPerTrigger() const { return control.Configuration().framesPerTrigger; }

    // Further words of the driver's configuration. Lead: µs from the trigger to the exposure; readout: µs
    // that the sensor needs to send a frame.
    void SetTriggerTimes(uint32_t lead, uint32_t readout);
    void SetSensorFlags(uint32_t mask, bool on);
    void SetGlobalShutterFlag(bool on);
    void SetFlashForGlobalShutter(bool on); // of sensors that also have another shutter
    // The next start or resume sends the configuration, even if it has not changed.
    void ResendConfiguration() { control.Resend(); }

    // The driver's time-outs follow the timing. With an external trigger the user's time-out counts instead,
    // in ms; 0: the driver's own.
    void SetTiming(double exposureMs, double framesPerSecond);
    void SetMinTimeout(uint32_t ms) { rules.min = ms; } // for a frame; counts from the next SetTiming on
    // How long the slowest frame of the camera's sequencer takes. Counts from the next capture on.
    void SetSequencedTime(double frameMs) { rules.sequencedTime = frameMs; }
    void SetUserTimeout(uint32_t milliseconds);
    uint32_t GetUserTimeout() const { return rules.user; }

    // Room for raw frames. Refused with captureRunning while capture runs.
    struct Room {
        uint32_t images, targetMiB; // at least `images`, and more while they fit into targetMiB
        bool operator==(const Room &) const = default;
    };
    void SetRoom(const Room &room);
    Room GetRoom() const { return room.value_or(GetStandardRoom()); }
    Room GetStandardRoom() const;
    // A frame is left out when more than this many frames wait behind it; 0: never.
    void SetBacklogLimit(uint32_t waiting) { frames.backlogLimit = waiting; }
    uint32_t GetBacklogLimit() const { return frames.backlogLimit; }

    // Only one function can be registered at a time.
    void RegisterImageCallback(const CapEng::ImageCallback &callback);
    void UnregisterImageCallback();
    // Makes a change to what the frame thread uses, while that thread rests. Callbacks may call it, too.
    void BetweenFrames(const std::function<void()> &change);

    // What applications set in this class. Area, mirror and timing follow from the sensor's settings, and the
    // colour mode from the camera's list of them.
    struct Settings {
        uint32_t triggerMode = VX_TRIGGER_OFF, triggerDelay = 0;
        std::optional<uint32_t> framesPerTrigger; // none: as the trigger mode has it
        uint32_t userTimeout = 0, backlogLimit = 0;
        Room room{};
        bool operator==(const Settings &) const = default;
    };
    Settings GetSettings() const;
    void Apply(const Settings &next);
    // For a change that applies all settings, such as those of a set. If their trigger can be live, live
    // pictures go on with it. After a failure they keep their own, and the one that waited for their end
    // waits again.
    void ChangeAll(const std::function<void()> &change);
    uint32_t TriggerModeWith(const Settings &next) const; // that is in force once they are applied

private:
    void ReclaimSlots() override { frames.ReclaimSlots(); }
    void ResumeFrames() override { frames.Resume(); }
    void OnStatus(devicedriver::entry::Name name) override;
    void OnNotify() override { events.OnCapture(CaptureEvent::Notify, 0); }
    void OnReminder() override;
    void RestartLive();
    void RestartOrRemind() noexcept;
    void Connect();

    struct Asked {
        RequestedCapture capture = RequestedCapture::Nothing;
        std::pair<Step, Step> steps = {}; // before and after each request for a single picture
        uint32_t request = 0;             // the first one for it
        bool restarted = false;           // since then, so the application may ask for the picture again
    };

    // Its area is empty until the first set-up, which takes the whole sensor.
    struct Picture : formats::PictureGeometry {
        uint32_t colorMode = VX_CM_BGR8_PACKED, converter = VX_CONVERTER_MONO;
        formats::PixelType pixelType = formats::PixelType::Invalid;
        std::optional<uint32_t> screen; // colour mode of the display's image, if frames go there
    };

    void Write(const Settings &next);
    bool CanBeLive(const Trigger &next) const;
    bool MustWait(const Trigger &next) const;
    void CheckTrigger(const Trigger &next) const;
    void WriteTrigger(const Settings &next);
    void PutInForce(const Trigger &next);
    void SwitchTrigger(Trigger next);
    void ChooseTrigger(const Trigger &next);
    void SendTrigger();
    // While one lives, software triggers wait, as they come without the handle's lock.
    class TriggerBlocker {
    public:
        explicit TriggerBlocker(CCaptureEngine &capture) : capture(capture) { capture.BlockTriggers(1); }
        ~TriggerBlocker() { capture.BlockTriggers(-1); }
        TriggerBlocker(const TriggerBlocker &) = delete;

    private:
        CCaptureEngine &capture;
    };
    void BlockTriggers(int more);
    bool IsWanted() const;
    void DropRequest();
    void UsePendingTrigger();
    void StopFrames();
    KEM_RETURN_CODE StartNew(const Asked &next, uint32_t wait);
    uint32_t StartFrames(uint32_t wait);
    void RepeatLostStart();
    KEM_RETURN_CODE Await(uint32_t request, uint32_t wait);
    void CheckImage() const;
    void UpdateTimeouts(uint32_t wait);
    CImgMemPool::Plan PlanMemory() const;
    uint32_t TargetColorMode() const;
    void FitOwnImage();
    void DescribeFrames(CapEng::FrameThread::Delivery &delivery) const;
    void LayOut();
    // Sets the picture, or the room for it, and lays the slots out again. After a failure all is as before.
    template <class Setting> void Change(Setting &setting, const Setting &next);

    CDriver &driver;
    ImageStore &images;
    CaptureEvents &events;

    CaptureFacts facts;
    bool initialized = false;
    bool laidOut = false; // the slots, and all that use them, fit the picture
    Picture picture;
    std::optional<Room> room; // none until the first set-up has read it from the settings
    CapEng::TimeoutRules rules;
    Trigger trigger;                       // the one in force
    std::optional<Trigger> pendingTrigger; // the chosen trigger, until what was asked for has ended
    Asked asked;
    int blockers = 0;
    bool exclusive = false;  // for a long operation
    bool changesAll = false; // live pictures take a new trigger, too

public:
    ImageQueue queue; // delivered images that wait for the application
    CameraImages cameraImages{driver, facts};
    TransferSettings transfer{driver, facts};
    TriggerInput triggerInput{driver, facts};
    FlashOutput flash{control, facts};

private:
    CapEng::CaptureControl control;
    CImgMemPool pool;
    CapEng::FrameThread frames;

    std::mutex triggering; // held while a software trigger is sent
    std::condition_variable triggersUnblocked;
    int triggerBlockers = 0;
    std::atomic<bool> answersTriggers = false; // read without the handle's lock
    // The driver wants live capture restarted, and a task for it is under way.
    std::atomic<bool> restarting = false;
};
