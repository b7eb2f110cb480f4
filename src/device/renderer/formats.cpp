/*
 * Describes the pixel types in one table and answers questions about them from it. Find goes from
 * a type to its row, ColorModeToPixelType searches the other way, and the sizes of pixels and
 * images are worked out from the rows they find. The table is constant, so calls need no order or
 * lock.
 */
#include "device/renderer/formats.h"
#include <iterator>

namespace renderer {
namespace {

// Marks rows whose type has no colour mode. Several rows carry it, so it can't serve as a search
// key.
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
// clang-format on
static_assert(std::size(pixelTypes) == 68);

} // namespace

// The number of a type is its index in the table, so rows must not be moved or inserted between
// others. Row 0 counts as unknown and gives null, as do numbers past the end.
const PixelTypeInfo *Find(PixelType type)
{
    const auto id = static_cast<uint32_t>(type);
    return id >= 1 && id < std::size(pixelTypes) ? &pixelTypes[id] : nullptr;
}

std::optional<PixelType> ColorModeToPixelType(uint32_t colorMode, bool colorSensor, bool packed10)
{
    // These four modes stand in more than one row, so the sensor decides, and for mode 33 also the
    // packing. A plain search would return whichever row comes first.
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
    // The modes left over occur in one row each. Without the test for none, 65535 would find
    // BayerRG10p.
    for (uint32_t id = 1; id < std::size(pixelTypes); id++)
        if (pixelTypes[id].colorMode == colorMode && colorMode != none) return static_cast<PixelType>(id);
    return {};
}

int ColorModeBytesPerPixel(uint32_t colorMode) { return ColorModeBitsPerPixel(colorMode) / 8; }

int ColorModeBitsPerPixel(uint32_t colorMode)
{
    // These modes have no row in the table, so their sizes are set here: 15 to 18 take 16 bits, 19
    // and 20 take 24, 21 and 22 take 32.
    if (colorMode >= 15 && colorMode <= 22) return colorMode <= 18 ? 16 : colorMode <= 20 ? 24 : 32;
    const auto type = ColorModeToPixelType(colorMode, false);
    return type ? Find(*type)->bitsPerPixel : 0;
}

std::optional<ImageSize> SizeOfImage(PixelType type, uint32_t width, uint32_t height)
{
    const PixelTypeInfo *info = Find(type);
    // Rows with 0 pixels a group have no size, and the division below would fail on them.
    if (!info || info->groupPixels == 0) return {};
    const uint64_t pixels = uint64_t(width) * height;
    // Rounds up to whole groups: 10 pixels in groups of three fill (10 + 2) / 3 = 4 groups, which
    // is 16 bytes at 4 bytes each. Groups run on across line ends, so such images get a pitch of
    // 0.
    const uint64_t groups = (pixels + info->groupPixels - 1) / info->groupPixels;
    if (groups * info->groupBytes > UINT32_MAX) return {};
    return ImageSize{groups * info->groupBytes,
                     info->groupPixels == 1 ? size_t(width) * info->groupBytes : 0};
}

} // namespace renderer
