// What settings.ini says of the cameras that are watched. It is read again each time.
#pragma once
#include "vexo.h"
#include <vector>

namespace multicast {

bool IsSound(const VxMulticastCamera &key);

bool IsAllowed(); // to listen
void Allow(bool on);

// All or none. Fails with accessDenied when a value is missing, with invalidParameter when one is malformed.
std::vector<VxMulticastCamera> LoadKeys();
void SaveKeys(const std::vector<VxMulticastCamera> &keys); // after a failure the old list stands

} // namespace multicast
