// What cameras keep in their memory, and how it is read and written.
#pragma once
#include "devicedriver/memorymap.h"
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
struct MemoryDescription { // the first bytes of one
    uint8_t reserved[9];
    uint32_t size;
};

// What the board keeps of itself.
struct BoardRecord {
    char serial[12];
    char maker[42];
    uint8_t cameraId;
    uint8_t boardType;
    uint8_t reserved[8];
};
static_assert(sizeof(BoardRecord) == memoryMap.board.size);

// The board's link to the computer, and its kind of memory.
struct LinkRecord {
    uint32_t reserved1;
    uint32_t mode; // of the data link: 1, 3 full rate; 2 the second kind
    uint8_t reserved2[68];
    uint64_t flags; // two bits of it show the kind of the board's memory
    uint8_t reserved3[56];
    static constexpr uint64_t kindOfMemory = 0x300, persistent = 0x200;
    bool IsFullRate() const { return mode == 1 || mode == 3; }
    bool HasMemory() const { return flags & kindOfMemory; }
    bool HasPersistentMemory() const { return (flags & kindOfMemory) == persistent; }
};
static_assert(sizeof(LinkRecord) == memoryMap.link.size);

// What a camera starts with.
struct SettingsBlock {
    char marker[3] = {'F', 'W', 'D'};
    uint8_t version = 3;
    uint16_t serialPort = 0; // its number less 100
    uint8_t imageMemory = 1; // 1: on
    uint8_t reserved = 0;
};
static_assert(sizeof(SettingsBlock) == memoryMap.settings.size);

struct LensBoardRecord {
    uint8_t reserved1[8] = {}, type = 0, reserved2[6] = {};
};
static_assert(sizeof(LensBoardRecord) == memoryMap.lensBoard.size);

// Describes a table of NoiseWords.
struct NoiseTableHeader {
    char tag[3] = {'F', 'P', 'N'};
    uint8_t version = 0, marker = 0;
    uint16_t address = 0, size = 0; // of the table
    uint8_t format[2] = {}, flags = 0, reserved[4] = {};
    static constexpr NoiseTableHeader OfSecond()
    {
        constexpr MemoryPlace table = memoryMap.secondFactoryNoise;
        return {.version = 1, .marker = 'R', .address = table.offset, .size = table.size, .format = {0, 1}};
    }
};
static_assert(sizeof(NoiseTableHeader) == memoryMap.noiseHeader.size);

#pragma pack(pop)

} // namespace devicedriver
