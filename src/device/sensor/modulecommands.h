// The commands that mean the same for every camera module.
#pragma once
#include "device/sensor/sensor.h"

namespace sensor {

class ProgrammedSensor;

// For the Command of a module, which first takes the numbers that it answers in its own way. False: this is
// none of the common ones.
bool RunModuleCommand(ProgrammedSensor &chip, Group group, uint32_t number, std::span<std::byte> record);

} // namespace sensor
