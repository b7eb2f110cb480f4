// One open camera. It owns its parts and conducts them: the parts do not know each other.
#pragma once
#include "core/errors.h"
#include "core/library.h"
#include "core/taskthread.h"
#include "device/autocontrol/autocontrol.h"
#include "device/cameralist.h"
#include "device/capture/engine.h"
#include "device/display/display.h"
#include "device/events.h"
#include "device/focus/lensboard.h"
#include "device/focus/meter.h"
#include "device/hotpixels/hotpixels.h"
#include "device/lines.h"
#include "device/onboard/sequencer.h"
#include "device/onboard/tonecurve.h"
#include "device/parameterchoices.h"
#include "device/renderer/colorcorrection.h"
#include "device/sensorowner.h"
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
    // Opens the camera that the selector names, as vx_InitCamera takes it, and gives its handle. It can be
    // prepared before anybody else reaches it; a failure of that is passed over.
    static int Open(uint32_t selector, uint32_t window = 0, void (*prepare)(CDevice &) = nullptr);
    // Ends all that runs and frees the handle, whose lock is held.
    void Close();

    // Without a camera behind it: an image store alone. Whatever needs the camera fails with driverNotLoaded.
    CDevice();
    ~CDevice() override;

    CSensorBase &Sensor() const;
    // Standby ends a capture and switches sequencer and trigger off. The next capture wakes the camera, too.
    void SetCameraStandby(bool on);
    uint32_t GetDeviceId() const override { return deviceId; }
    const devicedriver::BoardRecord &GetBoardRecord() const { return board; }
    devicedriver::DeviceStatus GetStatus() const; // as the driver told it last
    void ReadIdentity();                          // these two anew: the camera's id may have changed
    bool IsSilent();                              // it is gone, perhaps before the list tells
    const sensor::BoardFacts &GetBoardFacts() const;
    uint8_t GetBoardType() const { return GetStatus().boardType; }
    bool IsCcdSensor() const { return GetStatus().flags & devicedriver::DeviceStatus::ccd; }
    // The driver sends its notice only on demand, for the event and the message alike. Any thread.
    void SwitchNotice(bool on);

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

        void SetLineUse(uint32_t which, uint32_t use); // VX_LINE_...; they lose their old one
        void SettleLines();                            // each is left with one use
        uint32_t AwaitedLines() const;                 // by the sensor; they stay inputs
    };
    Settings GetSettings() const;
    const Settings &DefaultSettings() const { return defaults; } // as opening gave them
    // Fails whole or not at all. A part that has its settings already is left alone; another colour mode is
    // refused as by SetColorMode.
    void Apply(Settings next);
    // The same for a reset or a loaded set: a capture ends for it, and a live picture begins anew.
    void Replace(Settings next); // switches the sequencer off first
    // The same for a camera that loads settings by itself. The sensor's are then read back; the action edits
    // the others.
    void TakeOver(const std::function<void(Settings &)> &load);
    void WhileStill(const std::function<void()> &action); // a capture ends, a live picture goes on behind it
    // For whatever changes several parts: if it fails, all settings are as before.
    void Change(const std::function<void()> &change);

    // The uses of the lines (lineuses.cpp). A change takes place whole or not at all.
    uint32_t GetLinesOfUse(uint32_t use) const;
    void ChangeLines(const std::function<void(Settings &)> &change);

    // Colours (colors.cpp). Refused in standby and while capture runs. The converter is the one that is
    // selected for the mode.
    void SetColorMode(uint32_t colorMode);
    // Refused the same way. VX_COLOR_MODE_ALL: for every mode that offers it.
    void SetColorConverter(uint32_t colorMode, uint32_t converter);
    // VX_BAYER_...: also for the present colour mode, if it doesn't offer that converter but can be made so.
    void SetBayerConversion(uint32_t mode);
    const renderer::ColorModeList &GetColorModes() const;
    // The camera corrects colours itself when it can and makes the colour mode itself, else the conversion
    // does.
    void SetColorCorrection(uint32_t mode, const double *parameter = nullptr);
    void SetSaturation(double u, double v);
    const renderer::ColorCorrection &GetColorCorrection() const { return colorCorrection; }
    // Curve and gamma. The wishes stay even if the camera refuses its table; the plan then tells so.
    void SetCurve(const CurveWishes &wishes);
    const ToneCurve &GetToneCurve() const { return toneCurve; }
    CurveFacts GetCurveFacts() const;

    // The display (displaymode.cpp); also while capture runs. A word that is refused changes nothing; a
    // display that can't be opened leaves VX_DISPLAY_BITMAP.
    void SetDisplayMode(uint32_t mode);
    // While frames go to the display alone: the next one goes into the ring, too.
    void StealNextFrame(bool wait);

    // Of a network camera that has a group (multicast.cpp).
    void SendToGroup(bool on);

    bool OnCamerasChanged(const std::vector<CCameraList::Camera> &cameras) override;
    bool IsWaitingFor(const CCameraList::Camera &camera) const override { return lost && IsOwn(camera); }

    // Of the handle rather than of a part; no settings.
    KEM_RETURN_CODE lastError = error::none; // of the last call that failed
    bool autoExit = false;                   // closes itself when the camera is unplugged

private:
    explicit CDevice(const CCameraList::Camera &camera);
    int Register();
    bool Owns(const CameraApiLock &lock) const;            // the handle is still this camera's
    bool IsAlike(const CCameraList::Camera &camera) const; // as far as its number tells
    bool IsOwn(const CCameraList::Camera &camera) const;
    void RememberTwins(const std::vector<CCameraList::Camera> &cameras);
    void LoadUserSet(); // of a camera behind the SDK, as it is opened
    void SetUpLines();
    CaptureFacts ReadCaptureFacts();
    void SetUpCapture();
    void SetUpColorModes(const CaptureFacts &facts); // the one that is selected stays, if it can
    static uint32_t FirstColorMode(const CaptureFacts &facts);
    void SetUpSensor();
    void SetUpLens();                                        // lens.cpp
    std::unique_ptr<sequencer::Camera> MakeSequencerOwner(); // sequencerowner.cpp
    void SetUpColorCorrection();
    void ReadStatus();
    void FollowStatus();
    sensor::BoardFacts ReadLinkFacts();
    void SetUpWith(const sensor::BoardFacts &facts, const Settings &kept);
    void SetUpAgain(const Settings &kept);
    void FollowHost();
    bool JoinGroup(std::optional<bool> sends = {}); // or leaves it; without a word, as the camera tells
    void Lose();
    void Return(const CCameraList::Camera &camera);
    void SetUpAt(const CCameraList::Camera &place);

    enum class Parts { Changed, All };
    template <class Self, class Visit> static void ForEachPart(Self &self, Visit visit);
    void Write(const Settings &next, Parts parts);
    void CheckColorModeMayChange() const;
    void FollowTrigger();
    void FollowColorMode();
    void FollowColorCorrection();
    void FollowHotPixels() { sensor->OnHotPixelMode(); }
    void ApplyCurve();
    void FollowColorModeOnDisplay();

    void OnCapture(CaptureEvent event, uint32_t detail) override;
    void OnPicture(const Image &picture, uint32_t flags,
                   const renderer::CameraStatistics &byCamera) noexcept override;
    void Post(TaskThread::Task task) override { tasks.Post(std::move(task)); }
    uint32_t LensPlace() const override;
    bool RunLocked(const TaskThread::Task &action);

    std::atomic<int> handle = 0;
    std::atomic<uint32_t> deviceId = 0;
    mutable std::mutex statusMutex;
    devicedriver::DeviceStatus status{};
    std::vector<uint32_t> twins; // device ids of cameras with the same serial number that were seen beside it
    devicedriver::BoardRecord board{};
    std::atomic<bool> lost = false;   // the camera is unplugged
    std::atomic<bool> notice = false; // is switched on, and has to be again in the next driver
    oslib::UdpSocket membership;      // makes the network bring the group to which the camera sends
    Settings defaults;
    const std::unique_ptr<sequencer::Camera> sequencerOwner = MakeSequencerOwner();

public: // the parts
    TaskThread tasks{[this](const auto &task) { return RunLocked(task); }};
    CDriver driver;
    Lines lines{driver};
    ImageStore images;
    CEventHandler events;
    HotPixels hotPixels{driver};
    renderer::CEngine engine;
    CDisplay display{[this] { events.Raise(VX_MESSAGE_OVERLAY_LOST, handle); }};
    autocontrol::AutoControl automatics{[this](uint32_t message) { events.Raise(message, handle); }};
    CCaptureEngine capture{driver, images, engine, *this, &hotPixels};
    sequencer::Sequencer sequencer{driver, *sequencerOwner};
    parameters::Replacement replacement;
    focus::Meter sharpnessMeter;
    std::unique_ptr<focus::LensBoard> lens; // null without one
    // Converts stored raw images, apart from the live picture; null until it is set up.
    struct StoredConversion {
        renderer::CEngine engine;
        uint32_t colorMode = 0;
    };
    std::unique_ptr<StoredConversion> storedConversion;

private:
    std::unique_ptr<SensorOwner> owner;
    std::unique_ptr<CSensorBase> sensor;
    std::optional<renderer::ColorModeList> colorModes;
    renderer::ColorCorrection colorCorrection;
    ToneCurve toneCurve;
};
