// What the library expects of a driver: requests with one buffer in and out, and events that both sides set.
// Kernel drivers and those that live in this process answer the same requests with the same records;
// README.md says in which order.
#pragma once
#include "oslib/event.h"
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace talvo {
class Features;
}

namespace devicedriver {

// The status of a request, as drivers answer it.
using Status = uint32_t;
namespace status {
inline constexpr Status success = 0, unsuccessful = 0xC0000001, notSupported = 0xC0000002,
                        invalidHandle = 0xC0000008, invalidParameter = 0xC000000D, noSuchDevice = 0xC000000E,
                        noMemory = 0xC0000017, accessDenied = 0xC0000022, crcError = 0xC000003F,
                        timeout = 0xC00000B5, requestNotSupported = 0xC00000BB, ioError = 0xC00000E9,
                        stillOpen = 0xC00002A5;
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
    // The features of an open camera behind the SDK; null for all other cameras. Code that holds them may use
    // them even when the driver has been closed.
    virtual std::shared_ptr<talvo::Features> GetFeatures() const { return nullptr; }
};

// Each technology has one. It lists the technology's cameras, and makes a driver for each.
class ISystemDriver : public IDriver {
public:
    // Takes the index that the camera has in the list; null: there is no such camera.
    virtual std::unique_ptr<IDriver> CreateDeviceDriver(uint32_t deviceIndex) = 0;
};

} // namespace devicedriver
