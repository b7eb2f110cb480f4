// What hangs on this computer's PCI bus.
#pragma once
#include <cstdint>
#include <filesystem>

namespace oslib {

bool HasPciDevice(uint32_t deviceClass, const std::filesystem::path &devices = "/sys/bus/pci/devices");

} // namespace oslib
