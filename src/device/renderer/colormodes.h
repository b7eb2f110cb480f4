// Which converters can produce each colour mode on one camera, and which of both are selected.
#pragma once
#include "formats/formats.h"
#include "vexo.h"
#include <cstdint>
#include <map>
#include <vector>

namespace renderer {

using namespace formats; // the renderer speaks of little else

// The Bayer mode of the conversion that a converter stands for; none when it needs no such conversion.
std::optional<uint32_t> BayerModeOf(uint32_t converter);

class ColorModeList {
public:
    struct Entry {
        ColorMode mode;
        uint32_t supported, standard, current; // converters
    };

    // The format mask tells what the camera can send (PixelTypeInfo::Mask), the board type's upper four bits
    // its interface.
    ColorModeList(uint64_t formatMask, ColorKind kind, uint8_t boardType);

    // Fails with invalidColorFormat for a colour mode that is not in the list.
    const Entry &Find(uint32_t colorMode) const;
    // Fails with pixelFormatNotSupported when the colour mode does not offer the converter.
    // VX_COLOR_MODE_ALL: wherever it is offered.
    void SelectConverter(uint32_t colorMode, uint32_t converter);
    void SelectColorMode(uint32_t colorMode) { selected = Find(colorMode).mode.number; }
    const Entry &Selected() const { return Find(selected); }

    struct Settings {
        uint32_t colorMode = VX_CM_BGR8_PACKED;
        std::map<uint32_t, uint32_t> converters; // by colour mode; one that is missing has its standard
        bool operator==(const Settings &) const = default;
    };
    Settings GetSettings() const;
    void Apply(const Settings &next);

private:
    std::vector<Entry> entries;
    uint32_t selected = Settings().colorMode;
};

} // namespace renderer
