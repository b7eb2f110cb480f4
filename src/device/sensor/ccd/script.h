// Timing scripts of the AD9895: words between white space, and comments as in C whose marks are words.
//
//   REG6 name value, REG12 name value      a register or a pair, written at once
//   VD_OFFSET n, HD_OFFSET LEFT|RIGHT n    added to the registers that are places in a frame or a line,
//   HD_OFFSET ENABLE|DISABLE, HD_LEN n     the latter while enabled; a clamp goes round the line's end
//   VD_LEN n, SUB_END n, SG_START n        tell the reader; the timing is worked out later
//   SYNC code, LED value, SLEEP ms
//   LOG OPEN name|CLOSE|ENABLE|DISABLE     while open and enabled, each command is told as a line of C
//   STOP                                   tells what has been done so far
#pragma once
#include "device/sensor/ccd/ad9895.h"
#include <functional>
#include <string>

namespace sensor::icx {

// It goes on after a command that fails, and in the end tells all errors and fails with the first. Only a
// malformed number ends it at once.
void RunTimingScript(Ad9895 &chip, const std::string &name, const std::string &text,
                     const std::function<void(const std::string &)> &tell);

} // namespace sensor::icx
