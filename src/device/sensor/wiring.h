// How the registers of a chip are reached: three transports behind one pair of functions. Nothing is kept
// here; RegisterCache stands on it.
#pragma once
#include "devicedriver/cdriver.h"
#include "devicedriver/registerrecords.h"
#include <vector>

namespace sensor {

inline constexpr uint32_t wholeRegister = UINT32_MAX; // as a mask, whatever the width

struct Register {
    uint16_t address;
    uint32_t value;
    uint32_t mask = wholeRegister; // bits outside it keep their value
    uint8_t count = 1;             // of consecutive registers that hold the value, 32 bits at most
};

// The board times some chips, with counters of 24 bits that can't be read. They travel in register messages.
struct Timer {
    uint8_t number;
    uint32_t value;
};

// When writes take effect. Only register messages can wait.
enum class Completion : uint32_t { BetweenFrames = 1, AtOnce = 2 };

struct AddressRange {
    uint16_t first, last = first;
    constexpr bool Has(uint32_t address) const { return address >= first && address <= last; }
};

struct Wiring {
    enum class Transport {
        Message, // the board's bus controller: a list is one request
        I2c,     // the plain bus: a request for each value
        Board,   // registers of the board, or of a chip that it mirrors: a list is one request
    };
    Transport transport;
    devicedriver::RegisterBus bus; // the widths, and the device on the bus
    bool lowByteFirst = false;     // of a value in several registers, and on the plain bus of all
    // Registers that the chip changes by itself, or whose writing starts something: always read and written.
    std::span<const AddressRange> uncached = {};

    // One value in so many consecutive registers.
    uint32_t Read(CDriver &driver, uint32_t address, uint8_t count = 1) const;
    void Write(CDriver &driver, uint32_t address, uint32_t value, uint8_t count = 1) const;
    // Whole values, in their order; the timers first.
    void Write(CDriver &driver, std::span<const Register> registers, std::span<const Timer> timers = {},
               Completion completion = Completion::AtOnce) const;
    // The same as the accesses of a register message.
    std::vector<devicedriver::RegisterAccess> Writes(std::span<const Register> registers,
                                                     std::span<const Timer> timers) const;
    void WriteTogether(CDriver &driver, std::span<const Register> neighbours) const; // on the plain bus

    uint32_t Ones(int count) const { return UINT32_MAX >> (32 - bus.dataBits * count); }
    // Where the bits of the index-th of count registers lie in their value.
    int Shift(int index, int count) const
    {
        return bus.dataBits * (lowByteFirst ? index : count - 1 - index);
    }
};

// The widths of the transports that need no more than these.
constexpr devicedriver::RegisterBus I2cBus(uint8_t device, uint8_t addressBytes, uint8_t dataBytes)
{
    const auto bits = [](int bytes) { return static_cast<uint8_t>(8 * bytes); };
    return {1, addressBytes, bits(addressBytes), dataBytes, bits(dataBytes), device, 0, 0};
}
inline constexpr devicedriver::RegisterBus boardBus{0, 2, 16, 4, 32, 0, 0, 0};

} // namespace sensor
