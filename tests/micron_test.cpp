// The Micron sensors that are rows and nothing else.
#include "core/library.h"
#include "device/device.h"
#include "devicedriver/simulation/camera.h"
#include "driverbetween.h"
#include "sensorcamera.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include <cstring>
#include <future>
#include <random>

using namespace sensor;

namespace {

// Notes the registers that are written.
struct Listener final : DriverBetween {
    using DriverBetween::DriverBetween;
    devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        devicedriver::RegisterBlock block{};
        if (code == static_cast<uint32_t>(devicedriver::Request::SensorRegisters))
            std::memcpy(&block, buffer.data(), sizeof block);
        if (block.length && block.operation == devicedriver::operation::write)
            written.push_back(block.address);
        return DriverBetween::IoControl(code, buffer);
    }
    std::vector<int> written;
};

using List = std::vector<int>;

struct Rig {
    explicit Rig(uint16_t id, uint8_t board = 0x40, std::span<const uint8_t> calibration = {})
        : simulated(std::make_shared<simulation::Camera>(
              simulation::CameraSettings{.sensorId = id, .boardType = board})),
          camera(Calibrated(calibration), {.type = board}), base(camera, id)
    {
        oslib::ScalePauses(0);
        base.SensorInitialize();
    }
    CDriver &Calibrated(std::span<const uint8_t> record)
    {
        if (!record.empty()) driver.WriteMemory(2, 0x1000, std::as_bytes(record));
        return driver;
    }
    List Held(List addresses)
    {
        const bool v403 = base.Chip().Row().type.name == "MT9V403";
        for (int &at : addresses) at = driver.ReadRegister16(v403 ? 0x5C : 0x5D, uint16_t(at));
        return addresses;
    }
    List Written(const auto &change)
    {
        listener->written.clear();
        change();
        return listener->written;
    }

    const std::shared_ptr<simulation::Camera> simulated;
    Listener *const listener = new Listener(simulated->CreateDriver());
    CDriver driver{std::unique_ptr<devicedriver::IDriver>(listener)};
    Camera camera;
    CSensorBase base;
};

constexpr uint16_t v403 = 17, d001 = 8, d131 = 23, m001 = 41, m131 = 21, t001 = 10; // in colour
constexpr uint16_t all[] = {v403, d001, d131, m001, m131, t001, 16, 7, 22, 40, 20, 9, 61, 68};

TEST(Micron, SetsWindowAndLineOfAnArea)
{
    const struct {
        uint16_t id;
        uint32_t binning, subsampling;
        List window; // registers 1 to 5
        int clocks;
        List mode = {}, modeHolds = {};
    } cases[] = {
        {v403, 0, 0, {18, 18, 120, 216, 0}, 671},
        {d001, 0, 0, {22, 32, 99, 201, 19}, 617},
        {d001, 0, 0x009, {32, 56, 198, 802, 19}, 617, {0x1E, 0x20}, {0x204, 0x10}},
        {d131, 0, 0, {32, 62, 100, 202, 302}, 504},
        {d131, 1, 0, {42, 70, 200, 405, 915}, 1117, {0x20}, {0x8000}},
        {d131, 0, 0x408, {102, 86, 800, 809, 302}, 504, {0x20}, {0xB8}},
        {m001, 0, 0x402, {92, 36, 798, 402, 0x60}, 552, {0x1E, 0x20}, {0x620, 0x08}},
        {m131, 0, 0, {18, 34, 102, 202, 0xD8}, 418},
        {m131, 0, 0x009, {28, 60, 202, 813, 0xD8}, 418, {0x20}, {0x24}},
        {t001, 0, 0, {30, 40, 99, 201, 0x16}, 647},
        {t001, 0x21, 0, {40, 54, 198, 604, 0x16}, 1621, {0x22, 0x23}, {0x11, 0x522}},
        {t001, 0x300, 0, {80, 76, 598, 1205, 0x16}, 1947, {0x22, 0x23}, {0x25, 0x35}},
        {t001, 0, 0x240, {70, 77, 498, 1205, 0x16}, 647, {0x22, 0x23}, {4, 5}},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(&one - cases);
        Rig rig(one.id);
        rig.base.SetBinning({one.binning});
        rig.base.SetSubsampling({one.subsampling});
        rig.base.SetAoi(RectOf(8, 10, 200, 100));
        EXPECT_EQ(rig.Held({1, 2, 3, 4, 5}), one.window);
        EXPECT_EQ(rig.Held(one.mode), one.modeHolds);
        EXPECT_NEAR(rig.base.Chip().Exposures().step * 1000 * rig.base.Chip().PixelClock(), one.clocks, 1e-6);
    }
}

TEST(Micron, ChipsDoWhatIsTold)
{
    std::mt19937 random(1);
    const auto below = [&](int limit) { return int(random() % uint32_t(limit)); };
    for (const uint16_t id : all) {
        Rig rig(id, 0x84);
        CSensorBase &base = rig.base;
        for (int round = 0; round < 60 && !HasFailure(); round++) {
            SCOPED_TRACE(testing::Message() << id << ", round " << round);
            const Reductions modes = base.GetSupportedReductions();
            const uint32_t mode = 1u << 2 * below(7) | 2u << 2 * below(7);
            round % 2 ? base.SetBinning({mode & modes.binning})
                      : base.SetSubsampling({mode & modes.subsampling});
            const Size most = base.GetAoiLimits().most;
            const int width = most.width - 4 * below(most.width / 4 - 8),
                      height = most.height - 2 * below(most.height / 2 - 2);
            base.SetAoi(RectOf(below(most.width - width + 1) & ~3, below(most.height - height + 1) & ~1,
                               width, height));
            const Clocks clocks = base.Chip().PixelClocks();
            base.SetPixelClock(clocks.min + uint32_t(below(int(clocks.max - clocks.min + 1))));
            const double rate = base.SetFrameRate(1 + below(200)),
                         exposure = base.SetExposure(below(400) / 10.0);
            const Gains gains{below(101), below(101), below(101), 0};
            base.SetHardwareGain(gains);

            const simulation::Readout chip = rig.simulated->Look();
            EXPECT_NEAR(chip.frameTime * rate, 1, 1e-9);
            EXPECT_NEAR(chip.exposure * 1000 / exposure, 1, 1e-9);
            const Rect &area = base.Chip().Aoi();
            EXPECT_EQ(std::pair(chip.columns.strips[0].size, chip.rows.strips[0].size),
                      std::pair(width, height));
            EXPECT_EQ(std::pair(chip.columns.strips[0].first, chip.rows.strips[0].first),
                      std::pair(area.left * chip.factorX, area.top * chip.factorY));
            const auto factor = [&](int gain, size_t channel) {
                return base.Chip().GainFactors(gain)[channel] / 100.0;
            };
            EXPECT_NEAR(chip.gain * chip.colorGains[0] / (factor(gains.master, 0) * factor(gains.red, 1)), 1,
                        0.07);
        }
    }
}

TEST(Micron, ClocksFollowBoardAndReduction)
{
    const struct {
        uint16_t id;
        uint8_t board;
        uint32_t subsampling, least, most;
    } cases[] = {{v403, 0x60, 0, 5, 22},  {d001, 0x40, 8, 16, 50}, {d001, 0x81, 8, 5, 60},
                 {d131, 0x42, 0, 5, 43},  {d131, 0x80, 0, 3, 60},  {d131, 0x86, 0, 3, 56},
                 {m001, 0x41, 2, 5, 48},  {m001, 0x84, 0, 2, 61},  {m131, 0x8A, 0, 5, 40},
                 {t001, 0x40, 32, 5, 57}, {61, 0x40, 2, 24, 24},   {68, 0x80, 0, 24, 24}};
    for (const auto &[id, board, subsampling, least, most] : cases) {
        Rig rig(id, board);
        rig.base.SetSubsampling({subsampling});
        const Clocks clocks = rig.base.Chip().PixelClocks();
        EXPECT_EQ(std::pair(clocks.min, clocks.max), std::pair(least, most)) << id;
    }
    EXPECT_EQ(CodeOf([] { Rig(d001).base.SetSubsampling({VX_HORIZONTAL_8}); }), error::invalidPixelClock);
    EXPECT_EQ(CodeOf([] { Rig(m001, 0x82); }), error::invalidCameraType);

    Rig rig(m131);
    rig.base.SetPixelClock(40);
    EXPECT_EQ(rig.simulated->clockMHz, 80);
    EXPECT_EQ(rig.Held({0x3F, 0x3B}), (List{0x1720, 0x1C}));

    Rig paged(d131, 0x80);
    paged.base.SetPixelClock(45);
    EXPECT_EQ(paged.Held({0xF0, 0x0A}), (List{0, 1}));
    paged.driver.WriteRegister16(0x5D, 0xF0, 1);
    EXPECT_EQ(paged.Held({0x0A}), List{6});
}

TEST(Micron, CodesItsGains)
{
    const struct {
        uint16_t id;
        Gains gains;
        List codes; // green, blue, red, green
        std::array<uint32_t, 4> highest;
    } cases[] = {
        {v403, {50, 100, 25, 0}, {2, 6, 6, 18}, {100, 900, 900, 900}},
        {16, {50}, {10, 10, 10, 10}, {900, 100, 100, 100}},
        {d001, {50, 52, 53, 100}, {96, 103, 62, 96}, {100, 1200, 1200, 1200}},
        {m001, {0, 52, 53, 100}, {96, 103, 63, 96}, {100, 1300, 1300, 1300}},
        {40, {100}, {575, 575, 575, 575}, {1300, 100, 100, 100}},
        {60, {0}, {12, 12, 12, 12}, {1300, 100, 100, 100}},
        {d131, {40, 100, 0, 15}, {0xA6, 0xB5, 0xFF, 0xA6}, {580, 310, 310, 310}},
        {m131, {100, 1, 2, 3}, {0x1A8, 0x1A9, 0x1A7, 0x1A8}, {427, 310, 310, 310}},
        {t001, {10, 5, 0, 100}, {0xB07, 0xB39, 0xB09, 0xB07}, {1211, 725, 725, 725}},
    };
    for (const auto &[id, gains, codes, highest] : cases) {
        SCOPED_TRACE(id);
        Rig rig(id);
        rig.base.SetHardwareGain(gains);
        EXPECT_EQ(rig.Held({0x2B, 0x2C, 0x2D, 0x2E}), codes);
        EXPECT_EQ(rig.base.Chip().GainFactors(100), highest);
        EXPECT_EQ(rig.base.GetHardwareGains().master, highest[0] > 100 ? gains.master : 0);
    }
}

TEST(Micron, SendsOnlyWhatChangesAndGainsTogether)
{
    for (const uint16_t id : all) {
        Rig rig(id);
        EXPECT_EQ(rig.Written([&] { rig.base.SetExposure(3); }), List{0x09}) << id;
    }
    Rig rig(d001);
    EXPECT_EQ(rig.Written([&] {
        rig.base.SetHardwareGain({0, 52, 0, 100});
    }),
              (List{0x07, 0x2D, 0x2C, 0x07}));
}

TEST(Micron, TestImagesGiveTheBlackLevelBack)
{
    for (const uint16_t id : {d001, d131, m001, m131, t001}) {
        SCOPED_TRACE(id);
        Rig rig(id);
        rig.base.SetBlackLevel(id != m001, 120);
        const simulation::Readout before = rig.simulated->Look();
        EXPECT_GT(before.blackLevel, 0.015);
        for (const auto &[image, level] : {std::pair(1u, 1.0), {2, 0}, {0x10000, 819 / 4095.0}}) {
            if (!(rig.base.GetSupportedTestImages() & image)) continue;
            rig.base.SetSensorTestImage(image, 819);
            EXPECT_EQ(rig.simulated->Look().test, simulation::Readout::Test::Level);
            EXPECT_EQ(rig.simulated->Look().testLevel, level);
            rig.base.SetSensorTestImage(0, 0);
            EXPECT_TRUE(rig.simulated->Look() == before) << image;
        }
    }
    EXPECT_EQ(CodeOf([] { Rig(t001).base.SetBlackLevel(false, 0); }), error::invalidParameter);
}

TEST(Micron, CalibratedBlackLevelFollowsTheGain)
{
    const List offsets{0x4E, 0x60, 0x61, 0x63, 0x64};
    // clang-format off
    uint8_t record[] = {'N', 'F', '1', 0, 8, 0, 0, 0, 0, 0x34, 0x4E, 0, 9,
                        0xA8, 0, 10, 0, 20, 0, 30, 0, 40,  0xA8, 0, 62, 0, 20, 0, 4, 0, 41,
                        0xA8, 0, 51, 0, 0, 0, 0, 0, 0};
    // clang-format on
    Rig rig(40, 0x40, record);
    EXPECT_FALSE(rig.base.IsAutomaticBlackLevel());
    rig.base.SetBlackLevel(false, 60);
    EXPECT_EQ(rig.Held(offsets), (List{9, 42, 40, 50, 60}));
    rig.base.SetHardwareGain({26});
    EXPECT_EQ(rig.Held(offsets), (List{9, 68, 40, 37, 60}));
    rig.base.SetHardwareGain({90});
    EXPECT_EQ(rig.Held(offsets), (List{9, 94, 40, 24, 61}));

    record[4] = 7; // too old
    Rig plain(40, 0x40, record);
    EXPECT_TRUE(plain.base.IsAutomaticBlackLevel());
    plain.base.SetBlackLevel(false, 60);
    EXPECT_EQ(plain.Held(offsets), (List{6, 16, 16, 10, 10}));
}

TEST(Micron, TriggersChangeBlankingAndFlash)
{
    const struct {
        uint16_t id;
        uint8_t board;
        int blank, flashOffset;
    } cases[] = {{v403, 0x40, 0, 0},     {d131, 0x40, 0x7FFF, 926}, {d131, 0x81, 0x7FFF, 1052},
                 {m001, 0x40, 473, 534}, {m131, 0x40, 576, 98},     {t001, 0x40, 3, 406}};
    for (const auto &[id, board, blank, flashOffset] : cases) {
        SCOPED_TRACE(id);
        Rig rig(id, board);
        const List free = rig.Held({0x06, 0x09});
        rig.base.SetTrigger(true);
        EXPECT_EQ(rig.Held({0x06}), List{blank});
        EXPECT_EQ(int(rig.base.Chip().GlobalFlash().offset), flashOffset);
        rig.base.SetTrigger(false);
        EXPECT_EQ(rig.Held({0x06, 0x09}), free);
    }

    Rig rig(t001);
    rig.base.SetTrigger(true);
    EXPECT_EQ(rig.Held({0x09}), List{1539});
    EXPECT_NEAR(rig.base.GetFrameRate(), 24e6 / 2439 / 1570, 1e-9);
    EXPECT_NEAR(rig.base.Chip().GlobalFlash().duration, 6 * 2439 / 24.0, 1);
    const double exposure = rig.base.SetExposure(10);
    rig.base.SetTrigger(false);
    EXPECT_EQ(rig.base.GetExposure(), exposure);
}

// ---- As applications see them

class MicronCamera : public SimulatedCameras {
protected:
    uint32_t Open(uint32_t camera)
    {
        EXPECT_EQ(vx_InitCamera(&camera, nullptr), 0);
        return camera;
    }
    static CDevice &Device(uint32_t handle) { return *CLibrary::Instance().GetDevice(int(handle)); }
};

struct MicronPicture : MicronCamera, testing::WithParamInterface<uint16_t> {};

TEST_P(MicronPicture, HasItsColoursFreeAndTriggered)
{
    const std::string keys = "Picture=white\nPace=free\nSensor=" + std::to_string(GetParam());
    Connect("[Camera1]\n" + keys + "\n[Camera2]\nBoard=0x86\n" + keys + "\n");
    for (const uint32_t number : {1, 2}) {
        const uint32_t handle = Open(number);
        CSensorBase &sensor = Device(handle).Sensor();
        sensor.SetAoi(RectOf(8, 2, 64, 32));
        sensor.SetExposure(1);
        Gains gains = sensor.GetHardwareGains();
        gains.red += 20;
        sensor.SetHardwareGain(gains);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_BGR8_PACKED), 0);
        char *pixels;
        int32_t image;
        ASSERT_EQ(vx_AllocImageMem(handle, 64, 32, 24, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
        for (const uint32_t trigger : {VX_TRIGGER_OFF, VX_TRIGGER_SOFTWARE}) {
            auto *pixel = reinterpret_cast<uint8_t *>(pixels) + 3 * (16 * 64 + 32);
            std::fill_n(pixel, 3, 0);
            ASSERT_EQ(vx_SetExternalTrigger(handle, trigger), 0);
            auto taken = std::async(std::launch::async, vx_FreezeVideo, handle, VX_WAIT);
            while (taken.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready)
                if (trigger) vx_ForceTrigger(handle);
            ASSERT_EQ(taken.get(), 0);
            EXPECT_NEAR(pixel[0], pixel[1], 3);
            EXPECT_GT(pixel[2], pixel[1] * 1.25);
        }
        vx_ExitCamera(handle);
    }
}

INSTANTIATE_TEST_SUITE_P(, MicronPicture, testing::Values(v403, d001, d131, m001, m131, t001));

TEST_F(MicronCamera, FindsListedPixelsInReducedPictures)
{
    const struct {
        int id;
        uint32_t binning, subsampling;
    } cases[] = {{v403, 0, 0}, {d001, 0, 3},  {d131, 3, 0},  {22, 3, 0},     {40, 0, 12}, {m131, 0, 3},
                 {t001, 3, 0}, {t001, 48, 0}, {t001, 12, 0}, {t001, 768, 0}, {9, 768, 0}, {t001, 0, 48}};
    std::string cameras;
    for (const auto &one : cases)
        cameras +=
            "[Camera" + std::to_string(&one - cases + 1) +
            "]\nPicture=flat:100\nPace=free\nHotPixels=400\nSerial=1\nSensor=" + std::to_string(one.id) +
            "\n";
    Connect(cameras);
    for (uint32_t number = 1; const auto &[id, binning, subsampling] : cases) {
        SCOPED_TRACE(number);
        const uint32_t handle = Open(number++);
        CSensorBase &sensor = Device(handle).Sensor();
        sensor.SetBinning({binning});
        sensor.SetSubsampling({subsampling});
        const int width = sensor.GetPicture().area.Width(), height = sensor.GetPicture().area.Height();
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
        char *pixels;
        int32_t image;
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, 8, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
        const auto visible = [&](uint32_t mode) {
            EXPECT_EQ(vx_HotPixel(handle, mode, nullptr, 0), 0);
            EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
            return width * height - int(std::count(pixels, pixels + width * height, 100));
        };
        std::vector<uint16_t> list{0};
        for (const auto &defect :
             simulation::DefectsOf({.sensorId = uint16_t(id), .serial = "1", .hotPixels = 400}))
            list[0]++, list.push_back(defect.x), list.push_back(defect.y);
        ASSERT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_SET, list.data()), 0);
        EXPECT_GT(visible(VX_HOTPIXEL_OFF), 10);
        EXPECT_EQ(visible(VX_HOTPIXEL_BY_CAMERA_LIST), 0);
        vx_ExitCamera(handle);
    }
}

TEST_F(MicronCamera, EachHasItsPeculiarities)
{
    Connect("[Camera1]\nSensor=66\n[Camera2]\nSensor=10\n[Camera3]\nSensor=16\n");
    const uint32_t masterOnly = Open(1), synchronous = Open(2), locked = Open(3);

    EXPECT_EQ(vx_SetHardwareGain(masterOnly, 10, 20, VX_KEEP, VX_KEEP), VX_NOT_SUPPORTED);
    ASSERT_EQ(vx_SetHardwareGain(masterOnly, VX_AUTO_SET_GAIN, VX_KEEP, VX_KEEP, VX_KEEP), 0);
    for (const uint32_t image : {1, 2, 0}) {
        ASSERT_EQ(vx_SetSensorTestImage(masterOnly, image, 0), 0);
        EXPECT_EQ(Device(masterOnly).automatics.GetSettings().brightness.gain, image == 0);
    }

    EXPECT_EQ(vx_SetExternalTrigger(masterOnly, VX_TRIGGER_RISING_SYNC), VX_NOT_SUPPORTED);
    ASSERT_EQ(vx_SetExternalTrigger(synchronous, VX_TRIGGER_RISING_SYNC), 0);
    double exposure = 5;
    EXPECT_EQ(vx_Exposure(synchronous, VX_EXPOSURE_SET, &exposure, sizeof exposure), 101);

    // The reset that unlocks the list doesn't cost the settings.
    uint16_t list[] = {1, 5, 6};
    ASSERT_EQ(vx_SetHardwareGain(locked, 50, VX_KEEP, VX_KEEP, VX_KEEP), 0);
    ASSERT_EQ(vx_SetBadPixelEEPROMList(locked, VX_BAD_PIXELS_SET, list), 0);
    EXPECT_EQ(Device(locked).driver.ReadRegister16(0x5C, 0x2B), 10);
    for (const uint32_t handle : {masterOnly, synchronous, locked}) vx_ExitCamera(handle);
}

} // namespace
