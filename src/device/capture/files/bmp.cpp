// Windows bitmaps. Pixels are stored as they lie in memory; colour masks in the file give their order. Only
// those of three bytes have no masks, and always begin with blue.
#include "device/capture/files/formats.h"
#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>
#include <vector>

namespace imagefile {
namespace {

constexpr uint16_t signature = 0x4D42;          // "BM"
constexpr uint32_t plain = 0, withMasks = 3;    // kinds of compression
constexpr uint32_t greenOfFiveBits = 0x1F << 5; // the colour mask

#pragma pack(push, 1)
struct Header {
    uint16_t type = signature;
    uint32_t fileSize;
    uint32_t reserved = 0;
    uint32_t pixelOffset;
    uint32_t size = 40;    // bytes of the header from here on; newer versions have more
    int32_t width, height; // a negative height: the top line comes first
    uint16_t planes = 1, bits;
    uint32_t compression, imageSize;
    int32_t pixelsPerMeter[2] = {};
    uint32_t colorsUsed, colorsImportant;
};
#pragma pack(pop)
static_assert(sizeof(Header) == 54);

using Masks = std::array<uint32_t, 3>; // red, green, blue

// What stands between header and pixels: a palette of greys, or the colour masks.
std::vector<uint32_t> ColorsOf(const Pixels &pixels)
{
    const auto &layout = pixels.layout;
    const int bytes = layout.Bytes();
    std::vector<uint32_t> colors;
    if (bytes == 1)
        for (uint32_t grey = 0; grey < 256; grey++) colors.push_back(grey * 0x010101);
    if (bytes == 2 || bytes == 4) {
        const int red = pixels.redFirst ? 0 : 2;
        colors = {layout.Mask(red), layout.Mask(1), layout.Mask(2 - red)};
    }
    return colors;
}

// Brings pixels of three or four bytes that begin with red into the order of those that begin with blue, and
// back.
void ExchangeRedAndBlue(std::span<uint8_t> line, size_t bytesPerPixel)
{
    for (size_t i = 0; i < line.size(); i += bytesPerPixel) std::swap(line[i], line[i + 2]);
}

size_t FileLine(size_t line) { return (line + 3) / 4 * 4; }

} // namespace

void WriteBmp(std::FILE *file, const Pixels &pixels)
{
    const auto colors = ColorsOf(pixels);
    const size_t line = size_t(pixels.width) * pixels.layout.Bytes();
    Header header;
    header.width = pixels.width;
    header.height = pixels.height;
    header.bits = static_cast<uint16_t>(8 * pixels.layout.Bytes());
    header.compression = colors.size() == Masks().size() ? withMasks : plain;
    header.colorsUsed = header.colorsImportant = colors.size() == 256 ? 256 : 0;
    header.imageSize = static_cast<uint32_t>(FileLine(line) * pixels.height);
    header.pixelOffset = static_cast<uint32_t>(sizeof header + colors.size() * sizeof colors[0]);
    header.fileSize = header.pixelOffset + header.imageSize;
    std::fwrite(&header, sizeof header, 1, file);
    if (!colors.empty()) std::fwrite(colors.data(), sizeof colors[0], colors.size(), file);
    constexpr uint8_t fill[3] = {};
    std::vector<uint8_t> exchanged(pixels.redFirst && header.bits == 24 ? line : 0);
    for (int y = pixels.height - 1; y >= 0; y--) {
        const uint8_t *data = pixels.data + y * pixels.pitch;
        if (!exchanged.empty()) {
            std::copy_n(data, line, exchanged.begin());
            ExchangeRedAndBlue(exchanged, 3);
            data = exchanged.data();
        }
        std::fwrite(data, 1, line, file);
        std::fwrite(fill, 1, FileLine(line) - line, file);
    }
}

Picture ReadBmp(std::FILE *file, const Wanted &wanted)
{
    Header header;
    Masks masks = {};
    Require(std::fread(&header, sizeof header, 1, file) == 1 && header.type == signature,
            error::invalidImageFile);
    Require(header.size >= 40 && (header.compression == plain || header.compression == withMasks),
            error::notSupported);
    if (header.compression == withMasks)
        Require(std::fread(&masks, sizeof masks, 1, file) == 1, error::invalidImageFile);
    const bool fiveBits = header.bits == 16 && (header.compression == plain || masks[1] == greenOfFiveBits);
    Require(header.bits == 8 || header.bits == 16 || header.bits == 24 || header.bits == 32,
            error::notSupported);
    Require(wanted.bitsPerPixel == 0 || (wanted.bitsPerPixel + 7) / 8 * 8 == header.bits,
            error::notSupported);

    const int64_t height = header.height;
    Picture picture = MakePicture(header.width, std::abs(height), fiveBits ? 15 : header.bits, wanted);
    const size_t line = picture.Pitch();
    constexpr uint32_t lowestByte = 0xFF;
    const bool redFirst = masks[0] == lowestByte,
               exchanges = header.bits >= 24 && redFirst != wanted.redFirst;
    std::fseek(file, header.pixelOffset, SEEK_SET);
    for (int i = 0; i < picture.height; i++) {
        const int y = height < 0 ? i : picture.height - 1 - i;
        const std::span target(&picture.pixels[y * line], line);
        Require(std::fread(target.data(), 1, line, file) == line, error::invalidImageFile);
        if (exchanges) ExchangeRedAndBlue(target, header.bits / 8);
        for (size_t fill = line; fill < FileLine(line); fill++) std::getc(file);
    }
    return picture;
}

} // namespace imagefile
