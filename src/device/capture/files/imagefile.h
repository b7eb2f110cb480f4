// Image files: an image memory written to a BMP, JPEG, PNG or raw file, and files read back.
#pragma once
#include "device/capture/images.h"
#include "vexo.h"
#include <filesystem>

namespace imagefile {

enum class Type : uint32_t { Bmp = VX_FILE_BMP, Jpeg = VX_FILE_JPEG, Png = VX_FILE_PNG, Raw = VX_FILE_RAW };

// Quality counts for JPEG and PNG: 1 to 100; 0 or UINT32_MAX mean 75. A PNG loses nothing, but is packed less
// tightly with a higher quality.
void Save(const Image &image, Type type, const std::filesystem::path &path, uint32_t quality = 0);

// A picture read from a file, its lines without gaps.
struct Picture {
    int width = 0, height = 0, bitsPerPixel = 0;
    uint32_t colorMode = 0;
    std::unique_ptr<uint8_t[]> pixels;

    size_t Pitch() const { return size_t(width) * ((bitsPerPixel + 7) / 8); }
    // Into an image memory's upper left corner.
    void CopyTo(Image &image) const;
};

// Reads a file as its type says, in its own depth.
Picture Load(const std::filesystem::path &path, Type type);
// Reads a file of any type for an image memory, in the memory's depth and no larger than it is.
Picture Load(const std::filesystem::path &path, const Image &image);

} // namespace imagefile
