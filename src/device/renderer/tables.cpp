#include "device/renderer/tables.h"
#include <algorithm>
#include <cmath>

namespace renderer {
namespace {

double Gamma(double value, double max, double gamma)
{
    return gamma == 1 ? value : std::pow(std::clamp(value, 0.0, max) / max, 1 / gamma) * max;
}

// What the three curves say of one value.
template <class Curve, size_t size> void FillCurve(Curve (&curves)[3][size], double gamma)
{
    for (size_t i = 0; i < size; i++)
        for (auto &curve : curves) curve[i] = static_cast<Curve>(Gamma(double(i), size - 1, gamma));
}

template <class Curve, size_t size> void FillGrey(uint32_t (&grey)[3][size], const Curve (&curves)[3][size])
{
    constexpr double weights[] = {0.299, 0.587, 0.114};
    for (int color = 0; color < 3; color++)
        for (size_t i = 0; i < size; i++)
            grey[color][i] = static_cast<uint32_t>(curves[color][i] * double(size) * weights[color] + 0.5);
}

// The nine tables from input 0 on.
template <class Curve, size_t size>
void FillColors(int32_t *const (&tables)[9], const Curve (&curves)[3][size], const Matrix &matrix)
{
    for (int k = 0; k < 9; k++)
        for (size_t i = 0; i < size; i++) tables[k][i] = static_cast<int32_t>(curves[k % 3][i] * matrix[k]);
}

template <size_t size> void FillColors(int32_t (&tables)[9][size], const auto &curves, const Matrix &matrix)
{
    int32_t *start[9];
    for (int k = 0; k < 9; k++) start[k] = tables[k];
    FillColors(start, curves, matrix);
}

void FillColors8(ToneTables &t, double gamma, const Matrix &matrix)
{
    int32_t *zero[9];
    for (int k = 0; k < 9; k++) {
        for (int i = 0; i < ToneTables::below + ToneTables::above; i++)
            t.color8[k][i] = static_cast<int32_t>(std::trunc(matrix[k] * 256) / 256 *
                                                  Gamma(i - ToneTables::below, 255, gamma));
        zero[k] = t.color8[k] + ToneTables::below;
    }
    FillColors(zero, t.curve8, matrix);
}

void FillMixes(ToneTables &t)
{
    for (int from = 0; from < 3; from++)
        for (int i = 0; i < 256; i++) {
            Addends looked = {}, calculated = {};
            for (int to = 0; to < 3; to++) {
                const int k = 3 * to + from;
                looked[to] = static_cast<uint16_t>(t.color8[k][ToneTables::below + i]);
                calculated[to] = static_cast<uint16_t>((t.curve8[from][i] * t.matrixFixed[k] + 128) >> 8);
            }
            const auto put = [&](Mix &mix, Addends words) {
                (from == 0 ? mix.red : from == 1 ? mix.green : mix.blue)[i] = words;
            };
            put(t.mix[0], looked);
            put(t.mix[1], calculated);
        }
}

void FillYCbCr(ToneTables &t, double saturationU, double saturationV)
{
    constexpr double luma[] = {306.176, 601.088, 116.736};
    constexpr double chroma[] = {512, -429.056, -82.944, -173.056, -338.944, 512};
    constexpr double offset = 43683.84; // a third of 128 x 1024
    for (int i = 0; i < 256; i++) {
        const float level = static_cast<float>(i) * 0.9372549F + 16;
        for (int k = 0; k < 3; k++) t.luma[k][i] = static_cast<int32_t>(level * luma[k] + 0.5);
        for (int k = 0; k < 6; k++)
            t.chroma[k][i] =
                static_cast<int32_t>((k < 3 ? saturationU : saturationV) * chroma[k] * i + offset);
    }
}

} // namespace

void Fill(ToneTables &t, const ToneSettings &s)
{
    FillCurve(t.curve8, s.gamma);
    FillCurve(t.curve10, s.gamma);
    FillCurve(t.curve12, s.gamma);
    FillFromCurves(t, s);
}

void FillFromCurves(ToneTables &t, const ToneSettings &s)
{
    const Matrix &matrix = s.matrixOn ? s.matrix : identity;
    t.curvesOn = s.gamma != 1;
    t.matrixOn = s.matrixOn;
    for (int k = 0; k < 9; k++) {
        t.matrix[k] = static_cast<float>(matrix[k]);
        t.matrixFixed[k] = static_cast<int16_t>(static_cast<int32_t>(matrix[k] * 256 + 0.5));
    }
    FillGrey(t.grey8, t.curve8);
    FillGrey(t.grey10, t.curve10);
    FillGrey(t.grey12, t.curve12);
    FillColors8(t, s.gamma, matrix);
    FillColors(t.color10, t.curve10, matrix);
    FillColors(t.color12, t.curve12, matrix);
    FillMixes(t);
    FillYCbCr(t, s.saturationU, s.saturationV);
}

} // namespace renderer
