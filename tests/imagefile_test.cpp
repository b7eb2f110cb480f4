// Image files: what is written comes back, and nothing that a file holds does harm.
#include "device/capture/files/imagefile.h"
#include "formats/component.h"
#include <algorithm>
#include <array>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <span>

namespace {

using imagefile::Type;
namespace fs = std::filesystem;

// Saves images that Sample builds in its own memory, loads the files again and compares pixels,
// colour order or error codes. Save gets the type as an argument and writes to one path without a
// suffix; Load returns a picture, checked against the image it is meant for, and CopyTo puts its
// pixels there. A second form of Load takes the type instead of an image. The folder is made
// before each test and removed after it, so a check that no file exists has to come before a
// test's first successful save.
struct ImageFile : testing::Test {
    fs::path folder = fs::path(testing::TempDir()) / ("vexo" + std::to_string(::getpid()));
    fs::path file = folder / "picture";
    ImageFile() { fs::create_directories(folder); }
    ~ImageFile() override { fs::remove_all(folder); }
};

// An image with a gap behind each line, as an application's own memory can have it.
struct Sample {
    Image image;
    // image.pixels points into this vector, so it must not grow after construction, and a copy of
    // the Sample would still point to the pixels of the first.
    std::vector<uint8_t> memory;
    Sample(int bits, std::optional<uint32_t> mode, int width = 5, int height = 4)
    {
        image.width = width;
        image.height = height;
        image.bitsPerPixel = bits;
        // Bits are rounded up to whole bytes: 5 pixels of 15 bits take 5 * 2 = 10, and with the
        // gap of 3 a line has 13.
        image.pitch = size_t(width) * ((bits + 7) / 8) + 3;
        image.bytes = image.pitch * height;
        image.frame.colorMode = mode;
        // The gap keeps its 99s, so a comparison of whole memories also finds a load that writes
        // between the lines.
        memory.resize(image.bytes, 99);
        image.pixels = memory.data();
    }
    Sample &Fill()
    {
        // The default seed gives the same pixels on each run, so a failure can be repeated.
        std::mt19937 random;
        for (int y = 0; y < image.height; y++)
            std::generate_n(&memory[y * image.pitch], image.pitch - 3, random);
        return *this;
    }
    void InvertAlpha()
    {
        for (int y = 0; y < image.height; y++)
            for (int x = 0; x < image.width; x++) memory[y * image.pitch + 4 * x + 3] ^= 255;
    }
};

std::vector<uint8_t> Bytes(const fs::path &path)
{
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator(in), {}};
}

void Write(const fs::path &path, std::span<const uint8_t> bytes)
{
    fs::remove(path); // to replace its content takes longer
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char *>(bytes.data()), bytes.size());
}

} // namespace

TEST_F(ImageFile, GivesBackWhatWasSaved)
{
    const struct {
        Type type;
        int bits;
        std::optional<uint32_t> mode;
    } cases[] = {
        {Type::Bmp, 8, VX_CM_MONO8},
        {Type::Bmp, 8, {}},
        {Type::Bmp, 15, VX_CM_BGR5_PACKED},
        {Type::Bmp, 16, VX_CM_BGR565_PACKED},
        {Type::Bmp, 16, {}},
        {Type::Bmp, 24, VX_CM_BGR8_PACKED},
        {Type::Bmp, 24, VX_CM_RGB8_PACKED},
        {Type::Bmp, 32, VX_CM_BGRA8_PACKED},
        {Type::Bmp, 32, VX_CM_RGBA8_PACKED},
        {Type::Bmp, 32, {}},
        {Type::Png, 8, VX_CM_SENSOR_RAW8},
        {Type::Png, 8, {}},
        {Type::Png, 24, VX_CM_BGR8_PACKED},
        {Type::Png, 24, VX_CM_RGB8_PACKED},
        {Type::Png, 24, {}},
        {Type::Png, 32, VX_CM_BGRA8_PACKED},
        {Type::Png, 32, VX_CM_RGBA8_PACKED},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(testing::Message() << int(c.type) << ' ' << c.bits << ' ' << c.mode.value_or(-1));
        Sample saved(c.bits, c.mode), loaded(c.bits, c.mode);
        saved.Fill();
        imagefile::Save(saved.image, c.type, file);
        const auto picture = imagefile::Load(file, loaded.image);
        picture.CopyTo(loaded.image);
        if (c.type == Type::Png && c.bits == 32) loaded.InvertAlpha(); // the file holds the inverted alpha
        EXPECT_EQ(loaded.memory, saved.memory);
        EXPECT_EQ(loaded.image.frame.colorMode.value_or(99) & VX_CM_RGB_ORDER,
                  c.mode.value_or(0) & VX_CM_RGB_ORDER);
        EXPECT_EQ(imagefile::Load(file, c.type).bitsPerPixel, c.bits);
    }
}

// What a file can't hold as it is becomes bytes, or wide samples in a PNG.
TEST_F(ImageFile, ConvertsDeepAndPackedPixels)
{
    // Deep samples keep their top eight bits: MONO12 0x0A34 >> 4 = 0xA3, and BGR10 0x200003FF has
    // blue 0x3FF, read as 255, and red 0x200, read as 128. Narrow ones are shifted up: a blue of
    // 31 in five bits becomes 31 << 3 = 0xF8 and not 255.
    const struct {
        Type type;
        uint32_t mode;
        int bits;
        std::vector<uint8_t> pixel;
        std::vector<uint8_t> read; // blue, green, red
    } cases[] = {
        {Type::Png, VX_CM_BGR565_PACKED, 16, {0x1F, 0xF8}, {0xF8, 0, 0xF8}},
        {Type::Png, VX_CM_BGR5_PACKED, 16, {0xE0, 0x03}, {0, 0xF8, 0}},
        {Type::Png, VX_CM_MONO12, 12, {0x34, 0x0A}, {0xA3, 0xA3, 0xA3}},
        {Type::Png, VX_CM_MONO16, 16, {0x34, 0x0A}, {0x0A, 0x0A, 0x0A}},
        {Type::Png, VX_CM_BGR10_PACKED, 32, {0xFF, 0x03, 0, 0x20}, {255, 0, 128}},
        {Type::Png, VX_CM_RGB10_PACKED, 32, {0xFF, 0x03, 0, 0x20}, {128, 0, 255}},
        {Type::Png, VX_CM_BGR12_UNPACKED, 48, {0x80, 0x01, 0, 0x08, 0xF0, 0x0F}, {0x18, 0x80, 0xFF}},
        {Type::Png, VX_CM_CBYCRY_PACKED, 16, {127, 60, 127, 60}, {60, 60, 60}},
        {Type::Bmp, VX_CM_UYVY_PACKED, 16, {128, 116, 128, 116}, {116, 116, 116}},
        {Type::Jpeg, VX_CM_BGRA8_PACKED, 32, {10, 20, 30, 40}, {10, 20, 30}},
        {Type::Jpeg, VX_CM_BGR565_PACKED, 16, {0x1F, 0xF8}, {0xF8, 0, 0xF8}},
        {Type::Jpeg, VX_CM_RGB8_PACKED, 24, {30, 20, 10}, {10, 20, 30}},
        {Type::Jpeg, VX_CM_RGBA8_PACKED, 32, {30, 20, 10, 40}, {10, 20, 30}},
        {Type::Jpeg, VX_CM_RGB10_PACKED, 32, {0xFF, 0x03, 0, 0x20}, {128, 0, 255}},
        {Type::Bmp, VX_CM_RGB8_PACKED, 24, {30, 20, 10}, {10, 20, 30}},
        {Type::Jpeg, VX_CM_MONO12, 12, {0x34, 0x0A}, {0xA3, 0xA3, 0xA3}},
        {Type::Jpeg, VX_CM_BGR10_UNPACKED, 48, {0x80, 0x01, 0, 0x02, 0xFF, 0x03}, {0x60, 0x80, 0xFF}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(testing::Message() << int(c.type) << ' ' << c.mode);
        Sample saved(c.bits, c.mode, 3, 1), loaded(24, {}, 3, 1);
        // The bytes of pixel repeat along the line of three pixels. The YUV entries have four
        // bytes for two pixels, so the third pixel takes their first half again.
        for (size_t i = 0; i < saved.image.pitch - 3; i++) saved.memory[i] = c.pixel[i % c.pixel.size()];
        imagefile::Save(saved.image, c.type, file, 100);
        imagefile::Load(file, loaded.image).CopyTo(loaded.image);
        // JPEG loses detail even at quality 100 and may be off by 3; the other types have to match
        // exactly.
        for (size_t i = 0; i < 9; i++)
            EXPECT_NEAR(loaded.memory[i], c.read[i % 3], c.type == Type::Jpeg ? 3 : 0) << i;
    }
}

// Whatever has red, green and blue shows the same colours in every file that takes it, and after loading.
TEST_F(ImageFile, KeepsTheColorsOfEveryMode)
{
    const std::array<uint8_t, 3> colors{0x40, 0x80, 0xC0}; // five bits hold them, too
    // color counts 0 blue, 1 green, 2 red. Modes with the RGB order bit store them the other way
    // round, so 2 - color finds the same colour there.
    const auto componentOf = [](uint32_t mode, int color) {
        return formats::Component(formats::LayoutOf(mode), mode & VX_CM_RGB_ORDER ? 2 - color : color);
    };
    const auto expectColors = [&](const uint8_t *pixel, uint32_t mode) {
        for (int i = 0; i < 3; i++) EXPECT_NEAR(componentOf(mode, i).ByteOf(pixel), colors[i], 3) << i;
    };
    for (const formats::ColorMode &mode : formats::ColorModes()) {
        if (mode.layout.family != formats::PixelLayout::Color || mode.layout.raw || !mode.name) continue;
        if (mode.layout.Bytes() == 1) continue; // too few bits
        for (const Type type : {Type::Bmp, Type::Png, Type::Jpeg}) {
            SCOPED_TRACE(testing::Message() << mode.name << ' ' << int(type));
            Sample saved(formats::ColorModeBitsPerPixel(mode.number), mode.number, 1, 1);
            std::ranges::fill(saved.memory, 0);
            for (int i = 0; i < 3; i++) {
                const formats::Component to = componentOf(mode.number, i);
                uint32_t element = 0;
                std::memcpy(&element, &saved.memory[to.offset], to.bytes);
                // Scales the colour to the width of the component and moves it to its place: 0x80
                // in five bits is 0x80 << 5 >> 8 = 0x10. Packed components share bytes, so the
                // element is read, completed with OR and written back, which needs the memory
                // zeroed above. The copies use the low bytes of element, which come first on a
                // little-endian machine.
                element |= colors[i] << to.bits >> 8 << to.shift;
                std::memcpy(&saved.memory[to.offset], &element, to.bytes);
            }
            // A type that can't take the mode is skipped here and doesn't fail the test.
            if (!Attempt([&] { imagefile::Save(saved.image, type, file, 100); })) continue;
            int loads = 0;
            for (const uint32_t into :
                 std::initializer_list<uint32_t>{mode.number, VX_CM_BGR8_PACKED, VX_CM_RGB8_PACKED,
                                                 VX_CM_BGRA8_PACKED, VX_CM_RGBA8_PACKED}) {
                Sample loaded(formats::ColorModeBitsPerPixel(into), into, 1, 1);
                const auto load = [&] { imagefile::Load(file, loaded.image).CopyTo(loaded.image); };
                if (!Attempt(load)) continue; // a file isn't brought to another depth
                expectColors(loaded.memory.data(), *loaded.image.frame.colorMode);
                loads++;
            }
            // Refused loads are skipped as well, so without this check a file that nothing can
            // load would pass unnoticed.
            EXPECT_GE(loads, 1);
        }
    }
}

TEST_F(ImageFile, WritesWhatTheDriverSentForCompressedImages)
{
    Sample sample(24, VX_CM_JPEG);
    // For compressed images, interfaceWord counts the bytes that are valid: 10 of the 72 in memory
    // go to the file.
    sample.Fill().image.frame.interfaceWord = 10;
    imagefile::Save(sample.image, Type::Jpeg, file);
    EXPECT_EQ(Bytes(file), std::vector(sample.memory.begin(), sample.memory.begin() + 10));
    // More than the memory holds: the count is limited to its (5 * 3 + 3) * 4 = 72 bytes.
    sample.image.frame.interfaceWord = 1000;
    imagefile::Save(sample.image, Type::Jpeg, file);
    EXPECT_EQ(Bytes(file), sample.memory);
    // A raw file has 120 bytes in front of the memory, here 120 + 72 = 192 in all.
    imagefile::Save(sample.image, Type::Raw, file);
    EXPECT_EQ(Bytes(file).size(), 120 + sample.memory.size());
}

// Programs read raw files by the places that vexo.h names.
TEST_F(ImageFile, DescribesARawPictureInFrontOfIt)
{
    Sample sample(32, {}, 5, 3);
    sample.image.frame.deviceTime = 7;
    sample.image.frame.frameNumber = 9;
    imagefile::Save(sample.image, Type::Raw, file);
    std::array<uint32_t, 30> words;
    std::memcpy(&words, Bytes(file).data(), sizeof words);
    // Turns a byte offset into the index of its word: place 28 is word 7, which holds the pitch of
    // 5 * 4 + 3 = 23.
    const auto at = [&](size_t place) { return words[place / sizeof(uint32_t)]; };
    EXPECT_EQ((std::array{at(12), at(16), at(20), at(28), at(40), at(56)}),
              (std::array{5U, 3U, 32U, 23U, 7U, 9U}));
}

TEST_F(ImageFile, RefusesWhatDoesNotFit)
{
    // Also checks that a refused save leaves no file behind. It can only be used before the loop
    // below, whose saves succeed and leave one.
    const auto save = [&](int bits, std::optional<uint32_t> mode, Type type, uint32_t quality = 0) {
        const int code = CodeOf([&] { imagefile::Save(Sample(bits, mode).image, type, file, quality); });
        EXPECT_FALSE(fs::exists(file));
        return code;
    };
    EXPECT_EQ(save(24, VX_CM_BGR8_PACKED, Type::Jpeg, 101), error::invalidParameter);
    EXPECT_EQ(save(24, VX_CM_JPEG, Type::Bmp), error::invalidParameter);
    EXPECT_EQ(save(16, VX_CM_MONO12, Type::Bmp), error::invalidParameter);
    EXPECT_EQ(save(24, VX_CM_RGB8_PLANAR, Type::Png), error::invalidParameter);
    EXPECT_EQ(save(8, VX_CM_BGRA8_PACKED, Type::Bmp),
              error::invalidParameter); // the memory is too small for its colour mode
    EXPECT_EQ(save(32, {}, Type::Png), error::notSupported);

    for (const Type type : {Type::Bmp, Type::Jpeg, Type::Png}) {
        // The file is 5 by 4. A target that is narrower or lower is refused, while 6 by 6 takes
        // it.
        imagefile::Save(Sample(24, 1).image, type, file);
        const auto load = [&](const Sample &sample) {
            return CodeOf([&] { imagefile::Load(file, sample.image); });
        };
        EXPECT_EQ(load({24, 1, 4, 4}), error::imageTooLarge);
        EXPECT_EQ(load({24, 1, 5, 3}), error::imageTooLarge);
        EXPECT_EQ(load({24, 1, 6, 6}), error::none);
        EXPECT_EQ(load({24, 30, 6, 6}), error::invalidParameter);
        EXPECT_EQ(load({16, 2, 6, 6}), error::notSupported);
        EXPECT_EQ(load({20, {}, 6, 6}), type == Type::Bmp ? error::none : error::notSupported);
    }
    // The loop ended with a PNG, so the same file is no valid BMP.
    EXPECT_EQ(CodeOf([&] { imagefile::Load(file, Type::Bmp); }), error::invalidImageFile);
    EXPECT_EQ(CodeOf([&] { imagefile::Load(file, Type::Raw); }), error::notSupported);
    EXPECT_EQ(CodeOf([&] { imagefile::Load(folder / "none", Type::Png); }), error::ioRequestFailed);
}

TEST_F(ImageFile, NoticesMissingBytes)
{
    for (const Type type : {Type::Bmp, Type::Jpeg, Type::Png}) {
        Sample sample(24, 1, 8, 8);
        imagefile::Save(sample.Fill().image, type, file);
        const auto whole = Bytes(file);
        // Tries each length up to 16 and then steps that grow with the size, 18 after 16, so long
        // files need fewer rounds. Length 0, an empty file, has to be noticed, too.
        for (size_t size = 0; size < whole.size(); size += 1 + size / 16) {
            Write(file, std::span(whole).first(size));
            EXPECT_EQ(CodeOf([&] { imagefile::Load(file, sample.image); }), error::invalidImageFile)
                << int(type) << ' ' << size;
        }
    }
}
