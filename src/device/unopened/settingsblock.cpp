/*
 * Reads a camera's stored settings block and rewrites it whole after a change.
 */
#include "device/unopened/settingsblock.h"
#include "device/cameralist.h"
#include "oslib/perprocess.h"

using devicedriver::memoryMap, devicedriver::SettingsBlock;

namespace {

constexpr devicedriver::MemoryPlace place = memoryMap.settings;

} // namespace

SettingsBlock ReadSettingsBlock(uint32_t deviceId)
{
    const auto stored = CCameraList::Instance().ReadMemory<SettingsBlock>(deviceId, place);
    // Begins with defaults and keeps the reserved part as stored, so that a rewrite preserves it.
    SettingsBlock block{.reserved = stored.reserved};
    // A wrong marker counts as version 0, and both settings keep their defaults. Version 2 gives
    // only the serial port.
    const int version = std::ranges::equal(stored.marker, block.marker) ? stored.version : 0;
    if (version >= 2) block.serialPort = stored.serialPort;
    if (version >= 3) block.imageMemory = stored.imageMemory;
    return block;
}

void ChangeSettingsBlock(uint32_t deviceId, const std::function<void(SettingsBlock &)> &change)
{
    // Held during the change too, which must not call this function again.
    std::lock_guard lock(oslib::PerProcess([] { return new std::mutex; }));
    SettingsBlock block = ReadSettingsBlock(deviceId);
    change(block);
    CCameraList::Instance().WriteMemory(deviceId, place.area, place.offset, BytesOf(block));
}
