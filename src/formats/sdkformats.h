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

// Of these the ones for which it only has substitutes.
uint64_t GetSubstitutedTypes(std::span<const std::string> names);

// The entry that makes a camera send a pixel type; empty: there is none.
std::string_view PixelFormatNameOf(PixelType type, bool colorCamera);

// For a camera that lacks that entry: the best of its own that can stand for it. Their frames need the SDK's
// image-processing library.
std::string_view SubstituteFor(PixelType type, bool colorCamera, std::span<const std::string> names);
constexpr bool IsSubstitute(PixelType type)
{
    return type >= PixelType::RGBa10 && type <= PixelType::Mono12g24ORVO;
}
// What a substitute stands for: as many colours, as deep. Other types stand for themselves.
PixelType PlainTypeOf(PixelType type);

bool HasMosaic(std::span<const std::string> names);
bool HasPacked10BitFormat(std::span<const std::string> names); // four pixels in five bytes

// The colour mode that suits a camera on which this entry is selected.
std::optional<uint32_t> ColorModeOfPixelFormat(std::string_view name);

} // namespace formats
