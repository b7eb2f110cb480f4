#include "devicedriver/simulation/systemdriver.h"
#include "devicedriver/simulation/driver.h"

using namespace devicedriver;

namespace simulation {
namespace {

class SystemDriver final : public ISystemDriver {
public:
    explicit SystemDriver(std::vector<std::shared_ptr<Camera>> cameras) : cameras(std::move(cameras))
    {
        for (const auto &camera : this->cameras) camera->ReportChangesTo(changed);
    }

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

    Status List(CameraListHeader &header, std::span<CameraRecord> records)
    {
        if (header.count > records.size()) return status::invalidParameter;
        const auto room = records.first(header.count);
        header.count = 0;
        for (uint32_t index = 1; index <= cameras.size(); index++) {
            Camera *camera = Find(index);
            if (!camera) continue;
            if (header.count < room.size()) room[header.count] = camera->Describe(index);
            header.count++;
        }
        return status::success;
    }

    Status GetInformation(DeviceInformation &record)
    {
        Camera *camera = Find(record.deviceIndex);
        if (!camera) return status::noSuchDevice;
        record = camera->GetInformation(record.deviceIndex);
        return status::success;
    }

    Status Reenumerate(Reenumeration &record)
    {
        Camera *camera = Find(record.deviceIndex);
        if (!camera) return status::noSuchDevice;
        camera->Unplug();
        return status::success;
    }

    Status RereadSettings(Word &) { return status::success; }

    const std::vector<std::shared_ptr<Camera>> cameras;
    const std::shared_ptr<oslib::CEvent> changed = std::make_shared<oslib::CEvent>();
    std::atomic<bool> open = false;
};

std::span<const RequestRow> SystemDriver::Requests()
{
    static constexpr RequestRow requests[] = {
        Row<&SystemDriver::List>(Request::CameraList),
        Row<&SystemDriver::GetInformation>(Request::DeviceInformation),
        Row<&SystemDriver::Reenumerate>(Request::Reenumerate),
        Row<&SystemDriver::RereadSettings>(Request::RereadSettings),
    };
    return requests;
}

} // namespace

std::unique_ptr<ISystemDriver> MakeSystemDriver(Technology::Code technology)
{
    std::vector<std::shared_ptr<Camera>> cameras;
    for (const CameraSettings &settings : ReadSettings())
        if (settings.GetTechnology() == technology) cameras.push_back(std::make_shared<Camera>(settings));
    return std::make_unique<SystemDriver>(std::move(cameras));
}

} // namespace simulation
