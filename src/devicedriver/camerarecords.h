// How a driver lists and describes cameras.
#pragma once
#include "vexo.h"
#include <cstdint>
#include <string_view>

namespace devicedriver {

// Copies as much of the text as fits into a field of zeros, and leaves one at its end.
template <size_t size> void CopyText(std::string_view text, char (&field)[size])
{
    text.copy(field, size - 1);
}

#pragma pack(push, 1)

struct CameraListHeader {
    uint32_t count; // in: room for records, 0 only counts; out: cameras
};
struct CameraRecord {
    uint32_t cameraId;
    uint32_t deviceIndex; // within the technology; the camera list adds the technology's base
    uint32_t sensorId;
    uint32_t inUse;
    char serial[16];
    char model[16];
    uint32_t status;
    uint8_t boardType;
    uint8_t reserved[7];
    char fullModel[32];
    uint32_t reserved2;
    uint8_t identifier[16];
};
static_assert(sizeof(CameraRecord) == 112);

struct Reenumeration {
    uint32_t reserved1, deviceIndex, mode;
    uint8_t reserved2[20];
};
static_assert(sizeof(Reenumeration) == 32);

union DeviceInformation {
    uint32_t deviceIndex; // in, and zeros behind it
    VxDeviceInfo answer;
};
static_assert(sizeof(DeviceInformation) == 640);

struct DeviceStatus {
    static constexpr uint8_t always = 0x02, hasLinkRecord = 0x08, color = 0x10, ccd = 0x20; // flags
    // Of the extension: the logic is of the extended kind; only a network reaches the camera.
    static constexpr uint8_t extendedLogic = 0x04, onlyNetwork = 0x08;
    // Of triggerEdges: what starts a frame; and that the exposure can follow such an edge synchronously.
    static constexpr uint8_t falling = 1, rising = 2, software = 4, synchronous = 8;

    uint8_t reserved1;
    uint8_t flags;
    uint8_t cameraId;
    uint8_t boardType;
    uint8_t reserved2[2];
    uint16_t sensorId;
    char serial[12];
    uint8_t reserved3[12];
    uint8_t triggerEdges, inputLines, outputLines;
    uint8_t reserved4[4];
    uint8_t extension;
    bool operator==(const DeviceStatus &) const = default;
};
static_assert(sizeof(DeviceStatus) == 40);

#pragma pack(pop)

} // namespace devicedriver
