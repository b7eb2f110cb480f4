// Starting and stopping captures, their time-outs, and what is known of their losses.
#include "api/call.h"

// Runs the capture side of the interface: starting live or single captures, stopping them,
// time-outs, buffer settings and loss counts. Each exported function gives Call its handle and a
// function that receives the CDevice, and the state it reads or changes sits in camera.capture.
// Two of the calls find their work in a table, where a row ties a command number to a small
// function. The loss record can be read by a status command and by a call of its own; both go
// through GetErrors, so they report the same numbers.
static_assert(sizeof(VxCaptureErrors) == 1088);

namespace {

using namespace api;

void GetErrors(CDevice &camera, VxCaptureErrors &errors) { errors = camera.capture.GetCaptureStatus(); }

void ResetErrors(CDevice &camera) { camera.capture.ResetCaptureStatus(); }

// Unlike GetErrors, this asks the camera itself through its driver, so it costs an exchange and
// can fail where the engine's own counts can't.
uint32_t GetFirmwareStatus(CDevice &camera)
{
    Packet packet(Packet::GetFirmwareStatus);
    camera.driver.Ask(packet, 10, 10);
    return packet.Get<uint32_t>(6); // the last four of the ten bytes
}

// ---- vx_CaptureConfiguration

template <auto get, auto field> uint32_t GetRoom(CDevice &camera) { return (camera.capture.*get)().*field; }
// Memory target and image count live in one Room, so a setter reads the whole, changes the field
// named by the template argument and writes the whole back. Writing a fresh Room instead would
// reset the other field.
template <auto field> void SetRoom(CDevice &camera, uint32_t value)
{
    auto room = camera.capture.GetRoom();
    room.*field = value;
    camera.capture.SetRoom(room);
}
uint32_t GetBacklogLimit(CDevice &camera) { return camera.capture.GetBacklogLimit(); }
void SetBacklogLimit(CDevice &camera, uint32_t frames) { camera.capture.SetBacklogLimit(frames); }

using Engine = CCaptureEngine;
// Current and default values share the GetRoom template: only the getter differs, Engine::GetRoom
// or Engine::GetStandardRoom.
constexpr Command configurations[] = {
    Row<SetBacklogLimit>(VX_CAPTURE_SET_BACKLOG),
    Row<GetBacklogLimit>(VX_CAPTURE_GET_BACKLOG),
    Row<SetRoom<&Engine::Room::targetMiB>>(VX_CAPTURE_SET_BUFFER_MEMORY),
    Row<GetRoom<&Engine::GetRoom, &Engine::Room::targetMiB>>(VX_CAPTURE_GET_BUFFER_MEMORY),
    Row<GetRoom<&Engine::GetStandardRoom, &Engine::Room::targetMiB>>(VX_CAPTURE_GET_BUFFER_MEMORY_DEFAULT),
    Row<SetRoom<&Engine::Room::images>>(VX_CAPTURE_SET_BUFFER_COUNT),
    Row<GetRoom<&Engine::GetRoom, &Engine::Room::images>>(VX_CAPTURE_GET_BUFFER_COUNT),
    Row<GetRoom<&Engine::GetStandardRoom, &Engine::Room::images>>(VX_CAPTURE_GET_BUFFER_COUNT_DEFAULT),
};

constexpr Command statusCommands[] = {
    Row<ResetErrors>(VX_CAPTURE_STATUS_RESET),
    Row<GetErrors>(VX_CAPTURE_STATUS_GET),
    Row<GetFirmwareStatus>(VX_CAPTURE_STATUS_GET_FIRMWARE),
};

} // namespace

int vx_FreezeVideo(uint32_t handle, int32_t wait)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // The camera is woken before anything else touches the sensor. The signed wait is passed
        // on as unsigned, so -1 arrives as 4294967295.
        camera.WakeFor(CCaptureEngine::RequestedCapture::Single, static_cast<uint32_t>(wait));
        // Automatics work on the task thread, which may not get the handle's lock between two calls of this
        // function. So they work here, before each frame and after it.
        camera.automatics.Step();
        CSensorBase &sensor = camera.Sensor();
        // The sensor's part in a still is passed in as two callbacks. They refer to locals of this
        // lambda, so the engine must not keep them after FreezeVideo returns.
        camera.capture.FreezeVideo(
            static_cast<uint32_t>(wait), [&] { sensor.LeaveStill(); }, [&] { sensor.TakeStill(); });
        camera.automatics.Step();
    });
}

int vx_CaptureVideo(uint32_t handle, uint32_t wait)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        // The query is answered before WakeFor, so asking doesn't wake the camera or start
        // anything.
        if (wait == VX_QUERY) return Value(camera.capture.IsLiveRequested());
        camera.WakeFor(CCaptureEngine::RequestedCapture::Live, wait);
        camera.capture.CaptureVideo(wait);
        return {};
    });
}

int vx_StopLiveVideo(uint32_t handle, uint32_t wait)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // Every accepted value stops the capture in the same way; wait is checked here and not
        // used again.
        Require(wait <= VX_WAIT || wait == VX_FORCE_STOP);
        camera.Sensor().OnStopLive();
        camera.capture.StopCapture();
        // Cleared last, after the capture has been stopped, so that images of the ended capture
        // don't stay in the list.
        camera.capture.cameraImages.Clear();
    });
}

int vx_GetFramesPerSecond(uint32_t handle, double *frames_per_second)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(frames_per_second);
        *frames_per_second = camera.capture.GetFramesPerSecond();
    });
}

// ---- Time-outs, in units of 10 ms

int vx_SetTimeout(uint32_t handle, int32_t kind, uint32_t timeout)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(kind == VX_TIMEOUT_TRIGGER, error::notSupported);
        // From 429496729 on, the value becomes UINT32_MAX instead of being multiplied, which keeps
        // the product from wrapping. The largest value that is multiplied, 429496728, gives
        // 4294967280 and still fits.
        camera.capture.SetUserTimeout(timeout >= UINT32_MAX / 10 ? UINT32_MAX : timeout * 10);
    });
}

int vx_GetTimeout(uint32_t handle, int32_t kind, uint32_t *timeout)
{
    // Undoes the factor of ten from vx_SetTimeout: 25 was kept as 250 and reads as 25. The capped
    // UINT32_MAX reads as 429496729, which sets the same cap again if it is handed back.
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(timeout);
        Require(kind == VX_TIMEOUT_TRIGGER, error::notSupported);
        *timeout = camera.capture.GetUserTimeout() / 10;
    });
}

// ---- Losses and memory

int vx_CaptureStatus(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // A null parameter has its own error code for the firmware command; the other status
        // commands report it as an invalid parameter.
        const bool firmware = command == VX_CAPTURE_STATUS_GET_FIRMWARE;
        RunCommand(statusCommands,
                   {.unknown = error::invalidParameter,
                    .null = firmware ? error::nullPointer : error::invalidParameter},
                   camera, command, parameter, size);
    });
}

int vx_GetCaptureErrorInfo(uint32_t handle, VxCaptureErrors *errors, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // The size must match exactly, and a null pointer and a wrong size share one error code.
        // The test comes first because GetErrors writes through the reference unconditionally.
        Require(errors && size == sizeof *errors, error::unspecified);
        GetErrors(camera, *errors);
    });
}

int vx_ResetCaptureErrorInfo(uint32_t handle) { return Call(__func__, handle, ResetErrors); }

int vx_CaptureConfiguration(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RunCommand(configurations,
                   {.unknown = error::invalidParameter, .null = error::nullPointer, .sizeFirst = true},
                   camera, command, parameter, size);
    });
}
