// The fx4 and its twin, the NSC1003. They have neither an exposure nor an area to set, and start with their
// own automatic gain on.
#pragma once
#include "device/sensor/programmed.h"

namespace sensor {

std::unique_ptr<ProgrammedSensor> MakeFx4(uint16_t id, Board &board); // null for another id

} // namespace sensor
