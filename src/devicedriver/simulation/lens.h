// A lens that can be moved, by a lens board or by a chip. How much it blurs the scene is told in the Readout.
#pragma once
#include "oslib/time.h"
#include <deque>

namespace simulation {

class Lens {
public:
    Lens(uint32_t sharpPlace, double blurPerStep) : sharpPlace(sharpPlace), blurPerStep(blurPerStep) {}

    void MoveTo(uint32_t place); // the picture shows the old place for another 20 ms
    uint32_t Place() const { return moves.back().place; }
    double Blur() const; // pixels, now

private:
    struct Move {
        uint32_t place = 0;
        oslib::Clock::time_point arrival;
    };
    uint32_t sharpPlace;
    double blurPerStep;
    std::deque<Move> moves{1}; // the first has arrived
};

} // namespace simulation
