// Tone curves and gamma.
#include "api/sensor.h"
#include "device/onboard/curvefile.h"
#include <bit>
#include <cmath>

// Sets and reads the tone curve and gamma of a camera. Three forms of access share the
// CurveSettings held by camera.colors: the curve commands, the gamma commands, and older calls
// that pass an array for each colour. A change made through one of them is therefore seen by the
// others. Setters copy the present settings, alter some fields and hand the whole back, so that
// everything not mentioned stays as it was. The asserted sizes matter because two curve records
// share one command number.
static_assert(sizeof(VxCurve) == 1544 && sizeof(VxCurvePreset) == 1552);
static_assert(sizeof(VxLutState) == 16 && sizeof(VxLutSupport) == 24);

namespace {

using namespace api;
using renderer::Curve;

// Returns a reference to the live settings; a caller that wants to change something must copy them
// first, as With does.
const CurveSettings &SettingsOf(const CDevice &camera) { return camera.colors.Curve().GetSettings(); }

// Returns a copy of the settings with one member replaced and applies nothing. The type comes from
// the member alone, so the value converts to it: a plain comparison fits a flag without a cast.
template <class Value>
CurveSettings With(CDevice &camera, Value CurveSettings::*member, std::type_identity_t<Value> value)
{
    CurveSettings next = SettingsOf(camera);
    next.*member = value;
    return next;
}

// SwitchCurve and SetPlace succeed even if the curve can't be applied: VX_LUT_GET_STATE reports that.
void SwitchCurve(CDevice &camera, uint32_t on)
{
    // Only 1 means on; any other number means off. If that is the present state, nothing is
    // applied again.
    if ((on == 1) == SettingsOf(camera).on) return;
    Attempt([&] { camera.colors.KeepCurve(With(camera, &CurveSettings::on, on == 1)); });
}

void SetPlace(CDevice &camera, uint32_t place)
{
    // Only a place that is itself invalid makes the command fail. Other error codes are let
    // through as success.
    Require(CodeOf([&] { camera.colors.KeepCurve(With(camera, &CurveSettings::place, place)); }) !=
            error::invalidParameter);
}

void SetCurve(CDevice &camera, const VxCurve &record)
{
    // The curve is immutable and shared, so copies of the settings can point to the same one; a
    // change always means a new curve.
    const auto curve = std::make_shared<const Curve>(Curve::FromRecord(record));
    camera.colors.SetCurve(With(camera, &CurveSettings::curve, curve));
}

// VX_LUT_SET_CURVE has two rows, for a bare curve of 1544 bytes and for a preset record of 1552,
// so the size given by the application decides between them. VX_LUT_GET_PRESET reads the number
// from the record and fills in the curve of the same record.
constexpr Command lutCommands[] = {
    Row<SwitchCurve>(VX_LUT_SET_ENABLED),
    Row<SetPlace>(VX_LUT_SET_LOCATION),
    Row(VX_LUT_GET_STATE, [](CDevice &camera) { return camera.colors.Curve().GetPlan().state; }),
    Row(VX_LUT_GET_SUPPORTED, [](CDevice &camera) { return camera.colors.Curve().GetPlan().support; }),
    Row<SetCurve>(VX_LUT_SET_CURVE),
    Row(VX_LUT_SET_CURVE,
        [](CDevice &camera, const VxCurvePreset &preset) { SetCurve(camera, preset.curve); }),
    Row(VX_LUT_GET_CURVE, [](CDevice &camera) { return SettingsOf(camera).curve->ToRecord(); }),
    Row(VX_LUT_GET_COMBINED, [](CDevice &camera) { return SettingsOf(camera).Combined().ToRecord(); }),
    Row(VX_LUT_GET_PRESET,
        [](CDevice &, VxCurvePreset &preset) { preset.curve = Curve::Preset(preset.number).ToRecord(); }),
    Row(VX_LUT_LOAD, [](CDevice &camera, const char16_t *name) { SetCurve(camera, LoadCurveFile(name)); }),
    Row(VX_LUT_SAVE,
        [](CDevice &camera, const char16_t *name) {
            // Limits only what goes into the file; the curve in use is unchanged.
            SaveCurveFile(name, SettingsOf(camera).curve->Limited().ToRecord());
        }),
};

bool HasGamma(CDevice &camera) { return camera.Sensor().Chip().GetModel().softwareGamma; }

int32_t GetGamma(CDevice &camera)
{
    // Rounds, because hundredths are rarely exact in a double: 2.3 times 100 comes out just under
    // 230 and would be cut to 229.
    return static_cast<int32_t>(std::lround(SettingsOf(camera).gamma * 100));
}

void SetGamma(CDevice &camera, int32_t gamma)
{
    Require(gamma >= VX_GAMMA_MIN && gamma <= VX_GAMMA_MAX);
    // In a raw colour mode gamma is accepted only if the settings extend the curve to raw
    // pictures.
    Require(!camera.colors.GetCurveFacts().IsRaw() || SettingsOf(camera).rawToo, error::invalidColorFormat);
    camera.colors.SetCurve(With(camera, &CurveSettings::gamma, gamma / 100.0));
}

constexpr Command gammaCommands[] = {
    Row<SetGamma>(VX_GAMMA_SET),
    Row(VX_GAMMA_GET_DEFAULT, [](CDevice &) -> int32_t { return VX_GAMMA_NONE; }),
    Row<GetGamma>(VX_GAMMA_GET),
};

// ---- The old form of a curve: an array for each colour

using Arrays = std::array<double *, 3>;

bool AreGiven(const Arrays &arrays) { return std::ranges::count(arrays, nullptr) == 0; }

void CopyOut(const auto &channels, const Arrays &arrays)
{
    for (size_t color = 0; color < 3; color++) std::ranges::copy(channels[color], arrays[color]);
}

Curve CurveOf(uint32_t mode, const Arrays &arrays)
{
    // Masking and dividing move the preset bits down to bit 0, and the lowest one set gives the
    // number: 4 selects preset 2. The condition also keeps 0 away from countr_zero, which would
    // return 32.
    if (const uint32_t presets = (mode & VX_CAMERA_LUT_PRESET_MASK) / VX_CAMERA_LUT_PRESET) {
        const Curve curve = Curve::Preset(std::countr_zero(presets));
        // With a preset the arrays are output and may be left out. Without one they are input, and
        // all three are required.
        if (AreGiven(arrays)) CopyOut(curve.ToRecord().values, arrays);
        return curve;
    }
    Require(AreGiven(arrays));
    VxCurve record{};
    for (size_t color = 0; color < 3; color++)
        std::copy_n(arrays[color], VX_CURVE_VALUES, record.values[color]);
    return Curve::FromRecord(record);
}

} // namespace

int vx_LUT(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // A null pointer with the size of a bare curve is refused before the table is searched,
        // where two rows carry this command.
        if (command == VX_LUT_SET_CURVE && size == sizeof(VxCurve)) CheckPointer(parameter);
        RunCommand(lutCommands,
                   {.unknown = error::invalidParameter, .null = error::nullPointer, .sizeFirst = true},
                   camera, command, parameter, size);
    });
}

int vx_Gamma(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(HasGamma(camera), error::notSupported);
        RunCommand(gammaCommands, {.unknown = error::invalidParameter}, camera, command, parameter, size);
    });
}

int vx_SetGamma(uint32_t handle, int32_t gamma)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        // A camera without gamma answers the query with -1 instead of an error; only setting
        // fails.
        if (gamma == VX_QUERY) return Value(HasGamma(camera) ? GetGamma(camera) : -1);
        Require(HasGamma(camera), error::notSupported);
        CurveSettings next = SettingsOf(camera);
        next.place = VX_LUT_LOCATION_OLD;
        // -1 restores a gamma of 1, and other values are hundredths: 160 becomes 1.6. Place and
        // gamma go into one copy, so they are applied together.
        next.gamma = gamma == -1 ? 1 : gamma / 100.0;
        camera.colors.SetCurve(next);
        return {};
    });
}

int vx_SetHardwareGamma(uint32_t handle, uint32_t mode)
{
    using sensor::Prop;
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        // Both queries read the chip without waking the sensor; only the setter calls AwakeSensor.
        if (mode == VX_QUERY) return Value(camera.Sensor().Chip().Is(Prop::HardwareGamma));
        if (mode == VX_GAMMA_QUERY_HARDWARE_SUPPORTED)
            return Value(camera.Sensor().Chip().Has(Prop::HardwareGamma));
        AwakeSensor(camera).Set(Prop::HardwareGamma, mode != 0);
        return {};
    });
}

int vx_SetCameraLUT(uint32_t handle, uint32_t mode, uint32_t count, double *red, double *green, double *blue)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(count == VX_CURVE_VALUES &&
                    camera.colors.GetCurveFacts().TableKind() != CurveFacts::Table::None,
                error::notSupported);
        CurveSettings next = SettingsOf(camera);
        next.place = VX_LUT_LOCATION_OLD;
        // Both switches are taken anew from each call, so leaving out VX_CAMERA_LUT_ON turns the
        // curve off. The curve itself stays unless VX_CAMERA_LUT_NEW_CURVE is given, and the
        // arrays are then ignored.
        next.on = mode & VX_CAMERA_LUT_ON;
        next.forced = mode & VX_CAMERA_LUT_FORCED;
        if (mode & VX_CAMERA_LUT_NEW_CURVE)
            next.curve = std::make_shared<const Curve>(CurveOf(mode, {red, green, blue}));
        camera.colors.SetCurve(next);
    });
}

int vx_GetCameraLUT(uint32_t handle, int32_t mode, uint32_t count, double *red, double *green, double *blue)
{
    using Table = CurveFacts::Table;
    return Call(__func__, handle, [=](CDevice &camera) {
        const Arrays arrays{red, green, blue};
        const Table table = camera.colors.GetCurveFacts().TableKind();
        // Here the arrays serve as three flags, and only their first elements are written: 1, 0, 0
        // for a single table and 1, 1, 1 otherwise. count isn't looked at.
        if (mode == VX_CAMERA_LUT_GET_CHANNELS) {
            Require(table != Table::None, error::unspecified);
            Require(AreGiven(arrays));
            *red = 1;
            *green = *blue = table != Table::One;
            return;
        }
        Require(mode & (VX_CAMERA_LUT_GET_CURVE | VX_CAMERA_LUT_GET_COMBINED), error::unspecified);
        Require(table != Table::None && (count == VX_CURVE_VALUES || count == 2 * VX_CURVE_VALUES),
                error::notSupported);
        Require(AreGiven(arrays));
        // If both bits are set, the combined curve wins.
        const Curve curve =
            mode & VX_CAMERA_LUT_GET_COMBINED ? SettingsOf(camera).Combined() : *SettingsOf(camera).curve;
        // The count selects the form: the values of the curve's record, or at twice that count the
        // curve's own channels. Each array must have room for the whole channel copied into it.
        count == VX_CURVE_VALUES ? CopyOut(curve.ToRecord().values, arrays) : CopyOut(curve.channels, arrays);
    });
}
