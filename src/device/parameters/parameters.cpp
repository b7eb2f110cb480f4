/*
 * Settles where a parameter set comes from or goes to. A name is compared with those of the stored
 * sets first, and otherwise it is a file. A camera whose driver gives features is then left to the
 * functions in usersets. For other cameras LoadWith reads a set completely before ApplyParameters
 * gets it, and saving writes what ReadParameters returns.
 */
#include "device/parameters/parameters.h"
#include "device/parameters/parameterrows.h"
#include "device/parameters/usersets.h"

namespace parameters {
namespace {

std::optional<Slot> SlotOf(const std::string &name)
{
    if (name == setNames[1] || name == "\\cam\\set1") return firstSlot;
    if (name == setNames[2] || name == "\\cam\\set2") return secondSlot;
    return {};
}

bool HasUserSets(CDevice &camera) { return camera.driver.GetFeatures() != nullptr; }
// The offset alone decides: a slot that begins where the first one does is user set 1, one with a
// different start is 2.
uint32_t UserSetOf(Slot slot) { return slot.offset == firstSlot.offset ? 1 : 2; }

// Only the set itself says whether its values replace the defaults or the present settings. Partial readout
// goes with few other settings, so it always begins with the defaults.
void LoadWith(CDevice &camera, const std::function<void(ParameterSet &)> &read)
{
    ParameterSet set = BeginWith(camera.DefaultSettings());
    read(set);
    const bool merges = set.replacement.merges && !set.sensor.partial;
    // The first reading only found out that the set merges. This one goes over the present
    // settings, which now are the base instead of the defaults.
    if (merges) read(set = BeginWith(camera.GetSettings()));
    // A set with partial readout may ask for merging but didn't get it, so the flag must say what
    // was really done before the set is applied.
    set.replacement.merges = merges;
    ApplyParameters(camera, std::move(set));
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

void ResetToDefault(CDevice &camera)
{
    HasUserSets(camera) ? usersets::Load(camera, 0) : camera.Replace(camera.DefaultSettings());
}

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
    Require(!name.empty(), error::unspecified);
    if (const auto slot = SlotOf(name)) return SaveStored(camera, *slot);
    if (HasUserSets(camera)) return usersets::SaveFile(camera, name);
    WriteFile(ReadParameters(camera), camera, name);
}

void LoadFromCamera(CDevice &camera) { LoadStored(camera, bothSlots); }
void SaveToCamera(CDevice &camera) { SaveStored(camera, bothSlots); }

void LoadInitialSet(CDevice &camera)
{
    const uint32_t number = InitialSet();
    if (!number) return;
    // The number isn't handed on, because such a camera has loaded its set by itself.
    if (HasUserSets(camera)) return usersets::AdoptInitial(camera);
    LoadStored(camera, number == 1 ? bothSlots : secondSlot);
}

} // namespace parameters
