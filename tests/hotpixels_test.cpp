// Hot pixels as applications meet them: lists, their places in frames, their files, and the camera's memory.
#include "api/call.h"
#include "cameraevents.h"
#include "device/hotpixels/listfile.h"
#include "devicedriver/simulation/defects.h"
#include "devicedriver/simulation/settings.h"
#include "simulatedcameras.h"
#include <random>
#include <thread>

namespace {

using hotpixels::List;
using Words = std::vector<uint16_t>;

// Checks RepairsOf() on plain numbers, without a camera. Each result is the place in the picture,
// then the offsets of the two columns in the same row that replace the pixel.
TEST(HotPixelPlaces, StepOverListedNeighboursAndKeepInsideTheRow)
{
    const auto repairs = [](const List &list, sensor::Origin origin) {
        std::vector<std::array<int, 4>> all;
        for (const auto &[at, left, right] : RepairsOf(list, origin))
            all.push_back({at.x, at.y, left, right});
        return all;
    };
    using All = std::vector<std::array<int, 4>>;
    sensor::Origin origin;
    origin.x.strips = origin.y.strips = {{0, 100}};
    origin.size = {100, 100};
    // With a colour pattern the next pixel of the same colour lies two columns away, so the
    // offsets below are even.
    origin.bayer = true;
    // Pixel 12 finds 10 listed too and goes on to 8, hence -4. Pixel 98 has 96 listed on its left
    // and the end of the row on its right, so it takes 94 twice. Column 100 and row 100 lie
    // outside the size of 100 and drop out, and the repeated 12 yields one repair.
    EXPECT_EQ(repairs({{2, 1}, {10, 5}, {12, 5}, {12, 5}, {96, 6}, {98, 6}, {100, 6}, {5, 100}}, origin),
              (All{{2, 1, 2, 2}, {10, 5, -2, 4}, {12, 5, -4, 2}, {96, 6, -2, -2}, {98, 6, -4, -4}}));
    // Pixel 0 passes over 2 and 4 and takes 6 for both sides, as nothing lies to its left. Pixel
    // 11 has the other colour, so its listed neighbours 10 and 12 don't matter to it and it keeps
    // -2 and 2.
    EXPECT_EQ(repairs({{0, 1}, {2, 1}, {4, 1}, {10, 5}, {11, 5}, {12, 5}, {14, 5}}, origin),
              (All{{0, 1, 6, 6},
                   {2, 1, 4, 4},
                   {4, 1, 2, 2},
                   {10, 5, -2, 6},
                   {11, 5, -2, 2},
                   {12, 5, -4, 4},
                   {14, 5, -6, 2}}));

    origin.x.subsampling = 3; // hot pixels that aren't sent must not change the value of a sound one
    // The columns stay in pairs, so that the colours alternate: of every six the first two are
    // sent. Column 30 = 5 * 6 lands at 10 and 37 = 6 * 6 + 1 at 13, while 33 and 35 fall into the
    // gaps.
    EXPECT_EQ(repairs({{30, 0}, {33, 1}, {35, 2}, {37, 3}}, origin), (All{{10, 0, -2, 2}, {13, 3, -2, 2}}));

    // Copying y takes the subsampling of 3 off x again, as y never had one.
    origin.x = origin.y;
    origin.x.strips = {{20, 40}, {200, 60}};
    origin.y.strips = {{10, 20}, {70, 20}};
    origin.y.repeats = true;
    // Column 210 is the tenth of the second strip, behind the 40 columns of the first: 50. Row 75
    // likewise becomes 20 + 5 = 25, and as the 40 rows repeat, it shows again at 65; 105 would be
    // outside. Column 100 and row 40 lie in no strip, so those two pixels vanish.
    EXPECT_EQ(repairs({{100, 12}, {210, 75}, {30, 40}}, origin), (All{{50, 25, -2, 2}, {50, 65, -2, 2}}));
}

// One simulated camera that looks at an even grey, so that each sample with another value counts
// as a hot pixel. A test calls Open() first; the other helpers work on the handle and the memory
// it leaves behind.
class HotPixelCamera : public SimulatedCameras {
protected:
    // Must equal the level after "flat:" in Open(), or Visible() would count sound pixels.
    static constexpr uint8_t grey = 100;

    // The settings have to be in place before the camera is opened. A failed ASSERT leaves just
    // this function, not the test that called it.
    void Open(int sensor, const std::string &keys = "HotPixels = 500\n")
    {
        Connect("[Camera1]\nPicture = flat:100\nPace = free\nSensor = " + std::to_string(sensor) + "\n" +
                keys);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        ASSERT_EQ(vx_GetSensorInfo(handle, &info), 0);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
        int32_t id;
        // The memory holds the largest picture, so tests can change area and binning without a new
        // one. Its rows stay max_width apart however small the picture gets.
        ASSERT_EQ(vx_AllocImageMem(handle, info.max_width, info.max_height, 8, &pixels, &id), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
        // An amplified grey would no longer be 100, and Visible() would then count the whole
        // picture.
        Camera().Sensor().SetHardwareGain({});
    }
    // Runs before the destructor of the base, so the camera is closed while what the base set up
    // still exists.
    ~HotPixelCamera() override { vx_ExitCamera(handle); }
    CDevice &Camera() const { return *CLibrary::Instance().GetDevice(static_cast<int>(handle)); }

    int Do(uint32_t command) const { return vx_HotPixel(handle, command, nullptr, 0); }
    int Set(uint32_t command, uint32_t value) const { return vx_HotPixel(handle, command, &value, 4); }
    // A list is 16-bit words: the number of pixels, then x and y of each. The size goes over in
    // bytes, so two pixels make 5 words or 10 bytes. The call gets a copy, and the caller's list
    // can't change.
    int Set(uint32_t command, Words list) const
    {
        return vx_HotPixel(handle, command, list.data(), static_cast<uint32_t>(2 * list.size()));
    }
    // Gives -1 if the call fails, which no expected count or mode equals.
    int Get(uint32_t command) const
    {
        int value;
        return vx_HotPixel(handle, command, &value, 4) ? -1 : value;
    }
    // The size handed over must fit the count, as the camera list test with 249 shows. A failed
    // call gives an empty list, whereas a list of no pixels still has its leading word.
    Words GetList(uint32_t command, size_t count) const
    {
        Words list(1 + 2 * count);
        return vx_HotPixel(handle, command, list.data(), static_cast<uint32_t>(2 * list.size())) ? Words()
                                                                                                 : list;
    }
    // Builds the user list from the defects the simulation itself puts into the picture. The
    // leading 500 is fixed, so the settings must say HotPixels = 500, as Open() does by default.
    Words AllDefects() const
    {
        Words list{500};
        for (const auto &defect : simulation::DefectsOf(simulation::ReadSettings().at(0)))
            list.insert(list.end(), {defect.x, defect.y});
        return list;
    }
    // The event is watched before the capture starts; otherwise the first frames could pass
    // unseen.
    void GoLive() const
    {
        Watch(handle, VX_EVENT_IMAGE_READY);
        ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    }
    void AwaitFrames(int count) const
    {
        while (count--) ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    }
    // How many hot pixels a new picture shows.
    int Visible() const
    {
        // ASSERT can't be used in a function that returns a value, hence EXPECT. Waiting for the
        // picture keeps the count from reading a half-written memory.
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        // Only the area of the current picture is counted; what lies beyond it in the memory may
        // be left from a larger one.
        const Rect area = Camera().Sensor().GetPicture().area;
        int count = 0;
        for (int y = 0; y < area.Height(); y++) {
            const char *row = pixels + size_t(y) * info.max_width;
            count += area.Width() - static_cast<int>(std::count(row, row + area.Width(), char(grey)));
        }
        return count;
    }

    VxSensorInfo info{};
    char *pixels = nullptr;
};

struct HotPixelSensors : HotPixelCamera, ::testing::WithParamInterface<int> {};

// Goes through each reduction a sensor offers, at two places and with and without mirroring, since
// each of these moves a listed pixel to another place in the picture.
TEST_P(HotPixelSensors, ShowNoListedPixelInAnyPicture)
{
    Open(GetParam());
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_USER_LIST, AllDefects()), 0);
    CSensorBase &sensor = Camera().Sensor();
    const sensor::Reductions offered = sensor.GetSupportedReductions();
    std::vector<std::pair<uint32_t, uint32_t>> modes{{0, 0}};
    for (int factor = 2; factor <= 16; factor++) {
        // The word names the factor for both directions, and the mask keeps the directions that
        // the sensor offers. One that reduces just its rows is thus tested with that, and a factor
        // it lacks gives 0 and is skipped.
        const uint32_t both = sensor::ModeWord::Of(factor, factor).bits;
        if (both & offered.binning) modes.emplace_back(both & offered.binning, 0);
        if (both & offered.subsampling) modes.emplace_back(0, both & offered.subsampling);
    }
    int seen = 0;
    // Counts first without and then with the list. Without the first count, an area that happens
    // to hold no hot pixel would pass unnoticed; the sum in seen is checked at the end.
    const auto expectRepaired = [&] {
        ASSERT_EQ(Do(VX_HOTPIXEL_OFF), 0);
        seen += Visible();
        ASSERT_EQ(Do(VX_HOTPIXEL_BY_USER_LIST), 0);
        EXPECT_EQ(Visible(), 0);
    };
    for (const auto &[binning, subsampling] : modes) {
        sensor.SetBinning({binning});
        sensor.SetSubsampling({subsampling});
        const sensor::AoiLimits limits = sensor.GetAoiLimits();
        // The area starts at column 16 or 18 and row 6, so 24 columns and 10 rows are left free:
        // 18 + max - 24 still ends 6 columns before the edge.
        const sensor::Size size{std::min(limits.max.width - 24, 960), std::min(limits.max.height - 10, 400)};
        constexpr uint32_t both = VX_MIRROR_LEFT_RIGHT | VX_MIRROR_UP_DOWN;
        for (const auto &[left, mirror] : {std::pair(16, 0u), {16, both}, {18, 0u}, {18, both}}) {
            SCOPED_TRACE(testing::Message() << "binning " << binning << " subsampling " << subsampling
                                            << " mirror " << mirror << " left " << left);
            // Each round sets its area with the mirror off and mirrors afterwards, so the same
            // left edge is meant whatever the round before did.
            sensor.SetMirror(0);
            sensor.SetAoi(RectOf(left, 6, sensor::RoundDown(size.width, limits.sizeStep.width), size.height));
            sensor.SetMirror(mirror);
            expectRepaired();
        }
    }
    sensor.SetBinning({}); // still mirrored
    sensor.SetSubsampling({});
    // The Set() of this class hides that of the base, so the name must be qualified. Sensors that
    // refuse partial readout skip this part.
    if (SimulatedCameras::Set(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, 1) == 0) {
        SCOPED_TRACE("partial readout");
        sensor.SetAoi(RectOf(16, 0, 960, 400));
        ASSERT_EQ(SimulatedCameras::Set(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_LINES, 200), 0);
        expectRepaired();
    }
    EXPECT_GT(seen, 50);
}
INSTANTIATE_TEST_SUITE_P(, HotPixelSensors,
                         ::testing::Values(18, 19, 9, 10, 11, 12, 62, 63, 538, 560, 561, 566, 564, 582, 574,
                                           104, 105, 80, 109, 129, 146));

// Unlike the sweep over the sensors, each arrangement here must show a hot pixel of its own while
// the correction is off, so none can pass by being empty.
TEST_F(HotPixelCamera, ListFindsItsPixelsInLinesThatComeOutOfOrder)
{
    Open(104);
    const Words list = AllDefects();
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_USER_LIST, list), 0);
    const auto expectRepaired = [&](const char *how) {
        ASSERT_EQ(Do(VX_HOTPIXEL_OFF), 0);
        EXPECT_GT(Visible(), 0) << how;
        ASSERT_EQ(Do(VX_HOTPIXEL_BY_USER_LIST), 0);
        EXPECT_EQ(Visible(), 0) << how;
    };
    CSensorBase &sensor = Camera().Sensor();
    sensor.Set(sensor::Prop::DualRatio, 50);
    expectRepaired("two exposures");
    sensor.SetSubsampling({VX_VERTICAL_4});
    expectRepaired("and subsampled");
    sensor.SetSubsampling({});
    // The elements of a braced list are const, and the loop copies them to get a value whose
    // address can be passed. Naming std::pair once settles the type for the other two.
    for (auto [feature, value] : {std::pair(VX_FEATURE_SET_PARTIAL_READOUT, 1),
                                  {VX_FEATURE_SET_PARTIAL_LINES, 136},
                                  {VX_FEATURE_SET_PARTIAL_SECOND_POSITION, 701}})
        ASSERT_EQ(vx_DeviceFeature(handle, feature, &value, sizeof value), 0);
    expectRepaired("two places");
}

TEST_F(HotPixelCamera, LosesHalfByItsListAndTheRestAdaptively)
{
    Open(18);
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_MODE), VX_HOTPIXEL_BY_CAMERA_LIST);
    // The camera's own list knows half of the 500 defects, and it is in use from the start.
    EXPECT_EQ(Visible(), 250);
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_ADAPTIVE, 1), 0);
    EXPECT_EQ(Visible(), 2); // two that touch each other need further passes
    const int count = Get(VX_HOTPIXEL_GET_FOUND_COUNT);
    EXPECT_EQ(count, 250);
    std::vector<uint32_t> found(1 + 2 * count);
    // This list has 32-bit words, unlike the others: 4 bytes for the count and 8 for each pixel,
    // so 2004 bytes for 250.
    ASSERT_EQ(vx_HotPixel(handle, VX_HOTPIXEL_GET_FOUND_LIST, found.data(), 4 + 8 * count), 0);

    ASSERT_EQ(Do(VX_HOTPIXEL_OFF), 0);
    // Turning the lists off leaves the adaptive correction on. The 250 it found stay repaired
    // while the 250 of the camera's list return, until a new search finds those as well.
    EXPECT_NEAR(Visible(), 250, 5) << "what was found is kept";
    ASSERT_EQ(Do(VX_HOTPIXEL_FIND_AGAIN), 0);
    EXPECT_LT(Visible(), 20);
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_ADAPTIVE, 0), 0);
    EXPECT_EQ(Visible(), 500);
    // The first found pixel, x in word 1 and y in word 2, shows again at its place in the full
    // picture now that nothing repairs it.
    EXPECT_NE(pixels[found[2] * info.max_width + found[1]], char(grey));
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_FOUND_COUNT), 0);
}

// The area moves by 16 columns and 8 rows while frames of the old one still wait. Places found in
// those would be that far off in the new pictures, and the real hot pixels would stay visible.
TEST_F(HotPixelCamera, DoesNotKeepWhatItFindsInFramesFromBeforeTheAreaMoved)
{
    Open(18);
    Camera().Sensor().SetAoi(RectOf(0, 0, 400, 300));
    ASSERT_EQ(Do(VX_HOTPIXEL_OFF), 0);
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_ADAPTIVE, 1), 0);
    GoLive();
    AwaitFrames(2); // the camera sends faster than pictures are made, so more frames are waiting
    Camera().Sensor().SetAoi(RectOf(16, 8, 400, 300));
    AwaitFrames(3);
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
    EXPECT_LT(Visible(), 20);
}

// A white image shows no hot pixels. The search in it must not count as the answer for the new
// area, so the pixels have to be looked for again once the scene is back.
TEST_F(HotPixelCamera, LooksForPixelsAfterATestImage)
{
    Open(18);
    ASSERT_EQ(Do(VX_HOTPIXEL_OFF), 0);
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_ADAPTIVE, 1), 0);
    CSensorBase &sensor = Camera().Sensor();
    sensor.SetSensorTestImage(VX_TEST_IMAGE_WHITE, 0);
    sensor.SetAoi(RectOf(16, 8, 400, 300));
    ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0); // with nothing to find
    sensor.SetSensorTestImage(0, 0);
    EXPECT_LT(Visible(), 20);
}

TEST_F(HotPixelCamera, GivesItsBoardAsMuchOfTheListAsThatTakes)
{
    Open(18);
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_USER_LIST, AllDefects()), 0);
    ASSERT_EQ(Do(VX_HOTPIXEL_BY_USER_LIST), 0);
    // Static, so that the callback can write to it without a capture. It is overwritten with each
    // frame, so the count with the list is copied before the next picture.
    static int asSent;
    const auto look = [](void *, VxRawFrame *frame, uint32_t *) {
        const auto *samples = static_cast<const uint8_t *>(frame->source);
        asSent = static_cast<int>(std::count_if(samples, samples + frame->source_bytes,
                                                [](uint8_t sample) { return sample != grey; }));
        return 0;
    };
    Camera().capture.RegisterImageCallback({look});
    // No hot pixel is left in the finished picture although the camera itself repairs only some
    // 383 of the 500; the remaining 117 or so are repaired after the callback has seen the frame.
    EXPECT_EQ(Visible(), 0);
    const int withList = asSent;
    ASSERT_EQ(Do(VX_HOTPIXEL_OFF), 0);
    EXPECT_EQ(Visible(), 500);
    EXPECT_NEAR(asSent - withList, 383, 4); // the camera takes the mean of the neighbours, even of hot ones
}

TEST_F(HotPixelCamera, KeepsListsInItsMemory)
{
    Open(538, "");
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_MODE), VX_HOTPIXEL_OFF);
    EXPECT_EQ(Do(VX_HOTPIXEL_BY_CAMERA_LIST), VX_FAILURE);
    EXPECT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_QUERY_COUNT, nullptr), -1);
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_STORED_COUNT_MAX), 574);

    const uint8_t other[] = {'N', 'F', '1', 0x01, 0x02};
    Camera().driver.WriteMemory(memoryMap.addedHotPixels, std::as_bytes(std::span(other)));
    // Another block in the same memory costs room for 66 pixels, 574 - 508. The list goes behind
    // it, as the address with 0x102 below shows.
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_STORED_COUNT_MAX), 508);
    // One pixel more than fits, with a length that agrees with its count, so that the room is the
    // sole reason to refuse it.
    Words tooLong(1 + 2 * 509);
    tooLong[0] = 509;
    EXPECT_EQ(Set(VX_HOTPIXEL_SET_STORED_LIST, tooLong), VX_INVALID_PARAMETER);
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_STORED_LIST, {2, 7, 0x1003, 9, 1}), 0);
    EXPECT_EQ(Camera().driver.ReadMemory<char>(MemoryPlace::HotPixels, 0x102 + 9), 'U');
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_FACTORY_COUNT), 0);
    // The pixels come back ordered by row, and 0x1003 comes back as row 3.
    EXPECT_EQ(GetList(VX_HOTPIXEL_GET_CAMERA_LIST, 2), (Words{2, 9, 1, 7, 3}));

    Words factory{2, 5, 8, 7, 3};
    ASSERT_EQ(vx_SetBadPixelEEPROMList(handle, VX_BAD_PIXELS_SET, factory.data()), 0);
    EXPECT_EQ(factory, (Words{2, 5, 8, 7, 3}));
    // Closing and opening again makes the camera read its lists from memory. The handle is zeroed
    // in the same step, so if opening fails the destructor doesn't close the old one twice.
    ASSERT_EQ(vx_ExitCamera(std::exchange(handle, 0)), 0);
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    EXPECT_EQ(vx_SetBadPixelCorrection(handle, VX_QUERY, 0), VX_HOTPIXEL_BY_CAMERA_LIST);
    // Both lists are joined by row, and 7, 3, which stands in both, appears once.
    EXPECT_EQ(GetList(VX_HOTPIXEL_GET_CAMERA_LIST, 3), (Words{3, 9, 1, 7, 3, 5, 8}));
    // Erases the added list alone; the two pixels counted at the end are those of the factory.
    ASSERT_EQ(Do(VX_HOTPIXEL_ERASE_STORED_LIST), 0);
    EXPECT_EQ(Do(VX_HOTPIXEL_CHECK_STORED_LIST), VX_FAILURE);
    EXPECT_EQ(vx_SetBadPixelCorrectionTable(handle, VX_BAD_PIXELS_QUERY_COUNT, nullptr), 2);
}

TEST_F(HotPixelCamera, RefusesWhatDoesNotFit)
{
    Open(18);
    for (const uint32_t command : {0x8101, 0x8103, 0x810C, 0x8125, 0x8127, 0x8128, 3})
        EXPECT_EQ(vx_HotPixel(handle, command, nullptr, 4), VX_INVALID_PARAMETER) << command;
    Words tooLong(1 + 2 * 1805);
    tooLong[0] = 1805;
    // The first list promises two pixels and brings one, the second promises none and brings one,
    // the third is consistent but too long.
    for (const Words &list : {Words{2, 1, 1}, Words{0, 1, 1}, tooLong})
        EXPECT_EQ(Set(VX_HOTPIXEL_SET_USER_LIST, list), VX_INVALID_PARAMETER);
    EXPECT_EQ(GetList(VX_HOTPIXEL_GET_CAMERA_LIST, 249), Words());
    for (uint32_t mode = 0; mode <= 8; mode++)
        EXPECT_EQ(Set(VX_HOTPIXEL_SET_ADAPTIVE_MODE, mode), mode <= 3 || mode == 5 ? 0 : VX_NOT_SUPPORTED);
    EXPECT_EQ(Set(VX_HOTPIXEL_SET_SENSITIVITY, 6), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetBadPixelCorrection(handle, VX_HOTPIXEL_BY_SENSOR, 0), VX_INVALID_PARAMETER);
    // A refused mode leaves the current one in place, whereas asking for the user's list while
    // there is none turns the correction off.
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_MODE), VX_HOTPIXEL_BY_CAMERA_LIST);
    EXPECT_EQ(Do(VX_HOTPIXEL_BY_USER_LIST), VX_FAILURE);
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_MODE), VX_HOTPIXEL_OFF);
}

TEST_F(HotPixelCamera, TakesItsListFromAFileAndItsModeFromAParameterSet)
{
    Open(18);
    const std::string file = folder + "/all.lst", set = folder + "/set.ini";
    EXPECT_EQ(vx_SaveBadPixelCorrectionTable(handle, file.c_str()), VX_FAILURE);
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_USER_LIST, AllDefects()), 0);
    ASSERT_EQ(Do(VX_HOTPIXEL_BY_USER_LIST), 0);
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_SENSITIVITY, 5), 0);
    ASSERT_EQ(vx_SaveParameters(handle, set.c_str()), 0);
    ASSERT_EQ(vx_SaveBadPixelCorrectionTable(handle, file.c_str()), 0);
    // Each pixel takes 8 bytes behind a header of 108, which makes 4108 in all.
    EXPECT_EQ(std::filesystem::file_size(file), 108 + 8 * 500);
    EXPECT_EQ(vx_SaveBadPixelCorrectionTable(handle, "/dev/null/list"), VX_FAILURE);

    // A failed load still drops the list that was there. The later load brings it back into use
    // without the mode being set again.
    EXPECT_EQ(vx_LoadBadPixelCorrectionTable(handle, nullptr), VX_FAILURE);
    EXPECT_EQ(Visible(), 500) << "the list is gone, and frames still come";
    ASSERT_EQ(vx_LoadBadPixelCorrectionTable(handle, file.c_str()), 0);
    EXPECT_EQ(Visible(), 0);

    ASSERT_EQ(Set(VX_HOTPIXEL_SET_USER_LIST, Words{0}), 0);
    EXPECT_EQ(vx_SetBadPixelCorrection(handle, VX_HOTPIXEL_BY_CAMERA_LIST | VX_HOTPIXEL_BY_USER_LIST, 0),
              VX_FAILURE);
    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_MODE), VX_HOTPIXEL_BY_CAMERA_LIST);
    ASSERT_EQ(vx_LoadParameters(handle, set.c_str()), 0);
    // The set was saved while the user's list was in use. That mode can't be taken over without a
    // list, but the rest of the set, such as the sensitivity of 5, still is.
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_MODE), VX_HOTPIXEL_BY_CAMERA_LIST) << "the user's list is gone";
    EXPECT_EQ(Get(VX_HOTPIXEL_GET_SENSITIVITY), 5);
}

TEST(HotPixelFile, GivesOnlyPixelsThatItHolds)
{
    const std::string path = ::testing::TempDir() + "list" + std::to_string(::getpid());
    VxSensorInfo sensor{};
    sensor.sensor_id = 18;
    hotpixels::SaveHotpixelList(path, sensor, {{1, 2}, {3, 4}, {5, 6}, {7, 8}});
    const std::string whole{std::istreambuf_iterator<char>(std::ifstream(path).rdbuf()), {}};
    const auto load = [&](const std::string &content) {
        std::ofstream(path) << content;
        std::optional<List> list;
        const auto code = CodeOf([&] { list = hotpixels::LoadHotpixelList(path, 18); });
        EXPECT_EQ(code, list ? error::none : error::unspecified);
        return list;
    };
    const auto with = [](std::string content, size_t at, char byte) { return content[at] = byte, content; };
    // Byte 100 holds the number of pixels and byte 104 the distance between them. Two pixels 16
    // bytes apart are the first and third of the four; at 4 bytes apart the unused half of each
    // entry is read as 0, 0.
    EXPECT_EQ(load(with(with(whole, 100, 2), 104, 16)), (List{{1, 2}, {5, 6}}));
    EXPECT_EQ(load(with(whole, 104, 4)), (List{{1, 2}, {0, 0}, {3, 4}, {0, 0}}));
    // A count of 101 would need 808 bytes where 32 follow the header, and a distance of 101 is too
    // long as well.
    for (const size_t at : {0, 12, 16, 20, 100, 103, 104, 107})
        EXPECT_FALSE(load(with(whole, at, 101))) << at;
    // A pixel itself takes 4 bytes, so a distance of 3 would make entries overlap.
    EXPECT_FALSE(load(with(whole, 104, 3)));
    for (size_t size = 0; size < whole.size(); size++) EXPECT_FALSE(load(whole.substr(0, size)));
    std::mt19937 random;
    // The generator has its default seed, so each run tries the same bytes. The 32 bytes behind
    // the header hold at most 8 pixels at the smallest distance of 4.
    for (int i = 0; i < 500; i++) {
        const auto list = load(with(whole, 96 + random() % 16, static_cast<char>(random())));
        EXPECT_LE(list.value_or(List()).size(), 8);
    }
    std::filesystem::remove(path);
}

using ThreadsHotPixels = HotPixelCamera;

TEST_F(ThreadsHotPixels, ChangeWhileFramesRun)
{
    Open(18);
    const Words all = AllDefects();
    ASSERT_EQ(Set(VX_HOTPIXEL_SET_USER_LIST, all), 0);
    GoLive();
    {
        // At the end of the block both threads are told to stop and joined, even if waiting for
        // frames failed. No list or mode changes any more when the live video stops.
        const std::jthread lists([&](std::stop_token stop) {
            for (uint32_t i = 0; !stop.stop_requested(); i++) {
                EXPECT_EQ(Set(VX_HOTPIXEL_SET_USER_LIST, i % 2 ? all : Words{1, 5, 5}), 0);
                // Steps through the modes 0, 2 and 4.
                EXPECT_EQ(Do(i % 3 * 2), 0);
            }
        });
        const std::jthread search([&](std::stop_token stop) {
            for (uint32_t i = 0; !stop.stop_requested(); i++) {
                EXPECT_EQ(Set(VX_HOTPIXEL_SET_ADAPTIVE, i % 2), 0);
                EXPECT_EQ(Set(VX_HOTPIXEL_SET_ADAPTIVE_MODE, i % 4), 0);
                EXPECT_LE(Get(VX_HOTPIXEL_GET_FOUND_COUNT), 500);
            }
        });
        AwaitFrames(20);
    }
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(Camera().capture.GetCaptureStatus().total, 0);
}

} // namespace
