// The driver of a camera behind the SDK: it answers like a kernel driver, out of the camera's features.
#pragma once
#include "devicedriver/talvo/camera.h"

namespace talvo {

std::unique_ptr<devicedriver::IDriver> MakeDriver(std::shared_ptr<Camera> camera);

} // namespace talvo
