// What the exports that switch automatics share: the refusals that concern other parts of the camera.
#pragma once
#include "api/sensor.h"

namespace api {

void SwitchAutoExposure(CDevice &camera, bool on);
void CheckWhiteBalance(CDevice &camera); // fails unless the pictures have colours to balance

} // namespace api
