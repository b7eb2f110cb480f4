// From a light's temperature to the colour gains that make it white, and from a picture's colours back.
#pragma once
#include "device/autocontrol/regulator.h"
#include "device/sensor/model.h"

namespace sensor {
class Sensor;
}

namespace autocontrol {

using Rgb = std::array<double, 3>;

// What the colour gains of a sensor do, in the order red, green, blue.
struct ColorGains {
    static constexpr int sensor::Gains::*dials[] = {&sensor::Gains::red, &sensor::Gains::green,
                                                    &sensor::Gains::blue};
    std::array<GainTable, 3> tables;
    sensor::Gains standard; // gains that make white light white

    static ColorGains Of(const sensor::Sensor &chip);
    int Factor(size_t color, const sensor::Gains &gains) const { return tables[color][gains.*dials[color]]; }
};

struct ColorTemperature {
    static constexpr uint32_t lowest = 2200, highest = 10'000, step = 10; // K
    static constexpr uint32_t rgbModels =
        VX_RGB_SRGB_D50 | VX_RGB_SRGB_D65 | VX_RGB_CIE | VX_RGB_ECI | VX_RGB_ADOBE;
    static bool IsRgbModel(uint32_t model);

    uint32_t kelvin = 5000, rgbModel = VX_RGB_SRGB_D50;
    bool operator==(const ColorTemperature &) const = default;
};

// The colour of a black body in an RGB model, and the temperature of a colour: 0 if it is redder than every
// black body, the highest if it is bluer.
Rgb KelvinToRgb(const ColorTemperature &temperature);
uint32_t RgbToKelvin(const Rgb &color, uint32_t rgbModel);

// The lowest temperature for which the blue gain suffices.
uint32_t GetMinKelvin(const ColorGains &colors, uint32_t rgbModel);
// The master gain stays, and so does a colour gain whose factor would lie beyond its table.
sensor::Gains ComputeGains(const ColorGains &colors, const ColorTemperature &temperature, sensor::Gains now);

} // namespace autocontrol
