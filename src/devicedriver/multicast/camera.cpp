#include "devicedriver/multicast/camera.h"
#include "oslib/udp.h"
#include <algorithm>

using namespace devicedriver;

namespace multicast {
namespace {

enum : uint32_t { controlAvailable = 1, controlUnavailable = 0x100, controlOpen = 0x1000 };

void AddAdapter(VxDeviceInfo &record, uint32_t camera)
{
    const auto adapters = oslib::AdaptersOf(camera);
    if (adapters.empty()) return;
    record.adapter_index = adapters[0].index;
    record.adapter_ip = {adapters[0].address, adapters[0].mask, 0};
    std::ranges::copy(adapters[0].mac, record.adapter_mac.bytes);
}

} // namespace

// ---- What comes

bool Camera::TakeMessage(std::span<const uint8_t> packet)
{
    const auto message = Read<DeviceMessage>(packet);
    if (packet.size() != sizeof *message || message->mark != message->ownMark ||
        message->type != message->ownType || message->length != sizeof message->information)
        return false;
    VxDeviceInfo next{};
    std::memcpy(&next, message->information, sizeof message->information);

    std::lock_guard lock(mutex);
    if (replaced) return false;
    replaced = reported && (next.camera_id != reported->camera_id || next.sensor_id != reported->sensor_id);
    const bool news =
        !reported || replaced || (next.state ^ reported->state) & (VX_STATE_FREE | VX_STATE_CAPTURING);
    reported = replaced ? std::nullopt : std::optional(next);
    return news;
}

bool Camera::TakeLeader(std::span<const uint8_t> packet)
{
    const auto next = ReadBorder(packet, PacketHeader::leader);
    std::lock_guard lock(mutex);
    if (!next || !leaders.IsNewer(next->counter)) return false;
    const auto before = std::exchange(leader, next);
    current = true;
    heard.notify_all();
    return !before || Format::Of(*before) != Format::Of(*next);
}

bool Camera::WantsLeaders() const
{
    std::lock_guard lock(mutex);
    return open || !leader;
}

void Camera::SetOpen(bool on)
{
    std::lock_guard lock(mutex);
    open = on;
    current = false;
}

bool Camera::IsOpen() const
{
    std::lock_guard lock(mutex);
    return open;
}

void Camera::WaitForLeader()
{
    constexpr std::chrono::seconds limit(1);
    std::unique_lock lock(mutex);
    heard.wait_for(lock, limit, [this] { return current; });
}

// ---- What is reported of it

bool Camera::IsAvailable() const
{
    return reported && leader && !open && reported->state & VX_STATE_CAPTURING;
}

CameraRecord Camera::Describe() const
{
    const std::string group = oslib::AddressText(key.group);
    CameraRecord record{};
    record.cameraId = key.camera_id;
    record.deviceIndex = index;
    record.sensorId = sensorId;
    record.boardType = boardType;
    CopyText("MULTICAST", record.model);
    CopyText("MC:" + oslib::AddressText(key.address) + ";" + group, record.fullModel);

    std::lock_guard lock(mutex);
    CopyText(reported
                 ? std::string_view(reported->serial, ::strnlen(reported->serial, sizeof reported->serial))
                 : group,
             record.serial);
    record.status = IsAvailable();
    record.inUse = !IsAvailable();
    return record;
}

VxDeviceInfo Camera::GetInformation() const
{
    std::unique_lock lock(mutex);
    const bool known = reported.has_value(), available = IsAvailable(), opened = open;
    VxDeviceInfo record = reported.value_or(VxDeviceInfo());
    lock.unlock();

    if (known) {
        record.board_type = boardType;
        record.serial_port = 0;
        record.state = opened ? VX_STATE_CAPTURING : available ? VX_STATE_FREE : VX_STATE_OPEN;
        record.control_state = opened ? controlOpen : available ? controlAvailable : controlUnavailable;
        AddAdapter(record, key.address);
    } else {
        record.state = VX_STATE_CAPTURING | VX_STATE_MULTICAST;
        record.control_state = controlOpen;
        record.ip.address = key.address;
        record.group = key.group;
    }
    constexpr uint32_t ofDriver[] = {0, UINT32_MAX, 0, 0x04600FD0}; // what the driver reports of itself
    std::ranges::copy(ofDriver, record.driver_words);
    return record;
}

std::optional<Received> Camera::GetReceived() const
{
    std::lock_guard lock(mutex);
    return reported && leader ? std::optional(Received{*leader, *reported}) : std::nullopt;
}

} // namespace multicast
