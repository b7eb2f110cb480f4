// What happens when memory or threads run out in the middle of a call, in whichever thread.
#include "cameraevents.h"
#include "device/device.h"
#include "shortage.h"
#include "simulatedcameras.h"
#include "vexo.h"

namespace {

using Short = SimulatedCameras;

// Takes pictures as applications do, with an image queue that also reports lost frames. Returns the first
// failure.
int TakePictures()
{
    uint32_t camera = 0;
    if (const int code = vx_InitCamera(&camera, nullptr)) return code;
    char *memory = nullptr;
    int32_t id = 0;
    double on = 1;
    int code = vx_AllocImageMem(camera, 752, 480, 32, &memory, &id);
    if (!code) code = vx_AddSeqBuf(camera, id);
    if (!code) code = vx_InitImageQueue(camera, 0);
    if (!code) code = vx_SetAutoParameter(camera, VX_AUTO_SET_EXPOSURE, &on, nullptr);
    if (!code) code = vx_CaptureVideo(camera, VX_DONT_WAIT);
    for (int frame = 0; frame < 8 && !code; frame++) {
        code = vx_WaitForNextImage(camera, 1000, &memory, &id);
        // A lost frame is no failure here, but it uses up one of the eight turns. It brings no
        // picture, so there is nothing to unlock.
        if (code == VX_FRAME_LOST)
            code = 0;
        else if (!code)
            vx_UnlockSeqBuf(camera, id, memory);
    }
    const int closing = vx_ExitCamera(camera);
    // Tries once more when closing failed, so that the next run does not find the camera still
    // open. The first failure is reported even if the second try works.
    if (closing) vx_ExitCamera(camera);
    return code ? code : closing;
}

TEST_F(Short, OneCallFailsAndTheNextOneWorks)
{
    Connect("[Camera1]\nPace=free\nLose=3\n");
    // Threads that are started just once in the process belong to this run and stay out of the
    // count that the next one measures.
    ASSERT_EQ(TakePictures(), 0);
    const int before = Shortage::StartedThreads();
    ASSERT_EQ(TakePictures(), 0);
    const int threads = Shortage::StartedThreads() - before;
    int failed = 0;
    for (const auto what : {Shortage::Threads, Shortage::Memory})
        for (int thread = 0; thread <= threads; thread++)
            for (int nth = 1, struck = true; struck; nth += 1 + nth / 4) {
                // Thread numbers are never used again, so those of the coming run are predicted:
                // if 20 have started, its second thread will be number 22. Zero remains the test's
                // own thread.
                const int number = thread ? Shortage::StartedThreads() + thread : 0;
                {
                    const Shortage shortage(what, number, nth);
                    failed += TakePictures() != 0;
                    // Must be asked before the object goes, since its destructor disarms the
                    // countdown and HasStruck would then be false.
                    struck = shortage.HasStruck();
                }
                ASSERT_EQ(TakePictures(), 0) << what << " in thread " << thread << ", the " << nth << "th";
            }
    EXPECT_GT(failed, 10);
}

// Neither the new size nor the old one gets its memory.
TEST_F(Short, PicturesComeAgainAfterAChangeThatCouldNotBeUndone)
{
    Connect("[Camera1]\nPace=free\nPicture=flat:9\n");
    uint32_t handle = 0;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    char *memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 32, &memory, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, memory, id), 0);
    int failed = 0;
    for (int nth = 1, struck = true; struck; nth++) {
        {
            // The shortage lasts, so once the change has failed, the attempt to restore the old
            // state finds no memory either.
            const Shortage shortage(Shortage::Memory, 0, nth, true);
            // Size and colour mode alternate with nth, so that each turn asks for something other
            // than the turn before: 320 and raw for odd numbers, 640 and BGRA for even ones.
            failed += vx_SetImageAOI(handle, 0, 0, nth % 2 ? 320 : 640, 240) != 0;
            failed += vx_SetColorMode(handle, nth % 2 ? VX_CM_SENSOR_RAW8 : VX_CM_BGRA8_PACKED) != 0;
            struck = shortage.HasStruck();
        }
        ASSERT_EQ(vx_FreezeVideo(handle, 500), 0) << "the " << nth << "th";
    }
    EXPECT_GT(failed, 10);
}

// A call that starts a capture waits until its thread reports that it has begun.
TEST_F(Short, ACaptureBeginsThoughItsThreadGetsNoMemory)
{
    Connect("[Camera1]\nPace=free\n");
    uint32_t handle = 0;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    char *memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 32, &memory, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, memory, id), 0);
    for (int start = 0; start < 20; start++) {
        // The next thread to start is the one that captures. It fails from its first allocation
        // on, so it has to report its beginning without any memory.
        const Shortage shortage(Shortage::Memory, Shortage::StartedThreads() + 1, 1, true);
        ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
        ASSERT_EQ(vx_StopLiveVideo(handle, VX_FORCE_STOP), 0);
    }
}

TEST_F(Short, ALongerRingFailsIfLivePicturesCannotGoOn)
{
    Connect("[Camera1]\nPace=free\n");
    uint32_t handle = 0;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    char *memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 32, &memory, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, memory, id), 0);
    Watch(handle, VX_EVENT_IMAGE_READY);
    for (const auto what : {Shortage::Threads, Shortage::Memory})
        for (int nth = 1, struck = true; struck; nth++) {
            ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
            int code = 0;
            {
                const Shortage shortage(what, 0, nth, true);
                code = vx_AddSeqBuf(handle, id);
                struck = shortage.HasStruck();
            }
            // Success is allowed only if live capture still runs. A call that returned 0 but left
            // it stopped would hide the loss from the application.
            EXPECT_TRUE(code || vx_CaptureVideo(handle, VX_QUERY)) << what << ", the " << nth << "th";
            uint32_t frame = VX_EVENT_IMAGE_READY;
            // Forgets the frames from before and during the shortage, so that the wait below needs
            // a new one.
            vx_Event(handle, VX_EVENT_RESET, &frame, sizeof frame);
            EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0)
                << what << ", the " << nth << "th"; // they go on again
            ASSERT_EQ(vx_StopLiveVideo(handle, VX_FORCE_STOP), 0);
        }
}

TEST_F(Short, ACameraComesBack)
{
    Connect("[Camera1]\nPace=free\n");
    uint32_t handle = 0;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const CameraApiLock camera(static_cast<int>(handle));
    char *memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 32, &memory, &id), 0);
    ASSERT_EQ(vx_AddSeqBuf(handle, id), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, 3, nullptr), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    const CDevice::Settings before = camera->GetSettings();
    const auto cameras = CCameraList::Instance().Read();
    int tries = 0;
    for (const auto what : {Shortage::Threads, Shortage::Memory})
        for (int nth = 1, struck = true; struck; nth += 1 + nth / 8) {
            {
                const Shortage shortage(what, 0, nth);
                // An empty list means that the camera is gone. The shortage may already strike
                // here, or later, while the camera comes back.
                Attempt([&] { camera->OnCamerasChanged({}); });
                bool unfinished = true;
                while (CodeOf([&] { unfinished = camera->OnCamerasChanged(cameras); }) || unfinished) tries++;
                struck = shortage.HasStruck();
            }
            EXPECT_TRUE(camera->GetSettings() == before) << what << ", the " << nth << "th";
            EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1) << what << ", the " << nth << "th";
        }
    EXPECT_GE(tries, 5);
}

} // namespace
