// The cameras that are connected to this computer, over all technologies, and the watch over their coming and
// going: it tells those that are open, and the application.
#pragma once
#include "device/userevents.h"
#include "devicedriver/driver.h"
#include "devicedriver/records.h"
#include <algorithm>
#include <array>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

class CCameraList {
public:
    using Camera = devicedriver::CameraRecord; // with its device id in the place of the index

    static CCameraList &Instance(); // built on first use, without a thread; never destroyed, as CLibrary

    std::vector<Camera> Read();

    // These fail with 14 for a device id without a camera, or without a driver for its technology.
    std::unique_ptr<devicedriver::IDriver> CreateDeviceDriver(uint32_t deviceId);
    devicedriver::DeviceInformation ReadInformation(uint32_t deviceId);

    // From now on changes of a technology's cameras are noticed.
    void Watch(devicedriver::Technology technology);

    // The events and messages of such changes need no open camera.
    static bool IsKnown(uint32_t event);
    void WatchFor(uint32_t event);
    void EnableMessage(uint32_t message, uint32_t window);
    UserEventManager userEvents;

private:
    struct Connection {
        std::unique_ptr<devicedriver::ISystemDriver> driver;
        std::shared_ptr<oslib::CEvent> changed;
        std::thread watcher;
    };

    CCameraList();
    Connection &Find(devicedriver::Technology technology);
    void WatchLoop(Connection &connection, std::vector<Camera> known);
    void Tell(devicedriver::Technology technology, bool came, uint32_t deviceId);

    std::vector<Connection> connections;
    std::mutex mutex;                  // of the watchers' start, and of the windows
    std::array<uint32_t, 2> windows{}; // for cameras that come and that go
};

// Which camera an application means: the first one that is free, one by its camera id, or one by its device
// id.
class CameraSelector {
public:
    explicit CameraSelector(uint32_t word)
        : withoutSensor(word & 0x40000), byDeviceId(word & 0x8000),
          id(byDeviceId ? std::max(word & 0x7FF, 1U) : word & 0x7FFF)
    {
    }
    const bool withoutSensor; // it is left as it is
    bool Takes(const CCameraList::Camera &camera) const
    {
        return byDeviceId ? camera.deviceIndex == id : id == 0 || camera.cameraId == id;
    }

private:
    const bool byDeviceId;
    const uint32_t id;
};
