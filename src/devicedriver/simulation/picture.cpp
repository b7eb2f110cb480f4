#include "devicedriver/simulation/picture.h"
#include "core/library.h"
#include "devicedriver/simulation/camera.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <filesystem>
#include <fstream>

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
    Recording(const Format &format, const Model &model, const std::string &path, size_t frames)
        : format(format), rowBytes(model.type.width * format.SampleBytes()), file(path, std::ios::binary),
          frames(frames), samples(rowBytes * model.type.height)
    {
    }
    void Draw(uint8_t *pixels, uint32_t frame) override
    {
        file.seekg(frame % frames * samples.size());
        file.read(samples.data(), samples.size());
        const char *first = &samples[format.top * rowBytes + format.left * format.SampleBytes()];
        for (int y = 0; y < format.height; y++)
            std::memcpy(pixels + y * format.pitch, first + y * rowBytes, format.width * format.SampleBytes());
    }

private:
    const Format format;
    const size_t rowBytes;
    std::ifstream file;
    const size_t frames;
    std::vector<char> samples; // of one frame
};

std::unique_ptr<Picture> OpenRecording(Format format, const Model &model, const std::string &path)
{
    // The library may want a little more than a frame of the file has.
    format.width = std::min(format.width, model.type.width - format.left);
    format.height = std::min(format.height, model.type.height - format.top);
    const size_t frameBytes = size_t(model.type.width) * model.type.height * format.SampleBytes();
    std::error_code unreadable;
    const uintmax_t bytes = std::filesystem::file_size(path, unreadable);
    if (!unreadable && bytes >= frameBytes && format.width > 0 && format.height > 0)
        return std::make_unique<Recording>(format, model, path, bytes / frameBytes);
    WriteTrace(CLibrary::Instance().errorLog, "simulation.ini: no frame of %zu bytes in %s", frameBytes,
               path.c_str());
    return nullptr;
}

// Of the samples of a pixel type, each in one or two bytes; 0: simulated cameras don't send it.
int DepthOf(formats::PixelType type)
{
    const formats::PixelTypeInfo *row = formats::Find(type);
    if (!row || row->groupPixels != 1) return 0;
    const formats::PixelLayout &sample = formats::LayoutOf(row->colorMode);
    return sample.family == formats::PixelLayout::Grey ? sample.bits[0] : 0;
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
    const int depth = DepthOf(static_cast<formats::PixelType>(geometry.pixelType));
    if (!depth || !geometry.width || !geometry.height || geometry.width > largest ||
        geometry.height > largest || geometry.left > largest || geometry.top > largest)
        return {};
    const auto factorOf = [](const devicedriver::Factor &word) { // bit f - 1: factor f
        return static_cast<int>(std::bit_width(word.factor | 1));
    };
    const Format format{static_cast<int>(geometry.width),
                        static_cast<int>(geometry.height),
                        static_cast<int>(geometry.left),
                        static_cast<int>(geometry.top),
                        geometry.pitch,
                        depth,
                        factorOf(geometry.subsamplingX),
                        factorOf(geometry.subsamplingY)};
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
