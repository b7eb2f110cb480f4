/*
 * Stops at the first setting that lies outside the scales and bits of the module's row.
 */
#include "device/sensor/module.h"
#include <bit>

using namespace sensor;

void ModuleRow::Check(const ModuleSettings &settings) const
{
    const auto [x, y, width, height] = settings.window;
    // Compares the size with what is left after the start: from 200 on, at most 55 fit.
    const auto fits = [this](int first, int size) {
        return first >= 0 && size >= minWindow && size <= FocusWindow::whole - first;
    };
    Require(settings.zoom >= 1 && sharpness.Has(settings.sharpness) && saturation.Has(settings.saturation));
    Require(jpegQuality.Has(settings.jpegQuality) && settings.effect <= lastEffect);
    Require(lensPosition.Has(settings.lensPosition) && fits(x, width) && fits(y, height));
    Require(balance[0].Has(settings.balance[0]) && balance[1].Has(settings.balance[1]));
    // The standard preset passes without these tests, even if it is 0.
    if (settings.preset != standard.preset)
        Require(std::has_single_bit(settings.preset) && (settings.preset & presets), error::unspecified);
}
