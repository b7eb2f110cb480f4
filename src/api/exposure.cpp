// Exposure time: vx_Exposure and its two older forms.
#include "api/sensor.h"
#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

using namespace api;
using sensor::Prop;
using sensor::Range;

Range Exposures(CDevice &camera) { return camera.Sensor().Chip().Exposures(); }

Range LongExposures(CDevice &camera)
{
    const auto range = camera.Sensor().Chip().LongExposures();
    Require(range.has_value(), error::notSupported);
    return *range;
}

// Steps finer than a line, and an exposure in percent of the frame: no sensor here has them.
template <class Record> void Missing(CDevice &, Record &) { Fail(error::notSupported); }

template <Range (*range)(CDevice &), double Range::*part> void Part(CDevice &camera, double &value)
{
    value = range(camera).*part;
}

template <Range (*range)(CDevice &)> void Whole(CDevice &camera, VxRange &record)
{
    const Range all = range(camera);
    record = {all.min, all.max, all.step};
}

void Capabilities(CDevice &camera, uint32_t &word)
{
    constexpr uint32_t settable = 1, longExposure = 4;
    word = settable | (camera.Sensor().Chip().LongExposures() ? longExposure : 0);
}

bool IsSynchronouslyTriggered(CDevice &camera) { return camera.capture.GetTriggerMode() & (16 | 32); }

// The result, if wanted, is the exposure that is in force then, also after a failure.
void SetExposure(CDevice &camera, double wish, double *result)
{
    CSensorBase &sensor = Awake(camera);
    double exposure = sensor.GetExposure();
    const KEM_RETURN_CODE code = CodeOf([&] {
        if (wish != exposure) exposure = sensor.SetExposure(wish < 0 ? sensor.Chip().Exposures().min : wish);
    });
    if (result) *result = exposure;
    Require(code == error::none, error::unspecified);
}

void Set(CDevice &camera, double &milliseconds)
{
    Require(milliseconds >= 0);
    SetExposure(camera, milliseconds, &milliseconds);
}

constexpr Command commands[] = {
    Row<Capabilities>(1),
    Row<[](CDevice &, double &standard) { standard = 0; }>(2), // as long as the frame allows
    Row<Part<Exposures, &Range::min>>(3),
    Row<Part<Exposures, &Range::max>>(4),
    Row<Part<Exposures, &Range::step>>(5),
    Row<Whole<Exposures>>(6),
    Row<[](CDevice &camera, double &current) { current = camera.Sensor().GetExposure(); }>(7),
    Row<Missing<double>>(8),
    Row<Missing<double>>(9),
    Row<Missing<double>>(10),
    Row<Missing<VxRange>>(11),
    Row<Set>(12),
    Row<Part<LongExposures, &Range::min>>(13),
    Row<Part<LongExposures, &Range::max>>(14),
    Row<Part<LongExposures, &Range::step>>(15),
    Row<Whole<LongExposures>>(16),
    Row<[](CDevice &camera, uint32_t &on) { on = camera.Sensor().Get(Prop::LongExposure) != 0; }>(17),
    Row<[](CDevice &camera, uint32_t &on) { camera.Sensor().Set(Prop::LongExposure, on); }>(18),
    Row<Missing<uint32_t>>(19),
    Row<Missing<VxIntegerRange>>(20),
    Row<Missing<uint32_t>>(21),
    Row<Missing<uint32_t>>(22),
    Row<[](CDevice &camera, double &fps) { fps = camera.Sensor().Get(Prop::LongExposureRate); }>(23),
    Row<[](CDevice &camera, double &fps) { camera.Sensor().Set(Prop::LongExposureRate, fps); }>(24),
};

} // namespace

int vx_Exposure(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(parameter);
        Require(std::ranges::count(commands, command, &Command::number) || size == sizeof(double));
        RunCommand(commands, {}, camera, command, parameter, size);
    });
}

int vx_SetExposureTime(uint32_t handle, double value, double *exposure)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        constexpr double first = 0x8000, last = 0x8005, automatic = 0x8802;
        Require(value != automatic, error::notSupported);
        if (value >= first && value <= last && value == std::floor(value)) {
            CheckPointer(exposure, error::unspecified);
            const Range range = Exposures(camera);
            const double answers[] = {camera.Sensor().GetExposure(), 0, range.min, range.max, range.step};
            const auto query = static_cast<size_t>(value - first);
            Require(query < std::size(answers), error::notSupported); // a finer step than a line
            *exposure = answers[query];
            return;
        }
        Awake(camera);
        Require(!IsSynchronouslyTriggered(camera), error::synchronousTrigger);
        SetExposure(camera, value, exposure);
    });
}

int vx_GetExposureRange(uint32_t handle, double *minimum, double *maximum, double *increment)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const Range range = Exposures(camera);
        if (minimum) *minimum = range.min;
        if (maximum) *maximum = range.max;
        if (increment) *increment = range.step;
    });
}
