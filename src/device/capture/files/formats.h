// What the file types share: the pixels that are written, and what is wanted of a file that is read.
#pragma once
#include "device/capture/files/imagefile.h"
#include "formats/formats.h"
#include <cstdio>

namespace imagefile {

struct Pixels {
    const uint8_t *data;
    size_t pitch;
    int width, height;
    formats::PixelLayout layout;
    bool redFirst;
    std::unique_ptr<uint8_t[]> copy = {}; // owns the data, unless that lies in an image memory
};

// The pixels of an image memory; of three bytes each where the file type can't take them as they are.
Pixels PixelsFor(Type type, const Image &image);

struct Wanted {
    int bitsPerPixel = 0;                      // 0: as many as the file has
    int width = INT32_MAX, height = INT32_MAX; // at most
    bool redFirst = false;
};

// A picture to read a file's pixels into; fails when it would be larger than wanted.
Picture MakePicture(int64_t width, int64_t height, int bitsPerPixel, const Wanted &wanted);

void WriteRaw(std::FILE *file, const Image &image);

void WriteBmp(std::FILE *file, const Pixels &pixels);
Picture ReadBmp(std::FILE *file, const Wanted &wanted);

void WritePng(std::FILE *file, const Pixels &pixels, int compression);
Picture ReadPng(std::FILE *file, const Wanted &wanted);

} // namespace imagefile
