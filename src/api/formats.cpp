// The sensor's fixed image formats and its scaler.
#include "device/sensor/formats.h"
#include "api/sensor.h"
#include <algorithm>

// The size of the list includes its first record, which leaves 216 - 192 = 24 bytes for all else
// in it. CopyList counts on that.
static_assert(sizeof(VxImageFormat) == 192 && sizeof(VxImageFormatList) == 216);
static_assert(sizeof(VxSensorScalerInfo) == 128);

namespace {

using namespace api;
using sensor::ImageFormat;

// The record starts out zeroed, and at most all but the last byte of the name are copied. A long
// name is therefore cut, and a terminating zero remains although copy writes none.
VxImageFormat Describe(const CDevice &camera, const ImageFormat &format)
{
    const sensor::Model &model = camera.Sensor().Chip().GetModel();
    const sensor::FormatInfo info = sensor::FindFormat(format.id, model.size, model.wholeFormat);
    VxImageFormat record{};
    record.id = format.id;
    record.width = info.size.width, record.height = info.size.height;
    record.x = format.x, record.y = format.y;
    record.capture_modes = format.captureModes;
    record.binning = format.binning, record.subsampling = format.subsampling;
    // Without a scaler the format's scale would mean nothing to the caller, so it is reported as
    // 0.
    record.scaler = camera.Sensor().Chip().GetScalerRules() ? format.scale : 0;
    // A name of the format's own goes before the one that FindFormat gives.
    std::string_view(format.name ? format.name : info.name.c_str()).copy(record.name, sizeof record.name - 1);
    return record;
}

void SetFormat(CDevice &camera, uint32_t id)
{
    // This is tested before the sensor is woken, so a refused call leaves it alone.
    Require(!IsAoiListActive(camera), error::notSupported);
    AwakeSensor(camera).SetImageFormat(id);
}

void GetFormat(CDevice &camera, VxImageFormat &record)
{
    constexpr uint32_t extraMode = 0x20; // of the MCB1172, which its list doesn't show
    const auto formats = camera.Sensor().GetImageFormats();
    // The caller passes the wanted id in the record that also takes the answer, so it must be
    // looked up before the record is overwritten. An unknown id leaves the record as it was.
    const auto format = std::ranges::find(formats, record.id, &ImageFormat::id);
    Require(format != formats.end(), error::unspecified);
    record = Describe(camera, *format);
    if (camera.Sensor().Chip().GetModel().quirks.ownFormatList) record.capture_modes |= extraMode;
}

uint32_t CountFormats(CDevice &camera)
{
    return static_cast<uint32_t>(camera.Sensor().GetImageFormats().size());
}
uint32_t TakesAnyArea(CDevice &camera) { return !camera.Sensor().Chip().GetModel().onlyFormats; }

// The largest formats first; records without a format are cleared.
void CopyList(CDevice &camera, VxImageFormatList &list, uint32_t size)
{
    Require(list.record_size == sizeof *list.formats);
    // The list's own size covers one record, and each further 192 bytes add one. A size of 600
    // allows 1 + (600 - 216) / 192 = 3 records.
    Require(list.count <= 1 + (size - sizeof list) / sizeof *list.formats);
    std::vector<VxImageFormat> records;
    for (const ImageFormat &format : camera.Sensor().GetImageFormats())
        records.push_back(Describe(camera, format));
    // Width decides and height breaks ties: 1920 x 1080 comes before 1280 x 1024. Formats of equal
    // size keep the sensor's order. Models with ownFormatList get the reverse of all this.
    std::ranges::stable_sort(records, std::greater(),
                             [](const auto &r) { return std::pair(r.width, r.height); });
    if (camera.Sensor().Chip().GetModel().quirks.ownFormatList) std::ranges::reverse(records);
    // The caller's count decides how many records are written. Of five formats, a count of 3 gets
    // the first three, and a count of 8 gets all five and three zeroed records.
    records.resize(list.count);
    std::ranges::copy(records, list.formats);
}

constexpr Command commands[] = {
    Row<CountFormats>(VX_IMAGE_FORMAT_GET_COUNT), Row<CopyList>(VX_IMAGE_FORMAT_GET_LIST),
    Row<SetFormat>(VX_IMAGE_FORMAT_SET),          Row<TakesAnyArea>(VX_IMAGE_FORMAT_HAS_ARBITRARY_AREA),
    Row<GetFormat>(VX_IMAGE_FORMAT_GET),
};

} // namespace

int vx_ImageFormat(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RunCommand(commands, {.unknown = error::invalidParameter}, camera, command, parameter, size);
    });
}

int vx_SetSensorScaler(uint32_t handle, uint32_t mode, double factor)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(!IsAoiListActive(camera), error::notSupported);
        camera.Sensor().SetScaler({mode, factor});
    });
}

int vx_GetSensorScalerInfo(uint32_t handle, VxSensorScalerInfo *info, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(info);
        Require(size == sizeof *info);
        const sensor::Sensor &chip = camera.Sensor().Chip();
        const auto rules = chip.GetScalerRules();
        Require(rules.has_value(), error::notSupported);
        const auto [mode, factor] = chip.Current().scaler;
        // Factors start at 1, which isn't counted as a step. With a maximum of 4 and a step of
        // 0.25 there are 12 steps; the cast drops a fraction.
        const auto steps = static_cast<uint32_t>((rules->max - 1) / rules->step);
        *info = {mode, steps, rules->step, 1, rules->max, factor, rules->modes, {}};
    });
}
