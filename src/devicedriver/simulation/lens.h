// A lens that can be moved, by a lens board or by a chip. The Readout says how much it blurs the scene.
#pragma once
#include "oslib/time.h"
#include <deque>

namespace simulation {

class Lens {
public:
    Lens(uint32_t sharpPosition, double blurPerStep) : sharpPosition(sharpPosition), blurPerStep(blurPerStep)
    {
    }

    void MoveTo(uint32_t position); // the picture shows the old position for another 20 ms
    uint32_t Position() const { return moves.back().position; }
    double Blur() const; // pixels, now

private:
    struct Move {
        uint32_t position = 0;
        oslib::Clock::time_point arrival;
    };
    uint32_t sharpPosition;
    double blurPerStep;
    std::deque<Move> moves{1}; // the first has arrived
};

} // namespace simulation
