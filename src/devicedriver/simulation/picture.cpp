#include "devicedriver/simulation/picture.h"
#include "devicedriver/simulation/camera.h"
#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>

namespace simulation {
namespace {

// One value everywhere.
template <class Sample> class Flat final : public Picture {
public:
    Flat(const Format &format, uint32_t level)
        : format(format), level(static_cast<Sample>(std::min(level, format.Largest())))
    {
    }
    void Draw(uint8_t *pixels, uint32_t) override
    {
        for (int y = 0; y < format.height; y++)
            std::fill_n(reinterpret_cast<Sample *>(pixels + y * format.pitch), format.width, level);
    }
    bool IsStill() const override { return true; }

private:
    const Format format;
    const Sample level;
};

// Sample (x, y) of frame f is x + 2y + f, modulo the number of sample values. Every row is a piece of one
// line.
template <class Sample> class Ramp final : public Picture {
public:
    explicit Ramp(const Format &format) : format(format), line(format.Largest() + 1 + format.width)
    {
        for (size_t i = 0; i < line.size(); i++) line[i] = static_cast<Sample>(i & format.Largest());
    }
    void Draw(uint8_t *pixels, uint32_t frame) override
    {
        for (int y = 0; y < format.height; y++) {
            const uint32_t offset = (format.left + 2 * (format.top + y) + frame) & format.Largest();
            std::memcpy(pixels + y * format.pitch, &line[offset], format.width * sizeof(Sample));
        }
    }

private:
    const Format format;
    std::vector<Sample> line;
};

// Frames of the whole sensor from a file, again and again.
class Recording final : public Picture {
public:
    Recording(const Format &format, const Model &model, std::vector<char> samples)
        : format(format), model(model), samples(std::move(samples))
    {
    }
    static size_t FrameBytes(const Format &format, const Model &model)
    {
        return size_t(model.width) * model.height * format.SampleBytes();
    }
    void Draw(uint8_t *pixels, uint32_t frame) override
    {
        const size_t frameBytes = FrameBytes(format, model), sampleBytes = format.SampleBytes();
        const char *source = &samples[frame % (samples.size() / frameBytes) * frameBytes];
        for (int y = 0; y < format.height; y++) {
            const size_t first = size_t(format.top + y) * model.width + format.left;
            std::memcpy(pixels + y * format.pitch, source + first * sampleBytes, format.width * sampleBytes);
        }
    }

private:
    const Format format;
    const Model &model;
    const std::vector<char> samples;
};

std::unique_ptr<Picture> OpenRecording(const Format &format, const Model &model, const std::string &path)
{
    std::ifstream file(path, std::ios::binary);
    std::vector<char> samples{std::istreambuf_iterator<char>(file), {}};
    const bool inside =
        format.left + format.width <= model.width && format.top + format.height <= model.height;
    if (!inside || samples.size() < Recording::FrameBytes(format, model)) return nullptr;
    return std::make_unique<Recording>(format, model, std::move(samples));
}

int DepthOf(renderer::PixelType type)
{
    using enum renderer::PixelType;
    switch (type) {
    case Mono8:
    case Raw8:
    case BayerRG8:
        return 8;
    case Mono10:
    case Raw10:
    case BayerRG10:
        return 10;
    case Mono12:
    case Raw12:
    case BayerRG12:
        return 12;
    case Mono16:
    case Raw16:
    case BayerRG16:
        return 16;
    default:
        return 0;
    }
}

template <class Sample> std::unique_ptr<Picture> MakePictureOf(Camera &camera, const Format &format)
{
    const CameraSettings &settings = camera.settings;
    switch (settings.picture) {
    case CameraSettings::Picture::Flat:
        return std::make_unique<Flat<Sample>>(format, settings.level);
    case CameraSettings::Picture::File:
        return OpenRecording(format, camera.model, settings.file);
    case CameraSettings::Picture::Ramp:
        return std::make_unique<Ramp<Sample>>(format);
    default:
        return MakeView(camera, format);
    }
}

} // namespace

std::optional<Format> FormatOf(const devicedriver::CaptureConfiguration &configuration)
{
    const devicedriver::ImageGeometry &geometry = configuration.geometry;
    constexpr uint32_t largest = 0x8000; // of any sensor, and far from any overflow
    const int depth = DepthOf(static_cast<renderer::PixelType>(geometry.pixelType));
    if (!depth || !geometry.width || !geometry.height || geometry.width > largest ||
        geometry.height > largest || geometry.left > largest || geometry.top > largest)
        return {};
    const Format format{static_cast<int>(geometry.width),
                        static_cast<int>(geometry.height),
                        static_cast<int>(geometry.left),
                        static_cast<int>(geometry.top),
                        geometry.pitch,
                        depth};
    if (format.pitch < format.width * format.SampleBytes() || format.pitch % format.SampleBytes() ||
        uint64_t(format.pitch) * format.height + 4 * uint64_t(configuration.trailerWords) >
            geometry.imageBytes)
        return {};
    return format;
}

std::unique_ptr<Picture> MakePicture(Camera &camera, const Format &format)
{
    return format.SampleBytes() == 1 ? MakePictureOf<uint8_t>(camera, format)
                                     : MakePictureOf<uint16_t>(camera, format);
}

} // namespace simulation
