// The search for the position at which a lens is sharpest. It is arithmetic alone: the sharpness at the last
// position comes in, the next position goes out. Its owner moves the lens, measures, and stops it by dropping
// it; a search serves one run, and one thread at a time.
#pragma once
#include "vexo.h"
#include <cstdint>
#include <memory>

namespace focus {

// Cancelled is for applications: no search is in this state, as its owner drops it instead.
enum class State : uint32_t {
    Begin = VX_FOCUS_BEGINNING,
    GivenUp = VX_FOCUS_GIVEN_UP,
    Found = VX_FOCUS_FOUND,
    Searching = VX_FOCUS_SEARCHING,
    Cancelled = VX_FOCUS_STOPPED,
};

enum class Strategy : uint8_t {
    GoldenRatio,
    HillClimbing,
    Global,
    ScanUp,
    ScanDown,
    ScanByRules,
    Continuous, // never finds and never gives up
    Triggered,  // finds, watches, and searches again when the scene changes
};

class Search {
public:
    struct Range {
        uint32_t home = 0; // where the lens is; it goes back there if the search gives up
        uint32_t min = 0, max = 0;
        // The step of a scan. Strategies that narrow the range end when it is hardly wider than a step.
        uint32_t step = 1;
    };
    struct Answer {
        State state; // before the value came in; with Found and GivenUp the position is final
        uint32_t position;
    };

    static std::unique_ptr<Search> Make(Strategy strategy, const Range &range);
    virtual ~Search() = default;

    uint32_t Start() const { return static_cast<uint32_t>(position); } // the first position
    Answer Update(int32_t sharpness);

    // With Strategy::Triggered the search begins again at the next value.
    virtual void Trigger() {}

protected:
    // Wide enough that no sum or product of positions or of values overflows.
    using Position = int64_t;
    using Value = int64_t;
    struct Sample {
        Value value = 0;
        Position position = 0;
    };

    // maxValues: after more values than this the search gives up; 0: never.
    Search(const Range &range, uint32_t maxValues);

    // First, Next and Best take the value at the last position, and return the next position.
    virtual Position First(Value value) { return Next(value); }
    virtual Position Next(Value value) = 0;
    virtual Position Best(Value value); // after the search is over; the last value may still win
    virtual bool IsFound() const = 0;

    bool Compete(Value value); // true: the value at the last position is the new best
    Position Within(Position requested) const;
    bool IsNarrow() const { return upper - lower <= range.step + Position(1); }

    const Range range;
    Position lower, upper; // what is left of the range
    Position position;     // the last position that was returned
    Sample best;
    uint32_t count = 0; // values that have come in
    State state = State::Begin;

private:
    const uint32_t maxValues;
};

} // namespace focus
