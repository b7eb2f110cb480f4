#include "devicedriver/talvo/information.h"
#include "devicedriver/talvo/scan.h"
#include <algorithm>
#include <arpa/inet.h>
#include <charconv>
#include <cstring>
#include <sstream>

using namespace std::chrono_literals;

namespace talvo {
namespace {

// Records have addresses in the network's order, features as numbers. One that is missing is 0.
uint32_t AddressOf(const Features &features, const char *name)
{
    return htonl(static_cast<uint32_t>(features.Find<int64_t>(name).value_or(0)));
}

void SetAddresses(Features &features, const std::array<const char *, 3> &names, const VxIpSetup &ip)
{
    features.Write(names[0], ntohl(ip.address));
    features.Write(names[1], ntohl(ip.mask));
    features.Write(names[2], ntohl(ip.gateway));
}

VxMac MacOf(const Features &features, const char *name)
{
    VxMac mac;
    int64_t number = features.Find<int64_t>(name).value_or(0);
    for (size_t index = sizeof mac; index--; number >>= 8) mac.bytes[index] = static_cast<uint8_t>(number);
    return mac;
}

// The address of the camera that the interface has selected. The interface doesn't know its gateway.
VxIpSetup PresentAddress(const Features &interface)
{
    return {AddressOf(interface, "GevDeviceIPAddress"), AddressOf(interface, "GevDeviceSubnetMask"), 0};
}

// Three or four numbers with dots between them; all else is 0.
uint32_t PackVersion(const std::string &text)
{
    std::vector<uint32_t> parts;
    std::istringstream stream(text);
    for (std::string part; std::getline(stream, part, '.');)
        if (!part.empty() &&
            std::from_chars(part.data(), part.data() + part.size(), parts.emplace_back()).ec != std::errc())
            return 0;
    if (parts.size() == 3) return parts[0] << 24 | parts[1] << 16 | parts[2];
    return parts.size() == 4 ? parts[0] << 24 | parts[1] << 16 | parts[2] << 8 | parts[3] : 0;
}

void AddNetwork(const Features &interface, VxDeviceInfo &info)
{
    const auto address = [&](const char *name) { return AddressOf(interface, name); };
    const bool dhcp = interface.Find<std::string>("GevDeviceIPConfigurationStatus") == "DHCP";
    info.network_state = VX_NETWORK_REACHABLE | (dhcp ? VX_NETWORK_DHCP : 0);
    info.mac = MacOf(interface, "GevDeviceMACAddress");
    info.persistent_ip = {address("DevicePersistentIPAddress"), address("DevicePersistentSubnetMask"), 0};
    info.ip = PresentAddress(interface);
    info.host_mac = MacOf(interface, "DevicePairedHostMACAddress");
    info.host_address = address("DevicePairedHostIPAddress");
    info.adapter_ip = {address("GevInterfaceSubnetIPAddress"), address("GevInterfaceSubnetMask"),
                       address("GevInterfaceGateway")};
    info.adapter_mac = MacOf(interface, "GevInterfaceMACAddress");
    info.adapter_dhcp = interface.Find<bool>("AdapterDHCPEnabled").value_or(false);
    info.adapter_first = address("AdapterAutoconfigIPRangeBegin");
    info.adapter_last = address("AdapterAutoconfigIPRangeEnd");
}

// ---- Addresses

constexpr const char *usesPersistent = "GevCurrentIPConfigurationPersistentIP";
constexpr const char *usesDhcp = "GevCurrentIPConfigurationDHCP";
constexpr std::array persistent{"GevPersistentIPAddress", "GevPersistentSubnetMask",
                                "GevPersistentDefaultGateway"};

// Lets the interface give a new address to a camera that can't be opened at its old one. The camera may go
// for this and come back as another Camera. The answer is the one that can be opened now.
std::shared_ptr<Camera> Force(std::shared_ptr<Camera> camera, const VxIpSetup &ip)
{
    constexpr std::array forced{"GevDeviceForceIPAddress", "GevDeviceForceSubnetMask",
                                "GevDeviceForceGateway"};
    camera->OnInterface([&](Features &interface) {
        if (!interface.Has(forced[0])) return;
        SetAddresses(interface, forced, ip);
        interface.Start("GevDeviceForceIP");
    });
    for (int attempt = 0; attempt < 10; attempt++) {
        Scan::Instance().Update();
        auto moved =
            Scan::Instance().Find([&](const Camera &other) { return other.serial == camera->serial; });
        if (moved && !moved->IsOutOfReach()) return moved;
        std::this_thread::sleep_for(500ms);
    }
    Fail(error::noCamera);
}

void SetPersistent(std::shared_ptr<Camera> camera, const VxIpSetup &ip)
{
    if (camera->IsOutOfReach()) camera = Force(camera, ip);
    const auto features = camera->Borrow(Camera::Right::Control);
    features->Write(usesPersistent, ip.address != 0);
    SetAddresses(*features, persistent, ip);
    features->Start("DeviceReset");
}

VxIpSetup GetPersistent(Camera &camera)
{
    VxIpSetup ip{};
    if (camera.IsOutOfReach()) {
        camera.OnInterface([&](Features &interface) { ip = PresentAddress(interface); });
    } else if (const auto features = camera.Borrow(Camera::Right::Read);
               features->Get<bool>(usesPersistent)) {
        ip = {AddressOf(*features, persistent[0]), AddressOf(*features, persistent[1]),
              AddressOf(*features, persistent[2])};
    }
    return ip;
}

} // namespace

VxDeviceInfo InformationOf(const Camera &camera)
{
    constexpr int16_t whileClosed = 0xFFF;
    VxDeviceInfo info{};
    info.device_id = camera.DeviceIndex();
    info.temperature = whileClosed;
    if (const auto features = camera.Opened()) {
        const double degrees = features->Find<double>("DeviceTemperature").value_or(0);
        info.temperature = static_cast<int16_t>(std::clamp<double>(degrees * 16, INT16_MIN, INT16_MAX));
        const int64_t bytesASecond = features->Find<int64_t>("DeviceLinkSpeed").value_or(0);
        info.link_speed = static_cast<uint16_t>(bytesASecond / (1'000'000 / 8));
        info.sdk_firmware = PackVersion(features->Find<std::string>("DeviceFirmwareVersion").value_or(""));
    }
    if (camera.boardType != onNetwork) return info;
    devicedriver::CopyText(camera.serial, info.serial);
    info.board_type = onNetwork;
    info.camera_id = camera.CameraId();
    info.sensor_id = sensorId;
    camera.OnInterface([&](Features &interface) { AddNetwork(interface, info); });
    return info;
}

std::shared_ptr<Camera> FindByMac(const VxMac &mac)
{
    for (const auto &camera : Scan::Instance().Cameras()) {
        bool found = false;
        const auto compare = [&](Features &interface) {
            found = std::ranges::equal(MacOf(interface, "GevDeviceMACAddress").bytes, mac.bytes);
        };
        if (camera->boardType == onNetwork) camera->OnInterface(compare);
        if (found) return camera;
    }
    return nullptr;
}

void ConfigureIp(std::shared_ptr<Camera> camera, uint32_t command, std::span<std::byte> record)
{
    // The record may lie anywhere.
    const auto with = [&]<class Value>(Value value, const auto &action) {
        Require(record.size() >= sizeof value);
        std::memcpy(&value, record.data(), sizeof value);
        action(value);
        std::memcpy(record.data(), &value, sizeof value);
    };
    using enum Camera::Right;
    constexpr uint32_t persistentAndDhcp = 3;
    switch (command) {
    case VX_IP_GET_SUPPORTED:
        return with(0U,
                    [&](uint32_t &ways) { ways = camera->boardType == onNetwork ? persistentAndDhcp : 0; });
    case VX_IP_SET_PERSISTENT:
        return with(VxIpSetup(), [&](VxIpSetup &ip) { SetPersistent(camera, ip); });
    case VX_IP_GET_PERSISTENT:
        return with(VxIpSetup(), [&](VxIpSetup &ip) { ip = GetPersistent(*camera); });
    case VX_IP_SET_DHCP:
        return with(0U, [&](uint32_t &on) { camera->Borrow(Control)->Write(usesDhcp, (on & 1) != 0); });
    case VX_IP_GET_DHCP:
        return with(0U, [&](uint32_t &on) { on = camera->Borrow(Read)->Get<bool>(usesDhcp); });
    }
}

} // namespace talvo
