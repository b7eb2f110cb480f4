#include "formats/formats.h"
#include <algorithm>
#include <iterator>

namespace formats {
namespace {

constexpr uint16_t none = 65535;

// clang-format off
constexpr PixelTypeInfo pixelTypes[] = {
    // name, colour mode, bits a pixel, bytes and pixels of a group, format bit
    {"Invalid", none, 0, 0, 0, 0},
    {"Mono8", 6, 8, 1, 1, 0},
    {"Mono10", 34, 16, 2, 1, 2},
    {"Mono12", 26, 16, 2, 1, 4},
    {"Mono16", 28, 16, 2, 1, 6},
    {"BayerRG8", 11, 8, 1, 1, 8},
    {"BayerRG10", 33, 16, 2, 1, 12},
    {"BayerRG12", 27, 16, 2, 1, 16},
    {"RGB8", 129, 24, 3, 1, 19},
    {"BGR8", 1, 24, 3, 1, 20},
    {"RGB8a32", 128, 32, 4, 1, 21},
    {"BGR8a32", 0, 32, 4, 1, 22},
    {"RGB10", 163, 48, 6, 1, 23},
    {"BGR10", 35, 48, 6, 1, 24},
    {"RGB12", 158, 48, 6, 1, 25},
    {"BGR12", 30, 48, 6, 1, 26},
    {"BGR10p32", 25, 32, 4, 1, 28},
    {"YUV422_8", 12, 16, 2, 1, 30},
    {"RGB8Planar", 8321, 24, 3, 1, 32},
    {"RGB12a64", 159, 64, 8, 1, 36},
    {"BGR12a64", 31, 64, 8, 1, 37},
    {"JPEG", 32, 24, 3, 1, 38},
    {"Raw10p32", 33, 0, 4, 3, 49},
    {"BayerRG10p32", 33, 0, 4, 3, 50},
    {"Raw16", 29, 16, 2, 1, 51},
    {"BayerRG16", 29, 16, 2, 1, 52},
    {"RGBY8", 152, 32, 4, 1, 53},
    {"BGRY8", 24, 32, 4, 1, 54},
    {"Raw8", 11, 8, 1, 1, 55},
    {"Raw10", 33, 16, 2, 1, 56},
    {"Raw12", 27, 16, 2, 1, 57},
    {"RGB10p32", 153, 32, 4, 1, 59},
    {"YCbCr422_8", 23, 16, 2, 1, 60},
    {"BGR555p16", 3, 16, 2, 1, 61},
    {"BGR565p", 2, 16, 2, 1, 63},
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

using Layout = PixelLayout;
constexpr bool raw = true;
constexpr PixelLayout layouts[] = {
    // family, bytes of an element, elements, bits
    {Layout::Color, 1, 4, {8, 8, 8, 8}},        //  0 BGRA
    {Layout::Color, 1, 3, {8, 8, 8}},           //  1 BGR
    {Layout::Color, 2, 1, {5, 6, 5}},           //  2
    {Layout::Color, 2, 1, {5, 5, 5}},           //  3
    {}, {},
    {Layout::Grey, 1, 1, {8}},                  //  6
    {Layout::Color, 1, 1, {2, 3, 2}},           //  7
    {}, {}, {},
    {Layout::Grey, 1, 1, {8}, raw},             // 11
    {Layout::YCbCr, 1, 2, {8}},                 // 12 Cb Y Cr Y
    {Layout::YCbCr, 1, 2, {8}},                 // 13 the same in grey
    {Layout::YCbCr, 1, 2, {8}, raw},            // 14 the same with a raw sample as Y
    {Layout::Color, 2, 1, {5, 5, 5}},           // 15 to 22: grey, and a raw sample, in the colours' layouts
    {Layout::Color, 2, 1, {5, 5, 5}, raw},
    {Layout::Color, 2, 1, {5, 6, 5}},
    {Layout::Color, 2, 1, {5, 6, 5}, raw},
    {Layout::Color, 1, 3, {8, 8, 8}},
    {Layout::Color, 1, 3, {8, 8, 8}, raw},
    {Layout::Color, 1, 4, {8, 8, 8, 8}},
    {Layout::Color, 1, 4, {8, 8, 8, 8}, raw},
    {Layout::YCbCr, 1, 2, {8}},                 // 23 Cb Y Cr Y
    {Layout::Color, 1, 4, {8, 8, 8, 8}},        // 24 BGRY
    {Layout::Color, 4, 1, {10, 10, 10}},        // 25
    {Layout::Grey, 2, 1, {12}},                 // 26
    {Layout::Grey, 2, 1, {12}, raw},            // 27
    {Layout::Grey, 2, 1, {16}},                 // 28
    {Layout::Grey, 2, 1, {16}, raw},            // 29
    {Layout::Color, 2, 3, {12, 12, 12}},        // 30
    {Layout::Color, 2, 4, {12, 12, 12, 12}},    // 31
    {Layout::Jpeg, 1, 3, {8, 8, 8}},            // 32
    {Layout::Grey, 2, 1, {10}, raw},            // 33
    {Layout::Grey, 2, 1, {10}},                 // 34
    {Layout::Color, 2, 3, {10, 10, 10}},        // 35
};

constexpr ColorMode colorModes[] = {
    // mode, format code, settings byte, name
    {0, 2, 240, "VX_SET_CM_RGB32"},
    {1, 2, 241, "VX_SET_CM_RGB24"},
    {2, 2, 242, "VX_SET_CM_RGB16"},
    {3, 2, 243, "VX_SET_CM_RGB15"},
    {6, 5, 244, "VX_SET_CM_Y8"},
    {7, 2, 0, "VX_SET_CM_RGB8"},
    {11, 5, 245, "VX_SET_CM_BAYER"},
    {12, 3, 246, "VX_SET_CM_UYVY"},
    {13, 3, 247, "VX_SET_CM_UYVY_MONO"},
    {14, 3, 248, "VX_SET_CM_UYVY_BAYER"},
    {23, 6, 249, "VX_CM_CBYCRY_PACKED"},
    {24, 8, 250, "VX_SET_CM_RGBY"},
    {25, 10, 251, "VX_SET_CM_RGB30"},
    {26, 11, 252, "VX_SET_CM_Y12"},
    {27, 12, 253, "VX_SET_CM_BAYER12"},
    {28, 15, 254, "VX_SET_CM_Y16"},
    {29, 14, 255, "VX_SET_CM_BAYER16"},
    {30, 17, 261, "VX_CM_BGR12_UNPACKED"},
    {31, 19, 263, "VX_CM_BGRA12_UNPACKED"},
    {32, 26, 265, "VX_CM_JPEG"},
    {33, 22, 492, "VX_CM_SENSOR_RAW10"},
    {34, 21, 491, "VX_CM_MONO10"},
    {35, 23, 493, "VX_CM_BGR10_UNPACKED"},
    {128, 1, 256, "VX_CM_RGBA8_PACKED"},
    {129, 1, 257, "VX_CM_RGB8_PACKED"},
    {152, 7, 259, "VX_CM_RGBY8_PACKED"},
    {153, 9, 258, "VX_CM_RGB10V2_PACKED"},
    {158, 16, 260, "VX_CM_RGB12_UNPACKED"},
    {159, 18, 262, "VX_CM_RGBA12_UNPACKED"},
    {163, 24, 494, "VX_CM_RGB10_UNPACKED"},
    {8321, 20, 264, "VX_CM_RGB8_PLANAR"},
};
// clang-format on
static_assert(std::size(pixelTypes) == 68 && std::size(layouts) == 36 && std::size(colorModes) == 31);

constexpr bool IsGreyStandIn(uint32_t colorMode) { return colorMode >= 15 && colorMode <= 22; }

} // namespace

const PixelTypeInfo *Find(PixelType type)
{
    const auto id = static_cast<uint32_t>(type);
    return id >= 1 && id < std::size(pixelTypes) ? &pixelTypes[id] : nullptr;
}

std::optional<PixelType> ColorModeToPixelType(uint32_t colorMode, bool colorSensor, bool packed10)
{
    switch (colorMode) {
    case 11:
        return colorSensor ? PixelType::BayerRG8 : PixelType::Raw8;
    case 27:
        return colorSensor ? PixelType::BayerRG12 : PixelType::Raw12;
    case 29:
        return colorSensor ? PixelType::BayerRG16 : PixelType::Raw16;
    case 33:
        if (packed10) return colorSensor ? PixelType::BayerRG10p32 : PixelType::Raw10p32;
        return colorSensor ? PixelType::BayerRG10 : PixelType::Raw10;
    }
    for (uint32_t id = 1; id < std::size(pixelTypes); id++)
        if (pixelTypes[id].colorMode == colorMode && colorMode != none) return static_cast<PixelType>(id);
    return {};
}

const PixelLayout &LayoutOf(uint32_t colorMode)
{
    static constexpr PixelLayout unknown;
    const uint32_t format = FormatOf(colorMode);
    return format < std::size(layouts) ? layouts[format] : unknown;
}

std::span<const ColorMode> ColorModes() { return colorModes; }

int FormatCodeOf(uint32_t colorMode)
{
    if (IsGreyStandIn(colorMode)) return FormatCodeOf(0);
    const auto row = std::ranges::find(colorModes, colorMode, &ColorMode::number);
    return row == std::end(colorModes) ? 0 : row->formatCode;
}

int ColorModeBytesPerPixel(uint32_t colorMode) { return ColorModeBitsPerPixel(colorMode) / 8; }

int ColorModeBitsPerPixel(uint32_t colorMode)
{
    if (IsGreyStandIn(colorMode)) return 8 * LayoutOf(colorMode).Bytes();
    const auto type = ColorModeToPixelType(colorMode, false);
    return type ? Find(*type)->bitsPerPixel : 0;
}

std::optional<ImageSize> SizeOfImage(PixelType type, uint32_t width, uint32_t height)
{
    const PixelTypeInfo *info = Find(type);
    if (!info || info->groupPixels == 0) return {};
    const uint64_t pixels = uint64_t(width) * height;
    const uint64_t groups = (pixels + info->groupPixels - 1) / info->groupPixels;
    if (groups * info->groupBytes > UINT32_MAX) return {};
    return ImageSize{groups * info->groupBytes,
                     info->groupPixels == 1 ? size_t(width) * info->groupBytes : 0};
}

} // namespace formats
