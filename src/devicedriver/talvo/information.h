// What can be learnt of a camera behind the SDK, open or not, and how one on a network gets its address.
#pragma once
#include "devicedriver/talvo/camera.h"

namespace talvo {

VxDeviceInfo InformationOf(const Camera &camera);
std::shared_ptr<Camera> FindByMac(const VxMac &mac); // or null
// A command of vx_IpConfig. Those that these cameras don't know do nothing.
void ConfigureIp(std::shared_ptr<Camera> camera, uint32_t command, std::span<std::byte> record);

} // namespace talvo
