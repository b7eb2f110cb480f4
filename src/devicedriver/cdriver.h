// A camera's connection to its driver, as the parts of the camera use it: typed requests, memory areas,
// registers, firmware packets and camera abilities. Every failure is thrown as an internal code.
#pragma once
#include "core/bytes.h"
#include "core/errors.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/driver.h"
#include "devicedriver/memorymap.h"
#include "devicedriver/packets.h"
#include "devicedriver/requests.h"
#include <mutex>
#include <utility>

// Throws a failure as the code that belongs to it.
void CheckStatus(devicedriver::Status status);

// Every request to a driver goes this way, and into the log of requests. One that a cable or a busy bus has
// disturbed is sent once more.
devicedriver::Status SendRequest(devicedriver::IDriver &driver, devicedriver::Request request,
                                 std::span<std::byte> buffer);

// While one lives, that second try is left out on this thread. It is for what acts each time that it is sent:
// if only the answer was lost, it would be done twice. So whoever asked for it learns of the failure instead.
class SentOnce {
public:
    SentOnce() : before(std::exchange(isActive, true)) {}
    ~SentOnce() { isActive = before; }
    SentOnce(const SentOnce &) = delete;
    static inline thread_local bool isActive = false;

private:
    const bool before;
};

using devicedriver::AbilityHeader, devicedriver::memoryMap, devicedriver::MemoryPlace, devicedriver::Packet;

class CDriver {
public:
    // Opens the device. Without one every request fails with driverNotLoaded.
    explicit CDriver(std::unique_ptr<devicedriver::IDriver> device);
    ~CDriver();
    CDriver(const CDriver &) = delete;

    void Close(); // every request then fails with noCamera
    // Goes on with another device, as when a camera was plugged in again. Requests that are under way in
    // other threads end with the old one.
    void Reconnect(std::unique_ptr<devicedriver::IDriver> device);

    void Control(devicedriver::Request request, std::span<std::byte> buffer);
    void Control(devicedriver::Request request, Record auto &record) { Control(request, BytesOf(record)); }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(devicedriver::RemoteEvent kind);
    // The features of a camera behind the SDK; null for all other cameras. Once the camera was unplugged and
    // has come back, they are new ones.
    std::shared_ptr<talvo::Features> GetFeatures() const;

    void ReadMemory(uint32_t area, uint32_t offset, std::span<std::byte> data);
    template <Record Type> Type ReadMemory(uint32_t area, uint32_t offset)
    {
        Type record;
        ReadMemory(area, offset, BytesOf(record));
        return record;
    }
    void WriteMemory(uint32_t area, uint32_t offset, std::span<const std::byte> data);
    // These begin at the first byte of the place, and may read or write less than the whole.
    template <Record Type> Type ReadMemory(const MemoryPlace &place)
    {
        Type record;
        ReadMemory(place, BytesOf(record));
        return record;
    }
    void ReadMemory(const MemoryPlace &place, std::span<std::byte> data);
    void WriteMemory(const MemoryPlace &place, std::span<const std::byte> data);

    // A device on the sensor's bus; the flags are those of a RegisterBlock.
    void ReadI2c(uint8_t bus, uint16_t address, uint8_t flags, std::span<uint8_t> data);
    void WriteI2c(uint8_t bus, uint16_t address, uint8_t flags, std::span<const uint8_t> data);
    // A register of 16 bits of such a device, the high byte first.
    void WriteRegister16(uint8_t bus, uint16_t address, uint16_t value);

    void Send(const Packet &packet, uint32_t length); // no reply
    // The reply comes in the packet.
    void Ask(Packet &packet, uint32_t length, uint32_t replyLength, uint32_t mode = 0);

    // What all boards understand.
    void SendEnableCommand(bool on);                                       // on, then off: sensor reset
    void SendSwitchCommand(bool on, uint8_t channels, uint16_t value = 0); // the sensor's supplies
    // Reset and supplies as one word, for service tools: bit 1 is the reset, bits 0 and 2 are supplies. Only
    // what changes is sent.
    void SetDriverMode(uint32_t next, uint16_t clock);
    uint32_t GetDriverMode() const { return driverMode; }
    void SetPixelClock(uint16_t mhz, Packet::ClockOption option = Packet::SetRate);
    // Tells the board that the sensor has a new timing. If the board doesn't know this command, the call
    // waits as long as the sensor needs for the change.
    void SendTimedCommand(uint16_t value1, uint16_t value2, uint32_t milliseconds);
    uint8_t ExchangeSpiByte(uint8_t sent);
    uint32_t ReadConfigRegister(uint16_t address); // of the board
    void WriteConfigRegister(uint16_t address, uint32_t value);

    // Camera abilities: numbered records that the camera's board understands.
    void WriteAbility(uint32_t ability, std::span<const std::byte> payload,
                      uint32_t operation = AbilityHeader::apply);
    void WriteAbility(uint32_t ability, const Record auto &record, uint32_t operation = AbilityHeader::apply)
    {
        WriteAbility(ability, BytesOf(record), operation);
    }
    void ReadAbility(uint32_t ability, std::span<std::byte> payload);
    template <Record Type> Type ReadAbility(uint32_t ability)
    {
        Type record;
        ReadAbility(ability, BytesOf(record));
        return record;
    }

private:
    std::shared_ptr<devicedriver::IDriver> Device() const;

    mutable std::mutex mutex; // guards the pointer
    std::shared_ptr<devicedriver::IDriver> device;
    uint32_t driverMode = 0;
};
