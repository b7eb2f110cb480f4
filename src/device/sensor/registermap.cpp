#include "device/sensor/registermap.h"
#include <cstdio>
#define SI_IMPLEMENTATION // the template bodies
#define SI_NO_CONVERSION
#include <SimpleIni.h>

namespace sensor {

RegisterMap::Description RegisterMap::Parse(std::string_view text)
{
    constexpr long undefined = 4095;
    CSimpleIniA ini(true);
    Require(ini.LoadData(text.data(), text.size()) >= 0 && *ini.GetValue("Map", "Name", ""),
            error::unspecified);
    const auto number = [&](const char *key, long least, long most) {
        const long value = ini.GetLongValue("Map", key);
        Require(value >= least && value <= most, error::unspecified);
        return static_cast<uint32_t>(value);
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
        const long onBus = ini.GetLongValue(section, "Nr", undefined);
        if (onBus != undefined) map.numbers[at] = static_cast<uint16_t>(onBus);
    }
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
    const auto [number, shift, ones] = Find(id);
    uint32_t value = chip.Read(number) >> shift & ones;
    if (id & gray)
        for (uint32_t higher = value >> 1; higher; higher >>= 1) value ^= higher;
    return id & plus12 ? value - 12 : value;
}

// A whole register takes the low bits of a value that is too large; a field refuses it.
void RegisterMap::SetValue(uint32_t id, uint32_t value)
{
    if (id & readOnly) return;
    const auto [number, shift, ones] = Find(id);
    if (id & plus12) value += 12;
    if (id & gray) value ^= value >> 1;
    Require(!(id & field) || value <= ones);
    chip.Write(number, value << shift, ones << shift);
}

} // namespace sensor
