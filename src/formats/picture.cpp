#include "formats/picture.h"
#include <algorithm>
#include <iterator>

namespace formats {
namespace {

constexpr int factors[] = {2, 4, 3, 5, 6, 8, 16}; // of the vertical bits, every other one, from the lowest

uint32_t VerticalBit(int factor)
{
    const auto found = std::ranges::find(factors, factor);
    return found == std::end(factors) ? 0 : 1u << 2 * std::distance(std::begin(factors), found);
}

} // namespace

int ModeWord::Factor(uint32_t bit)
{
    if (!bit) return 1; // as mostly; counting bits is a call on plain x86-64
    return std::has_single_bit(bit) ? factors[std::countr_zero(bit) / 2] : 1;
}

ModeWord ModeWord::Of(int factorX, int factorY) { return {VerticalBit(factorX) << 1 | VerticalBit(factorY)}; }

} // namespace formats
