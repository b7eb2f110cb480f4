#include "device/sensor/registermap.h"
#include "core/settings.h"
#include <cstdio>

namespace sensor {
namespace {

// It names a register of an earlier timing generator, which reads 0 and takes nothing.
bool IsObsolete(uint32_t id) { return id >> 28 == 0xF; }

} // namespace

RegisterMap::Description RegisterMap::Parse(std::string_view text)
{
    constexpr uint32_t undefined = 4095;
    settings::Ini ini;
    ini.Read(text);
    Require(!ini.Get("Map", "Name").value_or("").empty(), error::unspecified);
    const auto number = [&](const char *key, uint32_t least, uint32_t most) {
        const uint32_t value = ini.GetDword("Map", key).value_or(0);
        Require(value >= least && value <= most, error::unspecified);
        return value;
    };
    const auto bytes = [](uint32_t bits) { return static_cast<uint8_t>((bits + 7) / 8); };
    const uint32_t count = number("NumberOfRegisters", 1, index + 1), width = number("RegisterWidth", 1, 32);
    auto bus = I2cBus(static_cast<uint8_t>(number("DeviceAddress", 0, 255) >> 1),
                      bytes(number("AddressWidth", 0, 16)), bytes(width));
    bus.dataBits = static_cast<uint8_t>(width);

    Description map{{.transport = Wiring::Transport::I2c, .bus = bus, .lowByteFirst = true}, {}};
    for (uint32_t at = 0; at < count; at++) {
        char section[24];
        std::snprintf(section, sizeof section, "Register_0x%03x", at);
        const uint32_t onBus = ini.GetDword(section, "Nr").value_or(undefined);
        if (onBus != undefined) map.numbers[at] = static_cast<uint16_t>(onBus);
    }
    return map;
}

RegisterMap::Description RegisterMap::List(const Wiring &wiring, std::span<const AddressRange> existing)
{
    Description map{wiring, {}};
    for (const auto &[first, last] : existing)
        for (uint32_t at = first; at <= last; at++) map.numbers[at] = static_cast<uint16_t>(at);
    return map;
}

RegisterMap::Place RegisterMap::Find(uint32_t id) const
{
    const auto found = map.numbers.find(id & index);
    Require(found != map.numbers.end(), error::unspecified);
    const uint32_t width = map.wiring.bus.dataBits;
    const uint32_t high = id & field ? id >> 24 : width - 1, low = id & field ? id >> 16 & 0xFF : 0;
    Require(low <= high && high < width);
    return {found->second, low, UINT32_MAX >> (31 - (high - low))};
}

uint32_t RegisterMap::GetValue(uint32_t id)
{
    if (IsObsolete(id)) return 0;
    const auto [number, shift, ones] = Find(id);
    uint32_t value = chip.Read(number) >> shift & ones;
    if (id & gray)
        for (uint32_t higher = value >> 1; higher; higher >>= 1) value ^= higher;
    return id & plus12 ? value - 12 : value;
}

// A whole register takes the low bits of a value that is too large; a field refuses it.
void RegisterMap::SetValue(uint32_t id, uint32_t value)
{
    if (id & readOnly || IsObsolete(id)) return;
    const auto [number, shift, ones] = Find(id);
    if (id & plus12) value += 12;
    if (id & gray) value ^= value >> 1;
    Require(!(id & field) || value <= ones);
    chip.Write(number, value << shift, ones << shift);
}

} // namespace sensor
