// What the automatics see of a finished picture: the means of an area, and how its samples are spread.
#pragma once
#include "device/autocontrol/regulator.h"
#include "device/capture/images.h"
#include "formats/component.h"
#include <array>
#include <span>

namespace autocontrol {

// The part of a picture inside an area. The channels, red, green and blue, are equal in a grey picture.
class Window {
public:
    // The area has the same origin as picture.frame.area; none: the whole picture.
    Window(const Image &picture, const std::optional<Rect> &area, const Rendering &rendering = {});

    const formats::PixelLayout &Layout() const { return layout; }
    uint32_t ColorMode() const { return colorMode; }
    uint64_t Pixels() const { return static_cast<uint64_t>(width) * static_cast<uint64_t>(height); }

    // Means from 0 to 255, of every 2nd, 4th or 8th pixel and line. Empty if there is nothing to measure.
    struct Means {
        int brightness;
        std::array<double, 3> colors; // whole numbers would be too coarse for the dark ones
    };
    std::optional<Means> Sample() const;

    // CountWhite and Count look at each pixel of a grey or colour picture: at one channel, or at the mean.
    // In a negative picture values count from the other end. White is the least value that counts as white.
    static constexpr int mean = 3;
    uint32_t Largest() const { return (1U << Bits()) - 1; }
    uint32_t White(int channel) const { return white[static_cast<size_t>(channel)]; }
    uint64_t CountWhite(int channel) const;
    // Adds one for each pixel to the bin of its value; there are Largest() + 1 bins.
    void Count(int channel, std::span<uint32_t> bins) const;

private:
    int Bits() const { return layout.bits[layout.Components() > 1]; }
    formats::Component ComponentOf(int channel) const;
    template <class Visit> void ForValues(int channel, Visit visit) const;
    template <class Element, class IsWhite> uint64_t CountElements(int channel, IsWhite isWhiteWith) const;
    template <class Element> uint64_t CountWhiteElements(int channel) const;

    uint32_t colorMode;
    formats::PixelLayout layout;
    const uint8_t *first = nullptr;
    int width = 0, height = 0;
    bool oddColumn = false;
    size_t pixelBytes, pitch, planeBytes = 0;
    std::array<uint32_t, mean + 1> white;
    uint32_t flip = 0; // the bits that a negative picture has the other way round
};

} // namespace autocontrol
