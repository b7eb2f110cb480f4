// A list of hot pixels in a file, which only cameras with the same sensor take. All failures have the code
// "unspecified".
#pragma once
#include "device/hotpixels/places.h"
#include <filesystem>

namespace hotpixels {

List LoadHotpixelList(const std::filesystem::path &path, uint16_t sensorId);
void SaveHotpixelList(const std::filesystem::path &path, const VxSensorInfo &sensor, const List &list);

} // namespace hotpixels
