// The commands that mean the same for every camera module.
#pragma once
#include "device/sensor/sensor.h"

namespace sensor {

class ProgrammedSensor;

// Called by a module's Command, once that has taken the numbers that it answers in its own way. False: this
// number is not common to all modules.
bool RunModuleCommand(ProgrammedSensor &chip, Group group, uint32_t number, std::span<std::byte> record);

} // namespace sensor
