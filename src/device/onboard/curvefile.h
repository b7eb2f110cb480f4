// Tone curves as XML files.
#pragma once
#include "vexo.h"
#include <filesystem>

VxCurve LoadCurveFile(const std::filesystem::path &path);
void SaveCurveFile(const std::filesystem::path &path, const VxCurve &curve);
