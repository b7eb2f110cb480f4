// The multi-I/O board: four channels with a level and a switch each, and no image sensor. It opens as a
// camera, so this class stands in place of the sensor.
#pragma once
#include "device/sensor/programmed.h"

namespace sensor {

std::unique_ptr<ProgrammedSensor> MakeMultiIoBoard(uint16_t id, Board &board); // null for another id

} // namespace sensor
