// Stands between the library and a camera's driver, for tests that watch, change or refuse its requests.
#pragma once
#include "devicedriver/cdriver.h"
#include "devicedriver/driver.h"
#include "devicedriver/packets.h"
#include "devicedriver/requests.h"

class DriverBetween : public devicedriver::IDriver {
public:
    explicit DriverBetween(std::unique_ptr<IDriver> next) : next(std::move(next)) {}

    devicedriver::Status Open() override { return next->Open(); }
    void Close() override { next->Close(); }
    bool IsOpen() const override { return next->IsOpen(); }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(devicedriver::RemoteEvent kind) override
    {
        return next->CreateRemoteEvent(kind);
    }
    devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        if (static_cast<devicedriver::Request>(code) == devicedriver::Request::VendorCommand) {
            const auto &packet = reinterpret_cast<devicedriver::PacketRecord &>(buffer[0]).packet;
            if (packet.GetCommand() == packet.SetPixelClock) boardClock = packet.Get<uint16_t>(4);
        }
        return next->IoControl(code, buffer);
    }
    int boardClock = 0; // MHz, as it was last set

private:
    const std::unique_ptr<IDriver> next;
};

// A register of a device on the sensor's bus, as applications read it.
inline uint16_t ReadRegister16(CDriver &driver, uint8_t bus, uint16_t address)
{
    uint8_t bytes[2];
    driver.ReadI2c(bus, address, 0, bytes);
    return static_cast<uint16_t>(bytes[0] << 8 | bytes[1]);
}
