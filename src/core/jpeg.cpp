/*
 * Converts between JPEG data and lines of raw pixels with libjpeg. Library calls run inside
 * Codec::Run, where an error of the library jumps back and is thrown as an exception from there,
 * so that none has to pass through C code. Reading opens the header, checks layout and room, and
 * only then decodes into the target; writing to memory reuses the writing to a file, on a stream
 * over that memory.
 */
#include "core/jpeg.h"
#include "core/errors.h"
#include <csetjmp>
#include <jpeglib.h>

namespace jpeg {
namespace {

// The library reports an error by a call that must not return.
struct Errors : jpeg_error_mgr {
    // Set by Run and valid only until it returns, so calls that can fail belong inside Run.
    std::jmp_buf recovery;
};

void Exit(j_common_ptr codec) { std::longjmp(static_cast<Errors *>(codec->err)->recovery, 1); }

void Message(j_common_ptr codec, int level)
{
    // Levels from 0 up are mere traces and are dropped. Failing on warnings means that a truncated
    // picture is refused, not filled up.
    if (level < 0) Exit(codec); // a warning: damaged data
}

// A codec object of the library, with its memory.
template <class Struct> struct Codec : Struct {
    // The struct starts zeroed, so the destructor can run even if creating the codec failed.
    Codec() : Struct()
    {
        // Fills in all default handlers, so it has to come before the two replacements.
        this->err = jpeg_std_error(&errors);
        errors.error_exit = Exit;
        errors.emit_message = Message;
    }
    ~Codec() { jpeg_destroy(reinterpret_cast<j_common_ptr>(static_cast<Struct *>(this))); }
    Codec(const Codec &) = delete;

    // Runs calls of the library. An error jumps out of them, so the action must own nothing.
    template <class Action> void Run(KEM_RETURN_CODE failure, Action action)
    {
        // Returns 0 at first, and 1 when Exit jumps here. What the action throws itself passes
        // through with its own code.
        if (setjmp(errors.recovery)) Fail(failure);
        action();
    }
    Errors errors;
};

void Open(jpeg_decompress_struct &codec, const Source &source)
{
    jpeg_create_decompress(&codec);
    if (source.file)
        jpeg_stdio_src(&codec, source.file);
    else
        jpeg_mem_src(&codec, source.data.data(), source.data.size());
    jpeg_read_header(&codec, TRUE);
    Require(codec.num_components == 1 || codec.num_components == 3, error::notSupported);
}

struct LayoutInfo {
    J_COLOR_SPACE decoded; // what libjpeg makes of the picture
    // In the caller's memory, not as decoded: CbYCrY is decoded to 3 bytes and packed to 2.
    size_t bytesPerPixel;
};
LayoutInfo InfoOf(Layout layout)
{
    switch (layout) {
    case Layout::Grey:
        return {JCS_GRAYSCALE, 1};
    case Layout::Bgr:
        return {JCS_EXT_BGR, 3};
    case Layout::Bgra:
        return {JCS_EXT_BGRA, 4};
    case Layout::Rgb:
        return {JCS_EXT_RGB, 3};
    case Layout::Rgba:
        return {JCS_EXT_RGBA, 4};
    case Layout::CbYCrY:
        return {JCS_YCbCr, 2};
    }
    Fail(error::invalidParameter);
}

// Packs a decoded line as Cb Y Cr Y. Two pixels share their colours: Cr is that of the first, Cb that of the
// second. A last pixel without a partner keeps its own Cb.
void PackPairs(const uint8_t *line, int width, uint8_t *target)
{
    // Width 3: the first round turns bytes 0 to 5 into four, the second writes two for the last
    // pixel and stops, 6 bytes in all. Going on would write past the line.
    for (int x = 0; x < width; x += 2, line += 6, target += 4) {
        const bool pair = x + 1 < width;
        target[0] = line[pair ? 4 : 1];
        target[1] = line[0];
        if (!pair) break;
        target[2] = line[2];
        target[3] = line[3];
    }
}

void ReadLines(jpeg_decompress_struct &codec, Layout layout, uint8_t *target, size_t pitch)
{
    uint8_t *line = nullptr;
    // Taken from the codec's pool, which is freed with the codec; a vector would leak when an
    // error jumps out.
    if (layout == Layout::CbYCrY)
        line = static_cast<uint8_t *>(codec.mem->alloc_large(reinterpret_cast<j_common_ptr>(&codec),
                                                             JPOOL_IMAGE, size_t(3) * codec.output_width));
    for (; codec.output_scanline < codec.output_height; target += pitch) {
        uint8_t *decoded = line ? line : target;
        jpeg_read_scanlines(&codec, &decoded, 1);
        if (line) PackPairs(line, static_cast<int>(codec.output_width), target);
    }
    jpeg_finish_decompress(&codec);
}

Header HeaderOf(const jpeg_decompress_struct &codec)
{
    return {static_cast<int>(codec.image_width), static_cast<int>(codec.image_height), codec.num_components};
}

} // namespace

// Decodes no pixels, so damage behind the header goes unnoticed. A file is read ahead in blocks:
// seek back before reading the picture.
Header ReadHeader(Source source)
{
    Codec<jpeg_decompress_struct> codec;
    codec.Run(error::invalidImageFile, [&] { Open(codec, source); });
    return HeaderOf(codec);
}

Header Read(Source source, Layout layout, std::span<uint8_t> target, size_t pitch)
{
    Codec<jpeg_decompress_struct> codec;
    codec.Run(error::invalidImageFile, [&] {
        Open(codec, source);
        const auto [decoded, bytesPerPixel] = InfoOf(layout);
        const size_t line = codec.image_width * bytesPerPixel;
        // The last line needs no padding: 100 x 50 pixels in Bgr with a pitch of 320 take 49 * 320
        // + 300 = 15980 bytes.
        Require(line <= pitch && (codec.image_height - 1) * pitch + line <= target.size(),
                error::imageTooLarge);
        const bool grey = codec.num_components == 1;
        Require(layout == Layout::Grey ? grey : layout != Layout::CbYCrY || !grey, error::notSupported);
        // Has to lie between the header, which sets a default, and the start, which fixes the
        // conversion.
        codec.out_color_space = decoded;
        Require(jpeg_start_decompress(&codec), error::invalidImageFile);
        ReadLines(codec, layout, target.data(), pitch);
    });
    return HeaderOf(codec);
}

void Write(std::FILE *file, const uint8_t *pixels, size_t pitch, int width, int height, Layout layout,
           int quality)
{
    Codec<jpeg_compress_struct> codec;
    codec.Run(error::ioRequestFailed, [&] {
        jpeg_create_compress(&codec);
        jpeg_stdio_dest(&codec, file);
        codec.image_width = static_cast<JDIMENSION>(width);
        codec.image_height = static_cast<JDIMENSION>(height);
        codec.in_color_space = InfoOf(layout).decoded;
        codec.input_components = static_cast<int>(InfoOf(layout).bytesPerPixel);
        // The defaults depend on in_color_space, so that is set before, and the quality after.
        jpeg_set_defaults(&codec);
        jpeg_set_quality(&codec, quality, FALSE);
        jpeg_start_compress(&codec, TRUE);
        for (; codec.next_scanline < codec.image_height; pixels += pitch) {
            auto *line = const_cast<uint8_t *>(pixels);
            jpeg_write_scanlines(&codec, &line, 1);
        }
        jpeg_finish_compress(&codec);
    });
}

// Returns the size of the image, or 0 for any failure, too little room included.
size_t Write(std::span<uint8_t> target, const uint8_t *pixels, size_t pitch, int width, int height,
             Layout layout, int quality)
{
    std::FILE *file = ::fmemopen(target.data(), target.size(), "r+");
    if (!file) return 0;
    const bool fits = Attempt([&] { Write(file, pixels, pitch, width, height, layout, quality); });
    // Finishing has flushed the stream, so its position is the size. It must be read before
    // closing.
    const long bytes = std::ftell(file);
    std::fclose(file);
    return fits ? static_cast<size_t>(bytes) : 0;
}

} // namespace jpeg
