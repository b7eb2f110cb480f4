// The two vocabularies of image formats. A colour mode is what the application asks for; a pixel type is what
// a camera sends. Both are rows of constant tables; everything that depends on a format is a column.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace formats {

enum class ColorKind : uint8_t { Mono = 1, Bayer = 2, YCbCr = 4 }; // of a sensor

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
    uint16_t colorMode;   // that it carries unconverted; 65535: none
    uint8_t bitsPerPixel; // in memory; 0 for packed groups
    uint8_t groupBytes;   // of a group of pixels, with fill bytes
    uint8_t groupPixels;  // 1, or more when pixels are packed; 0: no size is known
    uint8_t formatBit;    // in a camera's mask of the formats it can send
    uint64_t Mask() const { return uint64_t(1) << formatBit; }
};

// Null for anything that is no pixel type.
const PixelTypeInfo *Find(PixelType type);

// Bits of a colour mode beside its format number in the low seven bits.
inline constexpr uint32_t redFirst = 0x80, planar = 0x2000;
constexpr uint32_t FormatOf(uint32_t colorMode) { return colorMode & 0x7F; }

// How a pixel of a colour mode lies in memory. Samples are little-endian; several components in one element
// begin at its lowest bit. The components are blue, green, red and filling, with redFirst red, green, blue.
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
// Family None for an unknown format. Planar images have the layout of the packed ones, spread over planes.
const PixelLayout &LayoutOf(uint32_t colorMode);

// One of the colour modes that an application can ask for.
struct ColorMode {
    uint16_t number;
    uint8_t formatCode;    // in the records that describe an image memory
    uint16_t settingsByte; // of the stored settings record: its converter; 0: none
    const char *name;      // in parameter files
};
std::span<const ColorMode> ColorModes();

// 0 for a colour mode that has none.
int FormatCodeOf(uint32_t colorMode);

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

} // namespace formats
