// The noise of a chip's columns, and the board that takes it away.
#pragma once
#include "devicedriver/abilityrecords.h"
#include "devicedriver/simulation/picture.h"
#include <span>
#include <vector>

namespace simulation {

// What the board is told. Entries of five bytes it takes, and corrects nothing by them.
class NoiseCorrection {
public:
    bool Tell(const devicedriver::NoiseCommand &command); // false: it can't be carried out
    bool IsOn() const { return on; }
    std::vector<devicedriver::NoiseWord> InUse() const { return on ? words : decltype(words)(); }

private:
    bool on = false, uploading = false;
    std::vector<devicedriver::NoiseCommand::Entry> coming;
    std::vector<devicedriver::NoiseWord> words;
};

// Into the sensor's memory, for the noise of the camera with this serial number.
void WriteFactoryNoiseTable(std::span<std::byte> memory, const std::string &serial);

// Only pictures of what the chip sees have any.
std::unique_ptr<Picture> WithColumnNoise(std::unique_ptr<Picture> view, Camera &camera, const Format &format);

} // namespace simulation
