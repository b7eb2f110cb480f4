// What all searches share, and the strategies that come to an end.
#include "device/focus/search.h"
#include "device/focus/tracking.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace focus {

Search::Search(const Range &range, uint32_t maxValues)
    : range(range), lower(range.min), upper(std::max(range.min, range.max)), position(lower), best{0, lower},
      maxValues(maxValues)
{
}

Search::Answer Search::Update(int32_t sharpness)
{
    const State before = state;
    if (before == State::GivenUp) return {before, range.home};
    if (before == State::Found) return {before, static_cast<uint32_t>(Best(sharpness))};

    position = before == State::Begin ? First(sharpness) : Next(sharpness);
    count++;
    state = State::Searching;
    if (before != State::Begin && IsFound())
        state = State::Found;
    else if (maxValues != 0 && count > maxValues)
        state = State::GivenUp;
    return {before, static_cast<uint32_t>(position)};
}

Search::Position Search::Best(Value value)
{
    Compete(value);
    return best.position;
}

bool Search::Compete(Value value)
{
    if (value <= best.value) return false;
    best = {value, position};
    return true;
}

Search::Position Search::Within(Position requested) const { return std::clamp(requested, lower, upper); }

namespace {

// Two positions divide the range. The worse one becomes its new end, the better one stays for the next round.
class GoldenRatio final : public Search {
public:
    explicit GoldenRatio(const Range &range) : Search(range, 20) { position = Probe(true); }

private:
    Position Probe(bool high) const { return lower + (upper - lower) * (high ? 618 : 382) / 1000; }

    Position First(Value value) override
    {
        best = {value, position};
        return Probe(false);
    }
    Position Next(Value value) override
    {
        const Position other = best.position;
        const bool better = Compete(value), high = better == (position >= other);
        (high ? lower : upper) = better ? other : position;
        return Probe(high);
    }
    bool IsFound() const override { return IsNarrow(); }
};

// From one end to the other, in equal steps.
class Scan final : public Search {
public:
    Scan(const Range &range, bool up)
        : Search(range, 1024), step(std::max<Position>(range.step, 1) * (up ? 1 : -1)),
          end(up ? upper : lower)
    {
        best.position = position = up ? lower : upper;
    }

private:
    Position Next(Value value) override
    {
        Compete(value);
        return Within(position + step);
    }
    bool IsFound() const override { return position == end; }

    const Position step, end;
};

// Upwards, in fine steps only where the values rise steeply.
class ScanByRules final : public Search {
public:
    explicit ScanByRules(const Range &range) : Search(range, 300) {}

private:
    enum Pace { fine = 1, medium = 5, coarse = 10 }; // times the step

    Pace PaceAfter(Value value)
    {
        const Value change = value - previous;
        const int fallsBefore = std::exchange(falls, 0);
        if (4 * value <= best.value) return coarse;
        if (4 * change > previous) return fine;
        if (pace != fine) return change < 0 ? pace : medium;
        if (change > 0) return fine;
        if (change == 0 || fallsBefore == 2) return medium;
        falls = fallsBefore + 1;
        return fine;
    }
    Position Next(Value value) override
    {
        if (count >= 5) pace = PaceAfter(value);
        previous = value;
        Compete(value);
        return Within(position + pace * std::max<Position>(range.step, 1));
    }
    bool IsFound() const override { return position == upper; }

    Pace pace = fine;
    int falls = 0; // in a row, at the fine pace
    Value previous = 0;
};

// Sweeps of about ten steps over a range that shrinks.
class Sweeps : public Search {
protected:
    static constexpr uint32_t maxSamples = 300;
    explicit Sweeps(const Range &range) : Search(range, maxSamples) { SetStep((upper - lower) / 10); }

    void SetStep(Position requested) { step = std::max<Position>(requested, 1); }
    bool IsFound() const override { return IsNarrow(); }

    Position step = 1;
};

// Each sweep goes to the end of the range. The next range reaches one step to each side of the best position.
class Global final : public Sweeps {
public:
    explicit Global(const Range &range) : Sweeps(range) {}

private:
    Position Next(Value value) override
    {
        Compete(value);
        if (value > peak.value) peak = {value, position};
        const bool complete = position == upper;
        if (complete) Shrink();
        return IsNarrow() ? best.position : complete ? lower : Within(position + step);
    }

    void Shrink()
    {
        const Position width = upper - lower;
        if (peak.value == 0) {
            SetStep(step / 2);
        } else if (step == 1) {
            lower = upper = best.position;
        } else {
            lower = std::max<Position>(peak.position - step, range.min);
            upper = std::min<Position>(peak.position + step, range.max);
            SetStep((upper - lower) * step / width);
        }
        peak = {};
    }

    Sample peak; // of this sweep
};

// A sweep ends as soon as it is over the top. The next one lies between the neighbours of the top.
class HillClimbing final : public Sweeps {
public:
    explicit HillClimbing(const Range &range) : Sweeps(range), result(Within(range.home))
    {
        samples.reserve(maxSamples + 1);
    }

private:
    using Samples = std::vector<Sample>;

    Position Next(Value value) override
    {
        samples.push_back({value, position});
        Compete(value);
        const auto top = std::ranges::max_element(samples, {}, &Sample::value);
        if (IsNarrow()) return result = best.position; // the range was narrow from the start
        if (position == upper)
            EndSweep(top);
        else if (IsPassed(top))
            Enclose(top, top + 1);
        else
            return Within(position + step);

        samples.clear();
        if (IsNarrow()) return best.position;
        best = {0, lower};
        return lower;
    }
    Position Best(Value value) override
    {
        if (Compete(value)) result = position;
        return result;
    }

    // Whether the sweep is over the top: at least two values follow it, each lower than the one before.
    bool IsPassed(Samples::iterator top)
    {
        return best.value > 0 && samples.end() - top > 2 &&
               std::ranges::adjacent_find(top, samples.end(), std::less_equal(), &Sample::value) ==
                   samples.end();
    }

    void EndSweep(Samples::iterator top)
    {
        const auto differs = [&](const Sample &sample) { return sample.value != best.value; };
        const bool fineEnough = step <= range.step + Position(1);
        if (best.value <= 0) return SetStep(step / 2);
        if (std::ranges::any_of(samples, differs)) {
            const auto fall = std::find_if(top, samples.end(), differs);
            if (fall == samples.end())
                Enclose(top, top + 1);
            else
                Enclose(top + (fall - top) / 2, fall); // the middle of a plateau
        } else if (!fineEnough) {
            SetStep(step / 2);
        }
        if (fineEnough) lower = upper = result;
    }

    void Enclose(Samples::iterator top, Samples::iterator after)
    {
        if (top != samples.begin()) lower = top[-1].position;
        if (after != samples.end()) upper = after->position;
        SetStep((upper - lower) / 10);
        result = best.position = top->position;
    }

    Samples samples; // of this sweep alone; "best", too, is that of the sweep
    Position result;
};

} // namespace

std::unique_ptr<Search> Search::Make(Strategy strategy, const Range &range)
{
    switch (strategy) {
    case Strategy::GoldenRatio:
        return std::make_unique<GoldenRatio>(range);
    case Strategy::HillClimbing:
        return std::make_unique<HillClimbing>(range);
    case Strategy::Global:
        return std::make_unique<Global>(range);
    case Strategy::ScanUp:
        return std::make_unique<Scan>(range, true);
    case Strategy::ScanDown:
        return std::make_unique<Scan>(range, false);
    case Strategy::ScanByRules:
        return std::make_unique<ScanByRules>(range);
    case Strategy::Continuous:
        return MakeContinuous(range);
    case Strategy::Triggered:
        return MakeTriggered(range);
    }
    return nullptr;
}

} // namespace focus
