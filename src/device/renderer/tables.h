// Fills the tables of the pixel loops from the settings that change colours.
#pragma once
#include "device/renderer/curve.h"
#include "device/renderer/kernels/kernels.h"
#include <array>

namespace renderer {

using Matrix = std::array<double, 9>; // row by row; a row makes one colour from red, green and blue
inline constexpr Matrix identity = {1, 0, 0, 0, 1, 0, 0, 0, 1};

struct ToneSettings {
    double gamma = 1;
    Matrix matrix = identity;
    std::shared_ptr<const Curve> curve = nullptr; // is applied before the gamma

    bool CurvesOn() const { return gamma != 1 || curve; }
    bool MatrixOn() const { return matrix != identity; }
    bool operator==(const ToneSettings &) const = default;
};

void Fill(ToneTables &tables, const ToneSettings &settings);
// Fills all tables but curve8, curve10 and curve12, from which it takes the curves.
void FillFromCurves(ToneTables &tables, const ToneSettings &settings);

} // namespace renderer
