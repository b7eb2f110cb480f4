// A camera's colours. What it sends, the sensor's depth and the conversion follow from them.
#pragma once
#include "device/capture/facts.h"
#include "device/onboard/tonecurve.h"
#include "device/renderer/colorcorrection.h"
#include "device/renderer/colormodes.h"
#include <optional>

class CDevice;

class Colors {
public:
    explicit Colors(CDevice &camera) : camera(camera) {}

    const renderer::ColorModeList &Modes() const;
    // Mode and converters are refused in standby and while capture runs. The mode comes with the converter
    // that is selected for it.
    void SetMode(uint32_t colorMode);
    // With VX_COLOR_MODE_ALL: for every mode that offers the converter.
    void SetConverter(uint32_t colorMode, uint32_t converter);
    // Selects a VX_BAYER_... for all colour modes that offer it. Fails if the present mode lacks it.
    void SetBayerConversion(uint32_t mode);

    // The camera corrects colours if it can and makes the colour mode itself, else the conversion does.
    const renderer::ColorCorrection &Correction() const { return correction; }
    void SetCorrection(uint32_t mode, const double *parameter = nullptr);
    void SetSaturation(double u, double v);

    // Curve and gamma. The settings stay even if the camera refuses its table; the plan then shows it. If the
    // camera has gone, SetCurve leaves all as it was, while KeepCurve keeps them for its return.
    const ToneCurve &Curve() const { return curve; }
    void SetCurve(const CurveSettings &settings);
    void KeepCurve(const CurveSettings &settings);
    CurveFacts GetCurveFacts() const;

private:
    friend class CDevice; // modes, correction and curve are parts of its own

    static uint32_t FirstMode(const CaptureFacts &facts);
    void SetUpModes(const CaptureFacts &facts); // the selected mode stays, if it can
    void SetUpCorrection();                     // by what the sensor offers now; the conversion gets it
    void CheckModeMayChange() const;

    // Bring the camera and its other parts into line.
    void OnModeChanged();
    void UpdateCorrection();
    void UpdateCurve();
    void OnCurveApplied();

    CDevice &camera;
    std::optional<renderer::ColorModeList> modes; // once the camera has reported what it sends
    renderer::ColorCorrection correction;
    ToneCurve curve;
};
