/*
 * Mirrors the state of the camera's sequencer and keeps both sides equal. Most changes go to the
 * board first and into the state only when that has worked; where several commands belong
 * together, a failure sends the old ones again. To record a set, the values are put into the
 * camera, which returns the register writes that bring them about. Those writes age when the
 * sensor's settings change, so they are renewed before a run starts and while it lasts. The whole
 * state can be sent at once, after a reset, which serves restoring, renewing and loading.
 */
#include "device/onboard/sequencer.h"
#include "device/onboard/sequencerfile.h"
#include "devicedriver/boards.h"
#include "devicedriver/message.h"
#include <algorithm>
#include <bit>

using namespace devicedriver;

namespace sequencer {
namespace {

using Command = SequencerCommand;

using devicedriver::ability::extendedSequencer;

// Register messages with this completion go into the selected set. Boards with an extended sequencer have a
// number of their own for it.
constexpr uint32_t intoExtendedSet = 0x42, intoPlainSet = 0x82;

// Splits a mask into its single bits, the lowest first. For 0x0A, the first turn adds 2 and clears
// it, which leaves 8 for the second; 0 gives an empty list.
std::vector<Quantity> EachOf(uint32_t quantities)
{
    std::vector<Quantity> list;
    for (; quantities; quantities &= quantities - 1) list.push_back(quantities & -quantities);
    return list;
}

} // namespace

// ---- Modes

void Sequencer::Reset()
{
    SendCommand(Command::reset, 1);
    state = {};
    UpdateFrameTime();
}

void Sequencer::Restore()
{
    if (IsSupported()) SendAll(state);
}

void Sequencer::Switch(Mode mode, bool on)
{
    // A mode can be entered only from Off, or again from itself. To go from Configuring to
    // Running, Configuring must be switched off first.
    Require(Is(Mode::Off) || Is(mode), error::notSupported);
    Require(!on || camera->IsReady(), error::notSupported);
    if (on && mode == Mode::Running) {
        Require(!camera->IsLive(), error::captureRunning);
        // The sensor's settings may have changed while the sequencer didn't run, and
        // OnSensorChanged renews nothing then.
        Renew();
    }
    SendMode(mode, on);
    state.mode = on ? mode : Mode::Off;
    UpdateFrameTime();
}

void Sequencer::SwitchOff()
{
    if (IsInUse()) Switch(state.mode, false);
}

// The time-outs follow from the camera's settings, but the frames of a set may take much longer.
void Sequencer::UpdateFrameTime()
{
    double slowest = 0;
    // Sets that were never stored have the time 0 and don't count.
    for (const Set &set : state.sets) slowest = std::max(slowest, set.content.frameTime);
    camera->OnRun(Is(Mode::Running) ? slowest : 0);
}

uint32_t Sequencer::RunningQuantities() const
{
    uint32_t quantities = 0;
    // The union over all sets: a quantity counts even if only one set has it.
    for (const Set &set : state.sets)
        for (const auto &value : set.values) quantities |= value.first;
    return Is(Mode::Running) ? quantities : 0;
}

void Sequencer::OnSensorChanged()
{
    // Within a batch nothing is renewed, since each renewal may record and send all sets.
    // BatchChanges calls this again at its end.
    if (Is(Mode::Running) && changes == 0) Renew();
}

void Sequencer::BatchChanges(const std::function<void()> &change)
{
    changes++;
    // The counter must go down on failure too, or no later change would renew the sets. When
    // batches nest, the inner one lowers it from 2 to 1, so that only the outermost one renews.
    ChangeOrUndo(change, [this] { changes--; });
    changes--;
    OnSensorChanged();
}

// ---- Sets

void Sequencer::SelectSet(uint32_t index)
{
    Require(index < setCount);
    SendCommand(Command::selectSet, index);
    state.selected = index;
}

void Sequencer::Record(Set &set, uint32_t quantities)
{
    set.content = camera->Record(quantities);
    set.values.clear();
    // The values are read back from the camera, so the set holds what the camera made of them,
    // which may differ from what was asked.
    for (const Quantity quantity : EachOf(quantities)) set.values[quantity] = camera->Get(quantity);
    set.stored = true;
}

// The returned mask is what Record needs, so a call of Record with Take as its argument first
// applies the values and then records them.
uint32_t Sequencer::Take(const Values &values)
{
    uint32_t quantities = 0;
    for (const auto &[quantity, value] : values) {
        camera->Set(quantity, value);
        quantities |= quantity;
    }
    return quantities;
}

// Records sets again that were recorded with other settings of the sensor. Their values stay as they were
// stored, even if the camera can't keep to them now.
void Sequencer::Renew()
{
    const auto isOld = [this](const Set &set) { return set.stored && !camera->IsCurrent(set.content); };
    if (std::ranges::none_of(state.sets, isOld)) return;
    // The work is done on a copy: if recording or sending fails, the state still describes the old
    // sets, and these can be sent again.
    State next = state;
    for (Set &set : next.sets)
        if (isOld(set))
            camera->WithTemporarySettings([&] { set.content = camera->Record(Take(set.values)); });
    ChangeOrUndo([&] { SendAll(next); }, [this] { SendAll(state); });
    state = std::move(next);
    UpdateFrameTime();
}

void Sequencer::StoreSet()
{
    // The & belongs to the first name only: "set" refers to the stored set, while "next" is a copy
    // of it. The copy keeps the paths, which Record doesn't touch.
    Set &set = state.sets[state.selected], next = set;
    Record(next, state.enabled);
    // SendContent names no set. It relies on the board having the same set selected as the state.
    ChangeOrUndo([&] { SendContent(next.content); }, [&] { SendContent(set.content); });
    set = std::move(next);
    UpdateFrameTime();
}

void Sequencer::SetStartSet(uint32_t index)
{
    CheckConfiguring();
    SendCommand(Command::startSet, index);
    state.start = index;
}

void Sequencer::SetPath(uint32_t index, const Path &next)
{
    CheckConfiguring();
    Require(index < pathCount, error::notSupported);
    Path &path = state.sets[state.selected].paths[index];
    ChangeOrUndo([&] { SendPath(index, next); }, [&] { SendPath(index, path); });
    path = next;
}

Path Sequencer::GetPath(uint32_t index) const
{
    Require(index < pathCount);
    return state.sets[state.selected].paths[index];
}

// ---- Quantities

void Sequencer::SelectQuantity(uint64_t quantity)
{
    // The check is made in 64 bits, so a number beyond 32 bits fails here instead of losing its
    // upper half in the cast below.
    Require(std::has_single_bit(quantity) && (quantity & SupportedQuantities()), error::notSupported);
    state.quantity = static_cast<Quantity>(quantity);
}

void Sequencer::EnableQuantity(bool on)
{
    CheckConfiguring();
    Require(state.quantity != 0, error::notSupported);
    // Switching off a quantity that isn't enabled sends nothing.
    if (on || IsQuantityEnabled()) SendQuantity(state.quantity, on);
    state.enabled = on ? state.enabled | state.quantity : state.enabled & ~state.quantity;
}

Value Sequencer::GetValue() const
{
    const Set &set = state.sets[state.selected];
    Require(set.stored, error::notSupported);
    const auto found = set.values.find(state.quantity);
    return found != set.values.end() ? found->second : Value(); // the number 0
}

// ---- Files

// The camera takes the values of one set after the other, so that they can be recorded. Only then are all
// sets sent to its sequencer. Afterwards the camera keeps the values of the last set, but only of quantities
// that all sets have: in a set without a value, the camera's own shows.
void Sequencer::Load(const char *file)
{
    CheckConfiguring();
    const Document document = ReadDocument(file);
    Require(camera->IsReady(), error::notSupported);
    // A fresh state: sets that the file doesn't name end up empty, and no quantity is selected.
    State next;
    next.mode = Mode::Configuring;
    next.start = document.start;
    const auto isEverywhere = [&](Quantity quantity) {
        return std::ranges::all_of(document.sets,
                                   [=](const auto &set) { return set.values.contains(quantity); });
    };
    camera->Change([&] {
        for (const auto &[index, values, paths] : document.sets) {
            Set &set = next.sets[index];
            set.paths = paths;
            // Each set starts from the camera's own settings. Without the temporary settings, a
            // quantity that this set lacks would keep the value of the set before it.
            camera->WithTemporarySettings([&] { Record(set, Take(values)); });
            for (const auto &value : values) next.enabled |= value.first;
            next.selected = index;
        }
        if (!document.sets.empty()) {
            Values last = document.sets.back().values;
            // If the last set has exposure and gain but another has only exposure, the gain is
            // dropped here and only the exposure stays in the camera.
            std::erase_if(last, [&](const auto &value) { return !isEverywhere(value.first); });
            Take(last);
        }
        // This stands inside the change, so a failure to send also brings back the camera's
        // settings.
        ChangeOrUndo([&] { SendAll(next); }, [this] { SendAll(state); });
    });
    // The frame time needs no update: the mode was Configuring and still is, so no set runs.
    state = std::move(next);
}

void Sequencer::Save(const char *file, const std::string &model) const
{
    Document document{.start = state.start};
    for (uint32_t index = 0; index < setCount; index++) {
        const Set &set = state.sets[index];
        // The index goes along, because the sets left out would otherwise shift those behind them.
        if (set.stored) document.sets.push_back({index, set.values, set.paths});
    }
    WriteDocument(file, model, document);
}

// ---- The firmware

uint32_t Sequencer::Capabilities() const
{
    constexpr uint32_t supported = 1, ofFirmware = 6;
    const bool extended = camera->BoardAbilities() & extendedSequencer;
    // The firmware is asked only on boards with the extended sequencer, and only two bits of its
    // answer count. The lowest bit is set here without asking.
    return supported | (extended ? Ask(Command::capabilities) & ofFirmware : 0);
}

uint32_t Sequencer::FirmwareStatus() const { return Ask(Command::status); }
void Sequencer::SendSetCommand() const { SendCommand(Command::ofSet); }

void Sequencer::SendCommand(uint32_t command, uint32_t value) const
{
    driver.WriteAbility(Command::ability, Command{command, value}, AbilityHeader::pass);
}

uint32_t Sequencer::Ask(uint32_t command) const
{
    struct {
        AbilityHeader header;
        Command body;
    } question{{Command::ability, 0, sizeof(Command)}, {command, 0}};
    // The answer comes back in the same buffer, over the question's value.
    driver.Control(Request::ReadAbility, question);
    return question.body.value;
}

void Sequencer::SendMode(Mode mode, bool on) const
{
    SendCommand(mode == Mode::Running ? Command::run : Command::configure, on);
}

void Sequencer::SendQuantity(Quantity quantity, bool on) const
{
    // The second command names no quantity; it applies to the one selected just before. The paths
    // work the same way.
    SendCommand(Command::selectQuantity, quantity);
    SendCommand(Command::enableQuantity, on);
}

void Sequencer::SendPath(uint32_t index, const Path &path) const
{
    SendCommand(Command::selectPath, index);
    SendCommand(Command::pathSource, path.source);
    SendCommand(Command::pathActivation, path.activation);
    SendCommand(Command::pathNext, path.next);
}

void Sequencer::SendContent(const Content &content) const
{
    using Header = RegisterMessageHeader;
    const uint32_t completion = camera->BoardAbilities() & extendedSequencer ? intoExtendedSet : intoPlainSet;
    const auto send = [&](const RegisterBus &bus, const auto &items) {
        if (items.empty()) return;
        // The count is one of elements: register accesses in the first message, bytes in the other
        // two, whose lists are made of bytes.
        Message message(Header{static_cast<uint32_t>(items.size()), completion, bus},
                        std::as_bytes(std::span(items)));
        driver.Control(Request::RegisterMessage, message.All());
    };
    // The store command comes before the messages that fill the set.
    SendCommand(Command::storeSet);
    send(content.bus, content.accesses);
    send({Header::quantityBytes, 0, 0, 0, 0, 0, 0, 0}, content.quantities);
    send({Header::flashBytes, 0, 0, 0, 0, 0, 0, 0}, content.flash);
}

void Sequencer::SendAll(const State &all) const
{
    // The reset makes the outcome independent of what the board had before, so only what differs
    // from an empty sequencer must follow.
    SendCommand(Command::reset, 1);
    SendMode(Mode::Configuring, true);
    for (const Quantity quantity : EachOf(all.enabled)) SendQuantity(quantity, true);
    for (uint32_t index = 0; index < setCount; index++) {
        const Set &set = all.sets[index];
        if (!set.stored && set.paths == Paths()) continue;
        SendCommand(Command::selectSet, index);
        for (uint32_t path = 0; path < pathCount; path++) SendPath(path, set.paths[path]);
        if (set.stored) SendContent(set.content);
    }
    // The loop has moved the board's selection, so it is put back to the one in the state.
    SendCommand(Command::selectSet, all.selected);
    SendCommand(Command::startSet, all.start);
    // Everything above was sent in Configuring. As the modes exclude each other, it is left before
    // Running starts; for Off, leaving it is all.
    if (all.mode != Mode::Configuring) SendMode(Mode::Configuring, false);
    if (all.mode == Mode::Running) SendMode(Mode::Running, true);
}

} // namespace sequencer
