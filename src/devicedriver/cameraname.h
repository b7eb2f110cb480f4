// How cameras are called.
#pragma once
#include "formats/sensors.h"
#include <cstdint>
#include <string>

// By the sensor's number, the board, which tells the interface and the product line, and the variant.
std::string CameraName(const formats::SensorType &sensor, uint16_t sensorId, uint8_t boardType,
                       uint16_t boardSubType);
