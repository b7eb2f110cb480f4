/*
 * Keeps each noise table in the camera's memory as a header and a block of data. The header's tag
 * tells whether there is a table, its version which kind it is. The factory's first table and the
 * measured one share one header address, so writing either displaces the other. The table command
 * picks a factory table and hands it to the same functions that serve the measured one.
 */
#include "device/onboard/noisetables.h"
#include "devicedriver/memoryrecords.h"
#include "vexo.h"
#include <algorithm>

namespace noise {
namespace {

using Header = devicedriver::NoiseTableHeader;
constexpr uint32_t area = memoryMap.noiseHeader.area;
constexpr std::byte erased{0xFF};

struct Storage {
    uint32_t address; // of the header
    Header header;    // as it is written
    size_t room;
};
// The order is that of the enum Table, whose value is the index.
constexpr Storage storages[] = {
    {memoryMap.noiseHeader.offset,
     {.version = 0, .marker = 'R', .address = memoryMap.factoryNoise.offset, .format = {4, 0}},
     memoryMap.factoryNoise.size},
    {memoryMap.secondNoiseHeader.offset, Header::OfSecond(), memoryMap.secondFactoryNoise.size},
    {memoryMap.noiseHeader.offset,
     {.version = 1, .marker = 0, .address = memoryMap.measuredNoise.offset, .format = {0, 1}},
     memoryMap.measuredNoise.size},
};

const Storage &StorageOf(Table table) { return storages[static_cast<size_t>(table)]; }

bool HasTag(const Header &header) { return std::ranges::equal(header.tag, Header().tag); }

// Empty if no table lies in this storage, or another one.
std::optional<Header> HeaderOf(CDriver &driver, Table table)
{
    const auto header = driver.ReadMemory<Header>(area, StorageOf(table).address);
    return HasTag(header) && header.version == StorageOf(table).header.version ? std::optional(header)
                                                                               : std::nullopt;
}

Header ReadHeader(CDriver &driver, Table table)
{
    const auto header = driver.ReadMemory<Header>(area, StorageOf(table).address);
    Require(HasTag(header), error::notCalibrated);
    Require(table == Table::Measured ? header.version == 1 : header.version <= 1,
            error::notSupportedByCamera);
    return header;
}

void Erase(CDriver &driver, uint32_t address, size_t size)
{
    driver.WriteMemory(area, address, std::vector(size, erased));
}

} // namespace

std::optional<uint8_t> FlagsOf(CDriver &driver, Table table)
{
    const auto header = HeaderOf(driver, table);
    return header ? std::optional(header->flags) : std::nullopt;
}

std::vector<std::byte> Read(CDriver &driver, Table table, size_t max)
{
    const Header header = ReadHeader(driver, table);
    // The size comes from the camera's memory, so it is checked before a buffer of that size is
    // made.
    Require(header.size <= max, error::structureSize);
    std::vector<std::byte> data(header.size);
    driver.ReadMemory(area, header.address, data);
    return data;
}

void Write(CDriver &driver, Table table, std::span<const std::byte> data, uint8_t flags)
{
    const Storage &storage = StorageOf(table);
    Require(data.size() <= storage.room);
    Header header = storage.header;
    header.size = static_cast<uint16_t>(data.size());
    header.flags = flags;
    const auto bytes = BytesOf(header);
    // A header without its tag counts as no table. The tag goes first and comes back last, after
    // the data and the rest of the header, so a write that breaks off leaves no header pointing to
    // half a table.
    Erase(driver, storage.address, sizeof header.tag);
    driver.WriteMemory(area, header.address, data);
    driver.WriteMemory(area, storage.address + sizeof header.tag, bytes.subspan(sizeof header.tag));
    driver.WriteMemory(area, storage.address, bytes.first(sizeof header.tag));
}

void Clear(CDriver &driver, Table table)
{
    if (!HeaderOf(driver, table)) return;
    const Storage &storage = StorageOf(table);
    // The header goes first: if the second step fails, nothing points to half-erased data.
    Erase(driver, storage.address, sizeof(Header));
    Erase(driver, storage.header.address, storage.room);
}

void SetDisabled(CDriver &driver, bool on)
{
    Header header = ReadHeader(driver, Table::Measured);
    // Only the top bit changes: flags 0x01 become 0x81 when disabled, and 0x01 again afterwards.
    header.flags = static_cast<uint8_t>(on ? header.flags | disabled : header.flags & ~disabled);
    driver.WriteMemory(area, StorageOf(Table::Measured).address, BytesOf(header));
}

bool RunTableCommand(CDriver &driver, uint32_t number, std::span<std::byte> record)
{
    // The record's size alone picks the table: any size but the second one's room means the first.
    const bool second = record.size() == StorageOf(Table::SecondOfFactory).room;
    const Table table = second ? Table::SecondOfFactory : Table::FirstOfFactory;
    if (number == VX_FEATURE_READ_FPN_TABLE) {
        Require(record.data() != nullptr);
        const std::vector<std::byte> data = Read(driver, table, record.size());
        std::ranges::copy(data, record.begin());
        // Read has refused a larger table, so the copy fits. A shorter one still fills the front
        // of the record before the command fails.
        Require(data.size() == record.size(), error::unspecified);
    } else if (number == VX_FEATURE_WRITE_FPN_TABLE) {
        Require(record.data() != nullptr);
        Write(driver, table, record);
    } else if (number == VX_FEATURE_CLEAR_FPN_TABLES) {
        Clear(driver, Table::FirstOfFactory);
        Clear(driver, Table::SecondOfFactory);
    } else {
        return false;
    }
    return true;
}

} // namespace noise
