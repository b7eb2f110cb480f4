#include "device/autocontrol/picture.h"
#include "formats/ycbcr.h"
#include <algorithm>

namespace autocontrol {

using formats::Component;
using formats::PixelLayout;

namespace {

// Gives a value more bits, which repeat its upper ones, or cuts off lower ones.
constexpr uint32_t Rescaled(uint32_t value, int from, int to)
{
    return from < to ? value << (to - from) | value >> (2 * from - to) : value >> (from - to);
}

} // namespace

Window::Window(const Image &picture, const std::optional<Rect> &area, const Rendering &rendering)
    : colorMode(picture.frame.colorMode.value_or(VX_COLOR_MODE_ALL)), layout(formats::LayoutOf(colorMode)),
      pixelBytes(static_cast<size_t>(layout.Bytes())), pitch(picture.pitch)
{
    // A corrected colour is the sum of three rounded products, so white may lack two levels. Two of the
    // products come from the other colours, which needn't be white yet: so 3 / 255 may lack. The colour gets
    // the picture's bits after the correction.
    const int bits = formats::ModeOf(colorMode).SampleBits();
    const bool corrected = rendering.correction != renderer::identity;
    for (int color = 0; color < mean; color++) {
        const double light = rendering.fullLight[color];
        const double full = (rendering.negative ? 1 - light : light) * ((1 << bits) - 1);
        const double level = corrected ? full - std::max(2.0, full * 3 / 255) : full;
        const int own = ComponentOf(color).bits;
        const uint32_t written = Rescaled(static_cast<uint32_t>(std::max(level, 0.0)), bits, own);
        white[color] = std::max(Rescaled(written, own, Bits()), 1U);
    }
    if (layout.Components() == 1) // grey may be made of all three colours
        white.fill(std::min({white[0], white[1], white[2]}));
    white[mean] = (white[0] + white[1] + white[2]) / 3;
    if (rendering.negative) flip = Largest();
    const Rect &whole = picture.frame.area;
    if (layout.family == PixelLayout::None || layout.family == PixelLayout::Jpeg) return;
    if (colorMode & VX_CM_PLANAR) {
        pixelBytes = 1;
        pitch = static_cast<size_t>(whole.Width());
        planeBytes = pitch * static_cast<size_t>(whole.Height());
    }
    const Rect seen = Intersection(area.value_or(whole), whole);
    if (seen.Width() <= 0 || seen.Height() <= 0) return;
    const auto x = static_cast<size_t>(seen.left - whole.left), y = static_cast<size_t>(seen.top - whole.top);
    const auto [column, line] = picture.frame.place;
    first = picture.pixels + (line + y) * pitch + (column + x) * pixelBytes;
    width = seen.Width();
    height = seen.Height();
    oddColumn = x % 2;
}

Component Window::ComponentOf(int channel) const
{
    Component component(layout, colorMode & VX_CM_RGB_ORDER ? channel : 2 - channel);
    if (planeBytes) component.offset *= static_cast<int>(planeBytes);
    return component;
}

// ---- Means

std::optional<Window::Means> Window::Sample() const
{
    // The colours of a raw picture take a cell of two lines and two columns, those of YCbCr a pair of pixels.
    const bool cells = layout.raw, pairs = !cells && layout.family == PixelLayout::YCbCr;
    const auto stepFor = [](int pixels) { return pixels <= 100 ? 2 : pixels < 1024 ? 4 : 8; };
    const int stepX = stepFor(width), stepY = stepFor(height);
    const int columns = width - (cells || pairs) - (pairs && oddColumn), lines = height - cells;
    if (columns <= 0 || lines <= 0) return {};

    std::array<uint64_t, 3> sums{};
    const auto sample = [&](const uint8_t *line, auto add) {
        for (int y = 0; y < lines; y += stepY)
            for (int x = 0; x < columns; x += stepX)
                add(line + static_cast<size_t>(y) * pitch + static_cast<size_t>(x) * pixelBytes);
    };
    const auto count = static_cast<uint64_t>((columns + stepX - 1) / stepX * ((lines + stepY - 1) / stepY));
    const auto meanOf = [=](uint64_t sum) { return static_cast<double>(sum) / static_cast<double>(count); };
    const auto grey = [=](uint64_t sum) {
        const double mean = meanOf(sum);
        return Means{static_cast<int>(mean), {mean, mean, mean}};
    };

    const Component red = ComponentOf(0), green = ComponentOf(1), blue = ComponentOf(2);
    if (cells) {
        const auto sampleCells = [&](auto valueOf) {
            sample(first, [&](const uint8_t *at) {
                const uint8_t *below = at + pitch;
                sums[0] += 0U + valueOf(at) + valueOf(at + pixelBytes) + valueOf(below) +
                           valueOf(below + pixelBytes);
            });
        };
        if (pixelBytes == 1)
            sampleCells([](const uint8_t *pixel) { return *pixel; });
        else
            sampleCells([=](const uint8_t *pixel) { return green.ByteOf(pixel); });
        return grey(sums[0] / 4);
    }
    if (pairs) { // the conversion to red, green and blue is linear, so only the means are converted
        sample(first + 2 * oddColumn, [&](const uint8_t *at) {
            for (size_t i = 0; i < sums.size(); i++) sums[i] += at[i];
        });
        uint8_t pair[4] = {};
        for (size_t i = 0; i < sums.size(); i++) pair[i] = static_cast<uint8_t>(meanOf(sums[i]));
        const auto [blue, green, red] = formats::YCbCrReader(colorMode, 2).Of(pair, 0);
        return Means{pair[1], {double(red), double(green), double(blue)}};
    }
    if (layout.Components() == 1) {
        sample(first, [&](const uint8_t *at) { sums[0] += green.ByteOf(at); });
        return grey(sums[0]);
    }
    if (layout.elementBytes == 1 && !layout.Packed()) // the usual case needs no shifts
        sample(first, [&](const uint8_t *at) {
            sums[0] += at[red.offset], sums[1] += at[green.offset], sums[2] += at[blue.offset];
        });
    else
        sample(first, [&](const uint8_t *at) {
            sums[0] += red.ByteOf(at), sums[1] += green.ByteOf(at), sums[2] += blue.ByteOf(at);
        });
    return Means{static_cast<int>(meanOf((sums[0] + sums[1] + sums[2]) / 3)),
                 {meanOf(sums[0]), meanOf(sums[1]), meanOf(sums[2])}};
}

// ---- Counts

template <class Visit> void Window::ForValues(int channel, Visit visit) const
{
    const auto all = [&](auto valueOf) {
        for (int y = 0; y < height; y++) {
            const uint8_t *pixel = first + static_cast<size_t>(y) * pitch;
            for (int x = 0; x < width; x++, pixel += pixelBytes) visit(valueOf(pixel));
        }
    };
    // Five bits beside a green of six are widened.
    const auto reader = [this](int which) {
        const Component component = ComponentOf(which);
        return [=, narrow = component.bits < Bits(), flip = flip](const uint8_t *pixel) {
            const uint32_t value = component.Of(pixel);
            return (narrow ? Rescaled(value, 5, 6) : value) ^ flip;
        };
    };
    if (channel != mean) return all(reader(channel));
    const auto average = [&](auto readerOf) {
        all([red = readerOf(0), green = readerOf(1), blue = readerOf(2)](const uint8_t *pixel) {
            return (red(pixel) + green(pixel) + blue(pixel)) / 3;
        });
    };
    if (White(mean) == Largest()) return average(reader);
    // A colour above its white must not make up for another.
    average([&](int which) {
        return [read = reader(which), most = White(which)](const uint8_t *pixel) {
            return std::min(read(pixel), most);
        };
    });
}

void Window::Count(int channel, std::span<uint32_t> bins) const
{
    ForValues(channel, [=](uint32_t value) { bins[value]++; });
}

// Tests each element as if a pixel began there, because vector instructions can do that; then adds up only
// the lanes in which pixels do begin. The mean is white when all three colours are.
template <class Element, class IsWhite> uint64_t Window::CountElements(int channel, IsWhite isWhiteWith) const
{
    constexpr size_t lanes = 48; // whole pixels of 1, 3 and 4 elements
    const auto offsetOf = [&](int which) { return ComponentOf(channel == mean ? which : channel).offset; };
    const size_t stride = pixelBytes / sizeof(Element), elements = static_cast<size_t>(width) * stride;
    uint64_t count = 0;
    for (int y = 0; y < height; y++) {
        const auto lineOf = [&](int which) {
            return reinterpret_cast<const Element *>(first + static_cast<size_t>(y) * pitch +
                                                     offsetOf(which));
        };
        const Element *red = lineOf(0), *green = lineOf(1), *blue = lineOf(2);
        const auto isWhite = [=](size_t at) { return isWhiteWith(red[at], green[at], blue[at]); };
        size_t at = 0;
        while (at + lanes < elements) {
            Element counts[lanes] = {};
            for (int round = 0; round < UINT8_MAX && at + lanes < elements; round++, at += lanes)
                for (size_t lane = 0; lane < lanes; lane++)
                    counts[lane] = static_cast<Element>(counts[lane] + isWhite(at + lane));
            for (size_t lane = 0; lane < lanes; lane += stride) count += counts[lane];
        }
        for (; at < elements; at += stride) count += isWhite(at);
    }
    return count;
}

template <class Element> uint64_t Window::CountWhiteElements(int channel) const
{
    const auto all = static_cast<Element>(Largest()), flipped = static_cast<Element>(flip);
    if (White(channel) == all && !flip) // the usual case needs no comparisons
        return CountElements<Element>(channel, [=](Element red, Element green, Element blue) {
            return Element(red & green & blue & all) == all;
        });
    const auto leastOf = [&](int which) {
        return static_cast<Element>(White(channel == mean ? which : channel));
    };
    const std::array least{leastOf(0), leastOf(1), leastOf(2)};
    const auto reaches = [=](Element element, Element white) { // as a number: && would cost the vectors
        return static_cast<Element>(static_cast<Element>((element & all) ^ flipped) >= white);
    };
    return CountElements<Element>(channel, [=](Element red, Element green, Element blue) {
        return reaches(red, least[0]) & reaches(green, least[1]) & reaches(blue, least[2]);
    });
}

uint64_t Window::CountWhite(int channel) const
{
    if (!layout.Packed())
        return layout.elementBytes == 1 ? CountWhiteElements<uint8_t>(channel)
                                        : CountWhiteElements<uint16_t>(channel);
    uint64_t count = 0;
    ForValues(channel, [&count, white = White(channel)](uint32_t value) { count += value >= white; });
    return count;
}

} // namespace autocontrol
