/*
 * Keeps the moves of a lens in order of arrival, so that the blur follows a new position only
 * after its delay.
 */
#include "devicedriver/simulation/lens.h"
#include <algorithm>
#include <cmath>

namespace simulation {

void Lens::MoveTo(uint32_t position)
{
    const auto now = oslib::Clock::now();
    while (moves.size() > 1 && moves[1].arrival <= now) moves.pop_front();
    moves.push_back({position, now + std::chrono::milliseconds(20)});
}

double Lens::Blur() const
{
    // The first move has arrived, so the bound is past it.
    const auto shown = std::prev(std::ranges::upper_bound(moves, oslib::Clock::now(), {}, &Move::arrival));
    return blurPerStep * std::abs(double(shown->position) - sharpPosition);
}

} // namespace simulation
