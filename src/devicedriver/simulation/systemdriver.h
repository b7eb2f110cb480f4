// The system drivers of USB and network cameras, over the simulated ones.
#pragma once
#include "devicedriver/emulateddriver.h"
#include "devicedriver/networkrecords.h"
#include "devicedriver/simulation/camera.h"
#include "devicedriver/technologies.h"

namespace simulation {

// The system driver of the USB cameras. The network's has all of it, and more (network.h).
class SystemDriver : public devicedriver::ISystemDriver {
public:
    explicit SystemDriver(std::vector<std::shared_ptr<Camera>> cameras);

    Status Open() override;
    void Close() override { open = false; }
    bool IsOpen() const override { return open; }
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override;
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(devicedriver::RemoteEvent kind) override;
    std::unique_ptr<IDriver> CreateDeviceDriver(uint32_t deviceIndex) override;

protected:
    Camera *Find(uint32_t index) const; // it counts from 1; null: no such camera is plugged in

    // What the bus adds to what a camera reports of itself.
    virtual void Complete(uint32_t /*index*/, devicedriver::CameraRecord &) {}
    virtual void Complete(uint32_t /*index*/, VxDeviceInfo &) {}

    const std::vector<std::shared_ptr<Camera>> cameras;

private:
    static const devicedriver::RequestRow requests[];

    Status List(devicedriver::CameraListHeader &header, std::span<devicedriver::CameraRecord> records);
    Status GetInformation(devicedriver::DeviceInformation &record);
    Status Reenumerate(devicedriver::Reenumeration &record);
    template <bool write> Status AccessMemory(devicedriver::MemoryHeader &place, std::span<std::byte> data);
    Camera *FindPort(devicedriver::SerialPortHeader &header) const;
    Status WriteSerialPort(devicedriver::SerialPortWrite &record);
    Status SetUpSerialPort(devicedriver::SerialPortSetup &record);

    const std::shared_ptr<oslib::CEvent> changed = std::make_shared<oslib::CEvent>();
    std::atomic<bool> open = false;
};

// With those cameras of simulation.ini whose boards belong to the technology.
std::unique_ptr<devicedriver::ISystemDriver> MakeSystemDriver(devicedriver::Technology::Code technology);

} // namespace simulation
