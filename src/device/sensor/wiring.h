// How the registers of a chip are reached: three transports behind one pair of functions. Wiring remembers
// nothing; RegisterCache adds that.
#pragma once
#include "devicedriver/cdriver.h"
#include "devicedriver/registerrecords.h"
#include <vector>

namespace sensor {

inline constexpr uint32_t wholeRegister = UINT32_MAX; // a mask for registers of any width

struct Register {
    uint16_t address;
    uint32_t value;
    uint32_t mask = wholeRegister; // bits outside it keep their value
    uint8_t count = 1;             // of consecutive registers that hold the value, 32 bits at most
};

// For some chips the board counts the times, with timers of 24 bits that can't be read. Timers are set by
// register messages.
struct Timer {
    uint8_t number;
    uint32_t value;
};

// When writes take effect. Only register messages can wait for the end of a frame.
enum class Completion : uint32_t { BetweenFrames = 1, AtOnce = 2 };

struct AddressRange {
    uint16_t first, last = first;
    constexpr bool Has(uint32_t address) const { return address >= first && address <= last; }
};

struct Wiring {
    enum class Transport {
        Message, // the board's bus controller: a list is one request
        I2c,     // the plain bus: a request for each value
        Board,   // registers of the board, or copies there of a chip's: a list is one request
    };
    Transport transport;
    devicedriver::RegisterBus bus; // the widths of address and data, and the device on the bus
    // Of values that take several registers: the first register holds the low bits. On the plain bus this is
    // also the order of the bytes in one register.
    bool lowByteFirst = false;
    // Registers that the chip changes by itself, or whose writing starts something: always read and written.
    std::span<const AddressRange> uncached = {};

    // A value that takes `count` consecutive registers.
    uint32_t Read(CDriver &driver, uint32_t address, uint8_t count = 1) const;
    void Write(CDriver &driver, uint32_t address, uint32_t value, uint8_t count = 1) const;
    // Writes the timers first, then the registers in their order. Masks are ignored.
    void Write(CDriver &driver, std::span<const Register> registers, std::span<const Timer> timers = {},
               Completion completion = Completion::AtOnce) const;
    // What such a Write sends in a register message.
    std::vector<devicedriver::RegisterAccess> Writes(std::span<const Register> registers,
                                                     std::span<const Timer> timers) const;
    void WriteTogether(CDriver &driver, std::span<const Register> neighbours) const; // on the plain bus

    uint32_t Ones(int count) const { return UINT32_MAX >> (32 - bus.dataBits * count); }
    // By how many bits the part of a value in the register `index` of its `count` registers is shifted.
    int Shift(int index, int count) const
    {
        return bus.dataBits * (lowByteFirst ? index : count - 1 - index);
    }
};

// The buses. Only register messages need the clock, in Hz.
constexpr devicedriver::RegisterBus SerialBus(uint8_t device, uint8_t addressBits, uint8_t dataBits,
                                              uint32_t clock)
{
    const auto bytes = [](int bits) { return static_cast<uint8_t>((bits + 7) / 8); };
    return {0, bytes(addressBits), addressBits, bytes(dataBits), dataBits, device, 0, clock};
}
constexpr devicedriver::RegisterBus I2cBus(uint8_t device, uint8_t addressBytes, uint8_t dataBytes,
                                           uint32_t clock = 0)
{
    const auto bits = [](int bytes) { return static_cast<uint8_t>(8 * bytes); };
    return {1, addressBytes, bits(addressBytes), dataBytes, bits(dataBytes), device, 0, clock};
}
constexpr devicedriver::RegisterBus BoardBus(uint8_t dataBits) { return SerialBus(0, 16, dataBits, 0); }
inline constexpr devicedriver::RegisterBus boardBus = BoardBus(32);

} // namespace sensor
