// The power that a camera draws. Its profiles are single bits.
#include "api/call.h"
#include "oslib/time.h"
#include <bit>

namespace {

using namespace api;
namespace ability = devicedriver::ability;

constexpr uint32_t profileMask = 0x3F;

struct PowerStatus {
    uint32_t reserved, supported, current, further;
};

uint32_t HasPowerDelivery(CDevice &camera)
{
    return (camera.capture.Facts().abilities & ability::power) != 0;
}

PowerStatus ReadPower(CDevice &camera)
{
    Require(HasPowerDelivery(camera), error::notSupported);
    return camera.driver.ReadAbility<PowerStatus>(ability::power);
}

uint32_t GetProfile(CDevice &camera) { return ReadPower(camera).current & profileMask; }
uint32_t GetProfiles(CDevice &camera) { return ReadPower(camera).supported & profileMask; }

void SetProfile(CDevice &camera, uint32_t profile)
{
    Require(std::has_single_bit(profile) && (profile & GetProfiles(camera)));
    camera.InStandby([&] {
        oslib::Sleep(100);
        camera.driver.WriteAbility(ability::power, profile);
    });
}

constexpr Command powerCommands[] = {
    Row<HasPowerDelivery>(VX_POWER_GET_SUPPORTED),
    Row<GetProfile>(VX_POWER_GET_PROFILE),
    Row<GetProfiles>(VX_POWER_GET_PROFILE_SUPPORTED),
    Row<SetProfile>(VX_POWER_SET_PROFILE),
};

} // namespace

int vx_PowerDelivery(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RunCommand(powerCommands, {.null = error::nullPointer, .sizeFirst = true}, camera, command, parameter,
                   size);
    });
}
