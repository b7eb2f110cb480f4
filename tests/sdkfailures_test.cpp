// Cameras behind the SDK, while the SDK fails and the cameras come and go.
#include "api/call.h"
#include "devicedriver/talvo/entries.h"
#include "simulatedcameras.h"
#include "standin.h"
#include "vexo.h"
#include <algorithm>
#include <atomic>
#include <thread>

namespace {

// These tests go through the C API as an application does: Plug connects cameras and writes the
// settings, Prepare readies image memory and the frame event, and Road runs from opening to
// closing. Failed counts the steps that gave an error, so an undisturbed road returns 0.
class ThreadsSdkFailures : public SimulatedCameras {
protected:
    // Odd numbers get board 0xE1 and even ones 0xE2, so a test picks the kind of camera by its
    // number. The keys of the caller come last in the section.
    static std::string Camera(int number, const char *keys = "")
    {
        return "[Camera" + std::to_string(number) + "]\nBoard = " + (number % 2 ? "0xE1" : "0xE2") +
               "\nPicture = ramp\nPace = free\nSignal = 500\nExposureTime = 100 20 1000000 1\n"
               "SensorWidth = 64\nSensorHeight = 32\nWidth = 64 16 64 4\nHeight = 32 4 32 2\n" +
               keys;
    }
    void Plug(const std::string &cameras)
    {
        Connect(cameras);
        // The stream is a temporary that closes at the end of the statement, so the file is
        // complete when Plug returns.
        std::ofstream(folder + "/settings.ini")
            << "[Parameters]\nTalvoCompatibilityModeEnabled = 1\nTargetMemUsage_MB = 0\n";
    }

    // Prepare and Road go on whatever has failed, as a careless application does, and return how many steps
    // failed.
    static int Prepare(uint32_t handle)
    {
        char *pixels;
        int32_t id = 0;
        VxEventInit event{VX_EVENT_IMAGE_READY, 0, 0};
        // Braces are evaluated from left to right, so the allocation sets id before the next call
        // reads it; ordinary arguments wouldn't promise that. The later calls run even if the
        // allocation fails.
        return Failed({vx_AllocImageMem(handle, 64, 32, 24, &pixels, &id), vx_AddSeqBuf(handle, id),
                       vx_Event(handle, VX_EVENT_INIT, &event, sizeof event),
                       vx_Event(handle, VX_EVENT_ENABLE, &event.id, sizeof event.id)});
    }
    static int Road(uint32_t patience) // ms
    {
        VxCameraList list{.count = 1, .cameras = {}};
        uint32_t handle = 0;
        // Gives up when no camera was opened. A list that fails on its own doesn't end the road.
        if (Failed({vx_GetCameraList(&list), vx_InitCamera(&handle, nullptr)}) && !handle) return 1;
        // vx_FreezeVideo counts in steps of 10 ms: a patience of 50 makes 5 ticks, one of 10'000
        // makes 1000.
        const int ticks = static_cast<int>(patience / 10);
        VxEventWait frame{VX_EVENT_IMAGE_READY, patience, 0, 0};
        // Prepare counts as one failed step, however many of its own failed. The last picture
        // needs a trigger, which the Signal key of Camera supplies. vx_ExitCamera is reached after
        // any failure, so that the next road finds the camera free.
        return Failed({vx_SetColorMode(handle, VX_CM_BGR8_PACKED), Prepare(handle),
                       vx_CaptureVideo(handle, VX_DONT_WAIT),
                       vx_Event(handle, VX_EVENT_WAIT, &frame, sizeof frame),
                       vx_SetImageAOI(handle, 8, 4, 32, 16), vx_SetFrameRate(handle, 50, nullptr),
                       vx_SetExposureTime(handle, 1, nullptr), vx_SetHardwareGain(handle, 29, 57, -1, -1),
                       vx_ParameterSet(handle, VX_PARAMETERS_SAVE_TO_CAMERA, nullptr, 0),
                       vx_StopLiveVideo(handle, VX_DONT_WAIT), vx_FreezeVideo(handle, ticks),
                       vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), vx_FreezeVideo(handle, ticks),
                       vx_ExitCamera(handle)});
    }
    static int Failed(std::initializer_list<int> codes)
    {
        return static_cast<int>(codes.size() - std::ranges::count(codes, VX_SUCCESS));
    }
};

using SdkFrames = ThreadsSdkFailures;

TEST_F(SdkFrames, CarryWhatTheCameraReports)
{
    // 70000 doesn't fit into 16 bits, so the image reports 70000 - 65536 = 4464.
    Plug(Camera(
        1, "UsableOffsetX = 70000\nTransferQueueMaxBlockCount = 9\nTransferQueueCurrentBlockCount = 2\n"));
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    VxImageInfo info{};
    EXPECT_EQ(Failed({Prepare(handle), vx_FreezeVideo(handle, patience / 10),
                      vx_GetImageInfo(handle, 1, &info, sizeof info), vx_ExitCamera(handle)}),
              0);
    EXPECT_EQ(info.filter_code, 70000 & 0xFFFF);
    EXPECT_EQ(info.format_code, 0);
    EXPECT_EQ(info.buffers, 9U);
    EXPECT_EQ(info.buffers_used, 2U);
}

// The entry points are dealt out to tests that run side by side.
constexpr size_t shares = 6;
// The parameter is the index to begin with: share 2 takes the entries 2, 8, 14 and so on, so the
// shares cover the whole table without overlap.
class ThreadsSdkEntries : public ThreadsSdkFailures, public testing::WithParamInterface<size_t> {};
INSTANTIATE_TEST_SUITE_P(, ThreadsSdkEntries, testing::Range<size_t>(0, shares));

TEST_P(ThreadsSdkEntries, TheNextTryWorksWhicheverFails)
{
// The table of entries is expanded with these two macros: NAME leaves the name as text with a
// comma, NOTHING leaves no trace.
#define NAME(name, arguments) #name,
#define NOTHING(name)
    constexpr const char *entries[] = {TALVO_ENTRIES(NAME, NOTHING)};
    Plug(Camera(1));
    // Shows that the road works undisturbed, so that trouble further down comes from the failed
    // call.
    ASSERT_EQ(Road(10'000), 0);
    int struck = 0;
    for (size_t index = GetParam(); index < std::size(entries); index += shares)
        for (const uint32_t call : {1, 16, 256}) { // later calls of an entry only repeat the earlier ones
            FailSdkCall(entries[index], call);
            // The result doesn't matter, since the failure may show at any step. The short
            // patience keeps the waits for missing frames brief.
            Road(50);
            // The entry wasn't called this often, so a higher number wouldn't strike either.
            if (!FailSdkCall("", 0)) break;
            struck++;
            ASSERT_EQ(Road(10'000), 0) << entries[index] << " failed at its call " << call;
        }
    EXPECT_GT(struck, 8); // how many depends on how many frames come
}

using SdkFailures = ThreadsSdkFailures;

TEST_F(SdkFailures, CostNeitherTheRightCameraNorWhatItKeeps)
{
    Plug(Camera(1) + Camera(3)); // the first is the right one
    std::vector<uint8_t> stored(200, 7);
    VxPersistentAccess bytes{0, 200, 0, 0, stored.data()};
    uint32_t initial = 1;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    ASSERT_EQ(Failed({vx_PersistentMemory(handle, VX_PERSISTENT_WRITE, &bytes, sizeof bytes),
                      vx_SetExposureTime(handle, 3, nullptr), vx_SetTriggerDelay(handle, 100),
                      vx_ParameterSet(handle, VX_PARAMETERS_SAVE_TO_CAMERA, nullptr, 0),
                      vx_Configuration(VX_CONFIGURATION_SET_INITIAL_SET, &initial, sizeof initial),
                      vx_ExitCamera(handle)}),
              0);

    using Opened = std::tuple<std::string, CDevice::Settings, CDevice::Settings, uint32_t, uint32_t>;
    std::optional<Opened> ever; // when nothing fails
    bool failed = true;
    // Round 0 fails nothing and records what a good opening looks like; the rounds after it are
    // compared with that.
    for (uint32_t call = 0; failed; call += 31) { // an opening has thousands
        FailSdkCall("", call);
        const int code = vx_InitCamera(&(handle = 0), nullptr);
        // Disarming can't report a failure in round 0, so !call keeps the loop going.
        failed = FailSdkCall("", 0) || !call;
        // An opening may fail, but one that succeeds must give the same camera, settings and
        // abilities as ever.
        if (code) continue;
        {
            // The lock ends with this block, before vx_ExitCamera is called.
            const CameraApiLock camera(static_cast<int>(handle));
            const Opened now(camera->GetStatus().serial, camera->GetSettings(), camera->DefaultSettings(),
                             camera->GetBoardFacts().abilities, camera->capture.Facts().triggerModes);
            if (!call) ever = now;
            EXPECT_TRUE(now == ever) << call;
        }
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }

    ASSERT_EQ(vx_InitCamera(&(handle = 0), nullptr), 0);
    failed = true;
    for (uint32_t call = 1; failed; call += 7) {
        FailSdkCall("", call);
        // This may fail halfway. It writes the same sevens that the camera already keeps, so they
        // must all be there afterwards in either case.
        vx_PersistentMemory(handle, VX_PERSISTENT_WRITE, &bytes, sizeof bytes);
        failed = FailSdkCall("", 0);
        // Cleared, so that the sevens counted below come from the camera. The read also refills
        // the buffer for the next write.
        std::ranges::fill(stored, 0);
        ASSERT_EQ(vx_PersistentMemory(handle, VX_PERSISTENT_READ, &bytes, sizeof bytes), 0);
        ASSERT_EQ(std::ranges::count(stored, 7), 200) << call;
    }
}

TEST_F(ThreadsSdkFailures, FourThreadsUseCamerasThatComeAndGo)
{
    // Two of the four cameras vanish after a few frames, so threads lose them in the middle of
    // their calls.
    Plug(Camera(1) + Camera(2) + Camera(3, "Unplug = 20\n") + Camera(4, "Unplug = 3\n"));
    std::atomic<int> pictures = 0;
    const auto use = [&] {
        for (int round = 0; round < 250; round++) {
            VxCameraList list{.count = 1, .cameras = {}};
            vx_GetCameraList(&list);
            uint32_t handle = 0;
            // With cameras coming and going there may be none to open, which is no error here.
            if (vx_InitCamera(&handle, nullptr) != VX_SUCCESS) continue;
            VxEventWait frame{VX_EVENT_IMAGE_READY, 20, 0, 0};
            pictures += !Failed({Prepare(handle), vx_CaptureVideo(handle, VX_DONT_WAIT),
                                 vx_Event(handle, VX_EVENT_WAIT, &frame, sizeof frame)});
            // Even rounds skip this and close the camera while it is live. Closing must succeed
            // even if the camera has gone.
            if (round % 2) vx_StopLiveVideo(handle, VX_DONT_WAIT);
            EXPECT_EQ(vx_ExitCamera(handle), 0);
        }
    };
    {
        // The threads are joined at the end of this block, so pictures is final when it is
        // checked.
        const std::jthread threads[] = {std::jthread(use), std::jthread(use), std::jthread(use),
                                        std::jthread(use)};
    }
    EXPECT_GT(pictures, 0);
    EXPECT_EQ(Road(10'000), 0);
}

} // namespace
