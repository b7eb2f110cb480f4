// Reads one component of pixels in any layout.
#pragma once
#include "formats/formats.h"
#include <cstring>

namespace formats {

struct Component {
    // Grey pixels have one component only, which is read whatever the index.
    Component(const PixelLayout &layout, int index) : bytes(layout.elementBytes)
    {
        if (layout.Components() == 1) index = 0;
        bits = layout.bits[index];
        if (!layout.Packed()) offset = index * bytes;
        if (layout.family == PixelLayout::YCbCr) offset = 1; // the luma, after Cb or Cr
        for (int i = 0; i < index && layout.Packed(); i++) shift += layout.bits[i];
    }

    uint32_t Of(const uint8_t *pixel) const
    {
        uint16_t two;
        uint32_t element = pixel[offset];
        if (bytes == 2) std::memcpy(&two, pixel + offset, 2), element = two; // joining two bytes is slower
        if (bytes == 4) std::memcpy(&element, pixel + offset, 4);
        return (element >> shift) & ((1U << bits) - 1);
    }
    // The component as eight bits: its upper ones, or all of them with zeros below.
    uint8_t ByteOf(const uint8_t *pixel) const { return static_cast<uint8_t>(Of(pixel) << 8 >> bits); }

    int bytes, offset = 0, shift = 0, bits = 0;
};

} // namespace formats
