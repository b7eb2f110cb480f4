/*
 * Computes the control word for a serial link between sensor and board and switches that link on
 * and off through the driver's config registers. LvdsLink takes its words while down; PowerUp then
 * synchronises, and PowerDown must come before the next Configure.
 */
#include "device/sensor/lvds.h"
#include "chips/link.h"
#include "oslib/time.h"

using devicedriver::Packet;

namespace sensor {

namespace {

namespace link = chips::link;

constexpr uint32_t pollMs = 10;
constexpr int maxAttempts = 11;

} // namespace

LvdsWords LvdsFormat::Words() const
{
    uint32_t range = 0;
    // The bounds differ by board: a clock of 350 gives range 3 with newerNetwork and 2 otherwise.
    // Clocks outside the table, on either side, get 0.
    if (newerNetwork)
        range = clock < 163 || clock > 400 ? 0 : clock <= 250 ? 1 : clock <= 325 ? 2 : 3;
    else
        range = clock < 126 || clock > 400 ? 0 : clock <= 250 ? 1 : 2;
    const uint32_t depthCode = depth == eightBits ? 0 : depth == VX_BIT_DEPTH_12 ? 2 : 1;
    const uint32_t laneCode = lanes == 4 ? 1 : lanes == 8 ? 2 : 0;
    const uint32_t rateCode = rate == 4 ? 2 : rate == 2 ? 1 : 0;
    return {.control = range << 4 | depthCode << link::depthBit | laneCode << 12 | rateCode << 16};
}

void LvdsLink::Configure(const LvdsWords &words)
{
    Require(state == State::Down, error::unspecified);
    Change(link::control, words.controlMask, words.control);
    Change(link::configuration, words.configurationMask, words.configuration);
}

void LvdsLink::PowerUp()
{
    if (state == State::Up) return;
    bool good = false;
    // Only the error bit, read after settleMs, leads to another attempt. A wait that times out
    // ends in Fail instead.
    for (int attempt = 0; attempt < maxAttempts && !good; attempt++) {
        Change(link::control, link::enable, 0);
        WaitForStatus(link::resetting, false, 1000);
        Change(link::control, 0, link::enable | link::synchronise);
        WaitForStatus(link::synchronised, true, 2000);
        oslib::Sleep(settleMs);
        good = !(driver.ReadConfigRegister(link::status) & link::error);
    }
    Change(link::control, link::synchronise, 0);
    Require(good, error::unspecified);
    WaitForStatus(link::aligned, true, 300);
    // The driver hears of the link only once it is aligned; PowerDown tells it before disabling.
    driver.SetPixelClock(0, Packet::LinkIsUp);
    state = State::Up;
}

void LvdsLink::PowerDown()
{
    if (state == State::Down) return;
    driver.SetPixelClock(0, Packet::LinkGoesDown);
    Change(link::control, link::enable, 0);
    WaitForStatus(link::resetting, false, 1000);
    state = State::Down;
}

void LvdsLink::Change(uint16_t address, uint32_t clear, uint32_t set)
{
    // A mask of all ones keeps nothing, so the register isn't read first.
    const uint32_t kept = ~clear ? driver.ReadConfigRegister(address) & ~clear : 0;
    driver.WriteConfigRegister(address, kept | set);
}

void LvdsLink::WaitForStatus(uint32_t bit, bool set, uint32_t milliseconds)
{
    // The first read comes without a sleep: 300 ms means 30 reads and 29 sleeps.
    for (uint32_t waited = 0; waited < milliseconds; waited += pollMs) {
        if (waited) oslib::Sleep(pollMs);
        const uint32_t status = driver.ReadConfigRegister(link::status);
        if (((status & bit) != 0) != set) continue;
        Require(!(status & link::failure), error::unspecified);
        return;
    }
    Fail(error::unspecified);
}

} // namespace sensor
