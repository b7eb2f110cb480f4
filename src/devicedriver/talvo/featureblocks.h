// The abilities of a board, and its I2C bus, as a camera behind the SDK has them. Each function answers
// one request, and is called with the Hold of the features.
#pragma once
#include "devicedriver/abilityrecords.h"
#include "devicedriver/registerrecords.h"
#include "devicedriver/talvo/signals.h"

namespace talvo {

Status ReadAbility(Features &features, devicedriver::AbilityHeader &header, std::span<std::byte> payload);
Status WriteAbility(Features &features, devicedriver::AbilityHeader &header, std::span<std::byte> payload);
Status HandleI2CRequest(Features &features, devicedriver::RegisterBlock &block);

} // namespace talvo
