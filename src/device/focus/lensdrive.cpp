#include "device/focus/lensdrive.h"
#include <algorithm>
#include <cmath>

using devicedriver::LensCommand;
using devicedriver::LensStatus;

namespace focus {
namespace {

// Board, whether it overshoots, drive time, settling time of single and of continuous focus.
constexpr LensType types[] = {
    {0, true, 0, 40, 0},    {1, true, 0, 40, 0},   {2, false, 0, 130, 70},
    {3, false, 25, 40, 10}, {255, true, 0, 40, 0},
};

// How long the lens is held beyond its target, in ms. The curves were fitted to lenses at several
// temperatures, and don't hold for long ways.
int DriveTime(double distance, double range, double celsius)
{
    const double square = celsius * celsius;
    const double time = 0.0235 * square - 1.13 * celsius + 45 +
                        distance * (45.3 / range * 0.85) * (0.0384 * celsius - 0.00096 * square - 1.84);
    return time < 1 ? 100 : time < 16 ? 25 : static_cast<int>(time);
}

} // namespace

const LensType *LensType::Find(uint8_t board)
{
    const auto type = std::ranges::find(types, board, &LensType::board);
    return type != std::end(types) ? type : nullptr;
}

Move LensType::Plan(const LensStatus &lens, uint32_t from, uint32_t to, bool continuous, double celsius) const
{
    const milliseconds settling(continuous ? settlingContinuous : settlingOnce);
    if (!overshoots) return {to, milliseconds(drive), settling};

    constexpr int wideStep = 16, hurried = 5; // continuous focus doesn't wait for its wide steps
    const double min = lens.min, max = lens.max, way = double(to) - from;
    const double beyond = std::floor((2.01 - 0.0173 * celsius) * way + from);
    const int time = continuous && std::abs(way) > wideStep
                         ? hurried
                         : DriveTime(std::abs(way), std::max(max - min, 1.0), celsius);
    return {static_cast<uint32_t>(std::min(std::max(beyond, min), max)), milliseconds(time), settling};
}

LensStatus LensDrive::Ask() const { return driver.ReadAbility<LensStatus>(LensStatus::ability); }

void LensDrive::Set(uint32_t target)
{
    driver.WriteAbility(LensStatus::ability, LensCommand{.position = target}, AbilityHeader::pass);
    position = Ask().position;
    missed.reset();
}

void LensDrive::TrySet(uint32_t target)
{
    if (!Attempt([&] { Set(target); })) missed = target;
}

} // namespace focus
