// The lens. The chip finds the focus by itself. During a single search, short tasks of the library only look
// now and then whether it has ended.
#include "device/sensor/mt9p111/mt9p111.h"

namespace sensor::mt9p111 {
namespace {

constexpr uint32_t betweenLooks = 35; // ms

} // namespace

int Mt9p111::AskLensPosition()
{
    const int position = otherEnd - static_cast<int>((ReadUncached(motor) & positionBits) >> positionShift);
    return lensPosition = std::clamp(position, offers.lensPosition.min, offers.lensPosition.max);
}

void Mt9p111::MoveLens()
{
    const int position = state.module.lensPosition;
    if (state.module.focusesItself || search || (lensRests && lensPosition == position)) return;
    lensRests = false;
    registers.WriteWord(motor, MotorCode(position), positionBits);
    lensPosition = position;
    lensRests = true;
}

// ---- Settings

// The chip has the weights of all zones as one number, in which the last zone has the highest bits.
List Mt9p111::ZoneList() const
{
    const auto [x, y, width, height] = state.module.window;
    uint64_t weights = 0;
    for (int shift = 0; const uint64_t row : state.module.zones)
        weights |= row << std::exchange(shift, shift + 10);
    List list;
    list.Bytes(focusWindow, {x, y, width, height});
    for (uint32_t address = focusZones + 6; address >= focusZones; address -= 2, weights >>= 16)
        list.Word(address, static_cast<uint16_t>(weights));
    return list;
}

List Mt9p111::FocusModeList(bool continuous)
{
    List list;
    for (const uint32_t address : focusModes) list.Put(address, continuous ? 3 : 5);
    return list;
}

void Mt9p111::SetFocusMode(bool continuous)
{
    const List mode = FocusModeList(continuous);
    if (registers.Holds(mode)) return;
    DropSearch(VX_FOCUS_STOPPED);
    lensRests = false;
    WriteUncached(variableAccess, 0x03E8);
    if (!continuous) WriteUncached(searchTrigger, 0, 1), WriteUncached(searchStatus, 0);
    registers.Write(mode);
    Run(Job::Refresh);
    if (!continuous) return;
    SearchAndWait();
    WriteUncached(searchTrigger, 1, 1);
    AskLensPosition();
}

// Waits for a second at most, as the camera is locked meanwhile.
void Mt9p111::SearchAndWait()
{
    lensRests = false;
    WriteUncached(searchTrigger, 1, 1);
    oslib::Sleep(betweenLooks);
    Await([this] { return ReadUncached(searchTrigger, 1) == 0; }, betweenLooks);
}

// The chip only takes new zones over with a search. Continuous focus begins with a search anyway.
void Mt9p111::UpdateFocus()
{
    if (const List zones = ZoneList(); !registers.Holds(zones)) {
        DropSearch(VX_FOCUS_STOPPED);
        SetFocusMode(false);
        registers.Write(zones);
        Run(Job::Refresh);
        if (!state.module.focusesItself) {
            SearchAndWait();
            WriteUncached(searchTrigger, 0,
                          1); // a search that still runs would take the lens from its position
        }
    }
    SetFocusMode(state.module.focusesItself);
}

// ---- Single searches

void Mt9p111::SearchOnce()
{
    constexpr int maxLooks = 1200;
    Require(IsPowered(), error::standby);
    if (state.module.focusesItself) return WriteUncached(searchTrigger, 1, 1);
    if (search) return;
    lensRests = false;
    WriteUncached(searchStatus, 0);
    WriteUncached(searchTrigger, 1, 1);
    search = std::make_shared<std::monostate>();
    focusState = VX_FOCUS_SEARCHING;
    LookAtSearch(maxLooks);
}

void Mt9p111::LookAtSearch(int looksLeft)
{
    board.Post(betweenLooks, [this, looksLeft, which = std::weak_ptr(search)] {
        if (which.expired()) return;
        bool done = false;
        const auto look = [&] {
            done = ReadUncached(searchStatus) & searchFound;
            state.module.lensPosition = AskLensPosition();
        };
        if (!Attempt(look)) return DropSearch(VX_FOCUS_GIVEN_UP);
        if (done) return DropSearch(VX_FOCUS_FOUND);
        looksLeft > 1 ? LookAtSearch(looksLeft - 1) : DropSearch(VX_FOCUS_TIMED_OUT);
    });
}

int Mt9p111::EndSearch()
{
    DropSearch(VX_FOCUS_STOPPED);
    return state.module.focusesItself && IsPowered() ? AskLensPosition() : state.module.lensPosition;
}

void Mt9p111::DropSearch(uint32_t last)
{
    if (!std::exchange(search, {})) return;
    focusState = last;
    board.OnFocusEnded();
}

} // namespace sensor::mt9p111
