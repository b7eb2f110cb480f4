/*
 * Finds out whether a closed USB camera has the switch, then reads or changes it in the camera's
 * settings block. The constructor decides this once from two records in the camera's memory, and
 * the other methods rely on that answer. A registry-like setting must also permit switching;
 * without it Get reports on and Apply refuses.
 */
#include "device/unopened/imagememoryswitch.h"
#include "core/errors.h"
#include "core/settings.h"
#include "device/cameralist.h"
#include "device/unopened/settingsblock.h"
#include "devicedriver/boards.h"

using namespace devicedriver;

namespace {

// A missing setting counts as 0, which means no.
bool MayBeSwitched() { return settings::ReadDword("ImageMemoryCompatibilityMode").value_or(0) != 0; }

} // namespace

ImageMemorySwitch::ImageMemorySwitch(uint32_t deviceId) : deviceId(deviceId)
{
    // An id above the USB range leaves applicable false, and no memory is read.
    if (deviceId > TechnologyOf(Technology::Usb).lastId) return;
    CCameraList &list = CCameraList::Instance();
    const auto link = list.ReadMemory<LinkRecord>(deviceId, memoryMap.link);
    const auto board = list.ReadMemory<BoardRecord>(deviceId, memoryMap.board);
    applicable = link.mode == 1 && link.HasPersistentMemory() && KindOfBoard(board.boardType).memorySwitch;
}

ImageMemorySwitch ImageMemorySwitch::OfOpenCamera(bool behindSdk)
{
    ImageMemorySwitch memory;
    memory.applicable = behindSdk;
    return memory;
}

void ImageMemorySwitch::Check() const { Require(applicable, error::notSupportedByCamera); }

bool ImageMemorySwitch::Get() const
{
    Check();
    // The order matters: id 0 has no closed camera to read from, so the block is read last.
    return deviceId == 0 || !MayBeSwitched() || ReadSettingsBlock(deviceId).imageMemory == 1;
}

void ImageMemorySwitch::Apply(bool on) const
{
    Require(deviceId != 0, error::notSupported); // 0: asked through an open camera
    Check();
    Require(MayBeSwitched(), error::notSupported);
    CCameraList &list = CCameraList::Instance();
    // All refusals come before the write, so a camera in use keeps its block.
    for (const auto &camera : list.Read())
        Require(camera.deviceIndex != deviceId || !camera.inUse, error::unspecified);
    ChangeSettingsBlock(deviceId, [=](SettingsBlock &block) { block.imageMemory = on; });
    list.Reenumerate(deviceId);
}
