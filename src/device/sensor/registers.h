// The registers of a chip behind the board's bus controller. What the chip holds already is not sent again;
// what belongs together goes out as one message.
#pragma once
#include "devicedriver/cdriver.h"
#include <map>
#include <vector>

namespace sensor {

struct Register {
    uint16_t address;
    uint8_t value, mask = 0xFF; // bits outside the mask keep their value
};

// Writes that are collected first and take effect together.
class RegisterBatch {
public:
    // Consecutive registers of one byte, the low byte first.
    void Write(uint32_t address, uint32_t value, int registers = 1);
    void WriteTimer(uint8_t timer, uint32_t value); // 24 bits, on the board

private:
    friend class RegisterCache;
    std::vector<devicedriver::RegisterAccess> writes;
};

class RegisterCache {
public:
    enum Completion : uint32_t { betweenFrames = 1, atOnce = 2 };

    RegisterCache(CDriver &driver, const devicedriver::RegisterBus &bus) : driver(driver), bus(bus) {}

    uint32_t Read(uint32_t address); // what is known, else from the chip
    void Write(uint32_t address, uint32_t value, uint32_t mask = 0xFF);
    void WriteWord(uint32_t address, uint32_t value); // two registers, the low byte first
    void SetBits(uint32_t address, uint32_t mask, bool on) { Write(address, on ? mask : 0, mask); }
    void Write(std::span<const Register> registers);
    bool Holds(const RegisterBatch &batch) const;
    void Send(RegisterBatch batch, Completion completion); // whether it holds them or not
    void Invalidate() { known.clear(); }                   // the chip lost its state

private:
    void Exchange(std::span<devicedriver::RegisterAccess> accesses, Completion completion);

    CDriver &driver;
    const devicedriver::RegisterBus bus;
    std::map<uint32_t, uint32_t> known; // what chip and timers hold
};

} // namespace sensor
