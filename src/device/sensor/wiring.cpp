/*
 * Carries register reads and writes to the driver over the transport that Wiring names. Register
 * messages and board lists go through Exchange, which brings the answers back into the caller's
 * list, while the plain bus takes one block for each value. A value that spans several registers
 * is split and joined by the same shifts, so a read gives back what a write of the same width
 * sent. Nothing is kept between calls.
 */
#include "device/sensor/wiring.h"
#include "devicedriver/message.h"
#include <algorithm>

using namespace devicedriver;

namespace sensor {
namespace {

// Sends a header and a list. The driver writes its answers into the same list.
template <class Item>
void Exchange(CDriver &driver, Request request, const auto &header, std::span<Item> items)
{
    Message message(header, std::as_bytes(items));
    driver.Control(request, message.All());
    // The answers arrive in the message's buffer. Without this copy a read would give back the
    // zeros that were sent, and SendMessage would miss the failed flags.
    std::ranges::copy(message.Data(), std::as_writable_bytes(items).begin());
}

// ---- Register messages

void Append(std::vector<RegisterAccess> &accesses, const Wiring &wiring, uint8_t operation,
            const Register &at)
{
    // One access for each register, with its share of the value. With 8 data bits, count 2 and
    // value 0x1234, the first address gets 0x12 and the next 0x34; with lowByteFirst it is the
    // other way round.
    for (uint8_t i = 0; i < at.count; i++)
        accesses.push_back({operation, 0, wiring.bus.addressBytes, wiring.bus.dataBytes,
                            static_cast<uint32_t>(at.address + i),
                            at.value >> wiring.Shift(i, at.count) & wiring.Ones(1)});
}

void SendMessage(CDriver &driver, const RegisterBus &bus, std::span<RegisterAccess> accesses, Completion when)
{
    const RegisterMessageHeader header{static_cast<uint32_t>(accesses.size()), static_cast<uint32_t>(when),
                                       bus};
    Exchange(driver, Request::RegisterMessage, header, accesses);
    // Each access has its own failed flag, so a request that went through as a whole may still
    // hold one that didn't.
    Require(std::ranges::none_of(accesses, &RegisterAccess::failed), error::ioRequestFailed);
}

uint32_t ReadByMessage(CDriver &driver, const Wiring &wiring, const Register &at)
{
    std::vector<RegisterAccess> accesses;
    Append(accesses, wiring, operation::read, at);
    SendMessage(driver, wiring.bus, accesses, Completion::AtOnce);
    uint32_t value = 0;
    // The mask drops what lies above the register's width before the shift, else it would spill
    // into the part of another register. Two registers of 8 bits with 0x12 and 0x34 give 0x1234,
    // high part first.
    for (uint8_t i = 0; i < at.count; i++)
        value |= (accesses[i].value & wiring.Ones(1)) << wiring.Shift(i, at.count);
    return value;
}

// ---- The plain bus

// All bytes of a value go in one transfer, so that the chip never holds half of a value.
uint32_t Transfer(CDriver &driver, const Wiring &wiring, uint8_t operation, const Register &at)
{
    // Indexed by the number of address bytes, which must therefore be 0, 1 or 2.
    constexpr uint8_t flags[] = {RegisterBlock::noAddress, 0, RegisterBlock::wideAddress};
    const auto length = static_cast<uint8_t>(wiring.bus.dataBytes * at.count);
    // The shift of each byte in the order of sending. For two bytes of 0x1234 the shifts are 8 and
    // 0, which sends 0x12 first; with lowByteFirst they are 0 and 8. The value has 32 bits, so
    // length may be 4 at most.
    const auto shift = [&](int byte) { return 8 * (wiring.lowByteFirst ? byte : length - 1 - byte); };
    const uint16_t address = wiring.bus.addressBytes == 1 ? at.address & 0xFF : at.address; // without a page
    RegisterBlock block{operation, flags[wiring.bus.addressBytes], address, wiring.bus.device, length, {}};
    for (int i = 0; i < length; i++) block.data[i] = static_cast<uint8_t>(at.value >> shift(i));
    driver.Control(Request::SensorRegisters, block);
    // The driver answers in the same block. Write ignores this result.
    uint32_t value = 0;
    for (int i = 0; i < length; i++) value |= uint32_t(block.data[i]) << shift(i);
    return value;
}

// ---- Registers of the board

// The board reaches them by a serial bus. Whatever the failure, a transfer gets three tries.
void SendToBoard(CDriver &driver, uint32_t operation, std::span<BoardRegister> list)
{
    const BoardRegisterHeader header{static_cast<uint32_t>(list.size()), operation};
    const auto send = [&] { Exchange(driver, Request::BoardRegisters, header, list); };
    // Attempt makes the first try and WithSecondTry the other two. Exchange changes the list only
    // after the driver has answered, so a further try sends the same entries.
    if (!Attempt(send)) WithSecondTry(send);
}

} // namespace

uint32_t Wiring::Read(CDriver &driver, uint32_t address, uint8_t count) const
{
    const Register at{.address = static_cast<uint16_t>(address), .value = 0, .count = count};
    if (transport == Transport::Message) return ReadByMessage(driver, *this, at);
    if (transport == Transport::I2c) return Transfer(driver, *this, operation::read, at);
    // The board's path reads a single entry and doesn't look at count. The answer is cut to the
    // data width: with 16 data bits Ones(1) is 0xFFFF.
    BoardRegister entry{at.address, 0};
    SendToBoard(driver, BoardRegisterHeader::read, {&entry, 1});
    return entry.value & Ones(1);
}

void Wiring::Write(CDriver &driver, uint32_t address, uint32_t value, uint8_t count) const
{
    const Register one{.address = static_cast<uint16_t>(address), .value = value, .count = count};
    Write(driver, {&one, 1});
}

std::vector<RegisterAccess> Wiring::Writes(std::span<const Register> registers,
                                           std::span<const Timer> timers) const
{
    std::vector<RegisterAccess> accesses;
    // A timer's number takes one address byte and its value three data bytes, which are its 24
    // bits.
    for (const auto &[number, value] : timers)
        accesses.push_back({operation::writeTimer, 0, 1, 3, number, value});
    for (const Register &write : registers) Append(accesses, *this, operation::write, write);
    return accesses;
}

void Wiring::Write(CDriver &driver, std::span<const Register> registers, std::span<const Timer> timers,
                   Completion completion) const
{
    // Checked before anything is sent, so a refused call leaves the registers as they were.
    Require(timers.empty() || transport == Transport::Message, error::notSupported);
    if (transport == Transport::Message) {
        std::vector<RegisterAccess> accesses = Writes(registers, timers);
        SendMessage(driver, bus, accesses, completion);
    } else if (transport == Transport::I2c) {
        // Each value is a transfer of its own. If one fails, those before it stay written.
        for (const Register &write : registers) Transfer(driver, *this, operation::write, write);
    } else {
        std::vector<BoardRegister> list;
        for (const Register &write : registers) list.push_back({write.address, write.value});
        SendToBoard(driver, BoardRegisterHeader::write, list);
    }
}

// Sends only the first address, followed by the data of all. The list must not be empty, and its
// registers must follow each other without a gap, as their own addresses aren't looked at. Each
// value goes high byte first: 0x1234 in two bytes is sent as 0x12, 0x34.
void Wiring::WriteTogether(CDriver &driver, std::span<const Register> neighbours) const
{
    std::vector<uint8_t> bytes;
    for (const Register &write : neighbours)
        for (int byte = bus.dataBytes; byte > 0;)
            bytes.push_back(static_cast<uint8_t>(write.value >> 8 * --byte));
    driver.WriteI2c(bus.device, neighbours.front().address, 0, bytes);
}

} // namespace sensor
