// The driver of a camera that another computer controls. What would set something is taken, and has no
// effect.
#pragma once
#include "devicedriver/multicast/systemdriver.h"

namespace multicast {

std::unique_ptr<devicedriver::IDriver> MakeDriver(SystemDriver &system, std::shared_ptr<Camera> camera);

} // namespace multicast
