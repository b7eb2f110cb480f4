// The block of settings that a USB camera starts with. The camera need not be open.
#pragma once
#include "devicedriver/memoryrecords.h"
#include <functional>

// What a block of an older version lacks has its default.
devicedriver::SettingsBlock ReadSettingsBlock(uint32_t deviceId);
// Reads, changes and writes it; no other thread's change gets lost in between.
void ChangeSettingsBlock(uint32_t deviceId, const std::function<void(devicedriver::SettingsBlock &)> &change);
