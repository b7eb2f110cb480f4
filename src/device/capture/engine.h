// From a capture request to the delivered picture. Calls that change capture are made under the camera's
// handle lock; those marked "any thread" need no lock. Two threads work behind the calls: one delivers
// frames, one reads what the driver tells. Neither ever waits for the handle's lock.
#pragma once
#include "core/errors.h"
#include "core/geometry.h"
#include "device/capture/images.h"
#include "device/renderer/engine.h"
#include "devicedriver/cdriver.h"
#include <cstdint>
#include <functional>
#include <memory>

// What capture tells its camera. The value is the number of the message that applications know it by.
enum class CaptureEvent : uint32_t {
    Frame = 0, // a picture was delivered
    SequenceComplete = 1,
    Triggered = 2,  // a frame came while a trigger mode is set
    FrameError = 3, // a frame was lost
    FrameArrived = 6,
    CaptureError = 7,   // detail: the error class
    StatusChanged = 13, // the camera's device status has to be read again
    Driver15 = 15,
    Driver16 = 16,
    Driver17 = 17,
    Driver18 = 18,
    Notify = 20,
    BacklogLimit = 21, // a frame was left out because too many wait
};

class CaptureEvents {
public:
    virtual ~CaptureEvents() = default;
    // From any thread of capture, with no lock held. It must not wait for the handle's lock.
    virtual void OnCapture(CaptureEvent event, uint32_t detail) = 0;
    // Runs an action under the handle's lock; false when the lock could not be had within a moment.
    virtual bool RunLocked(const std::function<void()> &action) = 0;
};

// What capture has to know of its camera; constant from one set-up to the next.
struct CaptureFacts {
    uint16_t sensorId = 0;
    uint8_t boardType = 0;
    uint32_t features = 0;   // one bit for each camera feature that exists
    uint64_t pixelTypes = 0; // format bits of the pixel types that the camera can send
    renderer::ColorKind color = renderer::ColorKind::Mono;
    int width = 0, height = 0;                                         // of the whole sensor
    uint32_t extraColumns = 0, extraLines = 0, bufferParameter = 1024; // Description::captureWords
    bool trailer = false;            // each image ends with an ImageTrailer ...
    bool sequencerTrailer = false;   // ... whose counters and sequencer words are valid
    bool triggerReply = false;       // the camera answers a software trigger
    bool fineTiming = false;         // delays from 1 µs instead of 15
    bool synchronousTrigger = false; // trigger modes 16 and 32
    bool lateLines = false;          // the first byte of each line is missing
};

namespace CapEng {

struct CaptureStatus {
    uint32_t total;
    uint32_t reserved[15];
    uint32_t byClass[256];
};
static_assert(sizeof(CaptureStatus) == 1088);

// How the ring of images stands, as the application reads it.
struct ActiveBufferState {
    int lastImage = 1, activeImage = 1; // filled last; to be filled next
    int nextPlace = 0;                  // of the active image in the ring
    uint32_t frames = 0, errors = 0;    // since the last start
    uint32_t lastStatus = 0;
};

struct ImageCallback {
    struct Context {
        void *source;
        uint64_t sourceBytes;
        void *target;
        uint32_t targetBytes;
    };
    struct Feedback {
        uint32_t word;
    };
    int (*function)(void *user, Context *, Feedback *) = nullptr;
    void *user = nullptr;
};

} // namespace CapEng

class CCaptureEngine {
public:
    static constexpr uint32_t noWait = 0, waitForever = 1, longestWait = 429496729; // other waits: 10 ms each

    CCaptureEngine(CDriver &driver, ImageStore &images, renderer::CEngine &engine, CaptureEvents &events);
    ~CCaptureEngine();

    // Life. All settings below can be made before, and outlast an exit: when a lost camera came back, the
    // same calls set capture up again.
    void InitCapture(const CaptureFacts &facts);
    void ExitCapture() noexcept;
    // The camera went: every wait ends with 60, until the next InitCapture. Any thread.
    void Interrupt() noexcept;

    // One frame, or live frames until StopCapture. With a wait they return when the (first) frame is there.
    void FreezeVideo(int32_t wait);
    void CaptureVideo(uint32_t wait, bool checkSequence = true);
    void StopCapture();
    // Keeps frames from being transferred while the sensor is reprogrammed. Pairs nest.
    void SuspendCapture();
    void ResumeCapture() noexcept;
    bool IsCaptureRunning() const; // any thread, like all queries
    bool IsLiveRunning() const;
    bool IsFrameDone() const; // since the last start
    bool LastFrameFailed() const;

    // Trigger, in the application's mode numbers.
    void SetTriggerMode(uint32_t mode);
    uint32_t GetTriggerMode() const;
    bool IsTriggerModeSet() const;
    void ForceTrigger(); // any thread

    // Geometry. Image: the area as it lies in the picture. Sensor: the same in the sensor's own pixels.
    void SetAoi(const Rect &image, const Rect &sensor);
    void SetSensorSize(int width, int height);
    void SetBoardBinning(uint32_t modeBits);
    void SetBoardSubsampling(uint32_t modeBits);
    void SetMirror(uint32_t inCamera, bool flip, bool mirror); // the latter two are done by the conversion

    // Chooses what the camera sends for a colour mode. Converter 8: the camera makes the mode itself.
    void SetColorMode(uint32_t colorMode, uint32_t converter);
    uint32_t GetColorMode() const;
    uint32_t GetConverter() const;
    renderer::PixelType GetPixelType() const;

    // Words of the capture configuration that depend on the sensor; see sensor::Board.
    void SetTimingWord(uint32_t value);
    void SetSensorFlags(uint32_t value);
    void SetGlobalShutterFlag(bool on);

    // Time-outs follow these. Factor: how many times the computed time this sensor takes at worst.
    void SetExposure(double milliseconds);
    void SetFrameRate(double framesPerSecond);
    void SetTimeoutFactor(uint32_t factor, uint32_t leastMilliseconds = 0);
    void SetUserTimeout(uint32_t milliseconds); // of triggered capture; 0: automatic
    uint32_t GetUserTimeout() const;

    double GetFramesPerSecond() const; // measured, from the last two frames
    CapEng::ActiveBufferState GetActiveBufferState() const;
    CapEng::CaptureStatus GetCaptureStatus() const;
    void ResetCaptureStatus();

    // A function of the application that sees each raw frame before it is converted. One at a time.
    void RegisterImageCallback(const CapEng::ImageCallback &callback);
    void UnregisterImageCallback();

private:
    struct State;
    std::unique_ptr<State> state;
};
