// The commands that mean the same for every camera module.
#pragma once
#include "device/sensor/sensor.h"

namespace sensor {

class ProgrammedSensor;

// A module's Command calls this for the numbers that it doesn't answer in its own way. False: this number is
// not common to all modules.
bool RunModuleCommand(ProgrammedSensor &chip, Group group, uint32_t number, std::span<std::byte> record);

} // namespace sensor
