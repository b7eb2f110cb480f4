#include "device/sensor/mipi.h"
#include <algorithm>

namespace sensor {
namespace {

// The times of the link for a link clock (MHz) and depth. What the eight numbers mean only the firmware
// knows.
constexpr struct Timing {
    uint32_t clock;
    int bits;
    uint16_t values[8];
} timings[] = {
    {100, 8, {4, 4, 2, 119, 2, 1, 1, 16}},  {120, 8, {4, 4, 1, 97, 2, 1, 1, 16}},
    {140, 8, {4, 4, 2, 81, 1, 1, 1, 16}},   {160, 8, {4, 4, 2, 97, 1, 1, 1, 16}},
    {180, 8, {4, 4, 2, 111, 1, 1, 1, 16}},  {200, 8, {4, 4, 2, 124, 1, 1, 1, 16}},
    {220, 8, {10, 4, 2, 90, 1, 1, 1, 24}},  {240, 8, {10, 4, 2, 98, 1, 1, 1, 24}},
    {260, 8, {10, 4, 2, 107, 1, 1, 1, 24}}, {140, 10, {2, 4, 2, 95, 1, 1, 1, 16}},
    {160, 10, {5, 4, 2, 109, 1, 1, 1, 16}}, {180, 10, {10, 4, 2, 123, 1, 1, 1, 16}},
};

} // namespace

MipiLink::MipiLink(uint32_t pixelClock, uint32_t linkClock, int bits) : record{pixelClock, linkClock, {}}
{
    const auto fits = [=](const Timing &row) { return row.clock == linkClock && row.bits == bits; };
    const auto row = std::ranges::find_if(timings, fits);
    Require(row != std::end(timings), error::unspecified);
    std::ranges::copy(row->values, record.timing);
}

void MipiLink::Configure(CDriver &driver) const
{
    driver.Send(Packet(Packet::SetMipiTiming).Put(6, record), 6 + sizeof record);
}

} // namespace sensor
