// What the frames of a capture show.
#pragma once
#include "devicedriver/records.h"
#include "devicedriver/simulation/settings.h"
#include "formats/formats.h"
#include <cstddef>
#include <memory>

namespace simulation {

class Camera;

// The samples of a frame as the capture configuration wants them.
struct Format {
    int width, height;
    int left, top; // of the first sample, on the sensor
    size_t pitch;
    int depth;            // significant bits of a sample; more than 8 take two bytes
    int factorX, factorY; // by which the board reduces what the chip sends
    size_t SampleBytes() const { return depth > 8 ? 2 : 1; }
    uint32_t Largest() const { return (1u << depth) - 1; }
};
// Nothing when a simulated camera can't send that.
std::optional<Format> FormatOf(const devicedriver::CaptureConfiguration &configuration);

class Picture {
public:
    virtual ~Picture() = default;
    // The frame's number counts from 0.
    virtual void Draw(uint8_t *pixels, uint32_t frame) = 0;
    virtual bool IsStill() const { return false; } // all frames are the same
};
// Null when the file of the settings holds no frame.
std::unique_ptr<Picture> MakePicture(Camera &camera, const Format &format);
std::unique_ptr<Picture> MakeView(Camera &camera, const Format &format); // of the scene

} // namespace simulation
