// What the exports around the sensor and its pictures share.
#pragma once
#include "api/call.h"
#include "core/log.h"

namespace api {

// The sensor of a camera whose picture may be changed: of one that is not in standby.
inline CSensorBase &AwakeSensor(CDevice &camera)
{
    Require(!camera.Sensor().IsStandby(), error::standby);
    return camera.Sensor();
}

// A watched camera has the exposure and the gains of its host. Others are accepted without effect, so that a
// program can set up all its cameras alike.
inline bool IsWatched(const CDevice &camera)
{
    return camera.GetBoardType() == devicedriver::interface::multicast;
}

// Passes a command of an export on to the sensor, which knows what record it takes.
inline void Pass(CDevice &camera, sensor::Group group, uint32_t command, void *record, uint32_t size)
{
    camera.Sensor().Command(group, command, {static_cast<std::byte *>(record), record ? size : 0});
}

// Whether a list of areas rules out other settings of the image area. One in the older form never does: other
// settings replace it.
inline bool IsAoiListActive(CDevice &camera)
{
    const sensor::AoiList &list = camera.Sensor().GetAoiList();
    return list.active && !list.brief;
}

// Turns the failure of a sensor to apply a value into VX_FAILURE, or VX_NO_CAMERA if the camera is gone.
inline void CheckApplied(CDevice &camera, KEM_RETURN_CODE code)
{
    if (code != error::none) Fail(camera.HasGone() ? error::noCamera : error::unspecified);
}

inline void ReturnRange(const sensor::Range &range, double *min, double *max, double *step)
{
    if (min) *min = range.min;
    if (max) *max = range.max;
    if (step) *step = range.step;
}

// Some exports write the value that they are given into the log of calls.
inline void LogValue(int value) { WriteTrace(apiLog, "% i", value); }

} // namespace api
