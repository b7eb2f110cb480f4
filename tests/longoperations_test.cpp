// The search for the fastest clock and the calibration of the column noise need the whole camera for seconds.
// Whatever becomes of them, the application finds its camera as it was.
#include "api/call.h"
#include "cameraevents.h"
#include "devicedriver/simulation/driver.h"
#include "simulatedcameras.h"
#include <thread>

namespace {

// Takes two long operations, a timing search and a calibration, as the parameter of one fixture,
// so that each test holds for both. A test opens a simulated camera, starts the operation directly
// or on a second thread while something else happens to the camera, and then checks what became of
// settings, live picture, queue and events. How long pauses last and which request fails are set
// outside the fixture, so a test that depends on them sets them before the operation starts.
int Search(uint32_t handle)
{
    uint32_t clock = 0;
    double rate = 0;
    VxOptimalTiming timing{0, 20'000, &clock, &rate};
    return vx_OptimalCameraTiming(handle, 3, &timing, sizeof timing);
}

int Calibrate(uint32_t handle) { return vx_CalibrateFPN(handle, VX_FPN_CALIBRATE, nullptr, 0); }

class ThreadsLongOperation : public SimulatedCameras,
                             public testing::WithParamInterface<int (*)(uint32_t handle)> {
protected:
    // The keys end up in the section of the only camera, so a test can add traits to it. Colour
    // mode, area, clock and gamma are set explicitly, which lets a later comparison notice an
    // operation that does not put them back.
    void Open(const std::string &keys = "")
    {
        Connect("[Camera1]\nSensor=554\nBoard=0x84\nPicture=white\nPace=free\n" + keys);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
        for (const uint32_t event : {VX_EVENT_IMAGE_READY, VX_EVENT_RECONNECTED}) Watch(handle, event);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
        ASSERT_EQ(vx_SetImageAOI(handle, 64, 8, 256, 16), 0);
        ASSERT_EQ(vx_SetPixelClock(handle, 120), 0);
        ASSERT_EQ(vx_SetGamma(handle, 150), 0);
        // The loop has no step of its own: vx_AllocImageMem writes the new id, so it ends once id
        // 3 is handed out. The sequence then holds the images 1, 2 and 3.
        for (int32_t id = 0; id < 3;) {
            char *pixels = nullptr;
            ASSERT_EQ(vx_AllocImageMem(handle, 256, 16, 8, &pixels, &id), 0);
            ASSERT_EQ(vx_AddSeqBuf(handle, id), 0);
        }
    }
    // Also runs when an assertion ended the test early, or when the test has closed the camera
    // itself. That is why the result is ignored.
    ~ThreadsLongOperation() override { vx_ExitCamera(handle); }

    // The lock is a temporary that lives until the settings are copied, so the caller gets a
    // consistent copy and holds no lock afterwards.
    CDevice::Settings Settings() const { return CameraApiLock(static_cast<int>(handle))->GetSettings(); }
    int Run() const { return GetParam()(handle); }
    // Runs the operation, and something else while it has the camera.
    int RunMeanwhile(const std::function<void()> &action) const
    {
        int result = -7;
        std::thread operation([&] { result = Run(); });
        // An image with id 0 that is marked as own shows that the operation has the camera, since
        // the images of Open have the ids 1 to 3. Without this wait the action could come before
        // the operation.
        const auto hasBegun = [this] { return camera->images.Find(0).value_or(Image()).own; };
        EXPECT_TRUE(Soon(hasBegun));
        action();
        // The other thread writes the result, so it may be read only after the join.
        operation.join();
        return result;
    }

    std::shared_ptr<CDevice> camera;
};

INSTANTIATE_TEST_SUITE_P(All, ThreadsLongOperation, testing::Values(Search, Calibrate),
                         [](const auto &name) { return name.param == Search ? "Search" : "Calibration"; });

TEST_P(ThreadsLongOperation, OutlivedByLivePictureAndSettingsWhenTheCameraIsUnplugged)
{
    Open();
    oslib::ScalePauses(1);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    // The mode is set while the live picture runs. That picture must come back as it was started,
    // untriggered, which the last check of this test confirms.
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0); // for after the live picture
    CDevice::Settings expected = Settings();
    int change = -7;
    std::thread other;
    const int result = RunMeanwhile([&] {
        // The thread is declared outside the action because its call can outlast it: the frame
        // rate has to wait for the camera. It must be joined before the test ends, or its
        // destructor would terminate the program.
        other = std::thread([&] { change = vx_SetFrameRate(handle, 5, nullptr); });
        CCameraList::Instance().Reenumerate(camera->GetDeviceId());
    });
    other.join();
    EXPECT_EQ(result, VX_NO_CAMERA);
    EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    // If the frame rate was accepted, the sensor's settings rightly differ and are left out of the
    // comparison. If it was refused, they too must be unchanged.
    if (change == 0) expected.sensor = Settings().sensor; // it had to wait until the camera was back
    EXPECT_TRUE(Settings() == expected);
    EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1);
    // Forgets pictures from before the camera came back, so that the wait below needs a new one.
    uint32_t frame = VX_EVENT_IMAGE_READY;
    vx_Event(handle, VX_EVENT_RESET, &frame, sizeof frame);
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    EXPECT_EQ(camera->capture.GetTriggerMode(), VX_TRIGGER_OFF);
}

TEST_P(ThreadsLongOperation, EndsAtOnceWhenTheCameraIsClosed)
{
    Open();
    oslib::ScalePauses(1);
    const oslib::CCounter time;
    EXPECT_EQ(RunMeanwhile([this] { EXPECT_EQ(vx_ExitCamera(handle), 0); }), VX_CANCELLED);
    EXPECT_LT(time.ElapsedMs(), 15'000u); // a single trial of the search takes 20 s
}

TEST_P(ThreadsLongOperation, LeavesQueueImagesAndCountersAlone)
{
    Open("Lose=50\nLoseAbove=300\n");
    ASSERT_EQ(vx_InitImageQueue(handle, 0), 0);
    for (int i = 0; i < 3; i++) ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0); // all images are in the queue
    const auto losses = camera->capture.GetCaptureStatus().total;
    // Forgets the events of the three pictures above. Any event found after the operation would
    // then be its own, and the wait with a timeout of 0 must find none.
    uint32_t frame = VX_EVENT_IMAGE_READY;
    vx_Event(handle, VX_EVENT_RESET, &frame, sizeof frame);
    const CDevice::Settings before = Settings();
    oslib::ScalePauses(0.001);
    ASSERT_EQ(Run(), 0);
    // A successful calibration leaves the default settings, while the search leaves all but the
    // sensor's as they were.
    CDevice::Settings expected = GetParam() == Search ? before : camera->DefaultSettings();
    const CDevice::Settings after = Settings();
    if (GetParam() == Search) {
        EXPECT_NE(after.sensor.clockMHz, before.sensor.clockMHz);
        // The new clock can change other sensor values with it, so the whole part is taken over,
        // and gains and area are compared on their own.
        expected.sensor = after.sensor;
        EXPECT_EQ(after.sensor.gains, before.sensor.gains);
        EXPECT_EQ(after.sensor.area, before.sensor.area);
    }
    EXPECT_TRUE(after == expected);
    EXPECT_EQ(camera->capture.GetCaptureStatus().total, losses);
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY, 0), VX_TIMED_OUT);
    EXPECT_EQ(camera->capture.queue.GetCount(), 3u);
    for (int32_t expectedId = 1; expectedId <= 3; expectedId++) {
        int32_t id = 0;
        EXPECT_EQ(vx_WaitForNextImage(handle, 0, nullptr, &id), 0);
        EXPECT_EQ(id, expectedId);
    }
}

// The n-th request to the camera fails, for n over all of an operation's length.
TEST_P(ThreadsLongOperation, ChangesNothingWhenItFails)
{
    Open();
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    const CDevice::Settings before = Settings();
    oslib::ScalePauses(0.001);
    int failures = 0;
    // The steps grow with the position: 1, 2, 3, 4, 6, 8, 11, 14, 18 and so on. The first requests
    // are tried one by one, the later ones in samples, which keeps the number of runs small.
    for (int at = 1; at < 3000; at += 1 + at / 4) {
        simulation::Driver::failAt = at;
        const int result = Run();
        // Reset before the checks, or one of their own requests could be the one that fails.
        simulation::Driver::failAt = 0;
        EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1) << at;
        if (result != 0) {
            failures++;
            EXPECT_TRUE(Settings() == before) << at;
        } else {
            // A run that succeeded has changed the settings, so the next round needs the old ones
            // back. The lock ends with this block, before the operation runs again.
            const CameraApiLock lock(static_cast<int>(handle));
            lock->Replace(before);
        }
    }
    EXPECT_GT(failures, 5);
}

TEST_P(ThreadsLongOperation, LetsAnAwaitedPictureCome)
{
    const bool triggered = GetParam() == Calibrate;                             // the search refuses triggers
    Open(triggered ? "Pace=sensor\nLose=1\nLoseAbove=125\n" : "Pace=sensor\n"); // the calibration fails
    ASSERT_EQ(vx_SetExternalTrigger(handle, triggered ? VX_TRIGGER_SOFTWARE : VX_TRIGGER_OFF), 0);
    // At one picture per second, the one requested next is still awaited when the operation
    // begins.
    ASSERT_EQ(vx_SetFrameRate(handle, 1, nullptr), 0);
    ASSERT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(vx_ForceTrigger(handle) == 0, triggered);
    EXPECT_EQ(Run() == 0, !triggered);
    EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 0);
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    // The awaited picture is in the first image of the sequence, just as without the operation.
    EXPECT_EQ(camera->images.GetProgress().last, 1);
}

} // namespace
