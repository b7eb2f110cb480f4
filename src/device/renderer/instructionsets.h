// The instruction sets for which the pixel loops are compiled.
#pragma once
#include "device/renderer/kernels/kernels.h"
#include <span>

namespace renderer {

struct InstructionSet {
    const char *name;
    uint32_t setting; // the least ForceSimdInstructionSet that allows this one
    const Loops *loops;
    int registerBytes; // 0: portable
};

// Those that this processor has, lowest first.
std::span<const InstructionSet> InstructionSets();
// The highest one that the setting ForceSimdInstructionSet allows. It is read once.
const InstructionSet &CurrentInstructionSet();

} // namespace renderer
