// What is known of one camera that another computer controls: its last message and its last leader.
#pragma once
#include "devicedriver/camerarecords.h"
#include "devicedriver/multicast/packets.h"
#include <condition_variable>
#include <mutex>

namespace multicast {

class Camera {
public:
    // These are reported in place of the camera's own board and sensor.
    static constexpr uint8_t boardType = 0xF0;
    static constexpr uint16_t sensorId = 0xF00;

    Camera(const VxMulticastCamera &key, uint32_t index) : key(key), index(index) {}

    const VxMulticastCamera key;
    const uint32_t index;

    // These return whether there is news for the list of cameras, or for the driver that has the camera open.
    bool TakeMessage(std::span<const uint8_t> packet);
    bool TakeLeader(std::span<const uint8_t> packet);
    bool WantsLeaders() const; // until its format is known, and while it is open

    void SetOpen(bool on);
    bool IsOpen() const;
    void WaitForLeader(); // the first since it was opened; not for long, for a host may rest

    // The camera as applications see it.
    devicedriver::CameraRecord Describe() const;
    VxDeviceInfo GetInformation() const;
    // Its last leader and its last message; nothing until both have come.
    std::optional<devicedriver::Received> GetReceived() const;

private:
    bool IsAvailable() const;

    mutable std::mutex mutex; // of all below; nothing else is locked under it
    std::optional<VxDeviceInfo> reported;
    bool replaced = false; // another camera has its address now, and is ignored
    std::optional<FrameInformation> leader;
    LeaderOrder leaders;
    bool open = false;
    bool current = false; // the leader has come since the camera was opened
    std::condition_variable heard;
};

} // namespace multicast
