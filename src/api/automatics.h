// What the exports that switch automatics share: they look at other parts of the camera first.
#pragma once
#include "api/sensor.h"

namespace api {

void SwitchAutoExposure(CDevice &camera, bool on);
void CheckWhiteBalance(CDevice &camera); // fails unless the pictures have colours to balance

} // namespace api
