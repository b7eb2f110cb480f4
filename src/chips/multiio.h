// The two chips of the multi-I/O board: their addresses on its I2C bus, and the registers of the port
// expander.
#pragma once
#include <cstdint>

namespace chips::multiio {

inline constexpr uint8_t potentiometerAddress = 0x2F, expanderAddress = 0x27;

enum : uint32_t { output0 = 2, output1 = 3, configuration1 = 7 };

} // namespace chips::multiio
