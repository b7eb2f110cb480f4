#include "device/sensor/board.h"
#include <array>

namespace sensor {

void Board::SetColorGains(double red, double green, double blue)
{
    constexpr uint32_t colorGains = 0x2; // feature of the board
    if (!facts.Has(colorGains)) return SetSoftwareColorGains(red, green, blue);
    const auto code = [](double factor) { return static_cast<uint32_t>(factor * 256) & 0xFFF; };
    const std::array<uint32_t, 4> payload{1, code(red), code(green), code(blue)};
    driver.WriteFeature(colorGains, std::as_bytes(std::span(payload)));
}

} // namespace sensor
