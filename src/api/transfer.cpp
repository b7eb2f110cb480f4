// How frames travel to the computer, and the images that stay in the camera until they are asked for.
#include "api/call.h"

namespace {

using namespace api;
using Times = TransferSettings::Settings;

// ---- vx_Transfer

uint32_t GetSupported(CDevice &camera)
{
    return camera.capture.transfer.IsSupported() ? VX_TRANSFER_IMAGE_DELAY | VX_TRANSFER_PACKET_INTERVAL : 0;
}

template <auto time> uint32_t GetTime(CDevice &camera) { return camera.capture.transfer.GetSettings().*time; }

template <auto time> void SetTime(CDevice &camera, uint32_t microseconds)
{
    Times next = camera.capture.transfer.GetSettings();
    next.*time = microseconds;
    camera.capture.transfer.Apply(next);
}

VxTransferRange GetTimeRange(CDevice &) { return {0, TransferSettings::longestTime, 1, 0, UINT32_MAX}; }

constexpr Command timeCommands[] = {
    Row<GetSupported>(VX_TRANSFER_GET_SUPPORTED), // the only command that all cameras know
    Row<SetTime<&Times::imageDelay>>(VX_TRANSFER_SET_IMAGE_DELAY),
    Row<GetTime<&Times::imageDelay>>(VX_TRANSFER_GET_IMAGE_DELAY),
    Row<GetTimeRange>(VX_TRANSFER_GET_IMAGE_DELAY_RANGE),
    Row<SetTime<&Times::packetInterval>>(VX_TRANSFER_SET_PACKET_INTERVAL),
    Row<GetTime<&Times::packetInterval>>(VX_TRANSFER_GET_PACKET_INTERVAL),
    Row<GetTimeRange>(VX_TRANSFER_GET_PACKET_INTERVAL_RANGE),
};

void SetMode(CDevice &camera, uint32_t mode)
{
    Require(mode == VX_TRANSFER_TO_HOST || mode == VX_TRANSFER_KEEP_IN_CAMERA);
    camera.capture.cameraImages.Apply({mode});
}
uint32_t GetMode(CDevice &camera) { return camera.capture.cameraImages.GetSettings().mode; }
uint32_t GetModes(CDevice &camera) { return camera.capture.cameraImages.SupportedModes(); }

constexpr Command modeCommands[] = {
    Row<SetMode>(VX_TRANSFER_SET_MODE),
    Row<GetMode>(VX_TRANSFER_GET_MODE),
    Row<GetModes>(VX_TRANSFER_GET_MODE_SUPPORTED),
};

// ---- vx_ImageBuffer

VxSequenceRange GetSequences(CDevice &camera)
{
    const auto [first, last] = camera.capture.cameraImages.GetSequenceRange();
    return {first, last};
}

// The camera's number of the image that came with the trigger: a sequence ends with the trigger's burst.
uint32_t NumberAtTrigger(CDevice &camera, CameraImages::Range images)
{
    return images.last + 1 - camera.capture.GetFramesPerTrigger();
}

void GetImages(CDevice &camera, VxSequenceImages &record)
{
    const auto images = camera.capture.cameraImages.GetImageRange(record.sequence);
    const uint32_t origin = NumberAtTrigger(camera, images);
    record.first = static_cast<int32_t>(images.first - origin);
    record.last = static_cast<int32_t>(images.last - origin);
}

void Fetch(CDevice &camera, VxCameraImage image)
{
    CameraImages &kept = camera.capture.cameraImages;
    const uint32_t origin = NumberAtTrigger(camera, kept.GetImageRange(image.sequence));
    kept.TransferImage(image.sequence, origin + static_cast<uint32_t>(image.number));
}

void Release(CDevice &camera, uint32_t last) { camera.capture.cameraImages.ReleaseSequencesUpTo(last); }

constexpr Command imageCommands[] = {
    Row<GetSequences>(VX_IMAGE_BUFFER_GET_SEQUENCES),
    Row<GetImages>(VX_IMAGE_BUFFER_GET_IMAGES),
    Row<Fetch>(VX_IMAGE_BUFFER_FETCH),
    Row<Release>(VX_IMAGE_BUFFER_RELEASE),
};

} // namespace

int vx_Transfer(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const auto run = [&](std::span<const Command> table, const Refusals &refusals) {
            RunCommand(table, refusals, camera, command, parameter, size);
        };
        if (HasCommand(modeCommands, command))
            return run(modeCommands, {.null = error::nullPointer, .sizeFirst = true});
        if (!camera.capture.transfer.IsSupported())
            return run({timeCommands, 1}, {}); // VX_TRANSFER_GET_SUPPORTED
        Require(camera.capture.transfer.IsConnected(), error::unspecified);
        run(timeCommands, {.unknown = error::invalidParameter});
    });
}

int vx_ImageBuffer(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(parameter);
        RunCommand(imageCommands, {}, camera, command, parameter, size);
    });
}
