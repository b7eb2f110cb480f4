// The camera's outputs: its flash.
#include "api/frame.h"
#include <algorithm>

namespace {

using namespace api;

sensor::Flash GlobalFlash(CDevice &camera) { return camera.Sensor().Chip().GlobalFlash(); }

void GetGlobalTimes(CDevice &camera, VxFlashTimes &times)
{
    const sensor::Flash flash = GlobalFlash(camera);
    times = {flash.delay, flash.duration};
}

void SetTimes(CDevice &camera, VxFlashTimes &times)
{
    camera.capture.flash.SetTimes({times.delay, times.duration}, GlobalFlash(camera).offset);
}

void SetGlobalTimes(CDevice &camera)
{
    VxFlashTimes times;
    GetGlobalTimes(camera, times);
    SetTimes(camera, times);
}

void GetLeastTimes(CDevice &camera, VxFlashTimes &times)
{
    const auto delay = static_cast<int32_t>(camera.capture.flash.LeastDelay() - GlobalFlash(camera).offset);
    times = {delay, FlashOutput::shortest};
}

void GetMostTimes(CDevice &camera, VxFlashTimes &times)
{
    const uint32_t longest = camera.capture.Facts().longestFlash;
    times = {static_cast<int32_t>(longest), longest};
}

void GetStep(CDevice &, VxFlashTimes &times) { times = {1, 1}; }
void GetTimes(CDevice &camera, VxFlashTimes &times)
{
    const auto [delay, duration] = camera.capture.flash.GetTimes();
    times = {delay, duration};
}

void GetLines(CDevice &camera, uint32_t &lines) { lines = camera.capture.Facts().flashLines << 4; }
void GetMode(CDevice &camera, uint32_t &mode) { mode = camera.capture.flash.GetMode(); }
void SetMode(CDevice &camera, uint32_t &mode) { camera.capture.flash.SetMode(mode); }

void GetOption(CDevice &camera, uint32_t &option) { option = camera.capture.flash.GetSettings().option; }
void SetOption(CDevice &camera, uint32_t &option)
{
    FlashOutput::Settings next = camera.capture.flash.GetSettings();
    next.option = option;
    camera.capture.flash.Apply(next);
}

constexpr Command commands[] = {
    Row<GetGlobalTimes>(VX_IO_GET_FLASH_GLOBAL),
    Row<SetGlobalTimes>(VX_IO_SET_FLASH_GLOBAL),
    Row<GetLines>(VX_IO_GET_FLASH_LINES),
    Row<GetLeastTimes>(VX_IO_GET_FLASH_MIN),
    Row<GetMostTimes>(VX_IO_GET_FLASH_MAX),
    Row<GetStep>(VX_IO_GET_FLASH_STEP),
    Row<GetTimes>(VX_IO_GET_FLASH),
    Row<SetTimes>(VX_IO_SET_FLASH),
    Row<GetMode>(VX_IO_GET_FLASH_MODE),
    Row<SetMode>(VX_IO_SET_FLASH_MODE),
    // Sensors with a flash output of their own would tell them from the two above; none here has one.
    Row<GetLeastTimes>(VX_IO_GET_FLASH_BOARD_MIN),
    Row<SetTimes>(VX_IO_SET_FLASH_BOARD),
    Row<GetOption>(VX_IO_GET_FLASH_OPTION),
    Row<SetOption>(VX_IO_SET_FLASH_OPTION),
};

constexpr uint32_t ofFurtherBoard = 1024; // commands from here on are for a second board with more lines

} // namespace

int vx_IO(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const auto unknown = command < ofFurtherBoard ? error::invalidParameter : error::unspecified;
        RunCommand(commands, {.unknown = unknown}, camera, command, parameter, size);
    });
}

int vx_SetFlashDelay(uint32_t handle, uint32_t delay, uint32_t duration)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const FlashOutput &flash = camera.capture.flash;
        const uint32_t least = flash.LeastDelay(), most = camera.capture.Facts().longestFlash;
        switch (static_cast<int32_t>(delay)) {
        case VX_FLASH_ASK_DELAY:
            return Value(flash.GetTimes().delay);
        case VX_FLASH_ASK_DURATION:
            return Value(static_cast<int>(flash.GetTimes().duration));
        case VX_FLASH_ASK_DELAY_MAX:
        case VX_FLASH_ASK_DURATION_MAX:
            return Value(static_cast<int>(most));
        case VX_FLASH_ASK_DELAY_MIN:
            return Value(static_cast<int>(least));
        case VX_FLASH_ASK_DURATION_MIN:
            return Value(FlashOutput::shortest);
        case VX_FLASH_ASK_DELAY_STEP:
        case VX_FLASH_ASK_DURATION_STEP:
            return Value(1);
        }
        Require(delay <= most);
        VxFlashTimes times{static_cast<int32_t>(delay ? std::max(delay, least) : 0), duration};
        SetTimes(camera, times);
        return {};
    });
}

int vx_GetGlobalFlashDelays(uint32_t handle, uint32_t *delay, uint32_t *duration)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const sensor::Flash flash = GlobalFlash(camera);
        if (delay) *delay = static_cast<uint32_t>(flash.delay);
        if (duration) *duration = flash.duration;
    });
}
