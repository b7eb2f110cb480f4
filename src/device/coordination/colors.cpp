/*
 * Keeps a camera's colour mode, converter, correction matrix and tone curve in step with each
 * other. A new mode or converter goes first into the list `modes`; OnModeChanged then carries the
 * selection on to capture, sensor, meter, correction and curve. SetUpModes has to run before the
 * setters of modes and converters, since they work on the list that it stores. Matrix and curve
 * can act in the camera or in the conversion on the computer, so both are worked out again after a
 * change of converter.
 */
#include "device/colors.h"
#include "device/capture/geometry.h"
#include "device/device.h"

namespace {

bool CanServe(const CaptureFacts &facts, const renderer::ColorModeList::Entry &entry)
{
    // Asks for the transfer with the converter that is current for the mode. A refusal comes as an
    // exception, which Attempt turns into false.
    return Attempt([&] { CapEng::TransferType(entry.mode.number, entry.current, facts); });
}

// Grey and raw modes may also use the camera's converter, but have no colours to correct.
bool CameraCorrects(const CDevice &camera)
{
    return camera.GetBoardFacts().Has(devicedriver::ability::colorMatrix) &&
           camera.capture.GetConverter() == VX_CONVERTER_HARDWARE &&
           formats::LayoutOf(camera.capture.GetColorMode()).family != formats::PixelLayout::Grey;
}

} // namespace

// A camera that is only watched sends one depth.
uint32_t Colors::FirstMode(const CaptureFacts &facts)
{
    const renderer::ColorModeList offered(facts.pixelTypes, facts.color, facts.boardType);
    // The lowest depth that can be served wins. If none can, the result is still the mode of 8
    // bits, so callers get a mode in any case.
    for (const uint32_t mode : {VX_CM_BGR8_PACKED, VX_CM_BGR10_UNPACKED, VX_CM_BGR12_UNPACKED})
        if (CanServe(facts, offered.Find(mode))) return mode;
    return VX_CM_BGR8_PACKED;
}

void Colors::SetUpModes(const CaptureFacts &facts)
{
    renderer::ColorModeList offered(facts.pixelTypes, facts.color, facts.boardType);
    if (modes) {
        // On a later set-up the earlier choice is carried into the new list. The mode is selected
        // by itself first, so that it doesn't depend on Apply accepting all the settings.
        offered.SelectColorMode(camera.capture.GetColorMode());
        Attempt([&] { offered.Apply(modes->GetSettings()); }); // with the converters, if all are still there
    }
    // The new facts may rule out even a mode that was carried over, so the selection is tested
    // last.
    if (!CanServe(facts, offered.Selected())) offered.SelectColorMode(FirstMode(facts));
    // This goes straight to capture and not through OnModeChanged, so correction and curve aren't
    // updated here. OnHostChanged, for one, calls SetUpCorrection afterwards.
    camera.capture.SetColorMode(offered.Selected().mode.number, offered.Selected().current);
    // Stored last: if capture refuses the mode, the former list stays.
    modes = std::move(offered);
}

const renderer::ColorModeList &Colors::Modes() const
{
    Require(modes.has_value(), error::driverNotLoaded);
    return *modes;
}

void Colors::CheckModeMayChange() const
{
    Require(!camera.Sensor().IsStandby(), error::standby);
    Require(!camera.capture.IsCaptureRunning(), error::captureRunning);
}

void Colors::SetMode(uint32_t colorMode)
{
    CheckModeMayChange();
    camera.Change([&] {
        // Selecting only marks the entry in the list. OnModeChanged makes it take effect.
        modes->SelectColorMode(colorMode);
        OnModeChanged();
    });
}

void Colors::SetConverter(uint32_t colorMode, uint32_t converter)
{
    CheckModeMayChange();
    camera.Change([&] {
        modes->SelectConverter(colorMode, converter);
        OnModeChanged();
    });
}

void Colors::SetBayerConversion(uint32_t mode)
{
    // A mono sensor gets the mono converter whatever mode is asked for, and an unknown mode falls
    // back to the normal converter.
    const uint32_t converter = !camera.Sensor().Chip().IsColor() ? VX_CONVERTER_MONO
                               : mode == VX_BAYER_NEIGHBORS      ? VX_CONVERTER_NEIGHBORS
                               : mode == VX_BAYER_BEST           ? VX_CONVERTER_BEST
                                                                 : VX_CONVERTER_NORMAL;
    // Taken back from the converter, so that the check and the engine below see the mode really
    // used and not the one asked for.
    mode = renderer::BayerModeOf(converter).value();
    const CCaptureEngine &capture = camera.capture;
    // Checked before SetConverter, so that a refusal leaves the list as it was.
    Require(CapEng::CanConvert(capture.GetPixelType(), capture.GetColorMode(), mode, capture.Facts()),
            error::notSupported);
    SetConverter(VX_COLOR_MODE_ALL, converter);
    // OnModeChanged has set the mode that belongs to the selected entry, or the normal one if its
    // converter has none. This sets the chosen mode in either case.
    camera.engine.SetBayerConversionMode(mode);
}

void Colors::OnModeChanged()
{
    const renderer::ColorModeList::Entry &selected = modes->Selected();
    const uint32_t colorMode = selected.mode.number, converter = selected.current;
    CCaptureEngine &capture = camera.capture;
    // Comes before the early return, so that the engine is in step even if capture already has
    // this mode and converter.
    camera.engine.SetBayerConversionMode(renderer::BayerModeOf(converter).value_or(VX_BAYER_NORMAL));
    if (colorMode == capture.GetColorMode() && converter == capture.GetConverter()) return;
    CheckModeMayChange();
    // Has to be taken before SetColorMode, after which both would be equal.
    const bool otherMode = colorMode != capture.GetColorMode();
    // The steps below read mode and converter back from capture, so capture must have them first.
    capture.SetColorMode(colorMode, converter);
    camera.Sensor().OnColorMode();
    camera.automatics.meter.Discard();
    UpdateCorrection();
    UpdateCurve();
    if (otherMode) camera.UpdateDisplayColorMode();
}

void Colors::SetUpCorrection()
{
    const sensor::Sensor &chip = camera.Sensor().Chip();
    const auto *matrices = chip.GetModel().colors, *colors = chip.IsColor() ? matrices : nullptr;
    // Identity stays in place for mono sensors and for mixed colours. In the latter case the modes
    // are still offered, but their presets change nothing.
    std::array presets{renderer::identity, renderer::identity, renderer::identity};
    // Binning may mix the colours. A matrix would only deepen the tint that the gains then leave. A camera
    // that corrects colours itself keeps its matrix, as a change of binning doesn't send it another.
    const bool mixed = !CameraCorrects(camera) && camera.Sensor().GetPicture().sensorBinning.bits &&
                       chip.SupportedReductions().binningKind == sensor::losesColors;
    for (size_t i = 0; colors && !mixed && i < presets.size(); i++)
        presets[i] = std::to_array(colors->records[i].matrix);
    correction.SetPresets(colors ? colors->modes : 0, presets,
                          matrices ? matrices->modes & matrices->recommended : 0);
    camera.engine.SetColorCorrection(correction.Current());
}

void Colors::SetCorrection(uint32_t mode, const double *parameter)
{
    camera.Change([&] {
        correction.SetMode(mode, parameter);
        UpdateCorrection();
    });
}

void Colors::SetSaturation(double u, double v)
{
    // Returns without an error, so callers can't tell from the call that nothing was set.
    if (!camera.Sensor().Chip().GetModel().softwareTones) return;
    camera.Change([&] {
        correction.SetSaturation(u, v);
        UpdateCorrection();
    });
}

void Colors::UpdateCorrection()
{
    camera.UpdateConditions(); // the conversion gets the matrix there
    // Read only now, because UpdateConditions runs SetUpCorrection, which may have exchanged the
    // presets.
    const renderer::Matrix matrix = correction.Current();
    constexpr uint32_t ability = devicedriver::ability::colorMatrix;
    if (!camera.GetBoardFacts().Has(ability)) return;

    std::array<uint32_t, 10> words{1};
    // Each factor becomes a signed number of 12 bits, 8 of them for the fraction: 1.5 gives 384,
    // or 0x180, and -0.25 gives -64, or 0xFC0. That leaves room from -8 to just below 8. The step
    // through int32_t is needed because converting a negative double straight to an unsigned type
    // is undefined.
    for (size_t i = 0; i < matrix.size(); i++)
        words[i + 1] = static_cast<uint32_t>(static_cast<int32_t>(matrix[i] * 256)) & 0xFFF;
    // The matrix is written even if it isn't to act; the header then tells the camera to pass
    // colours through.
    const bool applies = CameraCorrects(camera) && matrix != renderer::identity;
    camera.driver.WriteAbility(ability, words, applies ? AbilityHeader::apply : AbilityHeader::pass);
}

CurveFacts Colors::GetCurveFacts() const
{
    CSensorBase &sensor = camera.Sensor();
    const sensor::BoardFacts &board = camera.GetBoardFacts();
    CurveFacts facts{board.type, board.abilities, sensor.Chip().Colors(), camera.capture.GetColorMode(),
                     camera.capture.GetConverter()};
    // The bound function holds a plain pointer to the sensor, so these facts mustn't outlive it.
    if (sensor.Chip().GetModel().ownCurve && !board.IsUsb3() && !board.Kind().threeCurves)
        facts.sensorTable = std::bind_front(&CSensorBase::WriteCurve, &sensor);
    return facts;
}

void Colors::SetCurve(const CurveSettings &settings)
{
    const ToneCurve before = curve;
    curve.Apply(settings);
    const KEM_RETURN_CODE code = CodeOf([this] { UpdateCurve(); });
    // Only the loss of the camera brings the old curve back, and the engine with it. After another
    // error the new settings stay in `curve` and the error goes to the caller.
    if (code != error::none && camera.HasGone()) {
        curve = before;
        OnCurveApplied();
        Fail(error::noCamera);
    }
    Require(code == error::none, code);
}

void Colors::KeepCurve(const CurveSettings &settings)
{
    curve.Apply(settings);
    UpdateCurve();
}

void Colors::OnCurveApplied()
{
    // UpdateConditions reads the curve again for the automatics, so this must follow each change
    // of `curve`.
    camera.engine.SetToning(curve.ForConversion());
    camera.UpdateConditions();
}

void Colors::UpdateCurve()
{
    const CurveFacts facts = GetCurveFacts();
    const CurvePlan plan = PlanCurve(curve.GetSettings(), facts);
    const auto update = [&] {
        // The error is held back until engine and conditions have followed, as they must match the
        // curve's state after a failure too.
        const KEM_RETURN_CODE code = CodeOf([&] { curve.ApplyPlan(plan, facts, camera.driver); });
        OnCurveApplied();
        Require(code == error::none, code);
    };
    // If the curve moves between camera and conversion, frames on their way would get it twice or not at all.
    constexpr uint32_t both = VX_LUT_IN_CAMERA | VX_LUT_IN_CONVERSION;
    // Joins the places of the new plan and of the one in force. From camera to conversion gives
    // both bits, so capture stops; from camera to camera gives one, and it runs on. A plan that
    // itself uses both places also counts as a move.
    const bool moves = ((plan.state.flags | curve.GetPlan().state.flags) & both) == both;
    moves ? camera.WithCaptureStopped(update) : update();
}
