/*
 * Loads and saves parameter sets, choosing for each call between a file, the two slots in the
 * camera's memory and, where the driver has features, the camera's user sets. Files and slots are
 * read through LoadWith, which fills a ParameterSet and hands it to ApplyParameters in one piece;
 * saving them starts from ReadParameters. User sets go through neither, but straight to the
 * functions in usersets.
 */
#include "device/parameters.h"
#include "core/settings.h"
#include "device/parameterrows.h"
#include "device/usersets.h"
#include <algorithm>

namespace parameters {
namespace {

constexpr const char *setNames[] = {"none", "/cam/set1", "/cam/set2"}; // by number
constexpr auto initialKey = "InitialParameterSet", initialSection = "Parameters";

// Both kinds of slash are taken, and the match is otherwise exact; another name, an empty one
// included, is not a slot.
std::optional<Slot> SlotOf(const std::string &name)
{
    if (name == setNames[1] || name == "\\cam\\set1") return firstSlot;
    if (name == setNames[2] || name == "\\cam\\set2") return secondSlot;
    return {};
}

bool HasUserSets(CDevice &camera) { return camera.driver.GetFeatures() != nullptr; }
uint32_t UserSetOf(Slot slot) { return slot.offset == firstSlot.offset ? 1 : 2; }

// Only the set itself tells whether its values replace the defaults or the present settings. Partial readout
// goes with few other settings, so it always begins with the defaults.
void LoadWith(CDevice &camera, const std::function<void(ParameterSet &)> &read)
{
    ParameterSet set = BeginWith(camera.DefaultSettings());
    read(set);
    const bool merges = set.merges && !set.sensor.partial;
    // A set that merges is read twice, the first time over the defaults only to learn that it
    // merges. Values it doesn't name then come from the present settings.
    if (merges) read(set = BeginWith(camera.GetSettings()));
    ApplyParameters(camera, std::move(set));
    // Set only after ApplyParameters, so a set that is refused leaves the last choice.
    camera.mergesSets = merges;
}

void LoadStored(CDevice &camera, Slot slot)
{
    if (HasUserSets(camera)) return usersets::Load(camera, UserSetOf(slot));
    LoadWith(camera, [&](ParameterSet &set) { ReadStored(set, camera, slot); });
}

void SaveStored(CDevice &camera, Slot slot)
{
    if (HasUserSets(camera)) return usersets::Save(camera, UserSetOf(slot));
    WriteStored(ReadParameters(camera), camera, slot);
}

} // namespace

// No dialog asks for a missing name: it counts as cancelled.
void Load(CDevice &camera, const std::filesystem::path &name)
{
    Require(!name.empty(), error::unspecified);
    if (const auto slot = SlotOf(name)) return LoadStored(camera, *slot);
    if (HasUserSets(camera)) return usersets::LoadFile(camera, name);
    LoadWith(camera, [&](ParameterSet &set) { ReadFile(set, camera, name); });
}

void Save(CDevice &camera, const std::filesystem::path &name)
{
    if (const auto slot = SlotOf(name)) return SaveStored(camera, *slot);
    if (HasUserSets(camera)) return usersets::SaveFile(camera, name);
    if (!name.empty()) WriteFile(ReadParameters(camera), camera, name);
}

void LoadFromCamera(CDevice &camera) { LoadStored(camera, bothSlots); }
void SaveToCamera(CDevice &camera) { SaveStored(camera, bothSlots); }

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

void LoadInitialSet(CDevice &camera)
{
    if (HasUserSets(camera)) return; // it was the first thing that happened to it
    // Number 1 is loaded from both slots, number 2 from the second alone; 0 loads nothing.
    if (const uint32_t number = InitialSet()) LoadStored(camera, number == 1 ? bothSlots : secondSlot);
}

} // namespace parameters
