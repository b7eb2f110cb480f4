/*
 * Turns a capture configuration into the format of a frame, and builds the picture that draws it.
 * A configuration that can't be simulated gives no format, so the drawing code can rely on sizes
 * and pitch that fit the buffer. Raw pictures are wrapped in layers, each working on what the one
 * before it has drawn.
 */
#include "devicedriver/simulation/picture.h"
#include "devicedriver/simulation/camera.h"
#include <bit>

namespace simulation {
namespace {

// The significant bits of a sample; 0: simulated cameras don't send this pixel type.
int DepthOf(formats::PixelType type)
{
    if (IsProcessed(type)) return 8;
    const formats::PixelTypeInfo *row = formats::Find(type);
    // Only types that store each pixel on its own are taken, since the drawing code writes whole
    // samples.
    if (!row || row->groupPixels != 1) return 0;
    const formats::PixelLayout &sample = formats::LayoutOf(row->colorMode);
    return sample.family == formats::PixelLayout::Grey ? sample.bits[0] : 0;
}

} // namespace

std::optional<Format> FormatOf(const devicedriver::CaptureConfiguration &configuration)
{
    const devicedriver::ImageGeometry &geometry = configuration.geometry;
    constexpr uint32_t largest = 0x8000; // of any sensor, and far from any overflow
    const auto type = static_cast<formats::PixelType>(geometry.pixelType);
    const int depth = DepthOf(type);
    if (!depth || !geometry.width || !geometry.height || geometry.width > largest ||
        geometry.height > largest || geometry.left > largest || geometry.top > largest)
        return {};
    // The highest bit set decides: 0 and 1 give 1, 2 gives 2, 8 gives 4. The added 1 makes an
    // empty word mean no reduction.
    const auto factorOf = [](const devicedriver::Factor &word) { // bit f - 1: factor f
        return static_cast<int>(std::bit_width(word.factor | 1));
    };
    const Format format{static_cast<int>(geometry.width),
                        static_cast<int>(geometry.height),
                        static_cast<int>(geometry.left),
                        static_cast<int>(geometry.top),
                        geometry.pitch,
                        depth,
                        factorOf(geometry.subsamplingX) * factorOf(geometry.binningX),
                        factorOf(geometry.subsamplingY) * factorOf(geometry.binningY),
                        type};
    // Rows are written as arrays of one or two bytes per sample, so the pitch must hold a row and
    // be a multiple of the sample size. The whole frame and its trailer of 4-byte words must fit
    // the image; 64 bits keep the product from overflowing.
    if (format.pitch < size_t(format.width) * formats::Find(type)->groupBytes ||
        format.pitch % format.SampleBytes() ||
        uint64_t(format.pitch) * format.height + 4 * uint64_t(configuration.trailerWords) >
            geometry.imageBytes)
        return {};
    return format;
}

std::unique_ptr<Picture> MakePicture(Camera &camera, const Format &format)
{
    // The chip decides first; only then is a processed type refused for a chip that sends raw
    // samples.
    if (camera.MakesColors()) return MakeProcessedPicture(camera, format);
    if (IsProcessed(format.type)) return nullptr;
    if (auto picture = MakeBarePicture(camera, format))
        return Retouched(WithDefects(WithColumnNoise(std::move(picture), camera, format), camera, format),
                         camera, format);
    ReportProblem("[" + camera.settings.section + "]: Picture = file:" + camera.settings.file +
                  ": there is no whole frame in it");
    return nullptr;
}

} // namespace simulation
