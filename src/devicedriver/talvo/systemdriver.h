// The system driver of the cameras behind the SDK. It opens only if the SDK is there.
#pragma once
#include "devicedriver/driver.h"

namespace talvo {

std::unique_ptr<devicedriver::ISystemDriver> MakeSystemDriver();

} // namespace talvo
