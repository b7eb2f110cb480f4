// Exposure time: vx_Exposure and its two older forms.
#include "api/automatics.h"
#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

using namespace api;
using sensor::Prop;
using sensor::Range;

Range Exposures(CDevice &camera) { return camera.Sensor().Chip().Exposures(); }
bool CanExpose(CDevice &camera) { return Exposures(camera).max > 0; }

Range LongExposures(CDevice &camera)
{
    const auto range = camera.Sensor().Chip().LongExposures();
    Require(range.has_value(), error::notSupported);
    return *range;
}

Range FineExposures(CDevice &camera)
{
    const auto range = camera.Sensor().Chip().FineExposures();
    Require(range.has_value(), error::notSupported);
    return *range;
}

template <Range (*range)(CDevice &), double Range::*part> double Part(CDevice &camera)
{
    return range(camera).*part;
}

template <Range (*range)(CDevice &)> VxRange Whole(CDevice &camera)
{
    const Range all = range(camera);
    return {all.min, all.max, all.step};
}

uint32_t GetCapabilities(CDevice &camera)
{
    return (CanExpose(camera) ? VX_EXPOSURE_SETTABLE : 0) |
           (camera.Sensor().Chip().FineExposures() ? VX_EXPOSURE_FINE : 0) |
           (camera.Sensor().Chip().LongExposures() ? VX_EXPOSURE_LONG : 0) |
           (camera.Sensor().Chip().Has(Prop::DualRatio) ? VX_EXPOSURE_DUAL : 0);
}

// The result, if wanted, is the exposure that is in force then, even after a failure.
void SetExposure(CDevice &camera, double requested, double *result)
{
    CSensorBase &sensor = AwakeSensor(camera);
    const KEM_RETURN_CODE code = CodeOf([&] {
        Require(CanExpose(camera) || IsWatched(camera));
        if (requested != sensor.GetExposure())
            sensor.SetExposure(requested < 0 ? sensor.Chip().Exposures().min : requested);
    });
    if (result) *result = sensor.GetExposure();
    CheckApplied(camera, code);
    camera.automatics.Edit([](auto &next) { next.brightness.exposure = false; });
}

void Set(CDevice &camera, double &milliseconds)
{
    Require(milliseconds >= 0);
    AwakeSensor(camera);
    Require(!camera.capture.ExposureFollowsInput(), error::synchronousTrigger);
    SetExposure(camera, milliseconds, &milliseconds);
}

double GetDefault(CDevice &camera) { return camera.Sensor().Chip().GetModel().exposure; }
double Get(CDevice &camera) { return camera.Sensor().GetExposure(); }

void SetLongMode(CDevice &camera, uint32_t on) { AwakeSensor(camera).Set(Prop::LongExposure, on); }

uint32_t GetLongMode(CDevice &camera)
{
    return static_cast<uint32_t>(camera.Sensor().Get(Prop::LongExposure));
}

CSensorBase &RequireLongRate(CDevice &camera)
{
    Require(camera.Sensor().Chip().Has(Prop::LongExposureRate), error::notSupported);
    return camera.Sensor();
}

double GetLongRate(CDevice &camera) { return RequireLongRate(camera).Get(Prop::LongExposureRate); }

void SetLongRate(CDevice &camera, double fps)
{
    RequireLongRate(camera);
    AwakeSensor(camera).Set(Prop::LongExposureRate, fps);
}

sensor::PropRange DualRatios(CDevice &camera)
{
    const auto range = camera.Sensor().Chip().RangeOf(Prop::DualRatio);
    Require(range.has_value(), error::notSupported);
    return *range;
}

uint32_t GetStandardDualRatio(CDevice &camera) { return static_cast<uint32_t>(DualRatios(camera).standard); }

VxIntegerRange GetDualRatioRange(CDevice &camera)
{
    const sensor::PropRange range = DualRatios(camera);
    return {uint32_t(range.min), uint32_t(range.max), uint32_t(range.step)};
}

uint32_t GetDualRatio(CDevice &camera)
{
    DualRatios(camera);
    return static_cast<uint32_t>(camera.Sensor().Get(Prop::DualRatio));
}

void SetDualRatio(CDevice &camera, uint32_t percent)
{
    DualRatios(camera);
    AwakeSensor(camera).Set(Prop::DualRatio, percent);
}

constexpr Command commands[] = {
    Row<GetCapabilities>(VX_EXPOSURE_GET_SUPPORTED),
    Row<GetDefault>(VX_EXPOSURE_GET_DEFAULT),
    Row<Part<Exposures, &Range::min>>(VX_EXPOSURE_GET_MIN),
    Row<Part<Exposures, &Range::max>>(VX_EXPOSURE_GET_MAX),
    Row<Part<Exposures, &Range::step>>(VX_EXPOSURE_GET_STEP),
    Row<Whole<Exposures>>(VX_EXPOSURE_GET_RANGE),
    Row<Get>(VX_EXPOSURE_GET),
    Row<Part<FineExposures, &Range::min>>(VX_EXPOSURE_GET_FINE_MIN),
    Row<Part<FineExposures, &Range::max>>(VX_EXPOSURE_GET_FINE_MAX),
    Row<Part<FineExposures, &Range::step>>(VX_EXPOSURE_GET_FINE_STEP),
    Row<Whole<FineExposures>>(VX_EXPOSURE_GET_FINE_RANGE),
    Row<Set>(VX_EXPOSURE_SET),
    Row<Part<LongExposures, &Range::min>>(VX_EXPOSURE_GET_LONG_MIN),
    Row<Part<LongExposures, &Range::max>>(VX_EXPOSURE_GET_LONG_MAX),
    Row<Part<LongExposures, &Range::step>>(VX_EXPOSURE_GET_LONG_STEP),
    Row<Whole<LongExposures>>(VX_EXPOSURE_GET_LONG_RANGE),
    Row<GetLongMode>(VX_EXPOSURE_GET_LONG_MODE),
    Row<SetLongMode>(VX_EXPOSURE_SET_LONG_MODE),
    Row<GetStandardDualRatio>(VX_EXPOSURE_GET_DUAL_RATIO_DEFAULT),
    Row<GetDualRatioRange>(VX_EXPOSURE_GET_DUAL_RATIO_RANGE),
    Row<GetDualRatio>(VX_EXPOSURE_GET_DUAL_RATIO),
    Row<SetDualRatio>(VX_EXPOSURE_SET_DUAL_RATIO),
    Row<GetLongRate>(VX_EXPOSURE_GET_LONG_RATE),
    Row<SetLongRate>(VX_EXPOSURE_SET_LONG_RATE),
};

} // namespace

int vx_Exposure(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(parameter);
        Require(HasCommand(commands, command) || size == sizeof(double));
        RunCommand(commands, {}, camera, command, parameter, size);
    });
}

int vx_SetExposureTime(uint32_t handle, double value, double *exposure)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        constexpr double first = VX_QUERY, last = VX_EXPOSURE_QUERY_FINE_STEP,
                         automatic = VX_AUTO_SET_EXPOSURE;
        if (value == automatic) {
            SwitchAutoExposure(camera, true);
            if (exposure) *exposure = camera.Sensor().GetExposure();
            return;
        }
        if (value >= first && value <= last && value == std::floor(value)) {
            CheckPointer(exposure, error::unspecified);
            const Range range = Exposures(camera);
            const double answers[] = {camera.Sensor().GetExposure(),
                                      camera.Sensor().Chip().GetModel().exposure, range.min, range.max,
                                      range.step};
            const auto query = static_cast<size_t>(value - first);
            *exposure = query < std::size(answers) ? answers[query] : FineExposures(camera).step;
            return;
        }
        AwakeSensor(camera);
        Require(!camera.capture.ExposureFollowsInput(), error::synchronousTrigger);
        SetExposure(camera, value, exposure);
    });
}

int vx_GetExposureRange(uint32_t handle, double *min, double *max, double *step)
{
    return Call(__func__, handle, [=](CDevice &camera) { ReturnRange(Exposures(camera), min, max, step); });
}
