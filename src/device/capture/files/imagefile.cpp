/*
 * Saves image memories to files and loads files into pictures, choosing the reader or writer by
 * file type. A save first brings the pixels into a form the type can take, then writes them
 * through a file replacer whose finish must succeed. A load opens the file, finds its type or is
 * told it, and lets the reader allocate its result through MakePicture, where the size limits are
 * enforced. A loaded picture reaches an image memory only by CopyTo.
 */
#include "device/capture/files/imagefile.h"
#include "core/jpeg.h"
#include "device/capture/files/formats.h"
#include "oslib/files.h"
#include <algorithm>
#include <cstring>

namespace imagefile {
namespace {

constexpr uint32_t usualQuality = 75;

class File {
public:
    explicit File(const std::filesystem::path &path) : file(std::fopen(path.c_str(), "rbe"))
    {
        Require(file != nullptr, error::ioRequestFailed);
    }
    ~File() { std::fclose(file); }
    File(const File &) = delete;
    operator std::FILE *() const { return file; }

private:
    std::FILE *const file;
};

void Write(const std::filesystem::path &path, const auto &content)
{
    oslib::FileReplacer file(path);
    Require(file != nullptr, error::ioRequestFailed);
    content(file);
    Require(file.Finish(), error::ioRequestFailed);
}

// The level for zlib, from 9 down to 1: from 20 on, a higher quality is packed faster and less tightly. Below
// 20 and from 110 on nothing is packed.
int PngCompression(uint32_t quality)
{
    // The quality is cut to whole tens: 75 gives 11 - 7 = 4, 20 gives 9, and 100 to 109 give 1.
    return quality < 20 || quality >= 110 ? 0 : 11 - static_cast<int>(quality) / 10;
}

jpeg::Layout JpegLayout(int bytesPerPixel, bool redFirst)
{
    using enum jpeg::Layout;
    switch (bytesPerPixel) {
    case 1:
        return Grey;
    case 3:
        return redFirst ? Rgb : Bgr;
    case 4:
        return redFirst ? Rgba : Bgra;
    }
    Fail(error::notSupported);
}

Picture ReadJpeg(std::FILE *file, const Wanted &wanted)
{
    const jpeg::Header header = jpeg::ReadHeader(file);
    const int bits = wanted.bitsPerPixel ? wanted.bitsPerPixel : 8 * header.components;
    // Without this test a depth of 15 would become 15 / 8 = 1 byte and be read as grey.
    Require(bits % 8 == 0, error::notSupported);
    const jpeg::Layout layout = JpegLayout(bits / 8, wanted.redFirst);
    Picture picture = MakePicture(header.width, header.height, bits, wanted);
    // Reading the header has moved the file position, and the decoder has to start at the first
    // byte again.
    std::rewind(file);
    jpeg::Read(file, layout, {picture.pixels.get(), picture.Pitch() * picture.height}, picture.Pitch());
    return picture;
}

Picture Read(std::FILE *file, Type type, const Wanted &wanted)
{
    switch (type) {
    case Type::Bmp:
        return ReadBmp(file, wanted);
    case Type::Jpeg:
        return ReadJpeg(file, wanted);
    case Type::Png:
        return ReadPng(file, wanted);
    case Type::Raw:
        Fail(error::notSupported);
    }
    Fail(error::invalidParameter);
}

// Tells the type by the first two bytes, then rewinds, as the readers check the signature
// themselves. Anything unknown or too short counts as a bitmap, so that ReadBmp refuses it with
// invalidImageFile.
Type TypeOf(std::FILE *file)
{
    uint8_t begin[2] = {};
    const bool read = std::fread(begin, sizeof begin, 1, file) == 1;
    std::rewind(file);
    if (read && begin[0] == 0xFF && begin[1] == 0xD8) return Type::Jpeg;
    if (read && begin[0] == 0x89 && begin[1] == 'P') return Type::Png;
    return Type::Bmp;
}

// Writes a JPEG picture of the camera as it came.
void SaveCompressed(const Image &image, const std::filesystem::path &path)
{
    // The frame's word gives the length of the JPEG data; the limit keeps the write within the
    // image memory.
    const size_t bytes = std::min<size_t>(image.frame.interfaceWord, image.bytes);
    Require(bytes > 0, error::cannotConvert);
    Write(path, [&](std::FILE *file) { std::fwrite(image.pixels, 1, bytes, file); });
}

} // namespace

void Save(const Image &image, Type type, const std::filesystem::path &path, uint32_t quality)
{
    if (type == Type::Jpeg && image.frame.colorMode == uint32_t{VX_CM_JPEG})
        return SaveCompressed(image, path);
    if (quality == 0 || quality == UINT32_MAX) quality = usualQuality;
    Require(type != Type::Jpeg || quality <= 100);
    // Converted before the file is opened, so that an unsupported format fails without touching
    // the target. Raw files are written from the image itself.
    const Pixels pixels = type == Type::Raw ? Pixels() : PixelsFor(type, image);

    Write(path, [&](std::FILE *file) {
        switch (type) {
        case Type::Bmp:
            return WriteBmp(file, pixels);
        case Type::Jpeg:
            return jpeg::Write(file, pixels.data, pixels.pitch, pixels.width, pixels.height,
                               JpegLayout(pixels.layout.Bytes(), pixels.redFirst), static_cast<int>(quality));
        case Type::Png:
            return WritePng(file, pixels, PngCompression(quality));
        case Type::Raw:
            return WriteRaw(file, image);
        }
    });
}

Picture MakePicture(int64_t width, int64_t height, int bitsPerPixel, const Wanted &wanted)
{
    Require(width > 0 && height > 0, error::invalidImageFile);
    // The sides are compared first: once both fit an int, their 64-bit product can't overflow. At
    // four bytes per pixel, the limit keeps the buffer below 2 GiB.
    Require(width <= wanted.width && height <= wanted.height && width * height <= INT32_MAX / 4,
            error::imageTooLarge);
    Picture picture;
    picture.width = static_cast<int>(width);
    picture.height = static_cast<int>(height);
    picture.bitsPerPixel = bitsPerPixel;
    picture.colorMode = *formats::ColorModeOf(bitsPerPixel) | (wanted.redFirst ? VX_CM_RGB_ORDER : 0);
    picture.pixels.reset(new uint8_t[picture.Pitch() * height]);
    return picture;
}

// Checks no sizes: the memory must be at least as large as the picture and of the same depth,
// which loading for that same memory asks of the reader. Pixels beyond the picture keep their old
// content.
void Picture::CopyTo(Image &image) const
{
    for (int y = 0; y < height; y++)
        std::memcpy(image.pixels + y * image.pitch, &pixels[y * Pitch()], Pitch());
    image.frame.colorMode = colorMode;
    // Orientation noted for the former frame doesn't hold for the pixels from the file.
    image.frame.flipped.reset();
    image.frame.mirrored = false;
}

Picture Load(const std::filesystem::path &path, Type type)
{
    const File file(path);
    return Read(file, type, {});
}

Picture Load(const std::filesystem::path &path, const Image &image)
{
    const uint32_t mode = image.frame.colorMode.value_or(VX_CM_BGRA8_PACKED);
    Require(!formats::ModeOf(mode).Is(formats::ColorMode::notFromFiles));
    const File file(path);
    const bool redFirst = mode & VX_CM_RGB_ORDER;
    return Read(file, TypeOf(file), {image.bitsPerPixel, image.width, image.height, redFirst});
}

} // namespace imagefile
