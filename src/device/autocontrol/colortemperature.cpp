/*
 * Finds the colour gains that cancel the tint of a light of given temperature, and estimates the
 * temperature from a colour. KelvinToRgb sums up a black body's spectrum and solves for red, green
 * and blue; FactorsOf sets these against the standard gains, and ComputeGains and GetMinKelvin
 * compare the result with the gain tables. RgbToKelvin goes the other way by lines of equal
 * temperature. Nothing is kept between calls.
 */
#include "device/autocontrol/colortemperature.h"
#include "device/autocontrol/colorimetry.h"
#include "device/sensor/sensor.h"
#include <algorithm>
#include <bit>
#include <cmath>

namespace autocontrol {
namespace {

using Vector = std::array<double, 3>;
using Matrix = std::array<Vector, 3>; // row by row

constexpr struct RgbModel {
    double gamma;
    Matrix toXyz;
} rgbModels[] = {
    // In the order of their bits: sRGB with D50 and with D65, CIE RGB, ECI RGB, Adobe RGB.
    {2.2,
     {{{0.4360747, 0.3850649, 0.1430804},
       {0.2225045, 0.7168786, 0.0606169},
       {0.0139322, 0.0971045, 0.7141733}}}},
    {2.2,
     {{{0.4124564, 0.3575761, 0.1804375},
       {0.2126729, 0.7151522, 0.0721750},
       {0.0193339, 0.1191920, 0.9503041}}}},
    {2.2,
     {{{0.4887180, 0.3106803, 0.2006017}, {0.1762044, 0.8129847, 0.0108109}, {0.0, 0.0102048, 0.9897952}}}},
    {1.8,
     {{{0.6502043, 0.1780774, 0.1359384}, {0.3202499, 0.6020711, 0.0776791}, {0.0, 0.0678390, 0.7573710}}}},
    {2.2,
     {{{0.5767309, 0.1855540, 0.1881852},
       {0.2973769, 0.6273491, 0.0752741},
       {0.0270343, 0.0706872, 0.9911085}}}},
};

// The zeros below the bit are the index: 4 gives 2, the CIE model. 0 would give 32, beyond the
// array, so callers need a model that IsRgbModel accepts.
const RgbModel &ModelOf(uint32_t bit) { return rgbModels[std::countr_zero(bit)]; }

double Determinant(const Matrix &m)
{
    return m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) -
           m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
           m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
}

// X, Y and Z by Planck's law, up to a common factor.
Vector BlackBody(uint32_t kelvin)
{
    constexpr double radiationConstant = 0.0144e9; // nm K
    Vector xyz{};
    for (double nm = colorimetry::firstWavelength; const auto &seen : colorimetry::observer) {
        const double radiance = 1 / (nm * nm * nm * nm * nm * std::expm1(radiationConstant / (nm * kelvin)));
        for (size_t i = 0; i < 3; i++) xyz[i] += radiance * seen[i];
        // The observer's entries are one nanometre apart, so the wavelength has to advance with
        // them.
        nm++;
    }
    return xyz;
}

// By how much the gains have to amplify each colour, in percent, the least of them 100. They are counted from
// the standard gains, so the present gains don't matter.
std::array<int, 3> FactorsOf(const ColorGains &colors, const ColorTemperature &temperature)
{
    const Rgb light = KelvinToRgb(temperature);
    Rgb wanted;
    // The weaker a colour is in the light, the more it is amplified: with equal standard factors,
    // a light of 0.8, 0.8 and 0.4 gives 100, 100 and 200.
    for (size_t color = 0; color < 3; color++)
        wanted[color] = colors.Factor(color, colors.standard) / light[color];
    const auto percent = [min = std::ranges::min(wanted)](double factor) {
        // A colour that the light lacks has an infinite factor; the cap makes it fit an int.
        return static_cast<int>(std::min(factor / min * 100, 1e6));
    };
    return {percent(wanted[0]), percent(wanted[1]), percent(wanted[2])};
}

} // namespace

ColorGains ColorGains::Of(const sensor::Sensor &chip)
{
    ColorGains colors{.tables = {}, .standard = chip.StandardGains()};
    for (size_t gain = 0; gain <= GainTable::max; gain++) {
        const auto factors = chip.GainFactors(static_cast<int>(gain));
        for (size_t color = 0; color < 3; color++)
            colors.tables[color].factors[gain] = static_cast<int>(factors[1 + color]);
    }
    return colors;
}

bool ColorTemperature::IsRgbModel(uint32_t model)
{
    return std::has_single_bit(model) && (model & rgbModels);
}

Rgb KelvinToRgb(const ColorTemperature &temperature)
{
    const RgbModel &model = ModelOf(temperature.rgbModel);
    const Vector xyz = BlackBody(temperature.kelvin);
    Rgb rgb;
    for (size_t color = 0; color < 3; color++) { // Cramer's rule; its divisor drops out below
        Matrix replaced = model.toXyz;
        for (size_t row = 0; row < 3; row++) replaced[row][color] = xyz[row];
        rgb[color] = Determinant(replaced);
    }
    const double sum = rgb[0] + rgb[1] + rgb[2];
    // A colour outside the model has negative parts. They become 0 first, as pow would return NaN.
    for (double &part : rgb) part = std::pow(std::max(part / sum, 0.0), 1 / model.gamma);
    return rgb;
}

// The colour lies between two lines of equal temperature.
uint32_t RgbToKelvin(const Rgb &color, uint32_t rgbModel)
{
    const RgbModel &model = ModelOf(rgbModel);
    Vector xyz{};
    for (size_t i = 0; i < 3; i++)
        for (size_t row = 0; row < 3; row++)
            xyz[row] += model.toXyz[row][i] * std::pow(color[i], model.gamma);
    // The scale cancels out in u and v, so colours up to 1 or up to 255 serve alike. Black gives 0
    // / 0: NaN distances don't count as negative, no pair of lines is found, and the result is 0.
    const double divisor = xyz[0] + 15 * xyz[1] + 3 * xyz[2];

    using colorimetry::Isotherm, colorimetry::isotherms;
    const auto distance = [u = 4 * xyz[0] / divisor, v = 6 * xyz[1] / divisor](const Isotherm &line) {
        return (v - line.v - line.slope * (u - line.u)) / std::hypot(1, line.slope);
    };
    const Isotherm *line = std::ranges::adjacent_find(
        isotherms, [](double a, double b) { return (a < 0) != (b < 0); }, distance);
    if (line == std::end(isotherms)) return distance(isotherms[0]) < 0 ? ColorTemperature::highest : 0;
    // Distances of 0.003 and -0.001 give 0.75. Between lines at 200 and 225 per megakelvin that is
    // 218.75, or 4571 K.
    const double part = distance(line[0]) / (distance(line[0]) - distance(line[1]));
    const double perMegakelvin = std::lerp(line[0].perMegakelvin, line[1].perMegakelvin, part);
    return static_cast<uint32_t>(1e6 / std::max(perMegakelvin, 1.0));
}

uint32_t GetMinKelvin(const ColorGains &colors, uint32_t rgbModel)
{
    const int maxBlue = colors.tables[2].factors.back();
    uint32_t kelvin = ColorTemperature::lowest;
    // Hotter light is bluer and needs less blue gain, so the first factor below the table's end
    // decides. If there is none, highest is returned without being tested.
    while (kelvin < ColorTemperature::highest && FactorsOf(colors, {kelvin, rgbModel})[2] >= maxBlue)
        kelvin += ColorTemperature::step;
    return kelvin;
}

sensor::Gains ComputeGains(const ColorGains &colors, const ColorTemperature &temperature, sensor::Gains now)
{
    const auto factors = FactorsOf(colors, temperature);
    for (size_t color = 0; color < 3; color++) {
        const GainTable &table = colors.tables[color];
        // Each colour is decided alone: if the blue table ends at 400, a factor of 450 keeps the
        // present blue gain while red and green may still change.
        if (factors[color] >= table.factors.front() && factors[color] <= table.factors.back())
            now.*ColorGains::dials[color] = table.Nearest(factors[color]);
    }
    return now;
}

} // namespace autocontrol
