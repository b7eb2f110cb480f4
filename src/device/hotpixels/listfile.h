// Files with a list of hot pixels, for cameras with the same sensor. All failures are error::unspecified.
#pragma once
#include "device/hotpixels/places.h"
#include <filesystem>

namespace hotpixels {

List LoadHotpixelList(const std::filesystem::path &path, uint16_t sensorId);
void SaveHotpixelList(const std::filesystem::path &path, const VxSensorInfo &sensor, const List &list);

} // namespace hotpixels
