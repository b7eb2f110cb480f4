// The flash as applications set it, and as the camera's driver gets it.
#include "device/device.h"
#include "driverbetween.h"
#include "simulatedcameras.h"
#include "vexo.h"

using devicedriver::IoRecord;

namespace {

// Stands between the library and the camera, and reads or refuses the flash record.
class FlashWatch final : public DriverBetween {
public:
    struct Log {
        IoRecord sent;
        devicedriver::CaptureConfiguration configured;
        bool refuses = false;
    };
    FlashWatch(std::unique_ptr<IDriver> next, Log &log) : DriverBetween(std::move(next)), log(log) {}

    devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        using devicedriver::Request;
        if (code == static_cast<uint32_t>(Request::FlashRecord)) {
            if (log.refuses) return devicedriver::status::ioError;
            std::memcpy(&log.sent, buffer.data(), sizeof log.sent);
        }
        if (code == static_cast<uint32_t>(Request::Configure)) {
            std::memcpy(&log.configured, buffer.data(), sizeof log.configured);
            log.sent = log.configured.io;
        }
        return DriverBetween::IoControl(code, buffer);
    }

private:
    Log &log;
};

class FlashApi : public SimulatedCameras {
protected:
    void Open(const std::string &cameras)
    {
        Connect(cameras);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        Restart();
    }
    ~FlashApi() override { EXPECT_EQ(vx_ExitCamera(handle), 0); }

    // Capture starts again, as with a camera that was plugged in again.
    void Restart()
    {
        const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
        const CaptureFacts facts = camera->capture.Facts();
        camera->capture.ExitCapture();
        log.sent = {};
        camera->driver.Reconnect(std::make_unique<FlashWatch>(
            CCameraList::Instance().CreateDeviceDriver(camera->GetDeviceId()), log));
        camera->capture.InitCapture(facts);
        camera->Sensor().SensorInitialize();
        camera->capture.flash.Apply(camera->capture.flash.GetSettings());
    }

    FlashWatch::Log log;
};

} // namespace

// This sensor begins to expose some time after the trigger, from which its board can flash.
TEST_F(FlashApi, TimesReachTheCameraOrChangeNothing)
{
    Open("[Camera1]\nSensor=593\n");
    double exposure = 5;
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &exposure, sizeof exposure), 0);
    ASSERT_EQ(vx_IO(handle, VX_IO_SET_FLASH_GLOBAL, nullptr, 0), 0);
    EXPECT_EQ(log.sent.flashDelay, 0);
    EXPECT_NEAR(log.sent.flashDuration, 1000 * exposure, 1);
    const uint32_t offset = log.sent.flashOffset;
    EXPECT_GT(offset, 1);

    const int32_t min = Get<VxFlashTimes>(vx_IO, VX_IO_GET_FLASH_MIN).delay;
    EXPECT_EQ(min + static_cast<int32_t>(offset), 1);
    struct {
        int32_t delay;
        uint32_t duration;
        int code;
        IoRecord sent;
    } const cases[] = {
        {min, 1, 0, {.flashDelay = uint32_t(min), .flashDuration = 40, .flashOffset = offset}},
        {min - 1, 50, 0, {.flashDuration = 50}},
        {0, 0, 0, {}},
        {4'000'000,
         4'000'000,
         0,
         {.flashDelay = 4'000'000, .flashDuration = 4'000'000, .flashOffset = offset}},
        {4'000'001, 50, VX_INVALID_PARAMETER, {}},
        {50, 4'000'001, VX_INVALID_PARAMETER, {}},
    };
    for (const auto &row : cases) {
        const IoRecord before = log.sent;
        EXPECT_EQ(Set(vx_IO, VX_IO_SET_FLASH, VxFlashTimes{row.delay, row.duration}), row.code);
        IoRecord expected = row.code ? before : row.sent;
        expected.mode = 1;
        EXPECT_EQ(log.sent, expected) << row.delay;
    }
    log.refuses = true;
    EXPECT_NE(Set(vx_IO, VX_IO_SET_FLASH, VxFlashTimes{90, 90}), 0);
    EXPECT_EQ(Get<VxFlashTimes>(vx_IO, VX_IO_GET_FLASH).delay, 4'000'000);
}

TEST_F(FlashApi, ModesFitTheTriggerAndOutlastARestart)
{
    Open("[Camera1]\nBoard=0x40\n");
    EXPECT_EQ(Get<uint32_t>(vx_IO, VX_IO_GET_FLASH_LINES), 0x30);
    struct {
        int trigger;
        uint32_t mode;
        int code;
        uint32_t holds;
    } const cases[] = {
        {VX_TRIGGER_OFF, VX_FLASH_TRIGGERED_LOW, VX_TRIGGER_REQUIRED, VX_FLASH_OFF},
        {VX_TRIGGER_OFF, VX_FLASH_FREE_RUN_HIGH, 0, VX_FLASH_FREE_RUN_HIGH},
        {VX_TRIGGER_SOFTWARE, VX_FLASH_FREE_RUN_LOW, VX_TRIGGER_ACTIVE, VX_FLASH_FREE_RUN_HIGH},
        {VX_TRIGGER_SOFTWARE, 7, VX_INVALID_PARAMETER, VX_FLASH_FREE_RUN_HIGH},
        {VX_TRIGGER_SOFTWARE, 0x400, VX_INVALID_PARAMETER, VX_FLASH_FREE_RUN_HIGH},
        {VX_TRIGGER_SOFTWARE, 0x40 | VX_FLASH_TRIGGERED_LOW, VX_NOT_SUPPORTED,
         VX_FLASH_FREE_RUN_HIGH}, // the board has no third line
        {VX_TRIGGER_SOFTWARE, 0x20 | VX_FLASH_TRIGGERED_LOW, 0, 0x21},
    };
    for (const auto &row : cases) {
        ASSERT_EQ(vx_SetExternalTrigger(handle, row.trigger), 0);
        EXPECT_EQ(Set(vx_IO, VX_IO_SET_FLASH_MODE, row.mode), row.code) << row.mode;
        EXPECT_EQ(Get<uint32_t>(vx_IO, VX_IO_GET_FLASH_MODE), row.holds) << row.mode;
        EXPECT_EQ(log.sent.mode >> 16 | log.sent.lines << 4, row.holds) << row.mode;
    }
    ASSERT_EQ(vx_SetFlashDelay(handle, 10, 70), 0);
    EXPECT_EQ(vx_SetFlashDelay(handle, VX_FLASH_QUERY_DELAY, 0), 40);

    char *image;
    int32_t id;
    ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 24, &image, &id), 0);
    ASSERT_EQ(vx_AddSeqBuf(handle, id), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
    Restart();
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(
        log.sent,
        (IoRecord{
            .mode = VX_FLASH_FREE_RUN_LOW << 16 | 1, .flashDelay = 40, .flashDuration = 70, .lines = 2}));

    EXPECT_EQ(vx_IO(handle, VX_IO_GET_FLASH, nullptr, 8), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(vx_IO, VX_IO_GET_FLASH, uint32_t()), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(vx_IO, 36, uint32_t()), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(vx_IO, 1024, uint32_t()), VX_FAILURE);
}

TEST_F(FlashApi, ASteadyOutputComesBackWithTheCamera)
{
    Open("[Camera1]\nBoard=0x40\n");
    for (const uint32_t mode : {VX_FLASH_STEADY_HIGH, VX_FLASH_OFF}) {
        ASSERT_EQ(Set(vx_IO, VX_IO_SET_FLASH_MODE, mode), 0);
        Restart();
        EXPECT_EQ(log.sent.mode >> 16, mode);
    }
}

TEST_F(FlashApi, TellsTheBoardHowLongTheSensorTakesAfterATrigger)
{
    Open("[Camera1]\nSensor=12\nPace=free\n");
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    camera->Sensor().SetAoi(RectOf(0, 0, 296, 100)); // lines of 53 µs
    camera->images.AddToSequence(camera->images.Allocate(296, 100, 32).id);
    for (const auto &[global, lead, readout] : {std::array{0u, 0u, 5267u}, {1u, 2672u, 0u}}) {
        ASSERT_EQ(vx_SetGlobalShutter(handle, global), 0);
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        const auto sent = log.configured;
        EXPECT_EQ((std::array{sent.trigger >> 16, sent.triggerLead, sent.readoutTime}),
                  (std::array{global, lead, readout}));
    }
}

// The driver's configuration has binning and mirroring besides the flash. In its own code binning by four is
// an 8.
TEST_F(FlashApi, TheCameraHearsWhatReducesAndMirrorsThePicture)
{
    Open("[Camera1]\nSensor=19\n");
    ASSERT_EQ(vx_SetBinning(handle, VX_VERTICAL_4 | VX_HORIZONTAL_2), 0);
    char *pixels = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_AllocImageMem(handle, 376, 120, 32, &pixels, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    constexpr uint32_t upDown = VX_MIRROR_UP_DOWN, both = upDown | VX_MIRROR_LEFT_RIGHT;
    for (const auto &[mirror, word] : {std::pair(upDown, 0u), {both, both}}) {
        ASSERT_EQ(vx_SetRopEffect(handle, mirror), 0);
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        const devicedriver::ImageGeometry &reported = log.configured.geometry;
        EXPECT_EQ(std::pair(reported.allBinningX, reported.allBinningY), std::pair(2u, 8u));
        EXPECT_EQ(std::pair(reported.sensorBinningY, reported.sensorSubsamplingX), std::pair(8u, 0u));
        EXPECT_EQ(reported.mirror, word);
    }
}
