// Finding, opening and closing cameras, and what the application can know of them.
#include "api/call.h"
#include "api/display.h"
#include "device/cameralist.h"
#include "device/facts.h"
#include "device/parameters/parameters.h"
#include <cstring>

static_assert(sizeof(VxCamera) == sizeof(CCameraList::Camera));
static_assert(sizeof(VxCameraInfo) == sizeof(devicedriver::BoardRecord));
static_assert(sizeof(VxSensorInfo) == 80);

namespace {

using namespace api;

void CloseCameras()
{
    for (int handle = 1; handle <= CLibrary::maxHandle; handle++)
        if (CLibrary::Instance().GetDevice(handle)) vx_ExitCamera(static_cast<uint32_t>(handle));
}

struct CloseCamerasAtExit {
    CloseCamerasAtExit() { CLibrary::Instance().closeCameras = CloseCameras; }
    ~CloseCamerasAtExit()
    {
        if (InsideCall::IsThisThread()) {
            CLibrary::Instance().Abandon();
            GlView::DisableDrawing();
        } else {
            CloseCameras();
        }
    }
};

} // namespace

void api::CloseCamerasBeforeOpenGl() { static const CloseCamerasAtExit closeCamerasAtExit; }

int vx_GetCameraList(VxCameraList *list)
{
    return CallLibrary([=] {
        CheckPointer(list);
        const auto cameras = CCameraList::Instance().Read();
        const size_t room = std::min<size_t>(list->count, cameras.size());
        if (room) std::memcpy(list->cameras, cameras.data(), room * sizeof(VxCamera));
        list->count = static_cast<uint32_t>(cameras.size());
    });
}

int vx_InitCamera(uint32_t *handle, void *window)
{
    return CallLibrary([=] {
        CheckPointer(handle);
        *handle =
            static_cast<uint32_t>(CDevice::Open(*handle, DrawableOf(window), parameters::LoadInitialSet));
        static const CloseCamerasAtExit closeCamerasAtExit;
    });
}

int vx_InitBoard(uint32_t *handle, void *window) { return vx_InitCamera(handle, window); }

int vx_ExitCamera(uint32_t handle)
{
    // A call that waits for a frame holds the handle's lock, so its wait is ended first. Closing may be
    // refused all the same.
    const InsideCall inside;
    const auto open = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    std::optional<CCaptureEngine::NoWaiting> noWaiting;
    if (open && !open->capture.IsFrameThread()) noWaiting.emplace(open->capture);
    return Call(__func__, handle, [](CDevice &camera) { camera.Close(); });
}

int vx_ExitBoard(uint32_t handle) { return vx_ExitCamera(handle); }

int vx_EnableAutoExit(uint32_t handle, int32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (mode == VX_QUERY) return Value(camera.autoExit);
        camera.autoExit = mode == 1;
        return {};
    });
}

int vx_CameraStatus(uint32_t handle, int32_t index, uint32_t value)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        Require(index == VX_STATUS_STANDBY, error::notSupported);
        if (value == VX_QUERY) return Value(camera.Sensor().IsStandby());
        Require(value <= 1);
        camera.SetCameraStandby(value == 1);
        return {};
    });
}

int vx_BoardStatus(uint32_t handle, int32_t index, uint32_t value)
{
    return vx_CameraStatus(handle, index, value);
}

int vx_GetError(uint32_t handle, int32_t *code, const char **text)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const KEM_RETURN_CODE last = camera.lastError;
        if (code) *code = TranslateErrorCode(last);
        if (text) *text = ErrorText(last);
    });
}

int vx_SetErrorReport(uint32_t handle, int32_t mode)
{
    return Call(__func__, handle, [=](CDevice &) { CLibrary::Instance().reportErrors = (mode & 1) != 0; });
}

// ---- What a camera is

int vx_GetCameraInfo(uint32_t handle, VxCameraInfo *info)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(info);
        Attempt([&] { camera.ReadIdentity(); }); // of a camera that is unplugged: as it was
        std::memcpy(info, &camera.GetBoardRecord(), sizeof *info);
    });
}

int vx_GetSensorInfo(uint32_t handle, VxSensorInfo *info)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(info);
        *info = SensorInfoOf(camera.Sensor());
        if (!std::ranges::count(camera.Sensor().Chip().GetModel().quirks.nameless, info->sensor_id)) return;
        std::ranges::fill(info->name, 0);
        Fail(error::notSupported);
    });
}

int vx_DeviceInfo(uint32_t handle, uint32_t command, VxDeviceInfo *info, int32_t size)
{
    return CallLibrary([=] {
        Require(command == VX_DEVICE_INFO_GET && info && size == sizeof *info);
        uint32_t deviceId = handle & ~VX_BY_DEVICE_ID;
        if (!(handle & VX_BY_DEVICE_ID)) {
            Require(vx_GetDeviceID(handle, &deviceId) == 0);
            Require(deviceId != 0, error::noDeviceId);
        }
        *info = CCameraList::Instance().ReadInformation(deviceId);
    });
}

int vx_GetDeviceID(uint32_t handle, uint32_t *device_id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(device_id);
        *device_id = camera.GetDeviceId();
    });
}

int vx_GetCameraType(uint32_t handle)
{
    return Call(__func__, handle, [](CDevice &camera) { return Value(camera.GetBoardType()); });
}

int vx_IsCCDSensor(uint32_t handle, uint8_t *is_ccd)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(is_ccd);
        *is_ccd = camera.IsCcdSensor();
    });
}
