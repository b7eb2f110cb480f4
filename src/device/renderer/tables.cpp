/*
 * Computes the lookup tables through which the pixel loops apply curve, gamma, matrix and grey
 * weights. Fill makes the three curve tables first, because FillFromCurves derives the grey and
 * colour tables from them. Within that, the flags and matrixFixed must be set before FillColors8
 * reads them.
 */
#include "device/renderer/tables.h"
#include <algorithm>
#include <cmath>

namespace renderer {
namespace {

double Gamma(double value, double max, double gamma)
{
    // Without the clamp, a negative value could give NaN. A gamma of 2 turns 64 of 255 into
    // 127.75, which FillCurve cuts to 127.
    return gamma == 1 ? value : std::pow(std::clamp(value, 0.0, max) / max, 1 / gamma) * max;
}

// Joins curve and gamma into one table a colour.
template <class Entry, size_t size> void FillCurve(Entry (&curves)[3][size], const ToneSettings &s)
{
    Entry gamma[size];
    for (size_t i = 0; i < size; i++) gamma[i] = static_cast<Entry>(Gamma(double(i), size - 1, s.gamma));
    for (size_t color = 0; color < 3; color++)
        for (size_t i = 0; i < size; i++)
            curves[color][i] = gamma[s.curve ? s.curve->Sample(color, i, size) : i];
}

template <class Entry, size_t size> void FillGrey(uint32_t (&grey)[3][size], const Entry (&curves)[3][size])
{
    constexpr double weights[] = {0.299, 0.587, 0.114};
    for (int color = 0; color < 3; color++)
        for (size_t i = 0; i < size; i++)
            grey[color][i] = static_cast<uint32_t>(curves[color][i] * double(size) * weights[color] + 0.5);
}

template <class Entry, size_t size>
void FillColors(Addends *const (&colors)[3], const Entry (&curves)[3][size], const Matrix &matrix)
{
    for (int from = 0; from < 3; from++)
        for (size_t i = 0; i < size; i++)
            for (int to = 0; to < 3; to++)
                colors[from][i][to] = static_cast<int32_t>(curves[from][i] * matrix[3 * to + from]);
}

void FillColors8(ToneTables &t, const Matrix &matrix)
{
    constexpr int below = ToneTables::below;
    for (int from = 0; from < 3; from++)
        for (int i = -below; i < ToneTables::above; i++)
            for (int to = 0; to < 3; to++) {
                // Entries outside 0 to 255 keep this factor, cut to 1/256; the call of FillColors
                // below replaces the others with the exact one, so it must come second. For 1.3
                // and 201 without curves, 260 becomes 261.
                const double factor = std::trunc(matrix[3 * to + from] * 256) / 256;
                const int value = t.curvesOn ? t.curve8[from][std::clamp(i, 0, 255)] : i;
                t.color8[from][below + i][to] = static_cast<int32_t>(factor * value);
            }
    FillColors({t.color8[0] + below, t.color8[1] + below, t.color8[2] + below}, t.curve8, matrix);

    for (int from = 0; from < 3; from++)
        for (int i = 0; i < 256; i++)
            for (int to = 0; to < 3; to++) {
                // The two tables round differently: for a factor of 0.5 and a value of 3, lookedUp
                // holds 1 and calculated 2. Negative results wrap, so -3 is stored as 65533.
                const int product = t.curve8[from][i] * t.matrixFixed[3 * to + from];
                t.lookedUp[from][i][to] = static_cast<uint16_t>(t.color8[from][below + i][to]);
                t.calculated[from][i][to] = static_cast<uint16_t>((product + 128) >> 8);
            }
}

} // namespace

// The sum is 256, so equal colours keep their value after a shift by 8.
const uint16_t greyWeights8[3] = {77, 150, 29};

void Fill(ToneTables &t, const ToneSettings &s)
{
    FillCurve(t.curve8, s);
    FillCurve(t.curve10, s);
    FillCurve(t.curve12, s);
    FillFromCurves(t, s);
}

void FillFromCurves(ToneTables &t, const ToneSettings &s)
{
    const Matrix &matrix = s.matrix;
    // The flags follow the settings, not the content of the curve tables.
    t.curvesOn = s.CurvesOn();
    t.matrixOn = s.MatrixOn();
    for (int k = 0; k < 9; k++) {
        t.matrix[k] = static_cast<float>(matrix[k]);
        t.matrixFixed[k] = static_cast<int16_t>(std::lround(matrix[k] * 256));
    }
    FillGrey(t.grey8, t.curve8);
    FillGrey(t.grey10, t.curve10);
    FillGrey(t.grey12, t.curve12);
    FillColors8(t, matrix);
    FillColors({t.color10[0], t.color10[1], t.color10[2]}, t.curve10, matrix);
    FillColors({t.color12[0], t.color12[1], t.color12[2]}, t.curve12, matrix);
}

} // namespace renderer
