#include "device/focus/tracking.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

namespace focus {
namespace {

// The last few items, in no order.
template <class Item, size_t max> class Recent {
public:
    void Add(const Item &item) { items[added++ % max] = item; }
    void Clear() { added = 0; }
    std::span<const Item> Items() const { return {items.data(), std::min(added, max)}; }

private:
    std::array<Item, max> items{};
    size_t added = 0;
};

void CountDown(int &count) { count = std::max(count - 1, 0); }
void CountUp(int &count, int max) { count = std::min(count + 1, max); }

// Walks to and fro, from where the lens is.
class Walk : public Search {
protected:
    Walk(const Range &range, int step) : Search(range, 0), step(step)
    {
        best.position = position = Within(range.home);
    }

    bool IsAtEnd() const { return position == (direction > 0 ? upper : lower); }
    void Turn() { direction = -direction; }
    Position StepFrom(Position base) const { return Within(base + direction * step); }

    int step, direction = 1;
    Value previous = 0;
};

// Never rests. Its steps grow while little changes. Where the sharpness drops, it turns, halves its steps and
// goes on from the best of the last positions.
class Continuous final : public Walk {
public:
    explicit Continuous(const Range &range) : Walk(range, 1) {}

private:
    static constexpr int widest = 32, patience = 4;

    Position First(Value) override { return position; }
    bool IsFound() const override { return false; }

    Position Next(Value value) override
    {
        recent.Add({value, position});
        const Sample top = std::ranges::max(recent.Items(), {}, [](const Sample &sample) {
            return std::pair(sample.value, sample.position);
        });
        const double percent = previous != 0 ? double(value - previous) * 100 / double(previous)
                               : value != 0  ? 100
                                             : 0;
        CountDown(settling);
        Widen(percent);

        const bool drop = IsDrop(value, top.value);
        const bool collapse = drop && step < 4 && double(beforeDrop) * 0.8 > double(previous);
        if (drop) {
            collapse ? Escape() : Narrow(percent);
            beforeDrop = previous;
            Turn();
        }
        if (!collapse) SpendFineSteps(percent);
        const Position next = Move(drop && !collapse ? top.position : position, value);
        previous = value;
        return next;
    }

    void Double() { step = std::min(2 * step, widest); }

    // Widens the steps until the sharpness has risen clearly, and on level ground.
    void Widen(double percent)
    {
        rose |= percent > 0;
        roseClearly |= percent > 2;
        if (!roseClearly) Double();
        if (std::abs(percent) >= 1) {
            levelSteps = patience;
        } else if (levelSteps > 0) {
            step = std::min(step + 3, widest / 2);
            levelSteps--;
        } else {
            Double();
            if (!wayBack) wayBack = position;
        }
    }

    // Whether the sharpness has dropped. The wider the step, the more it has to drop; and for a while after a
    // turn, drops at wide steps don't count.
    bool IsDrop(Value value, Value top) const
    {
        const double tolerance = step / 750.0 * (step > widest / 2 ? 1.5 : 1);
        return double(top) * (1 - tolerance) > double(value) && (settling == 0 || step < 10);
    }

    // The scene has changed while the steps were fine.
    void Escape()
    {
        step = 6;
        rose = roseClearly = false;
    }

    void Narrow(double percent)
    {
        LeaveLevelGround();
        if (step > 1 && std::abs(percent) > 1 && rose && roseClearly) {
            step /= 2;
            if (step > 1) fineSteps = extraFineSteps = patience;
        }
        settling = 2;
        recent.Clear();
    }

    void LeaveLevelGround()
    {
        wayBack.reset();
        slowSteps = 0;
        levelSteps = patience;
    }

    // A narrowed step stays for a while, longer on a steep rise. Then it grows again.
    void SpendFineSteps(double percent)
    {
        if (fineSteps == 0) {
            if (step >= widest || (step < 10 && slowSteps++ < 2)) return;
            Double();
            slowSteps = 0;
        } else if (settling == 0) {
            if (percent < 0 && fineSteps < patience) extraFineSteps = 0;
            (percent > 5 && extraFineSteps > 0 ? extraFineSteps : fineSteps)--;
        }
    }

    Position Move(Position base, Value value)
    {
        if (!IsAtEnd()) return StepFrom(base);
        // The sharpest position may be the end itself.
        const bool improves = double(value) >= double(previous) * 1.015;
        if (improves) {
            step = 1;
            LeaveLevelGround();
        }
        const Position next = improves ? StepFrom(base) : std::exchange(wayBack, {}).value_or(position);
        Turn();
        return next;
    }

    Recent<Sample, 3> recent;
    Value beforeDrop = 0;
    std::optional<Position> wayBack; // where level ground began
    bool rose = false, roseClearly = true;
    int levelSteps = 0; // steps on level ground that are left before the step doubles
    int fineSteps = patience, extraFineSteps = patience, slowSteps = 0;
    int settling = 0;
};

// Sweeps over the top with ever finer steps until the finest steps confirm it. Then it rests and watches. Its
// thresholds suit a range of about 255 and values times 1000.
class Triggered final : public Walk {
public:
    explicit Triggered(const Range &range) : Walk(range, firstStep) { state = State::Searching; }
    void Trigger() override { triggered = true; }

private:
    static constexpr int finest = 3, firstStep = 6, widest = 8;
    static constexpr int warmUp = 10, turnGap = 3, longStall = 10; // numbers of values

    struct Sweep {
        int values = 0, rises = 0, drops = 0;
        int stalls = 0;     // values without a drop since the last turn
        Value lastBest = 0; // the best value of the sweep before
        bool confirmed = false;
    };
    struct Watch {
        Value reference = 0, atFocus = 0;
        double calmest = 0; // spread
        int settling = 3;
        bool climbing = true; // atFocus still follows the values
        bool changed = false; // the scene has changed
    };

    bool IsFound() const override { return sweep.confirmed; }

    Position Next(Value value) override
    {
        CountUp(sweep.values, warmUp);
        CountUp(sinceTurn, turnGap);
        const Value change = value - std::exchange(previous, value);
        if (value == 0) return position;
        recent.Add(value);
        CountSlopes(value, change);
        if (value > best.value || (sweep.rises >= 3 && change > 0)) best = {value, position};
        if (IsAtEnd()) {
            Turn();
            sweep.drops = 0;
        }
        if (sweep.drops >= 2 && rose) {
            const bool holds = double(best.value) > double(sweep.lastBest) * 0.8;
            if (holds && step == finest) return Rest();
            if (sinceTurn == turnGap) SweepBack(holds);
        }
        if (sweep.stalls >= longStall) step = std::min(step + 2, widest);
        return StepFrom(position);
    }

    void CountSlopes(Value value, Value change)
    {
        const double clear =
            step == finest ? std::max(double(value) * 0.005, 1000.0) : std::max(double(value) * 0.02, 4000.0);
        const bool rise = double(change) > clear;
        rose |= rise;
        rise ? CountUp(sweep.rises, 4) : CountDown(sweep.rises);
        if (double(change) < -clear) return CountUp(sweep.drops, 3);
        CountDown(sweep.drops);
        constexpr Position nearField = 170; // beyond this position a stall never widens the step
        CountUp(sweep.stalls, position > nearField ? longStall - 1 : longStall);
    }

    void SweepBack(bool holds)
    {
        Turn();
        if (sweep.values == warmUp) step = holds ? std::max(step / 2, finest) : std::min(2 * step, widest);
        sweep.lastBest = std::exchange(best.value, 0);
        sinceTurn = sweep.drops = sweep.stalls = 0;
        rose = false;
    }

    Position Rest()
    {
        const auto reference = static_cast<Value>(double(best.value) * 0.95);
        watch = {.reference = reference, .atFocus = reference, .calmest = Spread()};
        sweep.confirmed = true;
        triggered = false;
        Turn();
        return best.position;
    }

    // How far the last values lie apart, as a share of the greatest. In the dark it is NaN, so that no
    // comparison with it is true.
    double Spread() const
    {
        const auto [min, max] = std::ranges::minmax(recent.Items());
        return max > 0 ? double(max - min) / double(max) : NAN;
    }

    Position Best(Value value) override
    {
        recent.Add(value);
        previous = value;
        const double spread = Spread();
        if (spread < watch.calmest) watch.calmest = (watch.calmest + spread) / 2;
        if (watch.settling == 0)
            Look(value, spread);
        else if (--watch.settling == 0 && value > watch.reference)
            watch.atFocus = value;
        if (watch.settling == 0) watch.reference = std::max(watch.reference, value);
        if (triggered.exchange(false) || (watch.changed && spread <= 1)) SearchAgain();
        return position;
    }

    void Look(Value value, double spread)
    {
        watch.climbing &= value > watch.atFocus;
        if (watch.climbing) watch.atFocus = value;
        const auto [min, max] = std::ranges::minmax(recent.Items());
        const Value noise = std::max(max / 100, max - min);
        const auto reference = double(watch.reference);
        const bool fell = reference * 0.8 > double(max + noise), jumped = double(value) > reference * 1.1;
        const bool grew = reference > double(watch.atFocus) * 1.33;
        const bool steady = spread <= 0.1, shaky = spread > watch.calmest + 0.5;
        watch.changed |= ((fell || jumped) && steady) || grew || shaky;
    }

    void SearchAgain()
    {
        state = State::Searching;
        step = firstStep;
        sweep = {};
        best = {0, position};
        sinceTurn = turnGap;
        recent.Clear();
    }

    Recent<Value, 5> recent;
    Sweep sweep;
    Watch watch;
    int sinceTurn = 0;
    bool rose = false; // clearly, since the last turn
    std::atomic<bool> triggered = false;
};

} // namespace

std::unique_ptr<Search> MakeContinuous(const Search::Range &range)
{
    return std::make_unique<Continuous>(range);
}
std::unique_ptr<Search> MakeTriggered(const Search::Range &range)
{
    return std::make_unique<Triggered>(range);
}

} // namespace focus
