// Three kinds of controllers switch the voltages of a CMOSIS sensor: two port expanders and a latch.
#include "device/sensor/cmosis/cmosis.h"
#include "oslib/time.h"

namespace sensor::cmosis {
namespace {

constexpr Wiring expander{Wiring::Transport::I2c, I2cBus(expanderDevice, 1, 1)};
constexpr Wiring latch{Wiring::Transport::I2c, I2cBus(0x24, 0, 1)};

} // namespace

// Finds the kind. A port expander shows how it is wired while all its lines are inputs.
Supply::Supply(CDriver &driver) : driver(driver)
{
    uint32_t before = 0, wired = 0;
    if (!Attempt([&] { before = expander.Read(driver, directions); })) {
        if (Attempt([&] { latch.Read(driver, 0); })) kind = Kind::latch;
        return;
    }
    Write(directions, 0xFF);
    wired = expander.Read(driver, inputs);
    Write(directions, before);
    kind = wired == wiredForOneLine     ? Kind::oneLine
           : wired == wiredForFourLines ? Kind::fourLines
                                        : Kind::none;
}

void Supply::Write(uint16_t address, uint32_t value) const
{
    (kind == Kind::latch ? latch : expander).Write(driver, address, value);
}

void Supply::SwitchOff() const
{
    if (kind == Kind::none) return;
    if (kind == Kind::latch) return Write(outputs, 0xFF);
    for (const uint16_t address : {outputs, directions}) Write(address, kind == Kind::oneLine ? 0xF7 : 0xF0);
}

void Supply::SwitchOn() const
{
    constexpr struct {
        uint8_t fourLines, latch, pauseMs;
    } steps[] = {{0xF2, 0xFB, 30}, {0xF3, 0xF9, 30}, {0xF7, 0xF8, 110}, {0xFF, 0xF0, 30}};
    if (kind != Kind::fourLines && kind != Kind::latch) return;
    for (const auto &step : steps) {
        Write(outputs, kind == Kind::latch ? step.latch : step.fourLines);
        oslib::Sleep(step.pauseMs);
    }
}

void Supply::Release() const
{
    if (kind != Kind::oneLine) return;
    Write(outputs, 0xFF);
    Write(directions, 0xF7);
    oslib::Sleep(20);
}

} // namespace sensor::cmosis
