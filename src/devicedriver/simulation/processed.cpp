// What a camera module makes of its samples: colours, and of these the frame that it sends.
#include "core/jpeg.h"
#include "devicedriver/simulation/picture.h"
#include <algorithm>
#include <cstring>
#include <utility>

using formats::PixelType;

namespace simulation {
namespace {

// The same order as jpeg::Layout::Bgr, which lets Finish hand the colours to the encoder as they
// are.
enum { blue, green, red }; // in a pixel
constexpr int one = 256;   // of factors

uint8_t Limited(int value) { return static_cast<uint8_t>(value < 0 ? 0 : value > 255 ? 255 : value); }
// The weights add up to 256, so a grey pixel keeps its value exactly.
int LumaOf(int b, int g, int r) { return (29 * b + 150 * g + 77 * r) / one; }

// A line of colours from two of the mosaic, the one with red and the one with blue. Each pixel takes the cell
// that begins at it.
void Develop(const uint8_t *reds, const uint8_t *blues, int width, const Readout::Finish &finish,
             uint8_t *out)
{
    const int redGain = int(finish.red * one), blueGain = int(finish.blue * one),
              saturation = int(finish.saturation * one), sharpening = int(finish.sharpening * one);
    const int tintBlue = int(finish.tint[0] * 255), tintRed = int(finish.tint[1] * 255);
    // Green moves against the tint to keep the brightness about the same: a blue tint of 25 alone
    // gives -(29 * 25) / 150 = -4.
    const int tintGreen = -(29 * tintBlue + 77 * tintRed) / 150, turned = finish.negative ? 255 : 0;
    for (int x = 0, before = 0; x < width; x++, out += 3) {
        // Even columns hold red or the green beside blue, odd ones blue or the green beside red.
        // In a width of 8, x = 1 takes columns 1 and 2; the last, x = 7, has no right neighbour
        // and takes 7 and 6.
        const int odd = x | 1, even = x + 1 < width ? (x + 1) & ~1 : x - 1;
        const int r = Limited(reds[even] * redGain / one), b = Limited(blues[odd] * blueGain / one);
        const int g = (reds[odd] + blues[even]) / 2, luma = LumaOf(b, g, r);
        // Sharpening adds a share of the step from the left neighbour's unsharpened luma; the
        // first pixel has no neighbour and stays as it is.
        const int sharp = x ? luma + (luma - before) * sharpening / one : luma;
        before = luma;
        // Saturation scales the distance from luma, so 0 gives grey. The XOR with 255 turns a
        // value v into 255 - v, which is why it comes after the limiting.
        out[blue] = uint8_t(Limited(sharp + (b - luma) * saturation / one + tintBlue) ^ turned);
        out[green] = uint8_t(Limited(sharp + (g - luma) * saturation / one + tintGreen) ^ turned);
        out[red] = uint8_t(Limited(sharp + (r - luma) * saturation / one + tintRed) ^ turned);
    }
}

// Two pixels share their colour.
void PackYCbCr(const uint8_t *pixel, int width, uint8_t *out)
{
    for (int x = 0; x < width; x += 2, pixel += 6) {
        const uint8_t *next = pixel + 3;
        const int first = LumaOf(pixel[blue], pixel[green], pixel[red]),
                  second = LumaOf(next[blue], next[green], next[red]);
        // Averages the colour difference of both pixels around 128, the value of grey. Two pure
        // blue pixels have luma 28 and would give 128 + 131 = 259, so the limit is needed.
        const auto chroma = [&](int part, int factor) {
            return Limited(128 + (pixel[part] - first + next[part] - second) * factor / (2 * one));
        };
        *out++ = chroma(blue, 148);
        *out++ = Limited(first);
        *out++ = chroma(red, 187);
        *out++ = Limited(second);
    }
}

void PackWords(const uint8_t *pixel, int width, int greenBits, uint8_t *out)
{
    for (int x = 0; x < width; x++, pixel += 3) {
        // White becomes 0xFFFF with 6 green bits and 0x7FFF with 5, where the top bit stays clear.
        // The low byte is sent first.
        const int word =
            pixel[blue] >> 3 | pixel[green] >> (8 - greenBits) << 5 | pixel[red] >> 3 << (5 + greenBits);
        *out++ = static_cast<uint8_t>(word);
        *out++ = static_cast<uint8_t>(word >> 8);
    }
}

void PackGrey(const uint8_t *pixel, int width, uint8_t *out)
{
    for (int x = 0; x < width; x++, pixel += 3)
        out[x] = Limited(LumaOf(pixel[blue], pixel[green], pixel[red]));
}

// Keeps the samples and colours of the last frame and does the costly steps again only for what
// changed. Draw then packs the colours into the caller's buffer or copies the JPEG made from them.
class Processed final : public Picture {
public:
    Processed(std::unique_ptr<Picture> source, Imager &camera, const Format &format)
        : source(std::move(source)), camera(camera), format(format), width(size_t(format.width)),
          samples(width * format.height), colors(3 * samples.size()), line(format.pitch)
    {
    }

    void Draw(uint8_t *pixels, uint32_t frame) override
    {
        // The exchange returns the old settings, and the comparison then sees the new ones in
        // finish. On the first call finish is empty, which counts as a change, so every line is
        // developed once.
        const bool changed = std::exchange(finish, camera.GetReadout().finish) != finish;
        if (changed || !source->IsStill()) Finish(frame, changed);
        if (format.type != PixelType::JPEG) return SendLines(pixels);
        std::copy_n(encoded.begin(), bytes, pixels);
    }
    size_t CompressedBytes() const override { return bytes; }

private:
    void Finish(uint32_t frame, bool changed)
    {
        before = samples;
        source->Draw(samples.data(), frame);
        for (int y = 0; y < format.height; y++) {
            // The same choice as for columns in Develop: red lies in even lines, blue in odd ones.
            // The two lines are always neighbours, so one comparison of 2 * width bytes from the
            // upper one covers both.
            const size_t odd = (y | 1) * width, even = (y + 1 < format.height ? (y + 1) & ~1 : y - 1) * width;
            const size_t first = std::min(odd, even);
            if (changed ||
                std::memcmp(&samples[first], &before[first], 2 * width) != 0) // most lines are as before
                Develop(&samples[even], &samples[odd], format.width, *finish, &colors[3 * y * width]);
        }
        if (format.type != PixelType::JPEG) return;
        encoded.resize(format.pitch * format.height);
        bytes = jpeg::Write(encoded, colors.data(), 3 * width, format.width, format.height, jpeg::Layout::Bgr,
                            finish->quality);
    }

    void SendLines(uint8_t *pixels)
    {
        for (int y = 0; y < format.height; y++) {
            const uint8_t *from = &colors[3 * y * width];
            if (format.type == PixelType::YCbCr422_8)
                PackYCbCr(from, format.width, line.data());
            else if (format.type == PixelType::Mono8)
                PackGrey(from, format.width, line.data());
            else if (IsProcessed(format.type))
                PackWords(from, format.width, format.type == PixelType::BGR565p ? 6 : 5, line.data());
            else
                std::copy_n(&samples[y * width], width, line.begin());
            // The copy skips the first firstByteMissing bytes and so shifts the line towards its
            // start. Bytes that the packing leaves unused are still 0 from the constructor.
            std::copy(line.begin() + camera.model.firstByteMissing, line.end(), pixels + y * format.pitch);
        }
    }

    const std::unique_ptr<Picture> source;
    Imager &camera;
    const Format format;
    // Must stay declared before the buffers, as members are initialised in this order and the
    // constructor sizes them by it.
    const size_t width;
    std::optional<Readout::Finish> finish;
    std::vector<uint8_t> samples, before, colors, line, encoded;
    size_t bytes = 0;
};

} // namespace

bool IsProcessed(PixelType type)
{
    using enum PixelType;
    return type == JPEG || type == YCbCr422_8 || type == BGR555p16 || type == BGR565p;
}

std::unique_ptr<Picture> MakeProcessedPicture(Imager &camera, const Format &format)
{
    // Cells of the mosaic and pairs in PackYCbCr need even sizes; Develop and PackYCbCr would
    // reach outside their lines with odd ones.
    if (format.depth != 8 || format.width % 2 || format.height % 2) return nullptr;
    Format mosaic = format;
    // Without padding the lines lie end to end, which the offsets and the two-line comparison in
    // Finish rely on.
    mosaic.pitch = format.width;
    auto samples = MakeBarePicture(camera, mosaic);
    return samples ? std::make_unique<Processed>(std::move(samples), camera, format) : nullptr;
}

} // namespace simulation
