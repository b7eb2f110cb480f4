// What starts a frame, and the global shutter.
#include "api/call.h"

namespace {

using namespace api;

// Partial readouts take the trigger signal as it is: it can neither be debounced nor start several frames.
void CheckWholeFrames(CDevice &camera)
{
    Require(!camera.Sensor().Chip().IsPartialReadout(), error::notSupported);
}

// Applications get to read VX_TRIGGER_LIVE only with the modes that always have it.
int ReportedTriggerMode(uint32_t mode)
{
    const int reported = static_cast<int>(mode);
    return reported & (VX_TRIGGER_WHILE_LOW | VX_TRIGGER_WHILE_HIGH) ? reported : reported & ~VX_TRIGGER_LIVE;
}

// ---- vx_Trigger

uint32_t HasFramesPerTrigger(CDevice &camera) { return camera.capture.Facts().framesPerTrigger; }

VxTriggerRange GetFramesPerTriggerRange(CDevice &camera)
{
    Require(HasFramesPerTrigger(camera), error::notSupported);
    const uint32_t min = camera.capture.GetChosenTrigger().MinFrames();
    return {min, CCaptureEngine::maxFramesPerTrigger, 1, min, 0};
}

uint32_t GetFramesPerTrigger(CDevice &camera)
{
    Require(HasFramesPerTrigger(camera), error::notSupported);
    return camera.capture.GetChosenTrigger().Frames();
}

void SetFramesPerTrigger(CDevice &camera, uint32_t frames)
{
    CheckWholeFrames(camera);
    camera.capture.SetFramesPerTrigger(frames);
}

using Prescalers = TriggerInput::Prescalers;
constexpr auto frames = &Prescalers::frame, lines = &Prescalers::line;

template <auto which> uint32_t HasPrescaler(CDevice &camera)
{
    return camera.capture.triggerInput.HasPrescalers() &&
           (which == frames || camera.Sensor().Chip().TakesLineTriggers());
}

template <auto which> VxTriggerRange GetPrescalerRange(CDevice &camera)
{
    Require(HasPrescaler<which>(camera), error::notSupported);
    return {1, TriggerInput::maxPrescaler, 1, 1, 0};
}

template <auto which> uint32_t GetPrescaler(CDevice &camera)
{
    Require(HasPrescaler<which>(camera), error::notSupported);
    return camera.capture.triggerInput.GetPrescalers().*which;
}

template <auto which> void SetPrescaler(CDevice &camera, uint32_t value)
{
    Require(HasPrescaler<which>(camera), error::notSupported);
    Require(which != frames || value <= 1 || !camera.Sensor().Get(sensor::Prop::LevelTrigger),
            error::unspecified);
    Prescalers prescalers = camera.capture.triggerInput.GetPrescalers();
    prescalers.*which = value;
    camera.capture.triggerInput.SetPrescalers(prescalers);
}

constexpr Command triggerCommands[] = {
    Row<HasFramesPerTrigger>(VX_TRIGGER_HAS_BURST),
    Row<GetFramesPerTriggerRange>(VX_TRIGGER_GET_BURST_RANGE),
    Row<GetFramesPerTrigger>(VX_TRIGGER_GET_BURST),
    Row<SetFramesPerTrigger>(VX_TRIGGER_SET_BURST),
    Row<HasPrescaler<frames>>(VX_TRIGGER_HAS_PRESCALER),
    Row<GetPrescalerRange<frames>>(VX_TRIGGER_GET_PRESCALER_RANGE),
    Row<GetPrescaler<frames>>(VX_TRIGGER_GET_PRESCALER),
    Row<SetPrescaler<frames>>(VX_TRIGGER_SET_PRESCALER),
    Row<HasPrescaler<lines>>(VX_TRIGGER_HAS_LINE_PRESCALER),
    Row<GetPrescalerRange<lines>>(VX_TRIGGER_GET_LINE_PRESCALER_RANGE),
    Row<GetPrescaler<lines>>(VX_TRIGGER_GET_LINE_PRESCALER),
    Row<SetPrescaler<lines>>(VX_TRIGGER_SET_LINE_PRESCALER),
};

// ---- vx_TriggerDebounce

template <auto get> uint32_t GetDebounce(CDevice &camera) { return (camera.capture.triggerInput.*get)(); }
template <auto set> void SetDebounce(CDevice &camera, uint32_t value)
{
    CheckWholeFrames(camera);
    (camera.capture.triggerInput.*set)(value);
}
template <uint32_t constant> uint32_t GetDelayLimit(CDevice &camera)
{
    camera.capture.triggerInput.GetDebounceDelay(); // fails where there is none
    return constant;
}
uint32_t GetDefaultMode(CDevice &) { return 0; }

constexpr Command debounceCommands[] = {
    Row<SetDebounce<&TriggerInput::SetDebounceMode>>(VX_DEBOUNCE_SET_MODE),
    Row<SetDebounce<&TriggerInput::SetDebounceDelay>>(VX_DEBOUNCE_SET_DELAY),
    Row<GetDebounce<&TriggerInput::DebounceModes>>(VX_DEBOUNCE_GET_MODE_SUPPORTED),
    Row<GetDebounce<&TriggerInput::GetDebounceMode>>(VX_DEBOUNCE_GET_MODE),
    Row<GetDebounce<&TriggerInput::GetDebounceDelay>>(VX_DEBOUNCE_GET_DELAY),
    Row<GetDelayLimit<1>>(VX_DEBOUNCE_GET_DELAY_MIN),
    Row<GetDelayLimit<TriggerInput::maxDebounceDelay>>(VX_DEBOUNCE_GET_DELAY_MAX),
    Row<GetDelayLimit<1>>(VX_DEBOUNCE_GET_DELAY_STEP),
    Row<GetDefaultMode>(VX_DEBOUNCE_GET_MODE_DEFAULT),
    Row<GetDelayLimit<1>>(VX_DEBOUNCE_GET_DELAY_DEFAULT),
};

} // namespace

int vx_SetExternalTrigger(uint32_t handle, int32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (mode == VX_QUERY) return Value(ReportedTriggerMode(camera.capture.GetChosenTrigger().mode));
        if (mode == VX_TRIGGER_QUERY_SUPPORTED)
            return Value(static_cast<int>(camera.GetBoardFacts().TriggerModes() &
                                          camera.Sensor().Chip().GetModel().logic.triggerModes));
        const bool off = (mode & VX_TRIGGER_KIND_MASK) == VX_TRIGGER_OFF;
        Require(!off || !(mode & ~VX_TRIGGER_LIVE)); // with a kind of trigger, other bits mean nothing
        Require(!off || !camera.sequencer.IsInUse(), error::notSupported);
        camera.Sensor().CheckTrigger(static_cast<uint32_t>(mode));
        camera.capture.SetTriggerMode(static_cast<uint32_t>(mode));
        return {};
    });
}

// Without the handle's lock, so that it reaches a call that waits for the triggered frame.
int vx_ForceTrigger(uint32_t handle)
{
    const InsideCall inside;
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    if (!camera) return VX_INVALID_HANDLE;
    return Attempt([&] { camera->capture.ForceTrigger(); }) ? VX_SUCCESS : VX_FAILURE;
}

int vx_Trigger(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RunCommand(triggerCommands, {.unknown = error::invalidParameter}, camera, command, parameter, size);
    });
}

int vx_SetTriggerDelay(uint32_t handle, uint32_t delay)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        switch (delay) {
        case VX_QUERY:
            return Value(static_cast<int>(camera.capture.GetTriggerDelay()));
        case VX_TRIGGER_QUERY_DELAY_MIN:
            return Value(CCaptureEngine::shortestDelay);
        case VX_TRIGGER_QUERY_DELAY_MAX:
            return Value(CCaptureEngine::longestDelay);
        case VX_TRIGGER_QUERY_DELAY_STEP:
            return Value(1);
        }
        Require(delay == 0 || camera.Sensor().Chip().TakesTriggerDelay(), error::notSupported);
        camera.capture.SetTriggerDelay(delay);
        return {};
    });
}

int vx_SetTriggerCounter(uint32_t handle, uint32_t value)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        TriggerInput &input = camera.capture.triggerInput;
        if (value == VX_QUERY) return Value(static_cast<int>(input.ReadCounter()));
        input.ResetCounter();
        return {};
    });
}

int vx_TriggerDebounce(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(parameter && size == sizeof(uint32_t));
        if (command <= VX_DEBOUNCE_GET_DELAY_DEFAULT)
            RunCommand(debounceCommands, {}, camera, command, parameter, size);
    });
}

int vx_SetGlobalShutter(uint32_t handle, uint32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        constexpr auto prop = sensor::Prop::GlobalShutter;
        const bool supported = camera.Sensor().Chip().Has(prop);
        if (mode == VX_GLOBAL_SHUTTER_QUERY_SUPPORTED) return Value(supported);
        if (mode == VX_GLOBAL_SHUTTER_QUERY)
            return Value(supported ? static_cast<int>(camera.Sensor().Get(prop))
                                   : error::notSupportedByCamera);
        Require(!camera.Sensor().IsStandby(), error::standby);
        Require(supported, error::notSupportedByCamera);
        camera.Change([&] { camera.Sensor().Set(prop, mode); }); // it may end the trigger's delay
        return {};
    });
}
