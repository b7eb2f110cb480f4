#include "device/sensor/registermap.h"
#include <algorithm>

namespace sensor {
namespace {

// Ids of an earlier timing generator, whose registers this one doesn't have: they read 0 and take nothing.
bool IsObsolete(uint32_t id) { return id >> 28 == 0xF; }

} // namespace

RegisterMap::Location RegisterMap::Find(uint32_t id) const
{
    const uint32_t at = id & address;
    const auto has = [at](const AddressRange &range) { return range.Has(at); };
    Require(std::ranges::any_of(existing, has), error::unspecified);
    const uint32_t high = id & field ? id >> 24 : width - 1, low = id & field ? id >> 16 & 0xFF : 0;
    Require(low <= high && high < width);
    return {at, low, UINT32_MAX >> (31 - (high - low))};
}

uint32_t RegisterMap::GetValue(uint32_t id)
{
    if (IsObsolete(id)) return 0;
    const auto [at, shift, ones] = Find(id);
    uint32_t value = chip.Read(at) >> shift & ones;
    if (id & gray)
        for (uint32_t higher = value >> 1; higher; higher >>= 1) value ^= higher;
    return id & plus12 ? value - 12 : value;
}

// A whole register takes the low bits of a value that is too large; a field refuses it.
void RegisterMap::SetValue(uint32_t id, uint32_t value)
{
    if (id & readOnly || IsObsolete(id)) return;
    const auto [at, shift, ones] = Find(id);
    if (id & plus12) value += 12;
    if (id & gray) value ^= value >> 1;
    Require(!(id & field) || value <= ones);
    chip.Write(at, value << shift, ones << shift);
}

} // namespace sensor
