// Pixels on their way to a file.
#include "device/capture/files/formats.h"
#include "formats/component.h"
#include <algorithm>
#include <utility>

using formats::PixelLayout;

namespace imagefile {
namespace {

// Copies pixels into three bytes each, in their order. The function makes a line.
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

// The upper eight bits of each component; grey three times.
Pixels ToBytes(const Pixels &pixels)
{
    const PixelLayout &layout = pixels.layout;
    const formats::Component components[] = {{layout, 0}, {layout, 1}, {layout, 2}};
    Pixels copy = Copy(pixels, [&](const uint8_t *pixel, uint8_t *target) {
        for (int x = 0; x < pixels.width; x++, pixel += layout.Bytes())
            for (const formats::Component &component : components) {
                const uint32_t value = component.Of(pixel);
                const int excess = component.bits - 8;
                *target++ = static_cast<uint8_t>(excess > 0 ? value >> excess : value << -excess);
            }
    });
    for (int i = 0; i < 3; i++) copy.layout.bits[i] = static_cast<uint8_t>(std::min(components[i].bits, 8));
    return copy;
}

struct YCbCrWeights {
    int black;
    double luma;
    int zero; // of the colour differences
    double cbToBlue, cbToGreen, crToGreen, crToRed;
};
constexpr YCbCrWeights limitedRange = {16, 1.164, 128, 2.018, -0.391, -0.813, 1.596};
constexpr YCbCrWeights fullRange = {0, 1, 127, 1.732, -0.336, -0.698, 1.371};

// Two pixels share Cb and Cr. The second takes its Cb from the next two, unless the line ends with it.
Pixels FromYCbCr(const Pixels &pixels, const YCbCrWeights &weights)
{
    const auto limited = [](double value) { return std::clamp(value, 0.0, 255.0); };
    return Copy(pixels, [&](const uint8_t *line, uint8_t *target) {
        int cr = 0;
        for (int x = 0; x < pixels.width; x++) {
            const uint8_t *pair = line + x / 2 * 4;
            const bool second = x % 2, last = x + 1 == pixels.width;
            const int cb = pair[second && !last ? 4 : 0] - weights.zero;
            if (second || !last) cr = pair[2] - weights.zero; // a single last pixel has none of its own
            const double luma = limited((pair[second ? 3 : 1] - weights.black) * weights.luma);
            *target++ = static_cast<uint8_t>(limited(luma + weights.cbToBlue * cb));
            *target++ = static_cast<uint8_t>(limited(luma + weights.cbToGreen * cb + weights.crToGreen * cr));
            *target++ = static_cast<uint8_t>(limited(luma + weights.crToRed * cr));
        }
    });
}

} // namespace

std::optional<uint32_t> ColorModeOf(int bitsPerPixel)
{
    constexpr std::pair<int, uint32_t> modes[] = {
        {8, VX_CM_MONO8},          {10, VX_CM_MONO10},      {12, VX_CM_MONO12},      {15, VX_CM_BGR5_PACKED},
        {16, VX_CM_BGR565_PACKED}, {24, VX_CM_BGR8_PACKED}, {32, VX_CM_BGRA8_PACKED}};
    for (const auto &[bits, mode] : modes)
        if (bits == bitsPerPixel) return mode;
    return {};
}

Pixels PixelsFor(Type type, const Image &image)
{
    const auto mode = image.frame.colorMode ? image.frame.colorMode : ColorModeOf(image.bitsPerPixel);
    Require(mode.has_value(), error::notSupported);
    const PixelLayout &layout = formats::LayoutOf(*mode);
    Require(layout.family != PixelLayout::None && layout.family != PixelLayout::Jpeg &&
            !(*mode & VX_CM_PLANAR));
    Require(size_t(image.width) * layout.Bytes() <= image.pitch);
    Pixels pixels{image.pixels, image.pitch, image.width,
                  image.height, layout,      (*mode & VX_CM_RGB_ORDER) != 0};
    if (layout.family == PixelLayout::YCbCr)
        return FromYCbCr(pixels, *mode == VX_CM_CBYCRY_PACKED ? fullRange : limitedRange);

    if (layout.Bytes() == 1) pixels.layout = {PixelLayout::Grey, 1, 1, {8}};
    const bool bytes = pixels.layout.elementBytes == 1,
               sixteenBits = layout.Packed() && layout.elementBytes == 2;
    switch (type) {
    case Type::Jpeg:
        return bytes ? std::move(pixels) : ToBytes(pixels);
    case Type::Png:
        // Only what has been written into a memory tells whether there is transparency beside its colours.
        Require(image.frame.colorMode || (!sixteenBits && layout.elements != 4), error::notSupported);
        return sixteenBits ? ToBytes(pixels) : std::move(pixels);
    default:
        // Bitmaps have no deeper pixels, and no brightness beside the colours.
        Require(sixteenBits || (bytes && formats::FormatOf(*mode) != VX_CM_BGRY8_PACKED));
        return pixels;
    }
}

} // namespace imagefile
