// The sharpness of pictures, and how applications ask for it.
#include "device/focus/sharpness.h"
#include "formats/component.h"
#include "simulatedcameras.h"
#include <algorithm>
#include <random>

namespace {

using focus::Measure;

// The order matters: the expected values for white beside black are listed in the same one.
constexpr Measure measures[] = {Measure::Edges, Measure::SquaredGradient, Measure::Diagonal,
                                Measure::Variance};

// A picture with its own pixels and a slow, plain calculation of its sharpness, against which the
// real one is compared. It lies at 16, 8 on the sensor, so that mixing up coordinates of sensor
// and picture shows. The image points into the bytes, which must not be resized afterwards.
struct Picture {
    Picture(uint32_t colorMode, int width, int height)
        : colorMode(colorMode), layout(formats::LayoutOf(colorMode)), area(RectOf(16, 8, width, height))
    {
        // Four spare bytes a line make the pitch differ from the width in bytes, so code that
        // confuses the two fails.
        const size_t pitch = width * layout.Bytes() + 4;
        bytes.resize(pitch * height);
        image = {.pixels = bytes.data(),
                 .width = width,
                 .height = height,
                 .pitch = pitch,
                 .frame = {.area = area, .colorMode = colorMode}};
    }

    int Luma(int x, int y) const
    {
        const bool grey = layout.Components() == 1, redFirst = colorMode & VX_CM_RGB_ORDER;
        // The weights of red, green and blue, 76 + 150 + 29, add up to 255, as does the single one
        // for grey. White gives (255 * 255 + 128) >> 8 = 254, not 255, and the expected values
        // below rest on that.
        const int weights[] = {grey ? 255 : redFirst ? 76 : 29, 150, redFirst ? 29 : 76};
        const uint8_t *pixel = &bytes[y * image.pitch + x * layout.Bytes()];
        int sum = 128;
        for (int i = 0; i < (grey ? 1 : 3); i++)
            sum += weights[i] * (colorMode & VX_CM_PLANAR ? bytes[(i * image.height + y) * image.width + x]
                                                          : formats::Component(layout, i).ByteOf(pixel));
        return sum >> 8;
    }

    // Position by position, in the picture's own coordinates.
    double Plainly(const Rect &part, Measure measure, int step) const
    {
        // How far a measure looks to the right and down from its position. Positions end that much
        // before the edge of the part, so no pixel outside is read.
        const int reach = measure == Measure::Variance ? 0 : measure == Measure::Diagonal ? 3 : 2;
        // Whole numbers stay exact in a double up to 2^53, so the order of adding doesn't matter
        // and the tests can ask for equality.
        double sum = 0, squares = 0, count = 0;
        for (int y = part.top; y < part.bottom - reach; y += step)
            for (int x = part.left; x < part.right - reach; x += step) {
                const auto l = [&](int right, int down) { return Luma(x + right, y + down); };
                int value = l(0, 0);
                if (reach == 3) value += l(1, 1) - l(2, 2) - l(3, 3), value = value * value / 4;
                if (reach == 2) {
                    const int gx = l(0, 0) + 2 * l(0, 1) + l(0, 2) - l(2, 0) - 2 * l(2, 1) - l(2, 2);
                    const int gy = l(0, 0) + 2 * l(1, 0) + l(2, 0) - l(0, 2) - 2 * l(1, 2) - l(2, 2);
                    value = measure == Measure::Edges ? abs(gx) + abs(gy) : gx * gx + gy * gy;
                }
                // Weak edges are left out of the count too, so the result is the mean of the
                // strong ones and not of the whole part.
                if (measure == Measure::Edges && value < 30) continue;
                sum += value, squares += double(value) * value, count++;
            }
        // Variance divided by mean: the mean of the squares over the mean, less the mean. A black
        // part would divide zero by zero here.
        return reach == 0 ? squares / sum - sum / count : sum / count;
    }

    double Sharpness(const Rect &part, const focus::Method &method,
                     const renderer::InstructionSet &set = renderer::CurrentInstructionSet()) const
    {
        // The measured function expects places on the sensor, while the tests count from the
        // corner of the picture.
        const Rect onSensor = RectOf(part.left + area.left, part.top + area.top, part.Width(), part.Height());
        return focus::Sharpness(image, onSensor, method, set);
    }

    // The mode is the seed, so a failure can be repeated. One is added because this generator
    // replaces a seed of 0 by 1, and modes 0 and 1 would get the same picture.
    void Scramble() { std::ranges::generate(bytes, std::minstd_rand(colorMode + 1)); }

    uint32_t colorMode;
    formats::PixelLayout layout;
    Rect area;
    std::vector<uint8_t> bytes;
    Image image;
};

TEST(Sharpness, IsThePlainSumInEveryLayoutAndOnEveryLevel)
{
    int modes = 0;
    for (uint32_t mode = 0; mode <= VX_CM_RGB8_PLANAR; mode++) {
        if (!focus::HasSharpness(mode)) continue;
        modes++;
        Picture picture(mode, 150, 14);
        picture.Scramble();
        // Begins and ends inside the picture at uneven places, so the position of the first pixel
        // and the rest of each line are tested as well.
        const Rect part{3, 1, 148, 13};
        for (const Measure measure : measures)
            for (const int step : {1, 3}) {
                const double expected = picture.Plainly(part, measure, step);
                for (const auto &set : renderer::InstructionSets())
                    ASSERT_EQ(picture.Sharpness(part, {measure, step}, set), expected)
                        << mode << " " << int(measure) << " " << step << " " << set.name;
            }
    }
    // Guards against modes that drop out of the loop unnoticed. The number has to change with the
    // modes that have a sharpness.
    EXPECT_EQ(modes, 37);
}

TEST(Sharpness, WhiteBesideBlack)
{
    // Two columns of positions see the edge, each with a gradient of 4 * 254 = 1016. Edges
    // averages those alone. The squared gradient spreads them over 97 columns: 2 * 1016 * 1016 /
    // 97 = 21283.629. The variance sees 50 white columns of 99: 254 - 254 * 50 / 99 = 125.717.
    const double expected[] = {1016, 21283.629, 1008.0625, 125.71717};
    for (const uint32_t mode : {VX_CM_MONO8, VX_CM_MONO12, VX_CM_BGR8_PACKED, VX_CM_RGB10_PACKED,
                                VX_CM_BGRA12_UNPACKED, VX_CM_UYVY_PACKED}) {
        Picture picture(mode, 100, 100);
        for (int y = 0; y < 100; y++) {
            uint8_t *line = &picture.bytes[y * picture.image.pitch];
            std::fill_n(line, 50 * picture.layout.Bytes(), 255);
            // In this layout the even bytes hold color, where 128 is neutral. The brightness in
            // the odd bytes stays as filled.
            for (int x = 0; x < 100 && mode == VX_CM_UYVY_PACKED; x++) line[2 * x] = 128;
        }
        for (int i = 0; i < 4; i++)
            EXPECT_NEAR(picture.Sharpness({0, 0, 99, 99}, {measures[i]}), expected[i], 0.001) << mode;
    }
}

TEST(Sharpness, WidePicturesOfTheStrongestEdgesOnAnyNumberOfThreads)
{
    Picture picture(VX_CM_MONO8, 4200, 70);
    picture.Scramble();
    // Stripes two pixels wide give the largest gradient at every position. One line then adds up
    // to 4197 * 1016 * 1016 = 4332378432, more than 32 bits hold.
    for (size_t i = 0; i < 8 * picture.image.pitch; i++) picture.bytes[i] = i & 2 ? 255 : 0;
    const Rect all{0, 0, 4199, 69};
    for (const int step : {1, 3}) {
        const double expected = picture.Plainly(all, Measure::SquaredGradient, step);
        EXPECT_EQ(picture.Sharpness(all, {.step = step}), expected);
        EXPECT_EQ(picture.Sharpness(all, {.step = step, .parallel = true}), expected);
    }
}

TEST(Sharpness, NothingToSeeIsZeroAndAreasAreClipped)
{
    Picture picture(VX_CM_MONO8, 100, 100);
    const Rect all{0, 0, 99, 99};
    for (const Measure measure : measures) EXPECT_EQ(picture.Sharpness(all, {measure}), 0);
    picture.bytes[50 * picture.image.pitch + 50] = 255;
    // The pixel makes eight edge positions. That is too small a share of 97 * 97, but enough among
    // the 18 * 18 of the smaller area.
    EXPECT_EQ(picture.Sharpness(all, {Measure::Edges}), 0) << "too few edges";
    EXPECT_GT(picture.Sharpness({40, 40, 60, 60}, {Measure::Edges}), 0);

    picture.Scramble();
    EXPECT_EQ(picture.Sharpness({-10, -5, 200, 300}, {}), picture.Sharpness(all, {}));
    // Left of the picture, below it, and too narrow for a gradient: with a reach of 2, no position
    // is left between 5 and 7.
    for (const Rect part : {Rect{-9, 0, -1, 99}, Rect{0, 100, 99, 120}, Rect{5, 5, 7, 50}})
        EXPECT_EQ(picture.Sharpness(part, {}), 0);
}

class SharpnessMeter : public SimulatedCameras {
protected:
    void SetUp() override
    {
        Connect("[Camera1]\n");
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    }
    ~SharpnessMeter() override { vx_ExitCamera(handle); }

    // The record is passed by reference, so a named one receives the answer, while that of a
    // temporary is lost.
    template <class Record> int Ask(uint32_t command, Record &&record)
    {
        return vx_Measure(handle, command, &record, sizeof record);
    }
    // The member id belongs to the latest memory only; an earlier one is overwritten.
    char *Allocate(int width, int height, int bits)
    {
        char *pixels = nullptr;
        EXPECT_EQ(vx_AllocImageMem(handle, width, height, bits, &pixels, &id), 0);
        return pixels;
    }

    int32_t id = 0;
};

TEST_F(SharpnessMeter, MeasuresAreasOfTheSensorUntilTheImageAreaChanges)
{
    VxRect imageArea{64, 32, 320, 240};
    ASSERT_EQ(vx_AOI(handle, VX_AOI_SET, &imageArea, sizeof imageArea), 0);
    char *pixels = Allocate(320, 240, 8);
    for (int y = 0; y < 240; y++) std::fill_n(pixels + y * 320, 50, '\xFF');
    ASSERT_EQ(Ask(VX_MEASURE_SET_AREA, VxMeasureArea{4, 0, {64, 32, 100, 100}}), 0);
    VxMeasureImage named{4, 0, {}, pixels};
    EXPECT_EQ(Ask(VX_MEASURE_GET_SHARPNESS, named), 0);
    EXPECT_EQ(named.sharpness, 1016);

    ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    EXPECT_EQ(Ask(VX_MEASURE_SET_MEASURE, VX_SHARPNESS_SQUARED_GRADIENT), 0);
    // Has no pointer to pixels, unlike the record above, so the active memory is measured.
    VxMeasureArea last{4, 0, {}};
    EXPECT_EQ(Ask(VX_MEASURE_GET_SHARPNESS, last), 0);
    // The result is a whole number: 21283.629 loses its fraction.
    EXPECT_EQ(last.sharpness, 21283);

    EXPECT_EQ(Ask(VX_MEASURE_ARRANGE_AREAS, VX_MEASURE_MIDDLE_AND_CORNERS), 0);
    // Corners are a third of the image, 320 / 3 = 106 by 240 / 3 = 80. The right ones begin at 64
    // + 320 - 106 = 278. The middle overlaps them by one pixel on each side.
    const std::array<int, 4> arranged[] = {
        {169, 111, 110, 82}, {64, 32, 106, 80}, {278, 32, 106, 80}, {64, 192, 106, 80}, {278, 192, 106, 80}};
    for (last.index = 0; last.index < VX_MEASURE_AREAS; last.index++) {
        EXPECT_EQ(Ask(VX_MEASURE_GET_SHARPNESS, last), 0);
        EXPECT_EQ((std::array{last.area.x, last.area.y, last.area.width, last.area.height}),
                  arranged[last.index]);
    }

    imageArea.x = 0;
    ASSERT_EQ(vx_AOI(handle, VX_AOI_SET, &imageArea, sizeof imageArea), 0);
    // Not an error: the areas are gone with the old image area, and the answer is a sharpness and
    // a width of 0.
    EXPECT_EQ(Ask(VX_MEASURE_GET_SHARPNESS, named), 0);
    EXPECT_EQ(named.sharpness, 0);
    EXPECT_EQ(named.area.width, 0);
}

TEST_F(SharpnessMeter, LooksWhereThePictureOfTheAreaHasItsPlace)
{
    VxRect imageArea{64 | VX_AOI_ABSOLUTE, 32 | VX_AOI_ABSOLUTE, 320, 240};
    ASSERT_EQ(vx_AOI(handle, VX_AOI_SET, &imageArea, sizeof imageArea), 0);
    char *pixels = Allocate(64 + 320, 32 + 240, 8);
    // With absolute positions the picture lies in memory where it lies on the sensor, so its first
    // pixel comes after 32 lines of 384 bytes and 64 columns.
    for (int y = 0; y < 240; y++) std::fill_n(pixels + (32 + y) * 384 + 64, 50, '\xFF');
    ASSERT_EQ(Ask(VX_MEASURE_SET_AREA, VxMeasureArea{4, 0, {64, 32, 100, 100}}), 0);
    VxMeasureImage named{4, 0, {}, pixels};
    EXPECT_EQ(Ask(VX_MEASURE_GET_SHARPNESS, named), 0);
    EXPECT_EQ(named.sharpness, 1016);
}

TEST_F(SharpnessMeter, LosesItsAreasAtAReset)
{
    ASSERT_EQ(Ask(VX_MEASURE_SET_AREA, VxMeasureArea{0, 0, {8, 8, 32, 32}}), 0);
    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    VxMeasureImage record{0, 0, {}, Allocate(752, 480, 24)};
    ASSERT_EQ(Ask(VX_MEASURE_GET_SHARPNESS, record), 0);
    EXPECT_EQ(record.area.width, 0);
}

TEST_F(SharpnessMeter, Refusals)
{
    // The second area ends at 744 + 9 = 753, one column too far. The last two would overflow 32
    // bits if position and size were simply added.
    for (const VxRect area : {VxRect{-1, 0, 9, 9}, VxRect{744, 0, 9, 9}, VxRect{9, 9, -4, 9},
                              VxRect{9, 9, 9, INT32_MAX}, VxRect{INT32_MAX, 0, 9, 9}})
        EXPECT_EQ(Ask(VX_MEASURE_SET_AREA, VxMeasureArea{0, 0, area}), VX_INVALID_PARAMETER);
    EXPECT_EQ(Ask(VX_MEASURE_SET_AREA, VxMeasureArea{5, 0, {}}), VX_INVALID_PARAMETER);
    for (uint32_t measure : {0, 3, 8}) EXPECT_EQ(Ask(VX_MEASURE_SET_MEASURE, measure), VX_INVALID_PARAMETER);
    EXPECT_EQ(Ask(VX_MEASURE_ARRANGE_AREAS, 2), VX_INVALID_PARAMETER);

    // Areas must exist first, so that the failure below comes from the lack of an image.
    ASSERT_EQ(Ask(VX_MEASURE_ARRANGE_AREAS, VX_MEASURE_MIDDLE_AND_CORNERS), 0);
    EXPECT_NE(Ask(VX_MEASURE_GET_SHARPNESS, VxMeasureArea{}), 0) << "no image";
    char stranger;
    EXPECT_EQ(Ask(VX_MEASURE_GET_SHARPNESS, VxMeasureImage{0, 0, {}, &stranger}), VX_FAILURE);
    // One line too few, too narrow, and 24 bits a pixel where the color mode has 8.
    for (char *unfit : {Allocate(752, 479, 8), Allocate(700, 480, 8), Allocate(752, 480, 24)})
        EXPECT_EQ(Ask(VX_MEASURE_GET_SHARPNESS, VxMeasureImage{0, 0, {}, unfit}), VX_INVALID_PARAMETER);
}

} // namespace
