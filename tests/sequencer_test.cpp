// The sequencer as applications use it: what the frames show, what is refused, and its file.
#include "api/call.h"
#include "cameraevents.h"
#include "devicedriver/simulation/driver.h"
#include "simulatedcameras.h"
#include <regex>
#include <set>

namespace {

// Drives the sequencer through the vx_ calls on a simulated camera and compares its frames, byte
// for byte or by their first pixel, with what the stored values should show. Open comes first and
// leaves a small raw image, a software trigger and watched events. Configure then stores steps as
// sets by giving them to the camera itself and storing from there, and stays in configuration,
// which Start has to leave before the sequencer can run. Take delivers one frame per trigger. The
// ring starts with set 1, so the first frame shows ring[1], and ring[0] comes last.
class Sequencer : public SimulatedCameras {
protected:
    // The width of the areas. The greatest place in steps, 264, thus needs a sensor at least 264 +
    // 384 = 648 columns wide.
    static constexpr int side = 384;
    struct Step {
        double exposure;
        int gain, red, x, y;
    };
    // Each step differs from the one before in one value.
    static constexpr Step steps[] = {{2, 0, 0, 0, 0},   {8, 0, 0, 0, 0},     {8, 40, 0, 0, 0},
                                     {8, 40, 60, 0, 0}, {8, 40, 60, 264, 0}, {8, 40, 60, 264, 8}};

    void Open(const std::string &settings)
    {
        // The caller's lines continue the section of this camera, so they need no heading of their
        // own.
        Connect("[Camera1]\nPace=free\n" + settings);
        file = folder + "/sets.xml";
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        // Must come before the area and the memory are made, since both take their height from
        // rows.
        rows = std::max(rows, Camera().Sensor().GetAoiLimits().min.height);
        int32_t id;
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
        ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, side, rows), 0);
        // 16 bits per pixel, though the mode is RAW8: a test that changes to RAW12 goes on using
        // this memory.
        ASSERT_EQ(vx_AllocImageMem(handle, side, rows, 16, &pixels, &id), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
        ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
        double rate;
        ASSERT_EQ(vx_SetFrameRate(handle, 20, &rate), 0);
        for (const uint32_t event : {VX_EVENT_IMAGE_READY, VX_EVENT_RECONNECTED}) Watch(handle, event);
    }

    // type_identity_t keeps Value from being deduced, so a caller names any type other than
    // uint32_t. This matters because the size goes along with the value, and a size that doesn't
    // fit the command is refused.
    template <class Value = uint32_t> int Call(uint32_t command, std::type_identity_t<Value> value = {})
    {
        return vx_Sequencer(handle, command, &value, sizeof value);
    }
    // The value goes in as well as out: a query for a path, for example, says in it which path is
    // meant. Unlike in Call, a given value decides the type.
    template <class Value = uint32_t> Value Ask(uint32_t command, Value value = {})
    {
        EXPECT_EQ(vx_Sequencer(handle, command, &value, sizeof value), 0) << command;
        return value;
    }

    // Changes the camera's own settings, not a set. They enter a set only with
    // VX_SEQUENCER_STORE_SET, and while the sequencer runs they don't show in its frames.
    void Set(const Step &step)
    {
        const bool color = Camera().Sensor().Chip().IsColor();
        double exposure;
        EXPECT_EQ(vx_SetImageAOI(handle, step.x, step.y, side, rows), 0);
        EXPECT_EQ(vx_SetExposureTime(handle, step.exposure, &exposure), 0);
        // Red is left alone on a mono sensor, so there a step that differs only in red changes
        // nothing.
        EXPECT_EQ(vx_SetHardwareGain(handle, step.gain, color ? step.red : VX_KEEP, VX_KEEP, VX_KEEP), 0);
    }

    // A ring of sets over their second paths, which begins with set 1. It stays in configuration.
    void Configure(std::span<const Step> ring)
    {
        ASSERT_EQ(Call(VX_SEQUENCER_SET_CONFIGURING, 1), 0);
        // Features are single bits, hence the doubling up to the last one, VX_SEQUENCER_FLASH.
        // Enabling acts on the selected feature, so the selection comes first.
        for (uint64_t quantity = 1; quantity <= VX_SEQUENCER_FLASH; quantity *= 2) {
            ASSERT_EQ(Call<uint64_t>(VX_SEQUENCER_SELECT_FEATURE, quantity), 0);
            ASSERT_EQ(Call(VX_SEQUENCER_SET_FEATURE_ENABLED, 1), 0);
        }
        for (uint32_t set = 0; set < ring.size(); set++) {
            Set(ring[set]);
            // The last set leads back to the first: with three sets 0 goes to 1, 1 to 2 and 2 to
            // 0.
            const uint32_t next = (set + 1) % ring.size();
            ASSERT_EQ(Call(VX_SEQUENCER_SELECT_SET, set), 0);
            ASSERT_EQ(Call<VxSequencerPath>(VX_SEQUENCER_SET_PATH, {1, next, 1, UINT32_MAX}), 0);
            // Stores the camera's present values into the selected set, so both Set and the
            // selection must come before.
            ASSERT_EQ(Call(VX_SEQUENCER_STORE_SET), 0);
        }
        ASSERT_EQ(Call(VX_SEQUENCER_SET_START_SET, 1), 0);
    }
    // The order matters: running is refused with VX_NOT_SUPPORTED as long as configuration is on.
    void Start()
    {
        ASSERT_EQ(Call(VX_SEQUENCER_SET_CONFIGURING, 0), 0);
        ASSERT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 1), 0);
    }

    // Arms a capture without waiting, triggers it and waits for its event. The result is a copy of
    // the whole memory, two bytes per pixel, because the next frame is written to the same place.
    std::string Take()
    {
        EXPECT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
        EXPECT_EQ(vx_ForceTrigger(handle), 0);
        EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
        return {pixels, pixels + 2 * side * rows};
    }
    std::string Saved()
    {
        EXPECT_EQ(vx_Sequencer(handle, VX_SEQUENCER_SAVE, file.data(), 0), 0);
        return {std::istreambuf_iterator<char>(std::ifstream(file).rdbuf()), {}};
    }
    int Load(const std::string &text)
    {
        // The temporary stream is closed at the end of this statement, so the text is in the file
        // before the sequencer reads it.
        std::ofstream(file) << text;
        return vx_Sequencer(handle, VX_SEQUENCER_LOAD, file.data(), 0);
    }
    CDevice &Camera() const { return *CLibrary::Instance().GetDevice(static_cast<int>(handle)); }

    int rows = 32;
    char *pixels = nullptr;
    std::string file;
};
using ThreadsSequencer = Sequencer;

// The parameter is the settings text for Open, with a line for the board where one is wanted.
class SequencedSensors : public Sequencer, public ::testing::WithParamInterface<const char *> {};

// The areas lie at the upper edge of the scene, where nothing moves.
TEST_P(SequencedSensors, ShowEachSetAsIfItsValuesWereSet)
{
    Open(GetParam());
    std::vector<Step> ring(std::begin(steps), std::end(steps));
    // Step 3 differs from step 2 only in red, so on a mono sensor both would give the same
    // picture.
    if (!Camera().Sensor().Chip().IsColor()) ring.erase(ring.begin() + 3);
    // Takes a picture of each step with plain settings, then expects the same pictures from the
    // sequencer, first as configured by calls and then as loaded from its own file.
    const auto follow = [&](size_t different) {
        std::vector<std::string> pictures;
        for (const Step &step : ring) {
            Set(step);
            pictures.push_back(Take());
        }
        // If the steps looked alike, a sequencer that ignored its sets would pass too.
        ASSERT_GE(std::set(pictures.begin(), pictures.end()).size(), different);
        Configure(ring);
        const std::string text = Saved();
        for (const bool loaded : {false, true}) {
            Start();
            Set(ring[0]); // counts only afterwards
            // Nearly two rounds, beginning with set 1: with six steps, frames 1 to 11 show 1 to 5,
            // 0, and 1 to 5 again.
            for (size_t frame = 1; frame < 2 * ring.size(); frame++)
                EXPECT_TRUE(Take() == pictures[frame % ring.size()]) << frame << " " << loaded;
            ASSERT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 0), 0);
            // Once stopped, the camera shows the values that were set on it while the sequencer
            // ran.
            EXPECT_TRUE(Take() == pictures[0]);

            // The reset empties the sequencer, so the second round can only run on what the file
            // brings back.
            ASSERT_EQ(Call(VX_SEQUENCER_RESET), 0);
            ASSERT_EQ(Call(VX_SEQUENCER_SET_CONFIGURING, 1), 0);
            ASSERT_EQ(Load(text), 0);
            EXPECT_EQ(Saved(), text);
        }
        ASSERT_EQ(Call(VX_SEQUENCER_RESET), 0);
    };
    follow(ring.size());
    uint32_t percent = 40;
    // Zero means success, so the test ends here only if the sensor takes neither HDR nor a second
    // exposure. The ratio is tried only when HDR is refused.
    if (vx_EnableHdr(handle, 1) && vx_Exposure(handle, VX_EXPOSURE_SET_DUAL_RATIO, &percent, sizeof percent))
        return;
    SCOPED_TRACE("with knee points, or a second exposure");
    for (Step &step : ring) step.exposure *= 4; // reaches the knee points
    follow(3);
}
INSTANTIATE_TEST_SUITE_P(, SequencedSensors,
                         ::testing::Values("Sensor=18", "Sensor=19", "Sensor=11", "Sensor=12", "Sensor=539",
                                           "Sensor=561\nBoard=0x8B", "Sensor=564", "Sensor=567\nBoard=0x62",
                                           "Sensor=106", "Sensor=105\nBoard=0x8B", "Sensor=555", "Sensor=572",
                                           "Sensor=81", "Sensor=546", "Sensor=547\nBoard=0x62"));

// The registers that hold an exposure or a place also depend on clock, area and other settings. When those
// change, the sets have to be written again.
TEST_P(SequencedSensors, KeepTheirValuesWhateverElseChanges)
{
    Open(GetParam());
    constexpr Step ring[] = {{2, 0, 0, 0, 0}, {8, 40, 0, 64, 8}};
    Configure(ring);
    uint32_t slowest, fastest;
    ASSERT_EQ(vx_GetPixelClockRange(handle, &slowest, &fastest), 0);
    // Where the sensor can't bin vertically this is 0, and the change below then just leaves
    // binning off.
    const int binning = vx_SetBinning(handle, VX_REDUCTION_QUERY_SUPPORTED) & VX_VERTICAL_2;
    double rate;
    // The changes add up: RAW12 stays in force until the row with the frame rate of 200 goes back
    // to RAW8, and the low area until the row that ends binning. Moving a row therefore changes
    // what the others test.
    const std::function<int()> changes[] = {
        [&] { return vx_SetPixelClock(handle, slowest); },
        [&] { return vx_SetPixelClock(handle, fastest); },
        [&] { return vx_SetColorMode(handle, VX_CM_SENSOR_RAW12); },
        [&] { return vx_SetImageAOI(handle, 0, 0, side, Camera().Sensor().GetAoiLimits().min.height); },
        [&] { return vx_SetBinning(handle, binning); },
        [&] { return vx_SetBinning(handle, 0) | vx_SetImageAOI(handle, 0, 0, side, rows); },
        [&] { // short frames cut an exposure
            // At 200 frames a second a frame lasts 5 ms, less than the 8 ms of set 1.
            return vx_SetFrameRate(handle, 200, &rate) | vx_SetColorMode(handle, VX_CM_SENSOR_RAW8);
        },
        [&] { return vx_SetFrameRate(handle, 20, &rate); },
    };
    Start();
    ASSERT_EQ(Call<uint64_t>(VX_SEQUENCER_SELECT_FEATURE, VX_SEQUENCER_EXPOSURE), 0);
    for (size_t i = 0; i < std::size(changes); i++) {
        // Rows with an even index change the camera while the sequencer is stopped, the odd ones
        // while it runs, so that both ways of rewriting the sets are used.
        ASSERT_EQ(Call(VX_SEQUENCER_SET_RUNNING, i % 2), 0);
        ASSERT_EQ(changes[i](), 0) << i;
        ASSERT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 1), 0) << i;
        // The ring starts with set 1, so the first frame taken belongs to the second step.
        const std::string second = Take(), first = Take();
        ASSERT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 0), 0);
        const CDevice::Settings settings = Camera().GetSettings();
        for (const uint32_t set : {0, 1}) {
            ASSERT_EQ(Call(VX_SEQUENCER_SELECT_SET, set), 0);
            double exposure = Ask<double>(VX_SEQUENCER_GET_FEATURE_VALUE);
            // The set must still report about the exposure it was given, even where the frame is
            // too short for it.
            EXPECT_NEAR(exposure, ring[set].exposure, 0.3);
            // From here the set's values are put on the camera by plain calls, and the picture
            // must equal the sequencer's.
            EXPECT_EQ(vx_SetExposureTime(handle, exposure, nullptr), 0);
            EXPECT_EQ(vx_SetHardwareGain(handle, ring[set].gain, VX_KEEP, VX_KEEP, VX_KEEP), 0);
            EXPECT_EQ(vx_SetImagePos(handle, ring[set].x, ring[set].y), 0);
            EXPECT_TRUE(Take() == (set ? second : first)) << i << " " << set;
        }
        // Takes back the exposure, gain and place used for comparison but keeps the change itself,
        // which was in force when the settings were read.
        Camera().Apply(settings);
    }
}

// Set 1 places the area at column 264. With a width of 384 it ends at 648, but with 752 it would
// end at 1016, which is beyond the sensor. While the sequencer runs the area is refused; while it
// is stopped the area is taken, and starting is refused instead.
TEST_F(Sequencer, RefusesAnAreaThatASetCannotShow)
{
    Open("Sensor=18");
    Configure(std::span(steps + 3, 2));
    Set(steps[0]);
    Start();
    // Two frames are one full round of two sets, so a later pair begins with the same set again.
    const std::string before = Take() + Take();
    const CDevice::Settings settings = Camera().GetSettings();
    EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 752, rows), VX_INVALID_PARAMETER);
    EXPECT_TRUE(Camera().GetSettings() == settings);
    // A refused area must not move the sequencer on or restart it halfway, or the pair would come
    // in another order.
    EXPECT_TRUE(Take() + Take() == before);

    ASSERT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 0), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 752, rows), 0);
    EXPECT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 1), VX_INVALID_PARAMETER);
    EXPECT_EQ(Ask(VX_SEQUENCER_GET_RUNNING), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, side, rows), 0);
    ASSERT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 1), 0);
    EXPECT_TRUE(Take() + Take() == before);
}

TEST_F(ThreadsSequencer, FollowsItsPathsForAThousandFramesWithTheCameraUnpluggedInBetween)
{
    // 601 leaves a remainder of 1 when divided by 3, so the connection breaks in the middle of a
    // round. The count starts again at 1 afterwards, which expects set 1 first.
    constexpr int unplugged = 601;
    Open("Sensor=592\nPicture=ramp\nUnplug=" + std::to_string(unplugged));
    constexpr Step ring[] = {{1, 0, 0, 8, 0}, {2, 0, 0, 40, 0}, {3, 0, 0, 16, 20}};
    Configure(ring);
    Start();
    // The camera's own values differ from all sets: a frame that showed them would begin with 80 +
    // 2 * 2 = 84.
    Set({5, 7, 0, 80, 2});
    // This selection has to outlast the reconnection. If it fell back to a set of the ring, the
    // store below would overwrite that set and the frames after it would be wrong.
    ASSERT_EQ(Call(VX_SEQUENCER_SELECT_SET, 9), 0);
    const CDevice::Settings settings = Camera().GetSettings();

    const auto follow = [&](int frames) {
        // In the ramp the first pixel is the column plus twice the row of the area's place, for
        // ring[2] 16 + 2 * 20 = 56.
        for (int frame = 1; frame <= frames; frame++)
            ASSERT_EQ(Take()[0], ring[frame % 3].x + 2 * ring[frame % 3].y) << frame;
    };
    follow(unplugged);
    ASSERT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
    // The camera may vanish during this call, so its code is not checked; the event tells when it
    // is back.
    vx_ForceTrigger(handle);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_TRUE(Camera().GetSettings() == settings);
    ASSERT_EQ(Call(VX_SEQUENCER_STORE_SET), 0); // into set 9, which no path leads to
    follow(1000 - unplugged);
}

TEST_F(Sequencer, LetsACaptureWaitForItsSlowestSet)
{
    Open("Sensor=592\nPicture=flat:1\nPace=sensor");
    double rate;
    ASSERT_EQ(vx_SetFrameRate(handle, 3, &rate), 0);
    Configure(std::span(steps, 2));
    // The sets were stored at a requested 3 frames a second, about 333 ms each, and now the camera
    // itself is asked for 100, or 10 ms each. Take fails if the capture gives up before the frame
    // arrives.
    ASSERT_EQ(vx_SetFrameRate(handle, 100, &rate), 0);
    Start();
    Take();
}

TEST_F(Sequencer, RefusesWhatItsModesDoNotAllow)
{
    Open("Sensor=560");
    const auto trigger = [&](int mode) { return vx_SetExternalTrigger(handle, mode); };
    ASSERT_EQ(trigger(VX_TRIGGER_OFF), 0);
    EXPECT_EQ(Call(VX_SEQUENCER_SET_CONFIGURING, 1), VX_NOT_SUPPORTED);
    ASSERT_EQ(trigger(VX_TRIGGER_RISING | VX_TRIGGER_LIVE), 0);
    EXPECT_EQ(Call(VX_SEQUENCER_SET_START_SET, 1), VX_NOT_SUPPORTED);
    // The trigger mode would allow running here, so it is the capture in progress that causes the
    // refusal.
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    EXPECT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 1), VX_CAPTURE_RUNNING);
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_DONT_WAIT), 0);

    ASSERT_EQ(Call(VX_SEQUENCER_SET_CONFIGURING, 1), 0);
    uint32_t one = 1;
    // The list has as many entries as the sensor can hold, and it is filled with valid defaults,
    // so its refusal below comes from the configuration mode and not from its contents.
    std::vector<VxAoiEntry> entries(Camera().Sensor().Chip().GetAreaRules().capacity);
    VxAoiList list{};
    list.count = entries.size();
    list.entries = entries.data();
    ASSERT_EQ(vx_AOI(handle, VX_AOI_GET_LIST_DEFAULT, &list, sizeof list), 0);
    // The calls in the list run once, from top to bottom, before the first comparison, all of them
    // in configuration. A call that wrongly succeeds can thus disturb those after it. The rows
    // with a null pointer show that the size is checked first: 8 bytes give VX_INVALID_PARAMETER,
    // 4 bytes VX_INVALID_POINTER.
    for (int row = 0;
         const auto &[code, expected] : std::initializer_list<std::pair<int, int>>{
             {Call(VX_SEQUENCER_SET_RUNNING, 1), VX_NOT_SUPPORTED},
             {trigger(VX_TRIGGER_OFF), VX_NOT_SUPPORTED},
             {vx_DeviceFeature(handle, VX_FEATURE_SET_PARTIAL_READOUT, &one, 4), VX_NOT_SUPPORTED},
             {vx_AOI(handle, VX_AOI_SET_LIST, &list, sizeof list), VX_NOT_SUPPORTED},
             {Call(VX_SEQUENCER_SET_FEATURE_ENABLED, 1), VX_NOT_SUPPORTED},
             {Call<uint64_t>(VX_SEQUENCER_SELECT_FEATURE, 3), VX_NOT_SUPPORTED},
             {Call(VX_SEQUENCER_GET_FEATURE_VALUE), VX_NOT_SUPPORTED},
             {Call(VX_SEQUENCER_SELECT_SET, 32), VX_INVALID_PARAMETER},
             {Call<VxSequencerPath>(VX_SEQUENCER_SET_PATH, {2, 0, 0, 0}), VX_NOT_SUPPORTED},
             {Call<VxSequencerPath>(VX_SEQUENCER_GET_PATH, {2, 0, 0, 0}), VX_INVALID_PARAMETER},
             {vx_Sequencer(handle, VX_SEQUENCER_GET_RUNNING, nullptr, 8), VX_INVALID_PARAMETER},
             {vx_Sequencer(handle, VX_SEQUENCER_GET_RUNNING, nullptr, 4), VX_INVALID_POINTER},
             {vx_Sequencer(handle, VX_SEQUENCER_LOAD, nullptr, 0), VX_INVALID_PARAMETER},
             {Call(9), VX_INVALID_PARAMETER},
         })
        EXPECT_EQ(code, expected) << row, row++;
}

TEST_F(Sequencer, IsSwitchedOffByALoadedSetAndByAReset)
{
    Open("Sensor=18");
    Configure(std::span(steps, 3));
    Set(steps[0]);
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
    EXPECT_EQ(vx_LoadParameters(handle, file.c_str()), 0); // though it changes nothing
    EXPECT_EQ(Ask(VX_SEQUENCER_GET_CONFIGURING), 0);
    const std::string plain = Take();

    // Loading has already ended configuration, so running needs no further step.
    ASSERT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 1), 0);
    // The first frame comes from set 1 with 8 ms, while the camera itself is at 2 ms.
    EXPECT_TRUE(Take() != plain);
    EXPECT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(Ask(VX_SEQUENCER_GET_RUNNING), 0);
    EXPECT_TRUE(Take() == plain);

    ASSERT_EQ(Call(VX_SEQUENCER_SET_RUNNING, 1), 0);
    EXPECT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(Ask(VX_SEQUENCER_GET_RUNNING), 0);
}

// A board with a sequencer counts lost frames in the trailer of its images.
TEST_F(Sequencer, LeavesLostFramesCounted)
{
    Open("Sensor=592\nPicture=flat:1\nPace=sensor");
    double rate;
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
    ASSERT_EQ(vx_SetFrameRate(handle, 1000, &rate), 0);
    CCaptureEngine &capture = Camera().capture;
    ASSERT_TRUE(capture.Facts().sequencerTrailer);
    // Little room and a callback of 3 ms per image, against a requested 1 ms per frame, make the
    // capture fall behind and lose frames.
    capture.SetRoom({2, 1});
    const auto slowly = [](void *, auto *, auto *) {
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
        return 0;
    };
    capture.RegisterImageCallback({slowly, nullptr});
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    VxCaptureErrors errors{};
    // The loss takes a while to appear, so the counter is asked for until it is above zero.
    EXPECT_TRUE(Soon([&] {
        EXPECT_EQ(vx_GetCaptureErrorInfo(handle, &errors, sizeof errors), 0);
        return errors.total > 0;
    }));
}

TEST_F(Sequencer, IsMissingOnOlderBoards)
{
    Open("Sensor=18\nBoard=0x40");
    // The question itself succeeds on a board without a sequencer. It starts from 1, so the 0 must
    // have been written by the call.
    EXPECT_EQ(Ask(VX_SEQUENCER_HAS_SEQUENCER, 1), 0);
    EXPECT_EQ(Call(VX_SEQUENCER_GET_SET_COUNT), VX_NOT_SUPPORTED);
}

// A file with a single set, number 7, whose exposure is not a number. The gains are read as red
// first, blue third and master last, and the last number of the flash is its delay.
const std::string example = R"(<?xml version="1.0" encoding="utf-8"?>
<Sequencer><Version>1</Version><Configuration><StartSet>7</StartSet><Sets><Set><Index>7</Index>
<Features><Exposure>soon</Exposure><Gain> 10 20 30 40</Gain><AoiOffsetX>16</AoiOffsetX><Flash>1 200 100</Flash>
</Features><Paths><Path><Index>1</Index><NextIndex>3</NextIndex><TriggerSource>4294967295</TriggerSource></Path>
</Paths></Set></Sets></Configuration></Sequencer>)";

TEST_F(Sequencer, ReadsAndWritesItsFile)
{
    Open("Sensor=561");
    ASSERT_EQ(Call(VX_SEQUENCER_SET_CONFIGURING, 1), 0);
    ASSERT_EQ(Load(example), 0);
    EXPECT_EQ(Ask(VX_SEQUENCER_GET_SELECTED_SET), 7);
    const auto path = Ask<VxSequencerPath>(VX_SEQUENCER_GET_PATH, {1, 0, 0, 9});
    // The path in the file names no activation, which has to read as 0.
    EXPECT_EQ(std::tuple(path.next_set, path.trigger_source, path.trigger_activation),
              std::tuple(3u, UINT32_MAX, 0u));
    ASSERT_EQ(Call<uint64_t>(VX_SEQUENCER_SELECT_FEATURE, VX_SEQUENCER_GAIN), 0);
    const auto gains = Ask<VxSequencerGains>(VX_SEQUENCER_GET_FEATURE_VALUE);
    EXPECT_EQ(std::tuple(gains.master, gains.red, gains.blue), std::tuple(40u, 10u, 30u));
    // Call passes four bytes, which is not the size of the gains.
    EXPECT_EQ(Call(VX_SEQUENCER_GET_FEATURE_VALUE), VX_INVALID_PARAMETER);
    // The flash of the loaded set is also what the camera's own flash call reports.
    EXPECT_EQ(vx_SetFlashDelay(handle, VX_FLASH_QUERY_DURATION, 0), 200);
    // The unreadable exposure has been left out of the set, so it is not written back, and the
    // spaces between numbers are made uniform.
    EXPECT_NE(Saved().find(R"(
                <Features>
                    <Gain>10 20 30 40 </Gain>
                    <AoiOffsetX>16</AoiOffsetX>
                    <Flash>1 200 100 </Flash>
                </Features>)"),
              std::string::npos);
    // 4294967286 is 2^32 - 10, so both spellings must give a delay of -10.
    for (const char *delay : {"200 -10", "200 4294967286"}) {
        ASSERT_EQ(Load(std::regex_replace(example, std::regex("200 100"), delay)), 0);
        ASSERT_EQ(Call<uint64_t>(VX_SEQUENCER_SELECT_FEATURE, VX_SEQUENCER_FLASH), 0);
        EXPECT_EQ(Ask<VxSequencerFlash>(VX_SEQUENCER_GET_FEATURE_VALUE).delay, -10) << delay;
    }
}

TEST_F(Sequencer, SavesOfEachSetOnlyWhatItHas)
{
    Open("Sensor=18");
    Configure(std::span(steps, 2));
    ASSERT_EQ(vx_SetFlashDelay(handle, 100, 200), 0);
    // Features are switched off before the store, since a store takes only those that are enabled.
    for (const uint64_t quantity : {VX_SEQUENCER_GAIN, VX_SEQUENCER_AOI_X, VX_SEQUENCER_AOI_Y}) {
        Call<uint64_t>(VX_SEQUENCER_SELECT_FEATURE, quantity);
        Call(VX_SEQUENCER_SET_FEATURE_ENABLED, 0);
    }
    Call(VX_SEQUENCER_SELECT_SET, 0);
    Set(steps[5]);
    ASSERT_EQ(Call(VX_SEQUENCER_STORE_SET), 0); // without gain and place
    // The camera's own row now differs from the one in force at the store, 0 instead of 8.
    Set(steps[4]);
    // Returns two frames, one full round, and goes back to configuration, in which the file is
    // then saved and loaded.
    const auto show = [&] {
        Start();
        const std::string both = Take() + Take();
        Call(VX_SEQUENCER_SET_RUNNING, 0);
        Call(VX_SEQUENCER_SET_CONFIGURING, 1);
        return both;
    };
    const std::string before = show(), text = Saved();
    ASSERT_EQ(Load(text), 0);
    EXPECT_EQ(Saved(), text);
    EXPECT_TRUE(show() == before);
}

TEST_F(Sequencer, StaysAsItWasWhenLoadingFails)
{
    Open("Sensor=593\nPicture=ramp");
    Configure(std::span(steps + 3, 2));
    const std::string before = Saved();
    const CDevice::Settings settings = Camera().GetSettings();
    // Checks frames, file and settings, and ends in configuration again so that the next attempt
    // starts from the same state. In the ramp, set 1 at column 264 gives 264 % 256 = 8 in the
    // first byte, and set 0 gives 0.
    const auto unchanged = [&] {
        Start();
        const bool sent = Take()[0] == 264 % 256 && Take()[0] == 0;
        Call(VX_SEQUENCER_SET_RUNNING, 0);
        Call(VX_SEQUENCER_SET_CONFIGURING, 1);
        return sent && Saved() == before && Camera().GetSettings() == settings;
    };
    const int malformed = TranslateErrorCode(error::unhandledException);
    // Each row spoils one thing in the example. The replacement acts on all matches, so "Paths>"
    // renames the opening and the closing tag alike: the XML stays well formed but lacks an
    // element that is needed. The offset 2147483647 is the greatest int, to which no width can be
    // added without overflow.
    for (const auto &[from, to, code] : std::initializer_list<std::tuple<const char *, const char *, int>>{
             {"Version>1", "Version>2", VX_INVALID_PARAMETER},
             {"Index>7", "Index>35", VX_INVALID_PARAMETER},
             {" 40<", " 101<", VX_INVALID_PARAMETER},
             {">16<", ">2147483647<", VX_INVALID_PARAMETER},
             {">16<", ">4000<", VX_INVALID_PARAMETER},
             {"Index>1", "Index>2", malformed},
             {"Paths>", "Ways>", malformed},
             {"</Sequencer>", "", malformed},
         }) {
        EXPECT_EQ(Load(std::regex_replace(example, std::regex(from), to)), code) << to;
        EXPECT_TRUE(unchanged()) << to;
    }
    EXPECT_EQ(vx_Sequencer(handle, VX_SEQUENCER_LOAD, folder.data(), 0),
              TranslateErrorCode(error::cannotOpenFile));

    // Without a change of the area's place, whose many requests are not the sequencer's.
    const std::string still = std::regex_replace(example, std::regex("AoiOffsetX"), "Other");
    // Lets the first request to the driver fail, then the second, and so on, and expects
    // everything as before each time. If failAt is still set after loading, there were fewer
    // requests than that, so each has had its turn and the loop ends. Setting it to 0 also keeps
    // the requests of unchanged() from failing.
    for (int request = 1;; request++) {
        simulation::Driver::failAt = request;
        const int code = Load(still);
        if (std::exchange(simulation::Driver::failAt, 0)) break;
        ASSERT_NE(code, 0) << request;
        ASSERT_TRUE(unchanged()) << request;
    }
}

} // namespace
