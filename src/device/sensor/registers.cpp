#include "device/sensor/registers.h"
#include "devicedriver/message.h"
#include <algorithm>

using namespace devicedriver;

namespace sensor {
namespace {

constexpr uint8_t timerAddressBytes = 1, timerBytes = 3;

uint32_t KeyOf(const RegisterAccess &access)
{
    return access.addressBytes == timerAddressBytes ? ~access.address : access.address;
}

} // namespace

void RegisterBatch::Write(uint32_t address, uint32_t value, int registers)
{
    for (int i = 0; i < registers; i++)
        writes.push_back({operation::write, 0, 2, 1, address + i, value >> 8 * i & 0xFF});
}

void RegisterBatch::WriteTimer(uint8_t timer, uint32_t value)
{
    writes.push_back({operation::write, 0, timerAddressBytes, timerBytes, timer, value & 0xFFFFFF});
}

uint32_t RegisterCache::Read(uint32_t address)
{
    if (const auto found = known.find(address); found != known.end()) return found->second;
    RegisterAccess access{operation::read, 0, bus.addressBytes, bus.dataBytes, address, 0};
    Exchange({&access, 1}, atOnce);
    return access.value;
}

void RegisterCache::Write(uint32_t address, uint32_t value, uint32_t mask)
{
    if (mask != 0xFF) value = (Read(address) & ~mask) | (value & mask);
    if (const auto found = known.find(address); found != known.end() && found->second == value) return;
    RegisterAccess access{operation::write, 0, bus.addressBytes, bus.dataBytes, address, value};
    Exchange({&access, 1}, atOnce);
}

void RegisterCache::WriteWord(uint32_t address, uint32_t value)
{
    Write(address, value & 0xFF);
    Write(address + 1, value >> 8 & 0xFF);
}

void RegisterCache::Write(std::span<const Register> registers)
{
    for (const auto &[address, value, mask] : registers) Write(address, value, mask);
}

bool RegisterCache::Holds(const RegisterBatch &batch) const
{
    return std::ranges::all_of(batch.writes, [this](const RegisterAccess &write) {
        const auto found = known.find(KeyOf(write));
        return found != known.end() && found->second == write.value;
    });
}

void RegisterCache::Send(RegisterBatch batch, Completion completion) { Exchange(batch.writes, completion); }

void RegisterCache::Exchange(std::span<RegisterAccess> accesses, Completion completion)
{
    // After a failure nobody knows what the chip holds.
    for (const RegisterAccess &access : accesses) known.erase(KeyOf(access));

    Message message(RegisterMessageHeader{static_cast<uint32_t>(accesses.size()), completion, bus},
                    std::as_bytes(accesses));
    driver.Control(Request::RegisterMessage, message.All());
    std::ranges::copy(message.Data(), std::as_writable_bytes(accesses).begin());
    Require(std::ranges::none_of(accesses, &RegisterAccess::failed), error::ioRequestFailed);

    for (const RegisterAccess &access : accesses) known[KeyOf(access)] = access.value;
}

} // namespace sensor
