#include "devicedriver/cdriver.h"
#include "core/log.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/memoryrecords.h"
#include "devicedriver/message.h"
#include "devicedriver/registerrecords.h"
#include "oslib/time.h"
#include <algorithm>

using namespace devicedriver;

namespace {

constexpr Status underWay = 259;
constexpr struct {
    Status status;
    KEM_RETURN_CODE code;
} codes[] = {
    {status::success, error::none},
    {underWay, error::none},
    {status::notSupported, error::notSupported},
    {status::requestNotSupported, error::notSupported},
    {status::invalidHandle, error::invalidHandle},
    {status::invalidParameter, error::invalidParameter},
    {status::noSuchDevice, error::noCamera},
    {status::noMemory, error::outOfMemory},
    {status::accessDenied, error::accessDenied},
    {status::crcError, error::checksum},
    {status::timeout, error::timeout},
    {status::ioError, error::ioRequestFailed},
};

Status SendOnce(IDriver &driver, Request request, std::span<std::byte> buffer)
{
    const auto code = static_cast<uint32_t>(request);
    const Status status = driver.IoControl(code, buffer);
    WriteTrace(boardIoLog, "request 0x%06X, %zu bytes: 0x%08X", code, buffer.size(), status);
    return status;
}

} // namespace

void CheckStatus(Status status)
{
    const auto row = std::ranges::find(codes, status, [](const auto &row) { return row.status; });
    Require(row != std::end(codes), error::unspecified);
    Require(row->code == error::none, row->code);
}

Status SendRequest(IDriver &driver, Request request, std::span<std::byte> buffer)
{
    if (SentOnce::isActive) return SendOnce(driver, request, buffer);
    std::vector<std::byte> asked; // the driver may write into the buffer before it fails
    const bool mayRepeat = Attempt([&] { asked.assign(buffer.begin(), buffer.end()); });
    const Status status = SendOnce(driver, request, buffer);
    if (status != status::ioError || !mayRepeat) return status;
    std::ranges::copy(asked, buffer.begin());
    return SendOnce(driver, request, buffer);
}

CDriver::CDriver(std::unique_ptr<IDriver> device) { Reconnect(std::move(device)); }

CDriver::~CDriver()
{
    Attempt([this] { Close(); });
}

void CDriver::Close()
{
    const auto last = Device();
    if (!last || !last->IsOpen()) return;
    uint32_t noClock = 0;
    Attempt([&] { Control(Request::Clock, noClock); });
    last->Close();
}

void CDriver::Reconnect(std::unique_ptr<IDriver> next)
{
    Close();
    if (next) CheckStatus(next->Open());
    {
        std::lock_guard lock(mutex);
        device = std::move(next);
    }
    driverMode = 0;
    uint32_t opened = 1;
    if (Device()) Control(Request::Opened, opened);
}

std::shared_ptr<IDriver> CDriver::Device() const
{
    std::lock_guard lock(mutex);
    return device;
}

void CDriver::Control(Request request, std::span<std::byte> buffer)
{
    const auto current = Device();
    Require(current != nullptr, error::driverNotLoaded);
    Require(current->IsOpen(), error::noCamera);
    CheckStatus(SendRequest(*current, request, buffer));
}

std::shared_ptr<oslib::CEvent> CDriver::CreateRemoteEvent(RemoteEvent kind)
{
    const auto current = Device();
    Require(current != nullptr, error::noCamera);
    return current->CreateRemoteEvent(kind);
}

std::shared_ptr<talvo::Features> CDriver::GetFeatures() const
{
    const auto current = Device();
    return current ? current->GetFeatures() : nullptr;
}

void CDriver::ReadMemory(uint32_t area, uint32_t offset, std::span<std::byte> data)
{
    Message message(MemoryHeader{0, 0, area, offset, static_cast<uint32_t>(data.size())}, data.size());
    Control(Request::ReadMemory, message.All());
    std::ranges::copy(message.Data(), data.begin());
}

void CDriver::WriteMemory(uint32_t area, uint32_t offset, std::span<const std::byte> data)
{
    Message message(MemoryHeader{0, 0, area, offset, static_cast<uint32_t>(data.size())}, data);
    Control(Request::WriteMemory, message.All());
}

void CDriver::ReadMemory(const MemoryPlace &place, std::span<std::byte> data)
{
    ReadMemory(place.area, place.offset, data);
}

void CDriver::WriteMemory(const MemoryPlace &place, std::span<const std::byte> data)
{
    WriteMemory(place.area, place.offset, data);
}

void CDriver::ReadI2c(uint8_t bus, uint16_t address, uint8_t flags, std::span<uint8_t> data)
{
    RegisterBlock block{operation::read, flags, address, bus, static_cast<uint8_t>(data.size()), {}};
    Require(data.size() <= sizeof block.data);
    Control(Request::SensorRegisters, block);
    std::copy_n(block.data, data.size(), data.begin());
}

void CDriver::WriteI2c(uint8_t bus, uint16_t address, uint8_t flags, std::span<const uint8_t> data)
{
    RegisterBlock block{operation::write, flags, address, bus, static_cast<uint8_t>(data.size()), {}};
    Require(data.size() <= sizeof block.data - sizeof address); // both go out in one transfer
    std::ranges::copy(data, block.data);
    Control(Request::SensorRegisters, block);
}

void CDriver::WriteRegister16(uint8_t bus, uint16_t address, uint16_t value)
{
    const uint8_t bytes[] = {static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
    WriteI2c(bus, address, 0, bytes);
}

void CDriver::Send(const Packet &packet, uint32_t length)
{
    PacketRecord record{length, 0, 0, packet};
    Control(Request::VendorCommand, record);
}

void CDriver::Ask(Packet &packet, uint32_t length, uint32_t replyLength, uint32_t mode)
{
    PacketRecord record{length, replyLength, mode, packet};
    Control(Request::VendorRequest, record);
    packet = record.packet;
}

void CDriver::SendEnableCommand(bool on) { Send(Packet(Packet::SwitchReset).Put(2, on), 3); }

void CDriver::SendSwitchCommand(bool on, uint8_t channels, uint16_t value)
{
    Send(Packet(Packet::SwitchSupplies).Put(2, on).Put(3, channels).Put(4, value), 6);
}

void CDriver::SetDriverMode(uint32_t next, uint16_t clock)
{
    constexpr uint8_t reset = 2;
    for (const uint8_t bit : std::initializer_list<uint8_t>{1, 4, reset}) {
        if (!((next ^ driverMode) & bit)) continue;
        if (bit == reset)
            SendEnableCommand(next & bit);
        else
            SendSwitchCommand(next & bit, bit, clock);
        driverMode ^= bit;
    }
}

void CDriver::SetPixelClock(uint16_t mhz, Packet::ClockOption option)
{
    Send(Packet(Packet::SetPixelClock).Put(2, option).Put(4, mhz), 6);
}

void CDriver::SendTimedCommand(uint16_t value1, uint16_t value2, uint32_t milliseconds)
{
    constexpr uint8_t withTime = 1;
    Packet packet(Packet::TellTiming);
    packet.Put(2, withTime).Put(4, value1).Put(6, value2).Put(8, milliseconds);
    const KEM_RETURN_CODE code = CodeOf([&] { Send(packet, sizeof packet); });
    if (code != error::notSupported)
        Require(code == error::none, code);
    else if (milliseconds)
        oslib::Sleep(milliseconds + 10);
}

uint8_t CDriver::ExchangeSpiByte(uint8_t sent)
{
    const SentOnce once;
    Packet packet(Packet::ExchangeSpiByte);
    Ask(packet.Put(2, sent), 3, 3);
    return packet.Get(2);
}

uint32_t CDriver::ReadConfigRegister(uint16_t address)
{
    Packet packet(Packet::AccessConfiguration);
    packet.Put(6, operation::read).Put(8, address);
    Ask(packet, 14, 14);
    return packet.Get<uint32_t>(10);
}

void CDriver::WriteConfigRegister(uint16_t address, uint32_t value)
{
    Send(Packet(Packet::AccessConfiguration).Put(6, operation::write).Put(8, address).Put(10, value), 14);
}

void CDriver::WriteAbility(uint32_t ability, std::span<const std::byte> payload, uint32_t operation)
{
    Message message(AbilityHeader{ability, operation, static_cast<uint32_t>(payload.size())}, payload);
    Control(Request::WriteAbility, message.All());
}

void CDriver::ReadAbility(uint32_t ability, std::span<std::byte> payload)
{
    Message message(AbilityHeader{ability, 0, static_cast<uint32_t>(payload.size())}, payload.size());
    Control(Request::ReadAbility, message.All());
    std::ranges::copy(message.Data(), payload.begin());
}
