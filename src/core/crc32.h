// The checksum that cameras append to their images: CRC-32 with the polynomial 0x04C11DB7, highest bit first,
// from 0 and not inverted.
#pragma once
#include <cstdint>
#include <span>

uint32_t Crc32(std::span<const uint8_t> data);
