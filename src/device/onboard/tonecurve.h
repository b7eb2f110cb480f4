// Where a camera's curve and gamma act: in the table of its board, in the conversion, or nowhere.
#pragma once
#include "device/renderer/curve.h"
#include "formats/formats.h"
#include <functional>

class CDriver;

struct CurveSettings {
    std::shared_ptr<const renderer::Curve> curve = renderer::Curve::Straight();
    bool on = false; // whether the curve acts; the gamma always does
    double gamma = 1;
    uint32_t place = VX_LUT_LOCATION_ANY;
    bool rawToo = false; // the camera's table also acts in the raw colour modes
    bool forced = false; // the camera's table is switched on even if it changes nothing

    renderer::Toning Toning() const;
    renderer::Curve Combined() const; // curve and gamma in one
    bool operator==(const CurveSettings &) const = default;
};

struct CurveFacts {
    uint8_t boardType;
    uint32_t abilities; // of the board
    formats::ColorKind color;
    uint32_t colorMode, converter;
    // Fills the table of a sensor that has its own; no values switch it off.
    std::function<void(std::span<const uint16_t>)> sensorTable = {};

    // Which tables the camera has. The old functions treat the two kinds with three tables differently.
    enum class Table { None, One, ThreeOnUsb, Three };
    Table TableKind() const;
    bool IsRaw() const;
    bool IsGreyOfMono() const;
};

struct CurvePlan {
    VxLutState state;
    VxLutSupport support;
    bool Has(uint32_t bits) const { return (state.flags & bits) == bits; }
};
CurvePlan PlanCurve(const CurveSettings &settings, const CurveFacts &facts);

// The part of a camera that keeps the settings, and what became of them.
class ToneCurve {
public:
    using Settings = CurveSettings;
    const Settings &GetSettings() const { return settings; }
    void Apply(Settings next);

    const CurvePlan &GetPlan() const { return plan; }
    // Fills the camera's table or switches it off. If the camera refuses, nothing counts as applied.
    void ApplyPlan(const CurvePlan &next, const CurveFacts &facts, CDriver &driver);
    renderer::Toning ForCamera() const { return PartIn(VX_LUT_IN_CAMERA); }
    renderer::Toning ForConversion() const { return PartIn(VX_LUT_IN_CONVERSION); }

private:
    renderer::Toning PartIn(uint32_t place) const;
    void WriteTable(const CurveFacts &facts, CDriver &driver) const;

    CurveSettings settings;
    CurvePlan plan{};
    bool knownOff = false; // the camera's table was switched off since the settings were set
};
