// The features of the stand-in's cameras and interfaces.
#pragma once
#include "devicedriver/simulation/picture.h"
#include "nodes.h"

namespace standin {

inline constexpr uint8_t networkBoard = 0xE2;

void AddCameraFeatures(Features &features, const simulation::Imager &camera, size_t number);
void AddInterfaceFeatures(Features &features); // of the network's

inline constexpr uint32_t hostAddress = 0xC0A80A01, hostMask = 0xFFFFFF00; // 192.168.10.1

} // namespace standin
