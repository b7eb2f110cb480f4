/*
 * Picks address and value out of each line that has the prefix and exactly one comma, and passes
 * over lines whose numbers can't be read.
 */
#include "device/sensor/registerfile.h"
#include <algorithm>
#include <charconv>
#include <fstream>
#include <optional>

namespace sensor {
namespace {

// Takes the prefix off itself, as from_chars doesn't know "0x". Reading stops at the first other
// character, so a comma or trailing text does no harm; a number above 0xFFFF gives nothing.
std::optional<uint16_t> HexOf(std::string_view field)
{
    constexpr std::string_view blanks = " \t\r";
    field.remove_prefix(std::min(field.find_first_not_of(blanks), field.size()));
    if (field.starts_with("0x") || field.starts_with("0X")) field.remove_prefix(2);
    uint16_t number = 0;
    if (std::from_chars(field.data(), field.data() + field.size(), number, 16).ec != std::errc()) return {};
    return number;
}

} // namespace

std::vector<Register> ReadRegisterFile(const std::filesystem::path &path)
{
    constexpr std::string_view prefix = "REG= ";
    std::ifstream file(path);
    Require(file.is_open(), error::cannotOpenFile);
    std::vector<Register> registers;
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with(prefix) || std::ranges::count(line, ',') != 1) continue;
        const std::string_view fields = std::string_view(line).substr(prefix.size());
        const auto address = HexOf(fields), value = HexOf(fields.substr(fields.find(',') + 1));
        if (address && value) registers.push_back({*address, *value});
    }
    return registers;
}

} // namespace sensor
