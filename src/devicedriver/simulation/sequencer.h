// The sequencer of a simulated board. It begins with the start set, and after each frame goes on along the
// first path that has a trigger source. A set lies over what chip and board hold, and changes none of it.
#pragma once
#include "devicedriver/abilityrecords.h"
#include "devicedriver/driver.h"
#include "devicedriver/registerrecords.h"
#include <array>
#include <map>
#include <span>
#include <vector>

namespace simulation {

using devicedriver::Status;

class Sequencer {
public:
    struct Content {
        devicedriver::RegisterBus bus{};
        std::vector<devicedriver::RegisterAccess> accesses;
        std::map<uint32_t, std::vector<std::byte>> abilities;
    };

    Status Execute(std::span<const std::byte> payload);
    Status Ask(std::span<std::byte> payload) const; // its status is the set of the next frame
    Status Keep(const devicedriver::RegisterMessageHeader &header, std::span<const std::byte> data);

    const Content *Now() const { return present < sets.size() ? &sets[present].content : nullptr; }
    void EndFrame();

private:
    using Command = devicedriver::SequencerCommand;
    struct Path {
        uint32_t next = 0, source = 0;
    };
    struct Set {
        Content content;
        std::array<Path, Command::paths> paths;
    };

    Status KeepQuantities(std::span<const std::byte> requests);

    std::array<Set, Command::sets> sets;
    uint32_t selected = 0, path = 0, start = 0;
    uint32_t present = Command::sets; // beyond the sets: none
};

} // namespace simulation
