// The pixel loop that finds hot and dead pixels.
#pragma once
#include "device/renderer/kernels/kernels.h"

namespace renderer {
namespace {

// In line y, which is the middle one of the five.
template <class Sample, bool Bayer>
int FindOutliersOf(const OutlierJob &job, const uint8_t *const (&lines)[5], int y, int *found)
{
    constexpr int chunk = 256, far = Bayer ? 2 : 1;
    const uint32_t slope = job.slope, offset = job.offset;
    const auto least = [](int16_t a, int16_t b) { return a < b ? a : b; };
    const auto most = [](int16_t a, int16_t b) { return a > b ? a : b; };
    int16_t green[chunk]; // all bits set at green pixels, whose diagonal neighbours are nearer
    if constexpr (Bayer)
        for (int i = 0; i < chunk; i++) green[i] = static_cast<int16_t>(-((i + y) & 1));

    int count = 0;
    for (int start = far, end = job.width - far; start < end; start += chunk) {
        const int n = end - start < chunk ? end - start : chunk;
        const auto line = [&](int down) { return reinterpret_cast<const Sample *>(lines[2 + down]) + start; };
        const Sample *const own = line(0);
        const Sample *const above = line(-1), *const farAbove = line(-far);
        const Sample *const below = line(1), *const farBelow = line(far);
        // Where all four differences have one sign, the smallest decides; elsewhere it counts as 0.
        uint16_t smallest[chunk];
        int16_t greatest = 0, darkest = INT16_MAX;
#pragma omp simd reduction(max : greatest) reduction(min : darkest)
        for (int i = 0; i < n; i++) {
            const auto across = static_cast<int16_t>(own[i - far] + own[i + far]);
            const auto upright = static_cast<int16_t>(farAbove[i] + farBelow[i]);
            auto falling = static_cast<int16_t>(farAbove[i - far] + farBelow[i + far]);
            auto rising = static_cast<int16_t>(farAbove[i + far] + farBelow[i - far]);
            if constexpr (Bayer) {
                falling ^= static_cast<int16_t>((falling ^ (above[i - 1] + below[i + 1])) & green[i]);
                rising ^= static_cast<int16_t>((rising ^ (above[i + 1] + below[i - 1])) & green[i]);
            }
            const auto hot =
                static_cast<int16_t>(2 * own[i] - most(most(across, upright), most(falling, rising)));
            const auto dead =
                static_cast<int16_t>(least(least(across, upright), least(falling, rising)) - 2 * own[i]);
            const int16_t decisive = most(most(hot, dead), 0);
            smallest[i] = static_cast<uint16_t>(decisive);
            greatest = most(greatest, decisive);
            darkest = least(darkest, static_cast<int16_t>(own[i]));
        }
        // Most chunks are done here, without lanes of 32 bits.
        if (uint32_t(greatest * greatest) <= uint32_t(darkest) * slope + offset) continue;
        // Negative where a pixel stands out.
        const auto margin = [&](int i) {
            return own[i] * slope + offset - uint32_t(smallest[i]) * smallest[i];
        };
        uint32_t any = 0;
#pragma omp simd reduction(| : any)
        for (int i = 0; i < n; i++) any |= margin(i);
        if (!(any >> 31)) continue;
        for (int i = 0; i < n; i++)
            if (margin(i) >> 31) found[count++] = start + i;
    }
    return count;
}

int FindOutliers(const OutlierJob &job, const uint8_t *const (&lines)[5], int y, int *found)
{
    const auto find = job.wide ? job.bayer ? FindOutliersOf<uint16_t, true> : FindOutliersOf<uint16_t, false>
                      : job.bayer ? FindOutliersOf<uint8_t, true>
                                  : FindOutliersOf<uint8_t, false>;
    return find(job, lines, y, found);
}

} // namespace
} // namespace renderer
