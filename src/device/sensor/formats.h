// The catalogue of image formats that applications choose by number.
#pragma once
#include "device/sensor/model.h"
#include <string>

namespace sensor {

struct FormatInfo {
    std::string name; // begins with the size
    Size size;
};
// One of the formats is the whole sensor. An unknown id has no name.
FormatInfo FindFormat(uint32_t id, Size sensor, const char *nameOfWhole = nullptr);

} // namespace sensor
