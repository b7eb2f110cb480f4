// High dynamic range by knee points.
#include "device/sensor/hdr.h"
#include "api/sensor.h"
#include <algorithm>

static_assert(sizeof(VxKneePointInfo) == 240 && sizeof(VxKneePoints) == 168);

namespace {

using namespace api;

// The sensor is woken before it is asked. The reference returned is never to a missing object, as
// a sensor without this feature ends the call here.
sensor::Hdr &HdrOf(CDevice &camera)
{
    sensor::Hdr *hdr = AwakeSensor(camera).GetHdr();
    Require(hdr != nullptr, error::notSupportedByCamera);
    return *hdr;
}

// The size is compared before the pointer, so a call that has both wrong reports the size. Record
// may be a constant type, as for the setter.
template <class Record> Record &Checked(Record *record, uint32_t size)
{
    Require(size == sizeof(Record));
    CheckPointer(record, error::nullPointer);
    return *record;
}

// The target has to be large enough for the points, as its length isn't compared with theirs.
template <class Points> void Copy(const std::vector<sensor::KneePoint> &points, Points &target)
{
    std::ranges::transform(points, target, [](const auto &point) { return VxKneePoint{point.x, point.y}; });
}

} // namespace

int vx_EnableHdr(uint32_t handle, uint32_t on)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // Switching off succeeds without the feature, and then doesn't wake the sensor. Switching
        // on fails there.
        if (on || camera.Sensor().GetHdr()) HdrOf(camera).Enable(on != 0);
    });
}

int vx_GetHdrMode(uint32_t handle, uint32_t *mode)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // A sensor without the feature gives 0 here and no error, so applications can ask this
        // first.
        CheckPointer(mode);
        *mode = camera.Sensor().GetHdr() != nullptr;
    });
}

int vx_GetHdrKneepointInfo(uint32_t handle, VxKneePointInfo *info, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        VxKneePointInfo &record = Checked(info, size);
        // The limits are fetched before the record is cleared. If the camera lacks the feature,
        // the caller's record stays as it was.
        const sensor::KneeLimits limits = HdrOf(camera).Knees();
        record = {};
        record.max_count = limits.maxCount;
        record.count = static_cast<int32_t>(HdrOf(camera).Points().size());
        record.min_x = limits.min.x, record.max_x = limits.max.x;
        record.min_y = limits.min.y, record.max_y = limits.max.y;
        Copy(limits.standard, record.defaults);
    });
}

int vx_GetHdrKneepoints(uint32_t handle, VxKneePoints *points, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        VxKneePoints &record = Checked(points, size);
        const auto present = HdrOf(camera).Points();
        // Clearing the whole record first makes the entries behind the last point zero.
        record = {};
        record.count = static_cast<uint32_t>(present.size());
        Copy(present, record.points);
    });
}

int vx_SetHdrKneepoints(uint32_t handle, const VxKneePoints *points, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const VxKneePoints &record = Checked(points, size);
        // The count comes from the caller and sets the length of the span below, so it must be
        // checked before any point is read.
        Require(record.count <= std::size(record.points), error::unspecified);
        std::vector<sensor::KneePoint> next;
        for (const VxKneePoint &point : std::span(record.points, record.count))
            next.push_back({point.x, point.y});
        HdrOf(camera).SetPoints(std::move(next));
    });
}
