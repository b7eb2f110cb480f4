// Pixels on their way to a file.
#include "device/capture/files/formats.h"
#include "formats/component.h"
#include "formats/ycbcr.h"
#include <algorithm>
#include <utility>

using formats::PixelLayout;

namespace imagefile {
namespace {

// Copies pixels into three bytes each. The function "line" makes the bytes of one line.
template <class Line> Pixels Copy(const Pixels &original, Line line)
{
    const size_t pitch = size_t(3) * original.width;
    std::unique_ptr<uint8_t[]> copy(new uint8_t[pitch * original.height]);
    for (int y = 0; y < original.height; y++)
        line(original.data + y * original.pitch, copy.get() + y * pitch);
    const uint8_t *data = copy.get();
    return {data,
            pitch,
            original.width,
            original.height,
            {PixelLayout::Color, 1, 3, {8, 8, 8}},
            original.redFirst,
            std::move(copy)};
}

// Makes three bytes of each pixel, from the upper eight bits of each component. Grey is written three times.
Pixels ToBytes(const Pixels &pixels)
{
    const PixelLayout &layout = pixels.layout;
    const formats::Component components[] = {{layout, 0}, {layout, 1}, {layout, 2}};
    Pixels copy = Copy(pixels, [&](const uint8_t *pixel, uint8_t *target) {
        for (int x = 0; x < pixels.width; x++, pixel += layout.Bytes())
            for (const formats::Component &component : components) *target++ = component.ByteOf(pixel);
    });
    for (int i = 0; i < 3; i++) copy.layout.bits[i] = static_cast<uint8_t>(std::min(components[i].bits, 8));
    return copy;
}

Pixels FromYCbCr(const Pixels &pixels, uint32_t colorMode)
{
    const formats::YCbCrReader reader(colorMode, pixels.width);
    return Copy(pixels, [&](const uint8_t *line, uint8_t *target) {
        for (int x = 0; x < pixels.width; x++) target = std::ranges::copy(reader.Of(line, x), target).out;
    });
}

} // namespace

Pixels PixelsFor(Type type, const Image &image)
{
    const std::optional<uint32_t> mode = ColorModeOf(image);
    Require(mode.has_value(), error::notSupported);
    const PixelLayout &layout = formats::LayoutOf(*mode);
    Require(layout.family != PixelLayout::None && layout.family != PixelLayout::Jpeg &&
            !(*mode & VX_CM_PLANAR));
    Require(size_t(image.width) * layout.Bytes() <= image.pitch);
    Pixels pixels{image.pixels, image.pitch, image.width,
                  image.height, layout,      (*mode & VX_CM_RGB_ORDER) != 0};
    if (layout.family == PixelLayout::YCbCr) return FromYCbCr(pixels, *mode);

    if (layout.Bytes() == 1) pixels.layout = {PixelLayout::Grey, 1, 1, {8}};
    const bool bytes = pixels.layout.elementBytes == 1,
               sixteenBits = layout.Packed() && layout.elementBytes == 2;
    switch (type) {
    case Type::Jpeg:
        return bytes ? std::move(pixels) : ToBytes(pixels);
    case Type::Png:
        // The depth of a memory that was never written to doesn't show whether it has transparency.
        Require(image.frame.colorMode || (!sixteenBits && layout.elements != 4), error::notSupported);
        return sixteenBits ? ToBytes(pixels) : std::move(pixels);
    default:
        // Bitmaps have no deeper pixels, and no brightness beside the colours.
        Require(sixteenBits || (bytes && formats::FormatOf(*mode) != VX_CM_BGRY8_PACKED));
        return pixels;
    }
}

} // namespace imagefile
