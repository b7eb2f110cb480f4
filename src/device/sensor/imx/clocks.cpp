// Works out the pixel clocks of a sensor from its plan (models.h).
#include "device/sensor/imx/models.h"
#include <algorithm>
#include <cmath>

namespace sensor::imx {
namespace {

// The length of a line, in clocks of 74 MHz: linear between the points of the curve. Below the last point
// lines take the same number of pixel clocks.
double LineAt(std::span<const ClockPlan::Point> curve, int mhz)
{
    for (size_t i = 1; i < curve.size(); i++) {
        const ClockPlan::Point &fast = curve[i - 1], &slow = curve[i];
        if (mhz >= slow.mhz)
            return fast.line + double(mhz - fast.mhz) * (slow.line - fast.line) / (slow.mhz - fast.mhz);
    }
    return double(curve.back().mhz) * curve.back().line / mhz;
}

template <size_t Size>
std::span<const ClockPlan::Point> Used(const std::array<ClockPlan::Point, Size> &points)
{
    return {points.begin(), std::ranges::find(points, 0, &ClockPlan::Point::mhz)};
}

} // namespace

ClockTable ClocksOf(const ClockPlan &plan, int lowest, bool network)
{
    ClockTable clocks;
    const auto add = [&](const ClockPlan::Point &point) {
        const auto range = std::ranges::find_if(plan.ranges, [&](auto &r) { return point.mhz >= r.from; });
        const bool isNetworkClock = network && point.mhz == plan.networkClock;
        clocks[point.mhz] = {.mhz = point.mhz,
                             .line = point.line,
                             .depth = plan.depth,
                             .lanes = point.lanes ? point.lanes : range->lanes,
                             .divider = range->divider,
                             .rate = isNetworkClock ? uint8_t(2) : range->rate,
                             .kind = isNetworkClock ? Clock::native : point.kind};
    };

    const auto points = Used(plan.points);
    const auto curve = plan.curve[0].mhz ? Used(plan.curve) : points;
    const int step = plan.depth == VX_BIT_DEPTH_12 ? 3 : 5;
    for (int mhz = lowest; mhz < points.front().mhz; mhz += 10) {
        const auto line = static_cast<uint16_t>(step * std::floor(LineAt(curve, mhz) / step + 0.5));
        add({static_cast<uint16_t>(mhz), line, Clock::intermediate});
    }
    for (const ClockPlan::Point &point : points)
        if (point.kind != Clock::networkOnly || network) add(point);
    return clocks;
}

} // namespace sensor::imx
