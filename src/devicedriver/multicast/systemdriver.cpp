/*
 * Answers numbered requests on a list of network cameras: IoControl picks a method from its table,
 * and that method works on the list under one mutex. Start has to come first, because Add refuses
 * without a listener; so a camera in the list implies that the listener exists. Changes to the
 * list or to a camera's open state end in Changed, which updates the listener and sets the event
 * that CreateRemoteEvent hands out. An open camera blocks its own removal, and with it RemoveAll
 * and Stop, until CloseCamera.
 */
#include "devicedriver/multicast/systemdriver.h"
#include "core/errors.h"
#include "devicedriver/emulateddriver.h"
#include "devicedriver/multicast/driver.h"
#include "devicedriver/multicast/settings.h"
#include <algorithm>
#include <bitset>

using namespace devicedriver;

namespace multicast {
namespace {

constexpr size_t maxCameras = 254;

// The method is a template argument, so the lambda captures nothing and the row can be a constant.
// The cast relies on IoControl passing its own object as the driver.
template <Status (SystemDriver::*method)()> constexpr RequestRow PlainRow(Request request)
{
    return {request, 0, 0, [](IDriver &driver, std::span<std::byte>) {
                return (static_cast<SystemDriver &>(driver).*method)();
            }};
}

} // namespace

std::unique_ptr<ISystemDriver> MakeSystemDriver() { return std::make_unique<SystemDriver>(); }

Status SystemDriver::IoControl(uint32_t code, std::span<std::byte> buffer)
{
    static constexpr RequestRow requests[] = {
        Row<&SystemDriver::List>(Request::CameraList),
        Row<&SystemDriver::GetInformation>(Request::DeviceInformation),
        PlainRow<&SystemDriver::Start>(Request::StartListening),
        PlainRow<&SystemDriver::Stop>(Request::StopListening),
        Row<&SystemDriver::Add>(Request::AddCamera),
        Row<&SystemDriver::Remove>(Request::RemoveCamera),
        PlainRow<&SystemDriver::RemoveAll>(Request::RemoveAllCameras),
        PlainRow<&SystemDriver::Save>(Request::SaveCameras),
        PlainRow<&SystemDriver::AddSaved>(Request::AddSavedCameras),
    };
    Status answer = status::unsuccessful; // for failures that have no status of their own
    // If Answer throws, the assignment never happens and `answer` keeps its first value. Two error
    // codes get their own status below.
    const KEM_RETURN_CODE failure = CodeOf([&] { answer = Answer(*this, requests, code, buffer); });
    return failure == error::accessDenied       ? status::accessDenied
           : failure == error::invalidParameter ? status::invalidParameter
                                                : answer;
}

std::shared_ptr<oslib::CEvent> SystemDriver::CreateRemoteEvent(RemoteEvent kind)
{
    return kind == RemoteEvent::DevicesChanged ? changed : nullptr;
}

// ---- Start and stop

Status SystemDriver::Start()
{
    if (!IsAllowed()) return status::notSupported;
    std::lock_guard lock(mutex);
    // A second Start keeps the running listener and still succeeds.
    if (!listener) listener = std::make_unique<Listener>([this] { return GetCameras(); }, *changed);
    return status::success;
}

Status SystemDriver::Stop()
{
    std::unique_ptr<Listener> ending; // dies once the lock is free again: its thread may wait for that
    std::lock_guard lock(mutex);
    if (!listener) return status::unsuccessful;
    // Clear goes before the move, since it may call Changed, which uses the listener. If a camera
    // is open, the listener stays and nothing has changed.
    const Status answer = Clear();
    if (answer == status::success) ending = std::move(listener);
    return answer;
}

bool SystemDriver::IsStarted()
{
    std::lock_guard lock(mutex);
    return listener != nullptr;
}

// ---- The list

Cameras SystemDriver::GetCameras()
{
    std::lock_guard lock(mutex);
    return cameras;
}

std::shared_ptr<Camera> SystemDriver::Find(uint32_t index) const
{
    for (const auto &[address, camera] : cameras)
        if (camera->index == index) return camera;
    return nullptr;
}

// Dereferences the listener unchecked: callers have either tested it or hold a camera that is
// still in the list.
Status SystemDriver::Changed()
{
    listener->Update();
    changed->Set();
    return status::success;
}

Status SystemDriver::Add(CameraKey &record)
{
    // A copy, because the packed record may lie unaligned in the buffer and the map takes its key
    // by reference.
    const VxMulticastCamera key = record.key;
    if (!IsSound(key)) return status::invalidParameter;
    std::lock_guard lock(mutex);
    if (!listener) return status::noSuchDevice;
    if (cameras.contains(key.address) || cameras.size() == maxCameras) return status::unsuccessful;
    std::bitset<maxCameras + 1> taken;
    for (const auto &[address, camera] : cameras) taken.set(camera->index);
    // Takes the lowest free index from 1: with 1 and 3 taken, the new camera gets 2. The size
    // check above leaves at most 253 taken, so the search ends by 254, the last bit.
    uint32_t index = 1;
    while (taken[index]) index++;
    cameras.emplace(key.address, std::make_shared<Camera>(key, index));
    return Changed();
}

Status SystemDriver::Remove(CameraKey &record)
{
    const uint32_t address = record.key.address;
    if (address == oslib::noAddress) return status::invalidParameter;
    std::lock_guard lock(mutex);
    if (!listener) return status::noSuchDevice;
    const auto place = cameras.find(address);
    if (place == cameras.end()) return status::unsuccessful;
    if (place->second->IsOpen()) return status::stillOpen;
    cameras.erase(place);
    return Changed();
}

Status SystemDriver::Clear()
{
    // This also covers RemoveAll before Start, when there is no listener for Changed to use.
    if (cameras.empty()) return status::success;
    // All or nothing: one open camera keeps the whole list.
    if (std::ranges::any_of(cameras, [](const auto &entry) { return entry.second->IsOpen(); }))
        return status::accessDenied;
    cameras.clear();
    return Changed();
}

Status SystemDriver::RemoveAll()
{
    std::lock_guard lock(mutex);
    return Clear();
}

Status SystemDriver::Save()
{
    if (!IsStarted()) return status::noSuchDevice;
    std::vector<VxMulticastCamera> keys;
    // Walks a copy, so the mutex is free while the keys are saved.
    for (const auto &[address, camera] : GetCameras()) keys.push_back(camera->key);
    SaveKeys(keys);
    return status::success;
}

Status SystemDriver::AddSaved()
{
    if (!IsStarted()) return status::noSuchDevice;
    for (const VxMulticastCamera &key : LoadKeys()) {
        CameraKey record{key};
        // Add takes the mutex itself, so it must not be held here. The first failure, such as an
        // address already listed, ends the loop; cameras added before it stay.
        if (const Status failure = Add(record)) return failure;
    }
    return status::success;
}

Status SystemDriver::List(CameraListHeader &header, std::span<CameraRecord> room)
{
    if (header.count > room.size()) return status::invalidParameter;
    std::lock_guard lock(mutex);
    auto entry = cameras.begin();
    for (CameraRecord &record : room.first(std::min<size_t>(header.count, cameras.size())))
        record = entry++->second->Describe();
    // Returns the full number, even if fewer records fitted: room for 2 with 5 cameras fills 2 and
    // returns 5.
    header.count = static_cast<uint32_t>(cameras.size());
    return status::success;
}

// ---- One camera

Status SystemDriver::GetInformation(DeviceInformation &record)
{
    std::unique_lock lock(mutex);
    const auto camera = Find(record.deviceIndex);
    // The shared pointer keeps the camera alive without the lock, even if it is removed meanwhile.
    lock.unlock();
    if (!camera) return status::invalidParameter;
    // Overwrites the index, which shares its bytes with the answer.
    record.answer = camera->GetInformation();
    return status::success;
}

std::unique_ptr<IDriver> SystemDriver::CreateDeviceDriver(uint32_t deviceIndex)
{
    std::lock_guard lock(mutex);
    const auto camera = Find(deviceIndex);
    return camera ? MakeDriver(*this, camera) : nullptr;
}

// Since the camera was listed it may have been removed, and another may have got its index. And while it was
// closed nobody heard its leaders, so its host may have chosen another picture.
Status SystemDriver::OpenCamera(Camera &camera)
{
    std::unique_lock lock(mutex);
    if (Find(camera.index).get() != &camera || !camera.GetReceived()) return status::noSuchDevice;
    if (camera.IsOpen()) return status::accessDenied;
    // Set under the same lock as the checks, so no second open or removal can come between.
    camera.SetOpen(true);
    Changed();
    // Waiting with the lock held would block every other request that needs the list.
    lock.unlock();
    camera.WaitForLeader();
    return status::success;
}

void SystemDriver::CloseCamera(Camera &camera)
{
    std::lock_guard lock(mutex);
    camera.SetOpen(false);
    // The listener still exists here, as Stop fails while a camera is open.
    Changed();
}

} // namespace multicast
