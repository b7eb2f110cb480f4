// What the library expects of a driver: requests with one buffer in and out, and events that both sides set.
// Kernel drivers and those that live in this process answer the same requests with the same records.
#pragma once
#include "oslib/event.h"
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace devicedriver {

// The status of a request, as drivers answer it.
using Status = uint32_t;
namespace status {
inline constexpr Status success = 0, unsuccessful = 0xC0000001, notSupported = 0xC0000002,
                        invalidHandle = 0xC0000008, invalidParameter = 0xC000000D, noSuchDevice = 0xC000000E,
                        noMemory = 0xC0000017, accessDenied = 0xC0000022, crcError = 0xC000003F,
                        timeout = 0xC00000B5, requestNotSupported = 0xC00000BB, ioError = 0xC00000E9;
}

enum class RemoteEvent : uint32_t {
    DevicesChanged = 0x1030000,  // system driver: a camera came or went
    BufferCompleted = 0x2030001, // driver: finished frames can be fetched
    Reclaimed = 0x2010003,       // library: every slot is the driver's again
    StatusPending = 0x2030002,   // driver: status entries can be read
    Notify = 0x2030004,          // driver: a notification for the camera object; need not exist
};

class IDriver {
public:
    virtual ~IDriver() = default;
    virtual Status Open() = 0;
    virtual void Close() = 0;
    virtual bool IsOpen() const = 0;
    // The buffer carries the request in and the answer out.
    virtual Status IoControl(uint32_t code, std::span<std::byte> buffer) = 0;
    // The event that driver and library share; null when the driver has none of this kind.
    virtual std::shared_ptr<oslib::CEvent> CreateRemoteEvent(RemoteEvent kind) = 0;
};

// The technologies by which cameras are reached, and the first device id of each.
enum class Technology : uint32_t { Usb = 1, Network = 2, Multicast = 16, Talvo = 32 };
constexpr uint32_t DeviceIdBase(Technology technology)
{
    return technology == Technology::Usb         ? 0
           : technology == Technology::Network   ? 1000
           : technology == Technology::Multicast ? 1500
                                                 : 2000;
}
constexpr Technology TechnologyOfDeviceId(uint32_t id)
{
    return id <= 1000   ? Technology::Usb
           : id <= 1500 ? Technology::Network
           : id <= 2000 ? Technology::Multicast
                        : Technology::Talvo;
}

// How a camera's board is connected: the upper four bits of the board's type.
namespace interface {
inline constexpr uint8_t usb2 = 0x40, usb3 = 0x60, network = 0x80, talvo = 0xE0, multicast = 0xF0;
}
constexpr uint8_t InterfaceOf(uint8_t boardType) { return boardType & 0xF0; }

// One a technology: lists its cameras and makes the driver of each.
class ISystemDriver : public IDriver {
public:
    virtual Technology GetTechnology() const = 0;
    // The index as the camera list tells it; null: there is no such camera.
    virtual std::unique_ptr<IDriver> CreateDeviceDriver(uint32_t deviceIndex) = 0;
};

// Those of this computer.
std::vector<std::unique_ptr<ISystemDriver>> CreateSystemDrivers();

} // namespace devicedriver
