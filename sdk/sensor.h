// Draws a camera's frames, with the pictures of the library's own simulation.
#pragma once
#include "devicedriver/simulation/picture.h"
#include "devicedriver/simulation/scene.h"
#include "pixels.h"
#include <memory>
#include <mutex>
#include <optional>

namespace standin {

// All that a camera's features say about a frame.
struct Shot {
    simulation::Format format;
    // The chip's samples, and the format in which they are sent; null: there is no such format.
    const PixelFormat *drawn, *sent;
    simulation::Readout chip;
    std::array<double, 3> gains;
    std::string test;            // empty: none
    std::vector<uint16_t> table; // 12 bits at the start and at the end of each piece; empty: none

    uint32_t PixelFormatCode() const { return sent ? sent->code : 0; }
    size_t Bytes() const
    {
        return sent ? sent->BytesOf(size_t(format.width) * format.height) : format.pitch * format.height;
    }
};

class Sensor final : public simulation::Imager {
public:
    Sensor(const simulation::CameraSettings &settings, const simulation::Model &model)
        : Imager(settings, model)
    {
    }

    // While a frame is drawn, this lock is held in place of the world's. It is taken before that one is
    // released.
    std::mutex drawing;
    bool Prepare(std::shared_ptr<const Shot> next); // false: there is no such picture
    bool IsStill() const { return picture->IsStill() && shot->test.empty(); }
    void Draw(uint8_t *buffer, uint32_t frame);

private:
    simulation::Readout GetReadout() override { return shot->chip; }
    std::array<double, 3> ColorGains() override { return shot->gains; }
    const simulation::Scene &GetScene() override
    {
        return scene ? *scene : scene.emplace(model, IsColor(), true);
    }

    std::shared_ptr<const Shot> shot;
    std::optional<simulation::Scene> scene;
    std::unique_ptr<simulation::Picture> picture;
    std::vector<uint8_t> samples; // of a frame that is sent in another format
};

} // namespace standin
