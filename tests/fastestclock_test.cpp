// The search for the fastest pixel clock, on cameras that lose frames above one.
#include "api/call.h"
#include "simulatedcameras.h"

namespace {

class FastestClock : public SimulatedCameras {
protected:
    void Open(const std::string &keys)
    {
        Connect("[Camera1]\nPicture=flat:9\nPace=free\n" + keys);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
        ASSERT_EQ(vx_SetImageAOI(handle, 16, 8, 256, 16), 0);
        camera->images.AddToSequence(camera->images.Allocate(256, 16, 32).id);
        ASSERT_EQ(vx_SetFrameRate(handle, 7, nullptr), 0);
        ASSERT_EQ(vx_SetExposureTime(handle, 2, nullptr), 0);
        oslib::ScalePauses(0.005);
    }
    void TearDown() override { vx_ExitCamera(handle); }
    int Search() { return vx_OptimalCameraTiming(handle, 3, &timing, sizeof timing); }
    int SearchOld(int time = 4000) { return vx_SetOptimalCameraTiming(handle, 0, time, &clock, &rate); }

    uint32_t clock = 0;
    double rate = 0;
    VxOptimalTiming timing{0, 4000, &clock, &rate};
    std::shared_ptr<CDevice> camera;
};

struct Case {
    int board;
    uint32_t loseAbove; // 0: it always loses; 999: never
    bool old, live;
    int lose = 2; // each second frame; 1: all, and then each trial waits in vain for its first
    int sensor = 19;
};
class FastestClockOf : public FastestClock, public testing::WithParamInterface<Case> {};

TEST_P(FastestClockOf, IsTheLastWithoutLossAndAllElseStays)
{
    const auto [board, loseAbove, old, live, lose, sensorId] = GetParam();
    Open("Sensor=" + std::to_string(sensorId) + "\nLose=" + std::to_string(lose) +
         "\nBoard=" + std::to_string(board) + "\nLoseAbove=" + std::to_string(loseAbove));
    const sensor::Sensor &chip = camera->Sensor().Chip();
    // On a network camera nothing travels, so nothing is lost, but in the search.
    const uint32_t transfer =
        camera->GetBoardFacts().IsNetwork() ? VX_TRANSFER_KEEP_IN_CAMERA : VX_TRANSFER_TO_HOST;
    ASSERT_EQ(Set(vx_Transfer, VX_TRANSFER_SET_MODE, transfer), 0);
    const auto before = camera->GetSettings();
    ASSERT_EQ(live ? vx_CaptureVideo(handle, VX_DONT_WAIT) : 0, 0);

    ASSERT_EQ(old ? SearchOld() : Search(), 0);
    const sensor::Clocks offered = chip.PixelClocks();
    uint32_t fastest = offered.min;
    for (const uint32_t mhz : offered.List())
        if (mhz <= std::min(loseAbove, offered.max)) fastest = mhz;
    EXPECT_EQ(clock, fastest);
    EXPECT_EQ(chip.PixelClock(), clock);
    EXPECT_EQ(rate < 0.9 / chip.FrameTimes().min, old); // the old call returns the rate of the whole sensor
    EXPECT_EQ(camera->capture.IsLiveRequested(), live);
    const auto after = camera->GetSettings();
    EXPECT_EQ(after.sensor.area, before.sensor.area);
    EXPECT_EQ(after.sensor.test, before.sensor.test);
    EXPECT_EQ(after.cameraImages, before.cameraImages);
    EXPECT_NEAR(after.sensor.frameRate, before.sensor.frameRate, 0.1);
    EXPECT_NEAR(after.sensor.exposure, before.sensor.exposure, 0.2);
}

INSTANTIATE_TEST_SUITE_P(
    Cameras, FastestClockOf,
    testing::Values(Case{0x60, 999, false, false}, Case{0x60, 23, false, true}, Case{0x60, 0, false, false},
                    Case{0x84, 27, false, false}, Case{0x62, 31, true, true}, Case{0x84, 14, true, false},
                    Case{0x60, 39, false, false, 1}, Case{0x60, 200, false, false, 2, 539},
                    Case{0x60, 100, false, false, 2, 105}, Case{0x84, 150, false, true, 2, 539}));

TEST_F(FastestClock, OfANetworkCameraKeepsItsBuffersEmptyThoughNoFrameIsLost)
{
    Open("Board=0x84\nFillAbove=17");
    oslib::ScalePauses(0.05); // a trial has to see several frames
    ASSERT_EQ(Search(), 0);
    EXPECT_EQ(clock, 17u);
}

TEST_F(FastestClock, RefusalsChangeNothing)
{
    Open("Board=0x62");
    const auto before = camera->GetSettings();
    EXPECT_EQ(vx_OptimalCameraTiming(handle, 4, &timing, sizeof timing), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_OptimalCameraTiming(handle, 3, &timing, 16), VX_INVALID_PARAMETER);
    EXPECT_EQ(SearchOld(3999), VX_INVALID_PARAMETER);
    EXPECT_EQ(SearchOld(20001), VX_INVALID_PARAMETER);
    EXPECT_EQ(camera->GetSettings(), before);
    EXPECT_EQ(clock, 0u);

    ASSERT_EQ(vx_SetBinning(handle, 1), 0);
    EXPECT_EQ(Search(), VX_INVALID_PARAMETER);
    EXPECT_EQ(SearchOld(), 30); // the old call's own result for a reduced picture
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    EXPECT_EQ(Search(), VX_TRIGGER_ACTIVE);
    camera->automatics.SwitchExposure(true);
    EXPECT_EQ(Search(), TranslateErrorCode(error::automaticExposureOn));
    camera->SetCameraStandby(true);
    EXPECT_EQ(SearchOld(), VX_IN_STANDBY);
}

} // namespace
