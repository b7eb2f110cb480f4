// How cameras are called.
#pragma once
#include <cstdint>
#include <string>

// By the sensor's number, the board, which tells the interface and the product line, and colour.
std::string CameraName(const char *sensor, uint8_t boardType, uint16_t boardSubType, bool color);
