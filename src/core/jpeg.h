// JPEG pictures, both ways: image files, and the frames of cameras that compress them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <span>

namespace jpeg {

// How the pixels lie in memory.
enum class Layout {
    Grey,
    Bgr,
    Bgra, // the fourth byte is 255
    Rgb,
    Rgba,
    CbYCrY, // two pixels in four bytes
};

struct Header {
    int width, height;
    int components; // 1 grey, 3 colour
};

// Where a picture comes from: an open file, or bytes in memory.
struct Source {
    Source(std::FILE *file) : file(file) {}
    Source(std::span<const uint8_t> data) : data(data) {}
    std::FILE *file = nullptr;
    std::span<const uint8_t> data;
};

// ReadHeader and Read fail with invalidImageFile if the picture is damaged in any way, and with
// notSupported if it is neither grey nor coloured, or doesn't fit the layout.
Header ReadHeader(Source source);
// Decodes into lines that begin pitch bytes apart; imageTooLarge when the picture doesn't fit there. A
// failure may leave some lines decoded.
Header Read(Source source, Layout layout, std::span<uint8_t> target, size_t pitch);

// Writes pixels that lie as Grey, Bgr or Rgb. Quality 1 to 100.
void Write(std::FILE *file, const uint8_t *pixels, size_t pitch, int width, int height, Layout layout,
           int quality);
// Writes into memory and returns how many bytes the picture takes; 0: it doesn't fit.
size_t Write(std::span<uint8_t> target, const uint8_t *pixels, size_t pitch, int width, int height,
             Layout layout, int quality);

} // namespace jpeg
