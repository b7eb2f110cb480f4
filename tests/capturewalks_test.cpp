// Random walks of an application with an open camera. What it has asked for comes, whatever else it does:
// each picture once, and with the trigger that was set when it asked, or that was loaded since. If live
// pictures wait for triggers, another thread triggers meanwhile.
//
// GTEST_SHUFFLE=1 GTEST_REPEAT=5 ./dev test CaptureWalk    takes other ways each time. A failure prints its
// seed: with GTEST_RANDOM_SEED=57, too, the first ones are 5700, 5701, ...
#include "cameraevents.h"
#include "device/device.h"
#include "simulatedcameras.h"
#include <array>
#include <random>
#include <sstream>

namespace {

// An application, and what it has asked for.
class Walk {
public:
    enum Requested { Nothing, Picture, Live };

    Walk(uint32_t handle, bool takesStills, uint32_t seed)
        : handle(handle), random(seed), takesStills(takesStills)
    {
    }

    int OneOf(auto... values)
    {
        const int value = std::array{int(values)...}[random() % sizeof...(values)];
        way << value << ' ';
        return value;
    }

    int Set(Function function, uint32_t command, int value) const
    {
        return function(handle, command, &value, sizeof value);
    }

    int Freeze()
    {
        AwaitWhatIsDue();
        const bool byTrigger = IsTriggerSet();
        // After live pictures the call waits for its own, as nobody could tell them apart. And if it waits
        // for a trigger, none comes.
        const int wait = byTrigger ? OneOf(0, 0, 0, 2) : FramesFlow() ? VX_WAIT : VX_DONT_WAIT;
        const int code = vx_FreezeVideo(handle, wait);
        Expect(code == (wait && byTrigger ? VX_TIMED_OUT : 0) ||
                   (code == VX_CAPTURE_RUNNING && WaitsForTrigger()),
               "a picture is refused");
        if (code == VX_CAPTURE_RUNNING) return code;
        if (FramesFlow()) Look();
        Begin(wait ? Nothing : Picture, byTrigger);
        return code;
    }
    int GoLive()
    {
        AwaitWhatIsDue();
        const bool byTrigger = IsTriggerSet();
        const int code = vx_CaptureVideo(handle, byTrigger ? VX_DONT_WAIT : VX_WAIT);
        Expect(code == 0 || (code == VX_TRIGGER_ACTIVE && vx_SetExternalTrigger(handle, VX_QUERY)) ||
                   (code == VX_CAPTURE_RUNNING && requested != Nothing),
               "live pictures are refused");
        if (code == 0) Begin(Live, byTrigger);
        return code;
    }
    int Trigger()
    {
        AwaitWhatIsDue();
        if (!WaitsForTrigger()) return vx_ForceTrigger(handle); // which brings nothing
        // A busy camera may refuse it at first.
        Expect(Soon([this] { return vx_ForceTrigger(handle) == 0; }), "no capture waits for a trigger");
        due++;
        return 0;
    }
    // After settings were loaded. Live pictures go on with their trigger, if that can be live.
    int Load(int code)
    {
        const uint32_t mode = CLibrary::Instance().GetDevice(int(handle))->capture.GetChosenTrigger().mode;
        const bool canBeLive = !mode || mode & VX_TRIGGER_LIVE;
        if (code || requested != Live || !canBeLive || triggered == IsTriggerSet()) return code;
        if (FramesFlow()) Look(); // else nobody can tell the first new ones from those of triggers
        other = {};
        taken = 0;
        Begin(Live, !triggered);
        return code;
    }
    // Another thread triggers until the next look.
    void LetOtherTrigger()
    {
        if (requested != Live || !triggered) return;
        other = std::jthread([this](const std::stop_token &end) {
            for (; !end.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(1)))
                taken += vx_ForceTrigger(handle) == 0;
        });
    }
    // After anything else that the application has done.
    void End(Requested ended)
    {
        Look();
        if (requested <= ended) Begin(Nothing);
    }
    void AwaitWhatIsDue()
    {
        Look();
        for (int left = FramesFlow() ? 2 : due; left > 0;) { // the first may have been on its way for long
            const int came = Look(patience);
            Expect(came > 0, "no picture comes");
            left -= came;
        }
    }

    const uint32_t handle;
    std::mt19937 random;
    std::ostringstream way; // the steps so far: what they chose, and their result

private:
    static void Expect(bool holds, const char *otherwise)
    {
        if (!holds) throw std::runtime_error(otherwise);
    }
    // The camera's next capture waits for a trigger. But a still comes by itself.
    bool IsTriggerSet() const { return !takesStills && vx_SetExternalTrigger(handle, VX_QUERY); }
    bool FramesFlow() const { return requested == Live && !triggered; }
    bool WaitsForTrigger() const { return requested != Nothing && triggered && !due; }
    void Begin(Requested next, bool byTrigger = false)
    {
        requested = next;
        triggered = byTrigger;
        due = next == Picture && !triggered;
    }
    // How many pictures have come since the last look. None comes that isn't due.
    int Look(uint32_t wait = 0)
    {
        other = {};
        due += std::exchange(taken, 0);
        VxEventWait frame{VX_EVENT_IMAGE_READY, wait, 0, 0};
        const int came = vx_Event(handle, VX_EVENT_WAIT, &frame, sizeof frame) ? 0 : int(frame.count);
        if (FramesFlow()) return came;
        Expect(came <= due, "a picture comes that isn't due");
        due -= came;
        if (came && requested == Picture) requested = Nothing;
        return came;
    }

    const bool takesStills;
    Requested requested = Nothing;
    bool triggered = false; // it began with a trigger
    int due = 0;            // pictures that have to come, unless frames flow
    int taken = 0;          // triggers of the other thread
    std::jthread other;
};

int SetSize(Walk &walk)
{
    VxSize size{};
    vx_AOI(walk.handle, VX_AOI_GET_SIZE_MAX, &size, sizeof size);
    const int part = walk.OneOf(1, 2);
    size = {size.width / part / 16 * 16, size.height / part / 8 * 8};
    return vx_AOI(walk.handle, VX_AOI_SET_SIZE, &size, sizeof size);
}

int SetClock(Walk &walk)
{
    uint32_t min = 0, max = 0;
    vx_GetPixelClockRange(walk.handle, &min, &max);
    return vx_SetPixelClock(walk.handle, walk.OneOf(int(min + max) / 2, int(max)));
}

int Search(Walk &walk)
{
    uint32_t clock = 0;
    double rate = 0;
    VxOptimalTiming timing{0, 4000, &clock, &rate};
    return vx_OptimalCameraTiming(walk.handle, VX_OPTIMAL_PIXEL_CLOCK, &timing, sizeof timing);
}

int Unplug(Walk &walk)
{
    const int code = vx_Renumerate(walk.handle, 0);
    return code ? code : Await(walk.handle, VX_EVENT_RECONNECTED);
}

int FillRing(uint32_t handle)
{
    int code = 0;
    for (int32_t id = 1; id <= 3; id++) code |= vx_AddSeqBuf(handle, id);
    return code;
}

// Refused while one of its images is locked.
int ClearRing(Walk &walk)
{
    char *image = nullptr;
    int32_t id = 0;
    vx_GetActiveImageMem(walk.handle, &image, &id);
    const bool locked = walk.OneOf(0, 1) && vx_LockSeqBuf(walk.handle, id, image) == 0;
    const int code = vx_ClearSeqBufs(walk.handle);
    if (locked) vx_UnlockSeqBuf(walk.handle, id, image);
    return code ? code : FillRing(walk.handle);
}

// What the application does, how often, and what that ends unless it is refused: a single picture, any
// capture, or nothing. Then it only delays what was asked for.
constexpr struct {
    const char *name;
    int share;
    int (*take)(Walk &walk);
    Walk::Requested ends = Walk::Nothing;
} steps[] = {
    {"picture", 60, [](Walk &w) { return w.Freeze(); }},
    {"live", 40, [](Walk &w) { return w.GoLive(); }},
    {"trigger", 80, [](Walk &w) { return w.Trigger(); }},
    {"stop", 10, [](Walk &w) { return vx_StopLiveVideo(w.handle, VX_DONT_WAIT); }, Walk::Live},
    {"trigger mode", 40,
     [](Walk &w) {
         constexpr int live = VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE;
         return vx_SetExternalTrigger(w.handle, w.OneOf(VX_TRIGGER_OFF, VX_TRIGGER_SOFTWARE, live));
     }},
    {"place", 20, [](Walk &w) { return vx_SetImagePos(w.handle, w.OneOf(0, 64, 128), 32); }},
    {"size", 10, SetSize},
    {"binning", 10,
     [](Walk &w) { return vx_SetBinning(w.handle, w.OneOf(0, VX_HORIZONTAL_2 | VX_VERTICAL_2)); }},
    {"mirror", 10,
     [](Walk &w) { return vx_SetRopEffect(w.handle, w.OneOf(0, VX_MIRROR_UP_DOWN, VX_MIRROR_LEFT_RIGHT)); }},
    {"clock", 10, SetClock},
    {"rate", 10, [](Walk &w) { return vx_SetFrameRate(w.handle, w.OneOf(20, 100, 1000), nullptr); }},
    {"exposure", 10, [](Walk &w) { return vx_SetExposureTime(w.handle, w.OneOf(1, 2, 10), nullptr); }},
    {"shutter", 10, [](Walk &w) { return vx_SetGlobalShutter(w.handle, w.OneOf(0, 1)); }},
    {"gain", 10,
     [](Walk &w) { return vx_SetHardwareGain(w.handle, w.OneOf(0, 30), VX_KEEP, VX_KEEP, VX_KEEP); }},
    {"black level", 10,
     [](Walk &w) { return w.Set(vx_Blacklevel, VX_BLACK_LEVEL_SET_OFFSET, w.OneOf(0, 5)); }},
    {"colour mode", 10,
     [](Walk &w) { return vx_SetColorMode(w.handle, w.OneOf(VX_CM_MONO8, VX_CM_BGR8_PACKED)); }},
    {"trigger delay", 10, [](Walk &w) { return vx_SetTriggerDelay(w.handle, w.OneOf(0, 100)); }},
    {"flash", 10, [](Walk &w) { return w.Set(vx_IO, VX_IO_SET_FLASH_MODE, w.OneOf(0, 1, 5)); }},
    {"sequencer", 10, [](Walk &w) { return w.Set(vx_Sequencer, VX_SEQUENCER_SET_RUNNING, w.OneOf(0, 1)); }},
    {"longer ring", 10, [](Walk &w) { return vx_AddSeqBuf(w.handle, 1); }},
    {"cleared ring", 10, ClearRing, Walk::Live},
    {"standby", 5, [](Walk &w) { return vx_CameraStatus(w.handle, VX_STATUS_STANDBY, 1); }, Walk::Live},
    {"saved set", 5, [](Walk &w) { return vx_SaveParameters(w.handle, "/cam/set1"); }},
    {"loaded set", 10, [](Walk &w) { return w.Load(vx_LoadParameters(w.handle, "/cam/set1")); },
     Walk::Picture},
    {"defaults", 5, [](Walk &w) { return w.Load(vx_ResetToDefault(w.handle)); }, Walk::Picture},
    {"power", 5, [](Walk &w) { return w.Set(vx_PowerDelivery, VX_POWER_SET_PROFILE, w.OneOf(1, 4)); },
     Walk::Picture},
    {"search for a clock", 5, Search},
    {"calibration", 1, [](Walk &w) { return vx_CalibrateFPN(w.handle, VX_FPN_CALIBRATE, nullptr, 0); }},
    {"unplugged", 1, Unplug, Walk::Picture},
};

constexpr struct {
    const char *name, *keys;
    bool takesStills = false;
} cameras[] = {
    {"MT9V022", "Sensor=19\n"},
    {"MT9P001", "Sensor=12\nPace=free\n"},
    {"Aptina1590", "Sensor=546\nPace=free\n"},
    {"IMX287", "Sensor=592\n"},
    {"IMX287_network", "Sensor=592\nBoard=0x84\nPace=free\n"},
    {"PYTHON500", "Sensor=554\nBoard=0x84\nPace=free\n"},
    {"ICX204", "Sensor=385\nBoard=0x80\n"},
    {"MCB1172", "Sensor=76\nPace=free\n", true},
    {"SDK", "Sensor=582\nBoard=0xE1\n"},
};

class CaptureWalk : public SimulatedCameras, public testing::WithParamInterface<size_t> {
protected:
    void SetUp() override
    {
        std::string all;
        for (size_t i = 0; i < std::size(cameras); i++)
            all += "[Camera" + std::to_string(i + 1) + "]\nPicture=white\n" + cameras[i].keys;
        Connect(all);
        uint32_t on = 1;
        ASSERT_EQ(vx_Configuration(VX_CONFIGURATION_SET_TALVO_ONCE, &on, sizeof on), 0);
    }

    void Open()
    {
        handle = uint32_t(GetParam() + 1);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        for (const uint32_t event : {VX_EVENT_IMAGE_READY, VX_EVENT_RECONNECTED}) Watch(handle, event);
        VxSensorInfo sensor;
        ASSERT_EQ(vx_GetSensorInfo(handle, &sensor), 0);
        const int width = int(sensor.max_width), height = int(sensor.max_height);
        for (int32_t id = 0; id < 3;) {
            char *pixels;
            ASSERT_EQ(vx_AllocImageMem(handle, width, height, 24, &pixels, &id), 0);
        }
        ASSERT_EQ(FillRing(handle), 0);
        vx_SetImageAOI(handle, 0, 0, width / 32 * 16, height / 16 * 8);
        vx_SaveParameters(handle, "/cam/set1"); // in place of what another walk has saved
    }
    void Go(uint32_t seed)
    {
        ASSERT_NO_FATAL_FAILURE(Open());
        Walk walk(handle, cameras[GetParam()].takesStills, seed);
        std::vector<int> shares;
        for (const auto &step : steps) shares.push_back(step.share);
        std::discrete_distribution<size_t> choose(shares.begin(), shares.end());
        try {
            for (int i = 0; i < 50; i++) {
                const auto &step = steps[choose(walk.random)];
                walk.way << step.name << ' ';
                walk.LetOtherTrigger();
                const int code = step.take(walk);
                walk.way << "= " << code << ", ";
                walk.End(code ? Walk::Nothing : step.ends);
            }
            walk.AwaitWhatIsDue();
        } catch (const std::exception &fault) {
            ADD_FAILURE() << "Seed " << seed << ": " << fault.what() << " after " << walk.way.str();
        }
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
};

TEST_P(CaptureWalk, BringsWhatWasAskedFor)
{
    const auto first =
        GTEST_FLAG_GET(shuffle) ? 100 * uint32_t(testing::UnitTest::GetInstance()->random_seed()) : 0;
    for (uint32_t seed = first; seed < first + 10 && !HasFailure(); seed++) Go(seed);
}

INSTANTIATE_TEST_SUITE_P(, CaptureWalk, testing::Range<size_t>(0, std::size(cameras)),
                         [](const auto &number) { return cameras[number.param].name; });

} // namespace
