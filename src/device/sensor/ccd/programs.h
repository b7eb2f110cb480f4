// The scripts that bring an AD9895 from its reset to the timing of a sensor.
#pragma once

namespace sensor::icx::programs {

extern const char icx098[], icx204[], icx205[], icx274[], icx414[], icx415[];

} // namespace sensor::icx::programs
