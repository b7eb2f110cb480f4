// The catalogue of image formats that applications choose by number.
#pragma once
#include "device/sensor/model.h"

namespace sensor {

struct FormatInfo {
    const char *name = ""; // begins with the size
    Size size;
};
FormatInfo FindFormat(uint32_t id); // without a name for an unknown id

} // namespace sensor
