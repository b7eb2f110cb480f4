/*
 * Keeps the table of technologies and finds rows in it by code or by device id. The table is not
 * const, because ReplaceMaker changes a row in place; everyone else gets it read-only.
 */
#include "devicedriver/technologies.h"
#include "core/library.h"
#include "devicedriver/multicast/systemdriver.h"
#include "devicedriver/simulation/systemdriver.h"
#include "devicedriver/talvo/systemdriver.h"
#include <algorithm>

namespace devicedriver {
namespace {

constinit Technology technologies[] = {
    {Technology::Usb, 0, 255, 129, [] { return simulation::MakeSystemDriver(Technology::Usb); }},
    {Technology::Network, 1000, 1499, 133, [] { return simulation::MakeSystemDriver(Technology::Network); }},
    {Technology::Multicast, 1500, 2000, 137, multicast::MakeSystemDriver},
    {Technology::Talvo, 2000, UINT32_MAX, 0, talvo::MakeSystemDriver,
     [] { return CLibrary::Instance().talvoCompatibility != 0; }},
};

} // namespace

std::span<const Technology> Technologies() { return technologies; }

static Technology &RowOf(Technology::Code code)
{
    // Each enumerator of Code has a row, so the search finds one; a new enumerator needs its row,
    // too.
    return *std::ranges::find(technologies, code, &Technology::code);
}

const Technology &TechnologyOf(Technology::Code code) { return RowOf(code); }

void ReplaceMaker(Technology::Code code, Technology::Maker *maker) { RowOf(code).makeDriver = maker; }

const Technology &TechnologyOfDeviceId(uint32_t id)
{
    // The last row whose base lies below the id wins, so the bases must rise. Id 1200 gives
    // Network, and 2000 still gives Multicast, as it is not above 2000. Id 0 gets the first row.
    const Technology *found = technologies;
    for (const Technology &row : technologies)
        if (id > row.idBase) found = &row;
    return *found;
}

} // namespace devicedriver
