// The queue that hands pictures to the application one by one.
#include "api/call.h"
#include <cstdlib>

static_assert(sizeof(VxNextImage) == 24);

namespace {

using namespace api;

constexpr CommandOf<ImageQueue &> commands[] = {
    Row(VX_IMAGE_QUEUE_INIT, [](ImageQueue &queue) { queue.Init(); }),
    Row(VX_IMAGE_QUEUE_EXIT, [](ImageQueue &queue) { queue.Exit(); }),
    Row(VX_IMAGE_QUEUE_CANCEL, [](ImageQueue &queue) { queue.Cancel(); }),
    Row(VX_IMAGE_QUEUE_GET_COUNT, [](ImageQueue &queue, uint32_t *count) { *count = queue.GetCount(); }),
    Row(VX_IMAGE_QUEUE_DISCARD, [](ImageQueue &queue) { queue.DiscardAll(); }),
    Row(VX_IMAGE_QUEUE_DROP_NEWEST, [](ImageQueue &queue, uint32_t *count) { queue.DropNewest(*count); }),
};

} // namespace

int vx_ImageQueue(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    if (command != VX_IMAGE_QUEUE_WAIT) // which does without the lock
        return Call(__func__, handle, [=](CDevice &camera) {
            RunCommand(commands, {.unknown = error::invalidParameter}, camera.capture.queue, command,
                       parameter, size);
        });
    if (!parameter || size != sizeof(VxNextImage)) return TranslateErrorCode(error::invalidParameter);
    const auto &next = *static_cast<VxNextImage *>(parameter);
    return vx_WaitForNextImage(handle, next.milliseconds, next.memory, next.id);
}

int vx_InitImageQueue(uint32_t handle, int32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(mode == 0);
        camera.capture.queue.Init();
    });
}

int vx_ExitImageQueue(uint32_t handle)
{
    return Call(__func__, handle, [](CDevice &camera) { camera.capture.queue.Exit(); });
}

int vx_WaitForNextImage(uint32_t handle, uint32_t milliseconds, char **memory, int32_t *id)
{
    const InsideCall inside;
    // Without the handle's lock, which the frame to come doesn't need but other calls do.
    int next = 0;
    const KEM_RETURN_CODE code = CodeOf([&] {
        const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
        Require(camera != nullptr, error::invalidHandle);
        const auto wait = camera->capture.queue.WaitForNext(milliseconds, &next);
        Require(wait != ImageQueue::Wait::TimedOut, error::timeout);
        Require(wait != ImageQueue::Wait::Cancelled, error::aborted);
    });
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (memory) *memory = nullptr;
        if (id) *id = 0;
        Require(code == error::none, code);
        if (next == 0) return Value(VX_FRAME_LOST);
        const auto image = camera.images.Find(std::abs(next));
        Require(image.has_value(), error::unknownImage);
        if (memory) *memory = reinterpret_cast<char *>(image->pixels);
        if (id) *id = image->id;
        return next > 0 ? Answer() : Value(VX_FRAME_LOST);
    });
}
