/*
 * Answers packets about lines, PWM, LED and SPI, and serves I2C transfers from a register array.
 * Command stores settings or answers from them. Levels works out the lines anew from those
 * settings and the clock at each call, so a running PWM needs no thread.
 */
#include "devicedriver/simulation/ports.h"
#include "oslib/time.h"
#include <utility>

using namespace devicedriver;

namespace simulation {
namespace {

constexpr uint8_t led = 0x80; // in Packet::TriggerAndFlash

} // namespace

// The two lines are wired together, so an input reads what the other line puts out.
uint8_t Ports::Levels() const
{
    const auto now =
        static_cast<uint64_t>(oslib::Clock::now().time_since_epoch() / std::chrono::nanoseconds(1));
    // Period 0 means no PWM and must be tested first, as the modulo would divide by zero. With
    // period 10 and high 3, ticks 0 to 2 of each ten are high.
    const bool pulse = period && now / pwmTick % period < high;
    const uint32_t driven = ((levels[Packet::Lines] & ~pwmLines) | (pulse ? pwmLines : 0)) & outputs;
    // With only bit 0 an output and high, driven is 1 and the input bit 2 joins it, which gives 3.
    return static_cast<uint8_t>(driven | (driven ? lines & ~outputs : 0));
}

void Ports::Command(Packet &packet)
{
    const uint8_t group = packet.Get(2), mask = packet.Get(3);
    switch (packet.GetCommand()) {
    case Packet::ExchangeSpiByte:
        packet.Put(2, std::exchange(spiByte, packet.Get(2)));
        break;
    case Packet::GetLevels: {
        const uint32_t asked =
            (group == Packet::Lines || group == Packet::ExtraInputs ? Levels() : levels[group]) & mask;
        // The LED's bit moves from 7 to 31: 0x81 is answered as 0x80000001.
        packet.Put(4, group == Packet::TriggerAndFlash && (asked & led) ? 1U << 31 | (asked ^ led) : asked);
        break;
    }
    case Packet::SetLevels:
        if (group == Packet::LedToggle)
            levels[Packet::TriggerAndFlash] ^= mask;
        else
            levels[group] = static_cast<uint8_t>((levels[group] & ~mask) | (packet.Get(4) & mask));
        break;
    case Packet::GetDirections:
        packet.Put(4, uint32_t(group == Packet::Lines ? outputs & mask : 0));
        break;
    case Packet::SetDirections:
        if (group == Packet::Lines) outputs = mask & lines;
        break;
    case Packet::Pwm:
        period = packet.Get<uint32_t>(6);
        high = packet.Get(14) & 1 ? packet.Get<uint32_t>(10) : 0;
        pwmLines = packet.Get<uint32_t>(18);
        break;
    default:
        break;
    }
}

void Ports::Transfer(const RegisterBlock &block, std::span<uint8_t> data)
{
    // Without an address the transfer goes on where the last one ended; the 8-bit index wraps from
    // 255 to 0.
    if (block.flags & RegisterBlock::wideAddress || !(block.flags & RegisterBlock::noAddress))
        i2cNext = static_cast<uint8_t>(block.address);
    for (uint8_t &byte : data) {
        uint8_t &kept = i2cRegisters[i2cNext++];
        block.operation == operation::write ? kept = byte : byte = kept;
    }
}

} // namespace simulation
