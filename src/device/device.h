// One open camera. It owns its parts and coordinates them: the parts do not know each other.
#pragma once
#include "core/errors.h"
#include "core/library.h"
#include "core/taskthread.h"
#include "device/autocontrol/autocontrol.h"
#include "device/cameralist.h"
#include "device/capture/engine.h"
#include "device/colors.h"
#include "device/display/display.h"
#include "device/events.h"
#include "device/focus/lensboard.h"
#include "device/focus/meter.h"
#include "device/hotpixels/hotpixels.h"
#include "device/lines.h"
#include "device/onboard/sequencer.h"
#include "device/parameterchoices.h"
#include "device/sensor/base.h"
#include "devicedriver/cdriver.h"
#include "devicedriver/memoryrecords.h"
#include "oslib/udp.h"
#include <atomic>
#include <memory>
#include <optional>

class CDevice final : public std::enable_shared_from_this<CDevice>,
                      public CameraWatcher,
                      private CaptureEvents {
public:
    // Opens the camera that the selector names, as vx_InitCamera takes it, and returns its handle. `prepare`
    // may change the camera before anybody else reaches it; its failure is ignored.
    static int Open(uint32_t selector, uint32_t window = 0, void (*prepare)(CDevice &) = nullptr);
    // Ends all that runs and frees the handle. The caller holds the handle's lock.
    void Close();

    // Without a camera: an image store alone. Whatever needs the camera fails with driverNotLoaded.
    CDevice();
    ~CDevice() override;

    CSensorBase &Sensor() const;
    // Standby ends a capture and switches sequencer and trigger off. The next capture wakes the camera, too.
    void SetCameraStandby(bool on);
    // Wakes the camera after the action; then a live picture goes on.
    void InStandby(const std::function<void()> &action);
    uint32_t GetDeviceId() const override { return deviceId; }
    const devicedriver::BoardRecord &GetBoardRecord() const { return board; }
    devicedriver::DeviceStatus GetStatus() const; // as the driver last reported it
    void ReadIdentity(); // reads status and board record again, as the camera's id may have changed
    bool HasGone();      // perhaps before the list shows it
    const sensor::BoardFacts &GetBoardFacts() const;
    uint8_t GetBoardType() const { return GetStatus().boardType; }
    bool IsCcdSensor() const { return GetStatus().flags & devicedriver::DeviceStatus::ccd; }
    // VX_MESSAGE_NOTICE and its event come only while the driver is told to send notices. Any thread.
    void SwitchNotice(bool on);
    // Raises a VX_MESSAGE_... and its event.
    void RaiseMessage(uint32_t message, uint32_t detail = 0) { events.Raise(message, handle, detail); }

    // All that an application can set (settings.cpp). Image memories, events and callbacks are no settings.
    struct Settings {
        renderer::ColorModeList::Settings colorModes;
        CCaptureEngine::Settings capture;
        TriggerInput::Settings triggerInput;
        CSensorBase::Settings sensor; // whether it is triggered follows from capture's
        autocontrol::AutoControl::Settings automatics;
        FlashOutput::Settings flash;
        TransferSettings::Settings transfer;
        CameraImages::Settings cameraImages;
        Lines::Settings lines;
        HotPixels::Settings hotPixels;
        renderer::ColorCorrection::Settings colorCorrection;
        ToneCurve::Settings curve;
        renderer::CEngine::Settings engine;
        CDisplay::Settings display;
        focus::Meter::Settings sharpnessMeter;
        focus::LensBoard::Settings lens;
        parameters::Replacement::Settings replacement;
        bool operator==(const Settings &) const = default;

        void SetLineUse(uint32_t lines, uint32_t use); // VX_LINE_..., in place of their old use
        void ResolveLineUses();                        // takes uses away until each line has one
        uint32_t AwaitedLines() const;                 // for which the sensor waits: they stay inputs
    };
    Settings GetSettings() const;
    const Settings &DefaultSettings() const { return defaults; } // as opening gave them
    // Fails whole or not at all. A part that has its settings already is left alone; another colour mode is
    // refused as by Colors::SetMode.
    void Apply(Settings next);
    // Applies what a reset or a loaded set brings. The sequencer and a single picture end; a live one goes
    // on.
    void Replace(Settings next);
    // For a camera that loads settings by itself. `load` makes it do so and edits the settings that the
    // library knows; those of the sensor are read back.
    void AdoptCameraSettings(const std::function<void(Settings &)> &load);
    // Nothing is captured during the action. What the application has asked for goes on after it.
    void WithCaptureStopped(const std::function<void()> &action);
    // For a new capture: checks it, and wakes the camera if it isn't refused.
    void WakeFor(CCaptureEngine::RequestedCapture next, uint32_t wait);
    // For a long operation that needs the whole camera: it may set and capture what it likes. `next` begins
    // as the present settings; what it holds at the end is applied, and what was captured goes on. After a
    // failure all is as before, or will be once an unplugged camera is back.
    void RunExclusively(const std::function<void(Settings &next)> &operation);
    // For a change that concerns several parts: if it fails, all settings are as before.
    void Change(const std::function<void()> &change);

    // Called when something has changed what frames or pictures show of the scene (conditions.cpp).
    void UpdateConditions();

    // The uses of the I/O lines (lineuses.cpp). ChangeLines takes place whole or not at all.
    uint32_t GetLinesOfUse(uint32_t use) const;
    void ChangeLines(const std::function<void(Settings &)> &change);

    // The display (displaymode.cpp). Its mode may change while capture runs. A refused mode changes nothing;
    // a display that can't be opened leaves VX_DISPLAY_BITMAP.
    void SetDisplayMode(uint32_t mode);
    void UpdateDisplayColorMode();
    // While frames go only to the display: puts the next frame into the ring, too.
    void StealNextFrame(bool wait);

    void SendToGroup(bool on); // of a network camera that has a multicast group (multicast.cpp)

    bool OnCamerasChanged(const std::vector<CCameraList::Camera> &cameras) override;
    bool IsWaitingFor(const CCameraList::Camera &camera) const override { return lost && IsOwn(camera); }

    // Of the handle rather than of a part; no settings.
    KEM_RETURN_CODE lastError = error::none; // of the last call that failed
    bool autoExit = false;                   // closes itself when the camera is unplugged

private:
    explicit CDevice(const CCameraList::Camera &camera);
    int Register();
    void CheckStandby() const;
    void EnterStandby();
    bool Owns(const CameraApiLock &lock) const;            // the handle is still this camera's
    bool IsAlike(const CCameraList::Camera &camera) const; // has this camera's technology and serial number
    bool IsOwn(const CCameraList::Camera &camera) const;
    void RememberTwins(const std::vector<CCameraList::Camera> &cameras);
    void LoadUserSet(); // that a camera behind the SDK begins with
    void SetUpLines();
    CaptureFacts ReadCaptureFacts();
    void SetUpCapture();
    void SetUpSensor(bool starts);
    void SetUpLens();
    // What the camera does for its sensor and its sequencer (coordination/sensorowner.cpp,
    // sequencerowner.cpp).
    std::unique_ptr<sensor::Owner> MakeSensorOwner();
    std::unique_ptr<sequencer::Camera> MakeSequencerOwner();
    void ReadStatus();
    void OnStatusChanged();
    sensor::BoardFacts ReadLinkFacts();
    void SetUpWith(const sensor::BoardFacts &facts, const Settings &kept);
    void SetUpAgain(const Settings &kept);
    void OnHostChanged();
    // Joins or leaves the camera's multicast group. Without an argument the camera's state decides.
    bool JoinGroup(std::optional<bool> sends = {});
    void OnUnplugged();
    void OnReconnected(const CCameraList::Camera &camera);
    void SetUpAt(const CCameraList::Camera &place);

    enum class Parts { Changed, All };
    template <class Self, class Visit> static void ForEachPart(Self &self, Visit visit);
    void Write(const Settings &next, Parts parts);
    void Fit(Settings &next) const;
    void GiveBack(Settings due);
    Settings GetOwnSettings() const;
    void OnTriggerChanged();

    void OnCapture(CaptureEvent event, uint32_t detail) override;
    void OnPicture(const Image &picture, uint32_t flags,
                   const renderer::CameraStatistics &byCamera) noexcept override;
    void AwaitDisplay() override { display.Await(); }
    void Post(TaskThread::Task task) override { tasks.Post(std::move(task)); }
    uint32_t LensPosition() const override;
    bool RunLocked(const TaskThread::Task &action);

    std::atomic<int> handle = 0;
    std::atomic<uint32_t> deviceId = 0;
    mutable std::mutex statusMutex;
    devicedriver::DeviceStatus status{};
    // Device ids of other cameras that show the same serial number, and how long they are remembered.
    std::map<uint32_t, oslib::Clock::time_point> twins;
    devicedriver::BoardRecord board{};
    std::atomic<bool> lost = false;   // the camera is unplugged
    std::atomic<bool> notice = false; // notices are on; the driver of a returned camera has to be told again
    oslib::UdpSocket membership;      // while it lives, the network brings what the camera sends to its group
    Settings defaults;
    // What a long operation couldn't give back to an unplugged camera, and what it left there.
    struct Owed {
        Settings due, left;
    };
    std::optional<Owed> owed;

public: // the parts
    TaskThread tasks{[this](const auto &task) { return RunLocked(task); }};
    CDriver driver;
    Lines lines{driver};
    ImageStore images;
    CEventHandler events;
    HotPixels hotPixels{driver};
    renderer::CEngine engine;
    Colors colors{*this};
    CDisplay display{[this] { RaiseMessage(VX_MESSAGE_OVERLAY_LOST); }};
    autocontrol::AutoControl automatics{[this](uint32_t message) { RaiseMessage(message); },
                                        [this] { return capture.MaxFramesInFlight(); }};
    CCaptureEngine capture{driver, images, engine, *this, &hotPixels};
    sequencer::Sequencer sequencer{driver, MakeSequencerOwner()};
    parameters::Replacement replacement;
    focus::Meter sharpnessMeter;
    focus::Scene scene;                     // which pictures count in a search for the focus
    focus::Probe sharpnessProbe;            // for a sensor that moves its own lens
    std::unique_ptr<focus::LensBoard> lens; // null without one
    // Converts stored raw images, apart from the live picture; null until it is set up.
    struct StoredConversion {
        renderer::CEngine engine;
        uint32_t colorMode = 0;
    };
    std::unique_ptr<StoredConversion> storedConversion;

private:
    std::unique_ptr<sensor::Owner> owner;
    std::unique_ptr<CSensorBase> sensor;
};
