// JPEG pictures: what a camera or a file sends, in each layout that it is decoded to.
#include "core/errors.h"
#include "core/jpeg.h"
#include <cstdlib>
#include <gtest/gtest.h>
#include <vector>

namespace {

using jpeg::Layout;

// A picture of one colour.
std::vector<uint8_t> Compress(int width, int height, Layout layout, std::vector<uint8_t> pixel)
{
    std::vector<uint8_t> pixels;
    for (int i = 0; i < width * height; i++) pixels.insert(pixels.end(), pixel.begin(), pixel.end());
    char *data = nullptr;
    size_t size = 0;
    // The stream allocates the buffer itself. data and size can be relied on once the file is
    // closed, and the buffer is the caller's to free, so its bytes are copied in between.
    std::FILE *file = ::open_memstream(&data, &size);
    jpeg::Write(file, pixels.data(), width * pixel.size(), width, height, layout, 100);
    std::fclose(file);
    std::vector<uint8_t> bytes(data, data + size);
    std::free(data);
    return bytes;
}

} // namespace

TEST(Jpeg, DecodesToEveryLayout)
{
    // Blue 200, green 100 and red 50 give Y = 0.299 * 50 + 0.587 * 100 + 0.114 * 200 = 96.45, so
    // 96.
    const auto color = Compress(5, 3, Layout::Bgr, {200, 100, 50}), grey = Compress(5, 3, Layout::Grey, {80});
    // Y, Cb and Cr of that colour
    const uint8_t y = 96, cb = 186, cr = 95, old = 7;
    const struct {
        const std::vector<uint8_t> &picture;
        Layout layout;
        std::vector<uint8_t> line;
    } cases[] = {
        {grey, Layout::Grey, {80, 80, 80, 80, 80}},
        {grey, Layout::Bgr, std::vector<uint8_t>(15, 80)},
        {color, Layout::Bgra, {200, 100, 50,  255, 200, 100, 50,  255, 200, 100,
                               50,  255, 200, 100, 50,  255, 200, 100, 50,  255}},
        {color, Layout::CbYCrY, {cb, y, cr, y, cb, y, cr, y, cb, y}},
    };
    for (const auto &c : cases) {
        // Two bytes more than a line needs: the gap has to keep its old value, which shows a
        // decoder that writes past a line.
        const size_t pitch = c.line.size() + 2;
        std::vector<uint8_t> target(3 * pitch, old);
        // The last line may end without its gap, so 3 * pitch - 2 bytes are just enough, and one
        // byte less is refused below.
        const auto header =
            jpeg::Read(std::span(c.picture), c.layout, std::span(target).first(3 * pitch - 2), pitch);
        EXPECT_EQ(header.width * 10 + header.height, 53);
        for (size_t i = 0; i < target.size(); i++)
            EXPECT_NEAR(target[i], i % pitch < c.line.size() ? c.line[i % pitch] : old, 1)
                << int(c.layout) << ' ' << i;
        EXPECT_EQ(CodeOf([&] {
                      jpeg::Read(std::span(c.picture), c.layout, std::span(target).first(3 * pitch - 3),
                                 pitch);
                  }),
                  error::imageTooLarge);
    }
}

TEST(Jpeg, RefusesDamagedPictures)
{
    const auto whole = Compress(64, 64, Layout::Bgr, {1, 2, 3});
    std::vector<uint8_t> target(3 * 64 * 64);
    // Begins with no bytes at all; a picture cut off at each of these sizes has to be refused, not
    // decoded in part.
    for (size_t size = 0; size < whole.size(); size += 7)
        EXPECT_EQ(CodeOf([&] { jpeg::Read(std::span(whole).first(size), Layout::Bgr, target, 3 * 64); }),
                  error::invalidImageFile)
            << size;
    // Grey decodes to colour above, but colour does not decode to grey.
    EXPECT_EQ(CodeOf([&] { jpeg::Read(std::span(whole), Layout::Grey, target, 64); }), error::notSupported);
}
