// The instruction-set levels for which the pixel loops are compiled.
#pragma once
#include "device/renderer/kernels/kernels.h"
#include <span>

namespace renderer {

struct Level {
    const char *name;
    uint32_t setting; // ForceSimdInstructionSet from which on it is allowed
    const Loops *loops;
    int registerBytes; // 0: portable
};

// Those that this processor has, lowest first.
std::span<const Level> Levels();
// The highest one that the setting ForceSimdInstructionSet allows; it is read once.
const Level &CurrentLevel();

} // namespace renderer
