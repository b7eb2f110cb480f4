// What the frames of a capture show.
#pragma once
#include "devicedriver/capturerecords.h"
#include "devicedriver/simulation/chip.h"
#include "devicedriver/simulation/settings.h"
#include "formats/formats.h"
#include <cstddef>
#include <memory>

namespace simulation {

class Camera;
class Scene;

// All that pictures ask of a camera.
class Imager {
public:
    const CameraSettings settings;
    const Model &model;
    bool IsColor() const { return model.type.ColorOf(settings.sensorId) != formats::ColorKind::Mono; }
    bool MakesColors() const { return model.type.ColorOf(settings.sensorId) == formats::ColorKind::YCbCr; }

    virtual Readout GetReadout() = 0;
    virtual std::array<double, 3> ColorGains() = 0; // red, green, blue
    virtual const Scene &GetScene() = 0;            // painted when it is first wanted
    virtual void Regulate(double /*brightness*/) {}

protected:
    Imager(const CameraSettings &settings, const Model &model) : settings(settings), model(model) {}
    ~Imager() = default;
};

// The samples of a frame as the capture configuration wants them.
struct Format {
    int width, height;
    int left, top; // of the first sample, on the sensor
    size_t pitch;
    int depth;                    // significant bits of a sample; more than 8 take two bytes
    int factorX, factorY;         // by which the board reduces what the chip sends
    formats::PixelType type = {}; // that is sent; a processed one is made of samples with 8 bits
    size_t SampleBytes() const { return depth > 8 ? 2 : 1; }
    uint32_t Largest() const { return (1u << depth) - 1; }
    bool operator==(const Format &) const = default;
};
// Nothing: simulated cameras can't send what the configuration wants.
std::optional<Format> FormatOf(const devicedriver::CaptureConfiguration &configuration);

class Picture {
public:
    virtual ~Picture() = default;
    // The frame's number counts from 0.
    virtual void Draw(uint8_t *pixels, uint32_t frame) = 0;
    virtual bool IsStill() const { return false; }       // all frames are the same
    virtual size_t CompressedBytes() const { return 0; } // of the last frame
};
// Null when the file of the settings holds no frame.
std::unique_ptr<Picture> MakePicture(Camera &camera, const Format &format);
std::unique_ptr<Picture> MakeBarePicture(Imager &camera, const Format &format); // no defects, no board
std::unique_ptr<Picture> MakeView(Imager &camera, const Format &format);        // of the scene

// Camera modules send processed pictures: colours, or JPEG.
bool IsProcessed(formats::PixelType type);
std::unique_ptr<Picture> MakeProcessedPicture(Imager &camera, const Format &format);

} // namespace simulation
