#include "device/capture/triggerinput.h"
#include <bit>

using namespace devicedriver::interface;

namespace {

constexpr uint32_t prescalerFeature = 0x4000;
constexpr uint32_t risingAndFalling = 15, simple = 8; // debounce modes of a board

} // namespace

bool TriggerInput::HasPrescalers() const { return facts.features & prescalerFeature; }

TriggerInput::Prescalers TriggerInput::GetPrescalers() const
{
    Require(HasPrescalers(), error::notSupported);
    return driver.ReadFeature<Prescalers>(prescalerFeature);
}

void TriggerInput::SetPrescalers(const Prescalers &next)
{
    Require(HasPrescalers(), error::notSupported);
    for (const uint32_t value : {next.line, next.frame}) Require(value >= 1 && value <= mostPrescaler);
    driver.WriteFeature(prescalerFeature, next);
    prescalers = next;
}

uint32_t TriggerInput::DebounceModes() const
{
    return facts.IsNetwork() || facts.Interface() == usb3 ? risingAndFalling : simple;
}

void TriggerInput::SetDebounceMode(uint32_t newMode)
{
    Require(newMode == 0 || (std::has_single_bit(newMode) && (newMode & DebounceModes())));
    SendDebounce(newMode, delay);
}

uint32_t TriggerInput::GetDebounceDelay() const
{
    Require(DebounceModes() != simple, error::notSupported);
    return delay;
}

void TriggerInput::SetDebounceDelay(uint32_t newDelay)
{
    Require(DebounceModes() != simple, error::notSupported);
    Require(newDelay >= 1 && newDelay <= mostDebounceDelay);
    SendDebounce(mode, newDelay);
}

void TriggerInput::SendDebounce(uint32_t newMode, uint32_t newDelay)
{
    const auto code = static_cast<uint8_t>(newMode == 4 ? 3 : newMode == 8 ? 4 : newMode);
    const uint32_t nanoseconds = 1000 * newDelay;
    const uint32_t ticks = facts.IsNetwork() ? nanoseconds / 16 : nanoseconds / 20; // of the board's clock
    driver.Send(Packet(0x33).Put(6, code).Put(7, ticks), 11);
    mode = newMode;
    delay = newDelay;
}

void TriggerInput::Restore()
{
    if (mode) SendDebounce(mode, delay);
    if (HasPrescalers()) SetPrescalers(prescalers);
}

bool TriggerInput::CountsTriggers() const
{
    return facts.Interface() == usb2 || facts.Interface() == usb3 || facts.Interface() == talvo;
}

uint32_t TriggerInput::ReadCounter() const
{
    if (!CountsTriggers()) return 0;
    Packet packet(0x10);
    packet.Put(2, uint8_t(1));
    driver.Ask(packet, 3, facts.Interface() == talvo ? 14 : 11);
    return packet.Get<uint32_t>(6);
}

void TriggerInput::ResetCounter()
{
    Require(CountsTriggers(), error::notSupported);
    driver.Send(Packet(0x11), 2);
}
