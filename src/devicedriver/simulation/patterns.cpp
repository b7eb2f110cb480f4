// The pictures of known samples: one level, a ramp, a file.
#include "devicedriver/simulation/picture.h"
#include "devicedriver/simulation/places.h"
#include <algorithm>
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

// Samples that are given for each pixel of the sensor: the chip chooses among them, and changes none.
class Pattern : public Picture {
protected:
    Pattern(Imager &camera, const Format &format) : camera(camera), format(format) {}
    const Places &GetPlaces()
    {
        const Readout now = camera.GetReadout();
        if (places.rows.empty() || now != chip) places = {chip = now, format, camera.IsColor()};
        return places;
    }

    Imager &camera;
    const Format format;

private:
    Readout chip;
    Places places;
};

// Pixel (x, y) of the sensor is x + 2y + f in picture f, modulo the number of sample values. Every row is a
// piece of one line.
template <class Sample> class Ramp final : public Pattern {
public:
    Ramp(Imager &camera, const Format &format)
        : Pattern(camera, format), line(format.Largest() + 1 + format.width)
    {
        for (size_t i = 0; i < line.size(); i++) line[i] = static_cast<Sample>(i & format.Largest());
    }
    void Draw(uint8_t *pixels, uint32_t frame) override
    {
        const Places &at = GetPlaces();
        for (int y = 0; y < format.height; y++) {
            auto *row = reinterpret_cast<Sample *>(pixels + y * format.pitch);
            const auto sample = [&](int x) {
                return &line[(at.columns[x] + 2 * at.rows[y] + frame) & format.Largest()];
            };
            if (at.straight)
                std::copy_n(sample(0), format.width, row);
            else
                for (int x = 0; x < format.width; x++) row[x] = *sample(x);
        }
    }

private:
    std::vector<Sample> line;
};

// Frames of the whole sensor from a file, again and again.
template <class Sample> class Recording final : public Pattern {
public:
    Recording(Imager &camera, const Format &format, size_t frames)
        : Pattern(camera, format), width(camera.model.type.width), height(camera.model.type.height),
          file(camera.settings.file, std::ios::binary), frames(frames), samples(size_t(width) * height)
    {
    }
    void Draw(uint8_t *pixels, uint32_t frame) override
    {
        const size_t bytes = samples.size() * sizeof(Sample);
        file.seekg(frame % frames * bytes);
        file.read(reinterpret_cast<char *>(samples.data()), bytes);
        // The library may want a little more than a frame of the file has.
        const Places &at = GetPlaces();
        for (int y = 0; y < format.height; y++) {
            const Sample *source = &samples[size_t(std::clamp(at.rows[y], 0, height - 1)) * width];
            auto *row = reinterpret_cast<Sample *>(pixels + y * format.pitch);
            for (int x = 0; x < format.width; x++) row[x] = source[std::clamp(at.columns[x], 0, width - 1)];
        }
    }

private:
    const int width, height;
    std::ifstream file;
    const size_t frames;
    std::vector<Sample> samples; // of one frame
};

template <class Sample> std::unique_ptr<Picture> OpenRecording(Imager &camera, const Format &format)
{
    const std::string &path = camera.settings.file;
    const size_t frameBytes = size_t(camera.model.type.width) * camera.model.type.height * sizeof(Sample);
    std::error_code unreadable;
    const uintmax_t bytes = std::filesystem::file_size(path, unreadable);
    if (unreadable || bytes < frameBytes) return nullptr;
    return std::make_unique<Recording<Sample>>(camera, format, bytes / frameBytes);
}

template <class Sample> std::unique_ptr<Picture> MakePictureOf(Imager &camera, const Format &format)
{
    const CameraSettings &settings = camera.settings;
    switch (settings.picture) {
    case CameraSettings::Picture::Flat:
        return std::make_unique<Flat<Sample>>(format, settings.level);
    case CameraSettings::Picture::File:
        return OpenRecording<Sample>(camera, format);
    case CameraSettings::Picture::Ramp:
        return std::make_unique<Ramp<Sample>>(camera, format);
    default:
        return MakeView(camera, format);
    }
}

} // namespace

std::unique_ptr<Picture> MakeBarePicture(Imager &camera, const Format &format)
{
    return format.SampleBytes() == 1 ? MakePictureOf<uint8_t>(camera, format)
                                     : MakePictureOf<uint16_t>(camera, format);
}

} // namespace simulation
