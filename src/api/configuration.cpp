// vx_Configuration: the switches of the whole library.
#include "api/frame.h"
#include "core/settings.h"
#include <algorithm>

namespace {

using namespace api;

CLibrary &Library() { return CLibrary::Instance(); }

constexpr struct {
    uint32_t command;
    void (*run)(uint32_t &value);
} rows[] = {
    {VX_CONFIGURATION_GET_SUPPORTED, [](uint32_t &value) { value = 0x101F; }},
    {VX_CONFIGURATION_GET_PARALLEL, [](uint32_t &value) { value = Library().parallel; }},
    {VX_CONFIGURATION_SET_PARALLEL,
     [](uint32_t &value) {
         Require(value <= 1, error::notSupported);
         Library().parallel = value == 1;
     }},
    {VX_CONFIGURATION_GET_PARALLEL_DEFAULT,
     [](uint32_t &value) { value = settings::ReadDword("OpenMPDefault").value_or(1) != 0; }},
    {VX_CONFIGURATION_SET_IMAGE_CHECK, [](uint32_t &value) { Library().checkImageCrc = value != 0; }},
    {VX_CONFIGURATION_GET_IMAGE_CHECK, [](uint32_t &value) { value = Library().checkImageCrc; }},
};

} // namespace

int vx_Configuration(uint32_t command, uint32_t *value, uint32_t size)
{
    return CallLibrary([=] {
        const auto row =
            std::ranges::find(rows, command, [](const auto &candidate) { return candidate.command; });
        Require(row != std::end(rows) && value);
        Require(size == sizeof *value || command == VX_CONFIGURATION_GET_SUPPORTED);
        row->run(*value);
    });
}
