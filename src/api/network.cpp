// Configuring the network's adapters and cameras. A command is a row that says which request it becomes.
#include "api/call.h"
#include "device/unopened/netconfig.h"
#include "devicedriver/message.h"
#include <cstring>

static_assert(sizeof(VxAdapterInfo) == 160 && sizeof(VxAdapter[16]) == 384);

namespace {

using namespace api;
using namespace devicedriver;

constexpr uint32_t largestRecord = 64 << 10, largestRaw = 1450, longestPath = 4096;

// How a request's buffer is made of the caller's record.
enum class Form {
    Fixed,    // a header, then the first `min` bytes of the record
    Variable, // a header, then the whole record
    Empty,    // `min` bytes that begin with a header; the others are 0
    Whole,    // the record alone
};

struct NetworkCommand {
    uint32_t direction, number;
    Request request;
    Form form;
    uint32_t min, max = largestRecord;
    bool (*takes)(uint32_t value) = nullptr; // which values are allowed, if the record is a number
    bool onlyByMac = false;
};

// clang-format off
constexpr NetworkCommand adapterCommands[] = {
    {VX_READ,  VX_ADAPTER_GET_INFO,   Request::AdapterInformation, Form::Empty,    160, 160, nullptr, true},
    {VX_READ,  VX_ADAPTER_GET_LIST,   Request::AdapterList,        Form::Whole,    384},
    {VX_READ,  VX_ADAPTER_GET_LINK,   Request::AdapterLink,        Form::Fixed,    8, 8},
    {VX_READ,  VX_ADAPTER_RAW,        Request::ReadAdapter,        Form::Variable, 0, largestRaw},
    {VX_WRITE, VX_ADAPTER_RAW,        Request::WriteAdapter,       Form::Variable, 0, largestRaw},
    {VX_WRITE, VX_ADAPTER_SET_RANGE,  Request::SetIpRange,         Form::Fixed,    12},
    {VX_WRITE, VX_ADAPTER_SET_DHCP,   Request::SetDhcp,            Form::Fixed,    4},
    {VX_WRITE, VX_ADAPTER_SET_WORD,   Request::SetAdapterWord,     Form::Fixed,    4},
    {VX_WRITE, VX_ADAPTER_SET_SPEED,  Request::SetAdapterSpeed,    Form::Fixed,    4, largestRecord,
     [](uint32_t speed) { return speed == 100 || speed == 1000; }},
    {VX_WRITE, VX_ADAPTER_SET_FILTER, Request::SetPacketFilter,    Form::Fixed,    4, largestRecord,
     [](uint32_t filter) { return filter < 3; }},
    {VX_WRITE, VX_ADAPTER_SET_SWITCH, Request::SwitchAdapter,      Form::Fixed,    1, largestRecord,
     [](uint32_t on) { return on < 2; }, true},
};

constexpr NetworkCommand deviceCommands[] = {
    {VX_READ,  VX_DEVICE_CFG_GET_INFO,      Request::DeviceInformation,  Form::Empty,    640},
    {VX_READ,  VX_DEVICE_CFG_RAW,           Request::ReadDevice,         Form::Variable, 0, largestRaw},
    {VX_WRITE, VX_DEVICE_CFG_RAW,           Request::WriteDevice,        Form::Variable, 0, largestRaw},
    {VX_WRITE, VX_DEVICE_CFG_SET_IP,        Request::SetPersistentIp,    Form::Fixed,    12},
    {VX_WRITE, VX_DEVICE_CFG_SET_FIRMWARE,  Request::SetStarterFirmware, Form::Variable, 1, longestPath},
    {VX_WRITE, VX_DEVICE_CFG_SET_CAMERA_ID, Request::SetCameraId,        Form::Variable, 1},
};
// clang-format on

// The record is written to only by a command that reads, and only when it has succeeded.
void Send(const NetworkCommand &command, const NetworkHeader &receiver, std::span<std::byte> record)
{
    std::optional<SentOnce> once;
    if (command.request == Request::WriteAdapter || command.request == Request::WriteDevice)
        once.emplace(); // only the application knows what its bytes do each time
    if (command.form == Form::Fixed || command.form == Form::Empty) record = record.first(command.min);
    if (command.form == Form::Fixed || command.form == Form::Variable)
        return AskNetwork(command.request, receiver, record,
                          command.direction == VX_READ ? record : record.first(0));
    std::vector buffer(record.begin(), record.end());
    if (command.form == Form::Empty) {
        std::ranges::fill(buffer, std::byte());
        std::memcpy(buffer.data(), &receiver, sizeof receiver);
    }
    CCameraList::Instance().Control(Technology::Network, command.request, buffer);
    std::ranges::copy(buffer, record.begin());
}

void Access(std::span<const NetworkCommand> table, const NetworkHeader &receiver, uint32_t direction,
            uint32_t number, void *record, uint32_t size)
{
    Require(direction <= VX_WRITE && (record || !size));
    const auto row = std::ranges::find_if(table, [&](const NetworkCommand &command) {
        return command.direction == direction && command.number == number;
    });
    Require(row != table.end() && (!row->onlyByMac || receiver.index == indexOfMac), error::notSupported);
    Require(size >= row->min && size <= row->max);
    if (row->takes) {
        uint32_t value = 0;
        std::memcpy(&value, record, row->min);
        Require(row->takes(value));
    }
    Send(*row, receiver, {static_cast<std::byte *>(record), size});
}

NetworkHeader CameraOf(uint32_t device)
{
    const uint32_t id = device & ~VX_BY_DEVICE_ID, base = TechnologyOf(Technology::Network).idBase;
    Require(device & VX_BY_DEVICE_ID && id >= base, error::notSupported);
    return {.index = id - base};
}

int AccessMode(uint32_t handle, uint32_t direction, uint32_t *mode, uint32_t size)
{
    return Call("vx_AccessDeviceCfg", handle, [=](CDevice &camera) {
        Require(direction <= VX_WRITE && mode && size >= sizeof *mode);
        if (direction == VX_READ)
            *mode = camera.driver.GetDriverMode();
        else
            camera.driver.SetDriverMode(*mode, static_cast<uint16_t>(camera.Sensor().Chip().PixelClock()));
    });
}

// How the exports with records of one size check them; 0: the record is all right.
int CheckRecord(const void *record, int64_t size, int64_t wanted)
{
    return CallLibrary([=] {
        CheckPointer(record);
        Require(size == wanted, error::invalidRecordSize);
    });
}

void ConfigureIp(Technology::Code code, int32_t deviceId, VxMac mac, uint32_t command,
                 std::span<std::byte> record)
{
    constexpr uint32_t sets = 0x1000000, gets = 0x6000000, ofRange = 0x40000, ofNetwork = 0xB0100;
    const Technology &technology = TechnologyOf(code);
    const auto id = static_cast<uint32_t>(deviceId);
    if (id < technology.idBase) { // on USB
        Require(!(command & ofNetwork), error::notSupported);
        if (command == VX_IP_GET_SUPPORTED) {
            Require(record.size() == sizeof(uint32_t));
            std::ranges::fill(record, std::byte());
            return;
        }
    }
    const uint32_t index = deviceId == VX_BY_MAC ? indexOfMac : id - technology.idBase;
    Message message(IpHeader{0, index, mac, 0, command, static_cast<uint32_t>(record.size())},
                    record.size() + networkPadding);
    const auto data = message.Data().first(record.size());
    if (command & sets) std::ranges::copy(record, data.begin());
    if (command & ofRange && data.size() == sizeof(VxIpRange))
        std::ranges::fill(data.subspan(offsetof(VxIpRange, reserved)), std::byte(0xFF));
    CCameraList::Instance().Control(code, Request::IpConfiguration, message.All());
    CheckStatus(message.Head().status);
    if (command & gets || command >> 24 == 0) std::ranges::copy(data, record.begin());
}

} // namespace

// ---- Adapters

int vx_AccessAdapterCfg(uint32_t adapter, uint32_t direction, uint32_t command, void *parameter,
                        uint32_t size)
{
    return CallLibrary(
        [=] { Access(adapterCommands, {.index = adapter}, direction, command, parameter, size); });
}

int vx_AccessAdapterCfgByMAC(const VxMac *mac, uint32_t direction, uint32_t command, void *parameter,
                             uint32_t size)
{
    return CallLibrary([=] {
        CheckPointer(mac);
        Access(adapterCommands, {.mac = *mac}, direction, command, parameter, size);
    });
}

int vx_SetAutoCfgIpSetup(uint32_t adapter, const VxIpRange *range, int32_t size)
{
    if (const int code = CheckRecord(range, size, sizeof *range)) return code;
    VxIpRange sent{range->first, range->last, 0xFFFFFFFF};
    return vx_AccessAdapterCfg(adapter, VX_WRITE, VX_ADAPTER_SET_RANGE, &sent, sizeof sent);
}

int vx_SetPacketFilter(uint32_t adapter, uint32_t filter)
{
    return vx_AccessAdapterCfg(adapter, VX_WRITE, VX_ADAPTER_SET_FILTER, &filter, sizeof filter);
}

int vx_SetDHCP_Status(const VxMac *mac, uint32_t status)
{
    return vx_AccessAdapterCfgByMAC(mac, VX_WRITE, VX_ADAPTER_SET_DHCP, &status, sizeof status);
}

int vx_FetchTCPIP_Setup() { return vx_Configuration(VX_CONFIGURATION_UPDATE_ADAPTERS, nullptr, 0); }

// ---- Cameras

int vx_AccessDeviceCfg(uint32_t device, uint32_t direction, uint32_t command, void *parameter, uint32_t size)
{
    NetworkHeader receiver;
    if (const int code = CallLibrary([&] { receiver = CameraOf(device); })) return code;
    if (command != VX_DEVICE_CFG_MODE)
        return CallLibrary([=] { Access(deviceCommands, receiver, direction, command, parameter, size); });
    const uint32_t handle = device & VX_BY_HANDLE ? receiver.index : device & ~VX_BY_DEVICE_ID;
    return AccessMode(handle & ~VX_BY_HANDLE, direction, static_cast<uint32_t *>(parameter), size);
}

int vx_GetEthDeviceInfo(uint32_t device, VxDeviceInfo *info, int32_t size)
{
    if (const int code = CheckRecord(info, size, sizeof *info)) return code;
    return vx_AccessDeviceCfg(device, VX_READ, VX_DEVICE_CFG_GET_INFO, info, sizeof *info);
}

int vx_SetPersistentIpCfg(uint32_t device, const VxIpSetup *ip, uint32_t size)
{
    if (const int code = CheckRecord(ip, size, sizeof *ip)) return code;
    return vx_AccessDeviceCfg(device, VX_WRITE, VX_DEVICE_CFG_SET_IP, const_cast<VxIpSetup *>(ip), size);
}

int vx_SetStarterFirmware(uint32_t device, const char *path, uint32_t length)
{
    if (!path || !length) return VX_INVALID_PARAMETER;
    return vx_AccessDeviceCfg(device, VX_WRITE, VX_DEVICE_CFG_SET_FIRMWARE, const_cast<char *>(path), length);
}

int vx_SetCameraID_Eth(uint32_t device, uint8_t id)
{
    return CallLibrary([&] {
        const NetworkHeader receiver = CameraOf(device);
        Require(id != 0 && id != 255);
        Access(deviceCommands, receiver, VX_WRITE, VX_DEVICE_CFG_SET_CAMERA_ID, &id, sizeof id);
    });
}

int vx_IpConfig(int32_t device_id, VxMac mac, uint32_t command, void *parameter, uint32_t size)
{
    return CallLibrary([=] {
        Require(device_id >= VX_BY_MAC && parameter && size && size <= largestRecord);
        const auto ask = [=](Technology::Code technology) {
            ConfigureIp(technology, device_id, mac, command, {static_cast<std::byte *>(parameter), size});
        };
        if (device_id >= static_cast<int32_t>(TechnologyOf(Technology::Talvo).idBase))
            return ask(Technology::Talvo);
        // A MAC address doesn't show which driver has the camera.
        const KEM_RETURN_CODE code = CodeOf([&] { ask(Technology::Network); });
        if (device_id == VX_BY_MAC && code == error::noCamera) return ask(Technology::Talvo);
        Require(code == error::none, code);
    });
}

int vxs_IpConfig(int32_t device_id, const VxMac *mac, uint32_t command, void *parameter, uint32_t size)
{
    return mac ? vx_IpConfig(device_id, *mac, command, parameter, size) : VX_INVALID_PARAMETER;
}
