// What the exports of picture settings share.
#pragma once
#include "api/frame.h"
#include "core/log.h"

namespace api {

// The sensor of a camera whose picture may be changed: of one that is not in standby.
inline CSensorBase &Awake(CDevice &camera)
{
    Require(!camera.Sensor().IsStandby(), error::standby);
    return camera.Sensor();
}

// Several areas are read out in one frame, and the image area follows from them.
inline bool IsListActive(CDevice &camera)
{
    const sensor::AoiList &list = camera.Sensor().GetAoiList();
    return list.active && !list.brief;
}

inline bool IsSynchronouslyTriggered(CDevice &camera)
{
    return camera.capture.GetTriggerMode() & (VX_TRIGGER_FALLING_SYNC | VX_TRIGGER_RISING_SYNC);
}

// What a sensor can't apply is a plain failure, unless its camera is gone.
inline void CheckApplied(CDevice &camera, KEM_RETURN_CODE code)
{
    if (code != error::none) Fail(camera.IsSilent() ? error::noCamera : error::unspecified);
}

inline void Tell(const sensor::Range &range, double *minimum, double *maximum, double *increment)
{
    if (minimum) *minimum = range.min;
    if (maximum) *maximum = range.max;
    if (increment) *increment = range.step;
}

// Some exports write the value that they are given into the log of calls.
inline void LogValue(int value) { WriteTrace(apiLog, "% i", value); }

} // namespace api
