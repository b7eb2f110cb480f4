// The liquid lens: how it is moved, what vx_Focus takes, and whole runs on the simulated camera.
#include "api/call.h"
#include "cameraevents.h"
#include "simulatedcameras.h"
#include <random>

namespace {

using namespace std::chrono_literals;

// The vx_ calls return public codes, so the internal errors are translated once here for the
// comparisons below.
const int notSupported = TranslateErrorCode(error::notSupported),
          invalid = TranslateErrorCode(error::invalidParameter);

// Plan answers with a first position and two times, and the table pins how they depend on board,
// mode, distance and temperature. With board 0 at 40 degrees, a move from 100 to 300 first aims at
// 363, 63 too far; at 25 degrees it aims at 415, 115 too far, with 20 ms instead of 23. The
// position stays within the limits 0 and 1000, so 100 to 900 aims at 1000, and 400 to 0 at 0.
// Boards 2 and 3 aim straight at 300.
TEST(LensMoves, FollowBoardWayAndTemperature)
{
    const struct {
        uint8_t board;
        bool continuous;
        double celsius;
        uint32_t from, to;
        focus::Move move;
    } cases[] = {
        {0, false, 40, 100, 300, {363, 23ms, 40ms}}, {1, true, 40, 100, 300, {363, 5ms, 0ms}},
        {255, true, 40, 100, 110, {113, 36ms, 0ms}}, {0, false, 40, 100, 900, {1000, 100ms, 40ms}},
        {0, false, 40, 400, 0, {0, 25ms, 40ms}},     {0, false, 40, 500, 500, {500, 37ms, 40ms}},
        {0, false, 25, 100, 300, {415, 20ms, 40ms}}, {2, false, 40, 100, 300, {300, 0ms, 130ms}},
        {3, true, 40, 100, 300, {300, 25ms, 10ms}},
    };
    for (const auto &[board, continuous, celsius, from, to, move] : cases)
        EXPECT_EQ(focus::LensType::Find(board)->Plan({0, 1000, 1, 0, {}}, from, to, continuous, celsius),
                  move)
            << from << " to " << to;
}

// Fixture with a simulated camera whose picture is sharpest at lens position 600, the value that
// Open writes, so the searches below are expected to end at or near 600. A test calls Open first,
// and StartLive before anything that needs pictures.
class Lens : public SimulatedCameras {
protected:
    // The text in more directly follows the keys of Camera1: a bare key such as Unplug=8 still
    // belongs to that camera, while a section header starts another one. A failed ASSERT leaves
    // only this helper, not the test that called it.
    void Open(const std::string &more = "")
    {
        Connect("[Camera1]\nLens=600\n" + more);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        // Watched before any run starts, so that an early event isn't missed by a later Await.
        for (const uint32_t event :
             {VX_EVENT_FOCUS_ENDED, VX_EVENT_IMAGE_READY, VX_EVENT_UNPLUGGED, VX_EVENT_RECONNECTED})
            Watch(handle, event);
    }
    // Prepares what a search needs: a picture memory in use and a focus area, without which a
    // start is refused with invalidFocusArea. Raw8 matches the 8 bits per pixel of the memory, and
    // 752 x 480 is the full picture.
    void StartLive()
    {
        char *pixels = nullptr;
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
        ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 8, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
        ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_AREA_PRESET, VX_FOCUS_PRESET_MIDDLE), 0);
        ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    }
    // The result isn't checked, because a test may have closed the camera itself.
    ~Lens() override { vx_ExitCamera(handle); }

    // For commands that take no parameter, hence the null pointer with size 0.
    int Run(uint32_t command) const { return vx_Focus(handle, command, nullptr, 0); }
    using Area = std::array<int, 6>;
    // The six numbers are a first one that must be 0, then x, y, width, height and a last one for
    // which these tests use 66.
    Area GetArea() const { return Get<Area>(vx_Focus, VX_FOCUS_GET_AREA); }
    // Tells where the lens stood for a picture, which can lag behind the position last requested.
    // It uses EXPECT because ASSERT can't be used in a function that returns a value; if the info
    // can't be read, the zeroed struct yields 0.
    uint32_t PositionOfNextPicture() const
    {
        VxImageInfo info{};
        EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
        EXPECT_EQ(vx_GetImageInfo(handle, image, &info, sizeof info), 0);
        return info.lens_position;
    }

    // Stays 0 until StartLive allocates the memory, so PositionOfNextPicture has to come after it.
    int32_t image = 0;
};
using ThreadsLens = Lens;

TEST_F(Lens, ChecksItsCommands)
{
    Open();
    uint32_t word = 0;
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_SUPPORTED), 0x1FC3U);
    // The size is checked before the pointer: null with the wrong size 8 is an invalid parameter,
    // and only null with the right size 4 is reported as a null pointer.
    EXPECT_EQ(vx_Focus(handle, VX_FOCUS_GET_SUPPORTED, nullptr, 8), invalid);
    EXPECT_EQ(vx_Focus(handle, VX_FOCUS_GET_SUPPORTED, nullptr, 4), TranslateErrorCode(error::nullPointer));
    EXPECT_EQ(vx_Focus(handle, 13, &word, 4), notSupported);
    // No area has been set yet, and this is what refuses the start.
    EXPECT_EQ(Run(VX_FOCUS_START_ONCE), TranslateErrorCode(error::invalidFocusArea));

    // Neither zero nor a sum of two choices is taken, such as 3 = 1 + 2 here or 5 = 4 + 1 for the
    // search below.
    for (const uint32_t measure : {0, 3, 8, 16})
        EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_MEASURE, measure), invalid);
    for (const uint32_t search : {0, 5, 16}) EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_SEARCH, search), invalid);
    // Refused are an empty range, a negative start, an end beyond 1000 and -2. An end of -1 is
    // different: further down it stands for the end of the lens range.
    for (const VxFocusLimits limits : {VxFocusLimits{100, 100}, {-5, 200}, {0, 1001}, {0, -2}})
        EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_LIMITS, limits), invalid);
    // Each area breaks one rule: a first number other than 0, a width of 19 where 20 is accepted,
    // a last number of 1, and a right edge at 733 + 20 = 753 in a picture 752 wide. In the last
    // one, y plus height exceeds 32 bits with sign, so a plain int sum would wrap to a negative
    // number and seem to fit.
    for (const Area area : {Area{1, 0, 0, 20, 20, 66},
                            {0, 0, 0, 19, 20, 66},
                            {0, 0, 0, 20, 20, 1},
                            {0, 733, 0, 20, 20, 66},
                            {0, 0, INT32_MAX, 20, INT32_MAX, 66}})
        EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_AREA, area), invalid);
    // None of the refused areas may have been stored, not even in part.
    EXPECT_EQ(GetArea(), Area());
    // The largest x and y for this size: 732 + 20 = 752 and 460 + 20 = 480.
    EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_AREA, Area{0, 732, 460, 20, 20, 66}), 0);
    EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_LIMITS, VxFocusLimits{10, -1}), 0);
    EXPECT_EQ((Get<std::array<int, 2>>(vx_Focus, VX_FOCUS_GET_LIMITS)), (std::array{10, 1000}));
    // Unlike limits and areas, a position that is too large isn't an error but ends at the upper
    // limit.
    EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 5000), 0);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_POSITION), 1000U);
}

// Type 7 is written to the lens memory of each camera, which is then closed and opened again so
// that the type is read anew. Settings still work afterwards, but a search is refused.
TEST_F(Lens, OfAnUnknownBoardDoesNotSearch)
{
    Open("[Camera2]\nLens=1\nBoard=0x81\n");
    for (int camera = 1; camera <= 2; camera++) {
        const std::byte type{7};
        CLibrary::Instance().GetDevice(int(handle))->driver.WriteMemory(MemoryPlace::Lens, 8, {&type, 1});
        ASSERT_EQ(vx_ExitCamera(handle), 0);
        // The handle carries the wanted camera number into the call and the opened handle out of
        // it.
        ASSERT_EQ(vx_InitCamera(&(handle = camera), nullptr), 0);
        // With an area set, the refusal below can't come from a missing one.
        EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_AREA_PRESET, VX_FOCUS_PRESET_MIDDLE), 0);
        EXPECT_EQ(Run(VX_FOCUS_START_ONCE), notSupported) << camera;
        ASSERT_EQ(vx_ExitCamera(handle), 0);
        // After the first round this opens the next camera to be changed, after the second it
        // leaves one open for the destructor.
        ASSERT_EQ(vx_InitCamera(&(handle = 2), nullptr), 0);
    }
}

TEST_F(Lens, FindsTheSharpPositionAndReportsEachValue)
{
    Open();
    StartLive();
    using Values = std::vector<std::pair<uint32_t, int32_t>>;
    // Without captures the lambda converts to a plain function pointer, so the vector has to
    // travel through the void pointer.
    const auto keep = [](uint32_t position, int32_t value, void *values) {
        static_cast<Values *>(values)->emplace_back(position, value);
    };
    // A scan in steps of 200 measures at 0, 200, 400, 600, 800 and 1000, which makes six values
    // and meets 600 exactly.
    const struct {
        uint32_t search;
        uint8_t step;
        size_t values;
    } cases[] = {{VX_SEARCH_GOLDEN_RATIO, 8, 12}, {VX_SEARCH_SCAN, 200, 6}};
    for (const auto &[search, step, count] : cases) {
        Values values;
        ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_CALLBACK, VxFocusCallback{keep, &values}), 0);
        // The codes are joined with |, so the result is 0 only if each call succeeded. Position 0
        // makes both searches start far from the sharp place.
        ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 0) | Set(vx_Focus, VX_FOCUS_SET_SEARCH, search) |
                      Set(vx_Focus, VX_FOCUS_SET_STEP, step),
                  0);
        ASSERT_EQ(Run(VX_FOCUS_START_ONCE), 0);
        // Has to come while the single run is still going, because that run is what refuses it.
        EXPECT_EQ(Run(VX_FOCUS_START_CONTINUOUS), notSupported);
        EXPECT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED), 0);
        // Removed before values is read and sorted here and goes out of scope at the end of the
        // round, as the callback holds a pointer to it.
        ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_CALLBACK, VxFocusCallback{}), 0);
        EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_STATE), VX_FOCUS_FOUND);
        EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_POSITION), 600U) << testing::PrintToString(values);
        EXPECT_EQ(values.size(), count);
        // A picture that was measured too early would lie off the curve.
        std::ranges::sort(values, {}, [](const auto &value) { return std::abs(int(value.first) - 600); });
        // The values are now ordered by distance from 600 and may not rise. Equal neighbours pass,
        // as positions on both sides such as 400 and 800 are equally far away.
        EXPECT_TRUE(std::ranges::is_sorted(values, std::greater(), &Values::value_type::second))
            << testing::PrintToString(values);
    }
}

// A test image says nothing about sharpness, so the run must neither end nor fail while it is
// shown, and must finish once the scene is back.
TEST_F(Lens, WaitsDuringATestImage)
{
    Open();
    StartLive();
    ASSERT_EQ(vx_SetSensorTestImage(handle, VX_TEST_IMAGE_WHITE, 0), 0);
    ASSERT_EQ(Run(VX_FOCUS_START_ONCE), 0);
    EXPECT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED, 1500), VX_TIMED_OUT);
    ASSERT_EQ(vx_SetSensorTestImage(handle, 0, 0), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED), 0);
    EXPECT_NEAR(Get(vx_Focus, VX_FOCUS_GET_POSITION), 600, 20);
}

// The callback itself calls vx_Focus, so a stop must work from within a running search. The lens
// then returns to 123, where it stood before the start.
TEST_F(Lens, StopsFromItsCallbackAndGoesHome)
{
    Open();
    StartLive();
    // The camera handle comes through the pointer to the fixture's member, which outlives the run.
    const auto stop = [](uint32_t, int32_t, void *handle) {
        VxFocusCallback none{};
        const uint32_t camera = *static_cast<uint32_t *>(handle);
        if (vx_Focus(camera, VX_FOCUS_STOP, nullptr, 0) == 0) // else the next value brings another try
            vx_Focus(camera, VX_FOCUS_SET_CALLBACK, &none, sizeof none);
    };
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 123) |
                  Set(vx_Focus, VX_FOCUS_SET_CALLBACK, VxFocusCallback{stop, &handle}),
              0);
    ASSERT_EQ(Run(VX_FOCUS_START_ONCE), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED), 0);
    // These pictures may have been taken before the lens was back, so only the fourth one counts.
    for (int i = 0; i < 3; i++) PositionOfNextPicture();
    EXPECT_EQ(PositionOfNextPicture(), 123U);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_STATE), VX_FOCUS_STOPPED);
}

TEST_F(Lens, FocusesAllTheTimeAndFollowsTheImageArea)
{
    Open();
    StartLive();
    // Approaches 600 from both ends of the range. The stop is accepted in the first round, when
    // nothing runs yet, and in the second it ends the run of the first.
    for (const uint32_t end : {0, 1000}) {
        ASSERT_EQ(Run(VX_FOCUS_STOP), 0);
        ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, end), 0);
        ASSERT_EQ(Run(VX_FOCUS_START_CONTINUOUS), 0);
        int frames = 0;
        while (std::abs(int(PositionOfNextPicture()) - 600) > 20) ASSERT_LT(++frames, 300) << end;
    }
    // The preset area is centred again in the new picture: (200 - 20) / 2 = 90 and (150 - 20) / 2
    // = 65.
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 200, 150), 0);
    EXPECT_EQ(GetArea(), (Area{0, 90, 65, 20, 20, 66}));
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_CONTINUOUS), 1U);
    // A wait of 0 only looks whether the event is set; neither the stop above nor the new image
    // area may have signalled an end.
    EXPECT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED, 0), VX_TIMED_OUT);
}

TEST_F(Lens, GetsSharpWhileTheImageAreaMoves)
{
    Open();
    StartLive();
    ASSERT_EQ(vx_SetImageAOI(handle, 200, 100, 360, 300), 0);
    // A star of the scene stays within this area.
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_AREA, Area{0, 320, 228, 100, 66, 66}), 0);
    ASSERT_EQ(Run(VX_FOCUS_START_CONTINUOUS), 0);
    for (int frames = 0; std::abs(int(PositionOfNextPicture()) - 600) > 20; frames++) {
        ASSERT_LT(frames, 5000); // mostly some 100, but a busy machine skips pictures
        // Each place lasts for two pictures: x is 0, 0, 4, 4, 8, 8 and then 0 again. The focus
        // area has to move along, so x = 8 puts the image at 208 and the area at 328.
        const int x = 4 * (frames / 2 % 3);
        ASSERT_EQ(Set(vx_AOI, VX_AOI_MOVE, VxPoint{200 + x, 100}), 0);
        ASSERT_EQ(GetArea(), (Area{0, 320 + x, 228, 100, 66, 66}));
    }
}

// A single run that is cut off by unplugging ends, and the lens returns to 250, while a continuous
// run goes on after the reconnection.
TEST_F(Lens, GoesWhereItWasWhenTheCameraIsBack)
{
    Open("Unplug=8\n");
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 250), 0);
    StartLive();
    ASSERT_EQ(Run(VX_FOCUS_START_ONCE), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    // Waits for the end of live video, so that no further frame unplugs the camera before the
    // position is read.
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED, 0), 0);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_POSITION), 250U);

    ASSERT_EQ(Run(VX_FOCUS_START_CONTINUOUS), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_CONTINUOUS), 1U);
    // The position is 0 if the picture's info couldn't be read, so this also shows that pictures
    // arrive again.
    EXPECT_GT(PositionOfNextPicture(), 0U);
}

TEST_F(Lens, GoesHomeAfterAStopThatTheCameraMissed)
{
    Open("Unplug=8\n");
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 250), 0);
    StartLive();
    ASSERT_EQ(Run(VX_FOCUS_START_ONCE), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_UNPLUGGED), 0);
    // Accepted although the camera is away, so the way back to 250 has to be made up for once it
    // is connected again.
    ASSERT_EQ(Run(VX_FOCUS_STOP), 0);
    vx_StopLiveVideo(handle, VX_DONT_WAIT); // or the camera would be unplugged again by its next frames
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_POSITION), 250U);
}

TEST_F(Lens, KeepsItsSettingsInParameterFiles)
{
    Open();
    // Returns a copy, so first and chosen don't change along with the camera.
    const auto settings = [&] { return CLibrary::Instance().GetDevice(int(handle))->GetSettings().lens; };
    const auto first = settings();
    ASSERT_EQ(vx_SetImageAOI(handle, 64, 32, 320, 240), 0);
    // The area fits the image set above: x 70 to 100 lies in 64 to 384, and y 40 to 90 in 32 to
    // 272. The casts give the arguments the width of two bytes and one byte.
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_AREA, Area{0, 70, 40, 30, 50, 66}) |
                  Set(vx_Focus, VX_FOCUS_SET_MEASURE, 4) | Set(vx_Focus, VX_FOCUS_SET_SEARCH, 8) |
                  Set(vx_Focus, VX_FOCUS_SET_LIMITS, VxFocusLimits{5, 700}) |
                  Set(vx_Focus, VX_FOCUS_SET_RESPONSE_TIME, uint16_t(0xFFFF)) |
                  Set(vx_Focus, VX_FOCUS_SET_STEP, uint8_t(255)),
              0);
    const auto chosen = settings();
    const std::string file = folder + "/set.ini";
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
    // Without the reset, a load that did nothing would pass the last comparison.
    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(settings(), first);
    ASSERT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(settings(), chosen);
}

// Four threads use one camera while it drops out, returns and is closed. Their results are
// ignored, as the calls may come at a bad moment; the test is about ending without a crash or
// deadlock.
TEST_F(ThreadsLens, IsStartedStoppedUnpluggedAndClosedFromEverywhere)
{
    Open("Unplug=12\n");
    StartLive();
    std::vector<std::jthread> threads;
    for (unsigned seed = 0; seed < 4; seed++)
        threads.emplace_back([=, this](std::stop_token stop) {
            // Seeds start at 1 because this generator turns seed 0 into 1, which would give two
            // threads the same sequence.
            for (std::minstd_rand random(seed + 1); !stop.stop_requested();
                 Await(handle, VX_EVENT_IMAGE_READY, 30)) {
                constexpr uint32_t commands[] = {VX_FOCUS_START_ONCE, VX_FOCUS_START_CONTINUOUS,
                                                 VX_FOCUS_STOP};
                // Of the eight outcomes, 0 to 2 run a command, 3 moves the image area, 4 sets a
                // callback and 5 to 7 do nothing.
                if (const size_t what = random() % 8; what < std::size(commands))
                    Run(commands[what]);
                else if (what == 3)
                    vx_SetImageAOI(handle, 8 * int(random() % 4), 0, 320, 240);
                else if (what == 4)
                    Set(vx_Focus, VX_FOCUS_SET_CALLBACK,
                        VxFocusCallback{[](uint32_t, int32_t, void *) {}, nullptr});
                std::this_thread::sleep_for(1ms * (random() % 60)); // time for a search to make some steps
            }
        });
    EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    for (int i = 0; i < 4; i++) Await(handle, VX_EVENT_IMAGE_READY, 200);
    // The threads are still calling at this point; they are stopped and joined only when the
    // vector is destroyed, which happens before the fixture goes.
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

} // namespace
