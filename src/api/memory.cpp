// What a camera keeps without power: the regions that applications may use, and its areas by number.
#include "api/sensor.h"
#include "device/unopened/netconfig.h"
#include "devicedriver/message.h"

namespace {

using namespace api;
using namespace devicedriver;

// Limits three things: the buffer of one access, the description that a driver may return, and the
// nominal size of the whole EEPROM. It is 65536 bytes.
constexpr uint32_t largestArea = 0x10000;

// Offsets given by callers count from the start of a region. AccessRegion adds the region's own
// offset within its area, except for a block that is transferred separately.
struct Region {
    MemoryPlace place;
    // When false, AccessRegion calls AwakeSensor before a write. Reads never depend on it.
    bool writableInStandby = false;
    bool ownBlockOnNetwork = false; // network cameras keep it in a block of its own, outside of the areas
};
constexpr Region persistentMemory{.place = memoryMap.persistent, .writableInStandby = true},
    userArea{.place = memoryMap.userBytes},
    configurationBlock{.place = memoryMap.configurationBlock, .ownBlockOnNetwork = true},
    wholeEeprom{.place = {MemoryPlace::Eeprom, 0, largestArea}}; // the driver knows where it ends

enum Access { Read, Write };

// A null buffer is refused even for a count of 0. The count may be 65536 at most, so 65537 fails
// before a span is formed.
std::span<std::byte> CheckedBuffer(void *buffer, uint32_t count)
{
    Require(buffer && count <= largestArea);
    return {static_cast<std::byte *>(buffer), count};
}

// The configuration block of a network camera travels only as a whole.
void AccessOwnBlock(CDevice &camera, Access access, uint32_t offset, std::span<std::byte> data)
{
    Require(!data.empty());
    ConfigurationBlock block;
    const auto whole = BytesOf(block);
    // The span does not check its bounds here. It relies on AccessRegion having compared offset
    // and count with the region's size. Being a view into the block, it shows the data as soon as
    // the block has been read.
    const auto part = std::span(block.data).subspan(offset, data.size());
    // Writing is read, change, write: the block is fetched first in both directions, so bytes
    // outside the part go back as they were. With offset 4 and two bytes of data, only bytes 4 and
    // 5 change. A failure in either transfer is caught as a code and reported as notSupported.
    const KEM_RETURN_CODE code = CodeOf([&] {
        ReadDeviceConfiguration(camera.GetDeviceId(), whole);
        if (access == Read) return;
        std::ranges::copy(data, part.begin());
        WriteDeviceConfiguration(camera.GetDeviceId(), whole);
    });
    Require(code == error::none, error::notSupported);
    // The caller's buffer is filled only after the transfer has succeeded, so a failed read leaves
    // it untouched.
    if (access == Read) std::ranges::copy(part, data.begin());
}

void AccessArea(CDevice &camera, Access access, uint32_t area, uint32_t offset, std::span<std::byte> data)
{
    if (access == Read)
        camera.driver.ReadMemory(area, offset, data);
    else
        camera.driver.WriteMemory(area, offset, data);
}

void AccessRegion(CDevice &camera, Access access, const Region &region, uint32_t offset, void *buffer,
                  uint32_t count)
{
    if (access == Write && !region.writableInStandby) AwakeSensor(camera);
    // Subtracting instead of adding keeps the check from wrapping around. In a region of 64 bytes,
    // offset 60 with count 8 fails because 8 exceeds the 4 that remain. The first condition must
    // come first, or the subtraction itself could go below zero.
    Require(offset <= region.place.size && count <= region.place.size - offset);
    const auto data = CheckedBuffer(buffer, count);
    if (region.ownBlockOnNetwork && camera.capture.Facts().IsNetwork())
        AccessOwnBlock(camera, access, offset, data);
    else
        AccessArea(camera, access, region.place.area, region.place.offset + offset, data);
}

// ---- vx_Memory

uint32_t DescribedSize(CDriver &driver, uint32_t area)
{
    // The description is fetched in two steps: a probe with one byte of room learns its length,
    // then a message of that length receives it.
    Message probe(MemoryDescriptionHeader{.area = area}, 1);
    driver.Control(Request::DescribeMemory, probe.All());
    const uint32_t length = probe.Head().length;
    // The lower bound makes sure that the cast below finds a complete MemoryDescription, the upper
    // bound limits the room requested for the second message.
    Require(length >= sizeof(MemoryDescription) && length <= largestArea, error::ioRequestFailed);
    Message message(MemoryDescriptionHeader{.area = area, .length = length}, length);
    driver.Control(Request::DescribeMemory, message.All());
    return reinterpret_cast<const MemoryDescription *>(message.Data().data())->size;
}

void GetSize(CDevice &camera, VxMemorySize &record)
{
    Require(record.area == VX_MEMORY_USER || record.area == VX_MEMORY_PERSISTENT);
    // A camera behind an SDK has no user bytes and reports 0 for them. For the persistent memory a
    // failed description is swallowed, so the size stays 0 and the call succeeds.
    const bool hasUserBytes = !camera.capture.Facts().IsBehindSdk();
    record.size = record.area == VX_MEMORY_USER && hasUserBytes ? userArea.place.size : 0;
    if (record.area == VX_MEMORY_PERSISTENT)
        Attempt([&] { record.size = DescribedSize(camera.driver, persistentMemory.place.area); });
}

template <Access access> void AccessByArea(CDevice &camera, VxMemoryAccess &record)
{
    const auto run = [&](const Region &region) {
        AccessRegion(camera, access, region, record.offset, record.buffer, record.count);
    };
    if (record.area == VX_MEMORY_USER) return run(userArea);
    // Failures of the persistent memory are caught by Attempt and all end in the one refusal of
    // Require, while those of the user area above reach the caller with their own code. An unknown
    // area is refused without any access.
    Require(record.area == VX_MEMORY_PERSISTENT && Attempt([&] { run(persistentMemory); }));
}

constexpr Command memoryCommands[] = {
    Row<GetSize>(VX_MEMORY_GET_SIZE),
    Row<AccessByArea<Read>>(VX_MEMORY_READ),
    Row<AccessByArea<Write>>(VX_MEMORY_WRITE),
};

// ---- vx_PersistentMemory

template <const Region &region> uint32_t SizeOf(CDevice &camera)
{
    if (camera.capture.Facts().IsBehindSdk()) { // such a camera has only a persistent memory, as a file
        uint32_t size = 0;
        if (&region == &persistentMemory)
            Attempt([&] { size = DescribedSize(camera.driver, region.place.area); });
        // The smaller size wins: 128 bytes described for a region of 64 give 64. If the
        // description fails, or the region is not the persistent one, the result is 0 and
        // AccessPersistent then refuses every access of at least one byte.
        return std::min(size, region.place.size);
    }
    if (&region == &persistentMemory) {
        const sensor::BoardFacts &board = camera.GetBoardFacts();
        // Either source is enough: what is known of this kind of board, or what this board says of
        // itself.
        Require(board.Kind().persistentMemory || board.persistentMemory, error::notSupported);
    }
    return region.place.size;
}

template <Access access, const Region &region>
void AccessPersistent(CDevice &camera, VxPersistentAccess &record)
{
    // The sum is formed in 64 bits. Offset 0xFFFFFFFF with count 2 would wrap to 1 in 32 bits and
    // pass; here it is 0x100000001 and fails.
    Require(uint64_t(record.offset) + record.count <= SizeOf<region>(camera));
    // The key is asked for in both directions, but only for the configuration block. Its size can
    // be had without one.
    Require(&region != &configurationBlock || record.key == VX_CONFIGURATION_BLOCK_KEY);
    AccessRegion(camera, access, region, record.offset, record.buffer, record.count);
}

constexpr Command persistentCommands[] = {
    Row<AccessPersistent<Read, persistentMemory>>(VX_PERSISTENT_READ),
    Row<AccessPersistent<Write, persistentMemory>>(VX_PERSISTENT_WRITE),
    Row<SizeOf<persistentMemory>>(VX_PERSISTENT_GET_SIZE),
    Row<AccessPersistent<Read, userArea>>(VX_PERSISTENT_READ_USER),
    Row<AccessPersistent<Write, userArea>>(VX_PERSISTENT_WRITE_USER),
    Row<SizeOf<userArea>>(VX_PERSISTENT_GET_USER_SIZE),
    Row<AccessPersistent<Read, configurationBlock>>(VX_PERSISTENT_READ_CONFIGURATION),
    Row<AccessPersistent<Write, configurationBlock>>(VX_PERSISTENT_WRITE_CONFIGURATION),
    Row<SizeOf<configurationBlock>>(VX_PERSISTENT_GET_CONFIGURATION_SIZE),
};

// ---- The EEPROM, and areas by number

// A negative address or count lies beyond every region.
void AccessEeprom(CDevice &camera, Access access, uint32_t area, int32_t address, void *buffer, int32_t count,
                  uint32_t key)
{
    // This comes before the area and the key are looked at, so a failure here is reported ahead of
    // theirs.
    if (access == Write) AwakeSensor(camera);
    Require(area == VX_EEPROM_USER || (area == VX_EEPROM_CONFIGURATION && key == VX_CONFIGURATION_BLOCK_KEY));
    const Region &configuration = camera.capture.Facts().IsNetwork() ? configurationBlock : wholeEeprom;
    // The casts turn negative numbers into large ones: address -1 becomes 4294967295, which the
    // range check in AccessRegion refuses. No separate test of the sign is needed.
    AccessRegion(camera, access, area == VX_EEPROM_USER ? userArea : configuration,
                 static_cast<uint32_t>(address), buffer, static_cast<uint32_t>(count));
}

void AccessContent(CDevice &camera, uint32_t operation, uint32_t area, uint32_t offset,
                   std::span<std::byte> data)
{
    if (operation == VX_CONTENT_READ) return camera.driver.ReadMemory(area, offset, data);
    if (operation == VX_CONTENT_WRITE) {
        camera.driver.WriteMemory(area, offset, data);
        // The identity is read again after a write, because the bytes just changed may be those it
        // was taken from.
        return camera.ReadIdentity();
    }
    Require(operation == VX_CONTENT_GET_SIZE, error::notSupported);
    MemoryHeader record{0, 0, area, 0, 0};
    // The size is returned through the data buffer, which must therefore be exactly as long as the
    // size field. It is copied bytewise, since the caller's buffer need not be aligned.
    Require(data.size() == sizeof record.size);
    camera.driver.Control(Request::MemorySize, record);
    const uint32_t size = record.size;
    std::memcpy(data.data(), &size, sizeof size);
}

void AccessContent(uint32_t deviceId, uint32_t operation, uint32_t area, uint32_t offset,
                   std::span<std::byte> data)
{
    if (operation == VX_CONTENT_READ) return CCameraList::Instance().ReadMemory(deviceId, area, offset, data);
    // For a camera named by its device id only reading and writing exist; asking for the size is
    // refused.
    Require(operation == VX_CONTENT_WRITE, error::notSupported);
    CCameraList::Instance().WriteMemory(deviceId, area, offset, data);
}

} // namespace

int vx_Memory(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle,
                [=](CDevice &camera) { RunCommand(memoryCommands, {}, camera, command, parameter, size); });
}

int vx_PersistentMemory(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RunCommand(persistentCommands, {}, camera, command, parameter, size);
    });
}

int vx_ReadEEPROMEx(uint32_t handle, uint32_t area, int32_t address, void *buffer, int32_t count,
                    uint32_t key)
{
    return Call(__func__, handle,
                [=](CDevice &camera) { AccessEeprom(camera, Read, area, address, buffer, count, key); });
}

int vx_WriteEEPROMEx(uint32_t handle, uint32_t area, int32_t address, const void *data, int32_t count,
                     uint32_t key)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // The cast lets reading and writing share one signature. With Write the buffer serves only
        // as the source.
        AccessEeprom(camera, Write, area, address, const_cast<void *>(data), count, key);
    });
}

int vx_MemContent(uint32_t handle, uint32_t operation, uint32_t area, uint32_t offset, void *buffer,
                  uint32_t count)
{
    // One bit of the handle says that the rest is a device id, and it is removed before use.
    // CheckedBuffer is called inside the function passed on, so that its refusal becomes a return
    // code like the others.
    if (handle & VX_BY_DEVICE_ID)
        return CallLibrary([=] {
            AccessContent(handle & ~VX_BY_DEVICE_ID, operation, area, offset, CheckedBuffer(buffer, count));
        });
    return Call(__func__, handle, [=](CDevice &camera) {
        AccessContent(camera, operation, area, offset, CheckedBuffer(buffer, count));
    });
}
