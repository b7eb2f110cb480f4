// The pixel clocks of the IMX sensors with the lengths of their lines.
#pragma once
#include "device/sensor/imx/models.h"

namespace sensor::imx {

// clang-format off
using enum Clock::Kind;
constexpr uint8_t ten = VX_BIT_DEPTH_10, twelve = VX_BIT_DEPTH_12;

constexpr std::array<ClockPlan::Range, 4> tenBitRanges8{{{240, 8, 1, 4}, {120, 8, 2, 2}, {0, 4, 2, 1}}},
    tenBitRanges4{{{240, 8, 1, 4}, {120, 4, 1, 2}, {0, 4, 2, 1}}},
    twelveBitRanges{{{200, 8, 1, 2}, {100, 4, 1, 1}, {0, 4, 2, 1}}};

constexpr ClockPlan tenBits174{ten,
    {{{474, 365}, {237, 720}, {118, 1440}, {59, 2880}, {30, 5760}, {480, 350, extended}}},
    {{{240, 8, 1, 4}, {120, 8, 2, 2}, {60, 4, 2, 1}, {0, 2, 2, 1}}},
    {{{474, 365}, {237, 720}, {118, 1440}, {59, 2880}}}};
constexpr ClockPlan twelveBits174{twelve,
    {{{395, 462}, {197, 924}, {99, 1848}, {49, 3696}, {25, 7392}, {400, 453, extended}}},
    {{{200, 8, 1, 2}, {100, 8, 2, 1}, {50, 4, 2, 1}, {0, 2, 2, 1}}},
    {{{390, 462}, {200, 918}, {197, 924}, {99, 1848}, {49, 3696}}}};
constexpr ClockPlan tenBits249{ten, {{{118, 1440}, {59, 2880}, {30, 5760}, {140, 1220, extended}}},
    {{{60, 2, 1, 1}, {0, 2, 2, 1}}}, {{{118, 1440}, {59, 2880}}}};
constexpr ClockPlan twelveBits249{twelve, {{{99, 1848}, {49, 3696}, {25, 7392}, {120, 1470, extended}}},
    {{{50, 2, 1, 1}, {0, 2, 2, 1}}}, {{{99, 1848}, {49, 3696}}}};
constexpr ClockPlan tenBits250{ten, {{{474, 400}, {237, 790}, {118, 1560}}}, tenBitRanges8,
    {{{474, 395}, {237, 790}, {118, 1555}}}};
constexpr ClockPlan twelveBits250{twelve, {{{395, 474}, {197, 948}, {99, 1872}}},
    {{{200, 8, 1, 2}, {100, 8, 2, 1}, {0, 4, 2, 1}}}};
constexpr ClockPlan tenBits252{ten, {{{474, 340}, {237, 655}, {118, 1310}}}, tenBitRanges4};
constexpr ClockPlan twelveBits252{twelve, {{{395, 408}, {197, 786}, {99, 1572}, {250, 784, intermediate}}},
    twelveBitRanges, {{{395, 408}, {197, 786}, {99, 1572}}}};
constexpr ClockPlan tenBits253{ten, {{{474, 655}, {237, 1310}, {118, 2620}}}, tenBitRanges8};
constexpr ClockPlan twelveBits253{twelve, {{{395, 786}, {197, 1557}, {99, 3120}}}, twelveBitRanges, {}, 140};
constexpr ClockPlan twelveBits264{twelve, {{{197, 948}, {99, 1872}}}, twelveBitRanges, {}, 140};
constexpr ClockPlan twelveBits265{twelve, {{{197, 789}, {99, 1572}}}, twelveBitRanges,
    {{{197, 786}, {99, 1572}}}, 140};
constexpr ClockPlan twelveBits304{twelve, {{{395, 984}, {197, 1566}, {99, 3120}}}, twelveBitRanges, {}, 140};
constexpr ClockPlan tenBits273{ten,
    {{{474, 240}, {237, 475}, {118, 930}, {59, 1930, native, 2}, {30, 3860, networkOnly, 2}}},
    tenBitRanges8, {{{474, 240}, {237, 475}, {118, 930}}}, 140};
constexpr ClockPlan twelveBits273{twelve,
    {{{395, 381}, {197, 564}, {99, 1122}, {49, 2304, native, 2}, {25, 4608, native, 2}}},
    twelveBitRanges, {{{395, 381}, {197, 564}, {99, 1122}}}};
constexpr ClockPlan tenBits287{ten, {{{237, 290}, {118, 540}, {59, 1020}}},
    {{{120, 4, 1, 2}, {60, 4, 2, 1}, {0, 2, 2, 1}}}, {}, 140};
constexpr ClockPlan twelveBits287{twelve, {{{197, 396}, {99, 636}, {49, 1212}}},
    {{{100, 4, 1, 1}, {50, 4, 2, 1}, {0, 2, 2, 1}}}};
constexpr ClockPlan tenBits178{ten, {{{474, 600}, {237, 990}, {118, 1980}, {440, 650, intermediate}}},
    tenBitRanges4, {{{474, 596}, {237, 990}, {118, 1980}}}};
constexpr ClockPlan twelveBits178{twelve, {{{395, 600}, {197, 1200}, {99, 2400}}}, twelveBitRanges};
constexpr ClockPlan tenBits290{ten, {{{474, 490}, {237, 650}, {118, 1490}, {240, 645, intermediate}}},
    {{{240, 8, 1, 4}, {120, 8, 2, 2}, {0, 2, 1, 1}}}, {{{474, 490}, {237, 650}, {118, 1490}}}, 160};
constexpr ClockPlan twelveBits290{twelve, {{{197, 1050}, {99, 1791}}},
    {{{110, 4, 1, 1}, {100, 4, 1, 2}, {0, 2, 1, 1}}}};
// clang-format on

} // namespace sensor::imx
