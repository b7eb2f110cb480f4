// A camera's I/O lines, its PWM generator and its LED. Masks have one bit a line, the lowest for line 1.
// Which outputs carry the flash is a setting of capture; CDevice keeps it in step with the lines' uses.
#pragma once
#include "devicedriver/cdriver.h"
#include "vexo.h"
#include <array>
#include <functional>
#include <optional>

struct LineFacts {
    uint32_t all = 0, inputs = 0, outputs = 0; // the lines that there are, and what they can be
    bool levels = false;                       // the board reports the levels of its lines, and takes them
    uint32_t pwmTick = 0;                      // ns; 0: there is no generator
    enum class Led { None, Plain, WithStates } led = Led::None;
    // Least, most and step of a generator that takes frequency and duty cycle as they are.
    std::optional<std::array<VxPwm, 3>> ownPwm = {};
};

class Lines {
public:
    enum PwmLimit { min, max, step };
    static constexpr std::array<VxPwm, 3> usualPwm{{{1, 0}, {10'000, 1}, {0.01, 0.01}}};

    explicit Lines(CDriver &driver) : driver(driver) {}
    void SetUp(const LineFacts &facts); // all that can be inputs become inputs
    const LineFacts &Facts() const { return facts; }
    VxPwm GetPwmLimit(PwmLimit limit) const { return facts.ownPwm.value_or(usualPwm)[limit]; }

    // Called after the directions were written: some cameras then forget which outputs carry the flash.
    std::function<void()> afterDirections;

    struct Settings {
        uint32_t outputs = 0;  // of any use; the others are inputs
        uint32_t pwmLines = 0; // outputs that carry the PWM signal, and VX_PWM_ON_FLASH_OUTPUT
        uint32_t levels = 0;   // of the lines while they are plain outputs
        double frequency = usualPwm[min].frequency, dutyCycle = 0;
        bool led = false; // a plain LED is on; one with states is disabled
        bool blinks = false;
        bool operator==(const Settings &) const = default;

        void SetUse(uint32_t lines, uint32_t use); // VX_LINE_...
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(const Settings &next);

    uint32_t ReadLevels(Packet::Group group = Packet::Lines);
    void SetLevels(uint32_t levels); // with one packet, for applications that time them
    VxPwm GetPwm() const;            // as the generator's ticks make it

    uint32_t GetLed(); // VX_LED_...
    void SetLed(uint32_t state);
    // A plain LED, without a check whether the camera has one.
    bool ReadPlainLed();
    void SetPlainLed(uint32_t state); // off, on or VX_LED_TOGGLE

private:
    struct Ticks {
        uint32_t period, high;
    };
    Ticks TicksOf(const Settings &of) const;
    void Write(const Settings &next, const Settings &before);
    void WriteLevels(uint32_t levels, uint32_t before);
    void WritePwm(const Settings &next);
    uint32_t Read(Packet::Group group, uint8_t mask);
    void Write(Packet::Group group, uint32_t mask, uint32_t levels);

    CDriver &driver;
    LineFacts facts;
    Settings settings;
};
