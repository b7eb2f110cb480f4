// The catalogue of image formats that applications choose by number.
#pragma once
#include "device/sensor/model.h"
#include <string>

namespace sensor {

struct FormatInfo {
    std::string name; // begins with the size
    Size size;
};
// One id stands for the whole sensor. For an unknown id the name is empty.
FormatInfo FindFormat(uint32_t id, Size sensor, const char *nameOfWhole = nullptr);

} // namespace sensor
