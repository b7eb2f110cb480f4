// Cameras behind the SDK as applications set them, with a look at what the camera and its picture make of it.
#include "api/call.h"
#include "cameraevents.h"
#include "devicedriver/talvo/features.h"
#include "simulatedcameras.h"
#include "standin.h"
#include <csignal>
#include <numeric>
#include <sys/resource.h>
#include <thread>

namespace {

// Runs the exported vx_ functions against cameras described by a few lines of settings, and
// compares the answers with the camera's own features and with the bytes of pictures. A test calls
// Plug, opens a camera with Open or by its number, then changes settings, adds image memory and
// takes pictures or waits for events. Camera() reaches below the exported functions, to see what
// arrived there or to change it unnoticed. The helpers share the handle and the pixels of the last
// image memory, so both need setting again after another opening. An ASSERT in a helper leaves
// just that helper, and the test goes on.
class ThreadsSdkSensor : public SimulatedCameras {
protected:
    // The number of the sensor goes to the first camera. Further cameras name their own in their
    // sections.
    void Plug(const std::string &keys, int sensor = 582)
    {
        // The keys come last, so they can end the first section and begin others, such as
        // [Camera2]. Keys for the first camera must therefore stand before any such heading.
        Connect("[Camera1]\nBoard = 0xE1\nSensor = " + std::to_string(sensor) + "\n" + keys);
        Configure(VX_CONFIGURATION_SET_TALVO_ONCE, 1);
    }
    // The handle is both input and output of the call. It is set to 0 first, so that the value
    // left by an earlier opening isn't taken as a request for a certain camera.
    void Open() { ASSERT_EQ(vx_InitCamera(&(handle = 0), nullptr), 0); }
    static void Configure(uint32_t command, uint32_t value)
    {
        ASSERT_EQ(vx_Configuration(command, &value, sizeof value), 0);
    }
    // The result isn't checked, because several tests have already closed their camera when they
    // get here.
    void TearDown() override { vx_ExitCamera(handle); }

    // Looks the device up at each call, so it follows the handle when a test opens the next
    // camera. The result is dereferenced at once, hence a camera must be open.
    CDevice &Device() const { return *CLibrary::Instance().GetDevice(static_cast<int>(handle)); }
    talvo::Features &Camera() const { return *Device().driver.GetFeatures(); }
    template <class Type = double> Type Feature(const char *name) const { return Camera().Get<Type>(name); }
    // Leaves the selector on this line. Tests rely on that when they read LineInverter or
    // LineStatus right afterwards, which then belong to the same line.
    std::string SourceOf(const char *line) const
    {
        Camera().Select("LineSelector", line);
        return Feature<std::string>("LineSource");
    }

    // Takes temporaries for setting and variables for getting, where the answer lands in the
    // caller's own variable. The size passed on is that of the argument's type, so callers write
    // uint32_t{...} around constants to fix it at four bytes.
    template <class Record> int Io(uint32_t command, Record &&record)
    {
        return vx_IO(handle, command, &record, sizeof record);
    }
    // Returns the result code for the caller to judge, since many tests expect a refusal. Sets in
    // the camera need no name. The cast is there because the exported function takes a pointer to
    // non-const characters.
    int Sets(uint32_t command, const char16_t *name = nullptr)
    {
        return vx_ParameterSet(handle, command, const_cast<char16_t *>(name), 0);
    }
    // In milliseconds, while the camera's ExposureTime counts microseconds: 2 here is 2000 there.
    double Exposure() const
    {
        double milliseconds = 0;
        EXPECT_EQ(vx_Exposure(handle, VX_EXPOSURE_GET, &milliseconds, sizeof milliseconds), 0);
        return milliseconds;
    }
    // In the order x, y, width, height, which is also the order of the four arguments of
    // vx_SetImageAOI.
    std::array<int32_t, 4> Area() const
    {
        std::array<int32_t, 4> area{};
        EXPECT_EQ(vx_AOI(handle, VX_AOI_GET, area.data(), sizeof area), 0);
        return area;
    }
    // The two numbers are x and y for a position, width and height for a size. The call fills the
    // pair as plain memory, so its members must stay two 32-bit integers.
    std::pair<int32_t, int32_t> AreaLimit(uint32_t command) const
    {
        std::pair<int32_t, int32_t> limit;
        EXPECT_EQ(vx_AOI(handle, command, &limit, sizeof limit), 0);
        return limit;
    }
    // With the query in the first place the call returns the gain itself instead of a result code.
    // The -1 stands for the gains that aren't concerned.
    int MasterGain() const { return vx_SetHardwareGain(handle, VX_GAIN_QUERY, -1, -1, -1); }

    // The size counts no padding at the ends of lines: 256 x 64 at 24 bits gives 49152 bytes. The
    // memory is allocated through the open camera, so a test that opens another one calls this
    // again.
    void AddImage(int width, int height, int bits = 8)
    {
        char *memory = nullptr;
        int32_t id = 0;
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, bits, &memory, &id), 0);
        ASSERT_EQ(vx_AddSeqBuf(handle, id), 0);
        pixels = {reinterpret_cast<uint8_t *>(memory), size_t(width) * height * bits / 8};
    }
    // Returns a copy, since the next frame may overwrite the memory. When no picture comes this
    // notes a failure but still returns what the memory holds.
    std::vector<uint8_t> Picture()
    {
        EXPECT_EQ(vx_FreezeVideo(handle, patience / 10), 0);
        return {pixels.begin(), pixels.end()};
    }
    // The mean of all bytes, from 0 to 255. Colour channels count alike, and with 16 bits per
    // pixel the low and high bytes are averaged separately, so such results are good for a
    // comparison with 0 but not as grey values. Needs image memory, or it would divide by zero.
    double Brightness()
    {
        const auto picture = Picture();
        return std::accumulate(picture.begin(), picture.end(), 0.0) / double(picture.size());
    }

    // Needs a Watch for the image event beforehand. The first wait can be satisfied by a frame
    // from before the call, while the second needs another frame and so shows that the capture
    // still runs.
    void ExpectFrames()
    {
        for (int frame = 0; frame < 2; frame++)
            EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0); // one may be old
    }

    // A view of the memory that AddImage got last, not a copy and not owned here.
    std::span<uint8_t> pixels;
};

// Follows one camera through settings, pictures, saving, two more openings and a loss of
// connection, in the order in which an application would meet them.
TEST_F(ThreadsSdkSensor, GoesTheWholeWay)
{
    Plug("Signal = 50\n", 583);
    // The count tells the call for how many cameras the list has room.
    VxCameraList list{.count = 1, .cameras = {}};
    ASSERT_EQ(vx_GetCameraList(&list), 0);
    // The first camera gets this device id. The test of missing features at the end counts its ids
    // up from the same number.
    EXPECT_EQ(list.cameras[0].device_id, 2001U);
    Open();
    VxSensorInfo info;
    ASSERT_EQ(vx_GetSensorInfo(handle, &info), 0);
    EXPECT_EQ(std::tuple(info.sensor_id, info.color, info.max_width, info.pixel_size),
              std::tuple(0xE00, VX_SENSOR_BAYER, 1448U, 345));
    EXPECT_STREQ(info.name, list.cameras[0].full_model);

    ASSERT_EQ(vx_SetImageAOI(handle, 64, 32, 256, 64), 0);
    ASSERT_EQ(vx_SetFrameRate(handle, 50, nullptr), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, 3, nullptr), 0);
    ASSERT_EQ(vx_SetHardwareGain(handle, 29, 57, -1, -1), 0);
    AddImage(256, 64, 24);
    EXPECT_GT(Brightness(), 5);
    EXPECT_EQ(vx_SaveImageEx(handle, (folder + "/picture.png").c_str(), VX_FILE_PNG, 0), 0);
    // From here a picture needs an edge at the input, so the brightness below also shows that one
    // arrived.
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), 0);
    EXPECT_GT(Brightness(), 5);
    EXPECT_EQ(Feature<std::string>("TriggerMode"), "On");
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);

    ASSERT_EQ(vx_SetTriggerDelay(handle, 700), 0);
    ASSERT_EQ(Io(VX_IO_SET_FLASH, VxFlashTimes{50, 100}), 0);
    Watch(handle, VX_EVENT_IMAGE_READY);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    // Saved while the capture runs. The frames awaited next show that saving hasn't ended it.
    ASSERT_EQ(Sets(VX_PARAMETERS_SAVE_TO_CAMERA), 0);
    ExpectFrames();
    ASSERT_EQ(vx_ExitCamera(handle), 0);

    Open();
    // The camera now holds a set with 3 ms, yet opens with its default of 10 ms. The stored set is
    // used at opening when the configuration below asks for it, and that has to be set before
    // Open.
    EXPECT_EQ(Exposure(), 10);
    ASSERT_EQ(vx_ExitCamera(handle), 0);
    Configure(VX_CONFIGURATION_SET_INITIAL_SET, 1);
    Open();
    EXPECT_EQ(Area(), (std::array{64, 32, 256, 64}));
    EXPECT_EQ(Exposure(), 3);
    EXPECT_EQ(MasterGain(), 29);
    EXPECT_EQ(vx_SetTriggerDelay(handle, VX_QUERY), 700);
    VxFlashTimes times{};
    EXPECT_EQ(Io(VX_IO_GET_FLASH, times), 0);
    // The unary plus makes plain values of the members, so that the pair doesn't have to bind
    // references to them.
    EXPECT_EQ(std::pair(+times.delay, +times.duration), std::pair(50, 100U));

    // Differs on purpose from the 3 ms in the stored set. When the camera comes back, 2000
    // microseconds prove that the current settings were restored and not the stored ones.
    ASSERT_EQ(vx_SetExposureTime(handle, 2, nullptr), 0);
    ASSERT_EQ(Io(VX_IO_SET_FLASH_MODE, uint32_t{VX_FLASH_FREE_RUN_HIGH}), 0);
    AddImage(256, 64, 24);
    // All events must be watched before the connection is cut, or one could pass before anyone
    // waits for it.
    for (const uint32_t event : {VX_EVENT_IMAGE_READY, VX_EVENT_UNPLUGGED, VX_EVENT_RECONNECTED})
        Watch(handle, event);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(vx_Renumerate(handle, 0), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_UNPLUGGED), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    ExpectFrames();
    EXPECT_EQ(Feature("ExposureTime"), 2000);
    EXPECT_EQ(SourceOf("Line1"), "FlashActive");
}

// Makes the picture brighter step by step, each time by another setting and on top of those
// before. It starts dark, at 1 ms, to leave room for all the steps below 255.
TEST_F(ThreadsSdkSensor, ShowsItsSettingsInThePicture)
{
    Plug("");
    Open();
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, 1, nullptr), 0);
    AddImage(256, 64);
    double last = Brightness();
    // The setting has already been made when this runs, as the call is its argument. It then takes
    // a new picture, keeps its brightness for the next step and demands 5 % more than the one
    // before: after 40 it must exceed 42.
    const auto expectBrighter = [&](int result, const char *by) {
        EXPECT_EQ(result, 0) << by;
        const double before = std::exchange(last, Brightness());
        EXPECT_GT(last, before * 1.05) << by;
    };
    uint32_t offset = 255, gamma = 220;
    expectBrighter(vx_SetExposureTime(handle, 2, nullptr), "exposure");
    expectBrighter(vx_SetHardwareGain(handle, 10, -1, -1, -1), "gain");
    expectBrighter(vx_Blacklevel(handle, VX_BLACK_LEVEL_SET_OFFSET, &offset, sizeof offset), "black level");
    expectBrighter(vx_Gamma(handle, VX_GAMMA_SET, &gamma, sizeof gamma), "gamma");
    // Shows that the camera's own table makes the gamma here, not the conversion.
    EXPECT_TRUE(Feature<bool>("LUTEnable"));
    expectBrighter(vx_SetSensorTestImage(handle, 1, 0), "white");

    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_LEFT_RIGHT), 0);
    EXPECT_EQ(std::pair(Feature<bool>("ReverseX"), Feature<bool>("ReverseY")), std::pair(true, false));
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO12), 0);
    EXPECT_EQ(Feature<std::string>("PixelFormat"), "Mono12");
}

TEST_F(ThreadsSdkSensor, ChangesItsAreaUnderALivePicture)
{
    Plug("Picture = flat:9\nPace = free\n", 538);
    Open();
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    // As large as the largest area below, so the same memory serves every change while pictures
    // keep coming.
    AddImage(1936, 1216);
    Watch(handle, VX_EVENT_IMAGE_READY);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    // Compares the area three ways: the library's answer, the four features in the camera, and
    // frames that still arrive. The names stand in the order of Area(), which the running index
    // relies on.
    const auto expect = [&](int result, std::array<int32_t, 4> area) {
        EXPECT_EQ(result, 0);
        EXPECT_EQ(Area(), area);
        for (size_t i = 0; const char *name : {"OffsetX", "OffsetY", "Width", "Height"})
            EXPECT_EQ(Feature<int64_t>(name), area[i++]) << name;
        ExpectFrames();
    };
    expect(vx_SetImageAOI(handle, 1600, 1000, 256, 64), {1600, 1000, 256, 64});
    expect(vx_SetImagePos(handle, 64, 32), {64, 32, 256, 64});
    // Binning by two in both directions halves all four numbers: 64, 32, 256, 64 become 32, 16,
    // 128, 32. The area keeps its place on the sensor.
    expect(vx_SetBinning(handle, 3), {32, 16, 128, 32});
    // Replaces the binning instead of adding to it. The area first counts in full pixels again,
    // 64, 32, 256, 64, and then y and height alone are halved.
    expect(vx_SetSubSampling(handle, 1), {64, 16, 256, 32});
    EXPECT_EQ(Feature<int64_t>("BinningVertical"), 1);
    expect(vx_SetSubSampling(handle, 0), {64, 32, 256, 64});
    expect(vx_SetImageAOI(handle, 0, 0, 1936, 1216), {0, 0, 1936, 1216});
}

TEST_F(ThreadsSdkSensor, KeepsToTheCamerasOwnGrid)
{
    // Less than the sensor can be read, and not from its corner. It begins with a factor that isn't on offer.
    Plug("Width = 600 16 1208 4\nHeight = 200 4 602 2\nOffsetX = 8 8 1208 2\nOffsetY = 2 2 602 2\n"
         "BinningHorizontal = 3 1 4 1\n");
    Open();
    EXPECT_EQ(vx_SetBinning(handle, VX_REDUCTION_QUERY_HORIZONTAL), 3);
    // The factor 3 was merely reported. Binning must be off before the limits below count in
    // single pixels.
    ASSERT_EQ(vx_SetBinning(handle, 0), 0);
    EXPECT_EQ(AreaLimit(VX_AOI_GET_POSITION_MIN), std::pair(8, 2));
    // The largest offset plus size is 1208 and 602, of which the smallest offset takes 8 and 2.
    // That leaves 1200 x 600.
    EXPECT_EQ(AreaLimit(VX_AOI_GET_SIZE_MAX), std::pair(1200, 600));
    EXPECT_EQ(vx_SetImageAOI(handle, 8, 2, 1200, 600), 0);
    // The corner 0, 0 lies before the smallest offset of 8, 2, and is refused rather than moved.
    EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), VX_INVALID_PARAMETER);
    // Offsets start at 8 and go in steps of 2, so 11 isn't possible. It is taken as 10, the next
    // lower one, and the call still succeeds.
    EXPECT_EQ(vx_SetImageAOI(handle, 11, 2, 256, 64), 0);
    EXPECT_EQ(Area(), (std::array{10, 2, 256, 64}));
    // Depends on the present size: 1208 - 256 = 952 and 602 - 64 = 538. The last call checks that
    // this limit can really be used.
    EXPECT_EQ(AreaLimit(VX_AOI_GET_POSITION_MAX), std::pair(952, 538));
    EXPECT_EQ(vx_SetImagePos(handle, 952, 538), 0);
}

TEST_F(ThreadsSdkSensor, FollowsACameraWhoseSettingsHangTogether)
{
    Plug("CoupledBinning = 1\nCoupledTimes = 1\nExposureTime = 100000 20 1000000 1\n"
         "AcquisitionFrameRate = 10 1 50\n");
    Open();
    // On this camera a change in one direction changes the other too, so asking for either one
    // ends with both, which the query reports as 3.
    for (const int oneDirection : {1, 2}) {
        ASSERT_EQ(vx_SetBinning(handle, 0), 0);
        ASSERT_EQ(vx_SetImageAOI(handle, 64, 32, 256, 64), 0);
        // Asking again for what is already set must not halve the area a second time.
        for (int times = 0; times < 3; times++) {
            ASSERT_EQ(vx_SetBinning(handle, oneDirection), 0);
            EXPECT_EQ(vx_SetBinning(handle, VX_QUERY), 3);
            EXPECT_EQ(Area(), (std::array{32, 16, 128, 32}));
        }
        ASSERT_EQ(vx_SetBinning(handle, 0), 0);
        // Half of this would be 34, 17, 134, 33, with odd numbers among them. If the binned area
        // were fitted to a grid and then simply doubled, the way back would miss the start, so the
        // original area has to be remembered.
        ASSERT_EQ(vx_SetImageAOI(handle, 68, 34, 268, 66), 0);
        EXPECT_EQ(vx_SetBinning(handle, oneDirection) | vx_SetBinning(handle, 0), 0);
        EXPECT_EQ(Area(), (std::array{68, 34, 268, 66})) << "binned and back";
    }
    ASSERT_EQ(vx_SetImageAOI(handle, 64, 32, 256, 64) | vx_SetBinning(handle, 1), 0);

    // The camera comes back with an exposure that is too long for the frame rate.
    ASSERT_EQ(vx_SetExposureTime(handle, 2, nullptr), 0);
    // An exposure of 100000 microseconds, which the camera has after its return, allows no more
    // than 10 frames per second. The 40 can be restored only after the exposure is back at 2 ms.
    ASSERT_EQ(vx_SetFrameRate(handle, 40, nullptr), 0);
    Watch(handle, VX_EVENT_RECONNECTED);
    ASSERT_EQ(vx_Renumerate(handle, 0), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_EQ(std::tuple(Feature("AcquisitionFrameRate"), Feature("BinningVertical"), Feature("Height")),
              std::tuple(40, 2, 32));

    double rate = 0;
    ASSERT_EQ(vx_SetFrameRate(handle, 5, nullptr) | vx_SetExposureTime(handle, 150, nullptr), 0);
    // 20 frames per second leave 50 ms for each, but the exposure takes 150 ms. The exposure wins,
    // and the call succeeds with the rate that is possible, 1000 / 150 or about 6.67.
    EXPECT_EQ(vx_SetFrameRate(handle, 20, &rate), 0);
    EXPECT_NEAR(rate, 1000 / 150.0, 0.01);
}

TEST_F(ThreadsSdkSensor, BinsByTheDirectionThatCanBeWritten)
{
    Plug("CoupledBinning = 1\nBinningHorizontal = fixed 1 1 4\n"
         "[Camera2]\nBoard = 0xE1\nSensor = 582\nCoupledBinning = 1\nBinningVertical = fixed 1 1 4\n",
         583);
    // The handle is set to the number of the camera to open. The first keeps its horizontal
    // factor, the second its vertical one, and each changes both directions when its other factor
    // is written.
    for (uint32_t camera = 1; camera <= 2; camera++) {
        ASSERT_EQ(vx_InitCamera(&(handle = camera), nullptr), 0);
        for (const int mode : {VX_HORIZONTAL_2 | VX_VERTICAL_2, 0}) {
            EXPECT_EQ(vx_SetBinning(handle, mode), 0) << camera;
            EXPECT_EQ(vx_SetBinning(handle, VX_QUERY), mode) << camera;
        }
        // For each camera the direction it keeps as it is, and the one that can be written.
        const auto [fixed, open] = camera == 1 ? std::pair(VX_HORIZONTAL_2, VX_VERTICAL_2)
                                               : std::pair(VX_VERTICAL_2, VX_HORIZONTAL_2);
        EXPECT_NE(vx_SetBinning(handle, fixed), 0);
        // Done twice, as the second call finds the wanted factor already set and must succeed all
        // the same.
        EXPECT_EQ(vx_SetBinning(handle, open) | vx_SetBinning(handle, open), 0) << camera;
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(ThreadsSdkSensor, RefusesFramesOfAnotherSizeThanItAskedFor)
{
    Plug("Pace = free\n");
    Open();
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0);
    AddImage(256, 64);
    for (const int height : {32, 64}) {
        // Set in the camera directly, so the library still expects 64 lines. The frame of 32 lines
        // is refused, and the second round shows that pictures succeed again once the sizes agree.
        Camera().Set("Height", height);
        EXPECT_EQ(vx_FreezeVideo(handle, 2000) == 0, height == 64);
    }
}

TEST_F(ThreadsSdkSensor, LeavesToTheCameraWhatThatRegulates)
{
    Plug("ExposureAuto = Continuous, Off\nBlackLevelAuto = fixed Off\n");
    Open();
    // The first value in the key is the current one, so the camera regulates its exposure by
    // itself and a manual one is refused.
    EXPECT_NE(vx_SetExposureTime(handle, 1, nullptr), 0);
    // Stands for a value that the camera chose. The library must report it, 7 ms, and not one it
    // remembers.
    Camera().Set("ExposureTime", 7000);
    EXPECT_EQ(Exposure(), 7);
    EXPECT_EQ(vx_SetBlCompensation(handle, 1, 255, 0), 0);
    EXPECT_EQ(vx_SetBlCompensation(handle, VX_QUERY, 0, 0), 0);
    // The offset from 0 to 255 counts eighths of the camera's unit: 255 / 8 = 31.875. It is set
    // although the automatic mode can't be switched on, which the query above answers with 0.
    EXPECT_EQ(Feature("BlackLevel"), 31.875);
}

TEST_F(ThreadsSdkSensor, CorrectsColoursByTheCamerasMatrixAndFindsHotPixelsInTheMirror)
{
    Plug("ColorCorrectionMatrixValue = 0.25 -4 4\nPixelFormat = BayerRG8, BGR8\n", 583);
    Open();
    std::array<double, 9> matrix{}, expected;
    expected.fill(0.25);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_QUERY_SUPPORTED, nullptr) & 7,
              VX_COLOR_CORRECTION_3);
    ASSERT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_3, nullptr), 0);
    ASSERT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_QUERY_MATRIX, matrix.data()), 0);
    EXPECT_EQ(matrix, expected);
    EXPECT_EQ(Feature<std::string>("ColorCorrectionMode"), "Off"); // or it would be applied twice
    ASSERT_EQ(vx_SetColorConverter(handle, VX_CM_BGR8_PACKED, VX_CONVERTER_HARDWARE), 0);
    // Into standby and out again. With the conversion moved into the camera, the camera must then
    // apply the matrix itself, as the mode below shows.
    for (const uint32_t standby : {1, 0}) ASSERT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, standby), 0);
    EXPECT_EQ(Feature<std::string>("ColorCorrectionMode"), "Auto");

    // A red pixel stays red. At an edge of the chessboard its repair shows.
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0);
    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_LEFT_RIGHT | VX_MIRROR_UP_DOWN), 0);
    ASSERT_EQ(vx_SetSensorTestImage(handle, INT32_MIN, 0), 0);
    // One pixel, at x 240 and y 60. Both are even, where a picture that begins with red has its
    // red pixels. A plain mirror of 256 x 64 would put it at 15, 3, which is no red place, so it
    // is looked for at 256 - 240 = 16 and 64 - 60 = 4.
    uint16_t list[] = {1, 240, 60};
    ASSERT_EQ(vx_HotPixel(handle, VX_HOTPIXEL_SET_USER_LIST, list, sizeof list), 0);
    ASSERT_EQ(vx_HotPixel(handle, VX_HOTPIXEL_BY_USER_LIST, nullptr, 0), 0);
    AddImage(256, 64);
    EXPECT_EQ(Picture()[4 * 256 + 16], 127);
}

TEST_F(ThreadsSdkSensor, ReportsTheTimesThatTheCameraTook)
{
    Plug("ExposureTime = 10000 20 1000000 20\nAcquisitionFrameRate = 25 1 50 0.02\n");
    Open();
    double result = 0, min = 0, max = 0, step = 0;
    // The camera takes times in steps of 20 microseconds, so 1003 becomes 1000 and the result says
    // 1 ms.
    EXPECT_EQ(vx_SetExposureTime(handle, 1.003, &result), 0);
    EXPECT_EQ(result, 1);
    // Beyond the longest exposure of one second. This is refused, not cut down like the frame rate
    // below, and the old value stays.
    EXPECT_NE(vx_SetExposureTime(handle, 2000, nullptr), 0);
    EXPECT_EQ(Exposure(), 1);
    EXPECT_EQ(vx_SetFrameRate(handle, 400, &result), 0);
    EXPECT_EQ(result, 50);
    EXPECT_EQ(vx_GetExposureRange(handle, &min, &max, &step), 0);
    // At 50 frames per second a frame lasts 20 ms. The longest exposure is computed with one step
    // of the rate more, 50.02, and is thus about 19.992 ms.
    EXPECT_EQ(std::tuple(min, max, step), std::tuple(0.02, 1000 / 50.02, 0.02));
    EXPECT_EQ(vx_SetExposureTime(handle, min, nullptr), 0);
    EXPECT_EQ(vx_SetPixelClock(handle, 74), 0);
    EXPECT_EQ(vx_SetPixelClock(handle, 75), VX_INVALID_PARAMETER);
}

TEST_F(ThreadsSdkSensor, TakesOverWhatIsLoaded)
{
    Plug("Gain = 1 1 8 0.01\n");
    Open();
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO10), 0);
    // The camera stores a factor from 1 to 8 in steps of 0.01, about 700 steps for 100 gains. Each
    // gain is rounded to such a step, and reading it back must give the same gain again.
    for (int gain = 0; gain <= 100; gain++) {
        ASSERT_EQ(vx_SetHardwareGain(handle, gain, -1, -1, -1), 0);
        Device().Sensor().AdoptCameraSettings();
        ASSERT_EQ(MasterGain(), gain);
    }
    ASSERT_EQ(vx_SetBinning(handle, 3), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 32, 16, 128, 32), 0);
    ASSERT_EQ(Io(VX_IO_SET_FLASH_MODE, uint32_t{VX_FLASH_STEADY_LOW}), 0);
    ASSERT_EQ(Io(VX_IO_SET_FLASH, VxFlashTimes{50, 100}), 0);
    // A name outside ASCII, passed as UTF-16, to see that it survives the way to the file system.
    const std::u16string file = std::filesystem::path(folder + "/größe.set").u16string();
    ::setenv("TMPDIR", "/nowhere", 1); // no file needs it
    ASSERT_EQ(Sets(VX_PARAMETERS_SAVE_FILE, file.c_str()), 0);
    ASSERT_EQ(Sets(VX_PARAMETERS_SAVE_TO_CAMERA), 0);

    // Collects by queries what a set has to bring back. It is compared as a whole before and after
    // each load.
    const auto look = [&] {
        uint32_t flash = 0;
        VxFlashTimes times{};
        EXPECT_EQ(Io(VX_IO_GET_FLASH_MODE, flash) | Io(VX_IO_GET_FLASH, times), 0);
        return std::tuple(Area(), vx_SetBinning(handle, VX_QUERY), MasterGain(),
                          vx_SetColorMode(handle, VX_QUERY), flash, +times.delay, +times.duration);
    };
    const auto stored = look();
    rlimit limit{};
    ::getrlimit(RLIMIT_FSIZE, &limit);
    // Files may now grow to 100 bytes, so writing fails halfway as on a full disk. The signal for
    // this is ignored, since by default it would end the process. The hard limit stays as it was,
    // so the old limit can be put back.
    const rlimit full{100, limit.rlim_max};
    ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_EQ(Sets(VX_PARAMETERS_SAVE_FILE, file.c_str()), VX_FAILURE); // and keeps the old file
    ::setrlimit(RLIMIT_FSIZE, &limit);
    for (const uint32_t load : {VX_PARAMETERS_LOAD_FILE, VX_PARAMETERS_LOAD_FROM_CAMERA}) {
        // Without this the load would have nothing to change, and a load that does nothing would
        // pass.
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        EXPECT_EQ(look(), std::tuple(std::array{0, 0, 1448, 1086}, 0, 0, VX_CM_MONO8, 0U, 0, 0U));
        ASSERT_EQ(Sets(load, file.c_str()), 0);
        EXPECT_EQ(look(), stored);
    }
    AddImage(128, 32, 16);
    EXPECT_GT(Brightness(), 0);
    // No signal is plugged in, so this capture waits for its trigger until the load stops it.
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), 0);
    ASSERT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(Sets(VX_PARAMETERS_LOAD_FROM_CAMERA), 0);
    EXPECT_FALSE(Device().capture.IsCaptureRunning());
    // Errors of the library itself are returned with 1000 added. A file that can't be read counts
    // as incompatible, and changes nothing.
    EXPECT_EQ(Sets(VX_PARAMETERS_LOAD_FILE, u"/nowhere"), 1000 + error::incompatibleSetting);
    EXPECT_EQ(look(), stored);
    EXPECT_EQ(Sets(VX_PARAMETERS_SAVE_FILE), VX_FAILURE);
    EXPECT_EQ(Sets(VX_PARAMETERS_ERASE_CAMERA_SET), VX_NOT_SUPPORTED);
}

TEST_F(ThreadsSdkSensor, AllowsTheWholePictureAfterAMovedAreaWasLoaded)
{
    Plug("OffsetX = 0 0 1448 6\n");
    Open();
    for (const int binning : {0, 3}) {
        ASSERT_EQ(vx_SetBinning(handle, binning), 0);
        // Asked while the area is still the whole picture. The second round relies on the last
        // line of the first, which puts the area back.
        const auto [width, height] = AreaLimit(VX_AOI_GET_SIZE_MAX);
        ASSERT_EQ(vx_SetImageAOI(handle, 6, 2, 128, 32), 0);
        ASSERT_EQ(Sets(VX_PARAMETERS_SAVE_TO_CAMERA) | Sets(VX_PARAMETERS_LOAD_FROM_CAMERA), 0);
        EXPECT_EQ(Area(), (std::array{6, 2, 128, 32}));
        // At offset 6 the camera has just 1442 of its 1448 columns to the right. The loaded area
        // must not be taken for the limit of the sensor, and the offset has to go back before the
        // width can grow.
        EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, width, height), 0);
    }
}

TEST_F(ThreadsSdkSensor, ChangesNothingForAFileThatIsRefused)
{
    Plug("Pace = free\nExposureAuto = Off, Continuous\nLoadsInPart = 1\n", 583);
    Open();
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 64, 32, 256, 64), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, 3, nullptr), 0);
    const std::string missing = folder + "/none", wrong = folder + "/wrong", good = folder + "/good";
    ASSERT_EQ(vx_SaveParameters(handle, wrong.c_str()) | vx_SaveParameters(handle, good.c_str()), 0);
    // Appended behind a valid set, with the unknown name last. By then values before it may
    // already have been taken, and those have to be undone. PWMFrequency is one of them, read back
    // below as 1000.
    std::ofstream(wrong, std::ios::app) << "BinningVertical 2\nPixelFormat BayerRG12\nPWMFrequency 2000\n"
                                           "ExposureAuto Continuous\nNothing 1\n";
    AddImage(256, 64);

    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), 0);
    ASSERT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
    EXPECT_NE(vx_LoadParameters(handle, missing.c_str()), 0);
    // The missing file is noticed before anything is touched, so the waiting capture goes on.
    EXPECT_TRUE(Device().capture.IsCaptureRunning());
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT) | vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);

    Watch(handle, VX_EVENT_IMAGE_READY);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING | VX_TRIGGER_LIVE), 0); // for the next
    // Includes the trigger set a line above, which the running capture doesn't use yet. Both must
    // survive the refused load.
    const auto before = Device().GetSettings();
    for (const std::string &name : {missing, wrong}) {
        EXPECT_EQ(vx_LoadParameters(handle, name.c_str()), 1000 + error::incompatibleSetting);
        EXPECT_TRUE(Device().GetSettings() == before) << name;
        EXPECT_EQ(Feature("PWMFrequency"), 1000);
        // The trigger that is meant for the next capture must not be used when the live picture
        // goes on, or these frames would wait for an edge.
        ExpectFrames();
    }

    const CameraApiLock lock(static_cast<int>(handle)); // the camera can't come back meanwhile
    ASSERT_EQ(vx_Renumerate(handle, 0), 0);
    // The file is good, but the camera is away. The caller must be able to tell this from a file
    // that doesn't fit.
    EXPECT_EQ(vx_LoadParameters(handle, good.c_str()), VX_FAILURE); // and not as for a wrong file
    EXPECT_TRUE(Device().GetSettings() == before);
}

TEST_F(ThreadsSdkSensor, ChangesNothingWhenTheCameraRefusesItsDefaults)
{
    Plug("Pace = free\n", 583);
    Open();
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 64, 32, 256, 64), 0);
    ASSERT_EQ(vx_SetExposureTime(handle, 3, nullptr), 0);
    // Values unlike the defaults, so that a reset that was undone incompletely shows in the
    // comparison. The last line of the test sees this delay return to 0.
    ASSERT_EQ(vx_SetTriggerDelay(handle, 100), 0);
    ASSERT_EQ(vx_SetGamma(handle, 160), 0);
    AddImage(256, 64);
    Watch(handle, VX_EVENT_IMAGE_READY);
    for (const uint32_t live : {0, 1}) {
        if (live) {
            ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
            ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING | VX_TRIGGER_LIVE), 0); // for the next
        }
        const auto before = Device().GetSettings();
        // The camera refuses to load its defaults, takes too long, or a call after the load fails. A live
        // picture is stopped first, which takes one call more.
        for (const char *step :
             {"CommandNode_Execute", "CommandNode_WaitUntilDone", "IntegerNode_SetValue"}) {
            // Makes the given call of this SDK function fail, counted from here: the first without
            // a live picture, the second with one.
            FailSdkCall(step, 1 + live);
            EXPECT_EQ(vx_ResetToDefault(handle), VX_FAILURE) << step;
            EXPECT_TRUE(Device().GetSettings() == before) << step;
            // After the failure a live picture must still run, and without one a single picture
            // must be possible. The cast gives both branches the type void.
            live ? ExpectFrames() : void(Picture());
            // The picture is there a little before its camera has stopped.
            while (!live && Feature<int64_t>("TLParamsLocked")) std::this_thread::yield();
        }
    }
    EXPECT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(vx_SetTriggerDelay(handle, VX_QUERY), 0);
}

TEST_F(ThreadsSdkSensor, TakesOnlyTheTriggersThatItOffers)
{
    Plug("TriggerActivation = RisingEdge\n");
    Open();
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_QUERY_SUPPORTED), VX_TRIGGER_RISING);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING | VX_TRIGGER_LIVE), 0);
    constexpr int others[] = {VX_TRIGGER_FALLING, VX_TRIGGER_SOFTWARE, VX_TRIGGER_RISING_SYNC,
                              VX_TRIGGER_WHILE_LOW, VX_TRIGGER_WHILE_HIGH | VX_TRIGGER_LIVE};
    for (const int mode : others) {
        EXPECT_EQ(vx_SetExternalTrigger(handle, mode), VX_NOT_SUPPORTED) << mode;
        // A refused mode leaves the one before in place. The query returns it without the flag for
        // live pictures that it was set with.
        EXPECT_EQ(vx_SetExternalTrigger(handle, VX_QUERY), VX_TRIGGER_RISING);
    }
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
}

TEST_F(ThreadsSdkSensor, TakesNoTriggerThatCantReachTheCamera)
{
    // The first two wait for a trigger when they are opened.
    Plug("TriggerMode = On, Off\nLineSelector =\n"
         "[Camera2]\nBoard = 0xE1\nSensor = 582\nTriggerMode = On, Off\nLineSelector = Line1, Line2\n"
         "[Camera3]\nBoard = 0xE1\nSensor = 582\nTriggerSource = Line2, Line3\n");
    for (uint32_t camera = 1; camera <= 3; camera++) {
        SCOPED_TRACE(camera);
        ASSERT_EQ(vx_InitCamera(&(handle = camera), nullptr), 0);
        // The first camera can't select lines, the second doesn't list Line0, and the third can't
        // take its trigger from there. Line0 is the input that a trigger comes by, so none is
        // offered.
        EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_QUERY_SUPPORTED), 0);
        EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), VX_NOT_SUPPORTED);
        AddImage(1448, 1086, 24);
        // The picture comes without any edge, so opening must have switched off the trigger mode
        // that two of them start with.
        EXPECT_GT(Brightness(), 5);
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(ThreadsSdkSensor, ListensToItsInputAlsoWhereLinesHaveNoMode)
{
    Plug("LineMode =\nTriggerSource = Line3, Line0\nSignal = 50\n");
    Open();
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), 0);
    AddImage(1448, 1086, 24);
    Picture();
    // The camera started with Line3 as its source. Setting the trigger has to move it to the
    // input, even though the lines can't say which of them are inputs.
    EXPECT_EQ(Feature<std::string>("TriggerSource"), "Line0");
}

TEST_F(ThreadsSdkSensor, RegulatesByWhatTheCameraHas)
{
    Plug("Pace = free\nExposureTime = 3000 20 1000000 1\nAcquisitionFrameRate =\n"
         "[Camera2]\nBoard = 0xE1\nSensor = 582\nPace = free\nExposureTime =\nLight = 0.65 0.65 0.65\n"
         "[Camera3]\nBoard = 0xE1\nSensor = 582\nPace = free\nExposureTime = 3000 20 1000000 1\n"
         "Gain = fixed 1 1 8\n");
    constexpr struct {
        int has, lacks;
    } automatics[] = {{VX_AUTO_SET_EXPOSURE, VX_AUTO_SET_FRAME_RATE},
                      {VX_AUTO_SET_GAIN, VX_AUTO_SET_EXPOSURE},
                      {VX_AUTO_SET_EXPOSURE, VX_AUTO_SET_GAIN}};
    // The entries match the cameras in order: the first has no frame rate, the second no exposure
    // time, and the third keeps its gain. What is left has to do the regulating.
    for (uint32_t camera = 1; const auto &[has, lacks] : automatics) {
        SCOPED_TRACE(camera);
        ASSERT_EQ(vx_InitCamera(&(handle = camera++), nullptr), 0);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
        ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0);
        AddImage(256, 64);
        double on = 1, unused = 0;
        ASSERT_EQ(vx_SetAutoParameter(handle, has, &on, &unused), 0);
        EXPECT_EQ(vx_SetAutoParameter(handle, lacks, &on, &unused), VX_NOT_SUPPORTED);
        ASSERT_EQ(vx_SetAutoParameter(handle, VX_AUTO_SET_ONCE, &on, &unused), 0);
        // Watched before the capture starts, because the regulation runs once and reports its end
        // once.
        Watch(handle, VX_EVENT_BRIGHTNESS_DONE);
        ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
        EXPECT_EQ(Await(handle, VX_EVENT_BRIGHTNESS_DONE), 0);
        ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
        // Measured after regulating has ended, with a new picture. The middle of the range is 128,
        // and 8 either way is allowed.
        EXPECT_NEAR(Brightness(), 128, 8);
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(ThreadsSdkSensor, RefusesTheSingleGainThatTheCameraLacks)
{
    Plug("GainSelector = AnalogAll, AnalogRed, AnalogBlue\n", 583);
    Open();
    VxSensorInfo info;
    ASSERT_EQ(vx_GetSensorInfo(handle, &info), 0);
    EXPECT_EQ(std::tuple(info.red_gain, info.green_gain, info.blue_gain), std::tuple(1U, 0U, 1U));
    // Green is what this camera can't do. The whole call is refused before the master gain of 20
    // is set, so the query below still finds 0.
    EXPECT_EQ(vx_SetHardwareGain(handle, 20, 30, 40, 50), VX_NOT_SUPPORTED);
    EXPECT_EQ(MasterGain(), 0);
    // A green gain of 0 asks for nothing, and the others are set.
    EXPECT_EQ(vx_SetHardwareGain(handle, 20, 30, 0, 50), 0);
    EXPECT_EQ(MasterGain(), 20);
}

TEST_F(ThreadsSdkSensor, ReportsTheBlackLevelAndMakesTheGammaThatTheCameraDoesnt)
{
    Plug("BlackLevel = fixed 2 0 31.875\nLUTIndex = 0 0 4095\n");
    Open();
    EXPECT_EQ(Set(vx_Blacklevel, VX_BLACK_LEVEL_SET_OFFSET, 100U), 0);
    // The camera keeps its 2, which is 2 x 8 = 16 on the scale of the library. Setting 100 was
    // accepted, but the answer tells what really applies.
    EXPECT_EQ(Get<uint32_t>(vx_Blacklevel, VX_BLACK_LEVEL_GET_OFFSET), 16U);

    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0);
    AddImage(256, 64);
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    const double before = Brightness();
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
    // Set in raw mode and used after the change to grey, so the gamma has to be remembered across
    // colour modes.
    ASSERT_EQ(vx_SetGamma(handle, 220), 0);
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    EXPECT_GT(Brightness(), before * 1.2);
}

TEST_F(ThreadsSdkSensor, ConvertsRawPicturesWhateverTheirFirstColor)
{
    // The last one has its pictures mirrored by the conversion.
    const std::string more = "Board = 0xE1\nSensor = 583\n", white = "Picture = white\nLight = 1 0.6 0.3\n";
    Plug("PixelFormat = BayerGB8\n" + white + "[Camera2]\n" + more + "PixelFormat = BayerGR8\n" + white +
             "[Camera3]\n" + more + "PixelFormat = BayerBG8\nReverseY =\n" + white,
         583);
    for (uint32_t camera = 1; camera <= 3; camera++) {
        SCOPED_TRACE(camera);
        ASSERT_EQ(vx_InitCamera(&(handle = camera), nullptr), 0);
        ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 64, 32), 0);
        ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_LEFT_RIGHT), 0);
        char *raw = nullptr, *colors = nullptr;
        int32_t rawId = 0, colorsId = 0;
        // Gives each picture its own memory and makes that the active one. The raw picture must
        // stay as it is, because it is converted later.
        const auto take = [&](uint32_t colorMode, int bits, char *&memory, int32_t &id) {
            ASSERT_EQ(vx_SetColorMode(handle, colorMode), 0);
            ASSERT_EQ(vx_AllocImageMem(handle, 64, 32, bits, &memory, &id), 0);
            ASSERT_EQ(vx_SetActiveImageMem(handle, memory, id), 0);
            ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        };
        take(VX_CM_SENSOR_RAW8, 8, raw, rawId);
        take(VX_CM_BGR8_PACKED, 24, colors, colorsId);
        // Copied, since the conversion below writes into the same memory.
        const std::string live(colors, size_t{64} * 32 * 3);
        // The light has unequal parts of red, green and blue, so mistaking the first colour would
        // change the result. This makes sure that blue and red do differ.
        EXPECT_NE(live[0], live[2]);
        ASSERT_EQ(vx_SetConvertParam(handle, 0, VX_BAYER_NORMAL, VX_CM_BGR8_PACKED, 100, nullptr), 0);
        ASSERT_EQ(vx_ConvertImage(handle, raw, rawId, &colors, &colorsId), 0);
        // The raw picture converted afterwards must equal the live one in all 64 x 32 x 3 = 6144
        // bytes.
        EXPECT_EQ(std::string(colors, live.size()), live);
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(ThreadsSdkSensor, MakesPlanarPicturesWithAnyConverter)
{
    Plug("", 583);
    Open();
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0);
    ASSERT_EQ(vx_SetBayerConversion(handle, VX_BAYER_NEIGHBORS), 0);
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_RGB8_PLANAR), 0);
    AddImage(256, 64, 24);
    EXPECT_GT(Brightness(), 5);
}

TEST_F(ThreadsSdkSensor, OffersNothingThatTheCameraKeepsAsItIs)
{
    Plug("TriggerMode = fixed Off, On\nTriggerDelay = fixed 0 0 1000 1\nCounterDuration = fixed 1 0 9\n"
         "LineMode = fixed Output, Input\nLineSource = fixed ExposureActive, UserOutput2\n"
         "ExposureTime = fixed 3000 20 1000000 1\n");
    Open();
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_QUERY_SUPPORTED), 0);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetTriggerDelay(handle, 100), VX_NOT_SUPPORTED);
    uint32_t frames = 3;
    // A burst needs CounterDuration, which this camera keeps at 1.
    EXPECT_EQ(vx_Trigger(handle, VX_TRIGGER_SET_BURST, &frames, sizeof frames), VX_NOT_SUPPORTED);
    EXPECT_EQ(Io(VX_IO_SET_LINE, VxLine{1, 0, VX_LINE_OUTPUT, 1, {}}), VX_NOT_SUPPORTED);
    EXPECT_EQ(Get<uint32_t>(vx_Exposure, VX_EXPOSURE_GET_SUPPORTED) & VX_EXPOSURE_SETTABLE, 0U);
    // Refused with the general failure, unlike the calls above. The exposure stays at 3000
    // microseconds.
    EXPECT_EQ(vx_SetExposureTime(handle, 5, nullptr), VX_FAILURE);
    EXPECT_EQ(Exposure(), 3);
}

TEST_F(ThreadsSdkSensor, KeepsTheUseOfEachLine)
{
    Plug("TimerDuration = 0 0 1000000 1\n");
    Open();
    // With 0x10 added the flash goes to Line2. Without it, as in the first test, it is on Line1.
    ASSERT_EQ(Io(VX_IO_SET_FLASH_MODE, uint32_t{VX_FLASH_FREE_RUN_LOW | 0x10}), 0);
    ASSERT_EQ(Io(VX_IO_SET_PWM_LINES, 2U), 0);
    ASSERT_EQ(Io(VX_IO_SET_PWM, VxPwm{250, 0.5}), 0);
    EXPECT_EQ(SourceOf("Line2"), "FlashActive");
    EXPECT_EQ(SourceOf("Line3"), "PWM0");
    EXPECT_EQ(Feature("PWMFrequency"), 250);
    ASSERT_EQ(Io(VX_IO_SET_PWM_LINES, 0U), 0);
    // A line that the PWM leaves gets its own user output back.
    EXPECT_EQ(SourceOf("Line3"), "UserOutput3");

    ASSERT_EQ(Io(VX_IO_SET_PWM_LINES, uint32_t{VX_PWM_ON_FLASH_OUTPUT}), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0);
    AddImage(256, 64, 24);
    Picture(); // with it the flash is set up again
    EXPECT_EQ(SourceOf("Line1"), "PWM0");
    // Read from Line1, which SourceOf has just selected. The flash is active low, but its
    // inversion must not reach the PWM signal.
    EXPECT_FALSE(Feature<bool>("LineInverter"));
    ASSERT_EQ(Io(VX_IO_SET_PWM_LINES, 2U), 0);
    EXPECT_EQ(SourceOf("Line1"), "FlashActive");
    ASSERT_EQ(Io(VX_IO_SET_LINE, VxLine{1, 0, VX_LINE_OUTPUT, 1, {}}), 0);
    EXPECT_EQ(SourceOf("Line2"), "UserOutput2");
    EXPECT_TRUE(Feature<bool>("LineStatus"));

    ASSERT_EQ(Io(VX_IO_SET_FLASH, VxFlashTimes{50, 100}), 0);
    // The timer counts nanoseconds up to 1000000. 100 microseconds are 100000 and fit, 1001 would
    // be 1001000 and are refused.
    EXPECT_NE(Io(VX_IO_SET_FLASH, VxFlashTimes{50, 1001}), 0);
    // The flash on the board has a delay of its own. The timer keeps the 50 and 100 microseconds
    // from before.
    ASSERT_EQ(Io(VX_IO_SET_FLASH_BOARD, VxFlashTimes{60, 200}), 0);
    EXPECT_EQ(std::tuple(Feature("FlashStartDelay"), Feature("TimerDelay"), Feature("TimerDuration")),
              std::tuple(60, 50'000, 100'000));

    uint32_t mode = 1, delay = 7;
    ASSERT_EQ(vx_TriggerDebounce(handle, VX_DEBOUNCE_SET_MODE, &mode, sizeof mode), 0);
    ASSERT_EQ(vx_TriggerDebounce(handle, VX_DEBOUNCE_SET_DELAY, &delay, sizeof delay), 0);
    // Selected anew, because the selector still stands on Line2 from SourceOf. The filter belongs
    // to the input.
    Camera().Select("LineSelector", "Line0");
    EXPECT_EQ(Feature("LineNoiseFilterDuration"), 7);
}

TEST_F(ThreadsSdkSensor, MakesDoWithWhatTheCameraOffers)
{
    Plug("AddedBytes = 1\nBlackLevelAuto = Off, Continuous\nLineNoiseFilterDuration = 1 1 1000\n");
    Open();
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8) | vx_SetImageAOI(handle, 64, 32, 256, 64), 0);
    AddImage(256, 64);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);

    int32_t offset = 10;
    uint32_t automatic = 1;
    ASSERT_EQ(vx_Blacklevel(handle, VX_BLACK_LEVEL_SET_OFFSET, &offset, sizeof offset), 0);
    ASSERT_EQ(vx_Blacklevel(handle, VX_BLACK_LEVEL_SET_MODE, &automatic, sizeof automatic), 0);
    EXPECT_EQ(Feature<std::string>("BlackLevelAuto"), "Continuous");

    for (uint32_t mode : {1, 0})
        EXPECT_EQ(vx_TriggerDebounce(handle, VX_DEBOUNCE_SET_MODE, &mode, sizeof mode), 0) << mode;
    Camera().Select("LineSelector", "Line0");
    // Switching the filter off would need 0, but this camera begins at 1. The smallest value is
    // used instead, and the call succeeds.
    EXPECT_EQ(Feature("LineNoiseFilterDuration"), 1);
}

TEST_F(ThreadsSdkSensor, ReportsWhatItIsMadeOf)
{
    Plug("DeviceFamilyName = DQ--RJ\nDeviceLinkSpeed = 500000000 0 500000000 1\n", 539);
    Open();
    VxRevisionInfo info;
    ASSERT_EQ(vx_GetRevisionInfo(handle, &info), 0);
    EXPECT_EQ(std::tuple(info.sensor_id, info.sensor_code, info.board_code, info.board_class, info.filter,
                         info.connector_board),
              std::tuple(539, 0x01000008U, 0x10000021U, 0xD00, 0x400, 1));
    // The camera gives its speed in bytes per second: 500000000 x 8 bits are 4000 megabits.
    EXPECT_EQ(vx_GetBusSpeed(handle), 4000);
    uint32_t word = 0;
    EXPECT_EQ(vx_PersistentMemory(handle, VX_PERSISTENT_GET_SIZE, &word, sizeof word), 0);
    EXPECT_EQ(word, 512U);
    EXPECT_EQ(vx_PersistentMemory(handle, VX_PERSISTENT_GET_USER_SIZE, &word, sizeof word), 0);
    EXPECT_EQ(word, 0U);
    VxMemorySize userBytes{VX_MEMORY_USER, 1};
    EXPECT_EQ(vx_Memory(handle, VX_MEMORY_GET_SIZE, &userBytes, sizeof userBytes), 0);
    EXPECT_EQ(userBytes.size, 0U);
    EXPECT_EQ(vx_DeviceFeature(handle, VX_FEATURE_GET_MEMORY_MODE, &word, sizeof word), 0);
    EXPECT_EQ(word, 1U);
    VxAutoInfo automatics;
    ASSERT_EQ(vx_GetAutoInfo(handle, &automatics), 0);
    EXPECT_EQ(automatics.module_modes[3], 1U);
    word = 0xCAFE;
    ASSERT_EQ(vx_WriteI2C(handle, 56 << 1, 4, &word, 2), 0);
    // Two bytes were written from address 4 on, FE first and then CA, as the number lies in
    // memory. Address 5 therefore holds CA. The word is cleared in the call, so that the one byte
    // read is its whole value.
    EXPECT_EQ(vx_ReadI2C(handle, 56 << 1, 5, &(word = 0), 1), 0);
    EXPECT_EQ(word, 0xCAU);
}

TEST_F(ThreadsSdkSensor, RefusesWhatTheCameraLacks)
{
    std::string lacks;
    for (const char *name :
         {"UserSetSelector", "TriggerDelay", "LineNoiseFilterDuration", "PWMSelector", "GainSelector",
          "BlackLevelSelector", "ReverseY", "TestPattern", "LUTSelector", "BinningHorizontal",
          "BinningVertical", "DeviceClockFrequency", "AcquisitionFrameRate", "TimerDelay"})
        lacks += name + std::string(" =\n");
    Plug(lacks + "UserOutputSelector = UserOutput0\n", 583);
    Open();
    VxSensorInfo info;
    ASSERT_EQ(vx_GetSensorInfo(handle, &info), 0);
    EXPECT_EQ(std::pair(info.master_gain, info.red_gain), std::pair(0U, 0U));
    uint32_t word = 1;
    // Each call needs a feature removed above, and they must all answer with the same code. The
    // braces make sure that they run in this order.
    for (const int code :
         {Sets(VX_PARAMETERS_SAVE_TO_CAMERA), Sets(VX_PARAMETERS_LOAD_FROM_CAMERA),
          vx_SetTriggerDelay(handle, 100),
          vx_TriggerDebounce(handle, VX_DEBOUNCE_SET_DELAY, &word, sizeof word), Io(VX_IO_SET_PWM_LINES, 1U),
          Io(VX_IO_SET_FLASH_MODE, uint32_t{VX_FLASH_STEADY_HIGH}),
          vx_SetHardwareGain(handle, -1, 20, -1, -1),
          vx_Blacklevel(handle, VX_BLACK_LEVEL_SET_OFFSET, &word, sizeof word)})
        EXPECT_EQ(code, VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetBlCompensation(handle, VX_KEEP, 50, 0), 0); // this old export skips what there is none of
    EXPECT_EQ(vx_SetBlCompensation(handle, VX_BLACK_LEVEL_QUERY_OFFSET, 0, 0), 0);
    EXPECT_EQ(vx_SetFrameRate(handle, 5, nullptr), VX_FAILURE); // this export answers so whatever the reason
    EXPECT_NE(vx_SetBinning(handle, 3), 0);
    // Without sets in the camera there are no defaults to load from it, and a reset must do
    // without them.
    EXPECT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(vx_SetRopEffect(handle, VX_MIRROR_UP_DOWN), 0); // the conversion does it
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0);
    AddImage(256, 64, 24);
    EXPECT_GT(Brightness(), 5);
}

TEST_F(ThreadsSdkSensor, LoadsSetsWithAPackedFormatButNoTestImage)
{
    Plug("PixelFormat = BayerRG10p, BayerRG8\n"
         "[Camera2]\nBoard = 0xE1\nSensor = 582\nPixelFormat = Mono12p, Mono8\n",
         583);
    for (uint32_t camera = 1; camera <= 2; camera++) {
        SCOPED_TRACE(camera);
        ASSERT_EQ(vx_InitCamera(&(handle = camera), nullptr), 0);
        const std::u16string file = std::filesystem::path(folder + "/set").u16string();
        // The camera starts in the packed format that its key lists first, so this and the loads
        // below must cope with it.
        EXPECT_EQ(vx_ResetToDefault(handle), 0);
        ASSERT_EQ(vx_SetSensorTestImage(handle, 1, 0), 0);
        ASSERT_EQ(Sets(VX_PARAMETERS_SAVE_FILE, file.c_str()) | Sets(VX_PARAMETERS_SAVE_TO_CAMERA), 0);
        for (const auto &[load, name] :
             {std::pair(VX_PARAMETERS_LOAD_FILE, file.c_str()), {VX_PARAMETERS_LOAD_FROM_CAMERA, nullptr}}) {
            // Switched on again before each load. It was on when the sets were saved as well, so
            // the Off below comes from the loading itself.
            ASSERT_EQ(vx_SetSensorTestImage(handle, 1, 0), 0);
            EXPECT_NE(Feature<std::string>("TestPattern"), "Off");
            EXPECT_EQ(Sets(load, name), 0);
            EXPECT_EQ(Feature<std::string>("TestPattern"), "Off");
        }
        ASSERT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(ThreadsSdkSensor, ServesEachLineByItself)
{
    Plug("UserOutputSelector = UserOutput1, UserOutput3\n");
    Open();
    const auto direct = [this](uint32_t line) {
        return Io(VX_IO_SET_LINE, VxLine{line, 0, VX_LINE_OUTPUT, 1, {}});
    };
    // UserOutput2 isn't on offer, so Line2 can't be set directly and stays as it was. That must
    // not keep Line3 from working.
    EXPECT_EQ(direct(1), VX_NOT_SUPPORTED);
    EXPECT_EQ(SourceOf("Line2"), "Off");
    EXPECT_EQ(direct(2), 0);
    EXPECT_EQ(SourceOf("Line3"), "UserOutput3");
    EXPECT_TRUE(Feature<bool>("LineStatus"));
}

TEST_F(ThreadsSdkSensor, TakesSettingsRightAfterAPicture)
{
    Plug("Width = 320 16 320 4\nHeight = 64 4 64 2\nPace = free\nTriggerMode = locked Off, On\n", 19);
    Open();
    AddImage(752, 480, 24);
    const std::u16string file = std::filesystem::path(folder + "/set").u16string();
    ASSERT_EQ(Sets(VX_PARAMETERS_SAVE_FILE, file.c_str()), 0);
    // Every setting follows directly on a picture, to meet the moment in which the camera hasn't
    // stopped yet. That depends on timing, hence the many rounds.
    for (int i = 0; i < 200; i++) { // the camera may still be stopping
        ASSERT_EQ(vx_SetExposureTime(handle, 3, nullptr), 0);
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        ASSERT_EQ(Exposure(), 10);
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        ASSERT_EQ(Sets(VX_PARAMETERS_LOAD_FILE, file.c_str()), 0);
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), 0);
        // No signal is plugged in, so this capture waits until it is stopped below, and the
        // trigger mode can be read meanwhile.
        ASSERT_EQ(vx_FreezeVideo(handle, VX_DONT_WAIT), 0);
        ASSERT_EQ(Feature<std::string>("TriggerMode"), "On");
        ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
        ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
    }
}

TEST_F(ThreadsSdkSensor, StopsACameraThatDoesntKnowSingleFrames)
{
    Plug("AcquisitionMode = fixed Continuous\n");
    Open();
    AddImage(1448, 1086, 24);
    // This camera doesn't end by itself after one frame. The library has to stop it once the
    // picture is there.
    Picture();
    EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0); // possible only when the camera has stopped
}

TEST_F(ThreadsSdkSensor, LoadsTheDefaultsAgainWhenTheyFailAtOpening)
{
    Plug("");
    FailSdkCall("CommandNode_Execute", 1);
    Open();
    // Tells that the failure was used, so opening did meet it and tried again. Without this check
    // the test would also pass if the failing call were never made.
    EXPECT_TRUE(FailSdkCall("", 0));
}

// One camera for each feature that is missing, one for each that can't be written, and one that has the
// least.
class SdkFeatures : public ThreadsSdkSensor, public testing::WithParamInterface<int> {
protected:
    // The settings of one camera and what is expected of it: whether it opens, and whether
    // pictures come.
    struct Case {
        std::string keys;
        bool opens = true, captures = true;
    };
    // Opens a complete camera to get the names of its features, and makes two cases of each: one
    // that can't be written and one that is missing. The first case starts empty and collects
    // every feature whose absence hinders neither opening nor pictures, so it becomes the camera
    // with the least.
    std::vector<Case> Cases()
    {
        static constexpr std::string_view ofPictures[] = {"OffsetX", "OffsetY", "Width", "Height",
                                                          "PixelFormat"};
        Plug("", GetParam());
        std::ofstream(folder + "/settings.ini") << "[Parameters]\nTargetMemUsage_MB = 0\n"; // opens faster
        Open();
        std::vector<Case> cases{{}};
        for (const std::string &name : SdkFeatureNames(Camera().NodeMap())) {
            if (name == "DeviceVendorName") continue; // by which the library knows that the camera is its own
            const bool opens = !std::ranges::count(ofPictures, name), captures = name != "AcquisitionStart";
            cases.push_back({name + " = fixed\n", true, captures});
            cases.push_back({name + " =\n", opens, captures});
            // The last case added is the one with the missing feature, so the order of the two
            // calls above matters.
            if (opens && captures) cases.front().keys += cases.back().keys;
        }
        EXPECT_EQ(vx_ExitCamera(handle), 0);
        return cases;
    }
    // Expects the handle to name the camera already. Whatever is missing, changing the colour mode
    // and resetting must work. Where pictures are possible they must come before and after the
    // reset.
    void Use(const Case &its)
    {
        ASSERT_EQ(vx_InitCamera(&handle, nullptr) == 0, its.opens) << its.keys;
        if (!its.opens) return;
        AddImage(752, 480, 24);
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT) == 0, its.captures) << its.keys;
        const std::vector results{vx_SetColorMode(handle, VX_CM_MONO8), vx_ResetToDefault(handle),
                                  vx_SetColorMode(handle, VX_CM_MONO8)};
        EXPECT_EQ(results, std::vector(3, 0)) << its.keys;
        if (its.captures) {
            const std::vector pictures{vx_FreezeVideo(handle, VX_WAIT), vx_CaptureVideo(handle, VX_WAIT)};
            EXPECT_EQ(pictures, std::vector(2, 0)) << its.keys;
        }
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
};
INSTANTIATE_TEST_SUITE_P(, SdkFeatures, testing::Values(18, 19)); // without colours, and with them

TEST_P(SdkFeatures, MayBeMissingOrKeptByTheCamera)
{
    constexpr size_t max = 47;                   // then the device ids end
    // Asks with a count of 0, so the list needs no room and the call returns just the number of
    // cameras. It overwrites the count, which is why each round sets it back. There is no time
    // limit.
    const auto awaitCameras = [](size_t count) { // the SDK closes, and lists all, when they are ready for it
        for (VxCameraList list{};; list.count = 0) {
            ASSERT_EQ(vx_GetCameraList(&list), 0);
            if (list.count == count) return;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    };
    const std::vector<Case> cases = Cases();
    // Takes the cases in portions of up to 47, since each camera needs its own device id. A
    // hundred cases would run as 47, 47 and 6.
    for (size_t first = 0; first < cases.size(); first += max) {
        const std::span some(&cases[first], std::min(max, cases.size() - first));
        Configure(VX_CONFIGURATION_SET_TALVO_ONCE, 0);
        // The old cameras must be gone before the file is replaced, or the next portion could
        // still meet them.
        awaitCameras(0);
        std::ofstream file(folder + "/simulation.ini");
        for (size_t i = 0; i < some.size(); i++)
            file << "[Camera" << i + 1
                 << "]\nBoard = 0xE1\nPace = free\nPicture = flat:9\nSensor = " << GetParam() << "\n"
                 << some[i].keys;
        // Closed before the cameras are switched on again, so that the whole text is in the file
        // when it is read.
        file.close();
        Configure(VX_CONFIGURATION_SET_TALVO_ONCE, 1);
        awaitCameras(some.size());
        for (size_t i = 0; i < some.size(); i++) {
            // The ids begin again at 2001 for every portion and follow the sections, so the camera
            // of section i + 1 has 2001 + i. The flag makes the number count as a device id.
            handle = (2001 + static_cast<uint32_t>(i)) | VX_BY_DEVICE_ID;
            Use(some[i]);
        }
    }
}

} // namespace
