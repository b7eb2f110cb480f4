// The registers of the AD9895: their widths and names.
#include "device/sensor/ccd/ad9895.h"
#include "oslib/perprocess.h"
#include <map>
#include <string>

namespace sensor::icx {
namespace {

// One register or pair of the list. An entry with an empty name reserves a register that can't be
// found by name.
struct Entry {
    const char *name;
    uint8_t bits = 12; // more than 6: a pair
};

// Consecutive entries from an address on. The whole list comes once for each number from `first` to `last`;
// in the names the number stands in place of the #.
struct Group {
    // The address is that of the first entry for the first number; what follows is packed without
    // holes. So the group at 386 takes 38 registers for a number, and its five numbers fill 386 to
    // 575, right up to the next group at 576. If a width crosses the limit of 6 bits, the entries
    // behind it in the group move, but the next group stays, since it has its own address.
    int address, first, last;
    std::initializer_list<Entry> entries;
};

// clang-format off
const Group groups[] = {
    {  0, 0, 0, {{"OPRMODE", 8}, {"CCDGAIN", 10}, {"REFBLACK", 8}, {"CTLMODE", 6}}},
    {  7, 0, 3, {{"PXGA_GAIN#", 6}}},
    { 11, 0, 4, {{"", 0}}},
    { 16, 0, 0, {{"INTIAL2", 6}}},
    { 17, 0, 5, {{"", 0}}},
    { 23, 0, 0, {{"SW_RESET", 1}, {"OUT_CONT", 1}, {"UPDATE"}, {"PREVENTUPDATE", 1}, {"READBACK", 1},
                 {"DOUTPHASE", 6}, {"DCLKMODE", 1}, {"CLIDIVIDE", 1}, {"DISABLERESTORE", 1}, {"FIELDVAL", 1},
                 {"H1HBLKRETIME", 1}, {"H3HBLKRETIME", 1}, {"SYNCENABLE", 1}, {"SYNCPOL", 1},
                 {"SYNCSUSPEND", 1}, {"OUTPUTLD", 1}, {"OUTPUTPBLK", 1}, {"TGCORE_RSTB", 1}, {"FTRANCCD", 1},
                 {"INTIAL1", 6}}},
    { 44, 0, 3, {{"", 0}}},
    { 49, 0, 0, {{"SINGLE_CLAMP", 1}, {"DOUT_DELAY", 2}, {"OSC_PWRDOWN", 1}}},
    {100, 0, 0, {{"CLPOB/DM", 0}}},
    {101, 1, 3, {{"CLPSCP#"}}},
    {107, 0, 4, {{"CLPMASK#"}}},
    {117, 0, 3, {{"CLPDMSPOL#", 1}, {"CLPDMTOG1_#"}, {"CLPDMTOG2_#"}}},
    {137, 0, 3, {{"CLPDMSPTR#", 2}}},
    {141, 0, 3, {{"CLPOBPOL#", 1}, {"CLPOBTOG1_#"}, {"CLPOBTOG2_#"}}},
    {161, 0, 3, {{"CLPOBSPTR#", 2}}},
    {165, 0, 3, {{"HBLKMASK_H1_#", 1}, {"HBLKMASK_H3_#", 1}, {"HBLKTOG1_#"}, {"HBLKTOG2_#"}}},
    {189, 0, 0, {{"PBLKSPOL0", 1}, {"PBLKTOG1_0"}, {"PBLKBTOG2_0"}}},
    {194, 1, 3, {{"PBLKSPOL#", 1}, {"PBLKTOG1_#"}, {"PBLKTOG2_#"}}},
    {209, 0, 0, {{"PBLKSPTR0", 2}}},
    {210, 1, 3, {{"PBLKSCP#"}, {"PBLKSPTR#", 2}}},
    {219, 0, 0, {{"H12POL", 1}, {"H1POSLOC", 6}, {"H1NEGLOC", 6}, {"H34POL", 1}, {"H3POSLOC", 6},
                 {"H3NEGLOC", 6}}},
    {225, 1, 4, {{"H#DRV", 3}}},
    {229, 0, 0, {{"RGPOL", 1}, {"RGPOSLOC", 6}, {"RGNEGLOC", 6}, {"RGDRV", 3}, {"SHPPOSLOC", 6},
                 {"SHDPOSLOC", 6}, {"MASTER", 1}, {"VDHDPOL", 1}, {"VDRISE", 6}, {"VDLEN"}, {"HDRISE"},
                 {"HDLASTLEN"}}},
    {244, 0, 7, {{"VTPPOL#", 1}, {"VTPTOG1_#"}, {"VTPTOG2_#"}, {"VTPTOG3_#"}, {"VTPLEN#", 10}, {"VTPREP#"}}},
    {332, 8, 11, {{"VTPPOL#", 1}, {"VTPTOG1_#"}, {"VTPTOG2_#"}, {"VTPLEN#", 10}, {"VTPREP#", 6}}},
    {364, 0, 0, {{"VTPREGPTR0", 3}}},
    {365, 1, 7, {{"VTPRCP#"}, {"VTPREGPTR#", 3}}},
    {386, 0, 4, {{"SWEEP#", 1}, {"MULTI#", 1}, {"HDLEN#"}, {"HBLKSPTR#", 2}, {"VTPALT#", 1},
                 {"V1SPTRFIRST#", 4}, {"V1INVFIRST#", 1}, {"V1SPTRSECOND#", 4}, {"V1INVSECOND#", 1},
                 {"V1_5START#"},
                 {"V2SPTRFIRST#", 4}, {"V2INVFIRST#", 1}, {"V2SPTRSECOND#", 4}, {"V2INVSECOND#", 1},
                 {"V2_6START#"},
                 {"V3SPTRFIRST#", 4}, {"V3INVFIRST#", 1}, {"V3SPTRSECOND#", 4}, {"V3INVSECOND#", 1},
                 {"V3_7START#"},
                 {"V4SPTRFIRST#", 4}, {"V4INVFIRST#", 1}, {"V4SPTRSECOND#", 4}, {"V4INVSECOND#", 1},
                 {"V4_8START#"},
                 {"V1_4FREEZE#"}, {"V1_4RESUME#"}, {"V5_8FREEZE#"}, {"V5_8RESUME#"}}},
    {576, 0, 0, {{"VTP_SGLINEMODE", 1}}},
    {577, 1, 4, {{"V#SPTR_SGLINE", 4}, {"V#INV_SGLINE", 1}, {"V#START_SGLINE"}}},
    {593, 0, 3, {{"SGPOL#", 1}, {"SGTOG1_#"}, {"SGTOG2_#"}}},
    {613, 0, 0, {{"SGACTLINE"}}},
    {615, 1, 8, {{"SGSEL#", 2}}},
    {623, 0, 0, {{"SGMASK", 8}, {"SUBCKPOL", 1}}},
    {626, 1, 2, {{"SUBCK#TOG1"}, {"SUBCK#TOG2"}}},
    {634, 0, 0, {{"SUBCKNUM"}, {"SUBCKSUPPRESS", 6}, {"EXPOSURE"}, {"VDHDOFF", 1}, {"TRIGGER", 3},
                 {"READOUT", 3}, {"VSUBMODE", 1}, {"VSUBKEEPON", 1}, {"VSUBPOL", 1}, {"VSUBON"},
                 {"MSHUTON", 1}, {"MSHUTPOL", 1}, {"MSHUTONPOS_LN"}, {"MSHUTONPOS_PIX"}, {"MSHUTOFF_FD"},
                 {"MSHUTOFF_LN"}, {"MSHUTOFF_PX"}, {"STROBPOL", 1}, {"STROBON_FD"}, {"STROBON_LN"},
                 {"STROBON_PX"}, {"STROBOFF_FD"}, {"STROBOFF_LN"}, {"STROBOFF_PX"}}},
};
// clang-format on

struct Map {
    // Addresses that no group covers, such as 52, keep a row of kind none.
    std::array<RegisterRow, devicedriver::ad9895::registerCount> rows;
    // A pair has one name, which leads to its low half. With std::less<> a string_view can be
    // looked up without building a string.
    std::map<std::string, int, std::less<>> addresses;

    // The address is set at the start of a group and then runs on through its numbers and entries:
    // PXGA_GAIN0 to PXGA_GAIN3 get 7 to 10.
    Map()
    {
        for (const Group &group : groups)
            for (int address = group.address, number = group.first; number <= group.last; number++)
                for (const Entry &entry : group.entries) address = Add(address, entry, number);
    }

    // Returns the next free address.
    int Add(int address, const Entry &entry, int number)
    {
        constexpr uint8_t half = 6;
        std::string name = entry.name;
        // The number may stand inside a name: V#SPTR_SGLINE becomes V1SPTR_SGLINE to
        // V4SPTR_SGLINE.
        if (const size_t at = name.find('#'); at != name.npos) name.replace(at, 1, std::to_string(number));
        // Without this test the gaps would enter the map under an empty name, which FindRegister
        // could then find.
        if (!name.empty()) addresses[name] = address;
        // Zero bits count as single too, so a gap takes one register. If the list ran past the
        // last register, at() would throw.
        if (entry.bits <= half) {
            rows.at(address++) = {RegisterRow::single, entry.bits};
        } else {
            // CCDGAIN with its 10 bits, for instance, gets 6 bits at address 2 and the other 4 at
            // address 3.
            rows.at(address++) = {RegisterRow::low, half};
            rows.at(address++) = {RegisterRow::high, static_cast<uint8_t>(entry.bits - half)};
        }
        return address;
    }
};

const Map &TheMap()
{
    return oslib::Once([] { return new const Map; }); // cameras are closed after the end of main
}

} // namespace

// Outside the shadow the result is a row of kind none, so callers may ask about a number they
// haven't checked. A reserved register differs from that: its kind is single, with 0 bits.
RegisterRow RowOf(int address)
{
    const auto &rows = TheMap().rows;
    return address >= 0 && address < std::ssize(rows) ? rows[address] : RegisterRow();
}

// The name must match in full, with its number filled in. An unknown name fails here. The step
// name SYNC isn't in the list, so whoever runs a program has to sort it out first, as PowerUp of
// the sensor does.
int FindRegister(std::string_view name)
{
    const auto &addresses = TheMap().addresses;
    const auto found = addresses.find(name);
    Require(found != addresses.end(), error::unspecified);
    return found->second;
}

} // namespace sensor::icx
