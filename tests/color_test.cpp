// How applications choose the colours of live pictures and convert stored raw images.
#include "api/call.h"
#include "simulatedcameras.h"
#include <algorithm>
#include <set>

namespace {

// Opens simulated cameras described by the keys of a settings section and closes the one in handle
// at the end, also after a failed assertion.
class Color : public SimulatedCameras {
protected:
    void Open(const std::string &camera)
    {
        Connect("[Camera1]\n" + camera);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    ~Color() override { vx_ExitCamera(handle); }

    struct Memory {
        char *pixels = nullptr;
        int32_t id = 0;
        uint8_t At(int byte) const { return static_cast<uint8_t>(pixels[byte]); }
    };
    Memory Allocate(int width, int height, int bits)
    {
        // The check is an EXPECT because an ASSERT can't leave a function that returns a value.
        Memory memory;
        EXPECT_EQ(vx_AllocImageMem(handle, width, height, bits, &memory.pixels, &memory.id), 0);
        return memory;
    }
};

// A sensor may send what a colour mode is made of, and still the mode can't be made. Numbers are VX_CM_...
TEST_F(Color, TakesExactlyTheColorModesThatGivePictures)
{
    // Each case pairs a camera's settings with the complete set of modes it must accept. The last
    // two differ only in the first colours of the raw picture, and that alone decides whether some
    // modes can be made.
    const std::pair<const char *, std::set<uint32_t>> cases[] = {
        {"Sensor=18\n", {0,  1,  2,  3,  6,  11, 12, 13,  14,  23,  25,  26,  27,
                         28, 29, 30, 31, 33, 34, 35, 128, 129, 158, 159, 163, VX_CM_RGB8_PLANAR}},
        {"Sensor=76\n", {0, 1, 13, 23, 128, 129, VX_CM_RGB8_PLANAR}},
        {"Sensor=522\n", {0, 1, 2, 3, 6, 11, 13, 23, 32, 128, 129, VX_CM_RGB8_PLANAR}},
        {"Board=0xE1\nSensor=582\nPixelFormat=BayerGB8\n", {0, 1, 6, 11, 13, 14, 128, 129}},
        {"Board=0xE1\nSensor=582\nPixelFormat=BayerRG8\n",
         {0, 1, 2, 3, 6, 11, 12, 13, 14, 23, 128, 129, VX_CM_RGB8_PLANAR}},
    };
    std::string cameras;
    for (int number = 1; const auto &[keys, modes] : cases)
        cameras += "[Camera" + std::to_string(number++) + "]\nPicture=flat:100\n" + keys;
    Connect(cameras);
    uint32_t once = 1;
    ASSERT_EQ(vx_Configuration(VX_CONFIGURATION_SET_TALVO_ONCE, &once, sizeof once), 0);
    std::vector<uint32_t> opened;
    for (const auto &[keys, modes] : cases) {
        // The earlier camera stays open while handle goes back to 0, so the next call must open
        // another one. The last camera remains in handle and is closed by the destructor.
        opened.push_back(std::exchange(handle, 0));
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        SCOPED_TRACE(keys);
        int area[4];
        ASSERT_EQ(vx_AOI(handle, VX_AOI_GET, area, sizeof area), 0);
        std::set<uint32_t> taken;
        // Tries all the modes that the library knows. Accepting one isn't enough: a picture must
        // arrive in it as well, in a memory of exactly the area's size.
        for (const formats::ColorMode &mode : formats::ColorModes()) {
            if (vx_SetColorMode(handle, mode.number) != 0) continue;
            taken.insert(mode.number);
            const Memory memory = Allocate(area[2], area[3], 8 * mode.layout.Bytes());
            ASSERT_EQ(vx_SetActiveImageMem(handle, memory.pixels, memory.id), 0);
            EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0) << mode.number;
            EXPECT_EQ(vx_FreeImageMem(handle, memory.pixels, memory.id), 0);
        }
        // Comparing whole sets catches a mode accepted wrongly as well as one that is missing.
        EXPECT_EQ(taken, modes);
    }
    for (const uint32_t other : opened) vx_ExitCamera(other);
}

TEST_F(Color, InterpolatesByNeighboursWhereverThatIsPossible)
{
    Open("");
    // The packed modes with 8 bits a colour can be interpolated by neighbours. The deeper and the
    // planar modes below can't.
    for (const int mode : {VX_CM_BGRA8_PACKED, VX_CM_RGB8_PACKED, VX_CM_RGBA8_PACKED, VX_CM_BGR8_PACKED}) {
        ASSERT_EQ(vx_SetColorMode(handle, mode), 0);
        EXPECT_EQ(vx_SetBayerConversion(handle, VX_BAYER_NEIGHBORS), 0) << mode;
        EXPECT_EQ(vx_SetBayerConversion(handle, VX_QUERY), VX_BAYER_NEIGHBORS) << mode;
    }
    for (const int mode : {VX_CM_BGR12_UNPACKED, VX_CM_BGR10_PACKED, VX_CM_RGB8_PLANAR}) {
        ASSERT_EQ(vx_SetColorMode(handle, mode), 0);
        EXPECT_EQ(vx_SetBayerConversion(handle, VX_BAYER_BEST), 0) << mode;
        EXPECT_EQ(vx_SetBayerConversion(handle, VX_BAYER_NEIGHBORS), VX_NOT_SUPPORTED) << mode;
        // The refused request must leave the earlier choice in force.
        EXPECT_EQ(vx_SetBayerConversion(handle, VX_QUERY), VX_BAYER_BEST) << mode;
    }
}

TEST_F(Color, TakesOnlyColorModesThatItCanDeliver)
{
    Open("");
    // The flag for packed transfer is accepted but isn't part of the mode that the query returns.
    EXPECT_EQ(vx_SetColorMode(handle, VX_CM_MONO8 | VX_CM_PACKED_TRANSFER), 0);
    for (const int mode : {7, int{VX_CM_JPEG}})
        EXPECT_EQ(vx_SetColorMode(handle, mode), 1000 + error::invalidColorFormat) << mode;
    // Neither refusal may replace the mode set before them.
    EXPECT_EQ(vx_SetColorMode(handle, VX_QUERY), VX_CM_MONO8);
}

TEST_F(Color, KeepsAnOwnMatrixForLater)
{
    Open("");
    double own[9] = {2, -1, 0, 0, 1, 0, 0, 0, 1}, inForce[9];
    ASSERT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_1, nullptr), 0);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_ALTERNATIVE, nullptr),
              1000 + error::noFilter);
    // Without a mode beside it the flag only stores the matrix: the correction in force stays
    // number 1 until the user's is chosen.
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_WITH_MATRIX, own), 0);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_QUERY, nullptr), VX_COLOR_CORRECTION_1);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_USER, nullptr), 0);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_QUERY_MATRIX, inForce), 0);
    EXPECT_TRUE(std::ranges::equal(own, inForce));

    // A row of three 43s would multiply white by 129, and three -42s multiply it by -126. The
    // first is refused and the second just fits.
    std::ranges::fill(own, 43); // white would overflow the sums of the conversion
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_USER | VX_COLOR_CORRECTION_WITH_MATRIX, own),
              VX_INVALID_PARAMETER);
    std::ranges::fill(own, -42);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_USER | VX_COLOR_CORRECTION_WITH_MATRIX, own),
              0);
}

TEST_F(Color, ChoosesConverters)
{
    Open("");
    // Outputs the caller doesn't need may be null, as the later queries show.
    uint32_t current, standard, supported;
    ASSERT_EQ(vx_GetColorConverter(handle, VX_CM_BGR8_PACKED, &current, &standard, &supported), 0);
    EXPECT_EQ(current, VX_CONVERTER_NORMAL);
    for (const uint32_t converter : {VX_CONVERTER_NORMAL, VX_CONVERTER_BEST, VX_CONVERTER_NEIGHBORS})
        EXPECT_TRUE(supported & converter) << converter;
    EXPECT_EQ(vx_SetColorConverter(handle, VX_CM_BGR8_PACKED, VX_CONVERTER_MONO), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetColorConverter(handle, VX_CM_BGR8_PACKED, VX_CONVERTER_BEST), 0);
    // Both pairs of functions work on the same choice, so a converter set through one is seen
    // through the other, in both directions.
    EXPECT_EQ(vx_SetBayerConversion(handle, VX_QUERY), VX_BAYER_BEST);
    EXPECT_EQ(vx_SetBayerConversion(handle, VX_BAYER_NORMAL), 0);
    EXPECT_EQ(vx_GetColorConverter(handle, VX_CM_BGR8_PACKED, &current, nullptr, nullptr), 0);
    EXPECT_EQ(current, VX_CONVERTER_NORMAL);
    EXPECT_EQ(vx_GetColorConverter(handle, 5, &current, nullptr, nullptr), 1000 + error::invalidColorFormat);
}

// The scene's chart shows whether the correction suits what the sensor's filters let through.
TEST_F(Color, OpensWithTheCorrectionThatItsSensorRecommends)
{
    struct {
        int sensor, width, height, mode;
    } const cases[] = {{19, 752, 480, VX_COLOR_CORRECTION_3},
                       {21, 1280, 1024, VX_COLOR_CORRECTION_1},
                       {75, 768, 576, VX_COLOR_CORRECTION_OFF}, // it has none
                       {137, 640, 480, VX_COLOR_CORRECTION_3}};
    // The columns are the blue, the green and the red patch, with the colours in the byte order of
    // the picture: blue, green, red.
    constexpr int grey = 122, colors[3][3] = {{150, 61, 56}, {73, 148, 70}, {60, 54, 175}}; // of its patches
    std::string cameras;
    for (const auto &of : cases)
        cameras += "[Camera" + std::to_string(of.sensor) + "]\nSensor=" + std::to_string(of.sensor) + "\n";
    Connect(cameras);
    uint32_t camera = 0; // its id
    for (const auto &[sensor, width, height, mode] : cases) {
        SCOPED_TRACE(sensor);
        // Opens by id, so that the sensor matches its row: the sections were written in the order
        // of the table.
        handle = ++camera;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_QUERY_DEFAULT, nullptr), mode);
        const Memory picture = Allocate(width, height, 24);
        ASSERT_EQ(vx_SetActiveImageMem(handle, picture.pixels, picture.id), 0);
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        // Patches are 0.09 of the height apart, both ways, on a chart centred on the width. In a
        // picture of 640 x 480, column 0 of row 2 is at x = 320 - 240 = 80 and y = 0.33 * 480 =
        // 158.
        const auto patch = [&](int column, int row, int color) {
            const double x = width / 2 + (0.09 * column - 0.5) * height, y = (0.09 * row + 0.15) * height;
            return picture.At(3 * (int(y) * width + int(x)) + color);
        };
        for (int column = 0; column < 3; column++)
            for (int color = 0; color < 3; color++)
                EXPECT_NEAR(patch(column, 2, color) * grey / double(patch(3, 3, color)),
                            colors[column][color], 20);
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(Color, CorrectsNeitherGreyNorColorsThatBinningHasMixed)
{
    Open("Picture=flat:200\n");
    const Memory picture = Allocate(752, 480, 24);
    ASSERT_EQ(vx_SetActiveImageMem(handle, picture.pixels, picture.id), 0);
    ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    // One line is enough for a flat scene. Its 2256 samples cover the three colours of 752 pixels.
    for (int sample = 0; sample < 3 * 752; sample++) ASSERT_NEAR(picture.At(sample), 200, 1) << sample;

    // Returning to 0 at the end shows that the correction comes back after binning.
    for (const int binning : {0, int{VX_VERTICAL_2}, 0}) {
        double matrix[9];
        ASSERT_EQ(vx_SetBinning(handle, binning), 0);
        ASSERT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_QUERY_MATRIX, matrix), 0);
        // An entry off the diagonal mixes colours, so it must be 0 exactly while binning is on.
        // The chosen mode is still reported and only its effect is suspended.
        EXPECT_EQ(matrix[1] == 0, binning != 0);
        EXPECT_EQ(vx_SetColorCorrection(handle, VX_QUERY, nullptr), VX_COLOR_CORRECTION_3);
    }
}

TEST_F(Color, CorrectsColors)
{
    Open("");
    // The first element doubles as the factor of one half. The array is reused below to receive
    // the matrix.
    double data[9] = {0.5};
    const int all =
        VX_COLOR_CORRECTION_1 | VX_COLOR_CORRECTION_2 | VX_COLOR_CORRECTION_3 | VX_COLOR_CORRECTION_USER;
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_QUERY_SUPPORTED, nullptr) & all, all);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_1 | VX_COLOR_CORRECTION_WITH_FACTOR, data),
              0);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_QUERY, nullptr),
              VX_COLOR_CORRECTION_1 | VX_COLOR_CORRECTION_WITH_FACTOR);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_QUERY_MATRIX, data), 0);
    // Each row must add up to 1, or grey would take on a tint.
    EXPECT_NEAR(data[0] + data[1] + data[2], 1, 1e-9);
    // The middle row is divided by its sum of 1.3 - 0.3 = 1, which leaves 1.3 on the diagonal.
    EXPECT_NEAR(data[4], 1.3 / (1.3 - 0.3), 1e-9);
    EXPECT_EQ(
        vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_USER | VX_COLOR_CORRECTION_WITH_MATRIX, nullptr),
        VX_INVALID_PARAMETER);
    // The call without a matrix was refused, so the mode and its factor must be as before.
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_QUERY, nullptr),
              VX_COLOR_CORRECTION_1 | VX_COLOR_CORRECTION_WITH_FACTOR);
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_1, nullptr), 0); // in full again
    EXPECT_EQ(vx_SetColorCorrection(handle, VX_QUERY, nullptr), VX_COLOR_CORRECTION_1);

    EXPECT_EQ(vx_SetSaturation(handle, 201, 100), VX_INVALID_PARAMETER);
    // The two saturations are independent. A query passed in the first argument returns the first,
    // and one in the second argument returns the second.
    EXPECT_EQ(vx_SetSaturation(handle, 50, 150), 0);
    EXPECT_EQ(vx_SetSaturation(handle, VX_QUERY, 0), 50);
    EXPECT_EQ(vx_SetSaturation(handle, 0, VX_SATURATION_QUERY_V), 150);

    EXPECT_EQ(vx_SetEdgeEnhancement(handle, 2), 0);
    EXPECT_EQ(vx_SetEdgeEnhancement(handle, VX_QUERY), 2);
    uint32_t level = 10;
    // 9 is the highest level, so 10 must be refused.
    EXPECT_EQ(vx_EdgeEnhancement(handle, VX_EDGE_SET, &level, sizeof level), VX_INVALID_PARAMETER);
    level = 9;
    EXPECT_EQ(vx_EdgeEnhancement(handle, VX_EDGE_SET, &level, sizeof level), 0);
    EXPECT_EQ(vx_EdgeEnhancement(handle, VX_EDGE_GET, &level, sizeof level), 0);
    EXPECT_EQ(level, 9U);
    EXPECT_EQ(vx_EdgeEnhancement(handle, 0, nullptr, 0), VX_NOT_SUPPORTED);
}

// The mean of the pixel's colours, as a part of white.
double Brightness(const char *pixel, uint32_t colorMode)
{
    const formats::PixelLayout &layout = formats::LayoutOf(colorMode);
    // Wide enough for the largest pixel. What the pixel doesn't fill stays 0.
    uint64_t bits = 0;
    std::memcpy(&bits, pixel, layout.Bytes());
    double sum = 0;
    // A fourth component is alpha and would falsify the mean, so at most three are read.
    const int colors = std::min(layout.Components(), 3);
    for (int i = 0; i < colors; i++) {
        // The largest value of the component is both mask and divisor: with 10 bits a sample of
        // 1023 counts as 1.
        sum += double(bits & ((1U << layout.bits[i]) - 1)) / ((1U << layout.bits[i]) - 1);
        // Packed components follow each other directly, while unpacked ones begin at their next
        // element. A sample of 10 bits in 2 bytes thus needs a shift by 16, not by 10.
        bits >>= layout.Packed() ? layout.bits[i] : 8 * layout.elementBytes;
    }
    return sum / colors;
}

TEST_F(Color, ConvertsRawPicturesOfEveryDepth)
{
    Open("Sensor=561\nPicture=flat:1600\n");
    int area[] = {0, 0, 320, 200};
    ASSERT_EQ(vx_AOI(handle, VX_AOI_SET, area, sizeof area), 0);
    for (const int from : {VX_CM_SENSOR_RAW8, VX_CM_SENSOR_RAW10, VX_CM_SENSOR_RAW12, VX_CM_MONO16}) {
        ASSERT_EQ(vx_SetColorMode(handle, from), 0);
        const Memory raw = Allocate(320, 200, formats::ColorModeBitsPerPixel(from));
        ASSERT_EQ(vx_SetActiveImageMem(handle, raw.pixels, raw.id), 0);
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        const int middle = 320 * 100 + 160;
        const double share = Brightness(raw.pixels + middle * formats::LayoutOf(from).Bytes(), from);
        // A picture that is nearly black would agree with almost any conversion, so some light
        // must be there first.
        EXPECT_GT(share, 0.1);
        // The first lines get samples that are too bright for the depth, if there are any.
        const int step = formats::LayoutOf(from).Bytes(), bits = formats::LayoutOf(from).bits[0];
        // With 10 bits this is 1024, one more than the depth can hold; masked, it would turn
        // black. Depths of 8 and 16 bits fill their bytes, so there it is the largest value
        // itself.
        const uint32_t bright = bits % 8 ? 1 << bits : (1 << bits) - 1;
        // Ten whole lines are overwritten, so that the pixel checked later has bright neighbours
        // on the lines around it and the interpolation can't darken it.
        for (int i = 0; i < 320 * 10; i++) std::memcpy(raw.pixels + i * step, &bright, step);
        for (const uint32_t to :
             {VX_CM_MONO8, VX_CM_BGR8_PACKED, VX_CM_MONO10, VX_CM_RGB10_UNPACKED, VX_CM_MONO12,
              VX_CM_BGR10_PACKED, VX_CM_RGB10_PACKED, VX_CM_BGRA12_UNPACKED}) {
            const int bytes = formats::LayoutOf(to).Bytes();
            const Memory picture = Allocate(320, 200, 8 * bytes);
            VxConversion conversion{raw.pixels, picture.pixels, to, VX_CONVERTER_NORMAL, 100, 0, 0, 100, 100,
                                    {}};
            EXPECT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion), 0) << from << " " << to;
            EXPECT_NEAR(Brightness(picture.pixels + middle * bytes, to), share, 0.01) << from << " " << to;
            EXPECT_NEAR(Brightness(picture.pixels + 1600 * bytes, to), 1, 0.01) << from << " " << to;
            if (to == VX_CM_BGR8_PACKED) { // a finished picture can't be converted again
                conversion.source = picture.pixels;
                EXPECT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion),
                          VX_INVALID_PARAMETER);
            }
            vx_FreeImageMem(handle, picture.pixels, picture.id);
        }
        // A pixel of MONO8 is no larger than a raw one, so the target can share the memory of its
        // source. This comes last because it destroys the raw picture.
        VxConversion inPlace{raw.pixels, raw.pixels, VX_CM_MONO8, VX_CONVERTER_NORMAL, 100, 0, 0,
                             100,        100,        {}};
        EXPECT_EQ(vx_Convert(handle, VX_CONVERT, &inPlace, sizeof inPlace), 0);
        EXPECT_NEAR(Brightness(raw.pixels + middle, VX_CM_MONO8), share, 0.01) << from;
        vx_FreeImageMem(handle, raw.pixels, raw.id);
    }
}

TEST_F(Color, ConvertsStoredImages)
{
    Open("");
    const Memory raw = Allocate(100, 20, 8), picture = Allocate(100, 20, 24), narrow = Allocate(60, 40, 24);
    for (int i = 0; i < 2000; i++) raw.pixels[i] = i / 100 % 2 ? (i % 2 ? 30 : 90) : (i % 2 ? 90 : 120);

    VxConversion conversion{
        raw.pixels, picture.pixels, VX_CM_BGR8_PACKED, VX_CONVERTER_BEST, 100, 0, 0, 100, 100, {}};
    ASSERT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion), 0);
    const int middle = 3 * (100 * 10 + 50);
    EXPECT_EQ(picture.At(middle), 30);
    EXPECT_EQ(picture.At(middle + 1), 90);
    EXPECT_EQ(picture.At(middle + 2), 120);

    conversion.saturation_u = conversion.saturation_v = 0;
    ASSERT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion), 0);
    // Without saturation blue and red come together, give or take rounding.
    EXPECT_NEAR(picture.At(middle), picture.At(middle + 2), 2);
    // It has 2400 pixels, more than the 2000 needed, but its lines are shorter than those of the
    // source and that must be refused.
    conversion.target = narrow.pixels;
    conversion.saturation_u = 150;
    EXPECT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion), VX_IMAGE_MEMORY_TOO_SMALL);
    EXPECT_EQ(vx_SetSaturation(handle, VX_QUERY, 0), 0); // as the last conversion that succeeded left it
    conversion.target = picture.pixels;
    conversion.color_mode = 153; // would read two bytes for each sample
    EXPECT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion), VX_IMAGE_MEMORY_TOO_SMALL);
    EXPECT_EQ(vx_Convert(handle, 2, &conversion, sizeof conversion), VX_NOT_SUPPORTED);

    Memory made;
    // No target mode has been set for this function yet, so it can't know what to make.
    EXPECT_EQ(vx_ConvertImage(handle, raw.pixels, raw.id, &made.pixels, &made.id),
              1000 + error::invalidColorFormat);
    const double gains[] = {1, 1, 2};
    EXPECT_EQ(vx_SetConvertParam(handle, 0, VX_BAYER_BEST, VX_CM_BGR8_PACKED, 1001, gains),
              VX_INVALID_PARAMETER);
    // The gains are in the order red, green, blue: the last one doubles blue from 30 to 60 and
    // leaves red at 120.
    ASSERT_EQ(vx_SetConvertParam(handle, 0, VX_BAYER_BEST, VX_CM_BGR8_PACKED, 100, gains), 0);
    // With a null pointer in made.pixels the library allocates the target itself and returns its
    // address and id.
    ASSERT_EQ(vx_ConvertImage(handle, raw.pixels, raw.id, &made.pixels, &made.id), 0);
    EXPECT_EQ(made.At(middle), 60);
    EXPECT_EQ(made.At(middle + 2), 120);
    // More bytes for each pixel don't help: the memory must suit the 24 bits of the mode that was
    // set.
    Memory wide = Allocate(100, 20, 32);
    EXPECT_EQ(vx_ConvertImage(handle, raw.pixels, raw.id, &wide.pixels, &wide.id), VX_IMAGE_MEMORY_TOO_SMALL);
    Memory copy;
    ASSERT_EQ(vx_SetConvertParam(handle, 0, VX_BAYER_NORMAL, VX_CM_SENSOR_RAW8, 100, nullptr), 0);
    ASSERT_EQ(vx_ConvertImage(handle, raw.pixels, raw.id, &copy.pixels, &copy.id), 0);
    // From raw to raw nothing is interpolated, so the 2000 samples must be copied unchanged.
    EXPECT_TRUE(std::equal(raw.pixels, raw.pixels + 2000, copy.pixels));
}

} // namespace
