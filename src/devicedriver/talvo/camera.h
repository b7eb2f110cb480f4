// A camera that the scan has found: what is known of it without opening it, and the way to open it.
// When it was unplugged and comes back, it is a new Camera. While somebody holds the old one, no other camera
// gets its device index, and the SDK stays open.
#pragma once
#include "devicedriver/camerarecords.h"
#include "devicedriver/driver.h"
#include "devicedriver/memoryrecords.h"
#include "devicedriver/talvo/features.h"
#include <atomic>

namespace talvo {

inline constexpr uint16_t sensorId = 0xE00;
inline constexpr uint8_t onUsb = 0xE1, onNetwork = 0xE2; // types of board

class Camera : public std::enable_shared_from_this<Camera> {
public:
    Camera(std::shared_ptr<void> descriptor, std::shared_ptr<Features> interface);

    // The camera is then in use until the last holder of its features has let go. Fails with accessDenied if
    // it is in use already.
    std::shared_ptr<Features> Open();
    std::shared_ptr<Features> Opened() const; // null: not by this process

    bool IsLost() const { return lost; } // as the last scan says
    bool ScanForLoss();                  // as a new scan says; that takes no camera's Hold

    uint32_t DeviceIndex() const { return deviceIndex; } // within the technology
    uint8_t CameraId() const { return cameraId; }
    void SetCameraId(Features &opened, uint8_t id);
    devicedriver::CameraRecord Describe() const;
    // The areas that the library reads of every camera, open or closed; notSupported for others.
    devicedriver::Status ReadMemory(const devicedriver::MemoryHeader &place, std::span<std::byte> data) const;

    const std::string serial, model;
    const uint8_t boardType;

    // For a camera that is closed, or can't be opened.
    enum class Right : int32_t { Read = 2, Control = 3 };
    std::shared_ptr<Features> Borrow(Right right); // its features for a moment
    bool IsOutOfReach() const;                     // it is seen, but can't be opened
    // Runs the action with the features of the interface, once they have this camera selected. If the
    // interface doesn't know the camera, nothing is run.
    void OnInterface(const std::function<void(Features &)> &action) const;

private:
    friend class Scan;
    std::shared_ptr<Features> Open(Right right);
    std::shared_ptr<void> Use(); // the camera is in use while the answer lives
    bool Refresh();              // true: the camera's record has changed since the last time
    bool HasForeignAddress() const;
    bool IsInService() const { return model.ends_with("-Service"); }

    const std::shared_ptr<Features> interface;
    const std::shared_ptr<void> descriptor;
    const std::array<uint8_t, 16> identifier;
    uint32_t deviceIndex = 0;
    std::atomic<uint8_t> cameraId;
    std::atomic<bool> lost = false;

    mutable std::mutex mutex; // of all below; never held while the SDK is called
    std::weak_ptr<Features> opened;
    bool inUse = false;   // by this process
    bool wasUsed = false; // since the last scan
    uint32_t status = 0;  // as the scan found it
};

} // namespace talvo
