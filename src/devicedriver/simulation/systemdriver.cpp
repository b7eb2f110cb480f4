// The system drivers of USB and network cameras, over the simulated ones.
#include "core/errors.h"
#include "devicedriver/simulation/driver.h"
#include <algorithm>
#include <cstring>
#include <utility>

using namespace devicedriver;

namespace simulation {
namespace {

class SystemDriver final : public ISystemDriver {
public:
    SystemDriver(Technology technology, std::vector<std::shared_ptr<Camera>> cameras)
        : technology(technology), cameras(std::move(cameras))
    {
        for (const auto &camera : this->cameras) camera->ReportChangesTo(changed);
    }

    Technology GetTechnology() const override { return technology; }
    Status Open() override
    {
        open = true;
        return status::success;
    }
    void Close() override { open = false; }
    bool IsOpen() const override { return open; }

    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        return open ? Answer(*this, Requests(), code, buffer) : status::accessDenied;
    }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(RemoteEvent kind) override
    {
        return kind == RemoteEvent::DevicesChanged ? changed : nullptr;
    }
    std::unique_ptr<IDriver> CreateDeviceDriver(uint32_t deviceIndex) override
    {
        Camera *camera = Find(deviceIndex);
        return camera ? camera->CreateDriver() : nullptr;
    }

private:
    static std::span<const RequestRow> Requests();

    // Indexes count from 1.
    Camera *Find(uint32_t index) const
    {
        return index && index <= cameras.size() && cameras[index - 1]->IsPlugged() ? cameras[index - 1].get()
                                                                                   : nullptr;
    }

    Status List(std::span<std::byte> buffer)
    {
        CameraListHeader header;
        std::memcpy(&header, buffer.data(), sizeof header);
        const size_t room = (buffer.size() - sizeof header) / sizeof(CameraRecord);
        if (header.count > room) return status::invalidParameter;
        const uint32_t wanted = std::exchange(header.count, 0);
        for (uint32_t index = 1; index <= cameras.size(); index++) {
            if (!Find(index)) continue;
            const CameraRecord record = cameras[index - 1]->Describe(index);
            if (header.count < wanted)
                std::memcpy(&buffer[sizeof header + header.count * sizeof record], &record, sizeof record);
            header.count++;
        }
        std::memcpy(buffer.data(), &header, sizeof header);
        return status::success;
    }

    Status GetInformation(DeviceInformation &record)
    {
        Camera *camera = Find(record.deviceIndex);
        if (!camera) return status::noSuchDevice;
        record = camera->GetInformation(record.deviceIndex);
        return status::success;
    }

    Status Reenumerate(std::span<std::byte> buffer)
    {
        uint32_t deviceIndex;
        std::memcpy(&deviceIndex, &buffer[4], sizeof deviceIndex);
        Camera *camera = Find(deviceIndex);
        if (!camera) return status::noSuchDevice;
        camera->Unplug();
        return status::success;
    }

    Status Accept(std::span<std::byte>) { return status::success; }

    const Technology technology;
    const std::vector<std::shared_ptr<Camera>> cameras;
    const std::shared_ptr<oslib::CEvent> changed = std::make_shared<oslib::CEvent>();
    std::atomic<bool> open = false;
};

std::span<const RequestRow> SystemDriver::Requests()
{
    static constexpr RequestRow requests[] = {
        Row<&SystemDriver::List>(Request::CameraList, sizeof(CameraListHeader)),
        Row<&SystemDriver::GetInformation>(Request::DeviceInformation),
        Row<&SystemDriver::Reenumerate>(Request::Reenumerate, 32),
        Row<&SystemDriver::Accept>(Request::RereadSettings, 4),
    };
    return requests;
}

} // namespace
} // namespace simulation

namespace devicedriver {

std::vector<std::unique_ptr<ISystemDriver>> CreateSystemDrivers()
{
    std::vector<std::shared_ptr<simulation::Camera>> usb, network;
    for (const auto &settings : simulation::ReadSettings())
        (settings.boardType < 0x80 ? usb : network).push_back(std::make_shared<simulation::Camera>(settings));
    std::vector<std::unique_ptr<ISystemDriver>> drivers;
    drivers.push_back(std::make_unique<simulation::SystemDriver>(Technology::Usb, std::move(usb)));
    drivers.push_back(std::make_unique<simulation::SystemDriver>(Technology::Network, std::move(network)));
    return drivers;
}

} // namespace devicedriver
