/*
 * Answers questions about image formats from two constant tables: pixelTypes, indexed by the
 * number of the pixel type, and colorModes, searched by the number of the mode. They meet in the
 * colour mode column of pixelTypes, by which ColorModeToPixelType gets from a mode to what a
 * camera sends. The size of a mode's pixels comes the same way, except for rows without a name,
 * where the layout gives it. The functions keep no state, and the rows they return last as long as
 * the program.
 */
#include "formats/formats.h"
#include <algorithm>
#include <iterator>
#include <utility>

namespace formats {
namespace {

// Stands in the rows of pixel types that match no colour mode. Many rows share it, so a search by
// colour mode has to leave it out.
constexpr uint16_t none = VX_COLOR_MODE_ALL;

// clang-format off
constexpr PixelTypeInfo pixelTypes[] = {
    // name, colour mode, bits a pixel, bytes and pixels of a group, format bit
    {"Invalid", none, 0, 0, 0, 0},
    {"Mono8", VX_CM_MONO8, 8, 1, 1, 0},
    {"Mono10", VX_CM_MONO10, 16, 2, 1, 2},
    {"Mono12", VX_CM_MONO12, 16, 2, 1, 4},
    {"Mono16", VX_CM_MONO16, 16, 2, 1, 6},
    {"BayerRG8", VX_CM_SENSOR_RAW8, 8, 1, 1, 8},
    {"BayerRG10", VX_CM_SENSOR_RAW10, 16, 2, 1, 12},
    {"BayerRG12", VX_CM_SENSOR_RAW12, 16, 2, 1, 16},
    {"RGB8", VX_CM_RGB8_PACKED, 24, 3, 1, 19},
    {"BGR8", VX_CM_BGR8_PACKED, 24, 3, 1, 20},
    {"RGB8a32", VX_CM_RGBA8_PACKED, 32, 4, 1, 21},
    {"BGR8a32", VX_CM_BGRA8_PACKED, 32, 4, 1, 22},
    {"RGB10", VX_CM_RGB10_UNPACKED, 48, 6, 1, 23},
    {"BGR10", VX_CM_BGR10_UNPACKED, 48, 6, 1, 24},
    {"RGB12", VX_CM_RGB12_UNPACKED, 48, 6, 1, 25},
    {"BGR12", VX_CM_BGR12_UNPACKED, 48, 6, 1, 26},
    {"BGR10p32", VX_CM_BGR10_PACKED, 32, 4, 1, 28},
    {"YUV422_8", VX_CM_UYVY_PACKED, 16, 2, 1, 30},
    {"RGB8Planar", VX_CM_RGB8_PLANAR, 24, 3, 1, 32},
    {"RGB12a64", VX_CM_RGBA12_UNPACKED, 64, 8, 1, 36},
    {"BGR12a64", VX_CM_BGRA12_UNPACKED, 64, 8, 1, 37},
    {"JPEG", VX_CM_JPEG, 24, 3, 1, 38},
    {"Raw10p32", VX_CM_SENSOR_RAW10, 0, 4, 3, 49},
    {"BayerRG10p32", VX_CM_SENSOR_RAW10, 0, 4, 3, 50},
    {"Raw16", VX_CM_SENSOR_RAW16, 16, 2, 1, 51},
    {"BayerRG16", VX_CM_SENSOR_RAW16, 16, 2, 1, 52},
    {"RGBY8", VX_CM_RGBY8_PACKED, 32, 4, 1, 53},
    {"BGRY8", VX_CM_BGRY8_PACKED, 32, 4, 1, 54},
    {"Raw8", VX_CM_SENSOR_RAW8, 8, 1, 1, 55},
    {"Raw10", VX_CM_SENSOR_RAW10, 16, 2, 1, 56},
    {"Raw12", VX_CM_SENSOR_RAW12, 16, 2, 1, 57},
    {"RGB10p32", VX_CM_RGB10_PACKED, 32, 4, 1, 59},
    {"YCbCr422_8", VX_CM_CBYCRY_PACKED, 16, 2, 1, 60},
    {"BGR555p16", VX_CM_BGR5_PACKED, 16, 2, 1, 61},
    {"BGR565p", VX_CM_BGR565_PACKED, 16, 2, 1, 63},
    {"BayerRG10p", none, 0, 0, 0, 63},
    {"BayerRG12p", none, 0, 0, 0, 63},
    {"Mono10p", none, 0, 0, 0, 63},
    {"Mono12p", none, 0, 0, 0, 63},
    {"RGBa10", none, 64, 8, 1, 63},
    {"RGBa12", none, 64, 8, 1, 63},
    {"BGRa10", none, 64, 8, 1, 63},
    {"BGRa12", none, 64, 8, 1, 63},
    {"BayerBG10p", none, 0, 4, 3, 63},
    {"BayerBG12p", none, 0, 4, 3, 63},
    {"BayerGB10p", none, 0, 4, 3, 63},
    {"BayerGB12p", none, 0, 4, 3, 63},
    {"BayerGR10p", none, 0, 4, 3, 63},
    {"BayerGR12p", none, 0, 4, 3, 63},
    {"BayerGR8", none, 8, 1, 1, 63},
    {"BayerGR10", none, 16, 2, 1, 63},
    {"BayerGR12", none, 16, 2, 1, 63},
    {"BayerGB8", none, 8, 1, 1, 63},
    {"BayerGB10", none, 16, 2, 1, 63},
    {"BayerGB12", none, 16, 2, 1, 63},
    {"BayerBG8", none, 8, 1, 1, 63},
    {"BayerBG10", none, 16, 2, 1, 63},
    {"BayerBG12", none, 16, 2, 1, 63},
    {"BayerRG10g40ORVO", none, 0, 5, 4, 63},
    {"BayerGB10g40ORVO", none, 0, 5, 4, 63},
    {"BayerGR10g40ORVO", none, 0, 5, 4, 63},
    {"BayerBG10g40ORVO", none, 0, 5, 4, 63},
    {"BayerRG12g24ORVO", none, 0, 3, 2, 63},
    {"BayerGB12g24ORVO", none, 0, 3, 2, 63},
    {"BayerGR12g24ORVO", none, 0, 3, 2, 63},
    {"BayerBG12g24ORVO", none, 0, 3, 2, 63},
    {"Mono10g40ORVO", none, 0, 5, 4, 63},
    {"Mono12g24ORVO", none, 0, 3, 2, 63},
};
// clang-format on
static_assert(std::size(pixelTypes) == static_cast<size_t>(PixelType::Mono12g24ORVO) + 1);

// Samples of more than 8 bits take two whole bytes, so 10, 12 and 16 bits all give 2.
constexpr uint8_t BytesFor(uint8_t bits) { return bits > 8 ? 2 : 1; }
constexpr PixelLayout Grey(uint8_t bits) { return {PixelLayout::Grey, BytesFor(bits), 1, {bits}}; }
// With three elements the fourth component gets 0 bits. PixelLayout::Components counts by the
// bits, so it then gives 3, not 4.
constexpr PixelLayout Color(uint8_t bits, uint8_t elements)
{
    return {
        PixelLayout::Color, BytesFor(bits), elements, {bits, bits, bits, elements == 4 ? bits : uint8_t{}}};
}
// Works on its own copy, so a shared layout such as ycbcr can be marked raw for one row and stay
// as it is for others.
constexpr PixelLayout Raw(PixelLayout layout)
{
    layout.raw = true;
    return layout;
}
constexpr PixelLayout bgr232{PixelLayout::Color, 1, 1, {2, 3, 2}};
constexpr PixelLayout bgr555{PixelLayout::Color, 2, 1, {5, 5, 5}};
// One element of 16 bits: blue takes bits 0 to 4, green 5 to 10 and red 11 to 15, so
// PixelLayout::Mask gives 0x001F, 0x07E0 and 0xF800.
constexpr PixelLayout bgr565{PixelLayout::Color, 2, 1, {5, 6, 5}};
// The three components fill 30 bits of the four bytes; the upper two belong to none of them.
constexpr PixelLayout bgr10{PixelLayout::Color, 4, 1, {10, 10, 10}};
// Only one component is declared, so whoever reads by components sees grey values. The two
// elements still make a pixel 2 bytes long.
constexpr PixelLayout ycbcr{PixelLayout::YCbCr, 1, 2, {8}}; // Cb Y Cr Y
constexpr PixelLayout jpeg{PixelLayout::Jpeg, 1, 3, {8, 8, 8}};

// Each set includes the one before it, so a mode that offers the neighbours converter offers the
// other two as well.
constexpr uint8_t fast = VX_CONVERTER_NORMAL, both = fast | VX_CONVERTER_BEST,
                  all = both | VX_CONVERTER_NEIGHBORS;
using enum ColorMode::Trait;

// clang-format off
constexpr ColorMode colorModes[] = {
    // number, layout, source bits, converters, format code, settings byte, name, traits
    {VX_CM_BGRA8_PACKED,      Color(8, 4),    8, both,  2, 240, "VX_SET_CM_RGB32",
     decoded | byConvert | byConvertImage | hasHistogram},
    {VX_CM_BGR8_PACKED,       Color(8, 3),    8, all,   2, 241, "VX_SET_CM_RGB24",
     decoded | byConvert | byConvertImage | hasHistogram},
    {VX_CM_BGR565_PACKED,     bgr565,         8, fast,  2, 242, "VX_SET_CM_RGB16",
     ofYCbCrCamera | notOnTalvo | byConvert | byConvertImage | hasHistogram},
    {VX_CM_BGR5_PACKED,       bgr555,         8, fast,  2, 243, "VX_SET_CM_RGB15",
     ofYCbCrCamera | notOnTalvo | byConvertImage | hasHistogram},
    {VX_CM_MONO8,             Grey(8),        8, both,  5, 244, "VX_SET_CM_Y8",
     ofYCbCrCamera | byConvert | byConvertImage | hasHistogram},
    {7,                       bgr232,         0, fast,  2,   0, "VX_SET_CM_RGB8"},
    {VX_CM_SENSOR_RAW8,       Raw(Grey(8)),   0, 0,     5, 245, "VX_SET_CM_BAYER",
     ofYCbCrCamera | byConvertImage | hasHistogram},
    {VX_CM_UYVY_PACKED,       ycbcr,          8, both,  3, 246, "VX_SET_CM_UYVY",
     ofYCbCrCamera | notOnTalvo | byConvert | byConvertImage | notFromFiles},
    {VX_CM_UYVY_MONO_PACKED,  ycbcr,          8, both,  3, 247, "VX_SET_CM_UYVY_MONO",
     colorless | byConvert | byConvertImage | notFromFiles},
    {VX_CM_UYVY_BAYER_PACKED, Raw(ycbcr),     8, fast,  3, 248, "VX_SET_CM_UYVY_BAYER",
     byConvert | byConvertImage | notFromFiles},
    {VX_CM_CBYCRY_PACKED,     ycbcr,          8, 0,     6, 249, "VX_CM_CBYCRY_PACKED",
     ofYCbCrCamera | notOnTalvo | byConvertImage},
    {VX_CM_BGRY8_PACKED,      Color(8, 4),    0, 0,     8, 250, "VX_SET_CM_RGBY",
     hasHistogram | notFromFiles},
    {VX_CM_BGR10_PACKED,      bgr10,         12, both, 10, 251, "VX_SET_CM_RGB30",
     byConvert | hasHistogram | notFromFiles},
    {VX_CM_MONO12,            Grey(12),      12, both, 11, 252, "VX_SET_CM_Y12",
     byConvert | hasHistogram | notFromFiles},
    {VX_CM_SENSOR_RAW12,      Raw(Grey(12)),  0, 0,    12, 253, "VX_SET_CM_BAYER12",
     notFromFiles},
    {VX_CM_MONO16,            Grey(16),      12, both, 15, 254, "VX_SET_CM_Y16",
     hasHistogram | notFromFiles},
    {VX_CM_SENSOR_RAW16,      Raw(Grey(16)),  0, 0,    14, 255, "VX_SET_CM_BAYER16",
     notFromFiles},
    {VX_CM_BGR12_UNPACKED,    Color(12, 3),  12, both, 17, 261, "VX_CM_BGR12_UNPACKED",
     byConvert | hasHistogram | notFromFiles},
    {VX_CM_BGRA12_UNPACKED,   Color(12, 4),  12, both, 19, 263, "VX_CM_BGRA12_UNPACKED",
     byConvert | notFromFiles},
    {VX_CM_JPEG,              jpeg,           0, 0,    26, 265, "VX_CM_JPEG",
     ofYCbCrCamera},
    {VX_CM_SENSOR_RAW10,      Raw(Grey(10)),  0, 0,    22, 492, "VX_CM_SENSOR_RAW10",
     ofYCbCrCamera},
    {VX_CM_MONO10,            Grey(10),      10, both, 21, 491, "VX_CM_MONO10",
     byConvert | hasHistogram},
    {VX_CM_BGR10_UNPACKED,    Color(10, 3),  10, both, 23, 493, "VX_CM_BGR10_UNPACKED",
     byConvert | hasHistogram},
    {VX_CM_RGBA8_PACKED,      Color(8, 4),    8, both,  1, 256, "VX_CM_RGBA8_PACKED",
     byConvert | hasHistogram},
    {VX_CM_RGB8_PACKED,       Color(8, 3),    8, both,  1, 257, "VX_CM_RGB8_PACKED",
     byConvert | hasHistogram},
    {VX_CM_RGBY8_PACKED,      Color(8, 4),    0, 0,     7, 259, "VX_CM_RGBY8_PACKED",
     hasHistogram | notFromFiles},
    {VX_CM_RGB10_PACKED,      bgr10,         12, 0,     9, 258, "VX_CM_RGB10V2_PACKED",
     byConvert | hasHistogram | notFromFiles},
    {VX_CM_RGB12_UNPACKED,    Color(12, 3),  12, both, 16, 260, "VX_CM_RGB12_UNPACKED",
     byConvert | hasHistogram | notFromFiles},
    {VX_CM_RGBA12_UNPACKED,   Color(12, 4),  12, both, 18, 262, "VX_CM_RGBA12_UNPACKED",
     byConvert | notFromFiles},
    {VX_CM_RGB10_UNPACKED,    Color(10, 3),  10, both, 24, 494, "VX_CM_RGB10_UNPACKED",
     byConvert | hasHistogram},
    {VX_CM_RGB8_PLANAR,       Color(8, 3),    8, both, 20, 264, "VX_CM_RGB8_PLANAR",
     notOnTalvo | byConvert | hasHistogram | notFromFiles},
    // The modes 15 to 22 hold grey values, or raw samples, in the layouts of colours. They have no names, as
    // no camera can be asked for them.
    {15, bgr555,           8, 0, 2, 0, nullptr, colorless},
    {16, Raw(bgr555),      8, 0, 2},
    {17, bgr565,           8, 0, 2, 0, nullptr, colorless},
    {18, Raw(bgr565),      8, 0, 2},
    {19, Color(8, 3),      8, 0, 2, 0, nullptr, colorless},
    {20, Raw(Color(8, 3)), 8, 0, 2},
    {greyAsBgra, Color(8, 4),     8, 0, 2, 0, nullptr, colorless},
    {rawAsBgra, Raw(Color(8, 4)), 8, 0, 2},
};
// clang-format on

const ColorMode *RowOf(uint32_t colorMode)
{
    // The whole number is compared, with its bits for RGB order and planes. A mode that differs
    // from a row only in these is not found here; ModeOf tries again without them.
    const ColorMode *row = std::ranges::find(colorModes, colorMode, &ColorMode::number);
    return row == std::end(colorModes) ? nullptr : row;
}

} // namespace

const PixelTypeInfo *Find(PixelType type)
{
    const auto id = static_cast<uint32_t>(type);
    // The number is the index, so the rows must stand in the order of the enumerators; the
    // assertion after the table checks only how many there are. Number 0, Invalid, is refused like
    // one past the end.
    return id >= 1 && id < std::size(pixelTypes) ? &pixelTypes[id] : nullptr;
}

PixelType RawType(bool colorSensor, int bits)
{
    using enum PixelType;
    // Any depth other than 8, 10 or 12 ends as the 16-bit type, so callers must pass one of the
    // four depths.
    if (colorSensor)
        return bits == 8 ? BayerRG8 : bits == 10 ? BayerRG10 : bits == 12 ? BayerRG12 : BayerRG16;
    return bits == 8 ? Raw8 : bits == 10 ? Raw10 : bits == 12 ? Raw12 : Raw16;
}

std::optional<PixelType> ColorModeToPixelType(uint32_t colorMode, bool colorSensor, bool packed10)
{
    // Has to come before the general case for raw modes, which would give the type with each
    // sample in 16 bits.
    if (colorMode == VX_CM_SENSOR_RAW10 && packed10)
        return colorSensor ? PixelType::BayerRG10p32 : PixelType::Raw10p32;
    // Raw modes stand in pixelTypes for both kinds of sensor, so the search below would return the
    // first row whatever the sensor. RawType decides instead: VX_CM_SENSOR_RAW12 becomes BayerRG12
    // with a colour sensor and Raw12 without. Raw samples in a colour or YCbCr layout are not
    // meant here.
    if (const ColorMode *row = RowOf(colorMode);
        row && row->layout.raw && row->layout.family == PixelLayout::Grey)
        return RawType(colorSensor, row->SampleBits());
    // The first row with the mode wins, so the order of rows matters where two share one. Without
    // the test for none, VX_COLOR_MODE_ALL would be taken for the first type that has no mode.
    for (uint32_t id = 1; id < std::size(pixelTypes); id++)
        if (pixelTypes[id].colorMode == colorMode && colorMode != none) return static_cast<PixelType>(id);
    return {};
}

std::span<const ColorMode> ColorModes()
{
    // The span ends at the first row without a name. Rows with a name therefore have to stand
    // before all those without; one placed after them would not be offered.
    return {colorModes, std::ranges::find(colorModes, nullptr, &ColorMode::name)};
}

const ColorMode &ModeOf(uint32_t colorMode)
{
    // Static, because a reference to it is returned. Its layout has the family None and no
    // components.
    static constexpr ColorMode unknown;
    const ColorMode *row = RowOf(colorMode);
    // A mode that has no row but differs from one only by the bits that FormatOf removes gets that
    // row. The number in the row is then not the one that was asked for.
    if (!row) row = RowOf(FormatOf(colorMode));
    return row ? *row : unknown;
}

std::optional<uint32_t> ColorModeOf(int bitsPerPixel)
{
    // Only exact depths count: 15 and 16 give different modes, and 30 gives none.
    constexpr std::pair<int, uint32_t> modes[] = {
        {8, VX_CM_MONO8},          {10, VX_CM_MONO10},      {12, VX_CM_MONO12},      {15, VX_CM_BGR5_PACKED},
        {16, VX_CM_BGR565_PACKED}, {24, VX_CM_BGR8_PACKED}, {32, VX_CM_BGRA8_PACKED}};
    for (const auto &[bits, mode] : modes)
        if (bits == bitsPerPixel) return mode;
    return {};
}

int FormatCodeOf(uint32_t colorMode)
{
    const ColorMode *row = RowOf(colorMode);
    // Unlike ModeOf this does not fall back to the row of the plain format, so a code is given
    // only for a number that is itself in the table.
    return row ? row->formatCode : 0;
}

int ColorModeBytesPerPixel(uint32_t colorMode) { return ColorModeBitsPerPixel(colorMode) / 8; }

int ColorModeBitsPerPixel(uint32_t colorMode)
{
    // Modes without a name travel as no pixel type, so their layout gives the size: mode 19 has
    // three elements of one byte, which makes 24 bits, and mode 15 one element of two bytes, which
    // makes 16.
    if (const ColorMode *row = RowOf(colorMode); row && !row->name) return 8 * row->layout.Bytes();
    // The kind of sensor does not matter here, as the raw types of both kinds have equal sizes.
    // The packed form is not asked for, so VX_CM_SENSOR_RAW10 counts as 16 bits.
    const auto type = ColorModeToPixelType(colorMode, false);
    return type ? Find(*type)->bitsPerPixel : 0;
}

std::optional<ImageSize> SizeOfImage(PixelType type, uint32_t width, uint32_t height)
{
    const PixelTypeInfo *info = Find(type);
    if (!info || info->groupPixels == 0) return {};
    // Widened before multiplying, as the product of two 32-bit numbers may need 64 bits.
    const uint64_t pixels = uint64_t(width) * height;
    // Rounded up, so a group that is only partly used still counts whole. Packed pixels run on
    // over the ends of lines: 10 by 10 pixels of Raw10p32 make 34 groups of 3, which are 136
    // bytes.
    const uint64_t groups = (pixels + info->groupPixels - 1) / info->groupPixels;
    if (groups * info->groupBytes > UINT32_MAX) return {};
    return ImageSize{groups * info->groupBytes,
                     info->groupPixels == 1 ? size_t(width) * info->groupBytes : 0};
}

bool IsPlain(uint32_t colorMode)
{
    const PixelLayout &layout = LayoutOf(colorMode);
    // The first component stands for all of them, which suits the layouts in the table: 5, 6 and 5
    // bits pass, 10 or more do not. Raw samples of 8 bits pass, too. A mode without any row has
    // the family None and gives false.
    return (layout.family == layout.Grey || layout.family == layout.Color) && layout.bits[0] <= 8;
}

} // namespace formats
