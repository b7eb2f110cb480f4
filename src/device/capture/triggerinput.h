// What a camera's board does with the signal at its trigger input, before it starts a frame.
#pragma once
#include "device/capture/facts.h"
#include "devicedriver/cdriver.h"

// Functions fail with notSupported if the board lacks what they need.
class TriggerInput {
public:
    static constexpr uint32_t maxPrescaler = 64, maxDebounceDelay = 16'000;

    TriggerInput(CDriver &driver, const CaptureFacts &facts) : driver(driver), facts(facts) {}

    // With a prescaler of n, only every n-th signal counts.
    struct Prescalers {
        uint32_t line = 1, frame = 1; // as the driver's record has them
        bool operator==(const Prescalers &) const = default;
    };
    bool HasPrescalers() const;
    Prescalers GetPrescalers() const;
    void SetPrescalers(const Prescalers &next);

    // Debouncing: signals that follow too soon don't count. A mode is one bit, 0 is off.
    uint32_t DebounceModes() const;
    uint32_t GetDebounceMode() const { return settings.debounceMode; }
    void SetDebounceMode(uint32_t mode);
    uint32_t GetDebounceDelay() const; // µs
    void SetDebounceDelay(uint32_t delay);

    struct Settings {
        uint32_t debounceMode = 0, debounceDelay = 1;
        Prescalers prescalers;
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    // Writes all settings, even those that haven't changed: the board may have lost its power.
    void Apply(const Settings &next);

    uint32_t ReadCounter() const; // of triggers
    void ResetCounter();

private:
    uint32_t TakenDebounceModes() const; // cameras behind the SDK take more than they report
    bool CountsTriggers() const;
    void Check(const Settings &next) const;
    void Write(const Settings &next, bool debounce);

    CDriver &driver;
    const CaptureFacts &facts;
    Settings settings;
};
