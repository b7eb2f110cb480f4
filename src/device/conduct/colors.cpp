// A camera's colours concern most of its parts: what the camera sends, the sensor's depth, the conversion.
#include "device/capture/geometry.h"
#include "device/device.h"

namespace {

// TransferType is called only to see whether it fails for this mode and converter; its result is
// dropped.
bool CanServe(const CaptureFacts &facts, const renderer::ColorModeList::Entry &entry)
{
    return CodeOf([&] { CapEng::TransferType(entry.mode.number, entry.current, facts); }) == error::none;
}

} // namespace

// A camera that is only watched sends one depth.
uint32_t CDevice::FirstColorMode(const CaptureFacts &facts)
{
    const renderer::ColorModeList modes(facts.pixelTypes, facts.color, facts.boardType);
    for (const uint32_t mode : {VX_CM_BGR8_PACKED, VX_CM_BGR10_UNPACKED, VX_CM_BGR12_UNPACKED})
        if (CanServe(facts, modes.Find(mode))) return mode;
    // If none of the three can be served, the caller still gets a mode to select.
    return VX_CM_BGR8_PACKED;
}

void CDevice::SetUpColorModes(const CaptureFacts &facts)
{
    // Built aside and moved into place last, so that the old list can still give its settings and
    // stays if something here throws.
    renderer::ColorModeList modes(facts.pixelTypes, facts.color, facts.boardType);
    if (colorModes) {
        modes.SelectColorMode(capture.GetColorMode());
        CodeOf(
            [&] { modes.Apply(colorModes->GetSettings()); }); // with the converters, if all are still there
    }
    // The earlier mode may have been selected again although it can't be served with the new
    // facts.
    if (!CanServe(facts, modes.Selected())) modes.SelectColorMode(FirstColorMode(facts));
    capture.SetColorMode(modes.Selected().mode.number, modes.Selected().current);
    colorModes = std::move(modes);
}

const renderer::ColorModeList &CDevice::GetColorModes() const
{
    Require(colorModes.has_value(), error::driverNotLoaded);
    return *colorModes;
}

void CDevice::SetColorMode(uint32_t colorMode)
{
    CheckColorModeMayChange();
    // The list changes first; FollowColorMode then finds the difference between it and capture and
    // passes it on. If a part refuses, Change writes the earlier settings back.
    Change([&] {
        colorModes->SelectColorMode(colorMode);
        FollowColorMode();
    });
}

void CDevice::SetColorConverter(uint32_t colorMode, uint32_t converter)
{
    CheckColorModeMayChange();
    Change([&] {
        colorModes->SelectConverter(colorMode, converter);
        FollowColorMode();
    });
}

void CDevice::SetBayerConversion(uint32_t mode)
{
    // A monochrome sensor gets the mono converter whatever was asked for, and an unknown mode
    // counts as normal.
    const uint32_t converter = !sensor->Chip().IsColor()     ? VX_CONVERTER_MONO
                               : mode == VX_BAYER_NEIGHBOURS ? VX_CONVERTER_NEIGHBOURS
                               : mode == VX_BAYER_BEST       ? VX_CONVERTER_BEST
                                                             : VX_CONVERTER_NORMAL;
    // From here on the mode is the one that belongs to the converter, which may differ from the
    // argument.
    mode = renderer::BayerModeOf(converter).value();
    // Asked before the first change, so a refusal leaves list and engine as they were.
    Require(CapEng::CanConvert(capture.GetPixelType(), capture.GetColorMode(), mode, capture.Facts()),
            error::notSupported);
    SetColorConverter(VX_COLOR_MODE_ALL, converter);
    engine.SetBayerConversionMode(mode);
}

void CDevice::CheckColorModeMayChange() const
{
    Require(!Sensor().IsStandby(), error::standby);
    Require(!capture.IsCaptureRunning(), error::captureRunning);
}

// Brings capture, sensor, engine and display into line with the selected entry of the list. The
// setters call it, and so does Write after it has applied the list's settings.
void CDevice::FollowColorMode()
{
    const renderer::ColorModeList::Entry &selected = colorModes->Selected();
    const uint32_t colorMode = selected.mode.number, converter = selected.current;
    if (const auto mode = renderer::BayerModeOf(converter)) engine.SetBayerConversionMode(*mode);
    // With nothing new for capture it ends before the check, so settings with the same mode can be
    // applied while capture runs.
    if (colorMode == capture.GetColorMode() && converter == capture.GetConverter()) return;
    // Needed besides the check in the setters, because Write comes here without them.
    CheckColorModeMayChange();
    const bool otherMode = colorMode != capture.GetColorMode();
    // Must precede the correction and the curve, which both read mode and converter from capture.
    capture.SetColorMode(colorMode, converter);
    sensor->OnColorMode();
    automatics.meter.Discard();
    FollowColorCorrection();
    ApplyCurve();
    if (otherMode) FollowColorModeOnDisplay();
}

void CDevice::SetUpColorCorrection()
{
    // Without colour records, as on a monochrome sensor, there are no modes to choose and all
    // presets are the identity.
    const auto *colors = sensor->Chip().IsColor() ? sensor->Chip().Kind().colors : nullptr;
    std::array presets{renderer::identity, renderer::identity, renderer::identity};
    for (size_t i = 0; colors && i < presets.size(); i++)
        presets[i] = std::to_array(colors->records[i].matrix);
    colorCorrection.SetPresets(colors ? colors->modes : 0, presets);
}

void CDevice::SetColorCorrection(uint32_t mode, const double *parameter)
{
    Change([&] {
        colorCorrection.SetMode(mode, parameter);
        FollowColorCorrection();
    });
}

void CDevice::SetSaturation(double u, double v)
{
    // Ignored without an error where the sensor's kind has no software tones.
    if (sensor && !sensor->Chip().Kind().softwareTones) return;
    Change([&] {
        colorCorrection.SetSaturation(u, v);
        FollowColorCorrection();
    });
}

void CDevice::FollowColorCorrection()
{
    const renderer::Matrix matrix = colorCorrection.Current();
    engine.SetColorCorrection(matrix);
    constexpr uint32_t feature = devicedriver::ability::colorMatrix, on = 16, off = 0;
    if (!owner->Facts().Has(feature)) return;

    // The camera corrects only what it converts itself, and only in modes with colour. Otherwise,
    // and for the identity, the matrix is still written but switched off, which ends an earlier
    // correction.
    const bool byCamera = capture.GetConverter() == VX_CONVERTER_HARDWARE &&
                          formats::LayoutOf(capture.GetColorMode()).family != formats::PixelLayout::Grey;
    std::array<uint32_t, 10> words{1};
    // Twelve bits in two's complement with 8 binary places: 1.0 becomes 256, -0.5 becomes -128 and
    // so 0xF80. Only values from -8 to just under 8 fit.
    for (size_t i = 0; i < matrix.size(); i++)
        words[i + 1] = static_cast<uint32_t>(static_cast<int32_t>(matrix[i] * 256)) & 0xFFF;
    driver.WriteAbility(feature, words, byCamera && matrix != renderer::identity ? on : off);
}

CurveFacts CDevice::GetCurveFacts() const
{
    const formats::ColorKind color = Sensor().Chip().Colors();
    CurveFacts facts{owner->Facts().type, owner->Facts().abilities, color, capture.GetColorMode(),
                     capture.GetConverter()};
    // The bound function holds a plain pointer to the sensor, so these facts must not outlive it.
    if (sensor->Chip().Kind().ownCurve && !owner->Facts().IsUsb3() && !owner->Facts().Kind().threeCurves)
        facts.sensorTable = std::bind_front(&CSensorBase::WriteCurve, sensor.get());
    return facts;
}

void CDevice::SetCurve(const CurveWishes &wishes)
{
    toneCurve.Apply(wishes);
    ApplyCurve();
}

void CDevice::ApplyCurve()
{
    const CurveFacts facts = GetCurveFacts();
    const CurvePlan plan = PlanCurve(toneCurve.GetSettings(), facts);
    // When it moves, frames on their way would get it twice or not at all.
    constexpr uint32_t both = VX_LUT_IN_CAMERA | VX_LUT_IN_CONVERSION;
    std::optional<sensor::Board::LivePause> pause;
    // The old and the new plan are joined: camera before and conversion now gives both bits, and
    // so does the reverse. A curve that stays in one place needs no pause.
    if (((plan.state.word | toneCurve.GetPlan().state.word) & both) == both) pause.emplace(*owner);
    // A failure is held back until the engine has its toning, so that the conversion matches the
    // plan even if the camera refused its table.
    const KEM_RETURN_CODE code = CodeOf([&] { toneCurve.Follow(plan, facts, driver); });
    engine.SetToning(toneCurve.ForConversion());
    Require(code == error::none, code);
    // Reached only if the curve was taken.
    if (pause) owner->LetFramesGoOn(true);
}
