/*
 * Keeps the chosen colour correction and works out the single 3x3 matrix that results from it.
 * SetMode and SetSaturation change a copy of the settings and hand it to Apply, which checks it
 * and takes it over whole or not at all. Current then picks a matrix, weakens it and multiplies it
 * by the saturation. The chosen mode is masked with the supported ones at each use, so it can rest
 * and come back.
 */
#include "device/renderer/colorcorrection.h"
#include "core/errors.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace renderer {
namespace {

constexpr uint32_t kinds =
    VX_COLOR_CORRECTION_1 | VX_COLOR_CORRECTION_2 | VX_COLOR_CORRECTION_3 | VX_COLOR_CORRECTION_USER;

Matrix operator*(const Matrix &a, const Matrix &b)
{
    Matrix product{};
    for (int row = 0; row < 3; row++)
        for (int column = 0; column < 3; column++)
            for (int i = 0; i < 3; i++) product[3 * row + column] += a[3 * row + i] * b[3 * i + column];
    return product;
}

// Brings a matrix nearer to identity. Each row still adds up to 1, so that grey stays grey.
Matrix Weakened(Matrix matrix, double factor)
{
    // Elements above 1 move towards 1, the others towards 0. With factor 0.5 the row 1.5, -0.3,
    // -0.2 becomes 1.25, -0.15, -0.1.
    for (double &element : matrix) element = element > 1 ? (element - 1) * factor + 1 : element * factor;
    for (int row = 0; row < 3; row++) {
        double *m = &matrix[3 * row];
        const double sum = m[0] + m[1] + m[2];
        // Factor 0 turns a row without an element above 1 into zeros. It gets its 1 on the
        // diagonal, as dividing by the sum is impossible.
        if (sum == 0)
            m[row] = 1;
        else
            for (int i = 0; i < 3; i++) m[i] /= sum;
    }
    return matrix;
}

Matrix Saturation(double u, double v)
{
    // With u and v at 0 each row holds the luma weights 0.299, 0.587, 0.114, which gives grey.
    return {0.299 + 0.701 * v,
            0.587 * (1 - v),
            0.114 * (1 - v),
            0.299 + 0.0581 * u - 0.357 * v,
            0.587 + 0.114 * u + 0.299 * v,
            0.114 - 0.172 * u + 0.058 * v,
            0.299 * (1 - u),
            0.587 * (1 - u),
            0.114 + 0.886 * u};
}

// Whether a matrix suits the pixel loops, which add up the products of 8-bit samples in 16 bits.
bool FitsSums(const Matrix &matrix)
{
    for (size_t row = 0; row < matrix.size(); row += 3) {
        double above = 0, below = 0;
        // Positive and negative products are summed apart, so that no partial sum overflows in
        // whatever order they are added: 128 * 255 = 32640 is still below 32767.
        for (size_t i = row; i < row + 3; i++) (matrix[i] > 0 ? above : below) += std::abs(matrix[i]);
        if (above > 128 || below > 128) return false;
    }
    return true;
}

// NaN fails both comparisons and so is out of range.
bool InRange(double value, double max) { return value >= 0 && value <= max; }

} // namespace

void ColorCorrection::SetPresets(uint32_t modes, std::span<const Matrix, 3> matrices, uint32_t recommends)
{
    std::ranges::copy(matrices, presets);
    supported = modes ? modes | VX_COLOR_CORRECTION_USER : 0;
    if (recommends && !recommended) settings.mode = recommended = recommends;
}

void ColorCorrection::SetMode(uint32_t wanted, const double *parameter)
{
    const uint32_t kind = wanted & kinds;
    const bool withFactor = wanted & VX_COLOR_CORRECTION_WITH_FACTOR;
    const bool withMatrix = wanted & VX_COLOR_CORRECTION_WITH_MATRIX;
    Require(wanted < 2 * VX_COLOR_CORRECTION_WITH_MATRIX && (kind & ~supported) == 0, error::unspecified);
    Require(!(wanted & VX_COLOR_CORRECTION_ALTERNATIVE), // no sensor has it
            GetRecommended() ? error::noFilter : error::unspecified);
    // Factor and matrix come through the same pointer, so they exclude each other.
    Require(!(withFactor && withMatrix) && (parameter || !(withFactor || withMatrix)));
    Settings next = settings;
    if (withMatrix) std::copy_n(parameter, next.ownMatrix.size(), next.ownMatrix.begin());
    // A matrix that comes with mode off leaves mode and factor alone. In the other cases a call
    // without a factor sets it back to 1.
    if (!withMatrix || kind != VX_COLOR_CORRECTION_OFF) {
        next.mode = kind;
        next.factor = withFactor ? *parameter : 1;
    }
    Apply(next);
}

void ColorCorrection::SetSaturation(double u, double v)
{
    Settings next = settings;
    next.saturationU = u;
    next.saturationV = v;
    Apply(next);
}

void ColorCorrection::Apply(const Settings &next)
{
    constexpr double max = 100;
    // The present and the recommended mode pass even while they aren't offered. Otherwise a change
    // of saturation would fail as long as the chosen mode rests.
    Require((next.mode & ~(kinds & supported)) == 0 || next.mode == settings.mode || next.mode == recommended,
            error::unspecified);
    // At most one bit may be set, since MatrixOf knows no combinations.
    Require((next.mode & (next.mode - 1)) == 0);
    Require(std::ranges::all_of(next.ownMatrix, [](double element) { return std::abs(element) <= max; }));
    Require(InRange(next.factor, 1) && InRange(next.saturationU, 2) && InRange(next.saturationV, 2));
    // Current reads the member, so the new settings must be in place for the test and are taken
    // back if it fails.
    const Settings before = std::exchange(settings, next);
    if (FitsSums(Current())) return;
    settings = before;
    Fail(error::invalidParameter);
}

Matrix ColorCorrection::MatrixOf(uint32_t kind) const
{
    switch (kind & kinds) {
    case VX_COLOR_CORRECTION_1:
        return presets[0];
    case VX_COLOR_CORRECTION_2:
        return presets[1];
    case VX_COLOR_CORRECTION_3:
        return presets[2];
    case VX_COLOR_CORRECTION_USER:
        return settings.ownMatrix;
    }
    return identity;
}

Matrix ColorCorrection::Current() const
{
    // These names are bound by position and must follow the order of the fields in Settings.
    const auto &[mode, ownMatrix, factor, saturationU, saturationV] = settings;
    const Matrix chosen = MatrixOf(mode & supported);
    const Matrix matrix = factor == 1 ? chosen : Weakened(chosen, factor);
    // Saturation(1, 1) isn't exactly identity: its fourth element is 0.299 + 0.0581 - 0.357 =
    // 0.0001. So it is left out here.
    const Matrix result =
        saturationU == 1 && saturationV == 1 ? matrix : matrix * Saturation(saturationU, saturationV);
    const auto equal = [](double a, double b) { return std::abs(a - b) < 5e-7; };
    return std::ranges::equal(result, identity, equal) ? identity : result;
}

} // namespace renderer
