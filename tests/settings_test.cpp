// Picture settings through the C interface, on a simulated camera.
#include "simulatedcameras.h"
#include "vexo.h"
#include <atomic>
#include <cmath>
#include <limits>
#include <numeric>
#include <span>
#include <thread>
#include <vector>

// Checks, on simulated cameras, what calls of the C interface return and what state can be read
// back afterwards. The fixtures connect a camera, open it into a shared handle and close it when
// the test ends, so settings add up within a test but don't reach the next one. Tests write with
// Set and read with Get, and call the functions directly for other argument lists, null pointers
// or wrong sizes. After refused calls a read often shows that the old state is still in force.
// This comparison stands outside the unnamed namespace, because the test macros find it through
// the namespace of its argument type.
static bool operator==(const VxRect &a, const VxRect &b)
{
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}

namespace {

class PictureSettings : public SimulatedCameras {
protected:
    // The sensor number decides the picture size that the tests count on: 752 x 480 with the
    // default 19, and 2456 x 2054 with the 561 of the derived fixture.
    explicit PictureSettings(int sensor = 19)
    {
        Connect("[Camera1]\nSensor = " + std::to_string(sensor) + "\n");
        // EXPECT and not ASSERT, because a fatal assertion returns from its function with a
        // statement that a constructor doesn't allow.
        EXPECT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    // Runs before the destructor of the base class, so the camera is closed while the base class
    // part still exists.
    ~PictureSettings() override { vx_ExitCamera(handle); }
};

TEST_F(PictureSettings, ExposureTakesTheNearestPossibleTime)
{
    const auto range = Get<VxRange>(vx_Exposure, VX_EXPOSURE_GET_RANGE);
    double time = 5;
    EXPECT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &time, sizeof time), 0);
    // The call writes the time that it reached back into its argument. From here on the variable
    // holds that time and not the requested 5, which is why the reads below can compare exactly.
    EXPECT_NEAR(time, 5, range.step);
    EXPECT_EQ(Get<double>(vx_Exposure, VX_EXPOSURE_GET), time);
    double current = 0;
    EXPECT_EQ(vx_SetExposureTime(handle, VX_QUERY, &current), 0);
    EXPECT_EQ(current, time);
    EXPECT_EQ(vx_SetExposureTime(handle, 0, &current), 0); // the longest
    EXPECT_NEAR(current, range.max, range.step);

    time = -1;
    EXPECT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &time, sizeof time), VX_INVALID_PARAMETER);
    time = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &time, sizeof time), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_Exposure(handle, VX_EXPOSURE_GET_RANGE, &time, sizeof time),
              VX_INVALID_PARAMETER); // the size of another record
    // The size is judged before the command: with four bytes command 25 is an invalid parameter,
    // and only with the eight bytes of a double is it reported as not supported.
    EXPECT_EQ(vx_Exposure(handle, 25, &time, 4), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_Exposure(handle, 25, &time, sizeof time), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_Exposure(handle, VX_EXPOSURE_GET, nullptr, sizeof time), VX_INVALID_PARAMETER);
    // The longest time, set before the refusals, is still in force, so none of them touched the
    // exposure.
    EXPECT_EQ(Get<double>(vx_Exposure, VX_EXPOSURE_GET), current);
}

TEST_F(PictureSettings, AFasterClockMakesShorterFrames)
{
    std::vector<uint32_t> clocks(Get<uint32_t>(vx_PixelClock, VX_PIXEL_CLOCK_GET_COUNT));
    const auto bytes = static_cast<uint32_t>(clocks.size() * sizeof(uint32_t));
    // One entry too few is refused as a whole; the list isn't cut to the room that there is.
    EXPECT_EQ(vx_PixelClock(handle, VX_PIXEL_CLOCK_GET_LIST, clocks.data(), bytes - 4), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_PixelClock(handle, VX_PIXEL_CLOCK_GET_LIST, clocks.data(), bytes), 0);
    EXPECT_EQ(clocks.front(), 5u);
    EXPECT_EQ(clocks.back(), 40u);

    double slow = 0, fast = 0;
    // Has to be read before the clock changes, since it is the time at the starting clock that the
    // later one is compared with.
    EXPECT_EQ(vx_GetFrameTimeRange(handle, &slow, nullptr, nullptr), 0);
    EXPECT_EQ(Set(vx_PixelClock, VX_PIXEL_CLOCK_SET, clocks.back()), 0);
    // The older call returns the clock itself as its result, not a result code with the value in
    // an argument.
    EXPECT_EQ(vx_SetPixelClock(handle, VX_QUERY), 40);
    EXPECT_EQ(vx_GetFrameTimeRange(handle, &fast, nullptr, nullptr), 0);
    // If the frame time is inversely proportional to the clock, a ratio of 2 means that the camera
    // started at 20, half of the fastest clock.
    EXPECT_NEAR(slow / fast, 2, 1e-9);
    EXPECT_EQ(vx_SetPixelClock(handle, 41), VX_INVALID_PARAMETER);

    double rate = 0;
    // A rate that is too high isn't an error. It is limited to what the shortest frame at the
    // present clock allows, and the reached rate comes back in the last argument.
    EXPECT_EQ(vx_SetFrameRate(handle, 1e9, &rate), 0);
    EXPECT_NEAR(rate, 1 / fast, 1e-6);
    for (const double requested : {0.0, -5.0, std::nan("")})
        EXPECT_EQ(vx_SetFrameRate(handle, requested, &rate), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetFrameRate(handle, VX_FRAME_RATE_QUERY_DEFAULT, &rate), 0);
    EXPECT_EQ(rate, 30);
}

TEST_F(PictureSettings, AFailureIsNoGainFactor)
{
    ASSERT_EQ(vx_BoardStatus(handle, VX_STATUS_STANDBY, 1), 0);
    // This function returns the gain factor as its result, so an ordinary error code could be
    // taken for a factor. Standby, a handle that wasn't opened and a command just past the last
    // color must all give VX_FAILURE.
    EXPECT_EQ(vx_SetHWGainFactor(handle, VX_GAIN_FACTOR_SET, 200), VX_FAILURE);
    EXPECT_EQ(vx_SetHWGainFactor(handle + 1, VX_GAIN_FACTOR_GET, 0), VX_FAILURE);
    EXPECT_EQ(vx_SetHWGainFactor(handle, VX_GAIN_FACTOR_GET_OF_GAIN + VX_GAIN_BLUE + 1, 0), VX_FAILURE);
}

TEST_F(PictureSettings, OldCallsMoveTheAreaOrDoNothing)
{
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 320, 100), 0);
    // The flag for absolute positions is combined with y alone. The queries below return it for
    // each axis separately, so x gives 0 and y gives the flag.
    EXPECT_EQ(vx_SetImagePos(handle, 40, 20 | VX_POSITION_ABSOLUTE), 0);
    // The area is 320 wide, and 600 + 320 = 920 lies beyond the 752 columns of the sensor.
    EXPECT_EQ(vx_SetImagePos(handle, 600, 0), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetImagePos(handle, VX_POSITION_QUERY_ABSOLUTE_X, 0), 0);
    EXPECT_EQ(vx_SetImagePos(handle, VX_POSITION_QUERY_ABSOLUTE_Y, 0), VX_POSITION_ABSOLUTE);
    uint32_t ranges[16] = {};
    // These three calls report success without any effect; the last check finds the area where it
    // was put before, at 40, 20, and without the flag in its position.
    EXPECT_EQ(vx_AOI(handle, VX_AOI_SET_GRID, ranges, 32), 0);
    EXPECT_EQ(vx_AOI(handle, VX_AOI_SET_STRIPES, ranges, 64), 0);
    EXPECT_EQ(vx_TriggerDebounce(handle, 10, ranges, 4), 0);
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), (VxRect{40, 20, 320, 100}));
}

TEST_F(PictureSettings, GainsAreSetByIndexOrFactor)
{
    // The order is master, red, green, blue. VX_KEEP leaves a channel alone, so red must still
    // equal its default below.
    EXPECT_EQ(vx_SetHardwareGain(handle, 50, VX_KEEP, 20, VX_KEEP), 0);
    EXPECT_EQ(vx_SetHardwareGain(handle, VX_GAIN_QUERY, 0, 0, 0), 50);
    EXPECT_EQ(vx_SetHardwareGain(handle, VX_GAIN_QUERY + VX_GAIN_GREEN, 0, 0, 0), 20);
    EXPECT_EQ(vx_SetHardwareGain(handle, VX_GAIN_QUERY + VX_GAIN_RED, 0, 0, 0),
              vx_SetHardwareGain(handle, VX_GAIN_QUERY_DEFAULT + VX_GAIN_RED, 0, 0, 0));
    EXPECT_EQ(vx_SetHardwareGain(handle, 101, 0, 0, 0), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetHWGainFactor(handle, VX_GAIN_FACTOR_GET_OF_GAIN, 100),
              400); // the most that the sensor amplifies
    // Factors count in hundredths: 200 doubles the brightness, as the test of the picture shows,
    // and the result is the factor that was reached. A factor of 10000 is beyond the maximum of
    // 400 and fails instead of being limited.
    EXPECT_EQ(vx_SetHWGainFactor(handle, VX_GAIN_FACTOR_SET, 200), 200);
    EXPECT_EQ(vx_SetHWGainFactor(handle, VX_GAIN_FACTOR_GET, 0), 200);
    EXPECT_EQ(vx_SetHWGainFactor(handle, VX_GAIN_FACTOR_SET, 10000), -1);
    EXPECT_EQ(vx_SetHWGainFactor(handle, 0x8010, 0), -1);

    EXPECT_EQ(vx_SetGainBoost(handle, VX_GAIN_QUERY_BOOST_SUPPORTED), 1);
    EXPECT_EQ(vx_SetGainBoost(handle, 1), 0);
    EXPECT_EQ(vx_SetGainBoost(handle, VX_GAIN_QUERY_BOOST), 1);

    EXPECT_EQ(Set<uint32_t>(vx_Blacklevel, VX_BLACK_LEVEL_SET_MODE, 0), 0);
    EXPECT_EQ(Set<uint32_t>(vx_Blacklevel, VX_BLACK_LEVEL_SET_OFFSET, 100), 0);
    // The older call reads what the newer one has set, so both must work on the same offset.
    EXPECT_EQ(vx_SetBlCompensation(handle, VX_BLACK_LEVEL_QUERY_OFFSET, 0, 0), 100);
    EXPECT_EQ(Set<uint32_t>(vx_Blacklevel, VX_BLACK_LEVEL_SET_OFFSET, 256), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set<uint32_t>(vx_Blacklevel, 9, 0), VX_NOT_SUPPORTED);
}

TEST_F(PictureSettings, AreaBinningAndFormatsAgree)
{
    const VxRect area{100, 80, 320, 240};
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, area), 0);
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), area);
    EXPECT_EQ(vx_SetBinning(handle, VX_VERTICAL_2 | VX_HORIZONTAL_2), 0);
    // Binning by two halves position and size: 100, 80, 320, 240 becomes 50, 40, 160, 120. The
    // area keeps its place on the sensor while its numbers change.
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), (VxRect{50, 40, 160, 120}));
    // 376 - 50 leaves 326 columns, but the width goes in steps, and 324 is the largest that fits.
    EXPECT_EQ(Get<VxSize>(vx_AOI, VX_AOI_GET_SIZE_MAX).width, 324); // of 376, from column 50 on
    EXPECT_EQ(vx_SetBinning(handle, VX_REDUCTION_QUERY_HORIZONTAL), 2);
    // Choosing a format also ends the binning, as the query below shows. The 640 columns are
    // centered in 752, which gives x = (752 - 640) / 2 = 56, and the 480 lines fill the height.
    EXPECT_EQ(Set<uint32_t>(vx_ImageFormat, VX_IMAGE_FORMAT_SET, 13), 0);
    EXPECT_EQ(vx_SetBinning(handle, VX_QUERY), 0);
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), (VxRect{56, 0, 640, 480}));

    // The list ends in an array of records that may run past its declared end. The further
    // elements of this array are there only as room for these records, and the first one alone is
    // used as a list.
    VxImageFormatList formats[3]{};
    formats[0].record_size = sizeof formats->formats[0];
    formats[0].count = 2;
    EXPECT_EQ(vx_ImageFormat(handle, VX_IMAGE_FORMAT_GET_LIST, formats, sizeof formats), 0);
    EXPECT_STREQ(formats[0].formats[0].name, "640 x 480  (VGA)");
    // Four records don't fit into the same room, so the count has to be checked against the size
    // that was passed.
    formats[0].count = 4;
    EXPECT_EQ(vx_ImageFormat(handle, VX_IMAGE_FORMAT_GET_LIST, formats, sizeof formats),
              VX_INVALID_PARAMETER);

    constexpr int32_t huge = std::numeric_limits<int32_t>::max();
    // One area is too narrow, one begins left of the sensor, one ends at 500 + 320 = 820 of 752
    // columns, and the last has a size whose product overflows 32 bits. The exact error is left
    // open.
    for (const VxRect wrong :
         {VxRect{0, 0, 12, 480}, {-4, 0, 320, 240}, {500, 0, 320, 240}, {0, 0, huge, huge}})
        EXPECT_NE(Set(vx_AOI, VX_AOI_SET, wrong), 0);
    EXPECT_NE(Set(vx_AOI, VX_AOI_SET_SIZE, VxSize{huge, 16}), 0);
    EXPECT_EQ(Set(vx_AOI, 9999, area), VX_INVALID_PARAMETER);
    // Still the area of the format, so no refused call above changed a part of it.
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), (VxRect{56, 0, 640, 480}));
}

TEST_F(PictureSettings, MeasuringAreasFollowTheImage)
{
    const VxRect window{10, 20, 100, 50};
    for (const uint32_t set : {VX_AOI_SET_BRIGHTNESS_AREA, VX_AOI_SET_WHITE_BALANCE_AREA}) {
        EXPECT_EQ(Set(vx_AOI, set, window), 0);
        // Relies on the number of each get command being one above that of its set command.
        EXPECT_EQ(Get<VxRect>(vx_AOI, set + 1), window);
        EXPECT_EQ(Set(vx_AOI, set, VxRect{700, 0, 100, 50}), VX_INVALID_PARAMETER);
    }
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, VxRect{8, 16, 320, 240}), 0);
    // The window from before, at 10, 20 with 100 x 50, would still lie inside this image. A new
    // image area nevertheless sets the measured area back to the whole image.
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET_BRIGHTNESS_AREA), (VxRect{8, 16, 320, 240}));
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET_BRIGHTNESS_AREA, VxRect{0, 0, 100, 50}),
              VX_INVALID_PARAMETER); // a place on the sensor, but outside the image
    // Ends exactly with the image: 228 + 100 = 8 + 320 and 206 + 50 = 16 + 240. Setting a new
    // position below drops it again, although it would still fit.
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET_BRIGHTNESS_AREA, VxRect{228, 206, 100, 50}), 0);
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET_POSITION, VxPoint{12, 16}), 0);
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET_BRIGHTNESS_AREA), (VxRect{12, 16, 320, 240}));

    // VX_AOI_MOVE follows an object. The measured areas move along, and so stay on it.
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET_BRIGHTNESS_AREA, VxRect{32, 46, 100, 50}), 0);
    // The image goes from 12, 16 to 20, 10, which is 8 to the right and 6 up, so the measured area
    // goes from 32, 46 to 40, 40.
    EXPECT_EQ(Set(vx_AOI, VX_AOI_MOVE, VxPoint{20, 10}), 0);
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET_BRIGHTNESS_AREA), (VxRect{40, 40, 100, 50}));

    uint32_t none = 0;
    // An area of zeros in the older call stands for the whole image.
    EXPECT_EQ(vx_SetAOI(handle, VX_AREA_SET_BRIGHTNESS_AREA, &none, &none, &none, &none), 0);
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET_BRIGHTNESS_AREA), (VxRect{20, 10, 320, 240}));
}

// What a user sees: the picture itself follows the settings.
TEST_F(PictureSettings, ThePictureShowsThem)
{
    constexpr int width = 752, height = 480;
    char *memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    // Eight bits a pixel and the full width of the sensor, so that the pixel at x, y is found at y
    // * width + x in all that follows.
    ASSERT_EQ(vx_AllocImageMem(handle, width, height, 8, &memory, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, memory, id), 0);
    const auto *pixels = reinterpret_cast<const uint8_t *>(memory);
    // Waits until a new frame is in memory and averages all its pixels. The frame overwrites the
    // one before, so values to compare must be copied first.
    const auto brightness = [&] {
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        return std::accumulate(pixels, pixels + width * height, 0.0) / (width * height);
    };

    EXPECT_EQ(vx_SetHardwareGain(handle, 0, 0, 0, 0), 0);
    double time = 16, half = 8;
    EXPECT_EQ(Set(vx_Exposure, VX_EXPOSURE_SET, time), 0);
    const double usual = brightness();
    EXPECT_EQ(Set(vx_Exposure, VX_EXPOSURE_SET, half), 0);
    const double dark = brightness();
    EXPECT_NEAR(dark / usual, 0.5, 0.05);
    EXPECT_EQ(vx_SetHWGainFactor(handle, VX_GAIN_FACTOR_SET, 200), 200);
    // Half the exposure times a factor of 2 gives the usual brightness again, which only holds
    // because all gains were set to 0 beforehand.
    EXPECT_NEAR(brightness() / usual, 1, 0.05);

    const uint8_t seen = pixels[100 * width + 200];
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, VxRect{200, 100, 320, 100}), 0); // above the ball that bounces
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_NEAR(pixels[0], seen, 3);

    // The last pixel of the 320 x 100 area. Lines still lie a full memory width apart, hence 99 *
    // width. Mirrored in both directions, this pixel comes first.
    const uint8_t last = pixels[99 * width + 319];
    EXPECT_EQ(vx_SetRopEffect(handle, VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT), 0);
    EXPECT_EQ(vx_SetRopEffect(handle, VX_QUERY), VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_NEAR(pixels[0], last, 3);

    EXPECT_EQ(vx_SetSensorTestImage(handle, VX_TEST_IMAGE_GRAY, 512), 0);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    // The gray value has ten bits where the picture has eight, so 512 appears as 512 / 4 = 128.
    EXPECT_NEAR(pixels[0], 128, 1);
}

// Where a camera has a function it works, and where not it says so.
TEST_F(PictureSettings, CamerasReportWhatTheyLack)
{
    // Starts with a value other than the expected 0, so that a call which writes nothing is
    // noticed.
    uint32_t word = 7;
    EXPECT_EQ(vx_Focus(handle, VX_FOCUS_GET_SUPPORTED, &word, 4), 0);
    EXPECT_EQ(word, 0u);
    EXPECT_EQ(vx_Focus(handle, VX_FOCUS_GET_SUPPORTED, &word, 8), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_Zoom(handle, VX_ZOOM_SET, &word, 4), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_Sharpness(handle, VX_LEVEL_GET_MIN, &word, 2), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_DeviceFeature(handle, VX_FEATURE_GET_SHUTTER, &word, 4), 0);
    EXPECT_EQ(word, uint32_t{VX_SHUTTER_GLOBAL});
    // A null pointer has its own error here, while the exposure call above and the HDR query below
    // answer it with an invalid parameter.
    EXPECT_EQ(vx_DeviceFeature(handle, VX_FEATURE_GET_SUPPORTED, nullptr, 4), VX_INVALID_POINTER);
    EXPECT_EQ(vx_DeviceFeature(handle, 5000, &word, 4), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_GetHdrMode(handle, nullptr), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_GetDuration(0, 2, &word), 0);
    EXPECT_EQ(vx_GetDuration(0, 4, &word), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_GetDuration(0, 3, &word), VX_INVALID_PARAMETER);

    VxKneePoints points{};
    EXPECT_EQ(vx_GetHdrKneepoints(handle, &points, sizeof points), 0);
    points.count = 11;
    // Eleven points are refused, and HDR can still be switched on afterwards.
    EXPECT_NE(vx_SetHdrKneepoints(handle, &points, sizeof points), 0);
    EXPECT_EQ(vx_EnableHdr(handle, 1), 0);
}

class Imx250Settings : public PictureSettings {
protected:
    Imx250Settings() : PictureSettings(561) {}
};

TEST_F(Imx250Settings, TheAreaThatIsReportedIsTheOneThatComes)
{
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, VxRect{401, 201, 640, 480}), 0);
    // Setting 401, 201 succeeds, but the area begins at 400, 200. An application has to read the
    // area back to know what it gets.
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), (VxRect{400, 200, 640, 480}));
}

TEST_F(Imx250Settings, TheAreaGrowsToWhatColorsNeed)
{
    EXPECT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, VxRect{0, 2052, 640, 2}), 0);
    // Two lines are enough for raw pixels, but colors need four. The area already ends with the
    // sensor at 2052 + 2 = 2054, so it can only grow upward and begins at 2050.
    EXPECT_EQ(vx_SetColorMode(handle, VX_CM_BGR8_PACKED), 0);
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), (VxRect{0, 2050, 640, 4}));
}

TEST_F(Imx250Settings, WakesWithATestImageThatTheAreaNoLongerHolds)
{
    constexpr uint32_t line = 0x100000;
    // Position 1000 is valid while the whole sensor is read out, but lies outside the 640 x 480
    // set next. Leaving standby must succeed all the same.
    EXPECT_EQ(vx_SetSensorTestImage(handle, line, 1000), 0);
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, VxRect{0, 0, 640, 480}), 0);
    EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 1), 0);
    EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 0), 0);
}

TEST_F(Imx250Settings, TakesEveryFormatThatItOffers)
{
    const auto count = Get<uint32_t>(vx_ImageFormat, VX_IMAGE_FORMAT_GET_COUNT);
    std::vector<VxImageFormatList> room(count); // more than enough
    room[0].record_size = sizeof(VxImageFormat);
    room[0].count = count;
    const auto bytes = static_cast<uint32_t>(count * sizeof room[0]);
    ASSERT_EQ(vx_ImageFormat(handle, VX_IMAGE_FORMAT_GET_LIST, room.data(), bytes), 0);
    EXPECT_STREQ(room[0].formats[0].name, "2456 x 2054 (Maximum)");
    // The records follow each other from the first list on, past its declared array and through
    // the rest of the room.
    for (const VxImageFormat &format : std::span(&room[0].formats[0], count)) {
        EXPECT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, format.id), 0) << format.name;
        EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), (VxRect{format.x, format.y, format.width, format.height}))
            << format.name;
    }
}

TEST_F(Imx250Settings, PartialReadoutExcludesWhatWouldChangeItsPace)
{
    // The exclusion is checked in both directions: first with partial readout on, where the other
    // settings are refused, then with one of them on, where partial readout is refused.
    EXPECT_EQ(Set<uint32_t>(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, 1), 0);
    EXPECT_EQ(vx_SetSubSampling(handle, VX_VERTICAL_2), VX_NOT_SUPPORTED);
    EXPECT_EQ(Set<uint32_t>(vx_Trigger, VX_TRIGGER_SET_BURST, 2), VX_NOT_SUPPORTED);
    EXPECT_EQ(Set<uint32_t>(vx_TriggerDebounce, VX_DEBOUNCE_SET_MODE, 1), VX_NOT_SUPPORTED);
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, VxRect{0, 10, 640, 480}), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set<uint32_t>(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, 0), 0);
    EXPECT_EQ(vx_SetSubSampling(handle, VX_VERTICAL_2), 0);
    EXPECT_EQ(Set<uint32_t>(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, 1), VX_NOT_SUPPORTED);
    // Subsampling has to be off again, or the last refusal couldn't be put down to the burst.
    EXPECT_EQ(vx_SetSubSampling(handle, 0), 0);
    EXPECT_EQ(Set<uint32_t>(vx_Trigger, VX_TRIGGER_SET_BURST, 2), 0);
    EXPECT_EQ(Set<uint32_t>(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, 1), VX_NOT_SUPPORTED);
}

TEST_F(Imx250Settings, PartialReadoutFollowsATriggerThatAllowsLivePictures)
{
    const auto modes = [&] {
        return Get<uint32_t>(vx_DeviceFeature, VX_FEATURE_GET_PARTIAL_READOUT_SUPPORTED);
    };
    const auto set = [&](uint32_t mode) {
        return Set(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, mode);
    };
    EXPECT_EQ(modes(), 3u);
    // The supported value 3 doesn't mean that mode 3 can be set; that becomes possible only with
    // the trigger below.
    EXPECT_EQ(set(3), VX_NOT_SUPPORTED);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), 0);
    EXPECT_EQ(modes(), 0u);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING | VX_TRIGGER_LIVE), 0);
    // The flag for live pictures isn't part of the answer, though it makes the difference between
    // no modes and 7.
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_QUERY), VX_TRIGGER_RISING);
    EXPECT_EQ(modes(), 7u);

    // A line that a readout mode uses can't carry the flash any longer.
    constexpr uint32_t firstLine = 0x10, secondLine = 0x20;
    for (const auto &[mode, left] : {std::pair(2u, firstLine | secondLine),
                                     {3, secondLine},
                                     {4, secondLine},
                                     {5, firstLine},
                                     {6, firstLine}}) {
        // The readout has to be off first, so that both lines are free for the flash again before
        // the next mode takes its own.
        EXPECT_EQ(set(0), 0);
        ASSERT_EQ(Set(vx_IO, VX_IO_SET_FLASH_MODE, firstLine | secondLine), 0);
        EXPECT_EQ(set(mode), 0);
        EXPECT_EQ(Get<uint32_t>(vx_IO, VX_IO_GET_FLASH_MODE), left) << mode;
    }

    // Frames that follow the trigger's level and partial readout exclude each other.
    EXPECT_EQ(Set<uint32_t>(vx_DeviceFeature, VX_FEATURE_SET_LEVEL_TRIGGER, 1), VX_NOT_SUPPORTED);
    // The last mode of the loop is still on here and is what blocked the level trigger. With it
    // off the trigger is accepted, and then no readout mode is offered.
    EXPECT_EQ(set(0), 0);
    EXPECT_EQ(Set<uint32_t>(vx_DeviceFeature, VX_FEATURE_SET_LEVEL_TRIGGER, 1), 0);
    EXPECT_EQ(modes(), 0u);
}

TEST_F(Imx250Settings, AFixedFrameChangesOnlyOnDemandOrWhenTheReadoutIsLonger)
{
    // The argument is both request and answer: the call overwrites it with the rate in force.
    // Without an argument it only asks.
    const auto rate = [&](double requested = VX_QUERY) {
        EXPECT_EQ(vx_SetFrameRate(handle, requested, &requested), 0);
        return requested;
    };
    const auto height = [&](int lines) { EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, VxRect{0, 0, 640, lines}), 0); };
    height(100);
    EXPECT_EQ(Set<uint32_t>(vx_DeviceFeature, VX_FEATURE_SET_FRAME_LENGTH_FIXED, 1), 0);
    EXPECT_NEAR(rate(100), 100, 0.1);
    height(400);
    EXPECT_NEAR(rate(), 100, 0.1);
    // The full height takes longer to read out than the fixed frame of 1/100 second, so the frame
    // grows, but only to the shortest possible time.
    height(2054);
    double shortest = 0;
    EXPECT_EQ(vx_GetFrameTimeRange(handle, &shortest, nullptr, nullptr), 0);
    EXPECT_NEAR(rate(), 1 / shortest, 1e-6);
    // A rate that is asked for is obeyed even while the frame length is fixed.
    EXPECT_NEAR(rate(10), 10, 0.01);
    height(400);
    EXPECT_EQ(Set<uint32_t>(vx_DeviceFeature, VX_FEATURE_SET_FRAME_LENGTH_FIXED, 0), 0);
    // Releasing the frame length changes nothing by itself. Only the next change of the area makes
    // the rate rise.
    EXPECT_NEAR(rate(), 10, 0.01);
    height(100);
    EXPECT_GT(rate(), 20);
}

TEST_F(Imx250Settings, ReadsOutSeveralAreas)
{
    std::vector<VxAoiEntry> entries(Get<uint32_t>(vx_AOI, VX_AOI_GET_LIST_COUNT));
    ASSERT_EQ(entries.size(), 64u);
    // The records hold a pointer to the entries, so the call can fill them through a list that is
    // itself constant. That is why a command that gets something goes through Set here.
    const VxAoiList list{64, 0, entries.data()}, tooShort{16, 0, entries.data()}, empty{64, 0, nullptr};
    EXPECT_EQ(Set(vx_AOI, VX_AOI_GET_LIST_DEFAULT, tooShort), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(vx_AOI, VX_AOI_GET_LIST_DEFAULT, empty), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET_LIST, list), VX_INVALID_PARAMETER); // no entry is in use
    EXPECT_EQ(Set(vx_AOI, VX_AOI_GET_LIST_DEFAULT, list), 0);
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET_LIST, list), 0);
    const auto area = Get<VxRect>(vx_AOI, VX_AOI_GET);
    // The default list puts two areas side by side, and the reported area encloses them.
    EXPECT_EQ(area.width, 2 * entries[0].width);
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, area), VX_NOT_SUPPORTED); // the area follows from the list
    EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 640, 480), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_AOI(handle, VX_AOI_RESET_LIST, nullptr, 0), 0);
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), (VxRect{0, 0, 2456, 2054}));
    EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, VxRect{64, 64, 640, 480}), 0);
    EXPECT_EQ(vx_AOI(handle, VX_AOI_RESET_LIST, nullptr, 0), VX_NOT_SUPPORTED); // no list is in force
    // The refused reset must not widen the area to the whole sensor, as a reset with a list in
    // force does.
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET), (VxRect{64, 64, 640, 480}));
}

using ThreadsPictureSettings = PictureSettings;

TEST_F(ThreadsPictureSettings, ChangeWhileFramesArrive)
{
    // Each buffer holds a full picture of 24 bits, so every area that the loop below sets has room
    // in it.
    for (int i = 0; i < 3; i++) {
        char *memory = nullptr;
        int32_t id = 0;
        ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 24, &memory, &id), 0);
        ASSERT_EQ(vx_AddSeqBuf(handle, id), 0);
    }
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    std::atomic<bool> done = false;
    std::thread reader([&] {
        while (!done) {
            const auto area = Get<VxRect>(vx_AOI, VX_AOI_GET);
            // Would fail if a reader got the position of one area together with the width of
            // another that don't fit together.
            EXPECT_LE(area.x + area.width, 752);
            std::this_thread::yield();
        }
    });
    // Only EXPECT in here: a fatal assertion would leave the test with the thread still running,
    // and destroying a thread that wasn't joined ends the program.
    for (int i = 0; i < 20; i++) {
        double time = 1 + i;
        EXPECT_EQ(vx_SetBinning(handle, i % 2 ? VX_VERTICAL_2 | VX_HORIZONTAL_2 : 0), 0);
        EXPECT_EQ(Set(vx_AOI, VX_AOI_SET, VxRect{4 * i, 2 * i, 160 + 4 * i, 120 + 2 * i}), 0);
        EXPECT_EQ(Set(vx_AOI, VX_AOI_MOVE, VxPoint{4 * i + 4, 2 * i + 2}), 0);
        EXPECT_EQ(vx_SetPixelClock(handle, 20 + i), 0);
        EXPECT_EQ(vx_SetExposureTime(handle, time, &time), 0);
        EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1);
    }
    // Must come before the join, which would otherwise wait forever.
    done = true;
    reader.join();
    EXPECT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
}

} // namespace
