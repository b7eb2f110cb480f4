// Settings that change under a live picture, while one request after the other fails.
#include "api/call.h"
#include "cameraevents.h"
#include "devicedriver/simulation/driver.h"
#include "sensorcamera.h"
#include "simulatedcameras.h"

namespace {

// Sets a small area: as small as this sensor can, but of 256 x 8 pixels at least.
int SetArea(uint32_t handle, int x, int y, int moreLines)
{
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    if (camera->Sensor().Chip().GetModel().onlyFormats)
        return vx_SetImageAOI(handle, 0, 0, moreLines ? 800 : 640, 480);
    const auto min = camera->Sensor().GetAoiLimits().min;
    return vx_SetImageAOI(handle, x, y, std::max(min.width, 256), std::max(min.height, 8) + moreLines);
}

enum Needs { nothing, anySize, anyPlace }; // what a change needs: some sensors have a fixed area

constexpr struct {
    const char *name;
    int (*take)(uint32_t handle);
    Needs needs = nothing;
} changes[] = {
    {"size", [](uint32_t handle) { return SetArea(handle, 0, 0, 8); }, anySize},
    {"place", [](uint32_t handle) { return vx_SetImagePos(handle, 64, 32); }, anyPlace},
    {"absolute", [](uint32_t handle) { return SetArea(handle, VX_AOI_ABSOLUTE, 8, 0); }, anyPlace},
    {"mirror", [](uint32_t handle) { return vx_SetRopEffect(handle, VX_MIRROR_UP_DOWN); }},
    {"clock",
     [](uint32_t handle) {
         uint32_t min = 0;
         vx_GetPixelClockRange(handle, &min, nullptr);
         return vx_SetPixelClock(handle, min);
     }},
    {"rate", [](uint32_t handle) { return vx_SetFrameRate(handle, 7, nullptr); }},
    {"exposure", [](uint32_t handle) { return vx_SetExposureTime(handle, 0.5, nullptr); }},
    {"gain",
     [](uint32_t handle) {
         VxSensorInfo sensor;
         vx_GetSensorInfo(handle, &sensor);
         return sensor.master_gain ? vx_SetHardwareGain(handle, 30, VX_KEEP, VX_KEEP, VX_KEEP)
                                   : vx_SetHardwareGain(handle, VX_KEEP, 30, VX_KEEP, VX_KEEP);
     }},
};

class ThreadsLiveChanges : public SimulatedCameras,
                           public testing::WithParamInterface<std::pair<uint16_t, uint8_t>> {
protected:
    // Opens the camera with a small area, and returns what can be changed in that.
    Needs Open(const std::string &keys)
    {
        const auto [id, board] = GetParam();
        Connect("[Camera1]\nSensor=" + std::to_string(id) + "\nBoard=" + std::to_string(board) + "\n" + keys);
        EXPECT_EQ(vx_InitCamera(&handle, nullptr), 0);
        EXPECT_EQ(SetArea(handle, 0, 0, 0), 0);
        const CSensorBase &sensor = CLibrary::Instance().GetDevice(static_cast<int>(handle))->Sensor();
        const sensor::AoiLimits limits = sensor.GetAoiLimits();
        return sensor.Chip().GetModel().onlyFormats    ? anySize
               : limits.min.height < limits.max.height ? anyPlace
                                                       : nothing;
    }
    void GoLive()
    {
        Watch(handle, VX_EVENT_IMAGE_READY);
        ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    }
    void ExpectFrames()
    {
        ASSERT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1);
        for (int frame = 0; frame < 2; frame++)
            ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0); // the first may be an old one
    }
};

TEST_P(ThreadsLiveChanges, AreWholeOrRefusedAndFramesGoOn)
{
    const Needs offered = Open("Picture=flat:9\nPace=free\n");
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    const Rect area = camera->Sensor().GetPicture().area;
    camera->images.AddToSequence(camera->images.Allocate(area.Width() + 160, area.Height() + 8, 32).id);
    double off = 0; // a module may open with its own automatics, and then refuses an exposure or a gain
    vx_SetAutoParameter(handle, VX_AUTO_SET_SENSOR_EXPOSURE, &off, nullptr);
    vx_SetAutoParameter(handle, VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, &off, nullptr);
    GoLive();

    // The tasks of a module's focus change settings, too.
    const auto locked = [&] { return CameraApiLock(static_cast<int>(handle)); };
    const auto look = [&] {
        const CameraApiLock now = locked();
        return std::pair(now->GetSettings(), now->Sensor().GetPicture());
    };
    const auto before = look();
    int failures = 0;
    for (const auto &[name, take, needs] : changes) {
        if (needs > offered) continue;
        const int taken = take(handle);
        if (taken == VX_FAILURE) continue; // a sensor without a manual exposure
        ASSERT_EQ(taken, 0) << name;
        const auto after = look();
        locked()->Apply(before.first);
        for (int at = 1, left = 0; !left && !HasFailure(); at++) {
            SCOPED_TRACE(testing::Message() << name << ", request " << at);
            simulation::Driver::failAt = at;
            const bool refused = take(handle) != 0; // or a request was repeated, and succeeded
            left = std::exchange(simulation::Driver::failAt, 0);
            failures += !left;
            EXPECT_TRUE(look() == (refused ? before : after));
            ExpectFrames();
            locked()->Apply(before.first);
        }
    }
    EXPECT_GT(failures, 0);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

// Half of the hot pixels are in no list and stay visible: they show where on the sensor a picture comes from.
TEST_P(ThreadsLiveChanges, LetFramesGoOnWhileTheAreaMoves)
{
    const Needs offered = Open("Picture=flat:100\nHotPixels=9000\n");
    uint32_t moves = 0;
    ASSERT_EQ(vx_AOI(handle, VX_AOI_HAS_MOVE, &moves, sizeof moves), 0);
    if (!moves || offered != anyPlace) GTEST_SKIP();
    ASSERT_EQ(SetArea(handle, 0, 0, 120), 0);
    const VxPoint last{64, 32};
    VxSize size;
    char *pixels = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_AOI(handle, VX_AOI_GET_SIZE, &size, sizeof size), 0);
    ASSERT_EQ(vx_AllocImageMem(handle, size.width, size.height, 32, &pixels, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    const auto shot = [&] { return std::string(pixels, 3 * size_t(size.width) * size_t(size.height)); };
    vx_SetFrameRate(handle, 50, nullptr);
    GoLive();
    for (int frames = 0, move = 0; frames < 5; frames += Await(handle, VX_EVENT_IMAGE_READY, 1) == 0) {
        VxPoint place{16 * (move % 9), 8 * (move % 7)};
        ASSERT_EQ(vx_AOI(handle, VX_AOI_MOVE, &place, sizeof place), 0);
        ASSERT_LT(move++, 5000);
    }
    VxPoint place = last;
    ASSERT_EQ(vx_AOI(handle, VX_AOI_MOVE, &place, sizeof place), 0);
    // On a busy machine, many frames from before the move may still wait to be delivered.
    const uint64_t now = oslib::FileTime(std::chrono::system_clock::now());
    const ImageStore &images = CLibrary::Instance().GetDevice(static_cast<int>(handle))->images;
    while (images.Find(id)->frame.systemTime < now) ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    ExpectFrames();
    ExpectFrames();
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
    const auto moved = shot();

    ASSERT_EQ(vx_SetImagePos(handle, 0, 0), 0);
    ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_TRUE(shot() != moved);
    ASSERT_EQ(vx_SetImagePos(handle, last.x, last.y), 0);
    ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_TRUE(shot() == moved);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

// Each line of the table of sensors: in turn its colour sensor on the usual board, and its mono one on the
// other. Both where the other board has the second kind of link.
std::vector<std::pair<uint16_t, uint8_t>> Cameras()
{
    std::vector<std::pair<uint16_t, uint8_t>> all;
    for (size_t row = 0; row < std::size(formats::sensorTypes); row++) {
        const auto kinds = KindsOfSensor(row);
        all.push_back(kinds[row % 2]);
        if (simulation::FindModel(kinds[1].first)->secondLink) all.push_back(kinds[1 - row % 2]);
    }
    return all;
}

INSTANTIATE_TEST_SUITE_P(, ThreadsLiveChanges, testing::ValuesIn(Cameras()), [](const auto &camera) {
    return std::to_string(camera.param.first) + "_" + std::to_string(camera.param.second);
});

} // namespace
