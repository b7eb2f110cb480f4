/*
 * Ranks the builds of the pixel loops and picks one: the processor's abilities cut the table to
 * its first entries, then a setting can lower the choice further.
 */
#include "device/renderer/instructionsets.h"
#include "core/settings.h"
#include "oslib/perprocess.h"
#include <algorithm>

namespace renderer {

std::span<const InstructionSet> InstructionSets()
{
    static constexpr InstructionSet sets[] = {
        {"portable", 0, &portableLoops, 0},
        {"SSE2", 2, &portableLoops, 16}, // every 64-bit processor has SSE2
        {"SSE4.1", 5, &sse41Loops, 16},
        {"AVX2", 9, &avx2Loops, 32},
        {"AVX-512", 11, &avx512Loops, 64},
    };
    // How many sets processor and operating system support, as the compiler's own function finds out.
    const size_t count = [] {
        const bool sse41 = __builtin_cpu_supports("sse4.1");
        const bool avx2 = sse41 && __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") &&
                          __builtin_cpu_supports("bmi2");
        const bool avx512 = avx2 && __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
                            __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");
        // Each flag includes the one before, so the sum counts entries from the start without
        // gaps: AVX2 without AVX-512 gives 2 + 1 + 1 + 0 = 4.
        return 2 + sse41 + avx2 + avx512;
    }();
    return std::span(sets).first(count);
}

const InstructionSet &CurrentInstructionSet()
{
    return oslib::Once([] {
        const uint32_t setting = settings::ReadDword("ForceSimdInstructionSet").value_or(11);
        const auto sets = InstructionSets();
        const auto above =
            std::ranges::find_if(sets, [=](const InstructionSet &one) { return one.setting > setting; });
        // The portable entry's 0 exceeds no setting, so an entry before "above" exists. A setting
        // of 7 stops at AVX2 and yields SSE4.1.
        return &*(above - 1);
    });
}

} // namespace renderer
