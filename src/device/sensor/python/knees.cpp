// The knee points of a PYTHON sensor: one or two.
#include "device/sensor/python/python.h"
#include <algorithm>

namespace sensor {

using namespace python;

namespace {

// Moves a point into the limits. If the lower limit lies above the upper one, the upper one holds.
KneePoint Within(KneePoint point, const KneeLimits &limits)
{
    return {std::min(std::max(point.x, limits.min.x), limits.max.x),
            std::min(std::max(point.y, limits.min.y), limits.max.y)};
}

// Runs from code 15 at the low end down to the first code at the high end, rounded to the nearest.
// At 240 MHz, {415, 922, 10}, a level of 50 % is 511.5, which gives 0.81 * 5 + 10 + 0.5 = 14.55,
// so code 14.
int CodeOfLevel(double percent, const python::KneeLevels &levels)
{
    const auto &[mhz, low, high, first] = levels;
    // A clock without a row has 0 for both ends. Returning here avoids a division by zero.
    if (low == high) return first;
    const double code = (1 - (percent / 100 * 1023 - low) / (high - low)) * (15 - first) + first + 0.5;
    return std::clamp(static_cast<int>(code), first, 15);
}

} // namespace

python::KneeLevels PythonSensor::KneeLevels() const
{
    const auto found = std::ranges::find(series.kneeLevels, state.clockMHz, &python::KneeLevels::mhz);
    return found == series.kneeLevels.end() ? python::KneeLevels() : *found;
}

// A knee point can only lie after the readout of the frame before.
KneeLimits PythonSensor::Knees() const
{
    const double exposure = state.exposure, line = Timing().line;
    const double low = KneeLevels().low * 100 / 1024.0, high = KneeLevels().high * 100 / 1024.0;
    // Points are percentages of the exposure. With 10 ms of exposure, a threshold of 8 ms and
    // lines of 0.01 ms, the first possible x is (10 - 8 + 0.52) / 10 = 25.2 %.
    const double earliest = (exposure - OverlapThreshold() + 52 * line) / exposure * 100;
    KneeLimits limits{
        2, {std::max({1.0, earliest, low}), low}, {std::max(100 - 7 * line / exposure * 100, 0.0), high}, {}};
    limits.standard = {Within({80, 30}, limits), Within({95, 50}, limits)};
    return limits;
}

void PythonSensor::Enable(bool on)
{
    const bool makesColors = IsColor() && !board.WantsRaw();
    Require(!on || !(OwnTestImage().image || onChip.binning.bits || state.partial || makesColors),
            error::unspecified);
    Require(!on || !Clock().shortRows, error::notSupported);
    Change(state.hdr.on, on);
}

// The points may come in either order, but the level must not fall as x grows: {90, 50}, {60, 20}
// is sorted and taken, {60, 50}, {90, 20} fails. The limits that depend on the exposure aren't
// checked here, as Points() applies them later.
void PythonSensor::SetPoints(std::vector<KneePoint> points)
{
    // A second point at x = 0 stands for none.
    if (points.size() == 2 && points[1].x == 0) points.pop_back();
    Require(!points.empty() && points.size() <= 2);
    for (const KneePoint &point : points) Require(point.y >= 0 && point.y <= point.x);
    std::ranges::stable_sort(points, {}, &KneePoint::x);
    Require(points.back().y >= points.front().y);
    Adjust(state.hdr.points, points);
}

void PythonSensor::DeriveKnees()
{
    if (state.hdr.on && state.hdr.points.empty()) state.hdr.points = Knees().standard;
}

// A short exposure leaves no room for some points. They come back with a longer one.
std::vector<KneePoint> PythonSensor::Points() const
{
    std::vector<KneePoint> points = state.hdr.points;
    if (!state.hdr.on) return points;
    for (const KneeLimits limits = Knees(); KneePoint & point : points) point = Within(point, limits);
    return points;
}

void PythonSensor::AppendKnees(RegisterBatch &batch) const
{
    if (series.knees.words.empty()) return;
    const bool on = state.hdr.on, large = series.kind == Series::large;
    const std::vector<KneePoint> points = on ? Points() : std::vector(1, KneePoint());
    // With a single point, both names mean that point, and both codes get the same value.
    const KneePoint first = points.front(), second = points.back();
    // On the large series, Points() may have moved two points onto the same x. They then count as
    // one.
    const bool two = large ? second.x > first.x : points.size() > 1;
    batch.Put(integration, on ? oneKnee | two * twoKnees : 0x20, 0x20 | oneKnee | twoKnees);
    if (on)
        batch.Put(kneeCodes, CodeOfLevel(first.y, KneeLevels()) | CodeOfLevel(second.y, KneeLevels()) << 4,
                  0xFF);

    const python::Timing time = Timing();
    const int exposed = static_cast<int>((state.exposure - time.exposureOffset) / time.line);
    const auto linesAfter = [=](const KneePoint &point) {
        return static_cast<int>((1 - point.x / 100) * exposed);
    };
    // The floor of 7 keeps early - 1 above 2, so that the clamp below has a valid range. With 1000
    // exposed lines and points at 75 and 87.5, 250 and 125 lines remain, written doubled as 500
    // and 250.
    const int early = std::max(linesAfter(first), large ? 1 : 7);
    batch.Put(kneeHalfRows, on ? 2 * early : 0);
    batch.Put(kneeHalfRows + 1, on && !large ? 2 * std::clamp(linesAfter(second), 2, early - 1) : 0);

    const Ticks ticks = TimerTicks(state.exposure);
    uint8_t timer = kneeTimers;
    // While triggered, a pair of timers splits exposure and rest at the point: for 1000 and 200
    // ticks and x = 80 they get 800 and 400. Zeros clear the timers of unused points.
    for (const auto &[x, used] : {std::pair(first.x, on), std::pair(second.x, second.x > first.x)}) {
        const auto before = static_cast<uint32_t>(x / 100 * ticks.exposure);
        batch.WriteTimer(timer++, used && IsTriggered() ? before : 0);
        batch.WriteTimer(timer++, used && IsTriggered() ? ticks.exposure + ticks.rest - before : 0);
    }
}

} // namespace sensor
