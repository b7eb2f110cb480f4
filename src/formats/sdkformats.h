// What the camera SDK calls the pixel types: the names among the entries of "PixelFormat", and the codes that
// frames carry.
#pragma once
#include "formats/formats.h"
#include <string>
#include <string_view>

namespace formats {

// From the code of a frame to its pixel type, and back. Invalid or 0 for what has no counterpart.
PixelType PixelTypeFromPixelFormat(uint32_t code);
uint32_t PixelFormatFromPixelType(PixelType type);

// The format bits of all that a camera with these entries can send.
uint64_t GetPixelTypeMask(std::span<const std::string> names);

// The format bits of what a camera with these entries can send only as a substitute.
uint64_t GetSubstitutedTypes(std::span<const std::string> names);

// The entry that makes a camera send a pixel type; empty: there is none.
std::string_view PixelFormatNameOf(PixelType type, bool colorCamera);

// For a camera that lacks the entry of a pixel type: the best of its own entries that can stand for it, or
// nothing. Frames of such a substitute need the SDK's image-processing library.
std::string_view SubstituteFor(PixelType type, bool colorCamera, std::span<const std::string> names);
constexpr bool IsSubstitute(PixelType type)
{
    return type >= PixelType::RGBa10 && type <= PixelType::Mono12g24ORVO;
}
// The plain pixel type that a substitute stands for: with as many colours and bits. Other types are returned
// as they are.
PixelType PlainTypeOf(PixelType type);

// Whether the first line, or the first column, of a mosaic has no red pixels. Other types than those of the
// SDK begin with red.
struct MosaicStart {
    bool redBelow, redRight;
};
MosaicStart StartOf(PixelType type);

bool HasMosaic(std::span<const std::string> names);
bool HasPacked10BitFormat(std::span<const std::string> names); // four pixels in five bytes

// The colour mode that suits a camera on which this entry is selected.
std::optional<uint32_t> ColorModeOfPixelFormat(std::string_view name);

} // namespace formats
