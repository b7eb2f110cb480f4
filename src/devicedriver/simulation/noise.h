// The noise of a chip's columns, and the board that takes it away.
#pragma once
#include "devicedriver/abilityrecords.h"
#include "devicedriver/simulation/picture.h"
#include <span>
#include <vector>

namespace simulation {

// How the board corrects the noise. It also takes a table whose entries use all five bytes, but then corrects
// nothing.
class NoiseCorrection {
public:
    bool Execute(const devicedriver::NoiseCommand &command); // false: the board can't carry it out now
    bool IsOn() const { return on; }
    std::vector<devicedriver::NoiseWord> InUse() const { return on ? words : decltype(words)(); }

private:
    bool on = false, uploading = false;
    std::vector<devicedriver::NoiseCommand::Entry> coming;
    std::vector<devicedriver::NoiseWord> words;
};

// Into the sensor's memory, for the noise of the camera with this serial number.
void WriteFactoryNoiseTable(std::span<std::byte> memory, const std::string &serial);

// Adds the noise of the columns to a picture of what the chip sees; other pictures stay as they are.
std::unique_ptr<Picture> WithColumnNoise(std::unique_ptr<Picture> view, Camera &camera, const Format &format);

} // namespace simulation
