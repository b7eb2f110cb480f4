// Dates, as applications get them.
#pragma once
#include "vexo.h"

namespace oslib {

VxTime DateAndTime(uint64_t fileTime);

} // namespace oslib
