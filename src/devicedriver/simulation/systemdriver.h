// The system drivers of USB and network cameras, over the simulated ones.
#pragma once
#include "devicedriver/technologies.h"

namespace simulation {

// With those cameras of simulation.ini whose boards belong to the technology.
std::unique_ptr<devicedriver::ISystemDriver> MakeSystemDriver(devicedriver::Technology::Code technology);

} // namespace simulation
