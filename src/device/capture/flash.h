// The flash of a camera: when it begins, how long it lasts, and what its outputs do.
#pragma once
#include "device/capture/control.h"
#include "device/capture/facts.h"

class FlashOutput {
public:
    // In µs. The flash begins after the sum of its delay and the sensor's offset, counted from the trigger,
    // or from the start of a frame without trigger. So the delay may be negative.
    struct Times {
        int32_t delay = 0;
        uint32_t duration = 0;
        bool operator==(const Times &) const = default;
    };
    static constexpr uint32_t minDuration = 40; // µs

    FlashOutput(CapEng::CaptureControl &control, const CaptureFacts &facts) : control(control), facts(facts)
    {
    }

    uint32_t MinDelay() const { return facts.earlyFlash ? 1 : 40; } // after the trigger
    Times GetTimes() const { return GetSettings().times; }
    // A flash that would come too early begins with the trigger. Both 0: no times of its own.
    void SetTimes(const Times &times, uint32_t offset);

    // What the outputs do, and the lines that carry the flash besides its own output.
    static uint32_t ModeOf(uint32_t function, uint32_t lines)
    {
        return function | lines * VX_FLASH_ON_LINE_1;
    }
    uint32_t GetMode() const { return GetSettings().mode; }
    void SetMode(uint32_t mode);
    void FitTrigger(); // chooses between the functions for triggered frames and for free ones

    // Apply takes any mode, even one that doesn't fit the trigger: that may change at any time.
    struct Settings {
        uint32_t mode = VX_FLASH_OFF;
        Times times;
        uint32_t offset = 0; // the sensor's, when the times were set
        uint32_t option = 0; // 0 or 1; kept for the application
        bool operator==(const Settings &) const = default;

        uint32_t Function() const { return mode & VX_FLASH_FUNCTION_MASK; }
        uint32_t Lines() const { return mode / VX_FLASH_ON_LINE_1; }
        void SetLines(uint32_t lines) { mode = ModeOf(Function(), lines); }
    };
    Settings GetSettings() const;
    void Apply(const Settings &next);
    devicedriver::IoRecord GetRecord() const { return control.Configuration().io; } // as the driver has it

    std::function<void()> onChange; // called by Apply, which fails if this does

private:
    CapEng::CaptureControl &control;
    const CaptureFacts &facts;
    uint32_t option = 0;
};
