// The multi-I/O board: four channels with a level and a switch each, and no chip that sees. It opens as a
// camera, so it has the seat of a sensor.
#pragma once
#include "device/sensor/programmed.h"

namespace sensor {

std::unique_ptr<ProgrammedSensor> MakeMultiIoBoard(uint16_t id, Board &board); // null: the id of a sensor

} // namespace sensor
