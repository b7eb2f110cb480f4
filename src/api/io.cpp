// The camera's inputs and outputs: flash, lines, PWM and LED.
#include "api/sensor.h"
#include <algorithm>
#include <bit>

namespace {

using namespace api;
using Settings = CDevice::Settings;

// ---- The flash

sensor::Flash GlobalFlash(CDevice &camera) { return camera.Sensor().Chip().GlobalFlash(); }

void GetGlobalTimes(CDevice &camera, VxFlashTimes &times)
{
    const sensor::Flash flash = GlobalFlash(camera);
    times = {flash.delay, flash.duration};
    Require(flash.refusal == error::none, flash.refusal);
}

void SetBoardTimes(CDevice &camera, VxFlashTimes times)
{
    camera.capture.flash.SetTimes({times.delay, times.duration}, GlobalFlash(camera).offset);
}

void SetTimes(CDevice &camera, VxFlashTimes times)
{
    camera.Change([&] {
        SetBoardTimes(camera, times);
        camera.Sensor().SetOwnFlash({times.delay, times.duration});
    });
}

void SetGlobalTimes(CDevice &camera)
{
    const sensor::Flash flash = GlobalFlash(camera); // 0 and 0 where the sensor has none
    SetTimes(camera, {flash.delay, flash.duration});
}

VxFlashTimes GetMinBoardTimes(CDevice &camera)
{
    const auto delay = static_cast<int32_t>(camera.capture.flash.MinDelay() - GlobalFlash(camera).offset);
    return {delay, FlashOutput::minDuration};
}

VxFlashTimes GetMinTimes(CDevice &camera)
{
    const auto own = camera.Sensor().Chip().OwnFlashRanges();
    return own ? VxFlashTimes{own->min.delay, own->min.duration} : GetMinBoardTimes(camera);
}

VxFlashTimes GetMaxTimes(CDevice &camera)
{
    const uint32_t longest = camera.capture.Facts().longestFlash;
    const auto longestDelay = static_cast<int32_t>(longest);
    const auto own = camera.Sensor().Chip().OwnFlashRanges();
    if (!own) return {longestDelay, longest};
    return {std::min(own->max.delay, longestDelay), std::min(own->max.duration, longest)};
}

VxFlashTimes GetTimesStep(CDevice &) { return {1, 1}; }
VxFlashTimes GetTimes(CDevice &camera)
{
    const auto [delay, duration] = camera.capture.flash.GetTimes();
    return {delay, duration};
}

uint32_t GetFlashLines(CDevice &camera)
{
    return FlashOutput::ModeOf(VX_FLASH_OFF, camera.capture.Facts().flashLines);
}
uint32_t GetFlashMode(CDevice &camera) { return camera.capture.flash.GetMode(); }
void SetFlashMode(CDevice &camera, uint32_t mode)
{
    camera.Change([&] {
        camera.capture.flash.SetMode(mode);
        camera.ChangeLines([&](Settings &next) { next.SetLineUse(next.flash.Lines(), VX_LINE_FLASH); });
    });
}

uint32_t GetFlashOption(CDevice &camera) { return camera.capture.flash.GetSettings().option; }
void SetFlashOption(CDevice &camera, uint32_t option)
{
    FlashOutput::Settings next = camera.capture.flash.GetSettings();
    next.option = option;
    camera.capture.flash.Apply(next);
}

// ---- Lines

template <auto fact> uint32_t Get(CDevice &camera) { return camera.lines.Facts().*fact; }
template <Packet::Group group> uint32_t GetLevels(CDevice &camera) { return camera.lines.ReadLevels(group); }
void SetLevels(CDevice &camera, uint32_t levels) { camera.lines.SetLevels(levels); }

uint32_t GetOutputs(CDevice &camera) { return camera.lines.GetSettings().outputs; }
void SetOutputs(CDevice &camera, uint32_t outputs)
{
    Require(!(outputs & ~camera.lines.Facts().all));
    camera.ChangeLines([=](Settings &next) {
        next.SetLineUse(next.lines.outputs & ~outputs, VX_LINE_INPUT);
        next.SetLineUse(outputs & ~next.lines.outputs, VX_LINE_OUTPUT);
    });
}

void GetLine(CDevice &camera, VxLine &record)
{
    constexpr uint32_t lastLine = 32;
    const uint32_t line = record.line;
    Require(std::has_single_bit(line) && line <= lastLine);
    const LineFacts &facts = camera.lines.Facts();
    const std::pair<uint32_t, uint32_t> uses[] = {{VX_LINE_INPUT, facts.inputs},
                                                  {VX_LINE_OUTPUT, facts.outputs},
                                                  {VX_LINE_FLASH, camera.capture.Facts().flashLines},
                                                  {VX_LINE_PWM, facts.pwmTick ? facts.outputs : 0}};
    record = {line, 0, 0, facts.levels && (camera.lines.ReadLevels() & line), {}};
    for (const auto &[use, able] : uses) {
        if (able & line) record.supported |= use;
        if (camera.GetLinesOfUse(use) & line) record.use = use;
    }
}

void SetLine(CDevice &camera, const VxLine &requested)
{
    VxLine now = requested;
    GetLine(camera, now);
    const bool output = requested.use == VX_LINE_OUTPUT;
    Require(std::has_single_bit(requested.use) && (requested.use & now.supported) &&
                (!output || requested.level <= 1),
            error::notSupported);
    Require(!output || !requested.level || camera.lines.Facts().levels, error::unspecified);
    camera.ChangeLines([&](Settings &next) {
        next.SetLineUse(requested.line, requested.use);
        if (output)
            next.lines.levels = (next.lines.levels & ~requested.line) | requested.level * requested.line;
    });
}

// ---- PWM

Lines &RequirePwm(CDevice &camera)
{
    Require(camera.lines.Facts().pwmTick, error::notSupported);
    return camera.lines;
}

// PWM can't be set while the exposure is made of windows.
Lines &RequireFreePwm(CDevice &camera)
{
    Require(!camera.Sensor().Chip().Is(sensor::Prop::WindowMode), error::notSupported);
    return RequirePwm(camera);
}

uint32_t GetPwmLinesSupported(CDevice &camera)
{
    if (camera.capture.Facts().IsBehindSdk() && !camera.lines.Facts().pwmTick) return 0;
    return RequirePwm(camera).Facts().all;
}

template <Lines::PwmLimit limit> VxPwm GetPwmLimit(CDevice &camera)
{
    return RequirePwm(camera).GetPwmLimit(limit);
}

VxPwm GetPwm(CDevice &camera) { return RequirePwm(camera).GetPwm(); }
void SetPwm(CDevice &camera, VxPwm pwm)
{
    Lines::Settings next = RequireFreePwm(camera).GetSettings();
    next.frequency = pwm.frequency;
    next.dutyCycle = pwm.duty_cycle;
    camera.lines.Apply(next);
}

uint32_t GetPwmLines(CDevice &camera) { return RequirePwm(camera).GetSettings().pwmLines; }
void SetPwmLines(CDevice &camera, uint32_t lines)
{
    const uint32_t others = RequireFreePwm(camera).GetSettings().pwmLines & ~lines;
    camera.ChangeLines([=](Settings &next) {
        next.SetLineUse(others, VX_LINE_OUTPUT);
        next.SetLineUse(lines, VX_LINE_PWM);
    });
}

// ---- The LED

uint32_t GetLed(CDevice &camera) { return camera.lines.GetLed(); }
void SetLed(CDevice &camera, uint32_t state) { camera.lines.SetLed(state); }
void ToggleLed(CDevice &camera)
{
    Require(camera.lines.Facts().led == LineFacts::Led::Plain, error::notSupported);
    camera.lines.SetPlainLed(VX_LED_TOGGLE);
}

constexpr Command commands[] = {
    Row<Get<&LineFacts::all>>(VX_IO_GET_LINES),
    Row<Get<&LineFacts::inputs>>(VX_IO_GET_INPUTS_SUPPORTED),
    Row<Get<&LineFacts::outputs>>(VX_IO_GET_OUTPUTS_SUPPORTED),
    Row<GetOutputs>(VX_IO_GET_OUTPUTS),
    Row<SetOutputs>(VX_IO_SET_OUTPUTS),
    Row<GetLevels<Packet::Lines>>(VX_IO_GET_LEVELS),
    Row<GetLevels<Packet::TriggerAndFlash>>(VX_IO_GET_FIXED_LEVELS),
    Row<GetLevels<Packet::ExtraInputs>>(VX_IO_GET_EXTRA_LEVELS),
    Row<SetLevels>(VX_IO_SET_LEVELS),
    Row<GetLine>(VX_IO_GET_LINE),
    Row<SetLine>(VX_IO_SET_LINE),

    Row<GetPwmLinesSupported>(VX_IO_GET_PWM_LINES_SUPPORTED),
    Row<GetPwmLimit<Lines::min>>(VX_IO_GET_PWM_MIN),
    Row<GetPwmLimit<Lines::max>>(VX_IO_GET_PWM_MAX),
    Row<GetPwmLimit<Lines::step>>(VX_IO_GET_PWM_STEP),
    Row<GetPwm>(VX_IO_GET_PWM),
    Row<SetPwm>(VX_IO_SET_PWM),
    Row<GetPwmLines>(VX_IO_GET_PWM_LINES),
    Row<SetPwmLines>(VX_IO_SET_PWM_LINES),

    Row<GetLed>(VX_IO_GET_LED),
    Row<SetLed>(VX_IO_SET_LED),
    Row<ToggleLed>(VX_IO_TOGGLE_LED),

    Row<GetGlobalTimes>(VX_IO_GET_FLASH_GLOBAL),
    Row<SetGlobalTimes>(VX_IO_SET_FLASH_GLOBAL),
    Row<GetFlashLines>(VX_IO_GET_FLASH_LINES),
    Row<GetMinTimes>(VX_IO_GET_FLASH_MIN),
    Row<GetMaxTimes>(VX_IO_GET_FLASH_MAX),
    Row<GetTimesStep>(VX_IO_GET_FLASH_STEP),
    Row<GetTimes>(VX_IO_GET_FLASH),
    Row<SetTimes>(VX_IO_SET_FLASH),
    Row<GetFlashMode>(VX_IO_GET_FLASH_MODE),
    Row<SetFlashMode>(VX_IO_SET_FLASH_MODE),
    Row<GetMinBoardTimes>(VX_IO_GET_FLASH_BOARD_MIN),
    Row<SetBoardTimes>(VX_IO_SET_FLASH_BOARD),
    Row(VX_IO_GET_FLASH_OPTION_DEFAULT, [](CDevice &) { return FlashOutput::Settings().option; }),
    Row<GetFlashOption>(VX_IO_GET_FLASH_OPTION),
    Row<SetFlashOption>(VX_IO_SET_FLASH_OPTION),
};

Answer AnswerWith(uint32_t mask) { return Value(static_cast<int>(mask)); }

} // namespace

int vx_IO(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        if (command < VX_MULTI_IO_HAS_BOARD || HasCommand(commands, command))
            return RunCommand(commands, {.unknown = error::invalidParameter}, camera, command, parameter,
                              size);
        Pass(camera, sensor::Group::MultiIo, command, parameter, size);
    });
}

int vx_SetIO(uint32_t handle, uint32_t levels)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        switch (levels) {
        case VX_QUERY:
            return AnswerWith(camera.lines.ReadLevels());
        case VX_IO_QUERY_FIXED_LEVELS:
            return AnswerWith(camera.lines.ReadLevels(Packet::TriggerAndFlash));
        case VX_IO_QUERY_EXTRA_LEVELS:
            return AnswerWith(camera.lines.ReadLevels(Packet::ExtraInputs));
        case VX_IO_QUERY_LINES:
            return AnswerWith(camera.lines.Facts().all);
        }
        SetLevels(camera, levels);
        return {};
    });
}

int vx_SetIOMask(uint32_t handle, uint32_t outputs)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        switch (outputs) {
        case VX_QUERY:
            return AnswerWith(GetOutputs(camera));
        case VX_IO_QUERY_INPUTS_SUPPORTED:
            return AnswerWith(camera.lines.Facts().inputs);
        case VX_IO_QUERY_OUTPUTS_SUPPORTED:
            return AnswerWith(camera.lines.Facts().outputs);
        }
        SetOutputs(camera, outputs);
        return {};
    });
}

int vx_SetLED(uint32_t handle, uint32_t state)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (state == VX_QUERY) return Value(camera.lines.ReadPlainLed());
        Require(static_cast<int32_t>(state) <= VX_LED_TOGGLE);
        camera.lines.SetPlainLed(state);
        return {};
    });
}

int vx_SetFlashDelay(uint32_t handle, uint32_t delay, uint32_t duration)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const FlashOutput &flash = camera.capture.flash;
        const uint32_t min = flash.MinDelay(), max = camera.capture.Facts().longestFlash;
        switch (static_cast<int32_t>(delay)) {
        case VX_FLASH_QUERY_DELAY:
            return Value(flash.GetTimes().delay);
        case VX_FLASH_QUERY_DURATION:
            return Value(static_cast<int>(flash.GetTimes().duration));
        case VX_FLASH_QUERY_DELAY_MAX:
        case VX_FLASH_QUERY_DURATION_MAX:
            return Value(static_cast<int>(max));
        case VX_FLASH_QUERY_DELAY_MIN:
            return Value(static_cast<int>(min));
        case VX_FLASH_QUERY_DURATION_MIN:
            return Value(FlashOutput::minDuration);
        case VX_FLASH_QUERY_DELAY_STEP:
        case VX_FLASH_QUERY_DURATION_STEP:
            return Value(1);
        }
        Require(delay <= max);
        SetTimes(camera, {static_cast<int32_t>(delay ? std::max(delay, min) : 0), duration});
        return {};
    });
}

int vx_GetGlobalFlashDelays(uint32_t handle, uint32_t *delay, uint32_t *duration)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const sensor::Flash flash = GlobalFlash(camera);
        if (delay) *delay = static_cast<uint32_t>(flash.delay);
        if (duration) *duration = flash.duration;
        Require(flash.refusal == error::none, flash.refusal);
    });
}
