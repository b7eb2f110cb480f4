/*
 * Holds a connection to a driver for each technology that can make one, lists the cameras and
 * passes requests on to them. Callers name a camera by its device ID, the idBase of its technology
 * plus an index; requests to a driver carry the index alone. A watch, once asked for, runs in a
 * thread for its technology: when the driver's event is set, the list is read again and compared
 * with the last one, and user events, a window and the registered watchers are told. The mutex
 * guards the watchers, the windows and the start of a watch.
 */
#include "device/cameralist.h"
#include "device/events.h"
#include "devicedriver/boards.h"
#include "devicedriver/memoryrecords.h"
#include "devicedriver/message.h"
#include "oslib/perprocess.h"
#include "oslib/thread.h"
#include "oslib/window.h"
#include "vexo.h"
#include <algorithm>
#include <cstring>

using namespace devicedriver;

namespace {

// Each technology, and all of them together, have three events in a row: a camera came, one went, either.
constexpr uint32_t went = 1, either = 2; // added to the first event of such a row

constexpr uint32_t maxCameras = 2000; // of one technology; a driver that reports more is broken

// The subtraction is unsigned: with a first event of 10, events 10 to 12 give 0 to 2, while 9
// wraps round to a huge number. A first event of 0 means that there is no such row.
bool IsAmong(uint32_t event, uint32_t first) { return first && event - first <= either; }

bool Concerns(uint32_t event, const Technology &technology)
{
    // An event of the common row concerns every technology, so that WatchFor starts all their
    // watches for it.
    return IsAmong(event, technology.firstEvent) || IsAmong(event, VX_EVENT_ANY_PLUGGED_IN);
}

// A watched camera reports its serial number only later. Until then its addresses, which stand in the place
// of the full model, say which it is.
bool Contains(const std::vector<CCameraList::Camera> &cameras, const CCameraList::Camera &camera)
{
    return std::ranges::any_of(cameras, [&](const auto &other) {
        return other.deviceIndex == camera.deviceIndex &&
               (camera.boardType == interface::multicast
                    ? std::ranges::equal(other.fullModel, camera.fullModel)
                    : std::ranges::equal(other.serial, camera.serial));
    });
}

uint32_t IndexOf(uint32_t deviceId) { return deviceId - TechnologyOfDeviceId(deviceId).idBase; }

} // namespace

// Tries again to open a driver that didn't open. A driver that the application has switched off stays open as
// long as one of its cameras.
void CCameraList::Connection::OpenOrClose() const
{
    const bool wanted = !technology.isWanted || technology.isWanted();
    if (wanted && !driver->IsOpen()) driver->Open();
    if (!wanted && driver->IsOpen()) driver->Close();
}

// A closed driver gives an empty list, a failed request gives none. ReportChanges needs the
// difference: after an empty list all known cameras have gone, without a list it tries again.
std::optional<std::vector<CCameraList::Camera>> CCameraList::Connection::Read() const
{
    OpenOrClose();
    std::vector<Camera> cameras;
    if (!driver->IsOpen()) return cameras;
    uint32_t count = 0; // without room for any, the first request only returns how many there are
    do {
        cameras.resize(count);
        Message message(CameraListHeader{count}, std::as_bytes(std::span(cameras)));
        if (SendRequest(*driver, Request::CameraList, message.All()) != status::success) return {};
        count = message.Head().count;
        if (count > maxCameras) return {};
        // If the driver now has 3 cameras and there was room for 0, the loop asks again with room
        // for 3. Should one more come meanwhile, it goes round once more; should one go, the
        // resize below drops the spare entry.
        std::ranges::copy(message.Data(), std::as_writable_bytes(std::span(cameras)).begin());
    } while (count > cameras.size());
    cameras.resize(count);
    for (auto &camera : cameras) camera.deviceIndex += technology.idBase;
    return cameras;
}

CCameraList &CCameraList::Instance()
{
    return oslib::PerProcess([] { return new CCameraList; });
}

CCameraList::CCameraList()
{
    // The threads of the watch keep references to these connections, so the vector must not grow
    // later.
    for (const Technology &technology : Technologies())
        if (technology.makeDriver) connections.push_back({technology, technology.makeDriver(), nullptr, {}});
}

std::vector<CCameraList::Camera> CCameraList::Read()
{
    std::vector<Camera> cameras;
    // A technology whose list can't be read adds nothing, and the others are still listed.
    for (const Connection &connection : connections)
        std::ranges::copy(connection.Read().value_or(std::vector<Camera>()), std::back_inserter(cameras));
    for (const auto &watcher : Watchers())
        for (Camera &camera : cameras) camera.inUse |= watcher->IsWaitingFor(camera);
    return cameras;
}

CCameraList::Connection &CCameraList::Find(const Technology &technology)
{
    // Technologies are told apart by address: pass the row of the table itself, not a copy.
    const auto place = std::ranges::find_if(
        connections, [&](const Connection &row) { return &row.technology == &technology; });
    Require(place != connections.end(), error::noCamera);
    place->OpenOrClose();
    return *place;
}

void CCameraList::Control(Technology::Code technology, Request request, std::span<std::byte> buffer)
{
    CheckStatus(SendRequest(*Find(TechnologyOf(technology)).driver, request, buffer));
}

// ---- Cameras that need not be open

std::unique_ptr<IDriver> CCameraList::CreateDeviceDriver(uint32_t deviceId)
{
    auto driver = Find(TechnologyOfDeviceId(deviceId)).driver->CreateDeviceDriver(IndexOf(deviceId));
    Require(driver != nullptr, error::noCamera);
    return driver;
}

VxDeviceInfo CCameraList::ReadInformation(uint32_t deviceId)
{
    DeviceInformation record{.answer = {}};
    record.deviceIndex = IndexOf(deviceId);
    Control(TechnologyOfDeviceId(deviceId).code, Request::DeviceInformation, record);
    // The record went out with the driver's index; the caller gets back the ID it asked with.
    record.answer.device_id = deviceId;
    return record.answer;
}

void CCameraList::ReadMemory(uint32_t deviceId, uint32_t area, uint32_t offset, std::span<std::byte> data)
{
    const MemoryHeader place{0, IndexOf(deviceId), area, offset, static_cast<uint32_t>(data.size())};
    Message message(place, data.size());
    Control(TechnologyOfDeviceId(deviceId).code, Request::ReadMemory, message.All());
    std::ranges::copy(message.Data(), data.begin());
}

void CCameraList::WriteMemory(uint32_t deviceId, uint32_t area, uint32_t offset,
                              std::span<const std::byte> data)
{
    const MemoryHeader place{0, IndexOf(deviceId), area, offset, static_cast<uint32_t>(data.size())};
    // The temporary message lives until the end of the statement, so its buffer outlasts the
    // request.
    Control(TechnologyOfDeviceId(deviceId).code, Request::WriteMemory, Message(place, data).All());
}

void CCameraList::Reenumerate(uint32_t deviceId, uint32_t mode)
{
    Reenumeration record{0, IndexOf(deviceId), mode, {}};
    Control(TechnologyOfDeviceId(deviceId).code, Request::Reenumerate, record);
}

// ---- The watch

void CCameraList::Watch(const Technology &technology)
{
    std::lock_guard lock(mutex);
    Connection &connection = Find(technology);
    if (connection.thread.joinable()) return;
    // The event is made before the list is read, so that a change in between still wakes the
    // thread. Without an event no thread starts, and a later call tries again.
    connection.changed = connection.driver->CreateRemoteEvent(RemoteEvent::DevicesChanged);
    if (!connection.changed) return;
    connection.thread = oslib::StartThread(
        [this, &connection, known = connection.Read().value_or(std::vector<Camera>())]() mutable {
            WatchLoop(connection, std::move(known));
        });
}

void CCameraList::AddWatcher(const std::shared_ptr<CameraWatcher> &watcher)
{
    {
        std::lock_guard lock(mutex);
        watchers[watcher.get()] = watcher;
    }
    // The camera may have gone since it was opened. If the list can't be read now, the watch finds out.
    const Connection &connection = Find(TechnologyOfDeviceId(watcher->GetDeviceId()));
    const auto cameras = connection.Read();
    // True from OnCamerasChanged asks for another call. Setting the event hands that over to the
    // watch, which repeats it until the watcher is content.
    if ((!cameras || watcher->OnCamerasChanged(*cameras)) && connection.changed) connection.changed->Set();
}

void CCameraList::RemoveWatcher(const CameraWatcher &watcher)
{
    std::lock_guard lock(mutex);
    watchers.erase(&watcher);
}

std::vector<std::shared_ptr<CameraWatcher>> CCameraList::Watchers()
{
    // The shared pointers keep the watchers alive while the caller uses them without the mutex.
    // The map itself holds weak ones, so it keeps no camera alive.
    std::vector<std::shared_ptr<CameraWatcher>> all;
    std::lock_guard lock(mutex);
    for (const auto &entry : watchers)
        if (auto watcher = entry.second.lock()) all.push_back(std::move(watcher));
    return all;
}

void CCameraList::WatchLoop(Connection &connection, std::vector<Camera> known)
{
    constexpr auto pause = std::chrono::milliseconds(500); // before another attempt
    for (;;) {
        connection.changed->Wait();
        bool done = false;
        // Waiting on the event, not just sleeping, lets a new change cut the pause short.
        while (!Attempt([&] { done = ReportChanges(connection, known); }) || !done)
            connection.changed->WaitFor(pause);
    }
}

// Tells the application and the open cameras what has changed. False: try again soon.
bool CCameraList::ReportChanges(const Connection &connection, std::vector<Camera> &known)
{
    const Technology &technology = connection.technology;
    auto now = connection.Read();
    if (!now) return false;
    // Those that went come first, so a camera replaced by another at the same index is reported as
    // gone before the new one is reported.
    for (const Camera &camera : known)
        if (!Contains(*now, camera)) RaiseEvents(technology, false, camera.deviceIndex);
    for (const Camera &camera : *now)
        if (!Contains(known, camera)) RaiseEvents(technology, true, camera.deviceIndex);
    // Replaced before the watchers are called: if one of them wants a repeat, the next attempt
    // finds no difference and raises no event twice.
    known = std::move(*now);
    bool done = true;
    for (const auto &watcher : Watchers()) {
        // The list has only cameras of this technology; a watcher of another would miss its own in
        // it.
        if (&TechnologyOfDeviceId(watcher->GetDeviceId()) != &technology) continue;
        // An error in one watcher only causes another attempt; the remaining ones are still
        // called.
        const auto code = CodeOf([&] { done &= !watcher->OnCamerasChanged(known); });
        done &= code == error::none;
    }
    return done;
}

void CCameraList::RaiseEvents(const Technology &technology, bool came, uint32_t deviceId)
{
    // The number is both the offset in a row of events and the index of the window. For a camera
    // that went, a first event of 20 signals 21 and 22.
    const uint32_t change = came ? 0 : went;
    for (const uint32_t first : {technology.firstEvent, uint32_t(VX_EVENT_ANY_PLUGGED_IN)}) {
        if (!first) continue;
        userEvents.Signal(first + change);
        userEvents.Signal(first + either);
    }
    uint32_t window;
    {
        // Locked only to copy the window, not while the message is posted.
        std::lock_guard lock(mutex);
        window = windows[change];
    }
    if (window)
        oslib::PostWindowMessage(window, CEventHandler::messageType, VX_MESSAGE_ANY_PLUGGED_IN + change,
                                 deviceId);
}

bool CCameraList::IsKnown(uint32_t event)
{
    return std::ranges::any_of(Technologies(), [=](const Technology &row) { return Concerns(event, row); });
}

void CCameraList::WatchFor(uint32_t event)
{
    for (const Connection &connection : connections)
        if (Concerns(event, connection.technology)) Watch(connection.technology);
}

void CCameraList::EnableMessage(uint32_t message, uint32_t window)
{
    // This has to come before the lock, because Watch takes the same mutex. Window 0 switches the
    // message off, but a running watch goes on.
    if (window) WatchFor(message);
    std::lock_guard lock(mutex);
    windows.at(message - VX_MESSAGE_ANY_PLUGGED_IN) = window;
}
