// A text file of values for a chip's registers. Lines like "REG= 0x3008, 0x42" count; all others are skipped.
#pragma once
#include "device/sensor/wiring.h"
#include <filesystem>

namespace sensor {

// The registers in the order of the file. Fails with cannotOpenFile.
std::vector<Register> ReadRegisterFile(const std::filesystem::path &path);

} // namespace sensor
