#include "core/crc32.h"
#include <array>
#include <cstring>

namespace {

// Table n: the remainder of each byte with n zero bytes behind it. So eight bytes can be taken at a time.
constexpr auto tables = [] {
    std::array<std::array<uint32_t, 256>, 8> tables{};
    for (uint32_t byte = 0; byte < 256; byte++) {
        uint32_t rest = byte << 24;
        for (int bit = 0; bit < 8; bit++) rest = rest << 1 ^ (rest >> 31 ? 0x04C11DB7 : 0);
        tables[0][byte] = rest;
    }
    for (size_t zeros = 1; zeros < tables.size(); zeros++)
        for (size_t byte = 0; byte < 256; byte++) {
            const uint32_t before = tables[zeros - 1][byte];
            tables[zeros][byte] = before << 8 ^ tables[0][before >> 24];
        }
    return tables;
}();

} // namespace

uint32_t Crc32(std::span<const uint8_t> data)
{
    uint32_t crc = 0;
    for (; data.size() >= 8; data = data.subspan(8)) {
        uint64_t word;
        std::memcpy(&word, data.data(), sizeof word);
        word = __builtin_bswap64(word) ^ uint64_t(crc) << 32;
        crc = 0;
        for (size_t i = 0; i < tables.size(); i++) crc ^= tables[i][word >> 8 * i & 0xFF];
    }
    for (const uint8_t byte : data) crc = crc << 8 ^ tables[0][crc >> 24 ^ byte];
    return crc;
}
