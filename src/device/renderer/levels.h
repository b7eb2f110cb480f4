// The instruction-set levels for which the pixel loops are compiled.
#pragma once
#include "device/renderer/kernels/kernels.h"
#include <span>

namespace renderer {

struct Level {
    const char *name;
    uint32_t setting; // the least ForceSimdInstructionSet that allows this level
    const Loops *loops;
    int registerBytes; // 0: portable
};

// The levels that this processor has, lowest first.
std::span<const Level> Levels();
// The highest level that the setting ForceSimdInstructionSet allows. It is read once.
const Level &CurrentLevel();

} // namespace renderer
