// Sets of settings that the camera goes through from frame to frame.
#include "api/call.h"
#include <cstring>

namespace {

using namespace api;
using sequencer::Sequencer;
using Mode = Sequencer::Mode;

Sequencer &Of(CDevice &camera)
{
    Require(camera.sequencer.IsSupported(), error::notSupported);
    return camera.sequencer;
}

template <auto action> void Do(CDevice &camera) { (Of(camera).*action)(); }
template <auto get, class Word = uint32_t> Word Get(CDevice &camera) { return (Of(camera).*get)(); }
template <auto set, class Word = uint32_t> void Set(CDevice &camera, Word word) { (Of(camera).*set)(word); }
template <Mode mode> uint32_t Is(CDevice &camera) { return Of(camera).Is(mode); }
template <Mode mode> void Switch(CDevice &camera, uint32_t on) { Of(camera).Switch(mode, on != 0); }

template <uint32_t count> uint32_t GetCount(CDevice &camera)
{
    Of(camera); // refuses a camera without sequencer
    return count;
}

uint32_t HasSequencer(CDevice &camera) { return camera.sequencer.IsSupported(); }
void EnableQuantity(CDevice &camera, uint32_t on) { Of(camera).EnableQuantity(on == 1); }

void SetPath(CDevice &camera, VxSequencerPath path)
{
    Of(camera).SetPath(path.index, {path.next_set, path.trigger_source, path.trigger_activation});
}

void GetPath(CDevice &camera, VxSequencerPath &record)
{
    const sequencer::Path path = Of(camera).GetPath(record.index);
    record = {record.index, path.next, path.source, path.activation};
}

// Load, Save and GetValue check their records themselves.

void Load(CDevice &camera, void *file, uint32_t)
{
    CheckPointer(file);
    Of(camera).Load(static_cast<const char *>(file));
}

void Save(CDevice &camera, void *file, uint32_t)
{
    CheckPointer(file);
    Of(camera).Save(static_cast<const char *>(file), camera.Sensor().Name());
}

void GetValue(CDevice &camera, void *record, uint32_t size)
{
    const auto copy = [=](const auto &value) {
        Require(record && size == sizeof value);
        std::memcpy(record, &value, sizeof value);
    };
    std::visit(copy, Of(camera).GetValue());
}

constexpr Command commands[] = {
    Row<HasSequencer>(VX_SEQUENCER_HAS_SEQUENCER),
    Row<Switch<Mode::Running>>(VX_SEQUENCER_SET_RUNNING),
    Row<Is<Mode::Running>>(VX_SEQUENCER_GET_RUNNING),
    Row<Switch<Mode::Configuring>>(VX_SEQUENCER_SET_CONFIGURING),
    Row<Is<Mode::Configuring>>(VX_SEQUENCER_GET_CONFIGURING),
    Row<Do<&Sequencer::Reset>>(VX_SEQUENCER_RESET),
    {VX_SEQUENCER_LOAD, {.needed = false}, Load},
    {VX_SEQUENCER_SAVE, {.needed = false}, Save},

    Row<GetCount<sequencer::setCount>>(VX_SEQUENCER_GET_SET_COUNT),
    Row<Set<&Sequencer::SelectSet>>(VX_SEQUENCER_SELECT_SET),
    Row<Get<&Sequencer::SelectedSet>>(VX_SEQUENCER_GET_SELECTED_SET),
    Row<Do<&Sequencer::StoreSet>>(VX_SEQUENCER_STORE_SET),
    Row<Set<&Sequencer::SetStartSet>>(VX_SEQUENCER_SET_START_SET),
    Row<Get<&Sequencer::StartSet>>(VX_SEQUENCER_GET_START_SET),
    Row<GetCount<sequencer::pathCount>>(VX_SEQUENCER_GET_PATH_COUNT),
    Row<SetPath>(VX_SEQUENCER_SET_PATH),
    Row<GetPath>(VX_SEQUENCER_GET_PATH),

    Row<Get<&Sequencer::SupportedQuantities, uint64_t>>(VX_SEQUENCER_GET_FEATURE_SUPPORTED),
    Row<Set<&Sequencer::SelectQuantity, uint64_t>>(VX_SEQUENCER_SELECT_FEATURE),
    Row<Get<&Sequencer::SelectedQuantity, uint64_t>>(VX_SEQUENCER_GET_SELECTED_FEATURE),
    Row<EnableQuantity>(VX_SEQUENCER_SET_FEATURE_ENABLED),
    Row<Get<&Sequencer::IsQuantityEnabled>>(VX_SEQUENCER_GET_FEATURE_ENABLED),
    {VX_SEQUENCER_GET_FEATURE_VALUE, {.needed = false}, GetValue},

    Row<Get<&Sequencer::Capabilities>>(VX_SEQUENCER_GET_SUPPORTED),
    Row<Do<&Sequencer::SendSetCommand>>(VX_SEQUENCER_SEND_SET_COMMAND),
    Row<Get<&Sequencer::FirmwareStatus>>(VX_SEQUENCER_GET_FIRMWARE_STATUS),
};

} // namespace

int vx_Sequencer(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RunCommand(commands,
                   {.unknown = error::invalidParameter, .null = error::nullPointer, .sizeFirst = true},
                   camera, command, parameter, size);
    });
}
