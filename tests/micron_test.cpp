// What a row of the Micron family can say, beyond that of the MT9V022.
#include "device/sensor/micron/micron.h"
#include "devicedriver/simulation/camera.h"
#include "driverbetween.h"
#include "oslib/time.h"
#include "sensorcamera.h"
#include <cstring>
#include <gtest/gtest.h>

using namespace sensor;
using namespace sensor::micron;

namespace {

// A rolling shutter with colour gains of its own, which skips pixels. The simulated MT9V022 keeps its
// registers.
constexpr formats::SensorType type{"sister", "001", 1280, 1024, 520, {}, {19}};
constexpr Reading columns[] = {{Reading::plain, 1, {0, 0}, 20, 1},
                               {Reading::skipped, 2, {0, 0x08}, 20, 2},
                               {Reading::skipped, 4, {0x04, 0}, 20, 2}};
constexpr Reading rows[] = {{Reading::plain, 1, {0, 0}, 12, -1}, {Reading::skipped, 2, {0, 0x10}, 12, -2}};
constexpr BoardClocks clocks[] = {{0x60, 0x60, 5, 4, 36, 7, 48, 24}};
constexpr GainRun gains[] = {{0, 1, 10, 62}, {53, 6, 96, 103}};
constexpr MicronModel sister{
    .common = {.type = type, .globalShutter = false},
    .bus = 0x48,
    .start = {},
    .hold = {0x07, 0x0001},
    .columns = {0x02, 0x04, {{{0x1E, 0x14}, {0x20, 0x08}}}, columns},
    .rows = {0x01, 0x03, {{{0x1E, 0x28}, {0x20, 0x10}}}, rows},
    .clocks = clocks,
    .frameRate = 10,
    .line =
        [](const Share &picture, bool) {
            return Line{picture.aoi.Width() + 322, 0x60};
        },
    .beside = 1,
    .blank = {.least = 48, .most = 2047},
    .shutter = {.triggeredMore = 3, .rounding = LineTiming::nearest},
    .flashOffset = {8},
    .gains = {gains,
              [](int code) { return (code < 64 ? code / 8.0 : code - 88) * 0.8; },
              0x35,
              {0x2D, 0x2B, 0x2E, 0x2C}},
};

// Notes the registers that are written, and fails one of the writes.
struct Listener final : DriverBetween {
    using DriverBetween::DriverBetween;
    devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        devicedriver::RegisterBlock block{};
        if (code == static_cast<uint32_t>(devicedriver::Request::SensorRegisters))
            std::memcpy(&block, buffer.data(), sizeof block);
        if (block.length && block.operation == devicedriver::operation::write) {
            if (failAt && --failAt == 0) return devicedriver::status::ioError;
            written.push_back(block.address);
        }
        return DriverBetween::IoControl(code, buffer);
    }
    std::vector<int> written;
    int failAt = 0;
};

class MicronRow : public testing::Test, Layer {
protected:
    MicronRow()
    {
        oslib::ScalePauses(0);
        chip.Attach(*this);
        chip.Restart();
        listener->written.clear();
    }
    void Divide(sensor::Setup &settings, Share &share) override
    {
        share = {settings.binning, settings.subsampling, settings.area};
    }
    void Follow(bool) override {}
    int Held(uint8_t address) { return driver.ReadRegister16(0x48, address); }

    const std::shared_ptr<simulation::Camera> simulated =
        std::make_shared<simulation::Camera>(simulation::CameraSettings());
    Listener *const listener = new Listener(simulated->CreateDriver());
    CDriver driver{std::unique_ptr<devicedriver::IDriver>(listener)};
    Camera camera{driver, {.type = 0x60}};
    MicronSensor chip{sister, 19, camera};
};

TEST_F(MicronRow, GivesWindowAndClocksOfAReduction)
{
    EXPECT_EQ(chip.SupportedReductions().subsampling, 0xBu);
    EXPECT_EQ(chip.PixelClocks().max, 43u);
    chip.Edit(
        [](sensor::Setup &next) {
            next.subsampling = ModeWord::Of(4, 2), next.area = RectOf(8, 10, 200, 100);
        },
        Frames::Stop);
    EXPECT_EQ((std::array{Held(1), Held(2), Held(3), Held(4), Held(0x1E), Held(0x20)}),
              (std::array{32, 52, 198, 802, 0x04, 0x10}));
    EXPECT_EQ(chip.PixelClocks().min, 16u);
    EXPECT_EQ(chip.PixelClocks().max, 48u);
}

TEST_F(MicronRow, HoldsGainsBackUntilAllAreWrittenAlsoAfterAFailure)
{
    const auto amplify = [this] {
        chip.Edit([](sensor::Setup &next) { next.gains = {0, 52, 0, 100}; }, Frames::GoOn);
    };
    for (int at = 1; at <= 4; at++) {
        listener->failAt = at;
        EXPECT_THROW(amplify(), KEMErrorException);
        EXPECT_EQ((std::array{Held(0x07) & 1, Held(0x2D), Held(0x2C)}), (std::array{0, 10, 10})) << at;
    }
    listener->written.clear();
    amplify();
    EXPECT_EQ(listener->written, (std::vector{0x07, 0x2D, 0x2C, 0x07}));
    EXPECT_EQ((std::array{Held(0x2D), Held(0x2C)}), (std::array{62, 103}));
    EXPECT_EQ(chip.GainFactors(53), (std::array{100u, 640u, 640u, 640u}));
}

TEST_F(MicronRow, TimesExposureAndFlashInLines)
{
    constexpr double line = 1602 / 24.0; // µs
    chip.Edit([](sensor::Setup &next) { next.exposure = 1099.6 * line / 1000; }, Frames::GoOn);
    EXPECT_EQ(listener->written, std::vector{0x09});
    EXPECT_EQ(Held(0x09), 1100);
    EXPECT_NEAR(chip.GlobalFlash().duration, (1100 - 1024) * line, 1);
    EXPECT_NEAR(chip.GlobalFlash().delay, 1e6 / chip.FrameRate() - 77 * line, 1);

    chip.Edit([](sensor::Setup &next) { next.triggered = true; }, Frames::Stop);
    EXPECT_EQ(Held(0x09), 1027);
    EXPECT_NEAR(chip.GlobalFlash().offset, 8 * line, 1);
    EXPECT_NEAR(chip.GlobalFlash().duration, 6 * line, 1);
}

} // namespace
