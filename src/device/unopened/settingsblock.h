// The block of settings that a USB camera starts with. The camera need not be open.
#pragma once
#include "devicedriver/memoryrecords.h"
#include <functional>

// Settings that a block of an older version lacks have their defaults.
devicedriver::SettingsBlock ReadSettingsBlock(uint32_t deviceId);
// Reads the block, changes and writes it. Changes by several threads wait for each other, so none gets lost.
void ChangeSettingsBlock(uint32_t deviceId, const std::function<void(devicedriver::SettingsBlock &)> &change);
