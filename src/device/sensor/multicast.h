// The sensor of a watched camera: one that another computer controls. It sends what that computer has chosen,
// and nothing can be set here.
#pragma once
#include "device/sensor/programmed.h"

namespace sensor {

std::unique_ptr<ProgrammedSensor> MakeMulticast(uint16_t id, Board &board); // null for another id

} // namespace sensor
