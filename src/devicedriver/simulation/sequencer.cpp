/*
 * Keeps the sets that a host stores in the simulated board, and steps from one to the next as
 * frames end. Execute builds on earlier commands: a set is selected, then a path, before the
 * path's next set and source are written. Keep fills the selected set, while EndFrame moves the
 * present one, so that one set can be filled while another is in force.
 */
#include "devicedriver/simulation/sequencer.h"
#include "devicedriver/capturerecords.h"
#include <algorithm>

using namespace devicedriver;

namespace simulation {

Status Sequencer::Execute(std::span<const std::byte> payload)
{
    if (payload.size() != sizeof(Command)) return status::ioError;
    const Command received = *reinterpret_cast<const Command *>(payload.data());
    const uint32_t value = received.value;
    Set &set = sets[selected];
    switch (received.command) {
    case Command::reset:
        *this = {};
        break;
    case Command::run:
        // Set 0 is a set like the others, so none is told by an index beyond the array. The start
        // set isn't checked when it is given, because whoever uses the present set compares it
        // with the size.
        present = value ? start : Command::sets;
        break;
    case Command::selectSet:
        if (value >= sets.size()) return status::invalidParameter;
        selected = value;
        break;
    case Command::storeSet:
        set.content = {};
        break;
    case Command::startSet:
        start = value;
        break;
    case Command::selectPath:
        if (value >= set.paths.size()) return status::invalidParameter;
        path = value;
        break;
    case Command::pathNext:
        set.paths[path].next = value;
        break;
    case Command::pathSource:
        set.paths[path].source = value;
        break;
    }
    return status::success;
}

Status Sequencer::Ask(std::span<std::byte> payload) const
{
    if (payload.size() != sizeof(Command)) return status::ioError;
    Command &question = *reinterpret_cast<Command *>(payload.data());
    // Without a present set the answer is 0, the same as for set 0.
    question.value = question.command == Command::status && present < sets.size() ? present : 0;
    return status::success;
}

Status Sequencer::Keep(const RegisterMessageHeader &header, std::span<const std::byte> data)
{
    const bool bytes = header.bus.kind == header.quantityBytes || header.bus.kind == header.flashBytes;
    // The count is in bytes for the two byte kinds, else in accesses.
    if (header.count * (bytes ? 1 : sizeof(RegisterAccess)) != data.size()) return status::invalidParameter;
    if (header.bus.kind == header.quantityBytes) return KeepQuantities(data);
    if (bytes) return data.size() == sizeof(IoRecord) ? status::success : status::invalidParameter;
    Content &content = sets[selected].content;
    const auto *accesses = reinterpret_cast<const RegisterAccess *>(data.data());
    content.bus = header.bus;
    // Appended, so that a set can come in several messages; the bus of the last one holds for them
    // all.
    content.accesses.insert(content.accesses.end(), accesses, accesses + header.count);
    return status::success;
}

Status Sequencer::KeepQuantities(std::span<const std::byte> requests)
{
    while (requests.size() >= sizeof(AbilityHeader)) {
        const AbilityHeader header = *reinterpret_cast<const AbilityHeader *>(requests.data());
        const auto rest = requests.subspan(sizeof header);
        // Too great a length leaves the requests unfinished, and the message is refused below. The
        // abilities before it are kept already.
        if (header.length > rest.size()) break;
        sets[selected].content.abilities[uint32_t{header.ability}].assign(rest.begin(),
                                                                          rest.begin() + header.length);
        requests = rest.subspan(header.length);
    }
    return requests.empty() ? status::success : status::invalidParameter;
}

void Sequencer::EndFrame()
{
    if (present >= sets.size()) return;
    const auto &paths = sets[present].paths;
    const auto taken = std::ranges::find_if(paths, [](const Path &one) { return one.source != 0; });
    // Without a source the set stays. A next set beyond the array ends the run.
    if (taken != paths.end()) present = taken->next;
}

} // namespace simulation
