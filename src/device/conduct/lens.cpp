// What a camera does for its lens board.
#include "device/closed/netconfig.h"
#include "device/device.h"

using namespace devicedriver;

namespace {

// 0 if the camera doesn't tell.
uint8_t ReadLensBoardType(CDevice &camera)
{
    // On USB only the record is read, otherwise the whole block is filled. A failure of either is
    // swallowed.
    LensBoardBlock block;
    CodeOf([&] {
        if (IsOnUsb(camera.GetBoardType()))
            block.record = camera.driver.ReadMemory<LensBoardRecord>(memoryMap.lensBoard);
        else
            ReadDeviceConfiguration(camera.GetDeviceId(), std::as_writable_bytes(std::span(&block, 1)));
    });
    return block.record.type;
}

double CelsiusOf(uint32_t deviceId)
{
    constexpr double usual = 40;
    int16_t sixteenths = 0;
    CodeOf([&] {
        // The reading is signed and in sixteenths of a degree: 648 gives 40.5, -16 gives -1. A
        // failed read leaves 0, for which the usual 40 is returned.
        sixteenths = static_cast<int16_t>(CCameraList::Instance().ReadInformation(deviceId).temperature);
    });
    return sixteenths ? sixteenths / 16.0 : usual;
}

} // namespace

uint32_t CDevice::LensPlace() const
{
    // The lens board's own drive goes before the place that the sensor's module names.
    if (lens) return lens->drive.Place();
    const sensor::Module *module = sensor->GetModule();
    return module ? static_cast<uint32_t>(module->LensPlace()) : 0;
}

void CDevice::SetUpLens()
{
    // A second call changes nothing, so an existing lens board keeps its state.
    if (lens || !(capture.Facts().abilities & LensStatus::ability)) return;
    // Colour mode, exposure and temperature are passed as functions, so the lens board gets the
    // values of the moment it asks. They hold this device, which has to outlive it.
    const focus::LensBoard::Camera services{
        .tasks = tasks,
        .betweenFrames = [this](const auto &action) { capture.BetweenFrames(action); },
        .colorMode = [this] { return capture.GetColorMode(); },
        .exposure = [this] { return sensor->GetExposure(); },
        .celsius = [this] { return CelsiusOf(deviceId); },
        .searchEnded = owner->onFocusEnded,
    };
    lens = std::make_unique<focus::LensBoard>(driver, ReadLensBoardType(*this), sensor->GetPicture().area,
                                              services);
    // Set only now, because the callback uses lens without asking whether it exists.
    owner->onArea = [this](const Rect &area) { lens->FollowImageArea(area); };
}
