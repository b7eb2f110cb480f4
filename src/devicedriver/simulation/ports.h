// What a simulated board has besides its chip: two lines with a wire between them, a PWM generator, an LED,
// and a device on each bus.
#pragma once
#include "devicedriver/packets.h"
#include "devicedriver/registerrecords.h"
#include <array>
#include <span>

namespace simulation {

class Ports {
public:
    static constexpr uint8_t lines = 3, i2cDevice = 56;

    explicit Ports(uint32_t pwmTick) : pwmTick(pwmTick) {} // ns
    void Command(devicedriver::Packet &packet);            // leaves packets for other parts as they are
    uint8_t Levels() const;
    void Transfer(const devicedriver::RegisterBlock &block, std::span<uint8_t> data); // with the I2C device

private:
    uint32_t pwmTick, period = 0, high = 0, pwmLines = 0;
    std::array<uint8_t, 256> levels{}; // that were set, by group
    uint8_t outputs = 0;
    uint8_t spiByte = 0; // the last one sent: the device answers the next with it
    std::array<uint8_t, 256> i2cRegisters{};
    uint8_t i2cNext = 0; // the register for a transfer that names none
};

} // namespace simulation
