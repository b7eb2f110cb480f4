// The OV5640 as applications see it: its formats and times, what its pictures show, its automatics and focus.
#include "modulecamera.h"

namespace {

// The focus fixture below derives from this one too, so plain and parameterised tests open the
// same kind of camera.
struct Ov5640 : ModuleCamera {
    Ov5640() : ModuleCamera(119) {}
};

// An area has to match one of the camera's formats. 1280 x 800 matches none, and a start at 8
// instead of 0 is refused with the same code.
TEST_F(Ov5640, AreasAreItsFormats)
{
    Open();
    // Nothing has been chosen yet, so this is the format the camera opens with. The focus fixture
    // also just calls Open and allocates 1280 x 720 for it.
    EXPECT_EQ(Get<VxRect>(vx_AOI, VX_AOI_GET).height, 720);
    EXPECT_EQ(Get(vx_ImageFormat, VX_IMAGE_FORMAT_HAS_ARBITRARY_AREA), 0);
    EXPECT_EQ(Get(vx_ImageFormat, VX_IMAGE_FORMAT_GET_COUNT), 10);
    EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 1280, 800), CodeFor(error::invalidImageSize));
    EXPECT_EQ(vx_SetImageAOI(handle, 8, 0, 640, 480), CodeFor(error::invalidImageSize));
    EXPECT_NE(vx_SetPixelClock(handle, 20), 0);
    EXPECT_EQ(vx_SetTriggerDelay(handle, 100), CodeFor(error::notSupported));
    EXPECT_EQ(Set(vx_HotPixel, VX_HOTPIXEL_GET_MODE_SUPPORTED, 0), CodeFor(error::notSupportedByCamera));

    // In each case fps is the highest rate that format, converter and clock reach together, and
    // zoom is the upper end of the zoom range.
    const struct {
        int format;
        uint32_t converter, clock;
        double fps, zoom;
    } cases[] = {
        {9, VX_CONVERTER_JPEG, 30, 15, 2.025},  {4, VX_CONVERTER_JPEG, 9, 3.73, 1},
        {31, VX_CONVERTER_JPEG, 18, 30, 2.025}, {13, VX_CONVERTER_JPEG, 35, 15, 4.05},
        {32, VX_CONVERTER_MONO, 9, 8.35, 1},    {6, VX_CONVERTER_MONO, 30, 2.9, 1},
    };
    for (const auto &[format, converter, clock, fps, zoom] : cases) {
        SCOPED_TRACE(format);
        // Converter, format and clock are set before anything is read, so that the rate and the
        // zoom range belong to the whole combination.
        ASSERT_EQ(vx_SetColorConverter(handle, VX_CM_BGR8_PACKED, converter), 0);
        ASSERT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, format), 0);
        ASSERT_EQ(vx_SetPixelClock(handle, clock), 0);
        double reached = 0;
        // 100 is more than any rate in the table, so what comes back is the camera's limit and not
        // the wish.
        ASSERT_EQ(vx_SetFrameRate(handle, 100, &reached), 0);
        EXPECT_NEAR(reached, fps, 0.03);
        EXPECT_DOUBLE_EQ((Get<std::array<double, 3>>(vx_Zoom, VX_ZOOM_GET_RANGE)[1]), zoom);
        // A step past the limit is refused and must leave the zoom at 1. As each case ends at its
        // own limit, the reading of 1 also shows that, say, the 2.025 of the first case doesn't
        // carry over into the second.
        EXPECT_EQ(Set(vx_Zoom, VX_ZOOM_SET, zoom + 0.01), VX_INVALID_PARAMETER);
        EXPECT_EQ(Get<double>(vx_Zoom, VX_ZOOM_GET), 1);
        EXPECT_EQ(Set(vx_Zoom, VX_ZOOM_SET, zoom), 0);
    }
}

TEST_F(Ov5640, JpegAndUncompressedFramesShowTheSameScene)
{
    OpenAndKeepPicture(9);
    // Two black pictures would agree as well, so the scene must be bright enough for the
    // comparison to mean something.
    EXPECT_GT(MeanOf(1), 60);
    ASSERT_EQ(vx_SetColorConverter(handle, VX_CM_BGR8_PACKED, VX_CONVERTER_MONO), 0);
    Take();
    const auto off = [&](int x, int y, int color) { return At(x, y)[color] - Kept(x, y, color); };
    // The weights for blue, green and red add up to 256, so a pixel that is off by 10 in all three
    // channels is off by 10 here: (290 + 1500 + 770) / 256.
    const auto lumaOff = [&](int x, int y) {
        return (29 * off(x, y, 0) + 150 * off(x, y, 1) + 77 * off(x, y, 2)) / 256;
    };
    EXPECT_LT(Mean([&](int x, int y) { return std::abs(lumaOff(x, y)); }), 1);
    for (const int color : {0, 2}) // in a JPEG frame two lines share their colours
        EXPECT_LT(Mean([&](int x, int y) { return std::abs(off(x, y, color)); }), 8);

    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_JPEG), 0);
    // The memory now holds a JPEG stream, and the position of its end marker FF D9 serves as its
    // length. Compressed data can't contain that pair, since an FF in it is followed by a zero
    // byte. The view gets an explicit size because the stream has zero bytes.
    const auto bytesAt = [&](int level) {
        EXPECT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_JPEG_QUALITY, level), 0);
        Take();
        return std::string_view(pixels, kept.size()).find("\xFF\xD9");
    };
    const size_t min = bytesAt(1);
    EXPECT_GT(bytesAt(9), min * 3 / 2);
    EXPECT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_JPEG_QUALITY, 10), VX_INVALID_PARAMETER);
}

// The effects are compared with the one picture kept at the start, so a setting has to be undone
// or replaced before the next is tried.
TEST_F(Ov5640, PictureFollowsItsSettings)
{
    OpenAndKeepPicture();
    // Grey pixels have equal blue and red and count as 0, so the mean falls as the colours fade.
    const auto colorful = [&] {
        return Mean([&](int x, int y) { return std::abs(At(x, y)[0] - At(x, y)[2]); });
    };
    const auto edges = [&] {
        return Mean([&](int x, int y) { return std::abs(At(x, y)[1] - At(x + 1, y)[1]); });
    };
    const double plainColors = colorful(), plainEdges = edges();

    // Both can change in one picture because they are measured apart: edges looks at green alone,
    // colorful at blue against red.
    ASSERT_EQ(Set(vx_Sharpness, VX_LEVEL_SET, 8), 0);
    ASSERT_EQ(Set(vx_Saturation, VX_LEVEL_SET, -100), 0);
    Take();
    EXPECT_GT(edges(), plainEdges * 1.2);
    EXPECT_LT(colorful(), plainColors / 10);
    EXPECT_EQ(Set(vx_Sharpness, VX_LEVEL_SET, 9), VX_INVALID_PARAMETER);
    ASSERT_EQ(Set(vx_Sharpness, VX_LEVEL_SET, 0), 0);
    ASSERT_EQ(Set(vx_Saturation, VX_LEVEL_SET, 0), 0);

    ASSERT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_EFFECT, VX_EFFECT_NEGATIVE), 0);
    EXPECT_LT(Differs([&](int x, int y) { return 255 - Kept(x, y); }), 3);
    ASSERT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_EFFECT, VX_EFFECT_NONE), 0);
    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_LEFT_RIGHT), 0);
    EXPECT_LT(Differs([&](int x, int y) { return Kept(width - 1 - x, y); }), 3);
    // This replaces the left-right mirroring instead of adding to it: the expected picture is
    // turned in y alone.
    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_UP_DOWN), 0);
    EXPECT_LT(Differs([&](int x, int y) { return Kept(x, height - 1 - y); }), 3);
    ASSERT_EQ(vx_SetRopEffect(handle, 0), 0);
    ASSERT_EQ(Set(vx_Zoom, VX_ZOOM_SET, 2.0), 0);
    // Zoom 2 spreads the middle half over the picture. With a width of 320, column 0 comes from 80
    // and column 319 from 80 + 159 = 239. Neighbouring columns share a source, so the limit is
    // wider than for the mirrored pictures.
    EXPECT_LT(Differs([&](int x, int y) { return Kept(width / 4 + x / 2, height / 4 + y / 2); }), 10);
}

TEST_F(Ov5640, WhatItsAutomaticsReachStays)
{
    OpenForPictures("Light=0.6 0.5 0.3\n");
    Take();
    const double dark = MeanOf(1);
    Take(6);
    const Color reached{int(MeanOf(0)), int(MeanOf(1)), int(MeanOf(2))};
    // The automatics must have brightened the picture by more than a fifth; otherwise finding it
    // unchanged later would prove nothing.
    EXPECT_GT(reached[1], dark * 1.2);
    // While the automatic white balance runs, its offsets can't be set by hand. The same call
    // succeeds further down, once the automatic is off.
    EXPECT_EQ(Auto(VX_AUTO_SET_WHITE_BALANCE_OFFSETS, 79, 63), CodeFor(error::accessDenied));
    ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, 0), 0);
    ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_WHITE_BALANCE, 0), 0);
    EXPECT_GT(vx_SetHardwareGain(handle, VX_GAIN_QUERY, -1, -1, -1), 0);
    Take();
    for (const int color : {0, 1, 2}) EXPECT_NEAR(MeanOf(color), reached[color], 8);

    ASSERT_EQ(Auto(VX_AUTO_SET_WHITE_BALANCE_OFFSETS, 200, 0), 0);
    double red = 0, blue = 0;
    ASSERT_EQ(vx_SetAutoParameter(handle, VX_AUTO_GET_WHITE_BALANCE_OFFSETS, &red, &blue), 0);
    // Values out of range are accepted but limited: red comes down from 200 to 121, blue goes up
    // from 0 to 34.
    EXPECT_EQ(std::pair(red, blue), std::pair(121.0, 34.0));
    Take();
    EXPECT_GT(MeanOf(2), reached[2] + 10);
    EXPECT_LT(MeanOf(0), reached[0] / 2);
}

TEST_F(Ov5640, TakesPresetsAndFilesOfRegisters)
{
    // In a flat picture the mean is the value of the pixels, so what a register does to it can be
    // read off directly.
    OpenForPictures("Picture=flat:40\n");
    EXPECT_EQ(Set(vx_ColorTemperature, VX_COLOR_TEMPERATURE_SET_PRESET, 8), 0);
    EXPECT_EQ(Set(vx_ColorTemperature, VX_COLOR_TEMPERATURE_SET_PRESET, 3), VX_FAILURE);
    // The refused preset 3 leaves the earlier 8 in force.
    EXPECT_EQ(Get(vx_ColorTemperature, VX_COLOR_TEMPERATURE_GET_PRESET), 8);
    EXPECT_EQ(Set(vx_ColorTemperature, VX_COLOR_TEMPERATURE_SET, 5000), VX_NOT_SUPPORTED);

    const std::filesystem::path path = folder + "/registers";
    const auto load = [&] {
        return vx_ColorTemperature(handle, VX_COLOR_TEMPERATURE_SET_PRESET_BY_NAME, path.u16string().data(),
                                   0);
    };
    EXPECT_EQ(load(), CodeFor(error::cannotOpenFile));
    // Refused are an empty file, a leading space, a third value, a value that is no number, and a
    // good line followed by one that isn't accepted.
    for (const char *refused : {"", " REG= 0x5580, 0x42", "REG= 0x5580, 0x42, 1", "REG= 0x5580, x",
                                "REG= 0x5580, 0x42\nREG= 0x300A, 0x01"}) {
        std::ofstream(path) << refused;
        EXPECT_EQ(load(), VX_FAILURE) << refused;
    }
    Take();
    // The last text began with a well-formed line, yet the picture is unchanged: one refused line
    // keeps the whole file from taking effect.
    EXPECT_NEAR(MeanOf(1), 40, 2);
    // Comment lines and CRLF line ends are accepted. The value 0x142 has the low byte 0x42 that
    // the refused texts used.
    std::ofstream(path) << "; negative\r\nREG= 0x5580, 0x142\r\n";
    EXPECT_EQ(load(), 0);
    // Changing another setting afterwards must not undo what the file wrote: the mean stays at 255
    // - 40 = 215.
    EXPECT_EQ(Set(vx_Sharpness, VX_LEVEL_SET, 1), 0);
    Take();
    EXPECT_NEAR(MeanOf(1), 215, 2);
}

TEST_F(Ov5640, ParameterSetsKeepItsSettings)
{
    OpenForPictures();
    ASSERT_EQ(Set(vx_Zoom, VX_ZOOM_SET, 1.5), 0);
    ASSERT_EQ(Set(vx_Saturation, VX_LEVEL_SET, -30), 0);
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_WINDOW, VxRect{10, 20, 30, 40}), 0);
    EXPECT_EQ(Set(vx_Focus, VX_FOCUS_SET_WINDOW, VxRect{250, 0, 10, 10}), VX_INVALID_PARAMETER);
    // This automatic runs from opening on, so having it off is something the parameter set must
    // carry.
    ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_WHITE_BALANCE, 0), 0);
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    // This is a copy, so the resets below can't change it.
    const auto before = camera->Sensor().GetSettings();
    std::u16string path = std::filesystem::path(folder + "/set.ini").u16string();
    // The second round saves what the first one loaded, so a setting lost by the file would be
    // missing there too.
    for (const auto &[save, load] : {std::pair(VX_PARAMETERS_SAVE_FILE, VX_PARAMETERS_LOAD_FILE),
                                     {VX_PARAMETERS_SAVE_TO_CAMERA, VX_PARAMETERS_LOAD_FROM_CAMERA}}) {
        SCOPED_TRACE(save);
        ASSERT_EQ(vx_ParameterSet(handle, save, path.data(), 0), 0);
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_CONTINUOUS), 1);
        ASSERT_EQ(vx_ParameterSet(handle, load, path.data(), 0), 0);
        const auto after = camera->Sensor().GetSettings();
        EXPECT_TRUE(after.module == before.module);
        EXPECT_TRUE(after.automatics == before.automatics && after.area == before.area &&
                    after.binning == before.binning);
    }
}

// The parameter is the lens position to start from and the colour mode. StartAt takes it as an
// argument instead of calling GetParam, so that tests without a parameter can use this fixture
// too.
class Ov5640Focus : public Ov5640, public testing::WithParamInterface<std::tuple<int, int>> {
protected:
    void StartAt(const ParamType &start)
    {
        const auto [place, colorMode] = start;
        Open(); // OpenForPictures has the smallest format, where a step beside the sharp place hardly blurs
        ASSERT_EQ(vx_AllocImageMem(handle, 1280, 720, 24, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
        ASSERT_EQ(vx_SetColorMode(handle, colorMode), 0);
        // With the automatic off, brightness doesn't shift while the lens moves.
        ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, 0), 0);
        ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, place), 0);
        // Watching begins before the capture, so that no early event is missed.
        for (const uint32_t event : {VX_EVENT_FOCUS_ENDED, VX_EVENT_IMAGE_READY}) Watch(handle, event);
        ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    }
};

TEST_P(Ov5640Focus, SingleSearchEndsAtTheSharpPlace)
{
    StartAt(GetParam());
    ASSERT_EQ(vx_Focus(handle, VX_FOCUS_START_ONCE, nullptr, 0), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED), 0);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_STATE), VX_FOCUS_FOUND);
    EXPECT_NEAR(Get(vx_Focus, VX_FOCUS_GET_POSITION), 180, 4);
}

TEST_P(Ov5640Focus, ContinuousFocusComesToRestThere)
{
    StartAt(GetParam());
    ASSERT_EQ(vx_Focus(handle, VX_FOCUS_START_CONTINUOUS, nullptr, 0), 0);
    // Continuous focus is at rest after 20 pictures in a row in the found state. Any other state
    // starts the count again, even after 19.
    for (int frame = 0, atRest = 0; atRest < 20; frame++) {
        ASSERT_LT(frame, 1000); // some 50 steps, and a busy machine skips pictures
        ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
        atRest = Get(vx_Focus, VX_FOCUS_GET_STATE) == VX_FOCUS_FOUND ? atRest + 1 : 0;
    }
    EXPECT_NEAR(Get(vx_Focus, VX_FOCUS_GET_POSITION), 180, 2);
}

// Two places times two colour modes give four runs per test. The sharp place at 180 lies between
// the starts, so it is approached from both sides.
INSTANTIATE_TEST_SUITE_P(, Ov5640Focus,
                         testing::Combine(testing::Values(112, 240),
                                          testing::Values(VX_CM_BGR8_PACKED, VX_CM_JPEG)));

// These tests don't ask where a search ends: under the thread sanitizer pictures come later than it waits.
using ThreadsOv5640 = Ov5640Focus;

// TEST_F works on the parameterised fixture because GetParam isn't called here.
TEST_F(ThreadsOv5640, ASearchThatIsStoppedGoesBack)
{
    StartAt({112, VX_CM_BGR8_PACKED});
    // The search is stopped at once, then after three pictures. The second one starts from 112
    // again because the first has gone back there.
    for (int frames : {0, 3}) {
        ASSERT_EQ(vx_Focus(handle, VX_FOCUS_START_ONCE, nullptr, 0), 0);
        while (frames--) ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
        ASSERT_EQ(vx_Focus(handle, VX_FOCUS_STOP, nullptr, 0), 0);
        // A stopped search reports its end as well. The position is read after that, when the lens
        // is back.
        ASSERT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED), 0);
        EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_POSITION), 112);
    }
}

} // namespace
