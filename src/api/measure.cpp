// The sharpness of parts of an image.
#include "api/call.h"

namespace {

using namespace api;

// Applications pass these records as a bare pointer and a size. The table below lists both under
// the same commands, so their different sizes, 24 and 32, are all that tells them apart.
static_assert(sizeof(VxMeasureArea) == 24 && sizeof(VxMeasureImage) == 32);

template <class Record> void SetArea(CDevice &camera, Record &record)
{
    camera.sharpnessMeter.SetArea(record.index, record.area);
}

template <class Record> void Measure(CDevice &camera, Record &record, int id)
{
    Require(id != 0, error::noActiveImage);
    // The lock is taken before the lookup and held until the function returns, so it covers the
    // whole reading of the pixels.
    const ImageLock lock(camera.images, id);
    const Image image = camera.images.Find(id).value();
    // An image of its own is read in its own color mode, any other in the mode that the camera has
    // now.
    const uint32_t colorMode = image.own ? ColorModeOf(image).value() : camera.capture.GetColorMode();
    const double sharpness =
        camera.sharpnessMeter.Read(record.index, image, colorMode, CLibrary::Instance().parallel);
    record.sharpness = static_cast<decltype(record.sharpness)>(sharpness);
    // The record gets back the area that the meter holds for this index, whatever the caller had
    // put there.
    record.area = camera.sharpnessMeter.GetArea(record.index);
}

void MeasureLast(CDevice &camera, VxMeasureArea &record)
{
    Measure(camera, record, camera.images.GetProgress().last);
}

void MeasureImage(CDevice &camera, VxMeasureImage &record)
{
    // Without an address the last image is measured, and an id of 0 then ends in noActiveImage. An
    // address that belongs to no image fails with unspecified.
    if (!record.memory) return Measure(camera, record, camera.images.GetProgress().last);
    const auto image = camera.images.FindByAddress(record.memory);
    Require(image.has_value(), error::unspecified);
    Measure(camera, record, image->id);
}

void Arrange(CDevice &camera, uint32_t arrangement)
{
    Require(arrangement == VX_MEASURE_MIDDLE_AND_CORNERS);
    camera.sharpnessMeter.ArrangeAreas();
}

void SetMeasure(CDevice &camera, uint32_t measure) { camera.sharpnessMeter.SetMeasure(measure); }

constexpr Command commands[] = {
    Row<SetArea<VxMeasureArea>>(VX_MEASURE_SET_AREA), Row<SetArea<VxMeasureImage>>(VX_MEASURE_SET_AREA),
    Row<MeasureLast>(VX_MEASURE_GET_SHARPNESS),       Row<MeasureImage>(VX_MEASURE_GET_SHARPNESS),
    Row<Arrange>(VX_MEASURE_ARRANGE_AREAS),           Row<SetMeasure>(VX_MEASURE_SET_MEASURE),
};

} // namespace

int vx_Measure(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const sensor::Setup &now = camera.Sensor().Chip().Current();
        // The meter learns the sensor's current area before the command runs; otherwise areas
        // would be set or arranged against an image area that has changed since the last call.
        camera.sharpnessMeter.SetImageArea(now.area, now.placeAtAoi);
        RunCommand(commands, {}, camera, command, parameter, size);
    });
}
