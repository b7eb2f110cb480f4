/*
 * Moves lists of hot pixels between the program, the camera's memory and its board. The functions
 * for memory first ask StorageOf for the place, tag, room and column shift of a list, so that
 * reading, writing and erasing agree on them. A stored list is a Head with the pixels right behind
 * it. SendToBoard takes another path: it passes a list on in chunks and leaves the stored ones
 * alone.
 */
#include "device/hotpixels/cameralists.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/message.h"
#include <algorithm>

namespace hotpixels {
namespace {

using Tag = std::array<uint8_t, 3>;

// Packed, as a padding byte would otherwise stand before the count and shift it and all pixels.
struct [[gnu::packed]] Head { // the pixels follow
    Tag tag;
    uint16_t count;
};
static_assert(sizeof(Head) == 5);

struct Storage {
    uint32_t area, offset;
    Tag tag;
    size_t room; // pixels
    int firstColumn = 0;
};

Storage StorageOf(CDriver &driver, Stored which, const sensor::FactoryRules &rules = {})
{
    constexpr MemoryPlace factory = memoryMap.hotPixels, added = memoryMap.addedHotPixels;
    if (which == Stored::ByFactory)
        return {factory.area, factory.offset, {'B', 'A', 'D'}, rules.room, rules.firstColumn};

    // Another block may stand before the list. Its fourth and fifth byte hold its length without a frame.
    constexpr uint32_t frame = 9;
    const auto first = driver.ReadMemory<std::array<uint8_t, 5>>(added);
    const bool other = first[0] == 'N' || first[1] == 'F' || first[2] == '1';
    // The length has its high byte first: 1 and 32 give 1 * 256 + 32 + 9 = 297.
    const uint32_t offset = other ? first[3] * 256U + first[4] + frame : 0;
    // This also keeps the subtraction for the room below from wrapping around.
    Require(offset + sizeof(Head) <= added.size, error::unspecified);
    return {added.area, offset, {'U', 'B', 'P'}, (added.size - offset - sizeof(Head)) / sizeof(Pixel)};
}

} // namespace

size_t RoomFor(CDriver &driver, Stored which) { return StorageOf(driver, which).room; }

std::optional<List> ReadStored(CDriver &driver, Stored which, const sensor::FactoryRules &rules)
{
    const Storage storage = StorageOf(driver, which, rules);
    const Head head = driver.ReadMemory<Head>(storage.area, storage.offset);
    // Another tag means that there is no list, which is no error; a count beyond the room is one.
    if (head.tag != storage.tag) return {};
    Require(head.count <= storage.room, error::unspecified);
    List list(head.count);
    if (!list.empty())
        driver.ReadMemory(storage.area, storage.offset + uint32_t(sizeof head),
                          std::as_writable_bytes(std::span(list)));
    for (Pixel &pixel : list) pixel.x = static_cast<uint16_t>(pixel.x + storage.firstColumn);
    std::ranges::sort(list);
    return list;
}

void WriteStored(CDriver &driver, Stored which, List list, const sensor::FactoryRules &rules)
{
    const Storage storage = StorageOf(driver, which, rules);
    Require(list.size() <= storage.room);
    // Undoes the shift that ReadStored makes. The list is a copy, so the caller's columns stay as
    // they are.
    for (Pixel &pixel : list) pixel.x = static_cast<uint16_t>(pixel.x - storage.firstColumn);
    devicedriver::Message block(Head{storage.tag, static_cast<uint16_t>(list.size())},
                                std::as_bytes(std::span(list)));
    driver.WriteMemory(storage.area, storage.offset, block.All());
}

void EraseStored(CDriver &driver, Stored which)
{
    const Storage storage = StorageOf(driver, which);
    // Only the head is overwritten. Its tag then matches neither list, so ReadStored returns
    // empty.
    constexpr Head erased{{0xFF, 0xFF, 0xFF}, 0xFFFF};
    driver.WriteMemory(storage.area, storage.offset, BytesOf(erased));
}

void SendToBoard(CDriver &driver, const List &list)
{
    using Chunk = devicedriver::HotPixelChunk;
    using Switch = devicedriver::HotPixelSwitch;
    const auto coordinates = [](size_t pixels) { return static_cast<uint32_t>(2 * pixels); };
    // For an empty list this is all that is sent, as the loop doesn't run.
    driver.WriteAbility(Switch::ability, Switch{.on = 0}, Switch::operation);
    for (size_t first = 0; first < list.size(); first += Chunk::size) {
        const size_t count = std::min(list.size() - first, Chunk::size);
        const bool last = first + count == list.size();
        // Only the last chunk has the total and the command to use the list. Positions count
        // coordinates, two for each pixel: 250 pixels in chunks of 100 would start at 0, 200 and
        // 400, and end with a count of 100 and a total of 500.
        Chunk chunk{.command = last ? Chunk::storeAndUse : Chunk::store,
                    .total = last ? coordinates(list.size()) : 0,
                    .first = coordinates(first),
                    .count = coordinates(count)};
        for (size_t i = 0; i < count; i++) chunk.pixels[i] = {list[first + i].y, list[first + i].x};
        driver.WriteAbility(Chunk::ability, chunk, last ? AbilityHeader::apply : AbilityHeader::pass);
    }
}

} // namespace hotpixels
