// What the automatics see of a finished picture: the means of an area, and how its samples are spread.
#pragma once
#include "device/capture/images.h"
#include "formats/component.h"
#include <array>
#include <span>

namespace autocontrol {

// An area of a picture, as far as it lies in it. Its channels are red, green and blue, or all the same grey.
class Window {
public:
    // The area is counted like the picture's own; none: all of it.
    Window(const Image &picture, const std::optional<Rect> &area);

    const formats::PixelLayout &Layout() const { return layout; }
    uint32_t ColorMode() const { return colorMode; }
    uint64_t Pixels() const { return static_cast<uint64_t>(width) * static_cast<uint64_t>(height); }

    // From 0 to 255, of every 2nd, 4th or 8th pixel and line. Nothing: there is nothing to measure.
    struct Means {
        int brightness;
        std::array<double, 3> colors; // whole numbers would be too coarse for the dark ones
    };
    std::optional<Means> Sample() const;

    // These two see every pixel of a grey or colour picture, in a channel or in the mean of the three.
    static constexpr int mean = 3;
    uint32_t White() const { return (1U << layout.bits[layout.Components() > 1]) - 1; }
    uint64_t CountWhite(int channel) const;
    void Count(int channel, std::span<uint32_t> bins) const; // adds to White() + 1 of them

private:
    formats::Component ComponentOf(int channel) const;
    template <class Visit> void ForValues(int channel, Visit visit) const;
    template <class Element> uint64_t CountWhiteElements(int channel) const;

    uint32_t colorMode;
    formats::PixelLayout layout;
    const uint8_t *first = nullptr;
    int width = 0, height = 0;
    bool oddColumn = false;
    size_t pixelBytes, pitch, planeBytes = 0;
};

} // namespace autocontrol
