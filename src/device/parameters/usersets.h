// A camera behind the SDK keeps its parameter sets itself, as user sets, and the SDK writes its files. The
// camera loads a set by itself, and afterwards the library takes over the camera's settings.
#pragma once
#include "devicedriver/talvo/features.h"
#include <filesystem>

class CDevice;

namespace usersets {

// By number: 0 the camera's defaults, 1 and 2 the user's.
bool Has(const talvo::Features &features, uint32_t number);
void Load(CDevice &camera, uint32_t number);
// Takes over trigger delay and flash of the set that the camera has loaded at its opening.
void AdoptInitial(CDevice &camera);
void Save(CDevice &camera, uint32_t number);

void LoadFile(CDevice &camera, const std::filesystem::path &name);
void SaveFile(CDevice &camera, const std::filesystem::path &name);

} // namespace usersets
