// From the configuration of a capture to its frames, and what a driver reports meanwhile.
#pragma once
#include "vexo.h"
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace devicedriver {

#pragma pack(push, 1)

// ---- Frames

// Slots: places for one frame each, which the library lends to the driver.
struct SlotListHeader {
    uint32_t count, sameCount;
};
struct SlotEntry {
    uint32_t size; // 88
    uint32_t reserved1;
    uint64_t data, movedData;
    uint64_t image, sameImage; // on a page boundary
    uint64_t information;      // the ImageInformation behind the image
    uint32_t capacity;
    uint32_t reserved2;
    uint64_t informationOffset; // from the image
    uint64_t locked;            // out: not 0 for a slot that the driver took
    uint32_t index;
    uint32_t reserved3;
    uint64_t configuration;
};
static_assert(sizeof(SlotEntry) == 88);

namespace framestatus {
inline constexpr uint32_t slotMask = 0xFFFFFF;
inline constexpr uint32_t transferFailure = 1u << 29;
inline constexpr uint32_t anotherLost = 1 << 8, mostLost = 0xFFFF; // frames, counted in bits 8-23
inline constexpr uint32_t requestComplete = 1u << 30;
inline constexpr uint32_t error = 1u << 31; // class in bits 0-7; stands for one frame more
inline constexpr uint32_t withoutSlot = error | transferFailure; // either bit: no frame comes with the record
inline constexpr uint32_t oneLost = transferFailure | anotherLost;
inline constexpr uint32_t brokenOff = error | 177, noFreeSlot = error | 178,
                          incomplete = error | VX_LOST_INCOMPLETE, timedOut = error | VX_LOST_TIMEOUT,
                          otherFormat = error | VX_LOST_OTHER_FORMAT,
                          droppedInTransit = error | VX_LOST_DROPPED,
                          lostInTransit = error | VX_LOST_TRANSFER;
} // namespace framestatus

// Comes in place of a frame that stays in the camera.
struct ImageNotice {
    uint32_t handle = 0; // by which commands name the image
    uint32_t sequence = 0, number = 0;
    uint8_t completes = 0, overwrites = 0; // its sequence; an older image
    uint16_t reserved = 0;
    uint32_t overwritten = 0; // the handle of the older image
};

struct CompletionRecord {
    uint32_t status;  // bits 0-23 slot; framestatus above
    uint32_t request; // 0: it answers none, as a frame that was lost while a single one is awaited
    ImageNotice notice;
    // How many lost frames a record without a slot counts, besides that of an error.
    uint32_t Lost() const
    {
        const bool both = (status & framestatus::withoutSlot) == framestatus::withoutSlot;
        return both ? 0 : status >> 8 & framestatus::mostLost;
    }
    // How many frames it stands for. One that doesn't say stands for one.
    uint32_t Frames() const { return Lost() + (status & framestatus::error || !Lost()); }
    // A notice has the bit of a failed transfer, but none that shows what was lost.
    bool IsNotice() const { return (status & ~framestatus::requestComplete) == framestatus::transferFailure; }
};
static_assert(sizeof(CompletionRecord) == 28);

struct ExchangeHeader {
    uint32_t capacity, count; // in: frames given back; out: finished frames
};

// The second half of an ImageInformation, as a network camera sends it before and after each frame.
struct FrameInformation {
    static constexpr uint64_t ticksPerSecond = 10'000'000;
    uint32_t framesBefore, status, request;
    uint8_t reserved[20];
    uint32_t width, lines, bytesPerLine;
    uint64_t pixelTypeBit; // ImageInformation has the number of the pixel type here
    uint64_t counter;      // rises from frame to frame: the camera's clock
    uint8_t rest[52];      // as in ImageInformation, from missedFrames on
};
static_assert(sizeof(FrameInformation) == 112);

// What has last come from a watched camera.
struct Received {
    FrameInformation leader;
    VxDeviceInfo camera; // it sends the first 248 bytes, with its real board and sensor
};

struct ImageInformation {
    uint32_t size; // 192
    uint32_t reserved1;
    uint64_t startUs, endUs;
    uint64_t systemTimeAtZero;              // 100 ns, file time, when the device clock stood at 0
    uint64_t timestamp, timestampFrequency; // frequency 0: the image has no times
    uint64_t furtherTicks, furtherFrequency;
    uint32_t interfaceWord, keptWord;
    uint64_t frameNumber;  // from 1; of watched cameras from 0
    uint32_t framesBefore; // that the driver counted
    uint32_t status;
    uint32_t request;
    uint8_t reserved3[20];
    uint32_t width, lines, bytesPerLine;
    uint32_t pixelType;
    uint32_t reserved4;
    uint64_t trailerTime;
    uint32_t missedFrames;
    uint32_t secondCounter;
    uint32_t ioState;
    uint32_t buffers, buffersUsed; // in the camera
    uint32_t statistics[6];        // brightness, red, green, blue sums; brightness, colour counts
    uint32_t conversionFlags;
    uint16_t filterCode, formatCode;

    static constexpr size_t firstHalf = 80;
    FrameInformation SecondHalf() const
    {
        FrameInformation half;
        std::memcpy(&half, reinterpret_cast<const std::byte *>(this) + firstHalf, sizeof half);
        return half;
    }
    void SetSecondHalf(const FrameInformation &half)
    {
        std::memcpy(reinterpret_cast<std::byte *>(this) + firstHalf, &half, sizeof half);
    }
};
static_assert(sizeof(ImageInformation) == 192 && offsetof(ImageInformation, trailerTime) == 132);

// Ends the image bytes of some cameras.
struct ImageTrailer {
    uint32_t crc; // CRC-32, polynomial 0x04C11DB7, start 0, of the image before it
    uint64_t time;
    uint16_t ioState;
    uint8_t filterCode, formatCode;
    uint32_t secondCounter; // 24 bits
    uint32_t missedFrames;  // 24 bits; bit 24: the counter was reset
    uint32_t reserved;
    uint32_t statistics[6]; // brightness count, brightness, colour count, red, green, blue sums
    uint32_t conversionFlags;
    uint16_t buffersUsed; // in the camera
    uint16_t lastBuffer;  // the number of its last buffer, from 0
};
static_assert(sizeof(ImageTrailer) == 60);

// Begins the frames of areas that take turns, where the board adds lines to them. The high byte comes first.
struct AreaHeader {
    uint8_t formatCode = 0;
    uint8_t reserved[4] = {};
    std::array<uint8_t, 2> bytes; // of the header; the picture follows
    std::array<uint8_t, 2> lines; // that the sensor has read: two more for each area than for the one before
};

// ---- Capture

struct CapabilityBlock {
    uint64_t pixelTypes; // format bits of the pixel types that the camera can send
    uint64_t reserved;
};

struct IoRecord {
    uint32_t size = 24;
    uint32_t mode = 15; // bits 0-3: 1 all lines are exposed at once; bits 16-19 what the flash output does
    uint32_t flashDelay = 0, flashDuration = 0; // µs
    uint32_t lines = 0;                         // that carry the flash, too
    uint32_t flashOffset = 0;                   // µs, added to the delay
    void SetGlobalShutter(uint32_t on) { mode = (mode & ~0xFu) | on; }
    uint32_t FlashFunction() const { return mode >> 16 & 0xF; } // VX_FLASH_...
    void SetFlashFunction(uint32_t function) { mode = (mode & 0xFFFF) | function << 16; }
    bool operator==(const IoRecord &) const = default;
};
static_assert(sizeof(IoRecord) == 24);

struct Factor {
    uint32_t factor = 0, code = 0;
    bool operator==(const Factor &) const = default;
};

struct ImageGeometry {
    static constexpr int32_t changed = -1, sentAlone = 64;
    int32_t marker = changed;
    uint32_t left = 0, top = 0, right = 0, bottom = 0;
    uint32_t partial = 0;                                // the area is not the whole sensor
    uint32_t allBinningY = 0, allBinningX = 0;           // factors: of sensor and board together
    uint32_t sensorBinningY = 0, sensorSubsamplingX = 0; // of the sensor's part
    uint32_t fullWidth = 0, fullHeight = 0, fullPixels = 0;
    Factor subsamplingY, subsamplingX, binningY, binningX; // of the board's part
    uint64_t pixelTypeBit = 0;
    uint32_t pixelType = 0;
    uint32_t width = 0, height = 0; // of the image in a slot
    uint32_t imageBytes = 0;        // with the room behind the image
    uint32_t pitch = 0;
    uint32_t mirror = 0; // VX_MIRROR_..., if left-right is among them
    uint32_t columnOffset = 0;
    uint32_t reserved = 0;
    uint32_t color = 0;
    bool operator==(const ImageGeometry &) const = default;
};
static_assert(sizeof(ImageGeometry) == 128);

struct CaptureConfiguration {
    uint32_t size = 208;
    uint32_t sensorFlags = 0;
    uint32_t bufferParameter = 1024;
    uint32_t reserved[2] = {};
    uint32_t readoutTime = 0;                      // µs that the sensor needs to send a frame
    uint32_t frameTimeout = 0, requestTimeout = 0; // ms
    uint32_t trigger = 0; // in the low 16 bits the trigger code; 0x10000: global shutter
    uint32_t inputLine = 1;
    uint32_t triggerDelay = 0; // µs
    uint32_t triggerLead = 0;  // µs from the trigger to the exposure
    uint32_t framesPerTrigger = 1;
    IoRecord io;
    ImageGeometry geometry;
    uint32_t trailerWords = 0;

    static constexpr uint32_t softwareTrigger = 7; // a trigger code; 0: frames come by themselves
    uint32_t TriggerCode() const { return trigger & 0xFFFF; }
    static constexpr uint32_t alternating = 1; // a sensor flag: areas take turns
    bool Alternates() const { return sensorFlags & alternating; }
    bool operator==(const CaptureConfiguration &) const = default;
};
static_assert(sizeof(CaptureConfiguration) == 208);

struct TransferTimeouts {
    uint32_t size = 24;
    uint32_t readoutTime, frameTimeout, requestTimeout, triggerDelay, framesPerTrigger;
    bool operator==(const TransferTimeouts &) const = default;
};
static_assert(sizeof(TransferTimeouts) == 24);

struct TransferParameters {
    uint32_t size = 28;
    uint32_t imageDelay = 0;               // µs
    uint32_t fixed[4] = {0, 65535, 0, 32}; // as the driver wants them
    uint32_t packetInterval = 0;           // µs
};
static_assert(sizeof(TransferParameters) == 28);

namespace capture {
enum : uint32_t { start = 1, stop = 2, resume = 16, suspend = 32 };
// Answers. With one of the bits for "pending", the state to come is in the other bits.
inline constexpr uint32_t pending = 0x20000000, pendingStop = 0x10000000;
inline constexpr uint32_t done = 0x40000100, doneStopped = 0x40000200, alsoStopped = 0x40000400, refused = 0;
} // namespace capture

struct CaptureRequest {
    uint32_t code;
    uint32_t parameter;
    uint32_t single; // for a start: one frame instead of live
    uint32_t number; // of the request, never 0
    uint32_t answer;
};
static_assert(sizeof(CaptureRequest) == 20);

struct StatusHeader {
    uint32_t size, capacity, filled, room, reserved;
};
struct StatusEntry {
    uint8_t reserved1[8];
    uint32_t kind, code, values[3];
    uint8_t reserved2[12];
};
static_assert(sizeof(StatusEntry) == 40);

// Kind and code of the status entries.
namespace entry {
struct Name {
    uint32_t kind, code;
    bool operator==(const Name &) const = default;
};
inline constexpr Name restartLive{2, 1}, reclaim{4, 1},
    stateChanged{4, 2}, // values: state, single-frame flag, last request handled
    configured{4, 3}, statusChanged{4, 4}, notice{4, 5}, pictureChanged{4, 6};
// The library only passes these on to the application, as messages with their numbers.
inline constexpr Name message17{5, 1}, message18{5, 2};
} // namespace entry

struct NoticeSwitch { // whether the driver posts the status entry `notice`
    uint64_t reserved1 = 0;
    uint32_t count = 1;
    uint32_t on = 0;
    uint8_t reserved2[16] = {};
};
static_assert(sizeof(NoticeSwitch) == 32);

#pragma pack(pop)

} // namespace devicedriver
