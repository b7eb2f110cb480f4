// Capturing and triggering as an application does it.
#include "api/call.h"
#include "cameraevents.h"
#include "simulatedcameras.h"
#include <thread>

namespace {

// Every test starts with camera 1 open and three colour images in its ring, and leaves it to the
// destructor to close that camera. A test that opens a further camera has to close it itself.
class CaptureApi : public SimulatedCameras {
protected:
    CaptureApi()
    {
        // The tests pick a camera by the number of its section. Camera 1 shows a flat picture of
        // 100, which the raw frame test looks for. Camera 3 has the same picture, but with
        // Pace=free.
        Connect(
            "[Camera1]\nPicture=flat:100\n[Camera2]\nSensor=539\n[Camera3]\nPicture=flat:100\nPace=free\n");
        EXPECT_EQ(vx_InitCamera(&handle, nullptr), 0);
        // The loop goes by reference, so that each address lands in the array. The images join the
        // ring in the order of the array, which is why a test can expect the first picture in
        // images[0].
        for (char *&image : images) {
            int32_t id;
            EXPECT_EQ(vx_AllocImageMem(handle, 752, 480, 24, &image, &id), 0);
            EXPECT_EQ(vx_AddSeqBuf(handle, id), 0);
        }
    }
    ~CaptureApi() override { EXPECT_EQ(vx_ExitCamera(handle), 0); }

    // Another camera, whose frames come as fast as they are taken.
    static uint32_t OpenWithoutPace()
    {
        // The number goes in as the wanted camera and selects [Camera3]. The caller gets the open
        // handle and must close it with vx_ExitCamera.
        uint32_t fast = 3;
        EXPECT_EQ(vx_InitCamera(&fast, nullptr), 0);
        char *image;
        int32_t id;
        EXPECT_EQ(vx_AllocImageMem(fast, 752, 480, 24, &image, &id), 0);
        // This camera has one active image instead of a ring, so its pictures all go to the same
        // memory.
        EXPECT_EQ(vx_SetActiveImageMem(fast, image, id), 0);
        return fast;
    }

    char *images[3];
};
using ThreadsCaptureApi = CaptureApi;

} // namespace

TEST_F(CaptureApi, SinglePicturesAndLivePictures)
{
    ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    // 752 pixels of 3 bytes make a row, so the index is the start of row 240, in the middle of the
    // 480 rows. One picture fills one image: the second must still be zero there.
    EXPECT_NE(images[0][752 * 3 * 240], 0);
    EXPECT_EQ(images[1][752 * 3 * 240], 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1);
    // Starting again while live is reported with a code of its own, and the running capture goes
    // on. The same holds for the stop with the invalid 2, after which the forced stop still finds
    // pictures to end.
    EXPECT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), VX_CAPTURE_RUNNING);
    EXPECT_EQ(vx_StopLiveVideo(handle, 2), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_StopLiveVideo(handle, VX_FORCE_STOP), 0);
    EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 0);
    EXPECT_EQ(vx_FreezeVideo(handle, -1), VX_INVALID_PARAMETER);
}

TEST_F(CaptureApi, ATriggerReachesTheCallThatWaitsForIt)
{
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_QUERY), VX_TRIGGER_SOFTWARE);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_QUERY_SUPPORTED),
              VX_TRIGGER_FALLING | VX_TRIGGER_RISING | VX_TRIGGER_SOFTWARE);
    EXPECT_EQ(vx_SetExternalTrigger(handle, 4), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING_SYNC), VX_NOT_SUPPORTED);
    // A plain software trigger serves single pictures only. Live pictures need VX_TRIGGER_LIVE in
    // the mode as well, as other tests here set it.
    EXPECT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), VX_TRIGGER_ACTIVE);

    std::atomic<bool> done = false;
    // With VX_WAIT the call returns only when its picture has come, so it needs a thread of its
    // own while this one triggers.
    std::thread waiting([&] {
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        done = true;
    });
    while (!done) {
        // The result is ignored on purpose: the other thread may not have begun to wait yet, and
        // then the trigger fails. Repeating it until the call has returned makes the test
        // independent of which thread is faster.
        vx_ForceTrigger(handle);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    waiting.join();
    // How many triggers the loop needed depends on timing, so only the lower bound is certain.
    // Setting the counter to 0 then gives an exact value to check.
    EXPECT_GE(vx_SetTriggerCounter(handle, VX_QUERY), 1);
    EXPECT_EQ(vx_SetTriggerCounter(handle, 0), 0);
    EXPECT_EQ(vx_SetTriggerCounter(handle, VX_QUERY), 0);

    EXPECT_EQ(vx_FreezeVideo(handle, 2), VX_TIMED_OUT); // nobody triggers
    EXPECT_EQ(vx_ForceTrigger(99), VX_INVALID_HANDLE);
}

TEST_F(CaptureApi, ATriggerThatNobodyWaitsForFails)
{
    // Three cases have to fail: no capture at all, live pictures without a trigger mode, and
    // further down a trigger mode that is set while no picture has been asked for.
    EXPECT_EQ(vx_ForceTrigger(handle), VX_FAILURE);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(vx_ForceTrigger(handle), VX_FAILURE) << "frames come by themselves";
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);

    Watch(handle, VX_EVENT_IMAGE_READY);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    EXPECT_EQ(vx_ForceTrigger(handle), VX_FAILURE);
    // Each round asks for one picture, and one trigger uses that request up. The second trigger is
    // sent after the event of the picture, when nothing waits any more. Many rounds give a late
    // change of state the chance to show itself.
    for (int picture = 0; picture < 50; picture++) {
        ASSERT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
        ASSERT_EQ(vx_ForceTrigger(handle), 0);
        ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
        ASSERT_EQ(vx_ForceTrigger(handle), VX_FAILURE);
    }

    uint32_t newer = 2; // a camera that answers triggers
    ASSERT_EQ(vx_InitCamera(&newer, nullptr), 0);
    ASSERT_EQ(vx_SetExternalTrigger(newer, VX_TRIGGER_SOFTWARE), 0);
    EXPECT_EQ(vx_ForceTrigger(newer), VX_FAILURE);
    char *image;
    int32_t id;
    ASSERT_EQ(vx_AllocImageMem(newer, 1936, 1216, 24, &image, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(newer, image, id), 0);
    Watch(newer, VX_EVENT_IMAGE_READY);
    for (int picture = 0; picture < 10; picture++) {
        ASSERT_EQ(vx_FreezeVideo(newer, VX_DONT_WAIT), 0);
        // Triggers are sent again and again until the picture is reported, and those that were
        // accepted are counted. However many are tried, one picture may take only one: a second
        // success would mean that the camera was still thought to be waiting.
        int taken = 0;
        while (Await(newer, VX_EVENT_IMAGE_READY, 1) != 0) taken += vx_ForceTrigger(newer) == 0;
        EXPECT_EQ(taken, 1) << "triggers of one picture";
    }
    EXPECT_EQ(vx_ExitCamera(newer), 0);
}

// An application that asks for the picture again after a change isn't refused.
TEST_F(CaptureApi, AnAwaitedPictureSurvivesChanges)
{
    // Each entry is a change made between the request and its trigger. The functions have no
    // captures, so they convert to plain pointers. The last one must name its return type, as ||
    // yields a bool and a function returning bool would not fit the array.
    constexpr int (*changes[])(uint32_t) = {
        [](uint32_t h) { return vx_SetImageAOI(h, 0, 0, 320, 240); },
        [](uint32_t h) { return vx_SetBinning(h, VX_HORIZONTAL_2 | VX_VERTICAL_2); },
        [](uint32_t h) { return vx_SetBinning(h, 0); },
        [](uint32_t h) { return vx_SetRopEffect(h, VX_MIRROR_UP_DOWN); },
        [](uint32_t h) { return vx_SetPixelClock(h, 20); },
        [](uint32_t h) -> int {
            char *image;
            int32_t id;
            return vx_AllocImageMem(h, 752, 480, 24, &image, &id) || vx_AddSeqBuf(h, id);
        }};
    Watch(handle, VX_EVENT_IMAGE_READY);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    for (const auto change : changes) {
        // The order is the point here: the request comes first, then the change, and only then the
        // trigger. The picture has to come although the capture was set up before the change.
        ASSERT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
        ASSERT_EQ(change(handle), 0);
        ASSERT_EQ(vx_ForceTrigger(handle), 0);
        EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    }
    ASSERT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 640, 240), 0);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);

    // The frame may still be on its way.
    ASSERT_EQ(vx_SetFrameRate(handle, 2, nullptr), 0);
    // At 2 frames a second a frame takes up to half a second, so the change of the area right
    // after the trigger is likely to meet it under way. The picture is owed all the same.
    ASSERT_EQ(vx_ForceTrigger(handle), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 320, 240), 0);
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
}

// The driver may have reported the end of the capture, while its frame waits to be delivered.
TEST_F(CaptureApi, AChangeLosesNoFrameThatHasJustCome)
{
    const uint32_t fast = OpenWithoutPace();
    Watch(fast, VX_EVENT_IMAGE_READY);
    // There are three stages of 100 pictures: the first changes the area, the second the frame
    // rate and the area, the third the frame rate and the position. The values alternate with the
    // parity of the picture, for example heights of 200, 240, 200, so that each call really
    // changes something.
    for (uint32_t picture = 0; picture < 300; picture++) {
        ASSERT_EQ(vx_FreezeVideo(fast, VX_DONT_WAIT), 0);
        if (picture >= 100) { ASSERT_EQ(vx_SetFrameRate(fast, picture % 2 ? 100 : 200, nullptr), 0); }
        if (picture >= 200)
            ASSERT_EQ(vx_SetImagePos(fast, picture % 2 ? 64 : 0, 32), 0);
        else
            ASSERT_EQ(vx_SetImageAOI(fast, 0, 0, 320, picture % 2 ? 240 : 200), 0);
        VxEventWait frame{VX_EVENT_IMAGE_READY, patience, 0, 0};
        ASSERT_EQ(vx_Event(fast, VX_EVENT_WAIT, &frame, sizeof frame), 0) << picture;
        // The count tells a picture that came twice from one that came once, and the wait above
        // has already failed if it was lost.
        ASSERT_EQ(frame.count, 1u) << picture;
    }
    EXPECT_EQ(vx_ExitCamera(fast), 0);
}

// The camera takes the second trigger as soon as it has sent the first frame, which may still be converted.
TEST_F(CaptureApi, EachSoftwareTriggerBringsOnePictureDuringChanges)
{
    Watch(handle, VX_EVENT_IMAGE_READY);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
    // The smaller area leaves room for the moves below: 64 + 320 is within 752 columns, and 32 +
    // 240 within 480 rows.
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 320, 240), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    uint32_t came = 0;
    // Here taken is the number of triggers that will have been accepted when the inner loop ends:
    // 2 in the first round, 40 in the last.
    for (uint32_t taken = 2; taken <= 40; taken += 2) {
        for (int i = 0; i < 2; i++)
            while (vx_ForceTrigger(handle) != 0) std::this_thread::yield();
        // The position differs from round to round: 2 % 4 is not zero and gives 0, 4 % 4 is zero
        // and gives 64, and so on. The change follows the second trigger at once, while pictures
        // may still be due.
        ASSERT_EQ(vx_SetImagePos(handle, taken % 4 ? 0 : 64, 32), 0);
        while (came < taken) {
            VxEventWait frame{VX_EVENT_IMAGE_READY, patience, 0, 0};
            ASSERT_EQ(vx_Event(handle, VX_EVENT_WAIT, &frame, sizeof frame), 0) << taken;
            // One wait may report several pictures, so the counts are added up instead of counting
            // the waits. The comparison after the loop then catches a picture too many.
            came += frame.count;
        }
        ASSERT_EQ(came, taken);
    }
}

// A change is refused if it would have to wait for the other callback.
TEST_F(ThreadsCaptureApi, CallbacksOfTwoCamerasChangeEachOtherWhileOthersTrigger)
{
    // The context of one callback: handle is the camera that calls it, other the one that it
    // changes. The triggering threads use it too, so it has to outlive them and both captures.
    struct End {
        uint32_t handle, other;
        std::atomic<int> calls = 0;
    };
    const uint32_t fast = OpenWithoutPace();
    End ends[] = {{handle, fast}, {fast, handle}};
    VxCallback callback{};
    callback.kind = VX_CALLBACK_RAW_FRAME;
    callback.function = [](void *context, VxRawFrame *, uint32_t *) {
        End &end = *static_cast<End *>(context);
        // The clock alternates between 20 and 30, beginning with 20 as the counter goes from 0 to
        // 1. Both callbacks may do this at the same moment, and then a refusal with
        // VX_ACCESS_DENIED is as good as success. Waiting would lock both cameras up.
        const int code = vx_SetPixelClock(end.other, ++end.calls % 2 ? 20 : 30);
        EXPECT_TRUE(code == 0 || code == VX_ACCESS_DENIED) << code;
        return 0;
    };
    std::atomic<bool> done = false;
    std::vector<std::thread> triggers;
    for (End &end : ends) {
        callback.context = &end;
        ASSERT_EQ(vx_Callback(end.handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
        ASSERT_EQ(vx_SetExternalTrigger(end.handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
        ASSERT_EQ(vx_CaptureVideo(end.handle, VX_DONT_WAIT), 0);
        triggers.emplace_back([&] {
            while (!done) vx_ForceTrigger(end.handle);
        });
    }
    // The faster camera may leave the other one no time for whole frames.
    EXPECT_TRUE(Soon([&] { return ends[0].calls + ends[1].calls >= 100; }));
    // The threads end before the captures stop and the camera closes, because they use the handles
    // until they see the flag. They must also be joined before the vector is destroyed.
    done = true;
    for (std::thread &trigger : triggers) trigger.join();
    for (const End &end : ends) EXPECT_EQ(vx_StopLiveVideo(end.handle, VX_FORCE_STOP), 0);
    EXPECT_EQ(vx_ExitCamera(fast), 0);
}

TEST_F(CaptureApi, BurstAndDelayCountFromTheNextTriggerOn)
{
    const ImageStore &store = CLibrary::Instance().GetDevice(static_cast<int>(handle))->images;
    // The number of the newest frame in the store tells how many the camera has sent. As long as
    // there is none, an empty Image takes its place.
    const auto frames = [&] {
        return store.Find(store.GetProgress().last).value_or(Image()).frame.frameNumber;
    };
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    uint64_t wanted = 0;
    // The sums to reach are 3, 4 and 6, so each trigger must bring as many frames as the burst set
    // just before it. The last burst of 2 stays set for the check of the delay below.
    for (const uint32_t burst : {3, 1, 2}) {
        ASSERT_EQ(Set(vx_Trigger, VX_TRIGGER_SET_BURST, burst), 0);
        ASSERT_EQ(vx_ForceTrigger(handle), 0);
        wanted += burst;
        ASSERT_TRUE(Soon([&] { return frames() == wanted; })) << burst;
    }
    // The delay is in microseconds: 300'000 are the 300 ms expected at the end. The clock starts
    // before the trigger, so that the measured time includes the whole delay.
    ASSERT_EQ(vx_SetTriggerDelay(handle, 300'000), 0);
    const oslib::CCounter time;
    ASSERT_EQ(vx_ForceTrigger(handle), 0);
    ASSERT_TRUE(Soon([&] { return frames() == wanted + 2; }));
    EXPECT_GE(time.ElapsedMs(), 300);
}

TEST_F(CaptureApi, ALivePictureKeepsItsTriggerAndTheNextCaptureHasTheNewOne)
{
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    // What is really in use, in the capture and in the sensor. It is read from the device because
    // a query through the API gives the mode that was chosen last, which may differ while live
    // pictures run.
    const auto inForce = [&] {
        return std::pair(camera->capture.GetTriggerMode(), camera->Sensor().Chip().Current().triggered);
    };
    Watch(handle, VX_EVENT_IMAGE_READY);
    // Three ways to end live pictures: stopping, asking for a single picture, and clearing the
    // ring. The last joins its two calls with | instead of ||, so that the ring is filled again in
    // any case.
    constexpr int (*endings[])(uint32_t) = {
        [](uint32_t live) { return vx_StopLiveVideo(live, VX_DONT_WAIT); },
        [](uint32_t live) { return vx_FreezeVideo(live, VX_DONT_WAIT); },
        [](uint32_t live) { return vx_ClearSeqBufs(live) | vx_AddSeqBuf(live, 1); },
    };
    for (const auto &end : endings) {
        SCOPED_TRACE(&end - endings);
        ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
        // These settings and those taken after the change differ in the trigger. Both are loaded
        // into the running capture below, which must not switch its trigger. The triggered ones
        // come last, so the query afterwards finds VX_TRIGGER_SOFTWARE again.
        const CDevice::Settings untriggered = camera->GetSettings();
        EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
        EXPECT_EQ(vx_SetExternalTrigger(handle, 4), VX_INVALID_PARAMETER);
        EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 320, 240), 0);
        EXPECT_EQ(vx_AddSeqBuf(handle, 1), 0);
        const CDevice::Settings triggered = camera->GetSettings();
        for (const CDevice::Settings &loaded : {untriggered, triggered}) {
            // Replace is called on the device itself and not through an API function, so the test
            // takes the lock here. The block releases it before the next API call.
            const CameraApiLock lock(static_cast<int>(handle));
            EXPECT_EQ(CodeOf([&] { camera->Replace(loaded); }), 0);
            EXPECT_TRUE(camera->GetSettings() == loaded);
        }
        EXPECT_EQ(vx_SetExternalTrigger(handle, VX_QUERY), VX_TRIGGER_SOFTWARE);
        EXPECT_EQ(inForce(), std::pair(uint32_t{VX_TRIGGER_OFF}, false));
        for (int frame = 0; frame < 2; frame++) // the first may have come before the change
            ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);

        EXPECT_EQ(end(handle), 0);
        // Once the live pictures have ended, the mode chosen meanwhile is in force in both places.
        EXPECT_EQ(inForce(), std::pair(uint32_t{VX_TRIGGER_SOFTWARE}, true));
        // This ends the single picture that the second way has left waiting for a trigger. Then
        // live pictures are refused because of the trigger mode alone.
        EXPECT_EQ(vx_StopLiveVideo(handle, VX_DONT_WAIT), 0);
        EXPECT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), VX_TRIGGER_ACTIVE);
        // Without this the next round could not begin, as it starts live pictures without a
        // trigger.
        EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
    }
}

TEST_F(CaptureApi, ExternalTriggersHaveTheirOwnTimeout)
{
    uint32_t timeout = 0;
    ASSERT_EQ(vx_SetTimeout(handle, VX_TIMEOUT_TRIGGER, 5), 0);
    EXPECT_EQ(vx_GetTimeout(handle, VX_TIMEOUT_TRIGGER, &timeout), 0);
    EXPECT_EQ(timeout, 5);
    // Nothing gives a rising edge here, so the waiting call can only end by the timeout set above.
    // That timeout also has to appear in the error counts, once and in its own class.
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), 0);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), VX_TIMED_OUT);
    VxCaptureErrors errors;
    EXPECT_EQ(vx_CaptureStatus(handle, VX_CAPTURE_STATUS_GET, &errors, sizeof errors), 0);
    EXPECT_EQ(errors.by_class[VX_LOST_TIMEOUT], 1);
    EXPECT_EQ(vx_CaptureStatus(handle, VX_CAPTURE_STATUS_RESET, nullptr, 0), 0);
    EXPECT_EQ(vx_GetCaptureErrorInfo(handle, &errors, sizeof errors), 0);
    EXPECT_EQ(errors.total, 0);

    EXPECT_EQ(vx_SetTimeout(handle, VX_TIMEOUT_TRIGGER, UINT32_MAX), 0);
    EXPECT_EQ(vx_GetTimeout(handle, VX_TIMEOUT_TRIGGER, &timeout), 0);
    // A tenth of UINT32_MAX, rounded down: 4294967295 / 10 = 429496729. Larger values are accepted
    // but cut to this one.
    EXPECT_EQ(timeout, 429496729);
    EXPECT_EQ(vx_SetTimeout(handle, 1, 5), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_GetTimeout(handle, VX_TIMEOUT_TRIGGER, nullptr), VX_INVALID_PARAMETER);
}

TEST_F(CaptureApi, SettingsKeepToTheirRanges)
{
    // Each row sets a value, expects a code and then reads the setting back. The rows build on
    // each other: after the refused burst of 0 the 1023 of the row before must still hold. Not
    // every value out of range is refused: a buffer count of 1000 succeeds and becomes 256, and 0
    // becomes 10.
    struct {
        decltype(vx_Trigger) &family;
        uint32_t set, get, value;
        int code;
        uint32_t holds; // after the call
    } const cases[] = {
        {vx_Trigger, VX_TRIGGER_SET_BURST, VX_TRIGGER_GET_BURST, 1023, 0, 1023},
        {vx_Trigger, VX_TRIGGER_SET_BURST, VX_TRIGGER_GET_BURST, 0, VX_INVALID_PARAMETER, 1023},
        {vx_TriggerDebounce, VX_DEBOUNCE_SET_MODE, VX_DEBOUNCE_GET_MODE, 4, 0, 4},
        {vx_TriggerDebounce, VX_DEBOUNCE_SET_MODE, VX_DEBOUNCE_GET_MODE, 3, VX_INVALID_PARAMETER, 4},
        {vx_TriggerDebounce, VX_DEBOUNCE_SET_DELAY, VX_DEBOUNCE_GET_DELAY, 16000, 0, 16000},
        {vx_TriggerDebounce, VX_DEBOUNCE_SET_DELAY, VX_DEBOUNCE_GET_DELAY, 16001, VX_INVALID_PARAMETER,
         16000},
        {vx_CaptureConfiguration, VX_CAPTURE_SET_BUFFER_COUNT, VX_CAPTURE_GET_BUFFER_COUNT, 1000, 0, 256},
        {vx_CaptureConfiguration, VX_CAPTURE_SET_BUFFER_COUNT, VX_CAPTURE_GET_BUFFER_COUNT, 0, 0, 10},
        {vx_CaptureConfiguration, VX_CAPTURE_SET_BUFFER_MEMORY, VX_CAPTURE_GET_BUFFER_MEMORY, UINT32_MAX,
         VX_OUT_OF_MEMORY, 32},
        {vx_CaptureConfiguration, VX_CAPTURE_SET_BACKLOG, VX_CAPTURE_GET_BACKLOG, 3, 0, 3},
    };
    for (const auto &row : cases) {
        EXPECT_EQ(Set(row.family, row.set, row.value), row.code) << row.value;
        EXPECT_EQ(Get(row.family, row.get), row.holds) << row.value;
    }
    EXPECT_EQ(vx_SetTriggerDelay(handle, 14), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetTriggerDelay(handle, 4'000'000), 0);
    EXPECT_EQ(vx_SetTriggerDelay(handle, VX_QUERY), 4'000'000);
    EXPECT_EQ(Set(vx_Trigger, VX_TRIGGER_SET_PRESCALER, 2), VX_NOT_SUPPORTED);
    EXPECT_EQ(Set(vx_Trigger, VX_TRIGGER_SET_LINE_PRESCALER, 1), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_Trigger(handle, 13, &handle, sizeof handle), VX_INVALID_PARAMETER);
    // The odd start value shows that the call has written the 0 itself. The size of 3 further down
    // is too small for the four bytes of the setting and is refused.
    uint32_t settings = 77;
    EXPECT_EQ(vx_Transfer(handle, VX_TRANSFER_GET_SUPPORTED, &settings, sizeof settings), 0);
    EXPECT_EQ(settings, 0);
    EXPECT_EQ(vx_Transfer(handle, VX_TRANSFER_GET_SUPPORTED, &settings, 3), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_Transfer(handle, 1000, &settings, sizeof settings), VX_NOT_SUPPORTED);
    EXPECT_EQ(Get(vx_PowerDelivery, VX_POWER_GET_PROFILE), 1);
    EXPECT_EQ(Set(vx_PowerDelivery, VX_POWER_SET_PROFILE, 4), 0);
    EXPECT_EQ(Set(vx_PowerDelivery, VX_POWER_SET_PROFILE, 8), VX_INVALID_PARAMETER);
    EXPECT_EQ(Get(vx_PowerDelivery, VX_POWER_GET_PROFILE), 4);
}

TEST_F(CaptureApi, ACallbackSeesRawFramesAndMayCallBack)
{
    // What the callback has found. The -1 means that a call was never made, which no expected code
    // could be confused with.
    struct Seen {
        uint32_t handle;
        char *image;
        int calls = 0, stopped = -1, waited = -1, right = 0;
    } seen{handle, images[0]};
    VxCallback callback{1,
                        [](void *context, VxRawFrame *frame, uint32_t *) {
                            auto &seen = *static_cast<Seen *>(context);
                            // Only the first frame is examined. Later ones return at once, as live
                            // pictures go on and would overwrite the results.
                            if (seen.calls++) return 0;
                            // The raw frame has one byte per pixel or more, so at least 752 * 480
                            // = 360960 bytes. Its target is already the first image of the ring,
                            // and its first byte is the 100 of the flat picture.
                            seen.right = frame->source_bytes >= 752 * 480 && frame->target == seen.image &&
                                         static_cast<uint8_t *>(frame->source)[0] == 100;
                            // No picture can come while this callback runs.
                            seen.waited = vx_FreezeVideo(seen.handle, VX_WAIT);
                            seen.stopped = vx_StopLiveVideo(seen.handle, 0);
                            return 0;
                        },
                        &seen, 0};
    ASSERT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
    EXPECT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), VX_ACCESS_DENIED);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    // The callback is removed while the pictures are still live. The fields of seen are not
    // atomic, so the test reads them only after this.
    EXPECT_EQ(vx_Callback(handle, VX_CALLBACK_REMOVE, &callback.id, sizeof callback.id), 0);
    EXPECT_EQ(vx_Callback(handle, VX_CALLBACK_REMOVE, &callback.id, sizeof callback.id), VX_NO_CAMERA);
    EXPECT_GE(seen.calls, 1);
    EXPECT_TRUE(seen.right);
    EXPECT_EQ(seen.waited, VX_ACCESS_DENIED);
    EXPECT_EQ(seen.stopped, VX_ACCESS_DENIED); // this very call of vx_CaptureVideo held the lock
}

// Each would wait for the other's callback to end.
TEST_F(CaptureApi, CallbacksOfTwoCamerasMayChangeEachOther)
{
    struct Side {
        uint32_t handle, other;
        std::atomic<int> calls = 0, failed = 0;
    } sides[2];
    constexpr int calls = 30;
    const auto meddle = [](void *context, VxRawFrame *, uint32_t *) {
        auto &[handle, other, count, failed] = *static_cast<Side *>(context);
        const int call = count;
        // After 30 calls a side leaves the other camera alone, so that both can settle for the
        // final check.
        if (call >= calls) return 0;
        // The calls take turns: 0 sets the area, 1 stops, 2 starts, 3 sets the area again. The
        // height differs between one area and the next, as call 0 gives 200 and call 3 gives 240.
        // The last one, call 29, is a start.
        const int code = call % 3 == 0   ? vx_SetImageAOI(other, 0, 0, 320, call % 2 ? 240 : 200)
                         : call % 3 == 1 ? vx_StopLiveVideo(other, 0)
                                         : vx_CaptureVideo(other, VX_DONT_WAIT);
        // A refusal because of the lock or an already running capture is expected here. Any other
        // code counts as a failure.
        failed += code && code != VX_ACCESS_DENIED && code != VX_CAPTURE_RUNNING;
        // The count rises only after the call has returned, so a count of 30 means that the last
        // change is over as well.
        count++;
        return 0;
    };
    const uint32_t fast = OpenWithoutPace();
    for (Side &side : sides) {
        side.handle = &side == sides ? handle : fast;
        side.other = &side == sides ? fast : handle;
        VxCallback callback{1, meddle, &side, 0};
        ASSERT_EQ(vx_Callback(side.handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
    }
    // Besides checking, this starts both captures at each poll. Otherwise a stopped camera would
    // make no more callbacks, and its count would stand still.
    const auto areLive = [&] { // a callback may have stopped the one whose turn it is
        for (const Side &side : sides) vx_CaptureVideo(side.handle, VX_DONT_WAIT);
        return sides[0].calls >= calls && sides[1].calls >= calls;
    };
    EXPECT_TRUE(Soon(areLive));
    EXPECT_EQ(sides[0].failed + sides[1].failed, 0);
    // After all the mutual changes the first camera must still deliver.
    Watch(handle, VX_EVENT_IMAGE_READY);
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    EXPECT_EQ(vx_ExitCamera(fast), 0);
}
