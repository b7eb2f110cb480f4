// One walk over the target for all placements, and a small reader of pixels for each way in which they lie.
#include "device/display/paint.h"
#include "device/capture/unpacked.h"
#include "formats/component.h"
#include "formats/ycbcr.h"
#include <algorithm>
#include <bit>
#include <cstring>

using formats::PixelLayout;

namespace display {
namespace {

constexpr uint32_t opaque = 0xFF000000;
// The values aren't masked, so each must be at most 255; a larger one would spill into its
// neighbour.
constexpr uint32_t Rgb(uint32_t red, uint32_t green, uint32_t blue)
{
    return opaque | red << 16 | green << 8 | blue;
}
constexpr uint32_t Grey(uint32_t value) { return Rgb(value, value, value); }

// The picture in an image memory, which may have been made for other pixels or a larger area.
struct Picture {
    const uint8_t *pixels;
    size_t pitch;
    int width, height;
    uint32_t colorMode;
};

// The width is what the image claims or what one line holds, whichever is less: with a pitch of
// 1920 bytes and 4 bytes a pixel, an image 640 wide is read only up to column 479. An unknown
// layout fails before any pixel is read.
Picture PictureIn(const Image &image)
{
    const std::optional<uint32_t> mode = ColorModeOf(image);
    Require(mode && formats::LayoutOf(*mode).family != PixelLayout::None, error::notSupported);
    const auto fitting = static_cast<int>(image.pitch / formats::LayoutOf(*mode).Bytes());
    Picture picture{image.pixels, image.pitch, std::min(image.width, fitting), image.height, *mode};
    if (!(*mode & VX_CM_PLANAR)) return picture;

    // Planes have the size of the area, and follow each other without gaps.
    if (const Rect &area = image.frame.area; area != Rect()) {
        picture.width = std::min(picture.width, area.Width());
        picture.height = std::min(picture.height, area.Height());
    }
    // From here on the image's own pitch no longer counts; ReadPlanes finds the distance between
    // planes from this one.
    picture.pitch = static_cast<size_t>(picture.width);
    return picture;
}

constexpr bool IsSideways(Rotation rotation)
{
    return rotation == Rotation::Quarter || rotation == Rotation::ThreeQuarters;
}

// Gives for each place along one side of the target the place in the picture.
struct Axis {
    int size, scaled, cut;
    bool backwards;
    // Place 10 of 320 shown from 640 columns gives 20, or 619 if backwards. Walk asks only for
    // places with place + cut below scaled, so the result stays below size and scaled isn't 0.
    int operator[](int place) const
    {
        const auto from = static_cast<int>(int64_t{place + cut} * size / scaled);
        return backwards ? size - 1 - from : from;
    }
};

// read(line, column) gives a pixel of the picture as the target takes it.
template <class Read> void Walk(Surface target, Picture picture, const Placement &placement, Read read)
{
    const Rotation rotation = placement.rotation;
    const bool sideways = IsSideways(rotation);
    const Axis across{sideways ? picture.height : picture.width, placement.width, placement.cutLeft,
                      rotation == Rotation::Quarter || rotation == Rotation::Half};
    // Mirroring flips this axis once more, so together with Half it cancels out and only left and
    // right are swapped.
    const Axis down{sideways ? picture.width : picture.height, placement.height, placement.cutTop,
                    (rotation == Rotation::Half || rotation == Rotation::ThreeQuarters) !=
                        placement.upsideDown};
    const int width = std::min(target.width, across.scaled - across.cut),
              height = std::min(target.height, down.scaled - down.cut);
    if (width <= 0 || picture.width <= 0) return;

    // The columns are the same for each target line, so the division is done once per column and
    // not once per pixel.
    std::vector<int> places(width);
    for (int x = 0; x < width; x++) places[x] = across[x];
    const bool straight = rotation == Rotation::None && across.scaled == across.size && across.cut == 0;

    const auto line = [&](int y) { return picture.pixels + y * picture.pitch; };
    for (int y = 0, before = -1; y < height; y++) {
        uint32_t *const out = target.pixels + size_t(y) * target.width;
        const int place = down[y];
        if (place == before)
            std::copy_n(out - target.width, width, out);
        else if (sideways)
            for (int x = 0; x < width; x++) out[x] = read(line(places[x]), place);
        else if (straight) // without the table the compiler can take several pixels at once
            for (int x = 0; x < width; x++) out[x] = read(line(place), x);
        else
            for (int x = 0; x < width; x++) out[x] = read(line(place), places[x]);
        before = place;
    }
}

template <int bytes, bool redFirst> struct ReadBytes {
    uint32_t operator()(const uint8_t *line, ptrdiff_t x) const
    {
        // Blue, green, red in memory make 0xRRGGBB in a little-endian word, so the readers for
        // blue first can take several bytes at once. The memcpy allows for any alignment.
        static_assert(std::endian::native == std::endian::little);
        const uint8_t *pixel = line + x * bytes;
        if (bytes == 1) return Grey(pixel[0]);
        if (redFirst) return Rgb(pixel[0], pixel[1], pixel[2]);
        uint32_t whole;
        uint16_t two;
        if (bytes == 4) return std::memcpy(&whole, pixel, 4), opaque | whole;
        // Four bytes would reach past the end at the last pixel of a memory. The bytes 0x10, 0x20,
        // 0x30 give 0x2010, and with red 0xFF302010.
        return std::memcpy(&two, pixel, 2), Rgb(pixel[2], 0, 0) | two;
    }
};

auto ReadComponents(const PixelLayout &layout, bool redFirst)
{
    const formats::Component red(layout, redFirst ? 0 : 2), green(layout, 1), blue(layout, redFirst ? 2 : 0);
    return [=, bytes = layout.Bytes()](const uint8_t *line, ptrdiff_t x) {
        const uint8_t *pixel = line + x * bytes;
        return Rgb(red.ByteOf(pixel), green.ByteOf(pixel), blue.ByteOf(pixel));
    };
}

auto ReadYCbCr(const Picture &picture)
{
    return [reader = formats::YCbCrReader(picture.colorMode, picture.width)](const uint8_t *line, int x) {
        const auto [blue, green, red] = reader.Of(line, x);
        return Rgb(red, green, blue);
    };
}

auto ReadPlanes(const Picture &picture, View view)
{
    // For each view: what one step of brightness in each of the three planes adds to a pixel.
    constexpr uint32_t red = 0x10000, green = 0x100, blue = 1, grey = red | green | blue;
    // View is the index, so the rows must keep its order. In no row do two planes share bits,
    // which is why OR can join the products: RedAsGrey makes 0x80 * 0x10101 = 0x808080 of a red of
    // 0x80.
    constexpr std::array<uint32_t, 3> weights[] = {{red, green, blue}, {red, 0, 0},  {0, green, 0},
                                                   {0, 0, blue},       {grey, 0, 0}, {0, grey, 0},
                                                   {0, 0, grey}};
    return [weight = weights[static_cast<int>(view)],
            plane = picture.pitch * picture.height](const uint8_t *line, size_t x) {
        return opaque | line[x] * weight[0] | line[x + plane] * weight[1] | line[x + 2 * plane] * weight[2];
    };
}

} // namespace

Placement AsIs(const Image &image, Rotation rotation)
{
    const Picture picture = PictureIn(image);
    if (IsSideways(rotation)) return {picture.height, picture.width, rotation};
    return {picture.width, picture.height, rotation};
}

void Paint(const Surface &target, const Image &image, const Placement &placement)
{
    // Must live until the walk is over, as the picture holds only a pointer to its pixels.
    std::vector<uint8_t> pixels;
    const Picture picture = PictureIn(Unpacked(image, pixels));
    const PixelLayout &layout = formats::LayoutOf(picture.colorMode);
    const bool redFirst = picture.colorMode & VX_CM_RGB_ORDER;
    const auto walk = [&](auto read) { Walk(target, picture, placement, read); };

    // The order of these tests matters: the readers of whole bytes are reached only when planes,
    // YCbCr and a first component of other than 8 bits are ruled out. The placement's view counts
    // for planar pictures alone.
    if (picture.colorMode & VX_CM_PLANAR) return walk(ReadPlanes(picture, placement.view));
    if (layout.family == PixelLayout::YCbCr) return walk(ReadYCbCr(picture));
    if (layout.bits[0] != 8) return walk(ReadComponents(layout, redFirst));
    if (layout.elements == 1) return walk(ReadBytes<1, false>());
    if (layout.elements == 3) return redFirst ? walk(ReadBytes<3, true>()) : walk(ReadBytes<3, false>());
    return redFirst ? walk(ReadBytes<4, true>()) : walk(ReadBytes<4, false>());
}

} // namespace display
