#include "device/cameralist.h"
#include "core/library.h"
#include "device/device.h"
#include "devicedriver/message.h"
#include "oslib/window.h"
#include <algorithm>
#include <cstring>

using namespace devicedriver;

namespace {

// Each technology has three events: a camera came, went, or either. The last row is for all of them.
constexpr uint32_t anyCame = 4097;
constexpr struct {
    uint32_t technologies;
    uint32_t came;
} eventRows[] = {{static_cast<uint32_t>(Technology::Usb), 129},
                 {static_cast<uint32_t>(Technology::Network), 133},
                 {static_cast<uint32_t>(Technology::Multicast), 137},
                 {UINT32_MAX, anyCame}};

std::vector<CCameraList::Camera> ReadCameras(ISystemDriver &driver)
{
    std::vector<CCameraList::Camera> cameras;
    uint32_t count = 0; // the first request only counts
    do {
        cameras.resize(count);
        Message message(CameraListHeader{count}, std::as_bytes(std::span(cameras)));
        if (driver.IoControl(static_cast<uint32_t>(Request::CameraList), message.All()) != status::success)
            return {};
        count = message.Head().count;
        std::ranges::copy(message.Data(), std::as_writable_bytes(std::span(cameras)).begin());
    } while (count > cameras.size());
    cameras.resize(count);
    for (auto &camera : cameras) camera.deviceIndex += DeviceIdBase(driver.GetTechnology());
    return cameras;
}

bool Contains(const std::vector<CCameraList::Camera> &cameras, const CCameraList::Camera &camera)
{
    return std::ranges::any_of(cameras, [&](const auto &other) {
        return other.deviceIndex == camera.deviceIndex && !std::memcmp(other.serial, camera.serial, 16);
    });
}

} // namespace

CCameraList &CCameraList::Instance()
{
    static CCameraList &list = *new CCameraList;
    return list;
}

CCameraList::CCameraList()
{
    for (auto &driver : CreateSystemDrivers())
        if (driver->Open() == status::success) connections.push_back({std::move(driver), nullptr, {}});
}

std::vector<CCameraList::Camera> CCameraList::Read()
{
    std::vector<Camera> cameras;
    for (const Connection &connection : connections)
        std::ranges::copy(ReadCameras(*connection.driver), std::back_inserter(cameras));
    for (const auto &device : CLibrary::Instance().Devices())
        for (Camera &camera : cameras) camera.inUse |= device->IsWaitingFor(camera);
    return cameras;
}

CCameraList::Connection &CCameraList::Find(Technology technology)
{
    const auto place = std::ranges::find_if(
        connections, [=](const Connection &row) { return row.driver->GetTechnology() == technology; });
    Require(place != connections.end(), error::noCamera);
    return *place;
}

std::unique_ptr<IDriver> CCameraList::CreateDeviceDriver(uint32_t deviceId)
{
    const Technology technology = TechnologyOfDeviceId(deviceId);
    auto driver = Find(technology).driver->CreateDeviceDriver(deviceId - DeviceIdBase(technology));
    Require(driver != nullptr, error::noCamera);
    return driver;
}

DeviceInformation CCameraList::ReadInformation(uint32_t deviceId)
{
    const Technology technology = TechnologyOfDeviceId(deviceId);
    DeviceInformation record{};
    record.deviceIndex = deviceId - DeviceIdBase(technology);
    CheckStatus(Find(technology)
                    .driver->IoControl(static_cast<uint32_t>(Request::DeviceInformation),
                                       std::as_writable_bytes(std::span(&record, 1))));
    record.deviceId = deviceId;
    return record;
}

// ---- The watch

void CCameraList::Watch(Technology technology)
{
    std::lock_guard lock(mutex);
    Connection &connection = Find(technology);
    if (connection.watcher.joinable()) return;
    connection.changed = connection.driver->CreateRemoteEvent(RemoteEvent::DevicesChanged);
    if (!connection.changed) return;
    connection.watcher = std::thread(
        [this, &connection, known = ReadCameras(*connection.driver)] { WatchLoop(connection, known); });
}

void CCameraList::WatchLoop(Connection &connection, std::vector<Camera> known)
{
    const Technology technology = connection.driver->GetTechnology();
    for (;;) {
        connection.changed->Wait();
        const std::vector<Camera> now = ReadCameras(*connection.driver);
        for (const Camera &camera : known)
            if (!Contains(now, camera)) Tell(technology, false, camera.deviceIndex);
        for (const Camera &camera : now)
            if (!Contains(known, camera)) Tell(technology, true, camera.deviceIndex);
        known = now;
        for (const auto &device : CLibrary::Instance().Devices())
            if (TechnologyOfDeviceId(device->GetDeviceId()) == technology) device->OnCamerasChanged(now);
    }
}

void CCameraList::Tell(Technology technology, bool came, uint32_t deviceId)
{
    constexpr uint32_t changed = 2; // behind the event of a camera that came
    for (const auto &row : eventRows) {
        if (!(row.technologies & static_cast<uint32_t>(technology))) continue;
        userEvents.Signal(row.came + !came);
        userEvents.Signal(row.came + changed);
    }
    uint32_t window;
    {
        std::lock_guard lock(mutex);
        window = windows[!came];
    }
    if (window) oslib::PostWindowMessage(window, CEventHandler::messageType, anyCame + !came, deviceId);
}

bool CCameraList::IsKnown(uint32_t event)
{
    return std::ranges::any_of(eventRows, [=](const auto &row) { return event - row.came <= 2; });
}

void CCameraList::WatchFor(uint32_t event)
{
    for (const auto &row : eventRows)
        for (const Connection &connection : connections) {
            const Technology technology = connection.driver->GetTechnology();
            if (event - row.came <= 2 && row.technologies & static_cast<uint32_t>(technology))
                Watch(technology);
        }
}

void CCameraList::EnableMessage(uint32_t message, uint32_t window)
{
    if (window) WatchFor(message);
    std::lock_guard lock(mutex);
    windows.at(message - anyCame) = window;
}
