// What the camera SDK calls the pixel types: the names among the entries of "PixelFormat", and the codes that
// frames carry.
#pragma once
#include "formats/formats.h"
#include <string>
#include <string_view>

namespace formats {

// Invalid, and 0, for what has no counterpart.
PixelType PixelTypeFromPixelFormat(uint32_t code);
uint32_t PixelFormatFromPixelType(PixelType type);

// The format bits of all that a camera with these entries can send.
uint64_t GetPixelTypeMask(std::span<const std::string> names);

// The entry that makes a camera send a pixel type; empty: there is none.
std::string_view PixelFormatNameOf(PixelType type, bool colorCamera);

// The colour mode that suits a camera on which this entry is selected.
std::optional<uint32_t> ColorModeOfPixelFormat(std::string_view name);

} // namespace formats
