/*
 * Turns the trigger, flash and counter settings of a capture into writes of camera features. Many
 * of these features belong to whatever a selector names, such as "LineSelector" or
 * "CounterSelector", and the selection stays in the camera between calls. So a selector is written
 * first, and the writes after it rely on it. The public set-up functions pass their writes as
 * steps to TakeSteps: a step that fails doesn't keep the later ones from being tried, and the
 * caller gets one status for all.
 */
#include "devicedriver/talvo/signals.h"
#include <algorithm>

using namespace devicedriver;

namespace talvo {
namespace {

// All four codes contain the bit byHardware: 0x10B & 8 is 8. So with more than one frame per
// trigger they take the way by the counter.
constexpr std::pair<uint32_t, const char *> activations[] = {
    {0x10B, "RisingEdge"}, {0x20B, "FallingEdge"}, {0x40B, "LevelHigh"}, {0x80B, "LevelLow"}};

void SetModeOfLine(Features &features, const char *mode) // which is selected
{
    // A mode that can't be read compares unequal, so it is written too.
    if (features.Find<std::string>("LineMode") != mode) features.Try("LineMode", mode);
}

// Several frames for a trigger: the signal starts a counter of frames, and frames come until it has counted
// all.
void TriggerByCounter(Features &features, uint32_t frames)
{
    // Leaving here counts as a step that succeeded, and the steps after it are still taken.
    if (!CanTriggerByCounter(features)) return;
    features.Try("TriggerSource", "Counter0Active");
    features.Try("TriggerMode", "On");
    features.Try("TriggerActivation", "LevelHigh");
    // Counter0 must stay selected beyond this function, as the next steps of SetUpTrigger write
    // the counter's trigger source and activation.
    features.Try("CounterSelector", "Counter0");
    features.Try("CounterResetSource", "CounterTrigger");
    features.Try("CounterEventSource", "ExposureStart");
    // With 3 frames the counter ends after three starts of an exposure, and "Counter0Active" with
    // it.
    features.Try("CounterDuration", frames);
    features.Start("CounterReset");
}

void Listen(Features &features, const char *source, const std::string &line)
{
    if (line.empty()) return;
    features.Try(source, line);
    // Without the selection the mode would go to the line that was selected before.
    if (features.Try("LineSelector", line)) SetModeOfLine(features, "Input");
}

void Activate(Features &features, const char *activation, uint32_t code)
{
    // A code that is not in the table, such as 0, leaves the activation as it is.
    for (const auto &[known, entry] : activations)
        if (known == code) features.Try(activation, entry);
}

void ConfigureOutputLine(Features &features, int line, uint32_t function)
{
    if (!features.Try("LineSelector", LineName(line))) return;
    SetModeOfLine(features, "Output");
    const auto source = features.Find<std::string>("LineSource");
    if (source == "PWM0") return; // the pulse generator keeps its lines
    if (function == VX_FLASH_OFF) {
        if (!source) return;
        features.Try("LineSource", "Off");
        features.Try("LineInverter", false);
    } else if (function == VX_FLASH_STEADY_HIGH || function == VX_FLASH_STEADY_LOW) {
        // The line follows its own user output, so lines can be held at different levels. The
        // inverter is off, or the level would come out reversed.
        features.Try("LineSource", LevelName(line));
        features.Try("LineInverter", false);
        if (features.Try("UserOutputSelector", LevelName(line)))
            features.Try("UserOutputValue", function == VX_FLASH_STEADY_HIGH);
    } else if (function <= VX_FLASH_FREE_RUN_HIGH) {
        if (!features.Try("LineSource", "FlashActive")) features.Try("LineSource", "ExposureActive");
        // The low variants are the same signal, inverted.
        features.Try("LineInverter", function == VX_FLASH_TRIGGERED_LOW || function == VX_FLASH_FREE_RUN_LOW);
    }
}

} // namespace

bool HasAll(const Features &features, std::initializer_list<const char *> names)
{
    return std::ranges::all_of(names, [&](const char *name) { return features.Has(name); });
}

bool CanTriggerByCounter(const Features &features)
{
    return features.CanWrite("CounterDuration") &&
           HasAll(features, {"TriggerSource", "TriggerMode", "TriggerActivation", "CounterSelector",
                             "CounterResetSource", "CounterEventSource", "CounterReset"});
}

const char *FrameTrigger(const Features &features)
{
    for (const char *entry : {"ExposureStart", "ReadOutStart"})
        if (features.Offers("TriggerSelector", entry)) return entry;
    return nullptr;
}

bool SelectFrameTrigger(Features &features)
{
    const char *entry = FrameTrigger(features);
    return entry && features.CanWrite("TriggerSelector") && features.Try("TriggerSelector", entry);
}

Status SetUpTrigger(Features &features, const CaptureConfiguration &configuration)
{
    const uint32_t code = configuration.TriggerCode(), input = configuration.inputLine;
    // Refused before any feature is changed.
    if (code == configuration.softwareTrigger) return status::notSupported;
    // Stored settings may let a camera wait for a trigger even if it has no line for one.
    const Status selected = TakeSteps(
        status::invalidParameter, [&] { SelectFrameTrigger(features); },
        [&] {
            if (!code) features.Try("TriggerMode", "Off");
        });
    if (selected != status::success || !HasAll(features, {"TriggerSelector", "LineSelector"}))
        return selected;
    // Line1 is left out because it is the flash output. Any other input gives an empty name, and
    // Listen then keeps the source as it is.
    const std::string line = input == 1 ? "Line0" : input == 2 ? "Line2" : input == 3 ? "Line3" : "";
    if (!line.empty() && !features.Offers("LineSelector", line)) return selected;

    const auto delay = [&] { features.Try("TriggerDelay", static_cast<double>(configuration.triggerDelay)); };
    // Here the input line starts the counter, and the frame trigger listens to the counter instead
    // of the line.
    if (configuration.framesPerTrigger > 1 && code & byHardware)
        return TakeSteps(
            status::invalidParameter, [&] { TriggerByCounter(features, configuration.framesPerTrigger); },
            [&] { Listen(features, "CounterTriggerSource", line); },
            [&] { Activate(features, "CounterTriggerActivation", code); }, delay);
    return TakeSteps(
        status::invalidParameter, [&] { Listen(features, "TriggerSource", line); },
        [&] { Activate(features, "TriggerActivation", code); }, delay,
        [&] {
            // Comes last, so that the trigger is switched on with its source, activation and delay
            // already written.
            if (code) features.Try("TriggerMode", "On");
        });
}

Status SetUpFlash(Features &features, const IoRecord &flash)
{
    const auto time = [&] {
        features.Try("FlashReference", "ExposureActive");
        features.Try("FlashStartDelay", static_cast<double>(flash.flashDelay));
    };
    const auto output = [&](int line) {
        return [&, line] {
            if (line == 1 || flash.lines >> (line - 2) & 1)
                ConfigureOutputLine(features, line, flash.FlashFunction());
        };
    };
    return TakeSteps(status::ioError, time, output(1), output(2), output(3));
}

Status SetupMissedTriggerCounter(Features &features)
{
    return TakeSteps(status::invalidParameter, [&] {
        // The counter is selected before its features are looked for. If something is absent, the
        // step still counts as done, since this counter is optional.
        if (!features.Try("CounterSelector", missedTriggerCounter) ||
            !HasAll(features, {"CounterResetSource", "CounterEventSource", "CounterTriggerSource",
                               "CounterDuration", "CounterReset"}))
            return;
        features.Try("CounterResetSource", "Counter1End");
        features.Try("CounterEventSource", "ExposureTriggerMissed");
        features.Try("CounterTriggerSource", "AcquisitionStart");
        // The largest duration puts off the counter's end, which resets it, for as long as
        // possible.
        features.Try("CounterDuration", features.Limits<int64_t>("CounterDuration").max);
        if (features.CanWrite("CounterReset")) features.Start("CounterReset");
    });
}

} // namespace talvo
