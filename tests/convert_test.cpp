// Raw frames become pictures: formats, geometry, colours and edges.
#include "core/errors.h"
#include "core/jpeg.h"
#include "device/renderer/engine.h"
#include "vexo.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <numeric>
#include <random>

using namespace formats;
using namespace renderer;

namespace {

// A conversion between two exactly sized buffers.
template <class Sample, class Pixel> struct Conversion {
    // target gets the elements that the colour mode needs: 4 x 2 pixels of 6 bytes are 48 bytes,
    // or 24 words. image keeps pointers into source and target, so a copied Conversion would still
    // point at the buffers of the first.
    Conversion(int width, int height, std::vector<Sample> from, PixelType type, uint32_t colorMode,
               ColorKind color = ColorKind::Bayer)
        : source(std::move(from)),
          target(size_t(width) * height * LayoutOf(colorMode).Bytes() / sizeof(Pixel))
    {
        // A short list is filled up with its last sample, so {200} makes a flat 2 x 2 frame; it
        // must hold at least one. This comes before data() is taken, as resizing can move the
        // samples.
        source.resize(size_t(width) * height, source.back());
        image.source = reinterpret_cast<const uint8_t *>(source.data());
        image.sourceBytes = source.size() * sizeof(Sample);
        image.sourcePitch = width * sizeof(Sample);
        image.pixelType = type;
        image.sensorColor = color;
        // Both offsets are even, so a Bayer pattern, which repeats every two pixels, starts with
        // the same colour as at the origin.
        image.area = RectOf(8, 4, width, height);
        image.target = reinterpret_cast<uint8_t *>(target.data());
        image.targetBytes = target.size() * sizeof(Pixel);
        image.targetWidth = width;
        image.targetHeight = height;
        image.targetPitch = width * LayoutOf(colorMode).Bytes();
        image.targetBitsPerPixel = 8 * LayoutOf(colorMode).Bytes();
        image.colorMode = colorMode;
    }
    const std::vector<Pixel> &Run(CEngine &engine, uint32_t flags = 0)
    {
        engine.ConvertImage(image, flags);
        return target;
    }
    std::vector<Sample> source;
    std::vector<Pixel> target;
    ImageDescriptor image;
};
using Bytes = std::vector<uint8_t>;
using Words = std::vector<uint16_t>;

// Settings stay in the engine from one conversion to the next within a test; another test starts
// with a new engine.
class Engine : public testing::Test {
protected:
    CEngine engine;
};

} // namespace

TEST_F(Engine, InterpolatesColors)
{
    Conversion<uint16_t, uint16_t> frame(4, 2, {16, 32, 48, 64, 80, 96, 112, 128}, PixelType::BayerRG12,
                                         VX_CM_RGB12_UNPACKED);
    const Words line = {24, 56, 96, 40, 72, 104, 48, 88, 120, 48, 64, 128};
    Words expected = line;
    expected.insert(expected.end(), line.begin(), line.end());
    EXPECT_EQ(frame.Run(engine), expected);

    // Mode 2 keeps the measured sample at its own site: 16 stays red in the first pixel, 32 green
    // in the second, 96 blue in the sixth.
    engine.SetBayerConversionMode(2);
    EXPECT_EQ(frame.Run(engine), (Words{16, 48, 84,  0,  32, 68, 48, 88,  124, 32, 64, 100,
                                        44, 80, 112, 20, 56, 96, 76, 112, 152, 60, 96, 128}));
}

TEST_F(Engine, TurnsPictures)
{
    Conversion<uint8_t, uint8_t> frame(3, 2, {1, 2, 3, 4, 5, 6}, PixelType::Mono8, VX_CM_BGR8_PACKED,
                                       ColorKind::Mono);
    frame.image.mirror = true;
    EXPECT_EQ(frame.Run(engine), (Bytes{3, 3, 3, 2, 2, 2, 1, 1, 1, 6, 6, 6, 5, 5, 5, 4, 4, 4}));
    frame.image.flip = true;
    EXPECT_EQ(frame.Run(engine), (Bytes{6, 6, 6, 5, 5, 5, 4, 4, 4, 3, 3, 3, 2, 2, 2, 1, 1, 1}));

    // In memory the little-endian words are the bytes 10, 20 up to 80: two groups of Cb, Y, Cr, Y.
    // Mirroring swaps the groups and the two Y inside each, but leaves Cb and Cr in their places,
    // since both pixels share them.
    Conversion<uint16_t, uint8_t> pairs(4, 1, {0x2010, 0x4030, 0x6050, 0x8070}, PixelType::YCbCr422_8,
                                        VX_CM_CBYCRY_PACKED, ColorKind::YCbCr);
    pairs.image.mirror = true;
    EXPECT_EQ(pairs.Run(engine), (Bytes{0x50, 0x80, 0x70, 0x60, 0x10, 0x40, 0x30, 0x20}));
    pairs.image.colorMode = VX_CM_UYVY_MONO_PACKED;
    EXPECT_EQ(pairs.Run(engine), (Bytes{128, 0x80, 128, 0x60, 128, 0x40, 128, 0x20}));
}

TEST_F(Engine, NarrowsMonoSamplesIntoEveryColor)
{
    Words ramp(75 * 3);
    // The low four bits are set to tell cutting off from rounding: sample 2 is 47, which must
    // become 2, not 3. The last, 3599, still fits in 12 bits.
    for (size_t i = 0; i < ramp.size(); i++) ramp[i] = static_cast<uint16_t>(16 * i + 15);
    for (const uint32_t colorMode : {VX_CM_MONO8, VX_CM_BGR8_PACKED, VX_CM_BGRA8_PACKED}) {
        Conversion<uint16_t, uint8_t> frame(75, 3, ramp, PixelType::Mono12, colorMode, ColorKind::Mono);
        // The fill shows that the fourth byte of a BGRA pixel is really written as 0.
        std::ranges::fill(frame.target, 0xA5);
        const size_t bytes = LayoutOf(colorMode).Bytes();
        Bytes expected(frame.target.size());
        for (size_t i = 0; i < expected.size(); i++)
            expected[i] = static_cast<uint8_t>(i % bytes == 3 ? 0 : i / bytes);
        EXPECT_EQ(frame.Run(engine), expected) << colorMode;
    }
}

TEST_F(Engine, RepairsFrames)
{
    // The bytes move up one place and the last drops out. The gap takes 20, which now lies two
    // places on and so has the same colour in a Bayer line.
    Conversion<uint8_t, uint8_t> shifted(4, 1, {10, 20, 30, 40}, PixelType::Raw8, VX_CM_SENSOR_RAW8);
    shifted.image.firstByteMissing = true;
    EXPECT_EQ(shifted.Run(engine), (Bytes{20, 10, 20, 30}));

    // Three 10-bit samples share a word, lowest bits first, so 7 pixels take three words. The
    // constructor counts one word per pixel, 28 bytes, hence the 12 set by hand.
    Conversion<uint32_t, uint16_t> packed(7, 1, {1 | 2 << 10 | 3 << 20, 4 | 5 << 10 | 6 << 20, 7},
                                          PixelType::Raw10p32, VX_CM_MONO10, ColorKind::Mono);
    packed.image.sourceBytes = 12;
    EXPECT_EQ(packed.Run(engine), (Words{1, 2, 3, 4, 5, 6, 7}));

    engine.SetSoftwareColorGains(2, 1, 1);
    // Red is the first site: 200 * 2 is limited to 255. The flag leaves the gains out for one
    // call, and source must be unchanged after both.
    Conversion<uint8_t, uint8_t> gains(2, 2, {200}, PixelType::BayerRG8, VX_CM_SENSOR_RAW8);
    EXPECT_EQ(gains.Run(engine), (Bytes{255, 200, 200, 200}));
    EXPECT_EQ(gains.Run(engine, conversionflags::noSoftwareGains), (Bytes{200, 200, 200, 200}));
    EXPECT_EQ(gains.source, (Bytes{200, 200, 200, 200}));
}

TEST_F(Engine, LeavesJpegFramesAsTheyAreOrDecodesThem)
{
    std::FILE *file = std::tmpfile();
    // A flat picture comes through the lossy compression unchanged, so the decoded pixels can be
    // compared exactly.
    Bytes pixels(3 * 64 * 64, 90);
    jpeg::Write(file, pixels.data(), 3 * 64, 64, 64, jpeg::Layout::Bgr, 95);
    Bytes data(std::ftell(file));
    std::rewind(file);
    ASSERT_EQ(std::fread(data.data(), 1, data.size(), file), data.size());
    std::fclose(file);

    Conversion<uint8_t, uint8_t> frame(64, 64, {0}, PixelType::JPEG, VX_CM_BGR8_PACKED, ColorKind::YCbCr);
    frame.image.source = data.data();
    frame.image.sourceBytes = data.size();
    EXPECT_EQ(frame.Run(engine), pixels);
    frame.image.colorMode = VX_CM_JPEG;
    frame.Run(engine);
    EXPECT_TRUE(std::ranges::equal(data, std::span(frame.target).first(data.size())));

    // A picture of another size than the area stays inside it, and leaves nothing of the last one.
    frame.image.colorMode = VX_CM_BGR8_PACKED;
    // The picture is 64 pixels wide and does not fit into 60. The area is then set back, so that
    // the last failure comes from the cut data alone.
    frame.image.area = RectOf(0, 0, 60, 64);
    EXPECT_EQ(CodeOf([&] { engine.ConvertImage(frame.image); }), error::outOfMemory);
    frame.image.area = RectOf(0, 0, 64, 64);
    Conversion<uint8_t, uint8_t> taller(64, 66, {0}, PixelType::JPEG, VX_CM_BGR8_PACKED, ColorKind::YCbCr);
    taller.image.source = data.data();
    taller.image.sourceBytes = data.size();
    // The 7s stand for an older picture. The JPEG fills 64 of the 66 lines, and the other two, 384
    // bytes, must turn to 0, the value that resize appends to pixels.
    std::ranges::fill(taller.target, 7);
    pixels.resize(3 * 64 * 66);
    EXPECT_EQ(taller.Run(engine), pixels);

    frame.image.sourceBytes--; // the end is missing
    EXPECT_EQ(CodeOf([&] { engine.ConvertImage(frame.image); }), error::cannotConvert);
}

TEST_F(Engine, ConvertsYCbCr)
{
    // One word holds both pixels: Cb, Y, Cr, Y from its low byte up. With chroma at 128 the luma
    // values 128 and 160 come out as greys, unscaled.
    Conversion<uint32_t, uint8_t> frame(2, 1, {0xA0808080}, PixelType::YCbCr422_8, VX_CM_BGR8_PACKED,
                                        ColorKind::YCbCr);
    EXPECT_EQ(frame.Run(engine), (Bytes{128, 128, 128, 160, 160, 160}));
    // Cb rises to 255: blue would be about 353 and is limited to 255, green drops to 85, and red,
    // which depends on Cr, stays.
    frame.source[0] = 0x808080FF;
    EXPECT_EQ(frame.Run(engine), (Bytes{255, 85, 128, 255, 85, 128}));
}

TEST_F(Engine, AppliesGammaAndMatrix)
{
    // 255 * sqrt(64 / 255) is 127.75, cut to 127.
    engine.SetToning({.gamma = 2});
    Conversion<uint8_t, uint8_t> mono(1, 1, {64}, PixelType::Raw8, VX_CM_MONO8, ColorKind::Mono);
    EXPECT_EQ(mono.Run(engine), Bytes{127});
    engine.SetToning({});

    constexpr Matrix exchange = {0, 0, 1, 0, 1, 0, 1, 0, 0};
    engine.SetColorCorrection(exchange);
    Bytes site(68 * 2);
    // Each 2 x 2 cell holds red 250, green 100 twice and blue 30. In BGR order that is 30, 100,
    // 250; exchanging red and blue turns it round.
    for (int x = 0; x < 68; x += 2) site[x] = 250, site[x + 1] = site[x + 68] = 100, site[x + 69] = 30;
    Conversion<uint8_t, uint8_t> frame(68, 2, site, PixelType::BayerRG8, VX_CM_BGR8_PACKED);
    const Bytes &picture = frame.Run(engine);
    for (size_t i = 0; i < picture.size(); i += 3)
        EXPECT_EQ(Bytes(&picture[i], &picture[i + 3]), (Bytes{250, 100, 30})) << i / 3;
}

TEST_F(Engine, SharpensEdges)
{
    engine.SetEdgeStrength(32);
    Bytes dot(20 * 5);
    dot[2 * 20 + 5] = 100;
    Conversion<uint8_t, uint8_t> frame(20, 5, dot, PixelType::Mono8, VX_CM_MONO8, ColorKind::Mono);
    // The frame has its own copy of dot, so dot can now become the expected picture: the point
    // grows by a quarter and its dark neighbours stay at 0.
    dot[2 * 20 + 5] = 125;
    EXPECT_EQ(frame.Run(engine), dot);

    engine.SetEdgeStrength(3);
    const struct {
        uint32_t colorMode;
        PixelType type;
        uint16_t value;
    } flat[] = {{VX_CM_MONO12, PixelType::Raw12, 4000},
                {VX_CM_MONO10, PixelType::Raw10, 1000},
                {VX_CM_BGR12_UNPACKED, PixelType::Raw12, 4000}};
    for (const auto &c : flat) { // a strength that is no power of two is rounded down, which darkens by one
        Conversion<uint16_t, uint16_t> picture(9, 5, {c.value}, c.type, c.colorMode, ColorKind::Mono);
        picture.Run(engine);
        EXPECT_EQ(picture.target[0], c.value);
        EXPECT_EQ(picture.target[picture.target.size() / 2], c.value - 1) << c.colorMode;
    }
}

// Each thread prepares the lines of its strips, and the lines next to them, in a buffer of its own.
TEST(ThreadsEngine, PreparesStripsAsAWholeFrame)
{
    constexpr int width = 401, height = 333;
    std::minstd_rand random;
    Words wide(width * height);
    Bytes narrow(wide.size());
    for (size_t i = 0; i < wide.size(); i++) {
        // narrow is worked out by hand from wide: 12 bits cut to 8, then red doubled and limited.
        // A red 2544 gives 159, then 318, so 255.
        wide[i] = random() & 4095;
        const bool red = i / width % 2 == 0 && i % width % 2 == 0;
        narrow[i] = std::min((wide[i] >> 4) * (red ? 2 : 1), 255);
    }
    for (const uint32_t colorMode : {VX_CM_BGRA8_PACKED, VX_CM_SENSOR_RAW8}) {
        Conversion<uint16_t, uint8_t> frame(width, height, wide, PixelType::BayerRG12, colorMode);
        Conversion<uint8_t, uint8_t> prepared(width, height, narrow, PixelType::BayerRG8, colorMode);
        prepared.image.parallel = false;
        CEngine engine;
        engine.SetBayerConversionMode(2);
        engine.SetEdgeStrength(4);
        prepared.Run(engine);
        // The gains are set after prepared has run, because narrow already holds the doubled red.
        engine.SetSoftwareColorGains(2, 1, 1);
        EXPECT_TRUE(frame.Run(engine) == prepared.target) << colorMode;
    }
}

// Whatever a caller asks for, nothing outside the two buffers is touched: the address sanitizer watches.
TEST_F(Engine, StaysInsideItsBuffers)
{
    std::mt19937 random(3);
    const auto any = [&](int to) { return std::uniform_int_distribution(0, to)(random); };
    int converted = 0;
    for (int round = 0; round < 20000; round++) {
        const int width = 1 + any(70), height = 1 + any(8);
        const PixelType type = static_cast<PixelType>(any(70));
        const uint32_t colorMode = any(36) | any(1) * VX_CM_RGB_ORDER | (any(9) == 0) * VX_CM_PLANAR;
        // A drawn number may have no size as a pixel type; it then gets 100 bytes and a pitch of
        // 9.
        const auto size = SizeOfImage(type, width, height);
        const size_t sourceBytes = size ? size->bytes : 100, pixel = LayoutOf(colorMode).Bytes();
        const std::unique_ptr<uint8_t[]> source(new uint8_t[sourceBytes]),
            target(new uint8_t[pixel * width * height]);
        for (size_t i = 0; i < sourceBytes; i++) source[i] = any(255);

        ImageDescriptor image{.source = source.get(),
                              .sourceBytes = sourceBytes,
                              .sourcePitch = size ? size->pitch : 9,
                              .pixelType = type,
                              .sensorColor = static_cast<ColorKind>(1 << any(2)),
                              .area = RectOf(0, 0, width, height),
                              .target = target.get(),
                              .targetBytes = pixel * width * height,
                              .targetWidth = width,
                              .targetHeight = height,
                              .targetBitsPerPixel = int(8 * pixel),
                              .targetPitch = pixel * width,
                              .colorMode = colorMode,
                              .flip = any(1) == 1,
                              .mirror = any(1) == 1,
                              .firstByteMissing = any(3) == 0,
                              .parallel = false};
        if (any(3) == 0) image.area.right += any(3) - 1; // a wrong geometry
        if (any(3) == 0) image.area.bottom += any(3) - 1;
        // The limit keeps the unsigned size from wrapping below 0.
        if (any(5) == 0) image.sourceBytes -= std::min<size_t>(sourceBytes, any(9));
        // Settings hold for 50 rounds. The matrix with -9 and 10 in one row drives results far out
        // of range on both sides.
        if (round % 50 == 0) {
            engine.SetToning({.gamma = any(1) ? 1 : 1.7});
            engine.SetColorCorrection(any(1) ? identity : Matrix{1.5, -0.3, -0.2, 0, 1, 0, -9, 0, 10});
            engine.SetBayerConversionMode(any(4));
            engine.SetEdgeStrength(any(2) * 9);
            engine.SetWhiteBalanceGains({any(2) / 2.0, 1, 1.0 + any(1)});
        }
        // A refusal is a valid outcome here. The count keeps the test from passing with an engine
        // that refuses nearly everything.
        converted += CodeOf([&] { engine.ConvertImage(image); }) == 0;
    }
    EXPECT_GT(converted, 1000);
}
