// Which converters can produce each colour mode on one camera, and which of both are selected.
#pragma once
#include "formats/formats.h"
#include "vexo.h"
#include <cstdint>
#include <map>
#include <vector>

namespace renderer {

using namespace formats; // the renderer speaks of little else

// A converter is one bit of a word.
namespace converter {
inline constexpr uint32_t simple = 1, halfPixel = 2, gradient = 4, camera = 8, cell = 16, jpeg = 256;
// The Bayer mode of the conversion that a converter stands for; none when it needs no such conversion.
std::optional<uint32_t> BayerModeOf(uint32_t converter);
} // namespace converter

class ColorModeList {
public:
    struct Entry {
        ColorMode mode;
        uint32_t supported, standard, current; // converters
    };
    static constexpr uint32_t all = 65535; // instead of a colour mode

    // The format mask tells what the camera can send (PixelTypeInfo::Mask), the board type's upper four bits
    // its interface.
    ColorModeList(uint64_t formatMask, ColorKind kind, uint8_t boardType);

    // Fails with 545 for a colour mode that is not in the list.
    const Entry &Find(uint32_t colorMode) const;
    // Fails with 590 when the colour mode does not offer the converter. All: wherever it is offered.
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
