// vx_AutoParameter: the kinds of white balance, and the exposure by peak white.
#include "api/automatics.h"
#include <cstring>

namespace {

using namespace api;
using autocontrol::CAutoWBCtrl;
using autocontrol::ColorTemperature;
using autocontrol::PeakWhite;
using Settings = autocontrol::AutoControl::Settings;

const Settings &Now(CDevice &camera) { return camera.automatics.GetSettings(); }

// ---- White balance

void CheckColors(CDevice &camera) { Require(camera.Sensor().Chip().IsColor(), error::notSupported); }

void GetTypes(CDevice &camera, uint32_t &types)
{
    types = 0;
    CheckColors(camera);
    types = VX_WHITE_BALANCE_BY_GAINS | VX_WHITE_BALANCE_BY_TEMPERATURE;
}

void SetType(CDevice &camera, uint32_t type)
{
    Require(type <= VX_WHITE_BALANCE_BY_TEMPERATURE);
    camera.automatics.ChangeWhiteBalance([=](Settings &next) {
        next.balance.type = static_cast<CAutoWBCtrl::Type>(type);
        next.balances &= type != CAutoWBCtrl::none;
    });
}

void SwitchBalance(CDevice &camera, uint32_t mode)
{
    Require(mode <= VX_AUTO_ONCE);
    if (mode != VX_AUTO_OFF) {
        CheckWhiteBalance(camera);
        Require(camera.automatics.Supported() & VX_AUTO_SUPPORTS_WHITE_BALANCE, error::notSupportedByCamera);
    }
    camera.automatics.ChangeWhiteBalance([=](Settings &next) {
        next.balances = mode != VX_AUTO_OFF;
        next.balance.once |= mode == VX_AUTO_ONCE;
    });
}

void GetRgbModels(CDevice &camera, uint32_t &word)
{
    const uint32_t type = word;
    if (!camera.Sensor().Chip().IsColor()) word = 0;
    CheckColors(camera);
    Require(type <= VX_WHITE_BALANCE_BY_TEMPERATURE);
    Require(type != CAutoWBCtrl::none, error::notSupported);
    word = type == VX_WHITE_BALANCE_BY_TEMPERATURE ? ColorTemperature::rgbModels : 0;
}

uint32_t GetRgbModel(CDevice &camera)
{
    Require(Now(camera).balance.type == CAutoWBCtrl::byTemperature, error::notSupported);
    return Now(camera).temperature.rgbModel;
}

void SetRgbModel(CDevice &camera, uint32_t model)
{
    Require(ColorTemperature::IsRgbModel(model));
    GetRgbModel(camera);
    camera.automatics.Edit([=](Settings &next) { next.temperature.rgbModel = model; });
}

// Commands that monochrome cameras refuse whatever their record is.
constexpr Command ofColorCameras[] = {
    Row(VX_AUTO_WHITE_BALANCE_GET_TYPE, [](CDevice &camera) -> uint32_t { return Now(camera).balance.type; }),
    Row<SetType>(VX_AUTO_WHITE_BALANCE_SET_TYPE),
    Row(VX_AUTO_WHITE_BALANCE_GET_MODE, [](CDevice &camera) -> uint32_t { return Now(camera).balances; }),
    Row<SwitchBalance>(VX_AUTO_WHITE_BALANCE_SET_MODE),
    Row<GetRgbModel>(VX_AUTO_WHITE_BALANCE_GET_RGB_MODEL),
    Row<SetRgbModel>(VX_AUTO_WHITE_BALANCE_SET_RGB_MODEL),
};

// ---- Peak white

uint32_t HasPeakWhite(CDevice &camera)
{
    constexpr uint32_t own = VX_AUTO_SENSOR_SUPPORTS_EXPOSURE | VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN;
    return camera.automatics.Supported() & VX_AUTO_SUPPORTS_EXPOSURE &&
           !(camera.automatics.RunningInSensor() & own);
}

constexpr Command words[] = {
    Row<GetTypes>(VX_AUTO_WHITE_BALANCE_GET_TYPE_SUPPORTED),
    Row<GetRgbModels>(VX_AUTO_WHITE_BALANCE_GET_RGB_MODEL_SUPPORTED),
    Row<HasPeakWhite>(VX_AUTO_HAS_PEAK),
    Row(VX_AUTO_PEAK_SET_MODE,
        [](CDevice &camera, uint32_t mode) { camera.automatics.SwitchPeakWhite(mode); }),
    Row(VX_AUTO_PEAK_GET_MODE, [](CDevice &camera) { return Now(camera).peakWhite.mode; }),
    Row(VX_AUTO_PEAK_GET_EVALUATION, [](CDevice &camera) { return Now(camera).peakWhite.chosen ? 1U : 2U; }),
};

// Old applications pass longer records. Their VxPeakWhite has reserved bytes from the channel mode on.
#pragma pack(push, 1)
struct OlderPeakWhite {
    std::byte known[offsetof(VxPeakWhite, channel_mode)], reserved[35];
};
struct OlderRanges {
    VxPeakWhiteRanges known;
    std::byte reserved[32];
};
#pragma pack(pop)
static_assert(sizeof(VxPeakWhite) == 63 && sizeof(OlderPeakWhite) == 87);
static_assert(sizeof(VxPeakWhiteRanges) == 43 && sizeof(OlderRanges) == 75);

std::optional<Rect> AreaOf(const VxRect area, const Rect &image)
{
    if (area.width == 0 || area.height == 0) return {};
    Require(area.width > 0 && area.x >= image.left && area.width - 1 <= image.right - area.x);
    Require(area.height > 0 && area.y >= image.top && area.height - 1 <= image.bottom - area.y);
    return RectOf(area.x, area.y, area.width, area.height);
}

void SetPeakWhite(CDevice &camera, VxPeakWhite &record)
{
    Require(record.version == 1);
    camera.automatics.Edit([&](Settings &next) {
        PeakWhite &peak = next.peakWhite;
        Require(peak.longest <= 0 || record.shortest_exposure < peak.longest);
        Require(record.reference <= PeakWhite::all && record.hysteresis <= PeakWhite::all);
        peak.granularity = record.granularity & 0xFF;
        peak.reference = record.reference * peak.Unit();
        peak.hysteresis = record.hysteresis * peak.Unit();
        peak.channel = record.channel & 0xFF;
        peak.channelMode = record.channel_mode & 0xFF;
        peak.area = AreaOf(record.area, camera.Sensor().GetPicture().area);
        peak.shortest = record.shortest_exposure;
        peak.longest = record.longest_exposure;
        peak.skip = record.skip;
    });
    camera.automatics.meter.Hurry(autocontrol::Meter::peakWhite);
}

void Describe(const PeakWhite &peak, VxPeakWhite &record)
{
    Require(record.version == 1);
    const auto &area = peak.area;
    record.area = area ? VxRect{area->left, area->top, area->Width(), area->Height()} : VxRect{};
    record.skip = peak.skip;
    record.hysteresis = peak.hysteresis / peak.Unit();
    record.reference = peak.reference / peak.Unit();
    record.channel = peak.channel;
    record.longest_exposure = peak.longest;
    record.shortest_exposure = peak.shortest;
    record.channel_mode = peak.channelMode;
    record.granularity = peak.granularity;
}

void GetPeakWhite(CDevice &camera, VxPeakWhite &record) { Describe(Now(camera).peakWhite, record); }
void GetDefaultPeakWhite(CDevice &, VxPeakWhite &record) { Describe({}, record); }

template <void (*run)(CDevice &, VxPeakWhite &)> void InOlderForm(CDevice &camera, OlderPeakWhite &older)
{
    VxPeakWhite record{};
    std::memcpy(&record, older.known, sizeof older.known);
    run(camera, record);
    Require(record.channel_mode == 0 && record.granularity == 0);
    if (run != SetPeakWhite) std::memcpy(older.known, &record, sizeof older.known);
}

void GetRanges(CDevice &camera, VxPeakWhiteRanges &record)
{
    Require(record.version == 1);
    const uint32_t unit = Now(camera).peakWhite.Unit();
    record.skip = {0, PeakWhite::maxSkip, 1};
    record.hysteresis = {0, PeakWhite::maxHysteresis / unit, 1};
    record.reference = {1, PeakWhite::maxReference / unit, 1};
}

constexpr Command records[] = {
    Row<SetPeakWhite>(VX_AUTO_PEAK_SET),
    Row<InOlderForm<SetPeakWhite>>(VX_AUTO_PEAK_SET),
    Row<GetPeakWhite>(VX_AUTO_PEAK_GET),
    Row<InOlderForm<GetPeakWhite>>(VX_AUTO_PEAK_GET),
    Row<GetDefaultPeakWhite>(VX_AUTO_PEAK_GET_DEFAULT),
    Row<InOlderForm<GetDefaultPeakWhite>>(VX_AUTO_PEAK_GET_DEFAULT),
    Row<GetRanges>(VX_AUTO_PEAK_GET_RANGE),
    Row(VX_AUTO_PEAK_GET_RANGE, [](CDevice &camera, OlderRanges &older) { GetRanges(camera, older.known); }),
};

} // namespace

int vx_AutoParameter(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        constexpr Refusals ofWords{.null = error::nullPointer, .sizeFirst = true};
        if (HasCommand(records, command)) return RunCommand(records, {}, camera, command, parameter, size);
        if (command == VX_AUTO_PEAK_SET_MODE) camera.automatics.CheckPeakWhite();
        if (!HasCommand(ofColorCameras, command))
            return RunCommand(words, ofWords, camera, command, parameter, size);
        CheckColors(camera);
        RunCommand(ofColorCameras, ofWords, camera, command, parameter, size);
    });
}
