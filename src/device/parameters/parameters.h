// Parameter sets: all settings of a camera, kept in an INI file or in the camera itself. What a set holds
// stands in parameterrows.cpp, its two forms in parameterforms.cpp.
#pragma once
#include <filesystem>

class CDevice;

namespace parameters {

void ResetToDefault(CDevice &camera);

// By the name of a file, or of one of the camera's two stored sets: "/cam/set1", "/cam/set2". A set that is
// damaged or refused changes nothing.
void Load(CDevice &camera, const std::filesystem::path &name);
void Save(CDevice &camera, const std::filesystem::path &name);

// The first stored set with its extension, which takes the place of the second.
void LoadFromCamera(CDevice &camera);
void SaveToCamera(CDevice &camera);
bool HasCameraSet(CDevice &camera);
void EraseCameraSet(CDevice &camera);

void LoadInitialSet(CDevice &camera); // when a camera is opened; parameterchoices.h says which

} // namespace parameters
