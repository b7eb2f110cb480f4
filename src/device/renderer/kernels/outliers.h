// The pixel loop that finds hot and dead pixels.
#pragma once
#include "device/renderer/kernels/filters.h"

namespace renderer {
namespace {

template <class Value> INLINE Value Min(Value a, Value b) { return a < b ? a : b; }
template <class Value> INLINE Value Max(Value a, Value b) { return a > b ? a : b; }

// How far a value lies above or below all of four others; 0 if it lies among them.
template <class Value> INLINE Value Beyond(Value own, Value a, Value b, Value c, Value d)
{
    const Value min = Min(Min(a, b), Min(c, d)), max = Max(Max(a, b), Max(c, d));
    return static_cast<Value>(Max(own, min) - Min(own, max));
}

// Searches line y, the middle one of the five. Rounded means of neighbours need no wider lanes than the
// samples, and rule out nearly all pixels; exact sums of neighbours decide on the rest.
template <class Sample, bool Bayer>
int FindOutliersOf(const OutlierJob &job, const uint8_t *const (&lines)[5], int y, int *found)
{
    // Every instruction set can compare many values of this type at a time.
    using Lane = std::conditional_t<sizeof(Sample) == 1, uint8_t, int16_t>;
    constexpr int chunk = 256, far = Bayer ? 2 : 1;
    const auto mean = [](Sample a, Sample b) INLINED { return static_cast<Lane>((a + b + 1) >> 1); };
    const auto sum = [](Sample a, Sample b) INLINED { return a + b; };
    // With this distance from the rounded means, a pixel can be at most this far from the exact sums.
    const auto atMost = [](Lane rough) INLINED { return static_cast<uint16_t>(2 * rough + 1); };
    // Negative where a pixel stands out.
    const auto margin = [slope = job.slope, offset = job.offset](uint32_t sample, uint32_t distance) INLINED {
        return static_cast<int32_t>(sample * slope + offset - distance * distance);
    };
    Sample green[chunk]; // all bits set at green pixels, whose diagonal neighbours are nearer
    if constexpr (Bayer)
        for (int i = 0; i < chunk; i++) green[i] = static_cast<Sample>(-((i + y) & 1));

    int count = 0;
    for (int start = far, end = job.width - far; start < end; start += chunk) {
        const int n = Min(end - start, chunk);
        const auto line = [&](int down) { return reinterpret_cast<const Sample *>(lines[2 + down]) + start; };
        const Sample *const own = line(0);
        const Sample *const above = line(-1), *const farAbove = line(-far);
        const Sample *const below = line(1), *const farBelow = line(far);
        // How far a value lies beyond the pairs of pixel i's neighbours. "join" makes one number of a pair.
        const auto distance = [&](int i, auto value, auto join) INLINED {
            const auto corner = [&](const Sample *near, const Sample *distant, int side) INLINED {
                const Sample sample = distant[i + side * far];
                return static_cast<Sample>(Bayer ? sample ^ ((sample ^ near[i + side]) & green[i]) : sample);
            };
            return Beyond(value, join(own[i - far], own[i + far]), join(farAbove[i], farBelow[i]),
                          join(corner(above, farAbove, -1), corner(below, farBelow, 1)),
                          join(corner(above, farAbove, 1), corner(below, farBelow, -1)));
        };
        Lane rough[chunk], greatest = 0, darkest = static_cast<Lane>(own[0]);
        for (int i = 0; i < n; i++) {
            rough[i] = distance(i, static_cast<Lane>(own[i]), mean);
            greatest = Max(greatest, rough[i]);
            darkest = Min(darkest, static_cast<Lane>(own[i]));
        }
        // This rules out most chunks, without any 32-bit lanes.
        if (margin(darkest, atMost(greatest)) >= 0) continue;
        int32_t margins[chunk], any = 0;
        for (int i = 0; i < n; i++) any |= margins[i] = margin(own[i], atMost(rough[i]));
        if (any >= 0) continue;
        for (int i = 0; i < n; i++)
            if (margins[i] < 0 && margin(own[i], distance(i, 2 * own[i], sum)) < 0)
                found[count++] = start + i;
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
