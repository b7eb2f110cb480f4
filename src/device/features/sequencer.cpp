/*
 * Keeps the host's copy of a camera's sequencer in `state` and brings the firmware in line with it
 * by single commands. Changes go to the camera first and into `state` afterwards, so a command
 * that throws leaves the copy as it was. Paths and contents go into the set selected last, so
 * SelectSet has to come before SetPath and StoreSet. From the copy, SendAll can build up the whole
 * sequencer anew, as Restore and Load need it.
 */
#include "device/features/sequencer.h"
#include "device/features/sequencerfile.h"
#include "devicedriver/boards.h"
#include "devicedriver/message.h"
#include <algorithm>
#include <bit>

using namespace devicedriver;

namespace sequencer {
namespace {

using Command = SequencerCommand;

using devicedriver::feature::extendedSequencer;

// Completions of register messages that go into the selected set: of such a board, and of the others.
constexpr uint32_t intoExtendedSet = 0x42, intoPlainSet = 0x82;

// Splits a mask into its single bits, lowest first: 0b1010 gives 2, then 8. `features & -features`
// isolates the lowest bit, and `features &= features - 1` clears it. An empty mask gives an empty
// list.
std::vector<Feature> EachOf(uint32_t features)
{
    std::vector<Feature> list;
    for (; features; features &= features - 1) list.push_back(features & -features);
    return list;
}

} // namespace

// ---- Modes

void Sequencer::Reset()
{
    Tell(Command::reset, 1);
    state = {};
    FollowFrameTime();
}

void Sequencer::Restore()
{
    if (IsSupported()) SendAll(state);
}

// Modes change only by way of Off: going from Configuring to Running takes a switch-off first.
// FollowFrameTime comes last because it reads the new mode.
void Sequencer::Switch(Mode mode, bool on)
{
    Require(Is(Mode::Off) || Is(mode), error::notSupported);
    Require(!on || camera.IsReady(), error::notSupported);
    Require(!on || mode != Mode::Running || !camera.IsLive(), error::captureRunning);
    SendMode(mode, on);
    state.mode = on ? mode : Mode::Off;
    FollowFrameTime();
}

void Sequencer::SwitchOff()
{
    if (IsInUse()) Switch(state.mode, false);
}

// A set may take much longer than the settings from which the time-outs follow.
void Sequencer::FollowFrameTime()
{
    double slowest = 0;
    for (const Set &set : state.sets) slowest = std::max(slowest, set.content.frameTime);
    camera.ExpectFrameTime(Is(Mode::Running) ? slowest : 0);
}

// ---- Sets

void Sequencer::SelectSet(uint32_t index)
{
    Require(index < setCount);
    Tell(Command::selectSet, index);
    state.selected = index;
}

// Fills the set from the camera's present settings: the content is what SendContent sends, the
// values serve GetValue and Save. It may fail halfway, so callers pass a set that isn't in `state`
// yet.
void Sequencer::Record(Set &set, uint32_t features)
{
    set.content = camera.Record(features);
    set.values.clear();
    for (const Feature feature : EachOf(features)) set.values[feature] = camera.Get(feature);
    set.stored = true;
}

void Sequencer::StoreSet()
{
    // The `&` belongs to `set` alone; `next` is a copy, so the old content is still there to be
    // sent again if the new one fails.
    Set &set = state.sets[state.selected], next = set;
    Record(next, state.enabled);
    ChangeOrUndo([&] { SendContent(next.content); }, [&] { SendContent(set.content); });
    set = std::move(next);
    FollowFrameTime();
}

void Sequencer::SetStartSet(uint32_t index)
{
    CheckConfiguring();
    Tell(Command::startSet, index);
    state.start = index;
}

void Sequencer::SetPath(uint32_t index, const Path &next)
{
    CheckConfiguring();
    Require(index < pathCount, error::notSupported);
    Path &path = state.sets[state.selected].paths[index];
    // A path takes four commands, so a failure could leave half of it in the camera. The undo step
    // sends the old path, which `state` keeps until the new one has arrived.
    ChangeOrUndo([&] { SendPath(index, next); }, [&] { SendPath(index, path); });
    path = next;
}

Path Sequencer::GetPath(uint32_t index) const
{
    Require(index < pathCount);
    return state.sets[state.selected].paths[index];
}

// ---- Features

void Sequencer::SelectFeature(uint64_t feature)
{
    Require(std::has_single_bit(feature) && (feature & SupportedFeatures()), error::notSupported);
    state.feature = static_cast<Feature>(feature);
}

void Sequencer::EnableFeature(bool on)
{
    CheckConfiguring();
    Require(state.feature != 0, error::notSupported);
    if (on || IsFeatureEnabled()) SendFeature(state.feature, on);
    state.enabled = on ? state.enabled | state.feature : state.enabled & ~state.feature;
}

// A feature that was enabled after the set was stored has no value there and gives a default one.
Value Sequencer::Set::ValueOf(Feature feature) const
{
    const auto found = values.find(feature);
    return found != values.end() ? found->second : Value();
}

Value Sequencer::GetValue() const
{
    const Set &set = state.sets[state.selected];
    Require(set.stored, error::notSupported);
    return set.ValueOf(state.feature);
}

// ---- Files

// The camera takes each set's values in turn, so that they can be recorded. Its sequencer hears nothing until
// all were taken.
void Sequencer::Load(const char *file)
{
    CheckConfiguring();
    const Document document = ReadDocument(file);
    Require(camera.IsReady(), error::notSupported);
    State next;
    next.mode = Mode::Configuring;
    next.start = document.start;
    camera.Change([&] {
        for (const auto &[index, values, paths] : document.sets) {
            for (const auto &[feature, value] : values) {
                camera.Set(feature, value);
                // The features add up over the sets: if the first names one feature and the second
                // another, the second is recorded with both.
                next.enabled |= feature;
            }
            next.selected = index;
            next.sets[index].paths = paths;
            Record(next.sets[index], next.enabled);
        }
        ChangeOrUndo([&] { SendAll(next); }, [this] { SendAll(state); });
    });
    state = std::move(next);
}

void Sequencer::Save(const char *file, const std::string &model) const
{
    Document document{.start = state.start};
    for (uint32_t index = 0; index < setCount; index++) {
        const Set &set = state.sets[index];
        if (!set.stored) continue;
        Values values;
        for (const Feature feature : EachOf(state.enabled)) values[feature] = set.ValueOf(feature);
        document.sets.push_back({index, values, set.paths});
    }
    WriteDocument(file, model, document);
}

// ---- The firmware

uint32_t Sequencer::Capabilities() const
{
    // Of the firmware's answer only the bits of value 2 and 4 count: an answer of 9 leaves 0, and
    // the result is 1. Boards without the extended sequencer aren't asked.
    constexpr uint32_t supported = 1, ofFirmware = 6;
    const bool extended = camera.BoardFeatures() & extendedSequencer;
    return supported | (extended ? Ask(Command::capabilities) & ofFirmware : 0);
}

uint32_t Sequencer::FirmwareStatus() const { return Ask(Command::status); }
void Sequencer::SendSetCommand() const { Tell(Command::ofSet); }

void Sequencer::Tell(uint32_t command, uint32_t value) const
{
    driver.WriteFeature(Command::feature, Command{command, value}, 0);
}

uint32_t Sequencer::Ask(uint32_t command) const
{
    struct {
        FeatureHeader header;
        Command body;
    } question{{Command::feature, 0, sizeof(Command)}, {command, 0}};
    driver.Control(Request::ReadFeature, question);
    return question.body.value;
}

void Sequencer::SendMode(Mode mode, bool on) const
{
    Tell(mode == Mode::Running ? Command::run : Command::configure, on);
}

void Sequencer::SendFeature(Feature feature, bool on) const
{
    Tell(Command::selectFeature, feature);
    Tell(Command::enableFeature, on);
}

void Sequencer::SendPath(uint32_t index, const Path &path) const
{
    Tell(Command::selectPath, index);
    Tell(Command::pathSource, path.source);
    Tell(Command::pathActivation, path.activation);
    Tell(Command::pathNext, path.next);
}

// Announces a store into the selected set, then sends up to three register messages, with a
// completion that depends on the board. Empty lists are skipped, so a set without flash content
// sends no flash message.
void Sequencer::SendContent(const Content &content) const
{
    using Header = RegisterMessageHeader;
    const uint32_t completion = camera.BoardFeatures() & extendedSequencer ? intoExtendedSet : intoPlainSet;
    const auto send = [&](const RegisterBus &bus, const auto &items) {
        if (items.empty()) return;
        Message message(Header{static_cast<uint32_t>(items.size()), completion, bus},
                        std::as_bytes(std::span(items)));
        driver.Control(Request::RegisterMessage, message.All());
    };
    Tell(Command::storeSet);
    send(content.bus, content.accesses);
    send({Header::featureBytes, 0, 0, 0, 0, 0, 0, 0}, content.features);
    send({Header::flashBytes, 0, 0, 0, 0, 0, 0, 0}, content.flash);
}

// Rebuilds the sequencer after a reset. Sets are written in configuring mode, which is left at the
// end unless `all` is itself configuring. Running is switched on only after that, the same way
// round as Switch demands.
void Sequencer::SendAll(const State &all) const
{
    Tell(Command::reset, 1);
    SendMode(Mode::Configuring, true);
    for (const Feature feature : EachOf(all.enabled)) SendFeature(feature, true);
    for (uint32_t index = 0; index < setCount; index++) {
        const Set &set = all.sets[index];
        // A set can have paths without being stored, so it's skipped only if it has neither.
        if (!set.stored && set.paths == Paths()) continue;
        Tell(Command::selectSet, index);
        for (uint32_t path = 0; path < pathCount; path++) SendPath(path, set.paths[path]);
        if (set.stored) SendContent(set.content);
    }
    // The loop has moved the camera's selection, so the one from `all` is made again.
    Tell(Command::selectSet, all.selected);
    Tell(Command::startSet, all.start);
    if (all.mode != Mode::Configuring) SendMode(Mode::Configuring, false);
    if (all.mode == Mode::Running) SendMode(Mode::Running, true);
}

} // namespace sequencer
