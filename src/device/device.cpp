#include "device/device.h"
#include "core/library.h"
#include "device/sensorowner.h"
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

using devicedriver::Request;

namespace {

sensor::BoardFacts ReadBoardFacts(CDriver &driver, const devicedriver::DeviceStatus &status)
{
    constexpr uint8_t hasLinkRecord = 0x08, anyClock = 0x04;
    devicedriver::LinkRecord link{};
    if (status.flags & hasLinkRecord) link = driver.ReadMemory<devicedriver::LinkRecord>(20, 0);
    return {
        .type = status.boardType,
        .subType = driver.ReadMemory<uint16_t>(2, 6),
        .triggerInputs = status.triggerEdges,
        .outputLines = status.outputLines,
        .features = driver.ReadFeature<std::array<uint32_t, 3>>(0)[0],
        .fullRateLink = link.IsFullRate(),
        .secondLink = link.mode == 2,
        .persistentMemory = link.HasPersistentMemory(),
        .anyClock = (status.extension & anyClock) != 0,
        .longestFlash = status.boardType == 0x62 && !(link.flags & 0x300) ? 1'000'000U : 4'000'000U,
    };
}

// The output lines that can carry the flash.
uint32_t FlashLinesOf(const sensor::BoardFacts &board)
{
    return board.type == 0x81 || board.type == 0x84 || board.secondLink ? 0 : board.outputLines;
}

CaptureFacts CaptureFactsOf(const sensor::BoardFacts &board, const sensor::Sensor &sensor,
                            uint64_t pixelTypes)
{
    const sensor::Model &model = sensor.Row();
    constexpr uint32_t sequencer = 0x200000;
    return {
        .boardType = board.type,
        .features = board.features,
        .pixelTypes = pixelTypes,
        .color = sensor.Colors(),
        .width = model.size.width,
        .height = model.size.height,
        .extraColumns = model.extraColumns,
        .extraLines = model.extraLines,
        .bufferParameter = model.bufferParameter,
        .timeoutFactor = model.timeoutFactor,
        .fullRateLink = board.fullRateLink,
        .sequencerTrailer = board.fullRateLink && board.Has(sequencer),
        .framesPerTrigger = board.IsUsb3() || board.IsNetwork(),
        .synchronousTrigger = board.TakesSynchronousTriggers(),
        .globalShutter = model.globalShutter,
        .earlyFlash = board.anyClock,
        .longestFlash = board.longestFlash,
        .flashLines = FlashLinesOf(board),
    };
}

} // namespace

CDevice::CDevice() : driver(nullptr) {}

CDevice::CDevice(const CCameraList::Camera &camera)
    : deviceId(camera.deviceIndex), driver(CCameraList::Instance().CreateDeviceDriver(camera.deviceIndex))
{
    driver.Control(Request::DeviceStatus, status);
    board = driver.ReadMemory<devicedriver::BoardRecord>(1, 0x1F00);
    owner = std::make_unique<SensorOwner>(driver, ReadBoardFacts(driver, status), capture, engine);
    sensor = std::make_unique<CSensorBase>(*owner, status.sensorId);
    if (const auto *colors = sensor->Chip().Row().colors; colors && sensor->Chip().IsColor()) {
        std::array<renderer::Matrix, 3> presets;
        for (size_t i = 0; i < presets.size(); i++) presets[i] = std::to_array(colors->records[i].matrix);
        colorCorrection.SetPresets(colors->modes, presets);
    }
    SetUpCapture();
}

CDevice::~CDevice() = default;

int CDevice::Open(uint32_t selector)
{
    const CameraSelector wanted(selector);
    KEM_RETURN_CODE failure = error::noCamera;
    for (const auto &camera : CCameraList::Instance().Read()) {
        if (!wanted.Takes(camera)) continue;
        failure = error::accessDenied;
        if (camera.inUse) continue;
        std::shared_ptr<CDevice> device;
        failure = CodeOf([&] { device.reset(new CDevice(camera)); });
        if (failure == error::accessDenied || failure == error::noCamera) continue; // taken or gone since
        Require(failure == error::none, failure);
        if (!wanted.withoutSensor) device->SetUpSensor();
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
    OnCamerasChanged(list.Read()); // it may have gone before the watch knew of it
    return handle;
}

void CDevice::SetUpCapture()
{
    devicedriver::CapabilityBlock capabilities{};
    driver.Control(Request::PixelTypes, capabilities);
    const CaptureFacts facts = CaptureFactsOf(owner->Facts(), sensor->Chip(), capabilities.pixelTypes);
    if (!colorModes) {
        constexpr uint32_t standardMode = 1;
        colorModes.emplace(facts.pixelTypes, facts.color, facts.boardType);
        capture.SetColorMode(standardMode, colorModes->Find(standardMode).current);
    }
    capture.InitCapture(facts);
}

void CDevice::SetUpSensor()
{
    const auto start = [this] { sensor->SensorInitialize(); };
    if (CodeOf(start) != error::none) Require(CodeOf(start) == error::none, error::sensorInitialization);
}

void CDevice::Close()
{
    Require(!capture.IsFrameThread(), error::accessDenied); // it would wait for itself
    events.Raise(message::closed, handle);
    events.userEvents.Clear();
    CodeOf([this] { capture.queue.Exit(); }); // who waits for a picture would keep the camera open
    capture.ExitCapture();
    if (sensor) CodeOf([this] { sensor->SetCameraStandby(true); });
    // Not with the last reference: the next to open the camera may be there already.
    driver.Reconnect(nullptr);
    CLibrary::Instance().Remove(handle);
}

CSensorBase &CDevice::Sensor() const
{
    Require(sensor != nullptr, error::driverNotLoaded);
    return *sensor;
}

void CDevice::SetCameraStandby(bool on)
{
    if (on) {
        capture.StopCapture();
        capture.SetTriggerMode(0);
        Sensor().SetTrigger(false);
    }
    Sensor().SetCameraStandby(on);
}

// ---- Colours

const renderer::ColorModeList &CDevice::GetColorModes() const
{
    Require(colorModes.has_value(), error::driverNotLoaded);
    return *colorModes;
}

void CDevice::SetColorMode(uint32_t colorMode)
{
    Require(!Sensor().IsStandby(), error::standby);
    Require(!capture.IsCaptureRunning(), error::captureRunning);
    const uint32_t converter = colorModes->Find(colorMode).current;
    capture.SetColorMode(colorMode, converter);
    if (const auto mode = renderer::converter::BayerModeOf(converter)) engine.SetBayerConversionMode(*mode);
    sensor->OnColorMode();
    ApplyColorCorrection();
}

void CDevice::SetColorConverter(uint32_t colorMode, uint32_t converter)
{
    Require(!capture.IsCaptureRunning(), error::captureRunning);
    Require(colorModes.has_value(), error::driverNotLoaded);
    colorModes->SelectConverter(colorMode, converter);
    SetColorMode(capture.GetColorMode());
}

void CDevice::SetColorCorrection(uint32_t mode, const double *parameter)
{
    colorCorrection.SetMode(mode, parameter);
    ApplyColorCorrection();
}

void CDevice::SetColorCorrection(const renderer::ColorCorrection &correction)
{
    colorCorrection = correction;
    ApplyColorCorrection();
}

void CDevice::SetSaturation(double u, double v)
{
    colorCorrection.SetSaturation(u, v);
    ApplyColorCorrection();
}

void CDevice::ApplyColorCorrection()
{
    const renderer::Matrix matrix = colorCorrection.Current();
    engine.SetColorCorrection(matrix);
    constexpr uint32_t feature = 8, on = 16, off = 0;
    if (!owner || !owner->Facts().Has(feature)) return;

    const bool byCamera = capture.GetConverter() == renderer::converter::camera &&
                          formats::LayoutOf(capture.GetColorMode()).family != formats::PixelLayout::Grey;
    std::array<uint32_t, 10> words{1};
    for (size_t i = 0; i < matrix.size(); i++)
        words[i + 1] = static_cast<uint32_t>(static_cast<int32_t>(matrix[i] * 256)) & 0xFFF;
    driver.WriteFeature(feature, words, byCamera && matrix != renderer::identity ? on : off);
}

// ---- Losing and finding the camera

void CDevice::OnCamerasChanged(const std::vector<CCameraList::Camera> &cameras)
{
    // It may be plugged in at another place than before.
    const auto here = std::ranges::find_if(cameras, [this](const auto &camera) {
        return HasSerialOf(camera) && (camera.deviceIndex == deviceId || !camera.inUse);
    });
    const auto isSilent = [this] {
        devicedriver::DeviceStatus answer;
        return CodeOf([&] { driver.Control(Request::DeviceStatus, answer); }) != error::none;
    };
    if (!lost && (here == cameras.end() || isSilent())) Lose();
    // When it fails the camera has gone again, and the next change brings another try.
    if (lost && here != cameras.end()) CodeOf([&] { Return(*here); });
}

void CDevice::Lose()
{
    capture.Interrupt(); // who waits for a frame holds the lock
    const CameraApiLock lock(handle);
    if (lost || !Owns(lock)) return;
    lost = true;
    events.Raise(message::removed, handle);
    if (autoExit) Close();
}

void CDevice::Return(const CCameraList::Camera &camera)
{
    const CameraApiLock lock(handle);
    if (!lost || !Owns(lock)) return;
    continues |= capture.IsLiveRunning(); // it was, and nobody stopped it since
    capture.ExitCapture();
    driver.Reconnect(CCameraList::Instance().CreateDeviceDriver(camera.deviceIndex));
    deviceId = camera.deviceIndex;
    SetUpCapture();
    SetUpSensor();
    capture.triggerInput.Restore();
    ApplyColorCorrection();
    lost = false;
    if (std::exchange(continues, false)) capture.ContinueLive();
    events.Raise(message::returned, handle);
}

bool CDevice::HasSerialOf(const CCameraList::Camera &camera) const
{
    return std::memcmp(camera.serial, status.serial, sizeof status.serial) == 0;
}

bool CDevice::Owns(const CameraApiLock &lock) const { return lock && &*lock == this; }

// ---- What capture tells

void CDevice::OnCapture(CaptureEvent event, uint32_t detail)
{
    events.Raise(static_cast<uint32_t>(event), handle, detail);
}

bool CDevice::RunLocked(const std::function<void()> &action)
{
    InsideCallback briefly;
    return CodeOf([&] {
               CameraApiLock lock(handle);
               Require(Owns(lock), error::invalidHandle);
               CodeOf(action);
           }) != error::accessDenied;
}
