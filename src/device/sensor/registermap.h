// The registers of a chip and their fields, by ids. Those of a chip on the plain I2C bus are described by an
// INI text: a section [Map] with the widths, and a section [Register_0x000] and so on for each register, with
// its number on the bus.
#pragma once
#include "device/sensor/registers.h"
#include <string_view>

namespace sensor {

class RegisterMap {
public:
    // An id is the index of a register, and says with these how its value is meant.
    enum : uint32_t { index = 0xFFF, readOnly = 0x1000, plus12 = 0x2000, gray = 0x4000, field = 0x8000 };
    static constexpr uint32_t Field(uint32_t id, uint32_t high, uint32_t low)
    {
        return high << 24 | low << 16 | field | id;
    }

    RegisterMap(CDriver &driver, std::string_view text) : RegisterMap(driver, Parse(text)) {}
    // Each index is an address.
    RegisterMap(CDriver &driver, const Wiring &wiring, std::span<const AddressRange> existing)
        : RegisterMap(driver, List(wiring, existing))
    {
    }

    uint32_t GetValue(uint32_t id); // what is known, else from the chip
    void SetValue(uint32_t id, uint32_t value);
    void Invalidate() { chip.Invalidate(); }

private:
    struct Description {
        Wiring wiring;
        std::map<uint32_t, uint16_t> numbers; // by index
    };
    struct Place {
        uint16_t number;
        uint32_t shift, ones;
    };
    static Description Parse(std::string_view text);
    static Description List(const Wiring &wiring, std::span<const AddressRange> existing);
    RegisterMap(CDriver &driver, Description given) : map(std::move(given)), chip(driver, map.wiring) {}
    Place Find(uint32_t id) const;

    const Description map;
    RegisterCache chip;
};

} // namespace sensor
