// What all searches share, and the strategies that come to an end.
#include "device/focus/search.h"
#include "device/focus/tracking.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace focus {

Search::Search(const Range &range, uint32_t maxValues)
    : range(range), lower(range.min), upper(std::max(range.min, range.max)), place(lower), best{0, lower},
      maxValues(maxValues)
{
}

Search::Answer Search::Update(int32_t sharpness)
{
    const State before = state;
    if (before == State::GivenUp) return {before, range.home};
    if (before == State::Found) return {before, static_cast<uint32_t>(Best(sharpness))};

    place = before == State::Begin ? First(sharpness) : Next(sharpness);
    count++;
    state = State::Searching;
    if (before != State::Begin && IsFound())
        state = State::Found;
    else if (maxValues != 0 && count > maxValues)
        state = State::GivenUp;
    return {before, static_cast<uint32_t>(place)};
}

Search::Place Search::Best(Value value)
{
    Compete(value);
    return best.place;
}

bool Search::Compete(Value value)
{
    if (value <= best.value) return false;
    best = {value, place};
    return true;
}

Search::Place Search::Within(Place requested) const { return std::clamp(requested, lower, upper); }

namespace {

// Two places divide the range. The worse one becomes its new end, the better one stays for the next round.
class GoldenRatio final : public Search {
public:
    explicit GoldenRatio(const Range &range) : Search(range, 20) { place = Probe(true); }

private:
    Place Probe(bool high) const { return lower + (upper - lower) * (high ? 618 : 382) / 1000; }

    Place First(Value value) override
    {
        best = {value, place};
        return Probe(false);
    }
    Place Next(Value value) override
    {
        const Place other = best.place;
        const bool better = Compete(value), high = better == (place >= other);
        (high ? lower : upper) = better ? other : place;
        return Probe(high);
    }
    bool IsFound() const override { return IsNarrow(); }
};

// From one end to the other, in equal steps.
class Scan final : public Search {
public:
    Scan(const Range &range, bool up)
        : Search(range, 1024), step(std::max<Place>(range.step, 1) * (up ? 1 : -1)), end(up ? upper : lower)
    {
        best.place = place = up ? lower : upper;
    }

private:
    Place Next(Value value) override
    {
        Compete(value);
        return Within(place + step);
    }
    bool IsFound() const override { return place == end; }

    const Place step, end;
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
    Place Next(Value value) override
    {
        if (count >= 5) pace = PaceAfter(value);
        previous = value;
        Compete(value);
        return Within(place + pace * std::max<Place>(range.step, 1));
    }
    bool IsFound() const override { return place == upper; }

    Pace pace = fine;
    int falls = 0; // in a row, at the fine pace
    Value previous = 0;
};

// Sweeps of about ten steps over a range that shrinks.
class Sweeps : public Search {
protected:
    static constexpr uint32_t maxSamples = 300;
    explicit Sweeps(const Range &range) : Search(range, maxSamples) { SetStep((upper - lower) / 10); }

    void SetStep(Place requested) { step = std::max<Place>(requested, 1); }
    bool IsFound() const override { return IsNarrow(); }

    Place step = 1;
};

// Each sweep goes to the end of the range. The next range reaches one step to each side of the best place.
class Global final : public Sweeps {
public:
    explicit Global(const Range &range) : Sweeps(range) {}

private:
    Place Next(Value value) override
    {
        Compete(value);
        if (value > peak.value) peak = {value, place};
        const bool complete = place == upper;
        if (complete) Shrink();
        return IsNarrow() ? best.place : complete ? lower : Within(place + step);
    }

    void Shrink()
    {
        const Place width = upper - lower;
        if (peak.value == 0) {
            SetStep(step / 2);
        } else if (step == 1) {
            lower = upper = best.place;
        } else {
            lower = std::max<Place>(peak.place - step, range.min);
            upper = std::min<Place>(peak.place + step, range.max);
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

    Place Next(Value value) override
    {
        samples.push_back({value, place});
        Compete(value);
        const auto top = std::ranges::max_element(samples, {}, &Sample::value);
        if (IsNarrow()) return result = best.place; // the range was narrow from the start
        if (place == upper)
            EndSweep(top);
        else if (IsPassed(top))
            Enclose(top, top + 1);
        else
            return Within(place + step);

        samples.clear();
        if (IsNarrow()) return best.place;
        best = {0, lower};
        return lower;
    }
    Place Best(Value value) override
    {
        if (Compete(value)) result = place;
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
        const bool fineEnough = step <= range.step + Place(1);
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
        if (top != samples.begin()) lower = top[-1].place;
        if (after != samples.end()) upper = after->place;
        SetStep((upper - lower) / 10);
        result = best.place = top->place;
    }

    Samples samples; // of this sweep alone; "best", too, is that of the sweep
    Place result;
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
