// A sensor whose columns the library can measure. The defaults end a calibration, whenever they come.
#pragma once
#include "device/onboard/noisecolumns.h"
#include <cstdint>
#include <span>

namespace sensor {

class NoiseCalibration {
public:
    virtual ~NoiseCalibration() = default;
    virtual std::vector<uint32_t> Passes() const = 0; // the pixel clock that each is for
    virtual void Prepare(size_t pass) = 0;            // nothing is corrected from now on
    virtual void Store(std::span<const noise::Columns> passes, bool forced) = 0;
    virtual void Reload() = 0; // the table in the camera has changed
};

} // namespace sensor
