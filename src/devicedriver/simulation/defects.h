// The hot and dead pixels of a simulated sensor, and the boards that replace those of a list.
#pragma once
#include "devicedriver/abilityrecords.h"
#include "devicedriver/simulation/picture.h"
#include <span>
#include <vector>

namespace simulation {

struct Defect {
    uint16_t x, y; // on the sensor
    bool white;    // else black
};
// A camera's defects follow from its serial number.
std::vector<Defect> DefectsOf(const CameraSettings &settings);
// Every second defect, as the list in the camera's memory; empty without defects.
std::vector<std::byte> FactoryList(std::span<const Defect> defects, const Model &model);

// The list in a board.
class Correction {
public:
    using Pixel = devicedriver::HotPixelChunk::Pixel;
    bool Take(const devicedriver::HotPixelChunk &chunk, bool last); // false: it doesn't fit
    void Switch(bool next) { on = next; }
    std::vector<Pixel> InUse() const { return on ? pixels : std::vector<Pixel>(); }

private:
    std::vector<Pixel> pixels;
    bool on = false;
};

// The picture with the camera's defects, less those that its board replaces.
std::unique_ptr<Picture> WithDefects(std::unique_ptr<Picture> picture, Camera &camera, const Format &format);

} // namespace simulation
