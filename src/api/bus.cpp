// The bus of a camera: its speed, leaving it and coming back; and network cameras that stay started.
#include "api/call.h"
#include "devicedriver/message.h"
#include "devicedriver/networkrecords.h"
#include "devicedriver/talvo/identity.h"
#include "oslib/pci.h"
#include "oslib/time.h"
#include <cstring>

namespace {

using namespace api;
using namespace devicedriver;

constexpr uint32_t waits = 0x100; // bit of the boot boost's commands

uint32_t FirstWord(std::span<const std::byte> record)
{
    uint32_t word;
    Require(record.size() >= sizeof word);
    std::memcpy(&word, record.data(), sizeof word);
    return word;
}

void SendBootBoost(uint32_t command, std::span<std::byte> record)
{
    constexpr uint32_t sets = 0x10000000, gets = 0x20000000;
    if (command == VX_BOOT_BOOST_SET_LIST || command == VX_BOOT_BOOST_GET_LIST)
        Require(FirstWord(record) + sizeof(uint32_t) <= record.size());
    Message message(BootBoostHeader{0, command, static_cast<uint32_t>(record.size())}, record.size());
    if (command & sets) std::ranges::copy(record, message.Data().begin());
    CCameraList::Instance().Control(Technology::Network, Request::BootBoost, message.All());
    CheckStatus(message.Head().status);
    if (command & gets) std::ranges::copy(message.Data(), record.begin());
}

// Waits until no camera is open, and each has reached the state that the command gave it; without a command,
// the state that it is changing to.
void WaitForBootBoost(uint32_t command, uint32_t seconds)
{
    const auto isThere = [=](const CCameraList::Camera &camera) {
        const uint32_t state = camera.status & VX_CAMERA_BOOSTED;
        if (camera.inUse) return false;
        if (camera.status & VX_CAMERA_BOOST_WANTED)
            return state == VX_CAMERA_BOOSTED || command == VX_BOOT_BOOST_DISABLE;
        return state == 0 || command == VX_BOOT_BOOST_ENABLE;
    };
    for (uint64_t round = 0; round < uint64_t(2) * seconds; round++) {
        if (std::ranges::all_of(CCameraList::Instance().Read(), isThere)) return;
        oslib::Sleep(500);
    }
    Fail(error::timeout);
}

} // namespace

int vx_GetBusSpeed(uint32_t handle)
{
    constexpr uint32_t usb2Controller = 0x0C0320;
    if (handle == 0)
        return CallLibrary([] { Require(oslib::HasPciDevice(usb2Controller), error::unspecified); });
    return Call(__func__, handle, [](CDevice &camera) {
        if (const auto features = camera.driver.GetFeatures()) return Value(LinkSpeedOf(*features));
        int speed = 0;
        const auto code =
            CodeOf([&] { speed = CCameraList::Instance().ReadInformation(camera.GetDeviceId()).link_speed; });
        Require(code == error::none, error::invalidHandle); // other codes could be taken for a speed
        return Value(speed);
    });
}

int vx_GetUsedBandwidth(uint32_t handle)
{
    return Call(__func__, handle, [](CDevice &camera) {
        Packet packet(Packet::GetBandwidth);
        // The last four of the ten bytes are the answer. A camera without one sends nothing; the code of the
        // failure could be taken for a bandwidth.
        const bool reported = Attempt([&] { camera.driver.Ask(packet, 10, 10); });
        return Value(reported ? packet.Get<int32_t>(6) : 0);
    });
}

int vx_Renumerate(uint32_t handle, uint32_t mode)
{
    if (handle & VX_BY_DEVICE_ID)
        return CallLibrary([=, id = handle & ~VX_BY_DEVICE_ID] {
            Require(id != 0 && id <= TechnologyOf(Technology::Multicast).idBase, error::notSupported);
            CCameraList::Instance().Reenumerate(id, mode);
        });
    return Call(__func__, handle, [=](CDevice &camera) {
        Word record{mode & 0xFF};
        camera.driver.Control(Request::ReenumerateOwn, record);
    });
}

int vx_BootBoost(uint32_t /*handle*/, uint32_t command, void *parameter, uint32_t size)
{
    return CallLibrary([=] {
        Require(size <= 64 << 10 && (parameter || !size || command >> 28 == 0));
        const std::span record(static_cast<std::byte *>(parameter), parameter ? size : 0);
        const uint32_t sent = command & ~waits;
        if (sent == command) return SendBootBoost(sent, record);
        if (command != VX_BOOT_BOOST_WAIT) {
            Require(sent == VX_BOOT_BOOST_ENABLE || sent == VX_BOOT_BOOST_DISABLE);
            SendBootBoost(sent, record);
        }
        WaitForBootBoost(sent, record.size() == sizeof(uint32_t) ? FirstWord(record) : 60);
    });
}
