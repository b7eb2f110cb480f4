// The cameras of all technologies that are connected to this computer. The list tells the open ones, and the
// application, which cameras come and go.
#pragma once
#include "device/userevents.h"
#include "devicedriver/camerarecords.h"
#include "devicedriver/cdriver.h"
#include "devicedriver/technologies.h"
#include "vexo.h"
#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

// An open camera, as far as the list knows it. It is called with no lock of the list held.
class CameraWatcher {
public:
    virtual ~CameraWatcher() = default;
    virtual uint32_t GetDeviceId() const = 0;
    // The cameras of its technology have changed: its own may be gone, or back again. Returns true to be
    // called again soon, because the camera is back but not ready yet.
    virtual bool OnCamerasChanged(const std::vector<devicedriver::CameraRecord> &cameras) = 0;
    // Whether this is its own camera, back after it was unplugged.
    virtual bool IsWaitingFor(const devicedriver::CameraRecord &camera) const = 0;
};

class CCameraList {
public:
    using Camera = devicedriver::CameraRecord; // with its device id in the place of the index

    static CCameraList &Instance(); // built on first use, without a thread

    std::vector<Camera> Read();

    // Sends a request to a technology's system driver. Fails with noCamera when there is no such driver.
    void Control(devicedriver::Technology::Code technology, devicedriver::Request request,
                 std::span<std::byte> buffer);
    void Control(devicedriver::Technology::Code technology, devicedriver::Request request,
                 Record auto &record)
    {
        Control(technology, request, BytesOf(record));
    }

    // For cameras that need not be open. Without the camera, or a driver for it, they fail with noCamera.
    std::unique_ptr<devicedriver::IDriver> CreateDeviceDriver(uint32_t deviceId);
    VxDeviceInfo ReadInformation(uint32_t deviceId);
    void ReadMemory(uint32_t deviceId, uint32_t area, uint32_t offset, std::span<std::byte> data);
    template <Record Type> Type ReadMemory(uint32_t deviceId, const devicedriver::MemoryPlace &place)
    {
        Type record;
        ReadMemory(deviceId, place.area, place.offset, BytesOf(record));
        return record;
    }
    void WriteMemory(uint32_t deviceId, uint32_t area, uint32_t offset, std::span<const std::byte> data);
    void Reenumerate(uint32_t deviceId, uint32_t mode = 0); // the camera leaves its bus and comes back

    // Starts to notice which cameras of a technology come and go.
    void Watch(const devicedriver::Technology &technology);
    void AddWatcher(const std::shared_ptr<CameraWatcher> &watcher);
    void RemoveWatcher(const CameraWatcher &watcher);

    // Events and messages about cameras that come and go. They need no open camera.
    static bool IsKnown(uint32_t event);
    void WatchFor(uint32_t event);
    void EnableMessage(uint32_t message, uint32_t window);
    UserEventManager userEvents;

private:
    struct Connection {
        const devicedriver::Technology &technology;
        std::unique_ptr<devicedriver::ISystemDriver> driver;
        std::shared_ptr<oslib::CEvent> changed;
        std::thread thread;

        void OpenOrClose() const;
        std::optional<std::vector<Camera>> Read() const; // nothing: the driver refused
    };

    CCameraList();
    Connection &Find(const devicedriver::Technology &technology);
    std::vector<std::shared_ptr<CameraWatcher>> Watchers();
    void WatchLoop(Connection &connection, std::vector<Camera> known);
    bool ReportChanges(const Connection &connection, std::vector<Camera> &known);
    void RaiseEvents(const devicedriver::Technology &technology, bool came, uint32_t deviceId);

    std::vector<Connection> connections;
    std::mutex mutex; // guards the start of the threads, the watchers and the windows
    std::map<const CameraWatcher *, std::weak_ptr<CameraWatcher>> watchers;
    std::array<uint32_t, 2> windows{}; // get the messages about cameras that came, and that went
};

// Which camera an application means: the first free one, or one by its camera id or device id.
class CameraSelector {
public:
    explicit CameraSelector(uint32_t word)
        : withoutSensor(word & VX_WITHOUT_SENSOR), byDeviceId(word & VX_BY_DEVICE_ID),
          id(byDeviceId ? std::max(word & 0x7FF, 1U) : word & 0x7FFF)
    {
    }
    const bool withoutSensor; // the sensor is left as it is
    bool Takes(const CCameraList::Camera &camera) const
    {
        return byDeviceId ? camera.deviceIndex == id : id == 0 || camera.cameraId == id;
    }

private:
    const bool byDeviceId;
    const uint32_t id;
};
