// Image memories, the ring that a capture fills, and what is known of the images.
#include "api/images.h"
#include "device/capture/histogram.h"
#include "formats/formats.h"
#include "oslib/calendar.h"
#include <algorithm>
#include <cstring>

static_assert(sizeof(VxImageInfo) == 96);

namespace {

using namespace api;

void GiveBack(const Image &image, char **memory, int32_t *id)
{
    *memory = reinterpret_cast<char *>(image.pixels);
    *id = image.id;
}

void CheckInSequence(CDevice &camera, const char *memory, int32_t id)
{
    ImageOf(camera, memory, id);
    Require(std::ranges::count(camera.images.Sequence(), id) != 0, error::invalidChannel);
}

// For a change that takes images out of the ring. It ends the capture, but only if it isn't refused.
template <class Change> void EndCaptureFor(CDevice &camera, Change change)
{
    const CCaptureEngine::CaptureBlocker blocker(camera.capture);
    change();
    if (camera.capture.GetRequestedCapture() != CCaptureEngine::RequestedCapture::Nothing)
        camera.capture.StopCapture();
}

// The display's image can be read, but neither freed nor put into the ring.
void CheckNotOnDisplay(const Image &image) { Require(!image.own, error::imageLocked); }

char *AddressOf(CDevice &camera, int id)
{
    const auto image = camera.images.Find(id);
    return image ? reinterpret_cast<char *>(image->pixels) : nullptr;
}

// How many bytes of a VxImageInfo are written if the application's record has this size: whole fields only,
// and all up to the system's time or none.
size_t WholeFields(size_t size)
{
    using Info = VxImageInfo;
    constexpr size_t ends[] = {0,
                               offsetof(Info, io_state),
                               offsetof(Info, filter_code),
                               offsetof(Info, format_code),
                               offsetof(Info, frame_number),
                               offsetof(Info, buffers),
                               offsetof(Info, buffers_used),
                               offsetof(Info, driver_word),
                               offsetof(Info, height),
                               offsetof(Info, width),
                               offsetof(Info, conversion_us),
                               offsetof(Info, extra_io_state),
                               offsetof(Info, reserved3),
                               offsetof(Info, interface_word),
                               offsetof(Info, pixel_format),
                               sizeof(Info)};
    return *std::prev(std::ranges::upper_bound(ends, size));
}

} // namespace

int vx_AllocImageMem(uint32_t handle, int32_t width, int32_t height, int32_t bits, char **memory, int32_t *id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(memory && id);
        GiveBack(camera.images.Allocate(width, height, bits), memory, id);
    });
}

int vx_SetAllocatedImageMem(uint32_t handle, int32_t width, int32_t height, int32_t bits, char *memory,
                            int32_t *id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(id);
        *id = camera.images.Register(width, height, bits, memory).id;
    });
}

int vx_FreeImageMem(uint32_t handle, char *memory, int32_t id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckNotOnDisplay(ImageOf(camera, memory, id));
        EndCaptureFor(camera, [&] { camera.images.Free(id); });
    });
}

int vx_SetActiveImageMem(uint32_t handle, char *memory, int32_t id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckNotOnDisplay(ImageOf(camera, memory, id));
        EndCaptureFor(camera, [&] {
            camera.images.ClearSequence();
            camera.images.AddToSequence(id);
            camera.images.Rewind();
        });
    });
}

int vx_GetActiveImageMem(uint32_t handle, char **memory, int32_t *id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(memory && id);
        const auto image = camera.images.Find(camera.images.GetProgress().active);
        Require(image.has_value(), error::noActiveImage);
        GiveBack(*image, memory, id);
    });
}

int vx_AddSeqBuf(uint32_t handle, int32_t id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const auto image = camera.images.Find(id);
        Require(id >= 1 && image, error::unknownImage);
        CheckNotOnDisplay(*image);
        CCaptureEngine::CaptureBlocker blocker(camera.capture);
        camera.images.AddToSequence(id);
        if (camera.capture.IsLiveRequested())
            camera.images.Rewind(); // else the next image stays the next one
        ChangeOrUndo([&] { blocker.ResumeOrThrow(); }, [&] { camera.images.RemoveNewest(); });
    });
}

int vx_ClearSeqBufs(uint32_t handle)
{
    return Call(__func__, handle,
                [](CDevice &camera) { EndCaptureFor(camera, [&] { camera.images.ClearSequence(); }); });
}

int vx_LockSeqBuf(uint32_t handle, int32_t id, char *memory)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckInSequence(camera, memory, id);
        camera.images.LockImage(id);
    });
}

int vx_UnlockSeqBuf(uint32_t handle, int32_t id, char *memory)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckInSequence(camera, memory, id);
        camera.images.UnlockImage(id);
    });
}

int vx_GetActSeqBuf(uint32_t handle, int32_t *number, char **active, char **last)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const auto progress = camera.images.GetProgress();
        Require(progress.active != 0, error::sequenceEmpty);
        if (number) *number = progress.place + 1;
        if (active) *active = AddressOf(camera, progress.active);
        if (last) *last = AddressOf(camera, progress.last);
    });
}

int vx_GetImageInfo(uint32_t handle, int32_t id, VxImageInfo *info, int32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(id >= 1 && info && size >= 1);
        const auto image = camera.images.Find(id);
        Require(image.has_value(), error::unknownImage);
        Require(size_t(size) <= sizeof *info);

        const FrameFacts &frame = image->frame;
        const size_t bytes = WholeFields(static_cast<size_t>(size));
        VxImageInfo all;
        std::memcpy(&all, info, bytes); // reserved fields keep what they hold
        all.flags = 0;
        all.device_time = frame.deviceTime;
        all.system_time = oslib::DateAndTime(frame.systemTime);
        all.io_state = frame.ioState & 7;
        all.filter_code = frame.filterCode;
        all.format_code = frame.formatCode;
        all.frame_number = frame.frameNumber;
        all.buffers = frame.buffers;
        all.buffers_used = frame.buffersUsed;
        all.driver_word = frame.keptWord;
        all.height = image->height;
        all.width = image->width;
        all.conversion_us = static_cast<uint32_t>(frame.conversionUs);
        all.extra_io_state = frame.ioState >> 4 & 0x3F;
        all.lens_position = frame.lensPosition;
        all.interface_word = frame.interfaceWord;
        all.pixel_format = frame.colorMode ? formats::FormatCodeOf(*frame.colorMode) : 0;
        std::memcpy(info, &all, bytes);
    });
}

int vx_GetImageHistogram(uint32_t handle, int32_t id, uint8_t color_mode, uint32_t *histogram)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(id != 0);
        CheckPointer(histogram, error::nullPointer);
        const ImageLock lock(camera.images, id);
        const Image image = camera.images.Find(id).value();
        // Planar modes have numbers that don't fit into the argument, and JPEG pictures no values to count.
        const uint32_t mode = image.frame.colorMode.value_or(0);
        Require(!(mode & VX_CM_PLANAR) && mode != VX_CM_JPEG, error::invalidColorFormat);
        ComputeImageHistogram(image, color_mode, histogram, HasRedBelow(camera, image),
                              HasRedRight(camera, image));
    });
}
