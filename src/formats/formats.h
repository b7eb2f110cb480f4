// The two vocabularies of image formats. A colour mode is what the application asks for; a pixel type is what
// a camera sends. Both are rows of constant tables; everything that depends on a format is a column.
#pragma once
#include "vexo.h"
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace formats {

enum class ColorKind : uint8_t { Mono = VX_SENSOR_MONO, Bayer = VX_SENSOR_BAYER, YCbCr = VX_SENSOR_YCBCR };

// What a camera sends. The numbers are those of the drivers' records.
enum class PixelType : uint32_t {
    Invalid,
    Mono8,
    Mono10,
    Mono12,
    Mono16,
    BayerRG8,
    BayerRG10,
    BayerRG12,
    RGB8,
    BGR8,
    RGB8a32,
    BGR8a32,
    RGB10,
    BGR10,
    RGB12,
    BGR12,
    BGR10p32,
    YUV422_8,
    RGB8Planar,
    RGB12a64,
    BGR12a64,
    JPEG,
    Raw10p32,
    BayerRG10p32,
    Raw16,
    BayerRG16,
    RGBY8,
    BGRY8,
    Raw8,
    Raw10,
    Raw12,
    RGB10p32,
    YCbCr422_8,
    BGR555p16,
    BGR565p,
    BayerRG10p,
    BayerRG12p,
    Mono10p,
    Mono12p,
    RGBa10,
    RGBa12,
    BGRa10,
    BGRa12,
    BayerBG10p,
    BayerBG12p,
    BayerGB10p,
    BayerGB12p,
    BayerGR10p,
    BayerGR12p,
    BayerGR8,
    BayerGR10,
    BayerGR12,
    BayerGB8,
    BayerGB10,
    BayerGB12,
    BayerBG8,
    BayerBG10,
    BayerBG12,
    BayerRG10g40ORVO,
    BayerGB10g40ORVO,
    BayerGR10g40ORVO,
    BayerBG10g40ORVO,
    BayerRG12g24ORVO,
    BayerGB12g24ORVO,
    BayerGR12g24ORVO,
    BayerBG12g24ORVO,
    Mono10g40ORVO,
    Mono12g24ORVO
};

struct PixelTypeInfo {
    const char *name;
    uint16_t colorMode;   // whose pictures need no conversion; VX_COLOR_MODE_ALL: none
    uint8_t bitsPerPixel; // in memory; 0 for packed groups
    uint8_t groupBytes;   // of a group of pixels, with fill bytes
    uint8_t groupPixels;  // 1, or more when pixels are packed; 0: no size is known
    uint8_t formatBit;    // in a camera's mask of what it can send; types without a bit of their own share 63
    uint64_t Mask() const { return uint64_t(1) << formatBit; }
};

// Null for anything that is no pixel type.
const PixelTypeInfo *Find(PixelType type);

// A colour mode without its bits VX_CM_RGB_ORDER and VX_CM_PLANAR.
constexpr uint32_t FormatOf(uint32_t colorMode) { return colorMode & 0x7F; }

// How a pixel of a colour mode lies in memory. Samples are little-endian; several components in one element
// begin at its lowest bit. The components are blue, green, red and filling, in RGB order red first.
struct PixelLayout {
    enum Family : uint8_t { None, Grey, Color, YCbCr, Jpeg };
    Family family = None;
    uint8_t elementBytes = 0;
    uint8_t elements = 0; // of a pixel
    uint8_t bits[4] = {}; // significant ones of each component
    bool raw = false;     // the sensor's own samples, which no table, filter or balance changes

    constexpr int Bytes() const { return elementBytes * elements; }
    constexpr int Components() const { return bits[3] ? 4 : bits[2] ? 3 : bits[0] ? 1 : 0; }
    constexpr bool Packed() const { return elements == 1 && bits[1] != 0; }
    // Where a component lies in a pixel of at most 32 bits.
    constexpr uint32_t Mask(int component) const
    {
        int shift = 0;
        for (int i = 0; i < component; i++) shift += Packed() ? bits[i] : 8 * elementBytes;
        return ((1U << bits[component]) - 1) << shift;
    }
};

// Colour modes that only the library uses: grey values, and raw samples, in the layout of BGRA8.
inline constexpr uint32_t greyAsBgra = 21, rawAsBgra = 22;

// All that is known of a colour mode.
struct ColorMode {
    enum Trait : uint8_t {
        colorless = 1,     // grey, though its layout could hold colours
        decoded = 2,       // is made of compressed frames, too
        ofYCbCrCamera = 4, // cameras that make the colours may send it
        notOnTalvo = 8,    // cameras of that interface have no converter for it
        byConvert = 16,    // vx_Convert makes it
        byConvertImage = 32,
        hasHistogram = 64,
        notFromFiles = 128, // no image file is read into a memory of this mode
    };
    uint16_t number = VX_COLOR_MODE_ALL;
    PixelLayout layout = {};    // of planar images: spread over their planes
    uint8_t sourceBits = 0;     // of the raw samples that the library makes it of; 0: only a camera makes it
    uint8_t converters = 0;     // VX_CONVERTER_... on offer for a Bayer pattern; 0: only the camera's own
    uint8_t formatCode = 0;     // in VxImageInfo and in raw files
    uint16_t settingsByte = 0;  // where a camera's stored parameter set has its converter; 0: nowhere
    const char *name = nullptr; // in parameter files
    uint8_t traits = 0;

    constexpr bool Is(Trait trait) const { return traits & trait; }
    // The depth of the raw samples that the mode is made of, or holds.
    constexpr int SampleBits() const { return sourceBits ? sourceBits : layout.bits[0]; }
};
// The colour modes that a camera can be asked for.
std::span<const ColorMode> ColorModes();
// The row of a colour mode. One without a row gets that of its format, or else an empty row.
const ColorMode &ModeOf(uint32_t colorMode);
inline const PixelLayout &LayoutOf(uint32_t colorMode) { return ModeOf(colorMode).layout; }
// How the pixels of a frame lie. The type has to be a valid one.
inline const PixelLayout &LayoutOf(PixelType type) { return LayoutOf(Find(type)->colorMode); }

// The colour mode of a memory that has none yet because nothing has been written into it.
std::optional<uint32_t> ColorModeOf(int bitsPerPixel);

// ColorMode::formatCode; 0 for a colour mode without a row.
int FormatCodeOf(uint32_t colorMode);

// The pixel type of a sensor's own samples, which have 8, 10, 12 or 16 bits.
PixelType RawType(bool colorSensor, int bits);

// The pixel type by which a colour mode travels unconverted. Packed: three 10-bit pixels in 32 bits.
std::optional<PixelType> ColorModeToPixelType(uint32_t colorMode, bool colorSensor, bool packed10 = false);

// Size of a pixel as applications are told it; 0 for a colour mode without one.
int ColorModeBytesPerPixel(uint32_t colorMode);
int ColorModeBitsPerPixel(uint32_t colorMode);

struct ImageSize {
    size_t bytes;
    size_t pitch; // 0: packed groups without lines
};
// Nothing when the type has no size or the image does not fit 32 bits.
std::optional<ImageSize> SizeOfImage(PixelType type, uint32_t width, uint32_t height);

bool IsPlain(uint32_t colorMode); // grey or colours of no more than 8 bits

} // namespace formats
