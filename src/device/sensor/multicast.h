// The sensor of a camera that another computer controls. It sends what its host has chosen, and nothing can
// be set.
#pragma once
#include "device/sensor/programmed.h"

namespace sensor {

std::unique_ptr<ProgrammedSensor> MakeMulticast(uint16_t id, Board &board); // null for another id

} // namespace sensor
