// PNG files: grey, colour and colour with alpha, written with up to 16 bits a sample and read with 8.
#include "device/capture/files/formats.h"
#include "formats/component.h"
#include <png.h>
#include <vector>

namespace imagefile {
namespace {

// The library reports an error by a call that must not return.
void Exit(png_structp png, png_const_charp) { png_longjmp(png, 1); }
// Warnings are dropped here; without this function libpng would print them to stderr.
void Ignore(png_structp, png_const_charp) {}

// Owns the two structures of libpng for one direction. The constructor leaves null pointers when
// memory runs out; Run checks them before each use, and the destroy functions of libpng accept
// them.
struct Codec {
    enum Way { Reads, Writes };
    explicit Codec(Way way) : way(way)
    {
        const auto create = way == Reads ? png_create_read_struct : png_create_write_struct;
        png = create(PNG_LIBPNG_VER_STRING, nullptr, Exit, Ignore);
        if (png) info = png_create_info_struct(png);
    }
    ~Codec()
    {
        if (way == Reads)
            png_destroy_read_struct(&png, &info, nullptr);
        else
            png_destroy_write_struct(&png, &info);
    }
    Codec(const Codec &) = delete;

    // Runs calls of the library. An error jumps out of them, so the action must own nothing.
    template <class Action> void Run(KEM_RETURN_CODE failure, Action action)
    {
        Require(png && info, error::outOfMemory);
        // setjmp returns 0 when called and 1 after Exit has jumped back. It is set anew for each
        // Run, since a jump may only lead into a function that hasn't returned.
        if (setjmp(png_jmpbuf(png))) Fail(failure);
        action();
    }

    const Way way;
    png_structp png = nullptr;
    png_infop info = nullptr;
};

// Three samples of 16 bits for each pixel of a line that packs them into 32.
void Unpack(const Pixels &pixels, const uint8_t *line, uint16_t *samples)
{
    const formats::Component components[] = {{pixels.layout, 0}, {pixels.layout, 1}, {pixels.layout, 2}};
    for (int x = 0; x < pixels.width; x++, line += pixels.layout.Bytes())
        for (const formats::Component &component : components)
            *samples++ = static_cast<uint16_t>(component.Of(line));
}

} // namespace

void WritePng(std::FILE *file, const Pixels &pixels, int compression)
{
    const auto &layout = pixels.layout;
    const int components = layout.Components();
    const bool wide = layout.elementBytes > 1;
    const int type = components == 1   ? PNG_COLOR_TYPE_GRAY
                     : components == 3 ? PNG_COLOR_TYPE_RGB
                                       : PNG_COLOR_TYPE_RGBA;
    // libpng takes these fields in the order red, green, blue, grey, alpha, so a grey picture
    // finds its bits in the fourth.
    const png_color_8 significant = {layout.bits[0], layout.bits[1], layout.bits[2], layout.bits[0],
                                     layout.bits[3]};
    // Stays empty unless the layout is packed, which the loop over the lines uses as its test. It
    // lives outside the action, because an error's jump would pass over its destructor.
    std::vector<uint16_t> unpacked(layout.Packed() ? size_t(3) * pixels.width : 0);

    Codec codec(Codec::Writes);
    codec.Run(error::ioRequestFailed, [&, png = codec.png, info = codec.info] {
        png_init_io(png, file);
        png_set_compression_level(png, compression);
        png_set_IHDR(png, info, pixels.width, pixels.height, wide ? 16 : 8, type, PNG_INTERLACE_NONE,
                     PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        png_set_sBIT(png, info, &significant);
        // Turns the fourth component round on the way to the file: with 8 bits, 0 in memory
        // becomes 255 there, which PNG takes as opaque.
        png_set_invert_alpha(png);
        png_write_info(png, info);
        if (wide) {
            // Spreads the significant bits over all 16: with 12 bits, 0xABC is written as 0xABCA
            // and 0xFFF as 0xFFFF.
            png_set_shift(png, &significant);
            png_set_swap(png);
        }
        if (!pixels.redFirst) png_set_bgr(png);
        for (int y = 0; y < pixels.height; y++) {
            const uint8_t *line = pixels.data + y * pixels.pitch;
            if (!unpacked.empty()) {
                Unpack(pixels, line, unpacked.data());
                line = reinterpret_cast<const uint8_t *>(unpacked.data());
            }
            png_write_row(png, line);
        }
        png_write_end(png, info);
    });
}

Picture ReadPng(std::FILE *file, const Wanted &wanted)
{
    Codec codec(Codec::Reads);
    const auto png = codec.png;
    const auto info = codec.info;
    codec.Run(error::invalidImageFile, [&] {
        png_init_io(png, file);
        png_read_info(png, info);
    });
    const int type = png_get_color_type(png, info);
    int bits = wanted.bitsPerPixel;
    // Without a wanted depth the file decides: RGB at 8 bits gives 3 * 8 = 24, while RGB at 16
    // gives 48 and is refused below. Palette files are refused here, though with a wanted depth
    // they are converted.
    if (bits == 0) {
        Require(type == PNG_COLOR_TYPE_GRAY || type == PNG_COLOR_TYPE_RGB || type == PNG_COLOR_TYPE_RGBA,
                error::notSupported);
        bits = png_get_channels(png, info) * png_get_bit_depth(png, info);
    }
    Require(bits == 8 || bits == 24 || bits == 32, error::notSupported);
    // Made between the two runs, so that no jump passes over its construction.
    Picture picture =
        MakePicture(png_get_image_width(png, info), png_get_image_height(png, info), bits, wanted);

    codec.Run(error::invalidImageFile, [&] {
        png_set_expand(png);
        png_set_strip_16(png);
        if (bits == 32)
            png_set_add_alpha(png, 0xFF, PNG_FILLER_AFTER);
        else
            png_set_strip_alpha(png);
        if (bits == 8)
            png_set_rgb_to_gray_fixed(png, PNG_ERROR_ACTION_NONE, -1, -1);
        else
            png_set_gray_to_rgb(png);
        if (!wanted.redFirst) png_set_bgr(png);
        const int passes = png_set_interlace_handling(png);
        png_read_update_info(png, info);
        // Rows go straight into the picture, so their size after all conversions must match its
        // pitch. The library knows that size only after png_read_update_info.
        Require(png_get_rowbytes(png, info) == picture.Pitch(), error::notSupported);
        // An interlaced file needs 7 passes over the same rows, each filling in further pixels;
        // others need one.
        for (int pass = 0; pass < passes; pass++)
            for (int y = 0; y < picture.height; y++)
                png_read_row(png, &picture.pixels[y * picture.Pitch()], nullptr);
        png_read_end(png, nullptr);
    });
    return picture;
}

} // namespace imagefile
