/*
 * Filters the signals at a trigger input by debouncing and prescalers, and reads or clears the
 * board's count of triggers. Each setter copies the present settings with one value replaced and
 * hands them to Apply, which checks them, writes them and only then keeps them. So the settings
 * member holds what was last written without failure. Which modes, units and packets apply follows
 * from the facts about the board.
 */
#include "device/capture/triggerinput.h"
#include <bit>

using namespace devicedriver::interface;

namespace {

// 15 holds the bits 1, 2, 4 and 8, so mode 8 belongs to both sets.
constexpr uint32_t risingAndFalling = 15, simple = 8; // sets of debounce modes, one bit each

} // namespace

bool TriggerInput::HasPrescalers() const { return facts.abilities & devicedriver::ability::prescalers; }

TriggerInput::Prescalers TriggerInput::GetPrescalers() const
{
    Require(HasPrescalers(), error::notSupported);
    // Asks the board, whereas GetSettings returns what was last applied.
    return driver.ReadAbility<Prescalers>(devicedriver::ability::prescalers);
}

void TriggerInput::SetPrescalers(const Prescalers &next)
{
    Require(HasPrescalers(), error::notSupported);
    Apply({settings.debounceMode, settings.debounceDelay, next});
}

uint32_t TriggerInput::DebounceModes() const
{
    if (!facts.debounce) return 0;
    return facts.IsNetwork() || facts.Interface() == usb3 ? risingAndFalling : simple;
}

uint32_t TriggerInput::TakenDebounceModes() const
{
    return facts.debounce && facts.IsBehindSdk() ? risingAndFalling : DebounceModes();
}

void TriggerInput::SetDebounceMode(uint32_t mode)
{
    Apply({mode, settings.debounceDelay, settings.prescalers});
}

uint32_t TriggerInput::GetDebounceDelay() const
{
    // Where only the simple mode is taken, the delay can be neither read nor set, though Check
    // still wants the stored one in range.
    Require(TakenDebounceModes() == risingAndFalling, error::notSupported);
    return settings.debounceDelay;
}

void TriggerInput::SetDebounceDelay(uint32_t delay)
{
    Require(TakenDebounceModes() == risingAndFalling, error::notSupported);
    Apply({settings.debounceMode, delay, settings.prescalers});
}

void TriggerInput::Apply(const Settings &next)
{
    Check(next);
    // A board starts without debouncing, and hears of it only when it is wanted.
    const bool debounce = next.debounceMode || settings.debounceMode;
    // Both writes share the flag: if switching on from 0 fails, the undo still sends mode 0 to a
    // board that may have heard the new one.
    ChangeOrUndo([&] { Write(next, debounce); }, [&] { Write(settings, debounce); });
    settings = next;
}

void TriggerInput::Check(const Settings &next) const
{
    const uint32_t mode = next.debounceMode;
    // One bit at most, and one that is taken: 8 passes with either set, 3 has two bits, 16 lies
    // outside both.
    Require(mode == 0 || (std::has_single_bit(mode) && (mode & TakenDebounceModes())));
    Require(next.debounceDelay >= 1 && next.debounceDelay <= maxDebounceDelay);
    Require(next.prescalers == Prescalers() || HasPrescalers(), error::notSupported);
    for (const uint32_t value : {next.prescalers.line, next.prescalers.frame})
        Require(value >= 1 && value <= maxPrescaler);
}

void TriggerInput::Write(const Settings &next, bool debounce)
{
    const uint32_t mode = next.debounceMode, nanoseconds = 1000 * next.debounceDelay;
    // The packet wants the bit's position, counted from 1: mode 1 gives 1, mode 8 gives 4, off
    // gives 0.
    const auto code = static_cast<uint8_t>(std::bit_width(mode));
    // A delay of 10 µs is 10000 ns: 10000 ticks behind the SDK, 625 on the network, 200 elsewhere.
    const uint32_t tick = facts.IsBehindSdk() ? 1 : facts.IsNetwork() ? 16 : 50; // ns
    // Cameras behind the SDK look only at the time: 0 turns debouncing off.
    const uint32_t ticks = facts.IsBehindSdk() && !mode ? 0 : nanoseconds / tick;
    if (debounce) driver.Send(Packet(Packet::SetDebounce).Put(6, code).Put(7, ticks), 11);
    if (HasPrescalers()) driver.WriteAbility(devicedriver::ability::prescalers, next.prescalers);
}

bool TriggerInput::CountsTriggers() const
{
    return facts.Interface() == usb2 || facts.Interface() == usb3 || facts.IsBehindSdk();
}

uint32_t TriggerInput::ReadCounter() const
{
    // Reading gives 0 where nothing is counted, while ResetCounter fails there.
    if (!CountsTriggers()) return 0;
    Packet packet(Packet::CountTriggers);
    packet.Put(2, uint8_t(1));
    driver.Ask(packet, 3, facts.IsBehindSdk() ? 14 : 11);
    return packet.Get<uint32_t>(6);
}

void TriggerInput::ResetCounter()
{
    Require(CountsTriggers(), error::notSupported);
    driver.Send(Packet(Packet::ResetTriggers), 2);
}
