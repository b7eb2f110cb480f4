/*
 * Counts the samples of an image into blocks of 256 in the caller's array. ComputeImageHistogram
 * checks the mode and the depth before it clears anything, so a refused call leaves the array as
 * it was. Then CountBayer takes raw samples of eight bits cell by cell, and Count takes one
 * component per pass.
 */
#include "device/capture/histogram.h"
#include "formats/component.h"
#include <algorithm>

namespace {

enum Block { blue, green, red, blocks };
using Counts = uint32_t[256];

// Cells of two lines and two columns: red and green in one line, green and blue in the other.
void CountBayer(const Image &image, Counts *counts, bool redBelow, bool redRight)
{
    // Only whole cells count: of 5 lines the last is left out, and so is an odd last column. Each
    // cell adds two greens, one red and one blue.
    for (int y = 0; y + 1 < image.height; y += 2) {
        const uint8_t *reds = image.pixels + (y + redBelow) * image.pitch,
                      *blues = image.pixels + (y + !redBelow) * image.pitch;
        for (int x = 0; x + 1 < image.width; x += 2) {
            counts[red][reds[x + redRight]]++;
            counts[green][reds[x + !redRight]]++;
            counts[green][blues[x + redRight]]++;
            counts[blue][blues[x + !redRight]]++;
        }
    }
}

void Count(const Image &image, const formats::PixelLayout &layout, int index, Counts &counts)
{
    const formats::Component component(layout, index);
    // Ten bits give an excess of 2, so 1023 lands in 255 and the index stays within the block.
    const int excess = std::max(component.bits - 8, 0), bytes = layout.Bytes();
    for (int y = 0; y < image.height; y++) {
        const uint8_t *pixel = image.pixels + y * image.pitch;
        for (int x = 0; x < image.width; x++, pixel += bytes) counts[component.Of(pixel) >> excess]++;
    }
}

} // namespace

void ComputeImageHistogram(const Image &image, uint32_t colorMode, uint32_t *histogram, bool redBelow,
                           bool redRight)
{
    const formats::ColorMode &mode = formats::ModeOf(colorMode);
    Require(mode.Is(mode.hasHistogram), error::invalidColorFormat);
    const uint32_t format = formats::FormatOf(colorMode);
    const formats::PixelLayout &layout = mode.layout;
    const bool grey = layout.Components() == 1;
    // A grey image may also give the bits of its samples as its depth, instead of those of the
    // bytes that hold them.
    Require(image.bitsPerPixel == 8 * layout.Bytes() || (grey && image.bitsPerPixel == layout.bits[0]));

    auto *counts = reinterpret_cast<Counts *>(histogram);
    std::fill_n(histogram, format == VX_CM_MONO8 ? 256 : 256 * blocks, 0);
    if (format == VX_CM_SENSOR_RAW8) return CountBayer(image, counts, redBelow, redRight);
    if (grey) return Count(image, layout, 0, counts[0]);
    const bool redFirst = colorMode & VX_CM_RGB_ORDER;
    // With red first, component 0 goes to block 2, 1 to 1 and 2 to 0, so the caller finds the same
    // order of blocks either way.
    for (int i = 0; i < blocks; i++) Count(image, layout, i, counts[redFirst ? red - i : i]);
}
