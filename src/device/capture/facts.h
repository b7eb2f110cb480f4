// What capture and its camera have to know of each other.
#pragma once
#include "device/renderer/colormodes.h"
#include "devicedriver/boards.h"
#include "devicedriver/capturerecords.h"
#include "formats/frametraits.h"
#include "vexo.h"
#include <cstdint>
#include <functional>

// What capture tells its camera. The value is the number of the message that applications know it by.
enum class CaptureEvent : uint32_t {
    Frame = VX_MESSAGE_IMAGE_READY, // a picture was delivered
    SequenceComplete = VX_MESSAGE_RING_FILLED,
    Triggered = VX_MESSAGE_TRIGGERED,   // a frame came while a trigger mode is set
    FrameError = VX_MESSAGE_FRAME_LOST, // a frame was lost
    FrameArrived = VX_MESSAGE_FRAME_ARRIVED,
    CaptureError = VX_MESSAGE_CAPTURE_ERROR, // detail: the error class
    Stolen = VX_MESSAGE_STOLEN,
    ImagesKept = VX_MESSAGE_IMAGES_KEPT, // the camera holds another complete sequence
    StatusChanged = VX_MESSAGE_STATUS,   // the camera's device status has to be read again
    Notice = VX_MESSAGE_NOTICE,
    PictureChanged = VX_MESSAGE_FORMAT_CHANGED,
    Driver17 = 17,
    Driver18 = 18,
    Notify = 20,
    BacklogLimit = VX_MESSAGE_FRAME_SKIPPED, // a frame was left out because too many wait
};

struct Image;
namespace renderer {
struct CameraStatistics;
struct ImageDescriptor;
} // namespace renderer

class FrameRepairer {
public:
    virtual ~FrameRepairer() = default;
    // Called on the frame thread with a raw frame before its conversion. It may be changed where it lies: the
    // samples are those that the descriptor names as its source.
    virtual void Repair(uint8_t *samples, const renderer::ImageDescriptor &frame) noexcept = 0;
};

class PictureObserver {
public:
    virtual ~PictureObserver() = default;
    // Called on the frame thread when a picture is finished, and nobody else can change it yet: be brief, and
    // wait for nothing. The flags (renderer::conversionflags) show what the camera has measured by itself.
    virtual void OnPicture(const Image &picture, uint32_t flags,
                           const renderer::CameraStatistics &byCamera) noexcept = 0;
    // Called after a single picture, and when capture has stopped: waits until the last picture is shown.
    virtual void AwaitDisplay() {}
};

class CaptureEvents : public PictureObserver {
public:
    // Called on any thread of capture, with no lock held. It must not wait for the handle's lock.
    virtual void OnCapture(CaptureEvent event, uint32_t detail) = 0;
    // Queues a task that runs under the handle's lock, as soon as that is free.
    virtual void Post(std::function<void()> task) = 0;
    // Where the lens stands, which is noted with each picture. Called on the frame thread.
    virtual uint32_t LensPosition() const { return 0; }
};

// What capture has to know of its camera; constant from one set-up to the next.
struct CaptureFacts {
    uint8_t boardType = 0;
    uint32_t abilities = 0;  // that the camera has: bits of devicedriver::ability
    uint64_t pixelTypes = 0; // format bits of the pixel types that the camera can send
    formats::ColorKind color = formats::ColorKind::Mono;
    int width = 0, height = 0; // of the whole sensor
    formats::FrameTraits frames = {};
    bool fullRateLink = false;         // a software trigger is answered, and most boards send an ImageTrailer
    bool sequencerTrailer = false;     // the trailer counts the frames that were missed
    bool framesPerTrigger = false;     // a trigger can start several frames
    bool globalShutter = false;        // all lines are exposed at once
    bool earlyFlash = false;           // from 1 µs after the trigger instead of 40
    uint32_t longestFlash = 4'000'000; // µs; the longest delay, too
    uint32_t flashLines = 0;           // I/O lines that can carry the flash, one bit each
    uint32_t flashFunctions = UINT32_MAX; // that the camera offers: bit n is the VX_FLASH_... with number n
    uint32_t triggerModes = UINT32_MAX;   // VX_TRIGGER_... that the camera takes
    bool debounce = true;
    bool triggeredLive = true; // live pictures can follow a trigger

    uint8_t Interface() const { return devicedriver::InterfaceOf(boardType); }
    bool IsBehindSdk() const { return Interface() == devicedriver::interface::talvo; }
    bool IsNetwork() const { return Interface() == devicedriver::interface::network; }
    bool HasTrailer() const { return fullRateLink && Interface() != devicedriver::interface::usb2; }
    uint32_t TrailerBytes() const { return HasTrailer() ? sizeof(devicedriver::ImageTrailer) : 0; }
    // The room behind an image: cameras behind the SDK may add data of their own, or round the size up.
    uint32_t AddedBytes() const { return IsBehindSdk() ? 1 << 14 : TrailerBytes(); }
};
