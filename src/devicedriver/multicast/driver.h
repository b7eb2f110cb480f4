// The driver of a camera that another computer controls. A request that would set something succeeds, and
// changes nothing.
#pragma once
#include "devicedriver/multicast/systemdriver.h"

namespace multicast {

std::unique_ptr<devicedriver::IDriver> MakeDriver(SystemDriver &system, std::shared_ptr<Camera> camera);

} // namespace multicast
