// The sets of settings that a camera behind the SDK keeps itself. By number: 0 its defaults, 1 and 2 the
// user's.
#pragma once
#include "devicedriver/talvo/features.h"

namespace talvo {

bool HasUserSet(const Features &features, uint32_t number); // may throw
void LoadUserSet(Features &features, uint32_t number);      // a camera without defaults keeps its settings
void SaveUserSet(Features &features, uint32_t number);
void EndTestImage(Features &features); // which a set holds if it was saved during one
// Before anything else is asked of a camera. If the set can't be loaded, the defaults are.
void LoadUserSetAtOpening(Features &features, uint32_t number);

} // namespace talvo
