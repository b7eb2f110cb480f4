// Which converters can make each colour mode on a camera, and which mode and converters are selected.
#pragma once
#include "formats/formats.h"
#include "vexo.h"
#include <cstdint>
#include <map>
#include <vector>

namespace renderer {

using namespace formats; // the renderer names colour modes and pixel types all over

// The VX_BAYER_... that a converter stands for; none if it makes no colours from a Bayer mosaic.
std::optional<uint32_t> BayerModeOf(uint32_t converter);

class ColorModeList {
public:
    struct Entry {
        ColorMode mode;
        uint32_t supported, standard, current; // VX_CONVERTER_...
    };

    // formatMask: the bits of what the camera can send (PixelTypeInfo::Mask).
    ColorModeList(uint64_t formatMask, ColorKind kind, uint8_t boardType);

    // Fails with invalidColorFormat for a colour mode that is not in the list.
    const Entry &Find(uint32_t colorMode) const;
    // Fails with pixelFormatNotSupported when the colour mode does not offer the converter. With
    // VX_COLOR_MODE_ALL the converter is selected for all colour modes that offer it.
    void SelectConverter(uint32_t colorMode, uint32_t converter);
    void SelectColorMode(uint32_t colorMode) { selected = Find(colorMode).mode.number; }
    const Entry &Selected() const { return Find(selected); }

    struct Settings {
        uint32_t colorMode = VX_CM_BGR8_PACKED;
        // Converters by colour mode, without those colour modes that have their standard converter.
        std::map<uint32_t, uint32_t> converters;
        bool operator==(const Settings &) const = default;
    };
    Settings GetSettings() const;
    void Apply(const Settings &next);

private:
    std::vector<Entry> entries;
    uint32_t selected = Settings().colorMode;
};

} // namespace renderer
