// Settings that change under a live picture, while one request after the other fails.
#include "api/frame.h"
#include "devicedriver/simulation/driver.h"
#include "simulatedcameras.h"

namespace {

// A small one, which not every sensor can make as small as the others.
int SetArea(uint32_t handle, int x, int y, int moreLines)
{
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    if (camera->Sensor().Chip().Row().onlyFormats)
        return vx_SetImageAOI(handle, 0, 0, moreLines ? 800 : 640, 480);
    const auto least = camera->Sensor().GetAoiLimits().least;
    return vx_SetImageAOI(handle, x, y, std::max(least.width, 256), std::max(least.height, 8) + moreLines);
}

constexpr struct {
    const char *name;
    int (*take)(uint32_t handle);
    bool moves = false; // the area, which a format can't
} changes[] = {
    {"size", [](uint32_t handle) { return SetArea(handle, 0, 0, 8); }},
    {"place", [](uint32_t handle) { return vx_SetImagePos(handle, 64, 32); }, true},
    {"absolute", [](uint32_t handle) { return SetArea(handle, VX_AOI_ABSOLUTE, 8, 0); }, true},
    {"mirror", [](uint32_t handle) { return vx_SetRopEffect(handle, VX_MIRROR_UP_DOWN); }},
    {"clock",
     [](uint32_t handle) {
         uint32_t least = 0;
         vx_GetPixelClockRange(handle, &least, nullptr);
         return vx_SetPixelClock(handle, least);
     }},
    {"rate", [](uint32_t handle) { return vx_SetFrameRate(handle, 7, nullptr); }},
    {"exposure", [](uint32_t handle) { return vx_SetExposureTime(handle, 0.5, nullptr); }},
    {"gain", [](uint32_t handle) { return vx_SetHardwareGain(handle, 30, -1, -1, -1); }},
};

class ThreadsLiveChanges : public SimulatedCameras, public testing::WithParamInterface<std::pair<int, int>> {
protected:
    void ExpectFrames()
    {
        ASSERT_EQ(vx_CaptureVideo(handle, VX_ASK), 1);
        for (int frame = 0; frame < 2; frame++) { // the first may have come before
            VxEventWait wait{VX_EVENT_FRAME, 10'000, 0, 0};
            ASSERT_EQ(vx_Event(handle, VX_EVENT_WAIT, &wait, sizeof wait), 0);
        }
    }
    uint32_t handle = 0;
};

TEST_P(ThreadsLiveChanges, AreWholeOrRefusedAndFramesGoOn)
{
    Connect("[Camera1]\nPicture=flat:9\nPace=free\nSensor=" + std::to_string(GetParam().first) +
            "\nBoard=" + std::to_string(GetParam().second) + "\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    ASSERT_EQ(SetArea(handle, 0, 0, 0), 0);
    const bool onlyFormats = camera->Sensor().Chip().Row().onlyFormats;
    const auto [width, height] = onlyFormats ? std::pair(800, 480) : std::pair(320, 248);
    camera->images.AddToSequence(camera->images.Allocate(width, height, 32).id);
    VxEventInit init{VX_EVENT_FRAME, 0, 0};
    ASSERT_EQ(vx_Event(handle, VX_EVENT_INIT, &init, sizeof init), 0);
    ASSERT_EQ(vx_Event(handle, VX_EVENT_ENABLE, &init.id, sizeof init.id), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);

    const auto locked = [&] { return CameraApiLock(static_cast<int>(handle)); }; // modules focus in tasks
    const auto look = [&] {
        const CameraApiLock now = locked();
        return std::pair(now->GetSettings(), now->Sensor().GetPicture());
    };
    const auto before = look();
    int refusals = 0;
    for (const auto &[name, take, moves] : changes) {
        if (moves && onlyFormats) continue;
        ASSERT_EQ(take(handle), 0) << name;
        const auto after = look();
        locked()->Apply(before.first);
        for (int at = 1, left = 0; !left && !HasFailure(); at++) {
            SCOPED_TRACE(testing::Message() << name << ", request " << at);
            simulation::Driver::failAt = at;
            const bool refused = take(handle) != 0; // a second try may have made up for the failure
            left = std::exchange(simulation::Driver::failAt, 0);
            refusals += refused;
            EXPECT_TRUE(look() == (refused ? before : after));
            ExpectFrames();
            locked()->Apply(before.first);
        }
    }
    EXPECT_GT(refusals, 0);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

// One sensor of each family, on USB and on a network.
INSTANTIATE_TEST_SUITE_P(, ThreadsLiveChanges,
                         testing::Values(std::pair(19, 0x60), std::pair(18, 0x84), std::pair(23, 0x40),
                                         std::pair(593, 0x60), std::pair(592, 0x84), std::pair(105, 0x60),
                                         std::pair(555, 0x60), std::pair(12, 0x60), std::pair(546, 0x60),
                                         std::pair(547, 0x62), std::pair(119, 0x40), std::pair(76, 0x40),
                                         std::pair(387, 0x40), std::pair(131, 0x40), std::pair(523, 0x40),
                                         std::pair(81, 0x60), std::pair(2, 0x40), std::pair(3, 0x81)),
                         [](const auto &row) { return std::to_string(row.param.first); });

} // namespace
