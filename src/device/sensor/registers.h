// The registers of a chip, of any width and over any transport, with a cache: a value that the chip holds
// already is not sent again. So a sensor may write all that its settings say. A list of registers is one
// request where the transport has such a request.
#pragma once
#include "device/sensor/wiring.h"
#include "devicedriver/registerrecords.h"
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <vector>

namespace sensor {

// Writes that are collected first and take effect together. Functions named Append... add to a batch, and
// write nothing yet.
struct RegisterBatch {
    std::vector<Register> registers;
    std::vector<Timer> timers;

    // A value that takes `count` consecutive registers.
    void Write(uint32_t address, uint32_t value, int count = 1, uint32_t mask = wholeRegister)
    {
        if (registers.empty()) registers.reserve(32); // most never grow again
        registers.push_back({static_cast<uint16_t>(address), value, mask, static_cast<uint8_t>(count)});
    }
    void Put(uint32_t address, int value, uint32_t mask = wholeRegister) // a value of one register
    {
        Write(address, static_cast<uint32_t>(value), 1, mask);
    }
    void WriteTimer(uint8_t number, uint32_t value) { timers.push_back({number, value & 0xFFFFFF}); }
};

class RegisterCache {
public:
    RegisterCache(CDriver &driver, const Wiring &wiring) : driver(driver), wiring(wiring) {}

    uint32_t Read(uint32_t address, uint8_t count = 1); // as the cache knows it, else from the chip
    void Write(uint32_t address, uint32_t value, uint32_t mask = wholeRegister);
    void WriteWord(uint32_t address, uint32_t value, uint32_t mask = wholeRegister); // of two registers
    void SetBits(uint32_t address, uint32_t mask, bool on) { Write(address, on ? mask : 0, mask); }
    // Writes registers in their order. Where only some bits change and the rest is unknown, all such
    // registers are read before the first one is written.
    void Write(std::span<const Register> registers) { Send(registers, {}, Completion::AtOnce); }
    void Send(const RegisterBatch &batch, Completion completion)
    {
        Send(batch.registers, batch.timers, completion);
    }
    // Writes neighbouring registers on the plain bus in one transfer, for chips that can't hold changes back:
    // so the chip never has only some of the new values.
    void WriteTogether(RegisterBatch neighbours);
    bool Holds(const RegisterBatch &batch) const; // true: Write would send nothing of it
    bool Holds(const Register &write) const;
    void Invalidate(); // the chip has lost its state

    // The writes that would bring registers and timers to what they hold now, for a bus to the chip.
    std::vector<devicedriver::RegisterAccess> Recall(const devicedriver::RegisterBus &bus,
                                                     std::span<const AddressRange> registers,
                                                     std::span<const uint8_t> timers);
    const devicedriver::RegisterBus &Bus() const { return wiring.bus; }

private:
    void Send(std::span<const Register> registers, std::span<const Timer> timers, Completion completion);
    const std::optional<uint32_t> &Known(uint32_t address) const;
    bool Holds(const Timer &timer) const;
    std::optional<uint32_t> &Place(uint16_t address);
    void Keep(uint32_t address, int count, uint32_t value);

    CDriver &driver;
    const Wiring wiring;
    // The known values, register by register. There is a page for each upper byte of an address that was
    // used.
    using Page = std::array<std::optional<uint32_t>, 256>;
    std::array<std::unique_ptr<Page>, 256> known;
    std::map<uint32_t, uint32_t> knownTimers;
};

} // namespace sensor
