// Network cameras measure brightness and colours by themselves, and send the sums with each frame.
#pragma once
#include "devicedriver/capturerecords.h"
#include "devicedriver/simulation/picture.h"

namespace simulation {

struct MeasuringArea {
    uint32_t on = 0;
    uint32_t left = 0, right = 0, top = 0, bottom = 0; // the first and the last column and row
};

void Measure(Camera &camera, const Format &format, const uint8_t *pixels,
             devicedriver::ImageInformation &information);

} // namespace simulation
