// What the network's system driver takes, and a camera's serial port.
#pragma once
#include "devicedriver/memoryrecords.h"
#include "vexo.h"
#include <cstddef>
#include <cstdint>

namespace devicedriver {

#pragma pack(push, 1)

struct SerialPortHeader {
    uint32_t status = 1; // out
    uint32_t kind;
    uint8_t reserved[12] = {};
    uint8_t identifier[16] = {}; // as in the camera's record
    uint16_t port = 0;
};
struct SerialPortWrite {
    SerialPortHeader header{.kind = 0x23};
    uint32_t size = 0;
    std::byte data[4] = {};
};
static_assert(sizeof(SerialPortWrite) == 46);
struct SerialPortSetup {
    SerialPortHeader header{.kind = 0x6E};
    VxComportConfig config{};
};
static_assert(sizeof(SerialPortSetup) == 118);

inline constexpr uint32_t indexOfMac = 0xFFFFFFFF; // not an index: the MAC address shows which is meant
inline constexpr size_t networkPadding = 3;        // zeros behind the data of NetworkHeader and IpHeader

// The answer begins at byte 0 of the buffer, so it overwrites this header.
struct NetworkHeader {
    uint32_t index = indexOfMac; // of an adapter or a camera
    VxMac mac{};
    uint16_t reserved = 0;
    uint32_t length = 0; // of the data behind it
};
static_assert(sizeof(NetworkHeader) == 16);

struct IpHeader {
    uint32_t status, index;
    VxMac mac;
    uint16_t reserved;
    uint32_t command, length;
};
static_assert(sizeof(IpHeader) == 24);

struct BootBoostHeader {
    uint32_t status, command, length;
};

struct ConfigurationBlock { // of a network camera
    static constexpr uint32_t ownTag = 0x3FBF0006;
    uint32_t tag = ownTag, reserved1 = 0, index = 0, size = 512;
    std::byte data[512] = {};
    uint16_t reserved2 = 0;
};
static_assert(sizeof(ConfigurationBlock) == 530);

struct LensBoardBlock { // in which a network camera sends its LensBoardRecord
    static constexpr uint32_t ownTag = 0x3FBF0007;
    uint32_t tag = ownTag;
    uint16_t reserved1 = 0, size = sizeof(LensBoardRecord);
    LensBoardRecord record;
    std::byte reserved2[233] = {};
};
static_assert(sizeof(LensBoardBlock) == 256);

struct LogicBlock { // registers in the logic of a network camera
    static constexpr uint32_t ownTag = 0x3FBF0005, maxRead = 228, maxWritten = maxRead / 2;
    uint32_t tag = ownTag, area = 0, address = 0, size = 0;
    std::byte data[maxRead] = {}; // in a write `size` bytes, and behind them a mask of as many
};
static_assert(sizeof(LogicBlock) == 244);

namespace networkmode {
inline constexpr uint32_t on = 1, off = 2, ask = 3;
}

// These two pack what they hold, as it may lie anywhere in a buffer.
struct CameraKey {
    VxMulticastCamera key;
};

struct DebugMask {
    uint64_t bits;
};

#pragma pack(pop)

} // namespace devicedriver
