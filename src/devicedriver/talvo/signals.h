// Trigger, flash and counters of a camera behind the SDK, as the features that make them. What a camera lacks
// is left out. All want the Hold of the features.
#pragma once
#include "core/errors.h"
#include "devicedriver/capturerecords.h"
#include "devicedriver/driver.h"
#include "devicedriver/talvo/features.h"

namespace talvo {

using devicedriver::Status;

// Takes all steps, even those after a step that failed.
Status TakeSteps(Status onFailure, const auto &...steps)
{
    bool failed = false;
    ((failed |= !TryTwice(steps)), ...);
    return failed ? onFailure : devicedriver::status::success;
}

bool HasAll(const Features &features, std::initializer_list<const char *> names);

// Line 0 is the trigger input, 1 the flash output; 2 and 3 are for any use. Each output has a level of its
// own.
inline std::string LineName(int line) { return "Line" + std::to_string(line); }
inline std::string LevelName(int line) { return "UserOutput" + std::to_string(line); }

// The sources by which a line shows the exposure; cameras have one name for it or the other.
inline bool IsExposure(std::string_view source)
{
    return source == "FlashActive" || source == "ExposureActive";
}

// The entry of "TriggerSelector" that starts a frame; null: there is none.
const char *FrameTrigger(const Features &features);
bool SelectFrameTrigger(Features &features);

bool CanTriggerByCounter(const Features &features); // several frames at once

inline constexpr uint32_t byHardware = 8; // a bit of trigger codes
Status SetUpTrigger(Features &features, const devicedriver::CaptureConfiguration &configuration);
Status SetUpFlash(Features &features, const devicedriver::IoRecord &flash);

inline constexpr const char *missedTriggerCounter = "Counter1";
Status SetupMissedTriggerCounter(Features &features);

} // namespace talvo
