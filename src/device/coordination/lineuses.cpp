// A line has one use: input, output, flash or PWM. Two parts know of it, and change together.
#include "device/device.h"

uint32_t CDevice::GetLinesOfUse(uint32_t use) const
{
    const Lines::Settings &now = lines.GetSettings();
    const uint32_t flash = capture.flash.GetSettings().Lines();
    switch (use) {
    case VX_LINE_INPUT:
        return lines.Facts().all & ~now.outputs;
    case VX_LINE_FLASH:
        return flash;
    case VX_LINE_PWM:
        return now.pwmLines;
    }
    return now.outputs & ~flash & ~now.pwmLines;
}

void CDevice::Settings::SetLineUse(uint32_t which, uint32_t use)
{
    lines.SetUse(which, use);
    flash.SetLines(use == VX_LINE_FLASH ? flash.Lines() | which : flash.Lines() & ~which);
}

// The lines on which partial readout and exposure windows wait.
uint32_t CDevice::Settings::AwaitedLines() const
{
    const double windows = sensor[sensor::Prop::WindowMode]; // mode 2 waits for line 1, mode 3 for line 2
    return sensor.partial.IoLines() | (windows == 2 ? 1 : windows == 3 ? 2 : 0);
}

// If a line has several uses, the sensor's inputs go first, then the flash.
void CDevice::Settings::ResolveLineUses()
{
    SetLineUse(flash.Lines(), VX_LINE_FLASH);
    SetLineUse(AwaitedLines(), VX_LINE_INPUT);
}

void CDevice::ChangeLines(const std::function<void(Settings &)> &change)
{
    Settings next = GetSettings();
    change(next);
    Require(!(next.lines.outputs & next.AwaitedLines()), error::notSupported);
    Change([&] { Write(next, Parts::Changed); });
}
