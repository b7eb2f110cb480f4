#include "device/renderer/colorcorrection.h"
#include "core/errors.h"
#include <algorithm>
#include <cmath>

namespace renderer {
namespace {

constexpr uint32_t kinds = 0x27;

Matrix operator*(const Matrix &a, const Matrix &b)
{
    Matrix product{};
    for (int row = 0; row < 3; row++)
        for (int column = 0; column < 3; column++)
            for (int i = 0; i < 3; i++) product[3 * row + column] += a[3 * row + i] * b[3 * i + column];
    return product;
}

// Towards identity; each row still adds up to 1, so that grey stays grey.
Matrix Weakened(Matrix matrix, double factor)
{
    for (double &element : matrix) element = element > 1 ? (element - 1) * factor + 1 : element * factor;
    for (int row = 0; row < 3; row++) {
        double *m = &matrix[3 * row];
        const double sum = m[0] + m[1] + m[2];
        if (sum == 0)
            m[row] = 1;
        else
            for (int i = 0; i < 3; i++) m[i] /= sum;
    }
    return matrix;
}

Matrix Saturation(double u, double v)
{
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

bool InRange(double value, double max) { return value >= 0 && value <= max; }

} // namespace

void ColorCorrection::SetPresets(uint32_t modes, std::span<const Matrix, 3> matrices)
{
    std::ranges::copy(matrices, presets);
    supported = modes ? modes | own : 0;
}

void ColorCorrection::SetMode(uint32_t wanted, const double *parameter)
{
    const uint32_t kind = wanted & kinds;
    Require(wanted < 0x400 && (kind & ~supported) == 0, error::unspecified);
    Require((kind & (kind - 1)) == 0 && !(wanted & withFactor && wanted & withMatrix));
    Require(parameter || !(wanted & (withFactor | withMatrix)));
    if (wanted & withMatrix) {
        const std::span<const double, 9> matrix(parameter, 9);
        constexpr double most = 100;
        Require(std::ranges::all_of(matrix, [](double element) { return std::abs(element) <= most; }));
        std::ranges::copy(matrix, ownMatrix.begin());
    }
    if (wanted & withFactor) Require(InRange(*parameter, 1));
    if (wanted & withFactor)
        factor = *parameter;
    else if (kind != mode)
        factor = 1;
    mode = kind;
}

void ColorCorrection::SetSaturation(double u, double v)
{
    Require(InRange(u, 2) && InRange(v, 2));
    saturationU = u;
    saturationV = v;
}

Matrix ColorCorrection::MatrixOf(uint32_t kind) const
{
    switch (kind & kinds) {
    case first:
        return presets[0];
    case second:
        return presets[1];
    case third:
        return presets[2];
    case own:
        return ownMatrix;
    }
    return identity;
}

Matrix ColorCorrection::Current() const
{
    const Matrix matrix = factor == 1 ? MatrixOf(mode) : Weakened(MatrixOf(mode), factor);
    const Matrix result =
        saturationU == 1 && saturationV == 1 ? matrix : matrix * Saturation(saturationU, saturationV);
    const auto equal = [](double a, double b) { return std::abs(a - b) < 5e-7; };
    return std::ranges::equal(result, identity, equal) ? identity : result;
}

} // namespace renderer
