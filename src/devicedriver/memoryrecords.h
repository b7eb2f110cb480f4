// What cameras keep in their memory, and how it is read and written.
#pragma once
#include <cstdint>

namespace devicedriver {

#pragma pack(push, 1)

struct MemoryHeader {
    uint32_t status, deviceIndex, area, offset, size;
};

struct MemoryDescriptionHeader {
    uint64_t reserved1 = 0;
    uint32_t area = 0;
    uint8_t reserved2[12] = {};
    uint32_t length = 0; // of the description; a request without room for it only learns this
    uint8_t reserved3[3] = {};
};
static_assert(sizeof(MemoryDescriptionHeader) == 31);
struct MemoryDescription { // its begin
    uint8_t reserved[9];
    uint32_t size;
};

// What the board keeps of itself.
struct BoardRecord {
    static constexpr uint32_t area = 1, offset = 0x1F00; // in its memory
    char serial[12];
    char maker[42];
    uint8_t cameraId;
    uint8_t boardType;
    uint8_t reserved[8];
};
static_assert(sizeof(BoardRecord) == 64);

// How the board is made.
struct LinkRecord {
    static constexpr uint32_t area = 20; // of its memory
    uint32_t reserved1;
    uint32_t mode; // of the data link: 1, 3 full rate; 2 the second kind
    uint8_t reserved2[68];
    uint64_t flags; // 0x200 without 0x100: persistent memory
    uint8_t reserved3[56];
    bool IsFullRate() const { return mode == 1 || mode == 3; }
    bool HasPersistentMemory() const { return (flags & 0x300) == 0x200; }
};
static_assert(sizeof(LinkRecord) == 140);

// What a camera starts with, in memory area 8.
struct SettingsBlock {
    char marker[3];
    uint8_t version;
    uint16_t serialPort; // its number less 100
    uint8_t imageMemory; // 1: on
    uint8_t reserved;
};
static_assert(sizeof(SettingsBlock) == 8);

struct LensBoardRecord { // in the memory of a camera with a lens board
    static constexpr uint32_t area = 22;
    uint8_t reserved1[8] = {}, type = 0, reserved2[6] = {};
};

// Tells of a table of NoiseWords.
struct NoiseTableHeader {
    static constexpr uint32_t area = 2, first = 0x1B10, second = 0x1B20; // where two of these lie
    char tag[3] = {'F', 'P', 'N'};
    uint8_t version = 0, marker = 0;
    uint16_t address = 0, size = 0; // of the table
    uint8_t format[2] = {}, flags = 0, reserved[4] = {};
    static constexpr NoiseTableHeader OfSecond()
    {
        return {.version = 1, .marker = 'R', .address = 0x4800, .size = 8192, .format = {0, 1}};
    }
};
static_assert(sizeof(NoiseTableHeader) == 16);

#pragma pack(pop)

} // namespace devicedriver
