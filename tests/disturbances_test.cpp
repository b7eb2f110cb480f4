// Cameras behind a bad cable. Mostly each request fails at the first try, and all goes as ever.
#include "api/call.h"
#include "cameraevents.h"
#include "devicedriver/simulation/systemdriver.h"
#include "devicedriver/technologies.h"
#include "driverbetween.h"
#include "simulatedcameras.h"

using namespace devicedriver;

namespace {

// The ways in which a request fails: LostRequest does not reach the simulation, LostAnswer is
// mostly carried out there but reports an error all the same. Together with untilOutage this
// steers Pass, through which the requests of the system driver and of the camera drivers run. Both
// variables are atomic, as tests change them while other threads may be sending.
enum Disturbance { None, LostRequest, LostAnswer };
std::atomic<Disturbance> disturbance = None;
// Requests count down from here even when no outage is wanted, so a whole test must not use it up:
// 1 << 30 is 1,073,741,824 requests.
constexpr int never = 1 << 30;
std::atomic<int> untilOutage = never; // so many requests still pass, then none

// Decides the fate of one request; next hands it on to the wrapped driver. Under a disturbance a
// code passes only directly after its own failure: A A A A gives error, ok, error, ok, whereas A B
// A fails three times.
Status Pass(uint32_t code, std::span<std::byte> buffer, const auto &next)
{
    // The old value is compared: starting from 3, three requests see 3, 2 and 1 and go on, the
    // fourth sees 0 and fails, as do later ones until a test stores never again.
    if (untilOutage-- <= 0) return status::ioError;
    // Kept per thread, so that requests of other threads cannot come between a try and its
    // repetition. As next has another type for each caller, system and camera requests also have a
    // last of their own.
    thread_local uint32_t last = 0;
    const bool again = std::exchange(last, code) == code;
    if (again) last = 0;
    if (disturbance == None || again) return next(buffer);
    // Even under LostAnswer these fail before they arrive, so a repetition does not find them
    // already carried out.
    constexpr Request neverHalfDone[] = {Request::Configure,     Request::Capture,
                                         Request::ReadStatus,    Request::AnnounceSlots,
                                         Request::WithdrawSlots, Request::ExchangeFrames};
    if (disturbance == LostAnswer && !std::ranges::count(neverHalfDone, static_cast<Request>(code))) {
        // The driver works on a copy: the effect of the request remains, but the caller's buffer
        // stays unchanged, as if no answer had come back.
        std::vector<std::byte> arrived(buffer.begin(), buffer.end());
        next(arrived);
    }
    return status::ioError;
}

class Disturbed final : public DriverBetween {
public:
    using DriverBetween::DriverBetween;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        return Pass(code, buffer, [=, this](auto sent) { return DriverBetween::IoControl(code, sent); });
    }
};

class DisturbedSystem final : public ISystemDriver {
public:
    explicit DisturbedSystem(Technology::Code code) : next(simulation::MakeSystemDriver(code)) {}

    Status Open() override { return next->Open(); }
    void Close() override { next->Close(); }
    bool IsOpen() const override { return next->IsOpen(); }
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        return Pass(code, buffer, [=, this](auto sent) { return next->IoControl(code, sent); });
    }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(RemoteEvent kind) override
    {
        return next->CreateRemoteEvent(kind);
    }
    std::unique_ptr<IDriver> CreateDeviceDriver(uint32_t index) override
    {
        // Without this wrapper only the requests to the system driver would be disturbed, not
        // those to the cameras.
        return std::make_unique<Disturbed>(next->CreateDeviceDriver(index));
    }

private:
    const std::unique_ptr<ISystemDriver> next;
};

template <Technology::Code code> std::unique_ptr<ISystemDriver> MakeDisturbed()
{
    return std::make_unique<DisturbedSystem>(code);
}

class Disturbances : public SimulatedCameras {
protected:
    // Has to run before Open, so that the camera is opened through the disturbed drivers.
    void Plug(const std::string &camera)
    {
        Connect("[Camera1]\nPace=free\n" + camera);
        std::ofstream(folder + "/settings.ini") << "[Parameters]\nTargetMemUsage_MB = 0\n";
        ReplaceMaker(Technology::Usb, MakeDisturbed<Technology::Usb>);
        ReplaceMaker(Technology::Network, MakeDisturbed<Technology::Network>);
    }
    void Open()
    {
        char *memory;
        int32_t id = 0;
        // The handle goes back to 0 because Live opens the camera several times in one test and
        // must not pass on the old one.
        EXPECT_EQ(vx_InitCamera(&(handle = 0), nullptr), 0);
        EXPECT_EQ(vx_AllocImageMem(handle, 4096, 4096, 32, &memory, &id), 0);
        EXPECT_EQ(vx_SetActiveImageMem(handle, memory, id), 0);
    }
};

class ThreadsDisturbances : public Disturbances, public testing::WithParamInterface<const char *> {
protected:
    // Leads a camera from its opening to its end, and returns the settings that it had on the way.
    std::vector<CDevice::Settings> Live()
    {
        std::vector<CDevice::Settings> seen;
        const auto look = [&] { seen.push_back(CameraApiLock(static_cast<int>(handle))->GetSettings()); };
        Open();
        look();
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);

        EXPECT_EQ(vx_SetImageAOI(handle, 128, 64, 320, 256), 0);
        EXPECT_EQ(vx_SetExposureTime(handle, 3, nullptr), 0);
        vx_SetHardwareGain(handle, 30, -1, -1, -1); // some sensors have none
        look();
        // Saves an area of 320 by 256 and an exposure of 3. The next two calls replace both, so
        // that loading has something to bring back.
        EXPECT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_SAVE_TO_CAMERA, nullptr, 0), 0);
        EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 128), 0);
        EXPECT_EQ(vx_SetExposureTime(handle, 1, nullptr), 0);
        EXPECT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_LOAD_FROM_CAMERA, nullptr, 0), 0);
        look();

        // Watched before the capture starts, so that neither event can come before anyone listens.
        for (const uint32_t event : {VX_EVENT_RECONNECTED, VX_EVENT_IMAGE_READY}) Watch(handle, event);
        EXPECT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
        EXPECT_EQ(vx_SetExposureTime(handle, 2, nullptr), 0);
        vx_Renumerate(handle, 0); // the camera may be away before it has answered
        EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
        constexpr int moreThanSlots = 100;
        // Asks for many pictures after the return, not just for those that may have been finished
        // before it.
        for (int i = 0; i < moreThanSlots; i++) EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
        look();
        EXPECT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
        EXPECT_EQ(vx_ExitCamera(handle), 0);
        return seen;
    }
};
INSTANTIATE_TEST_SUITE_P(, ThreadsDisturbances,
                         testing::Values("Sensor=18\nBoard=0x40\n", "Sensor=49\nBoard=0x40\n",
                                         "Sensor=81\nBoard=0x40\n", "Sensor=387\nBoard=0x81\n",
                                         "Sensor=561\nBoard=0x62\n", "Sensor=550\nBoard=0x84\n"));

TEST_P(ThreadsDisturbances, CostNothing)
{
    Plug(GetParam());
    // The first run supplies four looks at the settings, and the later runs must match each of
    // them. Live itself checks that its calls still succeed.
    const auto ever = Live();
    for (const Disturbance each : {LostRequest, LostAnswer}) {
        disturbance = each;
        EXPECT_TRUE(Live() == ever) << each;
    }
}

// What a change and its undoing have left is written again, for live pictures and before single ones.
class ThreadsOutages : public ThreadsDisturbances {};
// Each text ends with a line break, because the test appends a Picture line.
INSTANTIATE_TEST_SUITE_P(, ThreadsOutages,
                         testing::Values("Sensor=9\nBoard=0x40\n", "Sensor=550\nBoard=0x84\n"));

TEST_P(ThreadsOutages, EndWithTheSettingsFromBefore)
{
    Plug(GetParam() + std::string("Picture=ramp\n"));
    Open();
    Watch(handle, VX_EVENT_IMAGE_READY);
    const auto take = [this] {
        char *memory;
        int32_t id;
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        EXPECT_EQ(vx_GetActiveImageMem(handle, &memory, &id), 0);
        // Copied, as the next picture goes into the same buffer. 64 * 4096 * 4 are 1,048,576
        // bytes, the first 64 lines of the 4096.
        return std::string(memory, 64 * 4096 * 4);
    };
    const std::string before = take();
    constexpr int stopAlone = 1; // passes, and is confirmed when nobody waits any more
    // Moves the outage further into the change: after 1, 14, 27 requests and so on. The loop ends
    // with the first change that succeeds, when the outage comes too late to stop it.
    for (int from = stopAlone;; from += 13) {
        EXPECT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
        untilOutage = from;
        const int code = vx_SetImageAOI(handle, 64, 64, 320, 240);
        // Requests pass again before pictures are awaited, so that whatever remained to be written
        // can get through.
        untilOutage = never;
        if (!code) break;
        constexpr int moreThanSlots = 100;
        for (int i = 0; i < moreThanSlots; i++) ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0) << from;
        EXPECT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
        EXPECT_TRUE(take() == before) << from;
    }
}

// After each change of clock a running sequencer records its sets anew, with settings of their own.
TEST_F(Disturbances, TheSequencerGoesOnAfterAnOutage)
{
    Plug("Sensor=567\nBoard=0x62\n");
    Open();
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    EXPECT_EQ(Set<uint32_t>(vx_Sequencer, VX_SEQUENCER_SET_CONFIGURING, 1), 0);
    EXPECT_EQ(Set<uint64_t>(vx_Sequencer, VX_SEQUENCER_SELECT_FEATURE, VX_SEQUENCER_EXPOSURE), 0);
    EXPECT_EQ(Set<uint32_t>(vx_Sequencer, VX_SEQUENCER_SET_FEATURE_ENABLED, 1), 0);
    EXPECT_EQ(vx_Sequencer(handle, VX_SEQUENCER_STORE_SET, nullptr, 0), 0);
    EXPECT_EQ(Set<uint32_t>(vx_Sequencer, VX_SEQUENCER_SET_CONFIGURING, 0), 0);
    EXPECT_EQ(Set<uint32_t>(vx_Sequencer, VX_SEQUENCER_SET_RUNNING, 1), 0);
    // Parentheses make one element for each clock. The list call below takes its size in bytes,
    // four for each.
    std::vector<uint32_t> clocks(Get<uint32_t>(vx_PixelClock, VX_PIXEL_CLOCK_GET_COUNT));
    EXPECT_EQ(vx_PixelClock(handle, VX_PIXEL_CLOCK_GET_LIST, clocks.data(), 4 * clocks.size()), 0);
    // Three requests still pass, so the change can begin before it fails.
    untilOutage = 3;
    EXPECT_NE(Set(vx_PixelClock, VX_PIXEL_CLOCK_SET, clocks[0]), 0);
    untilOutage = never;
    // Asks for another entry than the failed call did, so that the value read back comes from this
    // change.
    EXPECT_EQ(Set(vx_PixelClock, VX_PIXEL_CLOCK_SET, clocks[1]), 0);
    EXPECT_EQ(Get<uint32_t>(vx_PixelClock, VX_PIXEL_CLOCK_GET), clocks[1]);
}

// A second trigger might bring a second picture, and only the application knows what its own bytes do. So it
// learns that the first try has failed.
TEST_F(Disturbances, WhatActsEachTimeIsSentOnce)
{
    Plug("Sensor=387\nBoard=0x81\n");
    disturbance = LostRequest;
    Open();
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
    // Pass fails the first trigger and lets the second through. If the library repeated the
    // request by itself, this first call would already return 0.
    EXPECT_EQ(vx_ForceTrigger(handle), VX_FAILURE);
    EXPECT_EQ(vx_ForceTrigger(handle), 0);

    uint32_t own = 1;
    const auto write = [&] { return vx_AccessAdapterCfg(1, VX_WRITE, VX_ADAPTER_RAW, &own, sizeof own); };
    // The same holds for raw bytes: the first loss is reported, and it takes a second call to
    // write them.
    EXPECT_NE(write(), 0);
    EXPECT_EQ(write(), 0);
}

} // namespace
