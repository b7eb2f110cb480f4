// Runs one conversion at an instruction-set level, on one thread or on all.
#pragma once
#include "device/renderer/kernels/kernels.h"
#include <span>

namespace renderer {

struct Level {
    const char *name;
    uint32_t setting; // ForceSimdInstructionSet from which on it is allowed
    Convert *convert;
    int registerBytes; // 0: portable
};

// Those that this processor has, lowest first.
std::span<const Level> Levels();
// The highest one that the setting ForceSimdInstructionSet allows; it is read once.
const Level &CurrentLevel();

struct Means { // on the 8-bit scale
    double overall = 0, red = 0, green = 0, blue = 0;
};

// Without statistics all means are 0.
Means Run(Job job, const Level &level, bool parallel);

} // namespace renderer
