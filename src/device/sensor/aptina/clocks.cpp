/*
 * Lists the clocks on offer: LvdsClocks derives lanes and rate class from the frequency,
 * MipiClocks keeps the defaults of four lanes and rate 1.
 */
#include "device/sensor/aptina/clocks.h"

namespace sensor::aptina {

std::vector<Clock> LvdsClocks(uint8_t bits, uint8_t options, uint8_t highestRate)
{
    const bool tenBits = bits == 10;
    const uint32_t lastOnFour = options & fewLanes ? (tenBits ? 192 : 264) : (tenBits ? 144 : 124);
    const uint32_t lastOfRate2 = tenBits ? 384 : 328;
    const uint32_t last = !(options & aboveLowest)                    ? 124
                          : !tenBits && options & noFastestTwelveBits ? lastOfRate2
                                                                      : 432;
    std::vector<Clock> clocks;
    for (uint32_t mhz = 96; mhz <= last; mhz += mhz < 128 ? 4 : 8) {
        // At 10 bits without fewLanes, 144 MHz is the last on four lanes and 192 the last of rate
        // 1; with a highestRate of 1 the list ends there.
        const uint8_t lanes = mhz <= lastOnFour ? 4 : 8, rate = mhz <= 192 ? 1 : mhz <= lastOfRate2 ? 2 : 4;
        if (rate <= highestRate) clocks.push_back({mhz, bits, lanes, rate});
    }
    return clocks;
}

std::vector<Clock> MipiClocks(uint8_t bits)
{
    if (bits == 10) return {{112, bits}, {128, bits}, {144, bits}};
    std::vector<Clock> clocks;
    for (uint32_t mhz = 100; mhz <= 260; mhz += 20) clocks.push_back({mhz, bits});
    return clocks;
}

} // namespace sensor::aptina
