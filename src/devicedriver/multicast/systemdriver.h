// The system driver of the cameras that other computers control. Applications add them; until it is started
// its list is empty.
#pragma once
#include "devicedriver/driver.h"
#include "devicedriver/multicast/listener.h"
#include "devicedriver/networkrecords.h"

namespace multicast {

using devicedriver::Status;

class SystemDriver final : public devicedriver::ISystemDriver {
public:
    Status Open() override { return devicedriver::status::success; }
    void Close() override {}
    bool IsOpen() const override { return true; }
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override;
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(devicedriver::RemoteEvent kind) override;
    std::unique_ptr<IDriver> CreateDeviceDriver(uint32_t deviceIndex) override;

    // For the driver of a camera. While the camera is open it can't be removed from the list.
    Status OpenCamera(Camera &camera);
    void CloseCamera(Camera &camera);

private:
    Status List(devicedriver::CameraListHeader &header, std::span<devicedriver::CameraRecord> room);
    Status GetInformation(devicedriver::DeviceInformation &record);
    Status Start();
    Status Stop();
    Status Add(devicedriver::CameraKey &record);
    Status Remove(devicedriver::CameraKey &record);
    Status RemoveAll();
    Status Save();
    Status AddSaved();

    Cameras GetCameras();
    bool IsStarted();
    // These are called with the lock held.
    std::shared_ptr<Camera> Find(uint32_t index) const;
    Status Clear();
    Status Changed();

    const std::shared_ptr<oslib::CEvent> changed = std::make_shared<oslib::CEvent>();
    std::mutex mutex; // of all below; only the lock of a camera is taken under it
    Cameras cameras;
    std::unique_ptr<Listener> listener; // from start to stop
};

std::unique_ptr<devicedriver::ISystemDriver> MakeSystemDriver();

} // namespace multicast
