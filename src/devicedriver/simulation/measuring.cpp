/*
 * Sums red, green and blue samples over two areas of a raw frame, one for brightness and one for
 * colours, and puts the sums and their counts into the frame's information. A flag tells for each
 * area whether it gave samples at all.
 */
#include "devicedriver/simulation/measuring.h"
#include "devicedriver/simulation/camera.h"
#include <algorithm>

namespace simulation {
namespace {

struct Sums { // of samples with 8 bits
    uint32_t red = 0, green = 0, blue = 0, count = 0;
};

// Takes one cell of the colour filter in sixteen.
Sums SumsOf(const MeasuringArea &area, const Format &format, const uint8_t *pixels)
{
    constexpr size_t step = 8;
    const auto at = [&](size_t x, size_t y) -> uint32_t {
        const uint8_t *row = pixels + y * format.pitch;
        // Deeper samples lose their low bits: with a depth of 12, 4095 becomes 255.
        return format.depth > 8 ? reinterpret_cast<const uint16_t *>(row)[x] >> (format.depth - 8) : row[x];
    };
    Sums sums;
    if (!area.on) return sums;
    // Starts on an even row and column, so that a cell begins with its red sample: left 13 gives
    // 12, 20, 28.
    for (size_t y = area.top & ~1u; y <= area.bottom && y + 1 < size_t(format.height); y += step)
        for (size_t x = area.left & ~1u; x <= area.right && x + 1 < size_t(format.width); x += step) {
            sums.red += at(x, y);
            sums.green += at(x + 1, y);
            sums.blue += at(x + 1, y + 1);
            sums.count++;
        }
    return sums;
}

} // namespace

void Measure(Camera &camera, const Format &format, const uint8_t *pixels,
             devicedriver::ImageInformation &information)
{
    const Sums all = SumsOf(camera.GetMeasuringArea(ability::brightnessArea), format, pixels),
               colors = SumsOf(camera.GetMeasuringArea(ability::balanceArea), format, pixels);
    // Brightness adds three samples of a cell, so its count is tripled.
    const uint32_t words[] = {
        all.red + all.green + all.blue, colors.red, colors.green, colors.blue, 3 * all.count, colors.count};
    std::ranges::copy(words, information.statistics);
    information.conversionFlags |=
        (all.count ? ability::brightnessArea : 0) | (colors.count ? ability::balanceArea : 0);
}

} // namespace simulation
