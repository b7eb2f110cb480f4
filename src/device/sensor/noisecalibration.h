// For sensors whose columns differ, and whose noise the library measures and corrects. To give up a
// calibration at any point, apply the settings from before it.
#pragma once
#include "device/onboard/noisecolumns.h"
#include <cstdint>
#include <span>

namespace sensor {

class NoiseCalibration {
public:
    virtual ~NoiseCalibration() = default;
    virtual std::vector<uint32_t> Passes() const = 0; // a pass for each of these pixel clocks
    virtual void Prepare(size_t pass) = 0;            // sets the pass's clock, and corrects nothing
    virtual void Store(std::span<const noise::Columns> passes, bool forced) = 0;
    virtual void Reload() = 0; // reads the table in the camera again
};

} // namespace sensor
