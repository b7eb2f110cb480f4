// Starts the MT9P111, and takes it into standby. What most of the values mean only its maker knows.
#include "device/sensor/mt9p111/mt9p111.h"

namespace sensor::mt9p111 {
namespace {

using Pairs = std::initializer_list<std::pair<uint32_t, int>>;

List WordsAt(Pairs pairs)
{
    List list;
    for (const auto &[address, value] : pairs) list.Word(address, value);
    return list;
}

List Patch()
{
    List list = WordsAt({{0x0982, 0}, {0x098A, 0}});
    // Each word takes two addresses, so the 992 words fill 0x886C to 0x902B.
    for (uint32_t address = 0x886C; const uint16_t word : patch)
        list.Word(std::exchange(address, address + 2), word);
    return list;
}

// The chip has two sets of variables for its readout. The library works with the first.
List Contexts()
{
    List list;
    for (const bool second : {false, true}) {
        const uint32_t at = second ? toSecond : 0;
        const int line = second ? 0x4FA0 : 0x0A00;
        list.Words(0xC86C + at, {0x0A28, 0x07A0});
        list.Words(windowEdges + at, {0x10, 0x1C, 0x07AF, 0x0A43, 1, 0x0101, 0x0101, 0x0101, 0x0101});
        list.Words(0xC84C + at, {second ? 0xF2 : 0xF6, 0});
        list.Bytes(mirrors + at, {0, 0});
        list.Words(0xC852 + at, {0x009C, 0x034A, 0x02A6, 2, 1, 0x07EF, 0xFFFF, 0x07EF});
        // ClockList and FrameList later overwrite several of these places. 0x07EF is 2031, the
        // fewest lines that Timing allows without binning.
        list.Words(0xC862 + at, {line, second ? 0xFFFE : line, 0x7C46, 0x07EF, line});
        list.Word(0xC870 + at, 0x14);
        // The second set has an address of its own here instead of the offset. The first starts
        // with the size that the model's row names as firstArea, the second with the largest
        // format.
        list.Words(second ? 0xC8C0 : outputSize, {second ? 2592 : 1280, second ? 1944 : 720, 1, 0});
        list.Word(second ? 0xC8CE : 0xC8B8, 4);
    }
    list.Words(0xA010, {0x9D, 0xB1, 0x81, 0x95, 0x38, 0x38, 0x2E, 0x2E});
    list.Put(0xDC0A, 6);
    list.Word(0xDC1C, 0x2710);
    return list;
}

// clang-format off
List Balance()
{
    List list;
    list.Put(0xAC01, 0x08, 0x08);
    list.Words(0xAC46, {0x0221, 0xFEAE, 0x0032, 0xFFC5, 0x0154, 0xFFE7, 0xFFB1, 0xFEC5, 0x028A, 0x0118}); // matrices
    list.Words(0xAC5C, {0x01CD, 0xFF63, 0xFFD0, 0xFFCD, 0x013B, 0xFFF8, 0xFFFB, 0xFF78, 0x018D, 0x0070});
    list.Words(0xB842, {0x37, 0x44});
    list.Word(0x3240, 0x24, 0xFF);
    list.Words(0x3242, {0, 0, 0x01AC, 0x7F00, 0xA500, 0x1540, 0x01AC, 0x003E});
    // The same ranges as RowWith offers for the balance, and they return in the next list. A
    // change has to be made in all these places.
    list.Bytes(0xAC3C, {22, 121, 34, 94}); // limits of the white balance
    list.Bytes(0xACB0, {22, 121, 0x46, 0x4C, 34, 94, 0x44, 0x4A});
    list.Put(0xAC01, 0x10, 0x10);
    list.Words(0xACB8, {0x4B, 0x19});
    return list;
}

List Tones()
{
    List list;
    list.Bytes(0xD80F, {0x04, 0x08});
    list.Bytes(0xDC35, {0x04, 0x23, 0x62});
    list.Word(0x326E, 0x0006);
    list.Words(0x35A2, {0x0094, 0x0596});
    // Each curve has 19 points, and the three tables adjoin: 0xBC18 + 19 is 0xBC2B, and another 19
    // lead to 0xBC3E. One value too many would run into the next curve.
    for (const uint32_t gamma : {0xBC18U, 0xBC2BU})
        list.Bytes(gamma, {0x00, 0x11, 0x23, 0x3F, 0x67, 0x85, 0x9B, 0xAD, 0xBB, 0xC7,
                           0xD1, 0xDA, 0xE1, 0xE8, 0xEE, 0xF3, 0xF7, 0xFB, 0xFF});
    list.Bytes(0xBC3E, {0x00, 0x18, 0x25, 0x3A, 0x59, 0x70, 0x81, 0x90, 0x9E, 0xAB,
                        0xB6, 0xC1, 0xCB, 0xD5, 0xDE, 0xE7, 0xEF, 0xF7, 0xFF});
    list.Put(0xB801, 0xE0);
    list.Bytes(0xB862, {0x04, 0x02});
    list.Put(0xB829, 0x02);
    list.Put(0xB827, 0x0F);

    // How the processing follows the light.
    list.Words(0xBC0E, {0x0001, 0x0002, 0x02BC, 0xFFFF, 0xFFFF});
    list.Words(0xBC52, {0x00C8, 0x0A28});
    list.Put(0xBC57, 0x1E);
    list.Words(0xBC58, {0x00C8, 0x12C0});
    list.Words(0xBC5E, {0x0154, 0x0640});
    list.Bytes(0xBC62, {0x0E, 0x14, 0x0E, 0x14});
    list.Words(0xBC66, {0x0154, 0x07D0});
    list.Bytes(sharpening, {0x04, 0x00, 0x00, 0x00});
    for (const uint32_t address : {0xBC86U, 0xBC90U, 0xBCCCU}) list.Words(address, {0x00C8, 0x0640});
    list.Bytes(0xBC8A, {0x02, 0x0F, 0xFF, 0xFF, 0xFF, 0x00});
    list.Bytes(0xBC94, {0x0C, 0x08});
    list.Bytes(0xBC9C, {0x3C, 0x28});
    list.Words(0xBCAA, {0x03E8, 0x012C, 0x0009});
    list.Bytes(0xBCB2, {0x20, 0x3A, 0x39, 0x20, 0x80, 0x39, 0x3A, 0x24});
    list.Words(0xBCBC, {0x0040, 0x01FC});
    list.Bytes(0xBCC0, {0x1F, 0x03, 0x2C, 0x10, 0x07, 0x0B, 0x00, 0x00, 0x20, 0x40, 0x04, 0x00});
    list.Words(0xBCD0, {0x000A, 0x00FE, 0x001E, 0x00FF, 0x00C8, 0x0A28});
    list.Bytes(0xBCDE, {0x03, 0x50, 0x08, 0x03, 0x0A, 0x2B, 0x0A, 0x2B});
    list.Put(0xBCE6, 0x03, 0x03);
    list.Word(0x3380, 0x0504);
    list.Word(0x33B0, 0x2A16);
    list.Word(0x33BA, 0x0084);
    list.Word(0x33BE, 0x0000);
    list.Word(0x33C2, 0x8800);
    // Sets two bits and leaves the others of the register as they are.
    list.Word(stages, 0x0050, 0x0050);

    list.Word(0xA81C, 0x004C); // the gains of the automatics
    list.Words(highestGain, {0x01FC, 0x0080, 0x0100});
    list.Bytes(0xA410, {0x04, 0x06});
    for (const uint32_t address : {0xC8BCU, 0xC8D2U}) list.Bytes(address, {0x04, 0x0A});
    list.Bytes(0xDC3A, {0x23, 0xB2});
    list.Word(sepiaTint, 0xE617);
    list.Word(0x30B6, 0x0005);
    return list;
}

List Lens()
{
    List list;
    list.Words(0xC40A, {0x0010, 0x0090});
    list.Put(0xB012, 10); // positions that a search tries
    list.Bytes(0xB018, {0x00, 0x30, 0x48, 0x60, 0x78, 0x90, 0xA8, 0xC0, 0xE0, 0xFF, 0x00});
    list.Word(0xB002, 0x0043);
    list.Word(variableAccess, 0xD40E);
    // Clears the 30 bytes up to and including 0xD42B. The 14 values of the next list end at
    // 0xD40D, right before them.
    for (uint32_t address = 0xD40E; address <= 0xD42B; address++) list.Put(address, 0);
    list.Bytes(0xD400, {0x01, 0x00, 0x28, 0x80, 0x00, 0x00, 0x00, 0x00, 0x30, 0x40, 0x50, 0x70, 0x80, 0x90});
    list.Word(0xB045, 0x000C);
    list.Put(0xB011, 0);
    return list;
}
// clang-format on

List FirstModes()
{
    // These are variables only; they count once PowerUp has run Job::TakeModes after them.
    List list;
    list.Bytes(0x8436, {2, 2, 2});
    list.Bytes(0x843A, {0, 0});
    list.Put(0xC400, 0x88);
    list.Put(0x8411, 0);
    list.Put(focusModes[0], 4);
    return list;
}

} // namespace

// Brings the chip from reset to running: clock, code for the processor, variables, modes, lens and
// then Job::Start. The order matters, since commands can only be waited for once the processor
// runs, and modes need a command to take effect.
void Mt9p111::PowerUp()
{
    CDriver &driver = board.Driver();
    // Writes past the cache. What is sent this way stays unknown to registers, so the first Write
    // sends the lists for the picture in full and runs the commands.
    const auto send = [&](const List &list) { wiring.Write(driver, list); };
    DropSearch(VX_FOCUS_STOPPED);
    // After a reset nothing known about the chip holds any longer. A change that failed earlier
    // needs no care of its own then, so halfWritten is cleared too.
    registers.Invalidate();
    halfWritten = lensRests = false;
    shading = 0;
    regulated.line = 0;

    driver.SendEnableCommand(true);
    oslib::Sleep(30);
    driver.SendEnableCommand(false);
    registers.Write(WordsAt({{pll, 0x0321},
                             {outputDividers, 0x00A0},
                             {pllControl, 0x20F5},
                             {0x0022, 0x0048},
                             {dividers, 0x7CFF},
                             {0x002C, 0},
                             {0x002E, 0},
                             {0x001E, 0x0444},
                             {standbyControl, 0x400C}}));
    // Only the bits in 0xE07F count. Of the value written, 0x4000 has to be gone and 0x2000 has to
    // have appeared; a reading of 0x2F8C would do.
    Require(Await([this] { return (ReadUncached(standbyControl) & 0xE07F) == 0x200C; }, pollMs, 200),
            error::unspecified);
    send(WordsAt({{variableAccess, 0x03E8},
                  {0x301A, 0x0030},
                  {0x316C, 0xB430},
                  {0x31E0, 0x0003},
                  {0x3E2E, 0xF319},
                  {0x316E, 0xC6FB},
                  {0x3EE6, 0xA7C1},
                  {0x301E, 0x001A},
                  {0xDC33, 0x002A},
                  {0x3812, 0x212C}}));
    // The code has to be in place before the next list starts it.
    send(Patch());
    send(WordsAt({{variableAccess, 0x0016}, {0x8016, 0x086C}, {0x8002, 1}})); // starts it
    oslib::Sleep(110);

    send(Contexts());
    // The processor takes this command once it runs.
    WriteUncached(command, static_cast<int>(Job::Refresh), 1);
    // Balance and Tones go through the cache, because later lists write some of the same
    // registers, such as stages, and are compared with it.
    registers.Write(Balance());
    registers.Write(Tones());
    // Differs from the state awaited above only in bit 0x0004. Refresh was written without Run,
    // which would wait for an answer that the processor can't give before it runs.
    WriteUncached(standbyControl, 0x2008);
    registers.WriteWord(0x3C02, 0x0100, 0x0100);
    WriteUncached(0x3C08, static_cast<int>(model.frames.bufferParameter));
    oslib::Sleep(510);

    send(FirstModes());
    Run(Job::TakeModes);
    oslib::Sleep(110);
    send(Lens());
    // Switches the motor on and sends the lens to its position in one write. The standard position
    // 240 becomes 256 - 240 = 16 in the register.
    registers.WriteWord(motor, motorOn | MotorCode(state.module.lensPosition), motorOn | positionBits);
    // Six bytes, eight apart. The last, 0x8437, got a 2 from FirstModes, so this has to come after
    // that list and before Job::Start.
    for (uint16_t address = 0x840F; address <= 0x8437; address += 8) WriteUncached(address, 0, 1);
    registers.Write(regulating, 0, 0x02);
    Run(Job::Start);
    WriteUncached(0x843C, 1, 1);
    WriteUncached(clockControl, 0x0447);
    thermometer.Start(driver);
    send(WordsAt({{0x3076, 0}, {0x3072, 0}, {0x3078, 0}, {0x3074, 0}})); // test data
}

void Mt9p111::PowerDown()
{
    // The search ends first, so that it doesn't ask a chip in standby. The caches may keep their
    // values, as PowerUp empties registers and its commands empty passing.
    DropSearch(VX_FOCUS_STOPPED);
    // The motor is switched off while the chip still works normally.
    registers.WriteWord(motor, 0, motorOn);
    registers.WriteWord(0x0028, 0, 1);
    registers.WriteWord(standbyControl, asksForStandby, asksForStandby);
    // The chip reports standby in another bit than the one that asks for it, so reading back the
    // request would prove nothing.
    Require(Await([this] { return (ReadUncached(standbyControl) & standsBy) != 0; }, pollMs, 5000),
            error::unspecified);
}

} // namespace sensor::mt9p111
