/*
 * Keeps the stored set to load at each opening as a name in the user's settings; a missing or
 * unknown name reads as 0, and a number beyond setNames is refused before anything is written.
 */
#include "device/parameterchoices.h"
#include "core/errors.h"
#include "core/settings.h"
#include <algorithm>

namespace parameters {
namespace {

constexpr auto initialKey = "InitialParameterSet", initialSection = "Parameters";

} // namespace

uint32_t InitialSet()
{
    const auto name = settings::ReadString(initialKey, initialSection, settings::File::User);
    const auto found = std::ranges::find(setNames, name.value_or(""));
    return found == std::end(setNames) ? 0 : static_cast<uint32_t>(found - setNames);
}

void ChooseInitialSet(uint32_t number)
{
    Require(number < std::size(setNames));
    settings::WriteString(initialKey, setNames[number], initialSection, settings::File::User);
}

} // namespace parameters
