/*
 * Sets and reads a camera's I/O lines, PWM generator and LED, as far as the facts given to SetUp
 * say that it has them. Apply checks a whole set of settings, writes it step by step and has a way
 * back if a step fails. SetLevels and the LED setters send single packets. They record in the
 * shared settings what a later Apply has to compare with or restore, so SetUp has to come first.
 */
#include "device/lines.h"

using Led = LineFacts::Led;

namespace {

constexpr uint8_t plainLed = 0x80;                             // in Packet::TriggerAndFlash
enum : uint8_t { disabled = 1, blinking = 2, blinksOnce = 4 }; // an LED with states

// A camera may refuse a step that it doesn't support, as long as that step changes nothing.
void TakeStep(bool changes, const auto &step)
{
    const KEM_RETURN_CODE code = CodeOf(step);
    // Errors other than notSupported count even when the step changes nothing.
    Require(code == error::none || (code == error::notSupported && !changes), code);
}

} // namespace

void Lines::SetUp(const LineFacts &given)
{
    facts = given;
    const auto [frequency, dutyCycle] = GetPwmLimit(min);
    // Outputs 0110 and inputs 0011 give 0100. This is stored before Apply, so that the directions
    // count as unchanged and a camera that can't set them is still accepted.
    settings.outputs = facts.outputs & ~facts.inputs; // what can't be an input stays an output
    Apply({.outputs = settings.outputs, .frequency = frequency, .dutyCycle = dutyCycle});
}

void Lines::Settings::SetUse(uint32_t lines, uint32_t use)
{
    const uint32_t directed = lines & ~VX_PWM_ON_FLASH_OUTPUT; // the flash output has no direction to set
    outputs = use == VX_LINE_INPUT ? outputs & ~directed : outputs | directed;
    // Each use other than PWM takes the lines out of the PWM mask, the flash output included.
    pwmLines = use == VX_LINE_PWM ? pwmLines | lines : pwmLines & ~lines;
}

void Lines::Apply(const Settings &next)
{
    const uint32_t onlyOutputs = facts.outputs & ~facts.inputs;
    // Output and level bits are allowed just for lines that can be outputs, and a line that can't
    // be an input has to stay an output.
    Require(!((next.outputs | next.levels) & ~facts.outputs) && !(onlyOutputs & ~next.outputs));
    Require(!(next.pwmLines & ~(next.outputs | VX_PWM_ON_FLASH_OUTPUT)));
    Require(!next.pwmLines || facts.pwmTick, error::notSupported);
    const VxPwm minPwm = GetPwmLimit(min), maxPwm = GetPwmLimit(max);
    Require(next.frequency >= minPwm.frequency && next.frequency <= maxPwm.frequency);
    Require(next.dutyCycle >= minPwm.duty_cycle && next.dutyCycle <= maxPwm.duty_cycle);
    // The way back swaps the arguments: the old settings are written, and the new ones count as
    // those before. settings still holds the old ones meanwhile.
    ChangeOrUndo([&] { Write(next, settings); }, [&] { Write(settings, next); });
    settings = next;
}

// Writes the directions last, so that a new output never shows an old level.
void Lines::Write(const Settings &next, const Settings &before)
{
    if (facts.led == Led::Plain) Write(Packet::TriggerAndFlash, plainLed, next.led ? plainLed : 0);
    if (facts.led == Led::WithStates)
        Write(Packet::LedStates, disabled | blinking,
              (next.led ? disabled : 0) | (next.blinks ? blinking : 0));
    if (facts.pwmTick && !facts.ownPwm) WritePwm(next);
    if (facts.levels && facts.outputs)
        TakeStep(next.levels != before.levels, [&] { WriteLevels(next.levels, before.levels); });
    if (facts.all)
        TakeStep(next.outputs != before.outputs, [&] {
            driver.Send(Packet(Packet::SetDirections)
                            .Put(2, Packet::Lines)
                            .Put(3, static_cast<uint8_t>(next.outputs)),
                        6);
        });
    // The packet is also needed when the last PWM line goes, to tell the generator that it no
    // longer runs.
    if (facts.ownPwm && (next.pwmLines || before.pwmLines)) WritePwm(next);
    if (afterDirections) afterDirections();
}

void Lines::WritePwm(const Settings &next)
{
    constexpr uint8_t asTheyAre = 1;
    const uint32_t runs = next.pwmLines != 0;
    Packet packet(Packet::Pwm);
    if (facts.ownPwm) {
        packet.Put(2, asTheyAre).Put(6, next.frequency).Put(14, next.dutyCycle);
        // Two doubles at 6 and 14 and two 32-bit words at 22 and 26 end at byte 30.
        return driver.Send(packet.Put(22, next.pwmLines).Put(26, runs), 30);
    }
    const auto [period, high] = TicksOf(next);
    driver.Send(packet.Put(6, period).Put(10, high).Put(14, runs).Put(18, next.pwmLines), 22);
}

// ---- Levels

uint32_t Lines::Read(Packet::Group group, uint8_t mask)
{
    Packet packet(Packet::GetLevels);
    driver.Ask(packet.Put(2, group).Put(3, mask), 8, 8);
    return packet.Get<uint32_t>(4);
}

void Lines::Write(Packet::Group group, uint32_t mask, uint32_t levels)
{
    Packet packet(Packet::SetLevels);
    driver.Send(packet.Put(2, group).Put(3, static_cast<uint8_t>(mask)).Put(4, static_cast<uint8_t>(levels)),
                6);
}

// If the camera can't set the level of every output, only the lines that change are written.
void Lines::WriteLevels(uint32_t levels, uint32_t before)
{
    const KEM_RETURN_CODE code = CodeOf([&] { Write(Packet::Lines, facts.outputs, levels); });
    // From 0110 to 0011 the mask is 0101. If nothing changes, notSupported is passed on, and
    // during Apply TakeStep accepts it.
    if (code == error::notSupported && levels != before) return Write(Packet::Lines, levels ^ before, levels);
    Require(code == error::none, code);
}

uint32_t Lines::ReadLevels(Packet::Group group)
{
    Require(facts.levels, error::unspecified);
    return group == Packet::Lines ? Read(group, 0xFF) & facts.all : Read(group, 0x07);
}

void Lines::SetLevels(uint32_t levels)
{
    Require(facts.levels && facts.outputs, error::unspecified);
    // Bits of lines that can't be outputs are dropped here, whereas Apply refuses them.
    levels &= facts.outputs;
    WriteLevels(levels, settings.levels);
    // Stored after the write, since the next call takes its changed lines from the difference.
    settings.levels = levels;
}

// ---- PWM

Lines::Ticks Lines::TicksOf(const Settings &of) const
{
    const double period = 1e9 / of.frequency / facts.pwmTick;
    // At 1000 Hz and 30 ns a tick the period is 33333.3 ticks, rounded to 33333, and a duty cycle
    // of 0.25 makes 8333 of them high. GetPwm then reports about 1000.01 Hz.
    return {static_cast<uint32_t>(period + 0.5), static_cast<uint32_t>(period * of.dutyCycle + 0.5)};
}

VxPwm Lines::GetPwm() const
{
    if (facts.ownPwm) return {settings.frequency, settings.dutyCycle};
    const auto [period, high] = TicksOf(settings);
    return {1e9 / period / facts.pwmTick, double(high) / period};
}

// ---- The LED

bool Lines::ReadPlainLed() { return Read(Packet::TriggerAndFlash, plainLed) >> 31; }

void Lines::SetPlainLed(uint32_t state)
{
    const bool toggles = state == VX_LED_TOGGLE, on = state & 1;
    if (toggles) {
        // A toggle that arrives twice would cancel itself.
        const SentOnce once;
        Write(Packet::LedToggle, plainLed, 0);
    } else {
        Write(Packet::TriggerAndFlash, plainLed, on ? plainLed : 0);
    }
    // With an LED with states, settings.led means disabled, so it must not change here.
    if (facts.led == Led::Plain) settings.led = toggles ? !settings.led : on;
}

uint32_t Lines::GetLed()
{
    Require(facts.led != Led::None, error::notSupported);
    if (facts.led == Led::Plain) return ReadPlainLed();
    return Read(Packet::LedStates, 0xFF) & disabled ? VX_LED_DISABLED : VX_LED_ENABLED;
}

void Lines::SetLed(uint32_t state)
{
    Require(state <= VX_LED_BLINK_ONCE);
    // States below VX_LED_ENABLED belong to a plain LED, the others to one with states.
    Require(facts.led == (state < VX_LED_ENABLED ? Led::Plain : Led::WithStates), error::notSupported);
    if (facts.led == Led::Plain) return SetPlainLed(state);
    constexpr struct {
        uint8_t mask, levels;
    } states[] = {
        {disabled, 0}, {disabled, disabled}, {blinking, blinking}, {blinking, 0}, {blinksOnce, blinksOnce}};
    // The table has to keep the order of the VX_LED_ values from VX_LED_ENABLED on.
    const auto [mask, levels] = states[state - VX_LED_ENABLED];
    Write(Packet::LedStates, mask, levels);
    // A single blink matches neither mask, so it isn't stored and Apply won't repeat it.
    if (mask == disabled) settings.led = levels;
    if (mask == blinking) settings.blinks = levels;
}
