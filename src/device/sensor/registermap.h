// The registers of a chip and fields in them, by ids that also say how a value is coded there.
#pragma once
#include "device/sensor/registers.h"

namespace sensor {

class RegisterMap {
public:
    // An id holds the address of a register, and these flags. With plus12 the register holds 12 more than the
    // value, with gray the value in Gray code. With field the id names some bits of the register.
    enum : uint32_t { address = 0xFFF, readOnly = 0x1000, plus12 = 0x2000, gray = 0x4000, field = 0x8000 };
    static constexpr uint32_t Field(uint32_t id, uint32_t high, uint32_t low)
    {
        return high << 24 | low << 16 | field | id;
    }

    // The ranges have to outlive the map.
    RegisterMap(CDriver &driver, const Wiring &wiring, std::span<const AddressRange> existing)
        : width(wiring.bus.dataBits), existing(existing), chip(driver, wiring)
    {
    }

    uint32_t GetValue(uint32_t id); // as the cache knows it, else from the chip
    void SetValue(uint32_t id, uint32_t value);
    void Invalidate() { chip.Invalidate(); }

private:
    struct Location {
        uint32_t address, shift, ones;
    };
    Location Find(uint32_t id) const;

    const uint32_t width;
    const std::span<const AddressRange> existing;
    RegisterCache chip;
};

} // namespace sensor
