// The names of cameras.
#pragma once
#include "formats/sensors.h"
#include <cstdint>
#include <string>

// The interface, the sensor's number, the product line of the board, and the sensor's variant.
std::string CameraName(const formats::SensorType &sensor, uint16_t sensorId, uint8_t boardType,
                       uint16_t boardSubType);
