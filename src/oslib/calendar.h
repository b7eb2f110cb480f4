// Dates, as applications get them, made of the times that drivers report (oslib::FileTime).
#pragma once
#include "vexo.h"

namespace oslib {

VxTime DateAndTime(uint64_t fileTime);

} // namespace oslib
