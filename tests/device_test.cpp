// Cameras are found, opened and closed, get lost and come back.
#include "api/call.h"
#include "cameraevents.h"
#include "core/insidecall.h"
#include "core/log.h"
#include "devicedriver/simulation/driver.h"
#include "simulatedcameras.h"
#include "xserver.h"
#include <csignal>
#include <random>
#include <sys/wait.h>
#include <thread>

namespace {

using Device = SimulatedCameras;

// Covers the ways to name a camera: by its ID, by device ID, and by 0 for any that is free. The
// order of the calls matters, as each success takes a camera away from the next.
TEST_F(Device, OpensTheCameraThatIsAskedFor)
{
    Connect("[Camera1]\nSerial=11\nCameraId=1\n[Camera2]\nSerial=22\nCameraId=7\nSensor=18\n"
            "[Camera3]\nSerial=33\nBoard=0x81\nCameraId=1\n");
    VxCameraList list{};
    // The count says how many entries the caller has room for. With 2 for three cameras the call
    // returns the true count and leaves the entries unfilled; the second call, with 3, fills them.
    list.count = 2;
    ASSERT_EQ(vx_GetCameraList(&list), 0);
    ASSERT_EQ(list.count, 3);
    EXPECT_EQ(list.cameras[2].device_id, 0);
    ASSERT_EQ(vx_GetCameraList(&list), 0);
    EXPECT_STREQ(list.cameras[2].serial, "33");
    EXPECT_EQ(list.cameras[2].device_id, 1001);

    // 7 opens Camera2, 0 then takes Camera1, and 1001 names Camera3, which leaves nothing for the
    // second 0. An ID in use is denied access, while 9, which no camera has, is not found. On
    // success a variable holds the handle from then on.
    uint32_t byCameraId = 7, first = 0, second = 0, network = 1001 | VX_BY_DEVICE_ID, taken = 7, none = 9;
    EXPECT_EQ(vx_InitCamera(&byCameraId, nullptr), 0);
    EXPECT_EQ(vx_InitCamera(&first, nullptr), 0);
    EXPECT_EQ(vx_InitCamera(&network, nullptr), 0);
    EXPECT_EQ(vx_InitCamera(&second, nullptr), 1000 + error::accessDenied);
    EXPECT_EQ(vx_InitCamera(&taken, nullptr), 1000 + error::accessDenied);
    EXPECT_EQ(vx_InitCamera(&none, nullptr), 1000 + error::noCamera);

    VxSensorInfo sensor;
    EXPECT_EQ(vx_GetSensorInfo(byCameraId, &sensor), 0);
    EXPECT_EQ(sensor.sensor_id, 18);
    EXPECT_EQ(sensor.color, 1);
    uint32_t device;
    EXPECT_EQ(vx_GetDeviceID(network, &device), 0);
    EXPECT_EQ(device, 1001);

    EXPECT_EQ(vx_ExitCamera(byCameraId), 0);
    // A closed handle returns 1, and the ID 7 that was refused above can be opened.
    EXPECT_EQ(vx_ExitCamera(byCameraId), 1);
    EXPECT_EQ(vx_InitCamera(&taken, nullptr), 0);
}

// A thread closes the camera, and this one opens it again as soon as it learns of the end. The
// report must not come before the camera is free, and twenty rounds give a report that is too
// early the chance to show.
TEST_F(Device, CanBeOpenedAgainWhenItsEndIsReported)
{
    Connect("[Camera1]\n");
    XServer server;
    void *window = XServer::Handle(server.OpenWindow(8, 8));
    // The wait has no limit, so it ends because the camera closes and not by a picture or a
    // timeout. Its code must therefore not be 0.
    const auto byEvent = [&] { EXPECT_NE(Await(handle, VX_EVENT_IMAGE_READY, UINT32_MAX), 0); };
    const auto byMessage = [&] { std::free(xcb_wait_for_event(server.connection)); };
    int refused[2] = {};
    for (int round = 0; round < 20; round++) {
        const bool message = round % 2;
        ASSERT_EQ(vx_InitCamera(&(handle = 0), nullptr), 0);
        Watch(handle, VX_EVENT_IMAGE_READY);
        ASSERT_EQ(vx_EnableMessage(handle, VX_MESSAGE_CLOSED, message ? window : nullptr), 0);
        // The handle is captured by value, so the thread closes the camera of its own round. It is
        // joined at the end of the round, after the attempt to open the camera again.
        const std::jthread closes([closed = handle] { EXPECT_EQ(vx_ExitCamera(closed), 0); });
        message ? byMessage() : byEvent();
        uint32_t next = 0;
        // The rounds alternate between event and message, and the bool picks the counter, so a
        // failure tells which of the two reports came too early.
        refused[message] += vx_InitCamera(&next, nullptr) != 0;
        vx_ExitCamera(next);
    }
    EXPECT_EQ(refused[0], 0) << "when a wait for an event ended";
    EXPECT_EQ(refused[1], 0) << "at VX_MESSAGE_CLOSED";
}

using ThreadsDevice = Device;

// A ring of images for raw frames.
void Prepare(CDevice &camera)
{
    camera.colors.SetMode(VX_CM_SENSOR_RAW8);
    for (int i = 0; i < 3; i++) camera.images.AddToSequence(camera.images.Allocate(752, 480, 8).id);
}

void Capture(CDevice &camera)
{
    Prepare(camera);
    camera.capture.CaptureVideo(CCaptureEngine::noWait);
}

// The camera goes twice: first live capture must go on after the return, then it must not, as it
// was stopped while the camera was away.
TEST_F(ThreadsDevice, GoesOnWhereItWasWhenItIsPluggedInAgain)
{
    Connect("[Camera1]\nUnplug=5\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    camera->Sensor().SetExposure(2);
    for (const uint32_t event :
         {VX_EVENT_UNPLUGGED, VX_EVENT_RECONNECTED, VX_EVENT_IMAGE_READY, VX_EVENT_ANY_UNPLUGGED})
        Watch(handle, event);
    Capture(*camera);

    EXPECT_EQ(Await(handle, VX_EVENT_UNPLUGGED), 0);
    // The loss is reported to the camera's handle and, under handle 0, for the library as a whole.
    EXPECT_EQ(Await(0, VX_EVENT_ANY_UNPLUGGED), 0);
    {
        const CameraApiLock lock(static_cast<int>(handle)); // without which it can't come back
        double requested = 5;
        EXPECT_EQ(vx_SetExposureTime(handle, requested, nullptr), VX_NO_CAMERA);
        // The call fails, but it still writes back the 2 ms in force in place of the 5 that were
        // asked for.
        EXPECT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &requested, sizeof requested), VX_NO_CAMERA);
        EXPECT_NEAR(requested, 2, 0.1); // the exposure in force
        EXPECT_EQ(vx_SetFrameRate(handle, 5, nullptr), VX_NO_CAMERA);
        int32_t last = 0;
        EXPECT_EQ(vx_GetError(handle, &last, nullptr), 0);
        EXPECT_EQ(last, VX_NO_CAMERA);
        EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 320, 240), VX_NO_CAMERA); // and doesn't end live capture
        uint32_t frame = VX_EVENT_IMAGE_READY;
        // Forgets pictures that came before the loss, so the wait below is for one taken after the
        // return.
        vx_Event(handle, VX_EVENT_RESET, &frame, sizeof frame);
    }
    EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    EXPECT_TRUE(camera->capture.IsLiveRequested());
    EXPECT_NEAR(camera->Sensor().GetExposure(), 2, 0.1);

    // Live capture is running again, so the camera is lost a second time after five more pictures.
    EXPECT_EQ(Await(handle, VX_EVENT_UNPLUGGED), 0);
    {
        const CameraApiLock lock(static_cast<int>(handle));
        EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0); // for after the live picture
        EXPECT_EQ(vx_StopLiveVideo(handle, VX_FORCE_STOP), 0);
    }
    EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    // Live capture stays off, and the trigger mode set during the absence is in force.
    EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 0);
    EXPECT_EQ(camera->capture.GetTriggerMode(), VX_TRIGGER_SOFTWARE);
}

// Makes the first request of a return fail, then the second, and so on, and expects the same
// settings after each. The lock is held throughout, so that the library's own thread can't bring
// the camera back in between.
TEST_F(Device, ComesBackAsItWasWhateverFailsAtFirst)
{
    Connect("[Camera1]\nPicture=flat:9\nPace=free\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const CameraApiLock camera(static_cast<int>(handle));
    ASSERT_EQ(vx_SetImageAOI(handle, 16, 16, 320, 240), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, 3, nullptr), 0);
    ASSERT_EQ(vx_SetHardwareGain(handle, 40, 0, 0, 0), 0);
    // No frames come: each would need a request of its own, and so move the one that fails.
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
    Capture(*camera);
    const CDevice::Settings before = camera->GetSettings();
    // The list is read while the camera is there and handed to OnCamerasChanged by hand, which
    // stands for the camera being plugged in again.
    const auto cameras = CCameraList::Instance().Read();
    // A copy of the entry with an index of the network range, marked as free, so that nothing but
    // its kind speaks against it.
    auto ofNetwork = cameras[0];
    ofNetwork.deviceIndex = 1001;
    ofNetwork.inUse = false;
    int tries = 0;
    // The driver counts failAt down, and 0 means that the failure has happened. If a return needs
    // fewer requests than at, the counter doesn't get to 0 and the loop ends: every request has
    // then failed once.
    for (int &failAt = simulation::Driver::failAt, at = 1; failAt == 0; at++) {
        // An empty list is what the camera sees when it is unplugged. False means that there is
        // nothing to try again yet.
        EXPECT_FALSE(camera->OnCamerasChanged({}));
        EXPECT_FALSE(camera->IsWaitingFor(ofNetwork)); // which has numbers of its own
        failAt = at;
        // True asks for another try. The failure strikes once, so a later try gets through.
        while (camera->OnCamerasChanged(cameras)) {
            tries++;
            // If it no longer waits for its entry, the camera is open again and a call would
            // succeed, so the refusals below are checked in the other case alone.
            if (!camera->IsWaitingFor(cameras[0])) continue; // only its live capture is still to come
            EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), VX_NO_CAMERA);
            EXPECT_EQ(vx_SetExposureTime(handle, 5, nullptr), VX_NO_CAMERA);
        }
        EXPECT_EQ(camera->GetSettings(), before) << at;
        EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1) << at;
    }
    // The counter is static and still holds a rest here, which would make a request of a later
    // test fail.
    simulation::Driver::failAt = 0;
    // Without one failed try the loop would have proved nothing.
    EXPECT_GT(tries, 0);
}

// Opens the camera's driver, as another process may do for a moment.
std::unique_ptr<devicedriver::IDriver> Seize(uint32_t deviceId)
{
    for (;; std::this_thread::sleep_for(std::chrono::milliseconds(1))) try {
            auto driver = CCameraList::Instance().CreateDeviceDriver(deviceId);
            if (driver->Open() == devicedriver::status::success) return driver;
        } catch (const KEMErrorException &) { // not yet plugged in again
        }
}

// Both cameras have the same serial number, so the number alone can't tell which of them has come
// back.
TEST_F(ThreadsDevice, ComesBackWhenItIsReadyAndLeavesItsTwinAlone)
{
    Connect("[Camera1]\nSerial=77\n[Camera2]\nSerial=77\n");
    uint32_t handle = 1 | VX_BY_DEVICE_ID, twin = 2 | VX_BY_DEVICE_ID, device = 0;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    Prepare(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    Watch(handle, VX_EVENT_RECONNECTED);
    std::unique_ptr<devicedriver::IDriver> other;
    {
        const CameraApiLock lock(static_cast<int>(handle)); // without which it can't come back
        ASSERT_EQ(vx_Renumerate(handle, 0), 0);
        // Taken under the lock, before the library can open the camera itself. From here on device
        // 1 is present but busy.
        other = Seize(1);
    }
    // This wait is meant to run out. A free twin with the same serial number is there all the time
    // and must not be taken in place of the camera, which is why it can be opened below.
    EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED, 700), VX_TIMED_OUT);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), VX_NO_CAMERA);
    EXPECT_EQ(vx_InitCamera(&twin, nullptr), 0);
    // Ends the hindrance, and the library must then get the camera without another unplugging.
    other->Close();
    EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(vx_GetDeviceID(handle, &device), 0);
    EXPECT_EQ(device, 1);
}

TEST_F(Device, ComesBackWhenItsTwinWasUnpluggedWithIt)
{
    Connect("[Camera1]\nSerial=77\n[Camera2]\nSerial=77\n");
    uint32_t handles[] = {1 | VX_BY_DEVICE_ID, 2 | VX_BY_DEVICE_ID};
    for (uint32_t &handle : handles) {
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        Watch(handle, VX_EVENT_RECONNECTED);
    }
    // The first round unplugs the cameras in the order 0, 1, the second in the order 1, 0, as the
    // order of the return must not decide which handle gets which device.
    for (int i = 0; i < 2; i++) {
        for (const int first : {i, 1 - i}) ASSERT_EQ(vx_Renumerate(handles[first], 0), 0);
        // Device IDs start at 1 in the order of the handles, so the first handle must find 1 and
        // the second 2.
        for (uint32_t id = 1; const uint32_t handle : handles) {
            uint32_t device = 0;
            EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED, 5000), 0);
            EXPECT_EQ(vx_GetDeviceID(handle, &device), 0);
            EXPECT_EQ(device, id++);
        }
    }
}

TEST_F(Device, LeavesASensorAloneThatItWasAskedNotToStart)
{
    Connect("[Camera1]\nSensor=97\n");
    // The flag stands in the handle, which the call replaces, so it must be set anew before each
    // opening.
    const auto open = [this] {
        handle = VX_WITHOUT_SENSOR;
        EXPECT_EQ(vx_InitCamera(&handle, nullptr), 0);
    };
    // Reads 64 registers past the library's sensor code. Starting the sensor would show as a
    // difference between two such copies.
    const auto readSensor = [this] {
        std::array<uint8_t, 64> registers{};
        EXPECT_EQ(vx_ReadI2C(handle, VX_I2C_INTERNAL_DEVICE | 0x90, 0, registers.data(), registers.size()),
                  0);
        return registers;
    };
    open();
    const auto before = readSensor();
    Watch(handle, VX_EVENT_RECONNECTED);
    ASSERT_EQ(vx_Renumerate(handle, 0), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED, 5000), 0);
    // Neither the return after an unplugging nor a second opening may touch the registers.
    EXPECT_EQ(readSensor(), before);
    ASSERT_EQ(vx_ExitCamera(handle), 0);
    open();
    EXPECT_EQ(readSensor(), before);
}

// The thread that watches the list waits for another camera, while this one goes and comes back.
TEST_F(Device, ComesBackThoughNobodySawItGo)
{
    Connect("[Camera1]\n[Camera2]\n");
    uint32_t other = 1 | VX_BY_DEVICE_ID;
    handle = 2 | VX_BY_DEVICE_ID;
    // The | makes both calls, where || would leave out the second after a failure. Their order
    // isn't fixed, but each names its own device.
    ASSERT_EQ(vx_InitCamera(&other, nullptr) | vx_InitCamera(&handle, nullptr), 0);
    Watch(0, VX_EVENT_ANY_UNPLUGGED);
    Watch(handle, VX_EVENT_RECONNECTED);
    {
        // Holding the other camera keeps the thread that handles its loss waiting for the lock.
        const CameraApiLock busy(static_cast<int>(other));
        ASSERT_EQ(vx_Renumerate(other, 0), 0);
        ASSERT_EQ(Await(0, VX_EVENT_ANY_UNPLUGGED), 0);
        ASSERT_EQ(vx_Renumerate(handle, 0), 0);
        // Both cameras are listed again before the lock is released, so the thread gets to see a
        // list from which this camera doesn't seem to have been missing.
        EXPECT_TRUE(Soon([] { return CCameraList::Instance().Read().size() == 2; }));
    }
    EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED, 10'000), 0);
}

TEST_F(Device, SleepsUntilTheNextCapture)
{
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const auto sleeps = [this] { return vx_CameraStatus(handle, VX_STATUS_STANDBY, VX_QUERY); };
    EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 1), 0);
    // A capture that fails for want of memory must not wake the camera.
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), VX_NO_IMAGE_MEMORY);
    EXPECT_EQ(sleeps(), 1);
    // Must be woken here, as Prepare sets the color mode, which is refused in standby.
    EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 0), 0);
    Prepare(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 1), 0);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    // This call is refused because a trigger is set, and so the camera goes on sleeping.
    EXPECT_EQ(vx_CaptureVideo(handle, VX_WAIT), VX_TRIGGER_ACTIVE);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
    EXPECT_EQ(sleeps(), 1);
    // Setting the mode or the converter is refused in standby, while asking for the converter
    // still works.
    EXPECT_EQ(vx_SetColorMode(handle, VX_CM_BGR8_PACKED), VX_IN_STANDBY);
    EXPECT_EQ(vx_SetColorConverter(handle, VX_CM_BGR8_PACKED, VX_CONVERTER_BEST), VX_IN_STANDBY);
    uint32_t converter = 0;
    EXPECT_EQ(vx_GetColorConverter(handle, VX_CM_BGR8_PACKED, &converter, nullptr, nullptr), 0);
    EXPECT_EQ(converter, VX_CONVERTER_NORMAL);
    // The first capture that really starts ends the standby by itself.
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(sleeps(), 0);
}

TEST_F(Device, WritesOnlyWhatFailedIntoTheLogOfFailures)
{
    Connect("[Camera1]\n");
    // The settings and both logs are named without a folder, so the test moves into its own before
    // the camera is opened.
    std::filesystem::current_path(folder);
    std::ofstream("settings.ini") << "[Parameters]\nLogError = 1\nLogBoardIO = 1\n";
    // A file that doesn't exist gives an empty line, just as an empty one does, so either passes
    // as a log without failures.
    const auto firstLine = [](const char *name) {
        std::string line;
        std::getline(std::ifstream(name), line);
        return line;
    };
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    Watch(handle, VX_EVENT_IMAGE_READY);
    // A wait that times out returns a code other than 0, but it must not appear in the log of
    // failures.
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY, 1), VX_TIMED_OUT);
    Prepare(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
    EXPECT_EQ(firstLine("VOD2Avudad-Error.log"), "");
    int day, month, year, hour, minute, second;
    // Six fields read means that the line starts with a date and a time. Their values aren't
    // checked.
    EXPECT_EQ(std::sscanf(firstLine("VOD2Avudad-BoardIO.log").c_str(), "%2d/%2d/%4d, %2d:%2d:%2d", &day,
                          &month, &year, &hour, &minute, &second),
              6);
}

TEST_F(Device, ShowsRawFramesToTheApplicationBeforeTheirConversion)
{
    Connect("[Camera1]\nPicture=flat:5\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    VxCallback callback{};
    callback.kind = 1;
    // The struct is its own context, so the callback can tell by the kind that it gets back the
    // pointer that was registered.
    callback.context = &callback;
    // A lambda without captures turns into the plain function pointer that the library takes. What
    // it needs must come through the context.
    callback.function = [](void *context, VxRawFrame *frame, uint32_t *) {
        EXPECT_EQ(static_cast<VxCallback *>(context)->kind, 1);
        // The source may be larger than the picture, but the target is exactly 752 * 480 = 360960
        // bytes. The change of the first byte from 5 to 7 must reach the finished image, which
        // shows that the callback comes before the conversion.
        EXPECT_GE(frame->source_bytes, 752 * 480);
        EXPECT_EQ(frame->target_bytes, 752 * 480);
        EXPECT_EQ(*static_cast<uint8_t *>(frame->source), 5);
        *static_cast<uint8_t *>(frame->source) = 7;
        EXPECT_EQ(vx_ExitCamera(1), VX_ACCESS_DENIED); // not from here
        return 0;
    };
    EXPECT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
    // One callback at a time: the second registration is refused while the first is in force, and
    // a second removal finds nothing.
    EXPECT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), VX_ACCESS_DENIED);
    Prepare(*camera);
    camera->capture.FreezeVideo(CCaptureEngine::waitForever);
    EXPECT_EQ(*camera->images.Find(0)->pixels, 7);
    EXPECT_EQ(vx_Callback(handle, VX_CALLBACK_REMOVE, &callback.id, sizeof callback.id), 0);
    EXPECT_EQ(vx_Callback(handle, VX_CALLBACK_REMOVE, &callback.id, sizeof callback.id), VX_NO_CAMERA);
}

TEST_F(ThreadsDevice, HandsOutLivePicturesWhileItsRingChanges)
{
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    Capture(*camera);
    ASSERT_EQ(vx_InitImageQueue(handle, 0), 0);

    uint64_t last = 0;
    char *memory = nullptr;
    int32_t id = 0;
    const auto next = [&] { // frames may be lost while this thread gets no time
        // A lost frame is reported in place of a picture and is no failure here, so the loop asks
        // again. Other codes go back to the test.
        int code;
        while ((code = vx_WaitForNextImage(handle, patience, &memory, &id)) == VX_FRAME_LOST) {}
        return code;
    };
    for (int i = 0; i < 10; i++) {
        ASSERT_EQ(next(), 0);
        VxImageInfo info;
        EXPECT_EQ(vx_GetImageInfo(handle, id, &info, sizeof info), 0);
        // Numbers may have gaps, as frames get lost, but they must rise.
        EXPECT_GT(info.frame_number, last);
        last = info.frame_number;
        // A picture from the queue is locked for the application. With three images in the ring,
        // capture would soon run out of room if they weren't unlocked.
        EXPECT_EQ(vx_UnlockSeqBuf(handle, id, memory), 0);
    }
    int32_t added = 0;
    EXPECT_EQ(vx_AllocImageMem(handle, 752, 480, 8, &memory, &added), 0);
    EXPECT_EQ(vx_AddSeqBuf(handle, added), 0);
    // Goes on until the image that was added during capture is handed out, which shows that the
    // running capture took it into its ring.
    while (id != added) {
        ASSERT_EQ(next(), 0);
        EXPECT_EQ(vx_UnlockSeqBuf(handle, id, memory), 0);
    }
    EXPECT_EQ(vx_ExitImageQueue(handle), 0);
    EXPECT_EQ(vx_ClearSeqBufs(handle), 0);
    // Without a ring there is nowhere to put a frame, so clearing it ends live capture.
    EXPECT_FALSE(camera->capture.IsCaptureRunning());
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

TEST_F(ThreadsDevice, ClosingEndsTheWaitForAPicture)
{
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    ASSERT_EQ(vx_InitImageQueue(handle, 0), 0);
    std::thread waiting([this] { EXPECT_EQ(vx_WaitForNextImage(handle, UINT32_MAX, nullptr, nullptr), 1); });
    // Gives the thread time to enter its wait. It must be joined before the handle is used again,
    // as it reads the same variable.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(vx_ExitCamera(handle), 0);
    waiting.join();
    EXPECT_EQ(vx_InitCamera(&handle, nullptr), 0);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

// A call that holds the camera's handle may wait for the callback, too.
TEST_F(ThreadsDevice, ClosingEndsTheWaitsOfACallback)
{
    Connect("[Camera1]\n[Camera2]\n");
    // Static, because the waits and the callback are plain functions that can't capture.
    static uint32_t other;
    ASSERT_EQ(vx_InitCamera(&(other = 2), nullptr), 0);
    ASSERT_EQ(vx_InitImageQueue(other, 0), 0);
    static std::atomic<bool> called;
    using Wait = void (*)(uint32_t handle);
    // The camera's own event, its own queue, and the queue of another camera, which captures
    // nothing and isn't closed, so that wait can't end by itself.
    const Wait waits[] = {
        [](uint32_t handle) { EXPECT_NE(Await(handle, VX_EVENT_RECONNECTED, UINT32_MAX), VX_TIMED_OUT); },
        [](uint32_t handle) { EXPECT_NE(vx_WaitForNextImage(handle, UINT32_MAX, nullptr, nullptr), 0); },
        [](uint32_t) { EXPECT_NE(vx_WaitForNextImage(other, UINT32_MAX, nullptr, nullptr), 0); },
    };
    for (const Wait wait : waits) {
        ASSERT_EQ(vx_InitCamera(&(handle = 1), nullptr), 0);
        Watch(handle, VX_EVENT_RECONNECTED);
        ASSERT_EQ(vx_InitImageQueue(handle, 0), 0);
        // Carries the wait and the handle to the callback. It lives for one round, so the camera
        // must be closed before the round ends.
        struct {
            Wait wait;
            uint32_t handle;
        } what{wait, handle};
        VxCallback callback{};
        callback.kind = VX_CALLBACK_RAW_FRAME;
        callback.context = &what;
        callback.function = [](void *context, VxRawFrame *, uint32_t *) {
            // Naming the type of a local variable needs no capture, so decltype is allowed here.
            const auto &[wait, handle] = *static_cast<decltype(what) *>(context);
            called = true;
            wait(handle);
            return 0;
        };
        ASSERT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
        called = false;
        Capture(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
        ASSERT_TRUE(Soon([] { return called.load(); }));
        // Stopping has to wait for the callback while it holds the handle. Closing must get
        // through nevertheless, end the callback's wait, and so let this call end too; the thread
        // is joined at the end of the round.
        const std::jthread stops([this] { vx_StopLiveVideo(handle, VX_FORCE_STOP); });
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(Device, GoesOnWhenAThreadEndsThatWaitedForACallback)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The address sanitizer takes the frames that a cancelled thread leaves for an overflow";
#endif
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    ASSERT_EQ(vx_InitImageQueue(handle, 0), 0);
    static std::atomic<bool> called = false, released = false;
    VxCallback callback{};
    callback.kind = VX_CALLBACK_RAW_FRAME;
    // Keeps the camera's thread in the callback until the test releases it, so that the calls
    // below really have to wait.
    callback.function = [](void *, VxRawFrame *, uint32_t *) {
        called = true;
        Soon([] { return released.load(); });
        return 0;
    };
    ASSERT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
    Capture(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    ASSERT_TRUE(Soon([] { return called.load(); }));
    // Starts the call, gives it 50 ms to reach its wait, and cancels the thread there. The thread
    // is handed back because the caller decides when to join it.
    const auto cancelled = [](auto call) {
        std::thread thread(call);
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        EXPECT_EQ(::pthread_cancel(thread.native_handle()), 0);
        return thread;
    };
    cancelled([this] { vx_WaitForNextImage(handle, UINT32_MAX, nullptr, nullptr); }).join();
    // Changing the area has to wait for the running callback, so this thread is ended in another
    // wait than the one before.
    cancelled([this] { vx_SetImageAOI(handle, 0, 0, 320, 240); }).join();
    ASSERT_EQ(vx_ImageQueue(handle, VX_IMAGE_QUEUE_CANCEL, nullptr, 0), 0); // nobody waits any more
    released = true;
    // The picture that the callback held up is delivered to a new wait, so the ended threads have
    // taken nothing with them.
    EXPECT_EQ(vx_WaitForNextImage(handle, patience, nullptr, nullptr), 0);

    EXPECT_EQ(vx_ExitImageQueue(handle), 0); // which keeps the ring's images

    // Closing can't be left halfway.
    released = called = false;
    ASSERT_TRUE(Soon([] { return called.load(); }));
    // The cancellation arrives while closing waits for the callback. It is joined after the
    // release, and the handle must then be invalid: the closing was carried through.
    std::thread closes = cancelled([this] { vx_ExitCamera(handle); });
    released = true;
    closes.join();
    EXPECT_EQ(vx_ExitCamera(handle), VX_INVALID_HANDLE);
}

TEST_F(Device, OutlivesThreadsThatTheApplicationEnds)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The address sanitizer takes the frames that a cancelled thread leaves for an overflow";
#endif
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    Prepare(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    // With the trigger set and no trigger given, no picture comes, so the thread is still waiting
    // when it is cancelled.
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    std::thread waiting([this] { vx_FreezeVideo(handle, VX_WAIT); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(::pthread_cancel(waiting.native_handle()), 0);
    waiting.join();
    EXPECT_EQ(vx_StopLiveVideo(handle, VX_FORCE_STOP), 0);

    VxCallback callback{};
    callback.kind = 1;
    // Ends the library's own thread from within, in place of returning. The closing below must not
    // wait for that thread's work to finish.
    callback.function = [](void *, VxRawFrame *, uint32_t *) -> int { ::pthread_exit(nullptr); };
    EXPECT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
    EXPECT_EQ(vx_ForceTrigger(handle), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

TEST_F(Device, ReportsLossesAfterAThreadHasEndedThatWaitedForTheFirstPicture)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The address sanitizer takes the frames that a cancelled thread leaves for an overflow";
#endif
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    char *memory;
    int32_t image;
    ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 24, &memory, &image), 0);
    ASSERT_EQ(vx_AddSeqBuf(handle, image), 0);
    Watch(handle, VX_EVENT_FRAME_LOST);
    // No trigger is given yet, so the thread below waits for its first picture while capture is
    // already running.
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
    std::thread waiting([this] { vx_CaptureVideo(handle, patience / 10); });
    EXPECT_TRUE(Soon([&] { return camera->capture.IsCaptureRunning(); }));
    EXPECT_EQ(::pthread_cancel(waiting.native_handle()), 0); // takes effect in the wait
    waiting.join();
    // Locks the only image of the ring, so the next frame has no place and must be reported as
    // lost, although the thread that started the capture is gone.
    ASSERT_EQ(vx_LockSeqBuf(handle, image, memory), 0);
    ASSERT_TRUE(Soon([this] { return vx_ForceTrigger(handle) == 0; }));
    EXPECT_EQ(Await(handle, VX_EVENT_FRAME_LOST), 0);
}

// While the first picture is in a callback, the others wait in the driver, which hasn't room for all of them.
TEST_F(ThreadsDevice, DeliversOrReportsEachTriggeredPictureWhenItIsUnplugged)
{
    // Must be more than the driver has room for while the callback holds the first frame, or
    // nothing would get lost and the last check would fail.
    constexpr uint32_t triggers = 40;
    Connect("[Camera1]\nSensor=539\n"); // it takes triggers while the application is called
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    char *image;
    int32_t id;
    ASSERT_EQ(vx_AllocImageMem(handle, 1936, 1216, 32, &image, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, image, id), 0);
    for (const uint32_t event : {VX_EVENT_IMAGE_READY, VX_EVENT_UNPLUGGED}) Watch(handle, event);
    static std::atomic<bool> released = false;
    VxCallback callback{};
    callback.kind = VX_CALLBACK_RAW_FRAME;
    callback.function = [](void *, VxRawFrame *, uint32_t *) {
        Soon([] { return released.load(); });
        return 0;
    };
    ASSERT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    // A trigger may be refused for a moment, so each is repeated until it is accepted. Exactly 40
    // are taken in the end.
    for (uint32_t taken = 0; taken < triggers; taken++)
        ASSERT_TRUE(Soon([this] { return vx_ForceTrigger(handle) == 0; })) << taken;
    std::this_thread::sleep_for(std::chrono::milliseconds(50)); // no frame is left that could report losses
    ASSERT_EQ(vx_Renumerate(handle, 0), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_UNPLUGGED), 0);
    released = true;
    uint32_t came = 0;
    VxCaptureErrors lost{};
    EXPECT_TRUE(Soon([&] {
        // One wait may stand for several pictures, so their count is added and not 1. The losses
        // are a running total and are read anew each time.
        VxEventWait frame{VX_EVENT_IMAGE_READY, 1, 0, 0};
        if (vx_Event(handle, VX_EVENT_WAIT, &frame, sizeof frame) == 0) came += frame.count;
        EXPECT_EQ(vx_CaptureStatus(handle, VX_CAPTURE_STATUS_GET, &lost, sizeof lost), 0);
        return came + lost.total >= triggers;
    }));
    // The loop also stops above 40; the exact comparison makes sure that no picture is counted
    // both as delivered and as lost.
    EXPECT_EQ(came + lost.total, triggers);
    // More than a few must arrive, so reporting everything as lost wouldn't pass.
    EXPECT_GT(came, 6U);
    EXPECT_GT(lost.total, 0U);
}

TEST_F(ThreadsDevice, ClosesItselfWhenItIsUnplugged)
{
    Connect("[Camera1]\nUnplug=5\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    EXPECT_EQ(vx_EnableAutoExit(handle, VX_QUERY), 0);
    EXPECT_EQ(vx_EnableAutoExit(handle, 1), 0);
    EXPECT_EQ(vx_EnableAutoExit(handle, VX_QUERY), 1);
    Watch(handle, VX_EVENT_UNPLUGGED);
    Watch(0, VX_EVENT_ANY_PLUGGED_IN);
    Capture(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    EXPECT_EQ(Await(handle, VX_EVENT_UNPLUGGED), 0);
    // Waits until the camera is back in the list, as it couldn't be opened before.
    EXPECT_EQ(Await(0, VX_EVENT_ANY_PLUGGED_IN), 0);
    // The handle is already closed, so a second closing returns 1 as for any closed handle.
    EXPECT_EQ(vx_ExitCamera(handle), 1);
    EXPECT_EQ(vx_InitCamera(&(handle = 0), nullptr), 0);
}

TEST_F(Device, OutlivesAThreadThatIsEndedWhileItWaitsForItsTurn)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The address sanitizer takes the frames that a cancelled thread leaves for an overflow";
#endif
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    {
        // While the lock is held, the call of the thread can't begin and waits for its turn.
        // Closing afterwards needs the same turn and must still get it.
        const CameraApiLock lock(static_cast<int>(handle));
        std::thread waiting([this] { vx_GetCameraType(handle); });
        EXPECT_EQ(::pthread_cancel(waiting.native_handle()), 0); // takes effect in the wait
        waiting.join();
    }
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

TEST_F(Device, StaysWithTheParentOfAForkedChild)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The child waits for ever if a thread of its parent was in the sanitizer's allocator";
#endif
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    Watch(handle, VX_EVENT_IMAGE_READY);
    Capture(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    // A picture has arrived, so capture and its threads are at work at the moment of the fork.
    ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    const pid_t child = ::fork();
    if (child == 0) {
        ::alarm(60);
        // In the child the handle isn't open, so both calls return 1. An abort ends the child by a
        // signal, which the parent sees as not exited.
        if (vx_FreezeVideo(handle, VX_WAIT) != 1 || vx_ExitCamera(handle) != 1) std::abort();
        std::exit(0); // which a sanitizer may change: to the child, what its parent's threads hold is lost
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFEXITED(status));
    // The parent's capture must go on after the child has ended.
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
}

TEST_F(Device, ComesBackToAForkedChild)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The child waits for ever if a thread of its parent was in the sanitizer's allocator";
#endif
    // The second and third camera are for the child. Board 0xE1 puts the third behind the SDK,
    // under the device ID 2001.
    Connect("[Camera1]\n[Camera2]\nUnplug=2\n[Camera3]\nBoard=0xE1\nSensor=19\nUnplug=2\n");
    CLibrary::Instance().talvoCompatibility = 1;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0); // the parent watches its cameras
    Watch(handle, VX_EVENT_UNPLUGGED);
    // This thread waits during the fork and doesn't exist in the child, where its wait must do no
    // harm. In the parent it returns when the camera is closed, before it is joined.
    const std::jthread waiting([this] { Await(handle, VX_EVENT_UNPLUGGED); }); // to the camera's end
    Capture(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    const pid_t child = ::fork();
    if (child == 0) {
        ::alarm(60);
        for (uint32_t own : {2 | VX_BY_DEVICE_ID, 2001 | VX_BY_DEVICE_ID}) { // the other is behind the SDK
            // Leaves by _exit, without the destructors and exit handlers that the child has copied
            // from its parent. The code 1 tells the parent of a failure.
            if (vx_InitCamera(&own, nullptr) != 0) ::_exit(1);
            Watch(own, VX_EVENT_RECONNECTED);
            // Fails if the camera is unplugged before the call returns.
            Attempt([&] { Capture(*CLibrary::Instance().GetDevice(static_cast<int>(own))); });
            // The camera is unplugged after two pictures, and its return shows that the child has
            // a working watch over the list of its own.
            if (Await(own, VX_EVENT_RECONNECTED) != 0) ::_exit(1);
        }
        ::_exit(0);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

// The waits of a callback end when its camera is closed, or after a moment; those of its child don't.
TEST_F(Device, LetsAChildWaitThatWasForkedInACallback)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The child waits for ever if a thread of its parent was in the sanitizer's allocator";
#endif
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    static std::atomic<bool> called = false;
    static pid_t child = 0;
    VxCallback callback{};
    callback.kind = VX_CALLBACK_RAW_FRAME;
    callback.function = [](void *, VxRawFrame *, uint32_t *) {
        called = true;
        // Waits until the camera is being closed, when the waits of this callback are cut short,
        // and forks in that state. In the parent child is then not 0, so later callbacks return at
        // once.
        if (child || !Soon(CallbackOfCamera::IsClosing)) return 0;
        child = ::fork();
        if (child) return 0;
        Watch(0, VX_EVENT_ANY_PLUGGED_IN);
        ::_exit(Await(0, VX_EVENT_ANY_PLUGGED_IN, 300) != VX_TIMED_OUT || InsideCallback::WaitLimit());
    };
    ASSERT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
    Capture(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    ASSERT_TRUE(Soon([] { return called.load(); }));
    EXPECT_EQ(vx_ExitCamera(handle), 0);
    int status = 0;
    // The callback's thread has written child. Reading it here relies on vx_ExitCamera returning
    // after the callback has ended.
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    // The child leaves with 0 if its wait lasted the full 300 ms and no limit for callbacks is
    // left in force.
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0);
}

// Tells whether a thread blocks a signal, from the hexadecimal mask in its status file. Signal n
// is bit n - 1: SIGTERM is 15, so it is bit 14, or 0x4000. The 7 skips the name SigBlk and its
// colon.
bool Blocks(const std::filesystem::path &thread, int signal)
{
    std::ifstream status(thread / "status");
    const std::string text(std::istreambuf_iterator<char>(status), {});
    const size_t mask = text.find("SigBlk:");
    // A thread may end between the listing and the reading. It counts as blocking, so that it
    // doesn't fail the test.
    return mask == std::string::npos // it has just ended
           || std::stoull(text.substr(mask + 7), nullptr, 16) >> (signal - 1) & 1;
}

TEST_F(Device, LeavesTheSignalsOfTheProcessToTheApplication)
{
    Connect("[Camera1]\nUnplug=5\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    VxCallback callback{};
    callback.kind = 1;
    callback.function = [](void *, VxRawFrame *, uint32_t *) {
        EXPECT_FALSE(Blocks("/proc/thread-self", SIGSEGV)); // its crash handler sees what happens here
        return 0;
    };
    EXPECT_EQ(vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback), 0);
    Watch(handle, VX_EVENT_RECONNECTED);
    Capture(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    // After a return, the threads that capture and that watch the list have had to work, so they
    // are there to be looked at.
    EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    int others = 0;
    for (const auto &thread : std::filesystem::directory_iterator("/proc/self/task")) {
        // The test's own thread belongs to the application and is checked below the loop, with the
        // opposite result.
        if (thread.path().filename() == std::to_string(::gettid())) continue;
        EXPECT_TRUE(Blocks(thread, SIGTERM));
        others++;
    }
    // Makes sure that the loop has met threads of the library at all.
    EXPECT_GT(others, 3);
    // A signal to the process goes to a thread that doesn't block it, which leaves the
    // application's.
    EXPECT_FALSE(Blocks("/proc/thread-self", SIGTERM));
}

TEST_F(ThreadsDevice, GoesOnWhenItsClosingIsRefused)
{
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    Prepare(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    {
        const CameraApiLock lock(static_cast<int>(handle));
        // Plays a callback of another camera that closes this one while its lock is taken. It is
        // refused instead of waiting. The thread is declared after the lock and so joined before
        // the lock is released.
        const std::jthread callback([this] {
            const InsideCallback ofAnotherCamera;
            EXPECT_EQ(vx_ExitCamera(handle), 1000 + error::accessDenied);
        });
    }
    // The refused closing must have left the camera open and able to capture.
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
}

TEST_F(Device, FillsTheRingBeyondAnImageThatIsTooSmall)
{
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    ImageStore &images = CLibrary::Instance().GetDevice(static_cast<int>(handle))->images;
    // The middle image has 100 lines where the frame has 480. It fails alone, and the third
    // picture must go to the image behind it.
    for (const int height : {480, 100, 480}) images.AddToSequence(images.Allocate(752, height, 24).id);
    for (const int code : {0, 1000 + error::invalidBufferSize, 0})
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), code);
    EXPECT_EQ(images.GetProgress().last, 3);
    // The image that was too small has received no frame, so its number is still 0.
    EXPECT_EQ(images.Find(2)->frame.frameNumber, 0);
}

TEST_F(ThreadsDevice, ReadsItsStatusAgainWhenTheDriverSaysSo)
{
    Connect("[Camera1]\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    Watch(handle, VX_EVENT_STATUS);
    // The write makes the driver report a new status. Watching must begin before it, or the event
    // could be missed.
    camera->driver.WriteMemory(memoryMap.cameraId, std::array{std::byte(42)});
    ASSERT_EQ(Await(handle, VX_EVENT_STATUS), 0);
    EXPECT_EQ(camera->GetStatus().cameraId, 42);
}

// Changes one byte, at the place of mode in the link record. The library takes notice later, when
// it comes back to the camera or reads its status again.
void SetLink(CDevice &camera, uint8_t mode)
{
    using devicedriver::LinkRecord;
    camera.driver.WriteMemory(MemoryPlace::Link, offsetof(LinkRecord, mode), std::array{std::byte(mode)});
}

TEST_F(ThreadsDevice, ComesBackOnAnotherLinkAndInItsStandby)
{
    Connect("[Camera1]\nSensor=561\nBoard=0x62\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    ASSERT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 1), 0);
    ASSERT_TRUE(CameraApiLock(int(handle))->capture.Facts().fullRateLink);
    Watch(handle, VX_EVENT_RECONNECTED);
    // The lock lasts for this statement, so the return further down isn't held up by it.
    SetLink(*CameraApiLock(int(handle)), 0);
    ASSERT_EQ(vx_Renumerate(handle, 0), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_FALSE(CameraApiLock(int(handle))->capture.Facts().fullRateLink);
    // The standby has survived the return, though the camera came back on another link.
    EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, VX_QUERY), 1);
}

TEST_F(ThreadsDevice, FollowsItsStatusToAnotherLinkWhileFramesCome)
{
    Connect("[Camera1]\nSensor=561\nBoard=0x62\nPicture=flat:9\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    // Takes the lock for each look, so between two looks the library can get at the camera to
    // follow the change.
    const auto hasTrailer = [&] { return CameraApiLock(int(handle))->capture.Facts().fullRateLink; };
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 16), 0);
    camera->images.AddToSequence(camera->images.Allocate(256, 16, 32).id);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    ASSERT_TRUE(hasTrailer());

    SetLink(*camera, 2);
    // After this write the driver reports that the status has changed.
    camera->driver.WriteMemory(memoryMap.cameraId, std::array{std::byte(42)});
    while (hasTrailer()) std::this_thread::yield();
    // The change reached the running capture: pictures still come, and the area is the one set at
    // the start.
    EXPECT_TRUE(CameraApiLock(int(handle))->GetBoardFacts().secondLink);
    Watch(handle, VX_EVENT_IMAGE_READY);
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    EXPECT_EQ(CameraApiLock(int(handle))->GetSettings().sensor.area, RectOf(0, 0, 256, 16));
}

TEST_F(ThreadsDevice, KeepsTheDriversNoticeOnWhileSomebodyListens)
{
    Connect("[Camera1]\nUnplug=1\nPicture=flat:9\n");
    std::filesystem::current_path(folder);
    boardIoLog.Open();
    // Counts the requests with this code in the files of the folder, among them the log opened
    // above.
    const auto switches = [this] {
        int count = 0;
        for (const auto &file : std::filesystem::directory_iterator(folder)) {
            std::ifstream log(file.path());
            for (std::string line; std::getline(log, line);) count += line.starts_with("request 0x222B9C");
        }
        return count;
    };
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    Watch(handle, VX_EVENT_NOTICE);
    // Takes away a message that nobody had asked for. The event is still watched, so the notice
    // must stay on, and no second request may be sent.
    EXPECT_EQ(vx_EnableMessage(handle, VX_MESSAGE_NOTICE, nullptr), 0);
    EXPECT_EQ(switches(), 1);

    Watch(handle, VX_EVENT_RECONNECTED);
    ImageStore &images = CLibrary::Instance().GetDevice(static_cast<int>(handle))->images;
    images.AddToSequence(images.Allocate(752, 480, 24).id);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    // The camera has been opened anew after its return, so the notice has to be switched on again
    // there.
    EXPECT_GE(switches(), 2); // at least: the camera is unplugged again and again
}

// Any call of an application, on a handle that may be open or not.
void CallSomething(std::mt19937 &random)
{
    // Handles are guessed from 1 to 3, so calls also meet closed ones and cameras that other
    // threads have opened.
    const uint32_t handle = 1 + random() % 3;
    uint32_t opened = 0;
    double value = 1;
    char *pixels;
    int32_t id;
    switch (random() % 10) {
    // Opens whichever camera is free and fills its ring. The handle isn't kept: later calls find
    // it by guessing.
    case 0:
        if (vx_InitCamera(&opened, nullptr) != 0) return;
        vx_SetColorMode(opened, VX_CM_SENSOR_RAW8);
        for (int i = 0; i < 3; i++)
            if (vx_AllocImageMem(opened, 752, 480, 8, &pixels, &id) == 0) vx_AddSeqBuf(opened, id);
        return;
    case 1:
        vx_ExitCamera(handle);
        return;
    // Two of ten numbers lead to live capture, so that it is often running when the other calls
    // come.
    case 2:
    case 3:
        vx_CaptureVideo(handle, random() % 2 ? VX_WAIT : VX_DONT_WAIT);
        return;
    case 4:
        vx_FreezeVideo(handle, VX_WAIT);
        return;
    case 5:
        vx_StopLiveVideo(handle, VX_FORCE_STOP);
        return;
    case 6:
        vx_SetExposureTime(handle, value, &value);
        return;
    case 7:
        vx_ForceTrigger(handle);
        return;
    case 8:
        // May free the image that is just being filled, which the library has to survive.
        if (vx_GetActiveImageMem(handle, &pixels, &id) == 0) vx_FreeImageMem(handle, pixels, id);
        return;
    default:
        Await(handle, VX_EVENT_IMAGE_READY, 1);
    }
}

// Four threads make random calls for 2.5 seconds. The codes don't matter; what counts is that no
// call hangs or crashes and that a camera can still be used afterwards.
TEST_F(ThreadsDevice, ComeThroughCallsInAnyOrder)
{
    Connect("[Camera1]\nSerial=1\nPace=free\nPicture=flat:1\nUnplug=20\n"
            "[Camera2]\nSerial=2\nPace=free\nPicture=flat:1\nLose=3\n");
    std::vector<std::jthread> threads;
    for (unsigned seed = 1; seed <= 4; seed++)
        threads.emplace_back([seed] {
            // A fixed seed for each thread repeats its choices in every run, though not the way
            // the threads interleave.
            std::mt19937 random(seed);
            for (const oslib::CCounter time; time.ElapsedMs() < 2500;) CallSomething(random);
        });
    // Destroying the threads joins them, so nobody else makes calls from here on.
    threads.clear();

    for (uint32_t handle = 1; handle <= 3; handle++) vx_ExitCamera(handle);
    // The second camera is chosen as it loses frames but isn't unplugged, so the last picture can
    // be relied on.
    uint32_t handle = 2 | VX_BY_DEVICE_ID;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    Prepare(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
}

TEST_F(ThreadsDevice, LetTheProcessEndWhileCallsGoOn)
{
    Connect("[Camera1]\n");
    const auto endEarly = [] {
        uint32_t handle = 0;
        if (vx_InitCamera(&handle, nullptr) != 0) return;
        // The thread is detached and copies the handle, as it goes on after the variable's scope
        // and into the end of the process.
        std::thread([=] {
            for (VxCameraList list{};; list.count = 0) {
                vx_GetCameraList(&list);
                vx_FreezeVideo(handle, VX_WAIT);
            }
        }).detach();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        std::exit(0);
    };
    // Runs in a process of its own. If the camera can't be opened, the function returns instead of
    // exiting, which the check reports as a failure.
    EXPECT_EXIT(endEarly(), testing::ExitedWithCode(0), "");
}

// As Ctrl-C does while the application waits for the end of a callback.
TEST_F(Device, LetsASignalHandlerEndTheProcessInTheMiddleOfACall)
{
    Connect("[Camera1]\n");
    const auto end = [] {
        uint32_t handle = 0;
        if (vx_InitCamera(&handle, nullptr) != 0) return;
        static std::atomic<bool> called = false;
        VxCallback callback{};
        callback.kind = VX_CALLBACK_RAW_FRAME;
        callback.function = [](void *, VxRawFrame *, uint32_t *) {
            // The callback sets its mark and then sleeps for good, so the stop below can't end by
            // itself.
            for (called = true;;) ::pause();
            return 0;
        };
        vx_Callback(handle, VX_CALLBACK_REGISTER, &callback, sizeof callback);
        Capture(*CLibrary::Instance().GetDevice(static_cast<int>(handle)));
        Soon([] { return called.load(); });
        // After 50 ms the signal interrupts the waiting stop, and the handler ends the process
        // from there. The clean-up at exit must not wait for the callback or for the call that was
        // interrupted.
        std::signal(SIGALRM, [](int) { std::exit(0); });
        ::ualarm(50'000, 0);
        vx_StopLiveVideo(handle, VX_FORCE_STOP);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

} // namespace
