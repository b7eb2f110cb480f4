// The register cache over each transport and the LVDS link, with a simulated camera at the other end.
#include "device/sensor/lvds.h"
#include "device/sensor/registers.h"
#include "devicedriver/simulation/camera.h"
#include "driverbetween.h"
#include <gtest/gtest.h>
#include <utility>

using namespace sensor;
using enum Wiring::Transport;

namespace {

// Checks that the register cache and the LVDS link leave the right values in a simulated camera,
// and that the cache saves requests. Wired places a Counter between the cache and the driver of
// the camera, where it counts the requests and can turn answers into timeouts. Tests write through
// the cache, ask Requests for the cost, and call Invalidate when a read has to come from the chip
// itself.
constexpr uint16_t mt9v022 = 19, imx174 = 538;

struct Traffic {
    int requests = 0;
    int lostAnswers = 0; // so many of the next ones
};

struct Counter : DriverBetween {
    Counter(std::unique_ptr<IDriver> next, Traffic &traffic)
        : DriverBetween(std::move(next)), traffic(traffic)
    {
    }
    devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        traffic.requests++;
        // The request is carried out before its answer is lost, so the chip may hold a value
        // although the caller sees a timeout.
        const auto status = DriverBetween::IoControl(code, buffer);
        return traffic.lostAnswers && traffic.lostAnswers-- ? devicedriver::status::timeout : status;
    }
    Traffic &traffic;
};

std::shared_ptr<simulation::Camera> CameraWith(uint16_t sensorId)
{
    simulation::CameraSettings settings;
    settings.sensorId = sensorId;
    return std::make_shared<simulation::Camera>(settings);
}

struct Wired {
    Wired(uint16_t id, const Wiring &wiring)
        : camera(CameraWith(id)), driver(std::make_unique<Counter>(camera->CreateDriver(), traffic)),
          chip(driver, wiring)
    {
        // Drops what was counted during construction, so that tests begin at zero.
        Requests();
    }
    int Requests() { return std::exchange(traffic.requests, 0); } // since the last question

    // Declared before the driver, whose Counter keeps a reference to it, so that it is built
    // earlier and destroyed later.
    Traffic traffic;
    std::shared_ptr<simulation::Camera> camera;
    CDriver driver;
    RegisterCache chip;
};

TEST(Registers, EveryTransportCarriesItsWidthAndOnlyWhatChanges)
{
    const struct {
        uint16_t id;
        Wiring wiring;
        uint16_t address;
        uint32_t kept; // of 0x89AB1256
        int requests;  // for a list of three
    } cases[] = {
        {imx174, {Message, I2cBus(20, 2, 1)}, 0x310, 0x56, 1},
        {mt9v022, {Message, I2cBus(0x48, 1, 2)}, 0x10, 0x1256, 1}, // one byte of address, like the timers
        {mt9v022, {I2c, I2cBus(0x48, 1, 2)}, 0x10, 0x1256, 3},
        {imx174, {I2c, I2cBus(20, 2, 1)}, 0x310, 0x56, 3},
        {mt9v022, {Board, boardBus}, 0xC00, 0x89AB1256, 1},
    };
    for (const auto &[id, wiring, address, kept, requests] : cases) {
        SCOPED_TRACE(testing::Message() << id << " by transport " << static_cast<int>(wiring.transport));
        Wired wired(id, wiring);
        const auto next = static_cast<uint16_t>(address + 1);
        // The third entry replaces the upper four bits of what the second wrote: 0x12 becomes
        // 0x32.
        const Register list[] = {{address, 0x89AB1256}, {next, 0x12}, {next, 0x30, 0xF0}};
        wired.chip.Write(list);
        EXPECT_EQ(wired.Requests(), requests);
        // Costs no request, even where the register keeps just 0x56 of the value: the comparison
        // must be with what fits.
        wired.chip.Write(address, 0x89AB1256);
        EXPECT_EQ(wired.chip.Read(next), 0x32u);
        EXPECT_EQ(wired.Requests(), 0);

        wired.chip.Invalidate();
        EXPECT_EQ(wired.chip.Read(next), 0x32u);
        // The cache has just been emptied, so the other bits of a wider register must come from
        // the chip: 0x1256 becomes 0x1221.
        wired.chip.Write(address, 0x21, 0xFF); // a part of the wider ones
        wired.chip.Invalidate();
        EXPECT_EQ(wired.chip.Read(address), (kept & ~0xFFu) | 0x21);
        // Reads another address, for 0x310 its low byte 0x10, to show that the write did not land
        // there.
        EXPECT_NE(wired.chip.Read(address & 0xFF00 ? address & 0xFF : 0x20), 0x21u);

        // Only the board's own registers are tried again, twice.
        wired.traffic.lostAnswers = wiring.transport == Board ? 3 : 1;
        // The chip has received 0x44 although the write failed, so the cache may no longer take
        // the old 0x32 as known.
        EXPECT_THROW(wired.chip.Write(next, 0x44), KEMErrorException);
        EXPECT_EQ(wired.traffic.lostAnswers, 0);
        wired.chip.Write(next, 0x32); // the undo must not be skipped
        wired.chip.Invalidate();
        wired.traffic.lostAnswers = wiring.transport == Board ? 2 : 0;
        EXPECT_EQ(wired.chip.Read(next), 0x32u);
    }
}

TEST(Registers, AWordAndItsBytesAreTheSameRegisters)
{
    for (const auto transport : {Message, I2c})
        for (const bool lowByteFirst : {false, true}) {
            Wired wired(imx174, {transport, I2cBus(20, 2, 1), lowByteFirst});
            const uint32_t low = lowByteFirst ? 0x31A : 0x31B;
            wired.chip.WriteWord(0x31A, 0x1256);
            wired.chip.SetBits(low, 0x04, false);
            EXPECT_EQ(wired.chip.Read(0x31A, 2), 0x1252u);
            // One request for the word and one for the byte. The old bits and the read that
            // follows come from the cache.
            EXPECT_EQ(wired.Requests(), 2);
            wired.chip.Invalidate();
            EXPECT_EQ(wired.chip.Read(low), 0x52u);
            EXPECT_EQ(wired.chip.Read(0x31A, 2), 0x1252u);
        }
}

TEST(Registers, UncachedOnesAlwaysReachTheChip)
{
    constexpr uint16_t shutter = 0x0B, shutterInForce = 0xBB;
    constexpr AddressRange uncached[] = {{shutter}, {0xBA, 0xBC}};
    Wired wired(mt9v022, {I2c, I2cBus(0x48, 1, 2), false, uncached});
    // The second 100 changes nothing and must still be sent: each round costs one write and one
    // read.
    for (const uint32_t lines : {100, 100, 300}) {
        wired.chip.Write(shutter, lines);
        EXPECT_EQ(wired.chip.Read(shutterInForce), lines);
        EXPECT_EQ(wired.Requests(), 2);
    }
}

TEST(LvdsLink, AFamilyReplacesItsOwnBitsOfBothWords)
{
    constexpr uint16_t control = 0x123, configuration = 0x126;
    Wired wired(imx174, {Board, boardBus});
    wired.driver.WriteConfigRegister(control, 0xFFFFFFFF);
    wired.driver.WriteConfigRegister(configuration, 1280 << 16 | 0x1F);
    LvdsLink link(wired.driver);
    link.PowerDown();
    // Each value is followed by the mask of the bits it replaces. The others survive: 0xFFE00000
    // in the first word, and 0x10 in the second, which makes 4 into 0x14.
    link.Configure({0x2110, 0x1FFFFF, 640 << 16 | 4, 0xFFFF000F}); // a narrower line
    EXPECT_EQ(wired.driver.ReadConfigRegister(control), 0xFFE02110);
    EXPECT_EQ(wired.driver.ReadConfigRegister(configuration), 640u << 16 | 0x14);
}

} // namespace
