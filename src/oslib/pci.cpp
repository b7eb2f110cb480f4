/*
 * Reads the hexadecimal class file of one device after another until one matches.
 */
#include "oslib/pci.h"
#include <fstream>

namespace oslib {

bool HasPciDevice(uint32_t deviceClass, const std::filesystem::path &devices)
{
    // Without this folder the loop ends at once: false.
    std::error_code noBus;
    for (const auto &device : std::filesystem::directory_iterator(devices, noBus)) {
        uint32_t found = 0;
        if (std::ifstream(device.path() / "class") >> std::hex >> found && found == deviceClass) return true;
    }
    return false;
}

} // namespace oslib
