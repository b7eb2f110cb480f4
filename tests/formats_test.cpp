// The tables of image formats, and the converters that a camera offers for each colour mode.
#include "core/errors.h"
#include "device/renderer/colormodes.h"
#include "formats/sdkformats.h"
#include <gtest/gtest.h>

using namespace formats;
using namespace renderer;

TEST(Formats, MemoryHoldsWhatTheCameraSends)
{
    for (const ColorMode &mode : ColorModes())
        for (const bool color : {false, true})
            if (const auto type = ColorModeToPixelType(mode.number, color)) {
                const int bytes = LayoutOf(mode.number).Bytes();
                EXPECT_EQ(ColorModeBytesPerPixel(mode.number), bytes) << mode.name;
                EXPECT_EQ(SizeOfImage(*type, 100, 10)->bytes, size_t(1000 * bytes)) << mode.name;
            }
}

TEST(Formats, MasksOfPackedPixels)
{
    EXPECT_EQ(LayoutOf(3).Mask(2), 0x7C00U);
    EXPECT_EQ(LayoutOf(2).Mask(1), 0x7E0U);
    EXPECT_EQ(LayoutOf(1).Mask(2), 0xFF0000U);
    EXPECT_EQ(LayoutOf(25).Mask(2), 0x3FF00000U);
}

TEST(Formats, PackedGroupsFillWholeWords)
{
    EXPECT_EQ(SizeOfImage(PixelType::Raw10p32, 1000, 2)->bytes, 2668U);
    EXPECT_FALSE(SizeOfImage(PixelType::BGR12a64, 65536, 65536));
}

TEST(ColorModeList, ConvertersOfCameras)
{
    const uint64_t jpeg = Find(PixelType::JPEG)->Mask(), raw12 = Find(PixelType::BayerRG12)->Mask(),
                   mono8 = Find(PixelType::Mono8)->Mask();
    constexpr uint8_t usb = 0x40, other = 0xE0;
    constexpr uint32_t mono = VX_CONVERTER_MONO, normal = VX_CONVERTER_NORMAL, best = VX_CONVERTER_BEST,
                       hardware = VX_CONVERTER_HARDWARE, neighbours = VX_CONVERTER_NEIGHBORS,
                       compressed = VX_CONVERTER_JPEG;
    const struct {
        ColorKind kind;
        uint64_t formats;
        uint8_t board;
        uint32_t colorMode, supported, standard;
    } cases[] = {
        {ColorKind::Bayer, 0, usb, VX_CM_BGR8_PACKED, normal | best | neighbours, normal},
        {ColorKind::Bayer, 0, usb, VX_CM_MONO10, 0, hardware},
        {ColorKind::Bayer, raw12, usb, VX_CM_BGR12_UNPACKED, normal | best, normal},
        {ColorKind::Bayer, raw12, usb, VX_CM_BGR10_PACKED, normal | best, normal},
        {ColorKind::Bayer, raw12, other, VX_CM_BGR10_PACKED, 0, hardware},
        {ColorKind::Bayer, raw12, other, VX_CM_SENSOR_RAW12, hardware, hardware},
        {ColorKind::Mono, jpeg, usb, VX_CM_BGR8_PACKED, mono | compressed, compressed},
        {ColorKind::Mono, jpeg, usb, VX_CM_RGBA8_PACKED, mono, mono},
        {ColorKind::Mono, mono8, usb, VX_CM_MONO8, mono | hardware, mono},
        {ColorKind::Mono, mono8, other, VX_CM_RGB8_PLANAR, 0, 0},
        {ColorKind::YCbCr, jpeg, usb, VX_CM_UYVY_PACKED, 0, compressed},
        {ColorKind::YCbCr, 0, usb, VX_CM_UYVY_PACKED, 0, hardware},
        {ColorKind::YCbCr, jpeg, other, VX_CM_UYVY_PACKED, 0, 0},
    };
    for (const auto &c : cases) {
        const ColorModeList list(c.formats, c.kind, c.board);
        EXPECT_EQ(list.Find(c.colorMode).supported, c.supported) << c.colorMode;
        EXPECT_EQ(list.Find(c.colorMode).current, c.standard) << c.colorMode;
    }
}

TEST(ColorModeList, SelectsOnlyWhatIsOffered)
{
    ColorModeList list(0, ColorKind::Bayer, 0x40);
    EXPECT_EQ(CodeOf([&] { list.SelectConverter(VX_CM_MONO8, VX_CONVERTER_HARDWARE); }),
              error::pixelFormatNotSupported);
    EXPECT_EQ(CodeOf([&] { list.SelectConverter(5, VX_CONVERTER_BEST); }), error::invalidColorFormat);
    list.SelectConverter(VX_CM_BGR8_PACKED, VX_CONVERTER_BEST | VX_CONVERTER_NORMAL); // no single converter
    EXPECT_EQ(list.Find(VX_CM_BGR8_PACKED).current, VX_CONVERTER_NORMAL);
    list.SelectConverter(VX_COLOR_MODE_ALL, VX_CONVERTER_BEST);
    EXPECT_EQ(list.Find(VX_CM_BGR8_PACKED).current, VX_CONVERTER_BEST);
    EXPECT_EQ(list.Find(VX_CM_BGR565_PACKED).current, VX_CONVERTER_NORMAL); // this mode offers nothing else
}

TEST(Formats, NamesAndCodesOfTheSdk)
{
    using enum PixelType;
    EXPECT_EQ(PixelTypeFromPixelFormat(0x01080009), Raw8);
    EXPECT_EQ(PixelTypeFromPixelFormat(0x0110000D), BayerRG10);
    EXPECT_EQ(PixelTypeFromPixelFormat(0), Invalid);
    EXPECT_EQ(PixelFormatFromPixelType(Raw10), 0x0110000DU);
    EXPECT_EQ(PixelFormatFromPixelType(Mono16), 0U);

    const std::string names[] = {"BayerGB12g24ORVO", "RGBa10", "Raw8", "Mono16", ""};
    EXPECT_EQ(GetPixelTypeMask(names), Find(BayerRG12)->Mask() | Find(Raw12)->Mask() | Find(RGB10)->Mask());
    EXPECT_EQ(PixelFormatNameOf(Raw10, false), "Mono10");
    EXPECT_EQ(PixelFormatNameOf(Raw10, true), "BayerRG10");
    EXPECT_EQ(PixelFormatNameOf(Mono8, true), "Mono8");
    EXPECT_EQ(PixelFormatNameOf(BayerRG8, false), "");
}
