// Pictures that lie in their image memory where their area lies on the sensor.
#include "api/call.h"
#include "device/autocontrol/picture.h"
#include "device/focus/sharpness.h"
#include "simulatedcameras.h"
#include <thread>

namespace {

// Or-ed into x or y of a position, separately for each axis.
constexpr int32_t absolute = VX_AOI_ABSOLUTE;
// Fills the memory before a capture, so that bytes which the picture did not write can be told
// from its pixels; the flat pictures below have the value 200.
constexpr uint8_t untouched = 0xA5;
constexpr VxRect area{64, 32, 320, 120};

// Places an area with or without the absolute flags, captures into memory filled with a known byte
// and compares what was written where. The colour mode has to be set before Provide or Take, which
// size the memory by it.
class Places : public SimulatedCameras {
protected:
    void Open(const std::string &keys)
    {
        Connect("[Camera1]\nPace=free\n" + keys);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    void TearDown() override { vx_ExitCamera(handle); }
    // Reaches the device behind the handle, because the tests need its image records and its
    // capture directly.
    CDevice &Camera() const { return *CLibrary::Instance().GetDevice(static_cast<int>(handle)); }

    // Takes the record by value, so that callers can pass a temporary and its size always fits its
    // type.
    template <class Record> int Aoi(uint32_t command, Record record)
    {
        return vx_AOI(handle, command, &record, sizeof record);
    }
    int Place(int32_t x, int32_t y) { return Aoi(VX_AOI_SET, VxRect{x, y, area.width, area.height}); }
    // Returns for x and y whether a place was asked for. On the way it checks that the older
    // position query gives the same answer for x.
    std::pair<bool, bool> Asked()
    {
        uint32_t x = 0, y = 0;
        vx_AOI(handle, VX_AOI_GET_ABSOLUTE_X, &x, sizeof x);
        vx_AOI(handle, VX_AOI_GET_ABSOLUTE_Y, &y, sizeof y);
        EXPECT_EQ(vx_SetImagePos(handle, VX_POSITION_QUERY_ABSOLUTE_X, 0), x ? VX_POSITION_ABSOLUTE : 0);
        return {x == VX_AOI_ABSOLUTE, y == VX_AOI_ABSOLUTE};
    }

    // Allocates an image and makes it the active one.
    Image Provide(int width, int height)
    {
        char *memory = nullptr;
        int32_t id = 0;
        const int bits = 8 * formats::LayoutOf(Camera().capture.GetColorMode()).Bytes();
        EXPECT_EQ(vx_AllocImageMem(handle, width, height, bits, &memory, &id), 0);
        EXPECT_EQ(vx_SetActiveImageMem(handle, memory, id), 0);
        // Covers the whole allocation, including any bytes at the ends of lines, since Holds
        // compares them all.
        std::memset(memory, untouched, Camera().images.Find(id)->bytes);
        return Camera().images.Find(id).value();
    }
    // Looks the image up again after the freeze, so that the returned record has what the capture
    // noted in it, such as frame.place.
    Image Take(int width, int height)
    {
        const int id = Provide(width, height).id;
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        return Camera().images.Find(id).value();
    }
    void Free(const Image &image)
    {
        EXPECT_EQ(vx_FreeImageMem(handle, reinterpret_cast<char *>(image.pixels), image.id), 0);
    }
    // Whether the image holds this picture at the place, and nothing else.
    static bool Holds(const Image &image, const Image &picture, int x, int y)
    {
        // Builds the whole expected memory instead of comparing only the picture, so that a stray
        // write anywhere in the image is found.
        std::vector<uint8_t> expected(image.bytes, untouched);
        // The bytes per pixel come from a division that drops padding shorter than the width: a
        // pitch of 1164 for 387 pixels gives 3.
        const size_t before = x * (image.pitch / static_cast<size_t>(image.width));
        for (int line = 0; line < picture.height; line++)
            std::copy_n(picture.pixels + line * picture.pitch, picture.pitch,
                        &expected[(y + line) * image.pitch + before]);
        return std::ranges::equal(expected, std::span(image.pixels, image.bytes));
    }
};

class PlacesOn : public Places, public testing::WithParamInterface<const char *> {};

// Functions that look at a part of the picture find it at its place, too.
TEST_P(PlacesOn, ThePictureIsTheSameAsAtTheCorner)
{
    uint32_t behindSdk = 1;
    ASSERT_EQ(vx_Configuration(VX_CONFIGURATION_SET_TALVO_ONCE, &behindSdk, sizeof behindSdk), 0);
    Open(GetParam());
    // Both axes are placed together and each one alone. The cases with one axis mirror the
    // picture, and the first one sharpens it.
    constexpr struct {
        bool x, y;
        uint32_t mirror, sharpens;
    } cases[] = {
        {true, true, 0, 1}, {true, false, VX_MIRROR_UP_DOWN, 0}, {false, true, VX_MIRROR_LEFT_RIGHT, 0}};
    // Given in sensor coordinates, it begins at 104, 52 and lies within the area. The same
    // rectangle is used for both images, so the functions have to take each image's place into
    // account themselves.
    const Rect part = RectOf(area.x + 40, area.y + 20, 200, 80);
    int modes = 0;
    for (const formats::ColorMode &mode : formats::ColorModes()) {
        // Planar pictures have no place, as a later test shows, and a JPEG has no pixels at fixed
        // addresses to compare.
        if (mode.layout.family == formats::PixelLayout::Jpeg || mode.number & VX_CM_PLANAR) continue;
        // Modes that the camera refuses are skipped; the count checked at the end keeps the test
        // from passing with hardly any mode tried.
        if (vx_SetColorMode(handle, static_cast<int32_t>(mode.number)) != 0) continue;
        modes++;
        for (const auto &[x, y, mirror, sharpens] : cases) {
            SCOPED_TRACE(testing::Message() << mode.number << " " << x << y);
            ASSERT_EQ(vx_SetRopEffect(handle, mirror), 0);
            ASSERT_EQ(vx_SetEdgeEnhancement(handle, sharpens), 0);
            ASSERT_EQ(Place(area.x, area.y), 0);
            const Image corner = Take(area.width, area.height);
            ASSERT_EQ(Place(area.x | (x ? absolute : 0), area.y | (y ? absolute : 0)), 0);
            // The image is 387 by 155, three columns and lines more than the area needs, so that
            // writes past its right or lower edge show up.
            const Image placed = Take(area.x + area.width + 3, area.y + area.height + 3);
            ASSERT_TRUE(Holds(placed, corner, x ? area.x : 0, y ? area.y : 0));

            // Both windows see the same pixel values, so the results must be equal exactly and not
            // just nearly.
            const auto means = autocontrol::Window(corner, part).Sample(),
                       found = autocontrol::Window(placed, part).Sample();
            ASSERT_EQ(means->brightness, found->brightness);
            ASSERT_EQ(means->colors, found->colors);
            if (focus::HasSharpness(mode.number)) {
                ASSERT_EQ(focus::Sharpness(corner, part, {}), focus::Sharpness(placed, part, {}));
            }
            Free(corner);
            Free(placed);
        }
    }
    EXPECT_GT(modes, 8);
}

INSTANTIATE_TEST_SUITE_P(Cameras, PlacesOn,
                         testing::Values("Sensor=18\n", "Sensor=19\n", "Sensor=561\n",
                                         "Board=0xE1\nSensor=582\n", "Board=0xE1\nSensor=583\n"));

// With subsampling the area of a colour sensor may begin in an odd line of the picture.
TEST_F(Places, ARawPictureKeepsItsColorsInAnOddLine)
{
    Open("Sensor=565\nLight=1 0.6 0.3\n");
    ASSERT_EQ(vx_SetSubSampling(handle, VX_VERTICAL_2), 0);
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    // The same odd y is used with and without the flag, so the sensor area stays the same and only
    // its line in the memory changes.
    constexpr int width = area.width, y = 33, height = y + area.height;
    // Captures a raw picture that begins in the given line of the image, converts all of the image
    // and returns one pixel as blue, green, red.
    const auto colorOf = [this](int32_t first) { // of an even surface
        EXPECT_EQ(Place(area.x, first ? y | absolute : y), 0);
        const Image raw = Take(width, height);
        std::vector<uint8_t> picture(3 * width * height);
        auto *const pixels = reinterpret_cast<char *>(picture.data());
        int32_t id = 0;
        // The vector remains the owner of the memory; its id is given back before the vector goes.
        EXPECT_EQ(vx_SetAllocatedImageMem(handle, width, height, 24, pixels, &id), 0);
        VxConversion conversion{};
        conversion.source = reinterpret_cast<char *>(raw.pixels);
        conversion.target = pixels;
        conversion.color_mode = VX_CM_BGR8_PACKED;
        conversion.saturation_u = conversion.saturation_v = 100;
        EXPECT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion), 0);
        EXPECT_EQ(vx_FreeImageMem(handle, pixels, id), 0);
        const uint8_t *pixel = &picture[3 * (width * (first + 60) + 100)];
        return std::array{pixel[0], pixel[1], pixel[2]};
    };
    const auto color = colorOf(0);
    // The light is strongest in red, so a wrong assignment of the colours would not go unnoticed.
    EXPECT_GT(color[2], color[0]);
    // Starting in an odd line moves the colour filter pattern by one line in the memory. A
    // conversion that ignored this would mix up the colours.
    EXPECT_EQ(colorOf(y), color);
}

TEST_F(Places, AMemoryReachesToTheLastPixelOrIsRefused)
{
    Open("Picture=flat:200\n");
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    ASSERT_EQ(Place(area.x | absolute, area.y | absolute), 0);
    const int width = area.x + area.width, height = area.y + area.height;
    // The image is exactly 384 by 152, so the last pixel of the picture, number 58367, is also the
    // last byte of the memory.
    EXPECT_EQ(Take(width, height).pixels[width * height - 1], 200);
    // A single column or line less is enough for a refusal, which the call itself returns even
    // without waiting.
    for (const auto &[columns, lines] : {std::pair(width - 1, height), {width, height - 1}}) {
        Provide(columns, lines);
        EXPECT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), VX_IMAGE_MEMORY_TOO_SMALL);
    }
    // The position still has both flags, yet an image just as large as the area suffices and the
    // picture begins at its first byte.
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_RGB8_PLANAR), 0);
    EXPECT_NE(Take(area.width, area.height).pixels[0], untouched) << "planes have no place";
}

TEST_F(Places, EachFormOfAPositionSaysWhetherThePictureHasAPlace)
{
    Open("");
    // This form and byValue set the size together with the position; the other two change only the
    // position.
    const auto byPointers = [](uint32_t camera, uint32_t x, uint32_t y) {
        uint32_t width = area.width, height = area.height;
        return vx_SetAOI(camera, VX_AREA_SET, &x, &y, &width, &height);
    };
    // The cast keeps the bits, so a flag in the top bit arrives as a negative coordinate and must
    // still be recognized.
    const auto byRecord = [](uint32_t camera, uint32_t x, uint32_t y) {
        VxPoint position{static_cast<int32_t>(x), static_cast<int32_t>(y)};
        return vx_AOI(camera, VX_AOI_SET_POSITION, &position, sizeof position);
    };
    const auto byValue = [](uint32_t camera, uint32_t x, uint32_t y) {
        return vx_SetImageAOI(camera, x, y, area.width, area.height);
    };
    const auto old = [](uint32_t camera, uint32_t x, uint32_t y) {
        return vx_SetImagePos(camera, static_cast<int32_t>(x), static_cast<int32_t>(y));
    };
    ASSERT_EQ(Place(0, 0), 0);
    // The plus signs turn the lambdas, which capture nothing, into plain function pointers of one
    // type.
    for (int (*set)(uint32_t, uint32_t, uint32_t) : {+byPointers, +byRecord, +byValue, +old}) {
        // Each form accepts each of these bits on either axis. A new position replaces both
        // answers: the flag on y alone clears the one on x.
        for (const uint32_t bit : {0x8000U, 0x10000U, 0x10000000U}) {
            EXPECT_EQ(set(handle, 64 | bit, 32), 0);
            EXPECT_EQ(Asked(), std::pair(true, false));
            EXPECT_EQ(set(handle, 64, 32 | bit), 0);
            EXPECT_EQ(Asked(), std::pair(false, true));
        }
        // Position 16 with a high bit that has no meaning here must be refused, not silently cut
        // down to 16.
        for (const uint32_t unknown : {0x20010U, 0x80000010U, 0x20000010U})
            EXPECT_EQ(set(handle, unknown, 32), VX_INVALID_PARAMETER);
        EXPECT_EQ(set(handle, 700 | VX_AOI_ABSOLUTE, 32), VX_INVALID_PARAMETER) << "beyond the sensor";
        // The refused calls have left the answer of the last accepted one, which had the flag on
        // y.
        EXPECT_EQ(Asked(), std::pair(false, true));
        EXPECT_EQ(set(handle, 64, 32), 0);
        EXPECT_EQ(Asked(), std::pair(false, false));
    }

    ASSERT_EQ(Place(64 | absolute, 32 | absolute), 0);
    // Changing the size or the binning must not lose the flags.
    EXPECT_EQ(Aoi(VX_AOI_SET_SIZE, VxSize{160, 100}), 0);
    EXPECT_EQ(vx_SetBinning(handle, VX_VERTICAL_2), 0);
    EXPECT_EQ(Asked(), std::pair(true, true));
    const std::string file = folder + "/set.ini";
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
    // The reset clears the flags, so that they can come back only from the file.
    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(Asked(), std::pair(false, false));
    ASSERT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(Asked(), std::pair(true, true));
    const Image image = Take(752, 480);
    EXPECT_EQ(image.pixels[0], untouched);
    EXPECT_EQ(image.frame.place, (::Place{64, 16}));
}

TEST_F(Places, ALivePictureMovesAlong)
{
    Open("Picture=flat:200\n");
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    // Position 0, 0 with both flags, so the live picture begins at the first pixel until it is
    // moved.
    ASSERT_EQ(Place(absolute, absolute), 0);
    const Image image = Provide(752, 480);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    // A move may change only the coordinates while pictures are live; leaving out the flags would
    // change the request for a place.
    EXPECT_EQ(Aoi(VX_AOI_MOVE, VxPoint{64, 32}), VX_INVALID_PARAMETER) << "another request";
    ASSERT_EQ(Aoi(VX_AOI_MOVE, VxPoint{64 | absolute, 32 | absolute}), 0);
    {
        // Keeps the capture out of the image while it is filled. The block ends the lock before
        // the wait below, which needs a new frame.
        const ImageLock lock(Camera().images, image.id);
        std::memset(image.pixels, untouched, image.bytes);
    }
    // Waits for the first pixel of the moved area. A frame at the old place would cover it as
    // well, but also pixel 0, which is checked after the stop.
    while (image.pixels[32 * 752 + 64] == untouched)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(image.pixels[0], untouched);
    EXPECT_EQ(image.pixels[(32 + area.height) * 752 - 752 + 64 + area.width - 1], 200);
}

// The display's own image is as large as the picture. A frame that an application steals from the display
// lies at its place in the application's image.
TEST_F(Places, OnTheDisplayOnlyStolenFramesHaveOne)
{
    Open("Picture=flat:200\n");
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    ASSERT_EQ(Place(64 | absolute, 32 | absolute), 0);
    const Image image = Provide(752, 480);
    Camera().capture.SetScreen(VX_CM_SENSOR_RAW8);
    Camera().capture.SetMinTimeout(patience);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    Camera().capture.Steal(VX_CM_SENSOR_RAW8, true);
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
    // Id 0 is the display's own image, separate from the one that was provided above.
    const Image screen = Camera().images.Find(0).value();
    // The display image is only 320 wide and has the picture from its first pixel on, although the
    // position has both flags.
    EXPECT_EQ(std::pair(screen.width, int{screen.pixels[0]}), std::pair(area.width, 200));
    EXPECT_EQ(image.pixels[0], untouched);
    EXPECT_EQ(image.pixels[32 * 752 + 64], 200);
}

} // namespace
