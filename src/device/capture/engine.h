// From a capture request to the delivered picture. Calls that change capture are made under the camera's
// handle lock; queries may come from any thread. Behind the calls one thread delivers frames, and one reads
// what the driver tells; a third hears its notices, if it has any. None of them ever waits for the handle's
// lock.
#pragma once
#include "device/capture/flash.h"
#include "device/capture/frames.h"
#include "device/capture/timeouts.h"
#include "device/capture/transfer.h"
#include "device/capture/triggerinput.h"

class CCaptureEngine : private CapEng::ControlEvents {
public:
    static constexpr uint32_t noWait = VX_DONT_WAIT, waitForever = VX_WAIT,
                              longestWait = 429496729; // other waits: 10 ms each

    CCaptureEngine(CDriver &driver, ImageStore &images, renderer::CEngine &engine, CaptureEvents &events,
                   FrameRepairer *repairer = nullptr)
        : driver(driver), images(images), events(events), queue(images), control(driver, *this), pool(driver),
          frames(control, pool, images, engine, queue, cameraImages, events, repairer)
    {
    }
    ~CCaptureEngine() override { ExitCapture(); }

    // Life. All settings can be made before, and outlast an exit: when a lost camera came back, the same
    // calls set capture up again.
    void InitCapture(const CaptureFacts &facts);
    void ExitCapture() noexcept;
    bool IsFrameThread() const { return frames.IsThisThread(); } // which calls the application back
    void Interrupt() noexcept; // the camera went: every wait ends with 60. Any thread
    const CaptureFacts &Facts() const { return facts; }
    // While it lives, waits for a frame end with 60; capture itself goes on. Any thread.
    class NoWaiting {
    public:
        explicit NoWaiting(CCaptureEngine &capture) : frames(capture.frames) { frames.AddImpatient(1); }
        ~NoWaiting() { frames.AddImpatient(-1); }
        NoWaiting(const NoWaiting &) = delete;

    private:
        CapEng::FrameThread &frames;
    };

    // One frame, or live frames until StopCapture. With a wait they return when the (first) frame is there;
    // for one that stays in the camera they never wait.
    using Step = std::function<void()>; // of a sensor that has to be told: before the request, and after it
    void FreezeVideo(int32_t wait, const Step &before = {}, const Step &after = {});
    void CaptureVideo(uint32_t wait) { CaptureVideo(wait, true); }
    // For changes during which no capture may run: tells whether it was live and has to continue afterwards.
    // Fails while the camera is gone; live capture continues when that is back.
    bool StopForChange();
    void GoOnLive();              // after a stop, into the next image of the ring
    void ContinueLive() noexcept; // the same; if it fails, the live picture has ended
    void StopCapture();           // afterwards no frame is delivered any more
    // Between them no frame is transferred, so that the sensor can be reprogrammed. Pairs nest.
    void SuspendCapture() { control.Suspend(); }
    void ResumeCapture() noexcept;
    void ResumeStalled(); // a live picture that could not be resumed; tells of a failure
    bool IsCaptureRunning() const { return control.IsRunning(); }
    size_t MostFramesOnTheirWay() const { return IsCaptureRunning() ? pool.SlotCount() : 0; }
    bool IsLiveRunning() const { return continues || control.IsLive(); }
    // Live capture of a camera that was unplugged: when that is back, unless it is stopped before.
    std::atomic<bool> continues = false;

    double GetFramesPerSecond() const { return frames.GetFramesPerSecond(); } // from the last two frames
    CapEng::CaptureStatus GetCaptureStatus() const { return frames.GetStatus(); }
    void ResetCaptureStatus() { frames.ResetStatus(); }

    struct Modes {            // as applications give them
        uint32_t binning = 0; // the whole; the next four are parts
        uint32_t boardBinning = 0, boardSubsampling = 0, sensorBinning = 0, sensorSubsampling = 0;
        uint32_t mirror = 0;
    };
    // What the picture is; it can't change while capture runs, except in its position. Both areas are in
    // pixels of the image: as the application gets it, and as the sensor sends it to the board, which reduces
    // it further.
    void SetPicture(const Rect &area, const Rect &sent, const Modes &modes, formats::LinePadding padding = {},
                    const Place &place = {});
    void SetLineOrder(const formats::LineOrder &order);
    void SetMirror(uint32_t effects); // by the conversion; VX_MIRROR_...
    // Chooses what the camera sends for a colour mode.
    void SetColorMode(uint32_t colorMode, uint32_t converter);
    uint32_t GetColorMode() const { return picture.colorMode; }
    uint32_t GetConverter() const { return picture.converter; }
    formats::PixelType GetPixelType() const { return picture.pixelType; }
    // With a colour mode, frames go into an image of the library's own in place of the ring, which follows
    // the picture's size. Also while capture runs.
    void SetScreen(std::optional<uint32_t> colorMode);
    // Meanwhile: the next frame is converted into the first free image of the ring, too.
    void Steal(uint32_t colorMode, bool wait);

    // Trigger, in the application's mode numbers. A live picture keeps the one that it began with: another
    // that is chosen meanwhile waits until it has ended for good, also over a pause or while the camera is
    // away.
    struct Trigger {
        uint32_t mode = VX_TRIGGER_OFF;      // with VX_TRIGGER_LIVE
        std::optional<uint32_t> frames = {}; // that it starts; none: as the mode has it
        bool operator==(const Trigger &) const = default;

        bool FollowsLevel() const { return mode & (VX_TRIGGER_WHILE_LOW | VX_TRIGGER_WHILE_HIGH); }
        uint32_t LeastFrames() const { return FollowsLevel() ? 0 : 1; } // 0: as long as the input is active
        uint32_t Frames() const { return frames.value_or(LeastFrames()); }
    };
    void SetTriggerMode(uint32_t mode);
    const Trigger &GetChosenTrigger() const { return waiting ? *waiting : trigger; }
    uint32_t GetTriggerMode() const { return trigger.mode; } // in force, as the next
    bool IsTriggerModeSet() const { return control.TriggerCode() != 0; }
    std::function<void()> onTrigger; // another is in force; the sensor may refuse it
    void ForceTrigger();             // any thread
    static constexpr uint32_t shortestDelay = 15, longestDelay = 4'000'000;
    void SetTriggerDelay(uint32_t delay); // µs; 0: none
    uint32_t GetTriggerDelay() const { return control.Configuration().triggerDelay; }
    static constexpr uint32_t mostFramesPerTrigger = 1023;
    void SetFramesPerTrigger(uint32_t count); // of the chosen one
    uint32_t GetFramesPerTrigger() const { return control.Configuration().framesPerTrigger; }

    // Other words of the driver's configuration.
    void SetTriggerTimes(uint32_t lead, uint32_t readout); // µs; the second goes out with the time-outs
    void SetSensorFlags(uint32_t mask, bool on);
    void SetGlobalShutterFlag(bool on);
    void SetFlashForGlobalShutter(bool on);          // of a sensor that has several kinds
    void ResendConfiguration() { control.Resend(); } // with the next start or resume

    // The driver's time-outs follow the timing. User: for frames of an external trigger, ms; 0: the driver's
    // own.
    void SetTiming(double exposureMs, double framesPerSecond);
    void SetLeastTimeout(uint32_t ms) { rules.least = ms; } // of a frame, from the next timing on
    void SetSequencedTime(double frameMs) { rules.sequencedTime = frameMs; } // from the next capture on
    void SetUserTimeout(uint32_t milliseconds);
    uint32_t GetUserTimeout() const { return rules.user; }

    // Room for raw frames. Refused with captureRunning while capture runs.
    struct Room {
        uint32_t images, targetMiB; // at least so many, and more while they fit
        bool operator==(const Room &) const = default;
    };
    void SetRoom(const Room &room);
    Room GetRoom() const { return room.value_or(GetStandardRoom()); }
    Room GetStandardRoom() const;
    // A frame is left out when more than this many wait behind it; 0: never.
    void SetBacklogLimit(uint32_t waiting) { frames.backlogLimit = waiting; }
    uint32_t GetBacklogLimit() const { return frames.backlogLimit; }

    // A function of the application that sees each raw frame before it is converted. One at a time.
    void RegisterImageCallback(const CapEng::ImageCallback &callback);
    void UnregisterImageCallback();
    // For a change to what the frame thread uses. That thread itself, in a callback, may make it, too.
    void BetweenFrames(const std::function<void()> &change);

    // What applications set here. Area, mirror and timing follow from the sensor's settings, and the colour
    // mode from the camera's list of them.
    struct Settings {
        uint32_t triggerMode = VX_TRIGGER_OFF, triggerDelay = 0;
        std::optional<uint32_t> framesPerTrigger; // none: as the trigger mode has it
        uint32_t userTimeout = 0, backlogLimit = 0;
        Room room{};
        bool operator==(const Settings &) const = default;
    };
    Settings GetSettings() const;
    void Apply(const Settings &next);
    bool IsTriggeredWith(const Settings &next) const; // once they are applied

private:
    void TakeSlotsBack() override { frames.TakeSlotsBack(); }
    void GoOn() override { frames.GoOn(); }
    void OnStatus(devicedriver::entry::Name name) override;
    void OnNotify() override { events.OnCapture(CaptureEvent::Notify, 0); }
    void RestartLive();
    void Connect();

    struct Picture {
        Rect area;                    // empty: the whole sensor
        Place place;                  // in the images of the application
        formats::LinePadding padding; // beside the camera's extra columns
        uint32_t colorMode = VX_CM_BGR8_PACKED, converter = VX_CONVERTER_MONO;
        formats::PixelType pixelType = formats::PixelType::Invalid;
        std::optional<uint32_t> screen; // its colour mode
    };

    void Write(const Settings &next);
    bool Waits(const Trigger &next) const;
    void CheckTrigger(const Trigger &next) const;
    void WriteTrigger(const Settings &next);
    void PutInForce(const Trigger &next);
    void SwitchTrigger(Trigger next);
    void ChooseTrigger(const Trigger &next);
    void TakeWaitingTrigger();
    void Halt();
    void CaptureVideo(uint32_t wait, bool anew);
    void Begin(uint32_t wait, bool single);
    KEM_RETURN_CODE Await(uint32_t wait);
    void CheckImage() const;
    void UpdateTimeouts(uint32_t wait);
    CImgMemPool::Plan PlanMemory() const;
    uint32_t TargetColorMode() const;
    void FitScreen();
    void DescribeFrames(CapEng::FrameThread::Delivery &delivery) const;
    void LayOut();
    // Of the picture or the room for it, with the layout that follows.
    template <class Setting> void Change(Setting &setting, const Setting &next);

    CDriver &driver;
    ImageStore &images;
    CaptureEvents &events;

    CaptureFacts facts;
    bool initialized = false;
    Picture picture;
    std::optional<Room> room; // none before the first set-up
    uint32_t request = 0;     // the last start
    CapEng::TimeoutRules rules;
    Trigger trigger;                // in force
    std::optional<Trigger> waiting; // the chosen one, until the live picture has ended
    bool pausing = false;           // that does, for a change

public:
    ImageQueue queue; // of delivered images
    CameraImages cameraImages{driver, facts};
    TransferSettings transfer{driver, facts};
    TriggerInput triggerInput{driver, facts};
    FlashOutput flash{control, facts};

private:
    CapEng::CaptureControl control;
    CImgMemPool pool;
    CapEng::FrameThread frames;

    std::atomic<bool> answersTriggers = false; // read without the handle's lock
    std::atomic<bool> restarting = false;      // live capture, as the driver asked
};
