// The sets of settings that a camera behind the SDK keeps itself. By number: 0 its defaults, 1 and 2 the
// user's.
#pragma once
#include "devicedriver/talvo/features.h"

namespace talvo {

bool HasUserSet(const Features &features, uint32_t number); // may fail
void LoadUserSet(Features &features, uint32_t number);      // defaults that it lacks are passed over
void SaveUserSet(Features &features, uint32_t number);
// Before anything else is asked of a camera. If that set fails, its defaults, which get a second try.
void LoadUserSetAtOpening(Features &features, uint32_t number);

} // namespace talvo
