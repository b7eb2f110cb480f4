// The older CCD cameras: a Sony ICX sensor behind an AD9895.
#pragma once
#include "device/sensor/programmed.h"

namespace sensor {

std::unique_ptr<ProgrammedSensor> MakeIcx(uint16_t id, Board &board); // null for another id

} // namespace sensor
