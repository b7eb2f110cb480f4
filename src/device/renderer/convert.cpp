#include "device/renderer/convert.h"
#include "core/settings.h"
#include "device/renderer/lines.h"
#include <algorithm>
#include <atomic>

namespace renderer {

std::span<const Level> Levels()
{
    static constexpr Level levels[] = {
        {"portable", 0, ConvertPortable, 0},
        {"SSE2", 2, ConvertPortable, 16}, // every 64-bit processor has it
        {"SSE4.1", 5, ConvertSse41, 16},
        {"AVX2", 9, ConvertAvx2, 32},
        {"AVX-512", 11, ConvertAvx512, 64},
    };
    static const size_t count = [] { // the compiler's test asks processor and operating system
        const bool sse41 = __builtin_cpu_supports("sse4.1");
        const bool avx2 = sse41 && __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") &&
                          __builtin_cpu_supports("bmi2");
        const bool avx512 = avx2 && __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
                            __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");
        return 2 + sse41 + avx2 + avx512;
    }();
    return std::span(levels).first(count);
}

const Level &CurrentLevel()
{
    static const Level &level = []() -> const Level & {
        const uint32_t setting = settings::ReadDword("ForceSimdInstructionSet").value_or(11);
        const auto levels = Levels();
        const auto above = std::ranges::find_if(levels, [=](const Level &l) { return l.setting > setting; });
        return *(above - 1);
    }();
    return level;
}

Means Run(Job job, const Level &level, bool parallel)
{
    if (job.layout == Layout::Packed10) job.dropped[0] = job.dropped[1] = job.dropped[2] = 2;
    if (job.layout == Layout::Rgb565 || job.layout == Layout::Rgb555) {
        job.dropped[0] = job.dropped[2] = 3;
        job.dropped[1] = job.layout == Layout::Rgb565 ? 2 : 3;
    }
    std::atomic<uint64_t> red = 0, green = 0, blue = 0;
    ForEachStrip(job.height, parallel, [&](int top, int bottom) {
        const Sums sums = level.convert(job, top, bottom);
        red += sums.red;
        green += sums.green;
        blue += sums.blue;
    });
    if (!job.statistics) return {};

    const bool to16 = job.grey == Grey::To16 || job.grey == Grey::Expand;
    const auto mean = [&](uint64_t sum, int color) {
        const int bits = (to16 ? 16 : job.bits) - job.dropped[color];
        return double(bits > 8 ? sum >> (bits - 8) : sum << (8 - bits)) / (double(job.width) * job.height);
    };
    if (job.filter == Filter::Same || job.grey != Grey::None) return {.overall = mean(green, 1)};
    Means means{0, mean(red, 0), mean(green, 1), mean(blue, 2)};
    means.overall = (means.red + means.green + means.blue) / 3;
    return means;
}

} // namespace renderer
