#include "device/device.h"
#include "core/insidecall.h"
#include "core/library.h"
#include "device/facts.h"
#include "devicedriver/talvo/usersets.h"
#include <algorithm>
#include <cstring>

using devicedriver::Request;

namespace {

// The facts of a board that may change while its camera is open.
auto LinkOf(auto &facts)
{
    return std::tie(facts.fullRateLink, facts.secondLink, facts.extendedLogic, facts.longestFlash);
}

} // namespace

CDevice::CDevice() : driver(nullptr) {}

CDevice::CDevice(const CCameraList::Camera &camera)
    : deviceId(camera.deviceIndex), driver(CCameraList::Instance().CreateDeviceDriver(camera.deviceIndex))
{
    LoadUserSet();
    ReadIdentity();
    owner = MakeSensorOwner();
    sensor = std::make_unique<CSensorBase>(*owner, status.sensorId);
    automatics.Attach(*sensor);
    capture.flash.onChange = [this] { sensor->OnFlash(); };
    capture.onTrigger = [this] {
        sensor->SetTrigger(capture.IsTriggerModeSet());
        automatics.OnTriggerChanged(capture.ExposureFollowsInput());
    };
    SetUpLines();
    colors.SetUpCorrection();
    SetUpCapture();
    if (sequencer.IsSupported()) sequencer.Reset();
}

CDevice::~CDevice() { tasks.Stop(); }

int CDevice::Open(uint32_t selector, uint32_t window, void (*prepare)(CDevice &))
{
    const CameraSelector wanted(selector);
    KEM_RETURN_CODE failure = error::noCamera;
    for (const auto &camera : CCameraList::Instance().Read()) {
        if (!wanted.Takes(camera)) continue;
        failure = error::accessDenied;
        if (camera.inUse) continue;
        std::shared_ptr<CDevice> device;
        const auto make = [&] { device.reset(new CDevice(camera)); };
        failure = CodeOf(make);
        if (failure == error::accessDenied || failure == error::noCamera) continue; // taken or gone since
        // One behind the SDK may also be in another network, or in service. If its record says neither, it
        // gets a second try: else another camera would take its place.
        const bool isBehindSdk =
            devicedriver::InterfaceOf(camera.boardType) == devicedriver::interface::talvo;
        if (failure != error::none && isBehindSdk && !camera.status) failure = CodeOf(make);
        if (failure != error::none && isBehindSdk) continue;
        Require(failure == error::none, failure);
        device->SetUpSensor(!wanted.withoutSensor);
        WithSecondTry([&] { device->colors.UpdateCurve(); });
        const bool hasLists = !device->sensor->GetModule() && !device->driver.GetFeatures();
        if (hasLists) device->hotPixels.Apply({.mode = VX_HOTPIXEL_BY_CAMERA_LIST});
        device->defaults = device->GetSettings();
        if (prepare && !wanted.withoutSensor) Attempt([&] { prepare(*device); });
        device->display.SetWindow(window);
        Attempt([&] { device->JoinGroup(); });
        return device->Register();
    }
    Fail(failure);
}

int CDevice::Register()
{
    CCameraList &list = CCameraList::Instance();
    list.Watch(devicedriver::TechnologyOfDeviceId(deviceId));
    handle = CLibrary::Instance().Add(shared_from_this());
    Require(handle != 0, error::unspecified);
    ChangeOrUndo([&] { list.AddWatcher(shared_from_this()); },
                 [this] {
                     const CameraApiLock lock(handle);
                     if (Owns(lock)) Close();
                 });
    return handle;
}

void CDevice::LoadUserSet()
{
    if (const auto features = driver.GetFeatures())
        talvo::LoadUserSetAtOpening(*features, parameters::InitialSet());
}

void CDevice::SetUpLines()
{
    lines.SetUp(LineFactsOf(owner->Facts(), sensor->Chip().GetModel()));
    const auto &signals = owner->Facts().signals;
    if (!signals) return;
    capture.flash.Apply({.mode = signals->flashFunction, .times = {}});
    lines.afterDirections = [this] {
        devicedriver::IoRecord record = capture.flash.GetRecord();
        driver.Control(Request::FlashRecord, record);
    };
}

CaptureFacts CDevice::ReadCaptureFacts()
{
    devicedriver::CapabilityBlock capabilities{};
    driver.Control(Request::PixelTypes, capabilities);
    return CaptureFactsOf(owner->Facts(), sensor->Chip(), capabilities.pixelTypes);
}

void CDevice::SetUpCapture()
{
    const CaptureFacts facts = ReadCaptureFacts();
    if (!colors.modes) colors.SetUpModes(facts);
    capture.InitCapture(facts);
}

void CDevice::SetUpSensor(bool starts)
{
    if (!starts) {
        Attempt([this] { sensor->Derive(); }); // refused without a calibration
        return;
    }
    WithSecondTry([this] { sensor->SensorInitialize(); });
    SetUpLens();
}

void CDevice::Close()
{
    Require(!capture.IsFrameThread(), error::accessDenied); // it would wait for itself
    const CCaptureEngine::NoWaiting noWaiting(capture);     // the frame thread may wait in a callback
    capture.AwaitRest();
    capture.Interrupt(); // nobody waits for the driver to stop
    tasks.Stop();
    capture.ExitCapture();
    display.Close();
    display.viewer.reset();
    if (sensor && !sensor->IsUntouched()) {
        if (sensor->HasStandby()) Attempt([this] { sensor->SetCameraStandby(true); });
        Attempt([this] { sensor->OnBoardExit(); });
    }
    membership = {};
    // Closes the driver now, not with the last reference: somebody may open the camera again at once.
    driver.Reconnect(nullptr);
    CCameraList::Instance().RemoveWatcher(*this);
    CLibrary::Instance().Remove(handle);
    // An application that hears of it, or waited for something, may open the camera again at once.
    RaiseMessage(VX_MESSAGE_CLOSED);
    events.userEvents.CloseAll();
    Attempt([this] { capture.queue.Close(); });
}

CSensorBase &CDevice::Sensor() const
{
    Require(sensor != nullptr, error::driverNotLoaded);
    return *sensor;
}

const sensor::BoardFacts &CDevice::GetBoardFacts() const
{
    Require(owner != nullptr, error::driverNotLoaded);
    return owner->Facts();
}

void CDevice::SetCameraStandby(bool on)
{
    if (!on) return Sensor().SetCameraStandby(false);
    CheckStandby();
    capture.StopCapture();
    EnterStandby();
}

void CDevice::InStandby(const std::function<void()> &action)
{
    CheckStandby();
    capture.EndSinglePicture();
    const CCaptureEngine::CaptureBlocker blocker(capture);
    EnterStandby();
    const KEM_RETURN_CODE code = CodeOf(action);
    Sensor().SetCameraStandby(false);
    Require(code == error::none, code);
}

void CDevice::CheckStandby() const
{
    Require(Sensor().HasStandby(), error::notSupportedByCamera);
    Sensor().CheckTrigger(VX_TRIGGER_OFF);
}

void CDevice::EnterStandby()
{
    sequencer.SwitchOff();
    capture.SetTriggerMode(VX_TRIGGER_OFF);
    Sensor().SetCameraStandby(true);
}

void CDevice::WakeFor(CCaptureEngine::RequestedCapture next, uint32_t wait)
{
    capture.Check(next, wait);
    Sensor().PrepareCapture();
}

devicedriver::DeviceStatus CDevice::GetStatus() const
{
    std::lock_guard lock(statusMutex);
    return status;
}

void CDevice::ReadStatus()
{
    devicedriver::DeviceStatus answer{};
    driver.Control(Request::DeviceStatus, answer);
    std::lock_guard lock(statusMutex);
    status = answer;
}

// The facts from the opening, but link and timing as the status reports them now.
sensor::BoardFacts CDevice::ReadLinkFacts()
{
    sensor::BoardFacts facts = owner->Facts();
    const sensor::BoardFacts now = ReadBoardFacts(driver, GetStatus());
    LinkOf(facts) = LinkOf(now);
    return facts;
}

// Link and timing shape frames and limits. So if the status reports others, the camera is set up again.
void CDevice::OnStatusChanged()
{
    if (lost) return;
    const sensor::BoardFacts facts = ReadLinkFacts();
    if (LinkOf(facts) == LinkOf(owner->Facts())) return;
    const Settings kept = GetSettings();
    const CCaptureEngine::CaptureBlocker blocker(capture);
    SetUpWith(facts, kept);
}

// If the camera can't have its settings with the new facts, it is set up with the old ones again.
void CDevice::SetUpWith(const sensor::BoardFacts &facts, const Settings &kept)
{
    const bool standby = sensor->IsStandby();
    const auto setUp = [&](const sensor::BoardFacts &with) {
        capture.ExitCapture();
        owner->SetFacts(with);
        SetUpAgain(kept);
        sensor->SetCameraStandby(standby);
    };
    const sensor::BoardFacts before = owner->Facts();
    if (Attempt([&] { setUp(facts); })) return;
    ChangeOrUndo([&] { setUp(before); }, [&] { sensor->SetCameraStandby(standby); });
}

void CDevice::SetUpAgain(const Settings &kept)
{
    sequencer.BatchChanges([&] {
        SetUpCapture();
        SetUpSensor(!sensor->IsUntouched());
        Write(kept, Parts::All);
    });
    sequencer.Restore();
    if (lens) lens->Restore();
}

void CDevice::ReadIdentity()
{
    ReadStatus();
    board = driver.ReadMemory<devicedriver::BoardRecord>(memoryMap.board);
}

bool CDevice::HasGone()
{
    devicedriver::DeviceStatus answer;
    return CodeOf([&] { driver.Control(Request::DeviceStatus, answer); }) == error::noCamera;
}

void CDevice::SwitchNotice(bool on)
{
    devicedriver::NoticeSwitch request{.on = on};
    driver.Control(Request::SwitchNotice, request);
    notice = on;
}

// ---- Losing and finding the camera

bool CDevice::OnCamerasChanged(const std::vector<CCameraList::Camera> &cameras)
{
    RememberTwins(cameras);
    const auto here = std::ranges::find_if(cameras, [this](const auto &camera) { return IsOwn(camera); });
    if (!lost && (here == cameras.end() || HasGone())) OnUnplugged();
    const bool isBack = here != cameras.end() && lost;
    if (isBack) Attempt([&] { OnReconnected(*here); });
    if (GetBoardType() == devicedriver::interface::multicast) tasks.Post([this] { OnHostChanged(); });
    return isBack && lost;
}

void CDevice::OnUnplugged()
{
    capture.Interrupt(); // a call that waits for a frame holds the lock
    const CameraApiLock lock(handle);
    if (lost || !Owns(lock)) return;
    lost = true;
    RaiseMessage(VX_MESSAGE_UNPLUGGED);
    if (autoExit) Close();
}

// Fails while a camera that is back isn't ready yet, and is then called again.
void CDevice::OnReconnected(const CCameraList::Camera &camera)
{
    const CameraApiLock lock(handle);
    if (!Owns(lock) || !lost) return;
    {
        const CCaptureEngine::CaptureBlocker blocker(capture); // a live picture goes on after it
        ChangeOrUndo([&] { SetUpAt(camera); },
                     [this] {
                         capture.ExitCapture();
                         driver.Close();
                         capture.Interrupt(); // as long as the camera is lost, no call waits for a frame
                     });
        lost = false;
        if (!capture.IsLiveRequested()) capture.StopCapture(); // puts a waiting trigger in force
    }
    RaiseMessage(VX_MESSAGE_RECONNECTED);
}

void CDevice::SetUpAt(const CCameraList::Camera &place)
{
    capture.EndSinglePicture();
    const Settings kept = GetOwnSettings();
    capture.ExitCapture();
    driver.Reconnect(CCameraList::Instance().CreateDeviceDriver(place.deviceIndex));
    deviceId = place.deviceIndex;
    LoadUserSet();
    ReadStatus();
    SetUpWith(ReadLinkFacts(), kept); // it may be on another kind of port
    owed.reset();
    if (notice) SwitchNotice(true);
    Attempt([this] { JoinGroup(); });
}

// A camera may come back at another port. One that was there before is a twin with its serial number.
bool CDevice::IsOwn(const CCameraList::Camera &camera) const
{
    if (!IsAlike(camera)) return false;
    if (camera.deviceIndex == deviceId) return true;
    std::lock_guard lock(statusMutex);
    return !camera.inUse && !twins.contains(camera.deviceIndex);
}

// While this camera is away, its twins keep their places. So does one that went shortly before: cameras that
// are unplugged together, as with their hub, go one after another.
void CDevice::RememberTwins(const std::vector<CCameraList::Camera> &cameras)
{
    if (lost) return;
    bool isListed = false;
    std::vector<uint32_t> others;
    for (const auto &camera : cameras) {
        if (!IsAlike(camera)) continue;
        if (camera.deviceIndex == deviceId)
            isListed = true;
        else
            others.push_back(camera.deviceIndex);
    }
    using oslib::Clock;
    const auto now = Clock::now(), shortly = now + std::chrono::seconds(3);
    std::lock_guard lock(statusMutex);
    std::erase_if(twins, [=](const auto &twin) { return twin.second < now; });
    if (!isListed) return;
    for (auto &twin : twins) twin.second = std::min(twin.second, shortly);
    for (const uint32_t id : others) twins[id] = Clock::time_point::max();
}

// Each technology has serial numbers of its own.
bool CDevice::IsAlike(const CCameraList::Camera &camera) const
{
    using devicedriver::TechnologyOfDeviceId;
    if (&TechnologyOfDeviceId(camera.deviceIndex) != &TechnologyOfDeviceId(deviceId)) return false;
    // Some drivers report the last byte of a long serial number only in the list; in the status it is 0.
    const auto own = GetStatus();
    const size_t last = sizeof own.serial - 1;
    return std::memcmp(camera.serial, own.serial, own.serial[last] ? sizeof own.serial : last) == 0;
}

bool CDevice::Owns(const CameraApiLock &lock) const { return lock && &*lock == this; }

// ---- What capture reports

void CDevice::OnCapture(CaptureEvent event, uint32_t detail)
{
    if (event == CaptureEvent::StatusChanged && Attempt([this] { ReadStatus(); }))
        tasks.Post([this] { OnStatusChanged(); });
    RaiseMessage(static_cast<uint32_t>(event), detail);
}

void CDevice::OnPicture(const Image &picture, uint32_t flags,
                        const renderer::CameraStatistics &byCamera) noexcept
{
    Attempt([&] {
        if (automatics.meter.Measure(picture, flags, byCamera)) tasks.Post([this] { automatics.Step(); });
    });
    if (lens && scene.IsIn(picture.frame)) lens->OnPicture(picture);
    if (sensor->GetModule() && scene.IsIn(picture.frame)) sharpnessProbe.OnPicture(picture, tasks);
    display.Show(picture, capture.HasMoreFrames());
}

uint32_t CDevice::LensPosition() const
{
    if (lens) return lens->drive.Position();
    const sensor::Module *module = sensor->GetModule();
    return module ? static_cast<uint32_t>(module->LensPosition()) : 0;
}

bool CDevice::RunLocked(const TaskThread::Task &action)
{
    std::optional<CameraApiLock> lock;
    const KEM_RETURN_CODE code = CodeOf([&] {
        const InsideCallback briefly;
        lock.emplace(handle);
    });
    if (lock && Owns(*lock)) Attempt(action);
    return code != error::accessDenied;
}
