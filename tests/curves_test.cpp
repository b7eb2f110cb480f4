// Curves and gamma: where they go, what they do to pictures, and their files.
#include "api/call.h"
#include "cameraevents.h"
#include "devicedriver/simulation/driver.h"
#include "driverbetween.h"
#include "simulatedcameras.h"
#include <cmath>
#include <cstring>
#include <random>
#include <regex>

namespace {

using formats::ColorKind;
using renderer::Curve;

// The braces fill CurveSettings by position, and the second member is true in every use, so
// callers differ just in preset, gamma, place and rawToo. The defaults stand for a curve alone: a
// gamma of 1, which changes nothing, and any place.
CurveSettings SettingsWith(uint32_t preset, double gamma = 1, uint32_t place = VX_LUT_LOCATION_ANY,
                           bool rawToo = false)
{
    return {std::make_shared<Curve>(Curve::Preset(preset)), true, gamma, place, rawToo};
}

// PlanCurve decides from settings and facts alone, so no camera is opened here. Just the state it
// returns is compared; how a plan reaches the driver is the matter of GoesToTheCameraInTwoHalves.
TEST(CurvePlan, PutsCurveAndGammaWhereTheyCanGo)
{
    constexpr uint32_t straight = VX_CURVE_STRAIGHT, negative = VX_CURVE_NEGATIVE, colors = VX_CURVE_MAP_1,
                       old = VX_LUT_LOCATION_OLD;
    // Board 0x40 gets 0 as its second fact where the others get 4, and no row with that board
    // expects the 0x10 of a table in the camera.
    const auto color = [](uint8_t board, uint32_t mode = VX_CM_BGR8_PACKED,
                          uint32_t converter = VX_CONVERTER_NORMAL) {
        return CurveFacts{board, board == 0x40 ? 0u : 4u, ColorKind::Bayer, mode, converter};
    };
    const auto mono = [](uint8_t board, uint32_t mode) {
        return CurveFacts{board, 4, ColorKind::Mono, mode, VX_CONVERTER_MONO};
    };
    // The flags can be read by comparing rows: 0x200 comes with a curve, 0x100 with a gamma other
    // than 1, 0x10 if the camera holds the table, 0x20 if the conversion does, and 1 if it can't
    // be applied. A negative curve with gamma 2 on board 0x60 thus gives 0x200 + 0x100 + 0x10 =
    // 0x310. With the old place several rows lose the curve but keep the gamma, as in 0x110.
    const struct {
        CurveSettings settings;
        CurveFacts facts;
        uint32_t flags, bits;
    } cases[] = {
        {SettingsWith(straight), color(0x60), 0, 0},
        {SettingsWith(negative, 2), color(0x60), 0x310, 12},
        {SettingsWith(negative, 2), color(0x40, VX_CM_MONO10), 0x320, 10},
        {SettingsWith(negative), color(0x40, VX_CM_BGR10_PACKED), 0x220, 10},
        {SettingsWith(negative), color(0x8A, VX_CM_MONO16), 0x220, 12},
        {SettingsWith(negative), mono(0x8A, VX_CM_MONO16), 0x210, 12},
        {SettingsWith(negative, 1, VX_LUT_LOCATION_CAMERA), color(0x40), 1, 0},
        {SettingsWith(negative, 1, VX_LUT_LOCATION_CONVERSION), color(0x60, VX_CM_BGR565_PACKED), 0x220, 8},
        {SettingsWith(colors), color(0x60), 0x220, 8},
        {SettingsWith(colors), color(0x60, VX_CM_BGR8_PACKED, VX_CONVERTER_HARDWARE), 0x210, 12},
        {SettingsWith(colors), color(0x81, VX_CM_BGR8_PACKED, VX_CONVERTER_HARDWARE), 1, 0},
        {SettingsWith(colors), mono(0x60, VX_CM_BGR8_PACKED), 0x220, 8},
        {SettingsWith(colors), mono(0x60, VX_CM_UYVY_PACKED), 0x210, 12},
        {SettingsWith(negative), color(0x80, VX_CM_SENSOR_RAW8), 1, 0},
        {SettingsWith(negative, 1, VX_LUT_LOCATION_ANY, true), color(0x80, VX_CM_SENSOR_RAW8), 0x210, 12},
        {SettingsWith(negative, 1.5, old), mono(0x60, VX_CM_MONO8), 0x110, 12},
        {SettingsWith(negative, 1.5, old), color(0x60), 0x120, 8},
        {SettingsWith(negative, 1.5, old), color(0x80), 0x110, 12},
        {SettingsWith(negative, 1.5, old), color(0x81), 0x310, 12},
        {SettingsWith(negative, 1.5, old), color(0x81, VX_CM_SENSOR_RAW8), 1, 0},
        {SettingsWith(negative, 1, old), color(0x40), 0, 0},
    };
    for (const auto &row : cases) {
        const VxLutState state = PlanCurve(row.settings, row.facts).state;
        // The rows have no names, so a failure prints the index of its row, counted from 0.
        EXPECT_EQ(std::pair(state.flags, state.bits), std::pair(row.flags, row.bits)) << &row - cases;
    }
}

// The 64 values of a color are the two ends of 32 pieces: index 2k is the start of piece k and 2k
// + 1 its end. Index 23 is the end of piece 11, at 12/32; the second color of MAP_1 starts to rise
// at 11 and takes ten pieces, which gives (12 - 11) / 10 = 0.1.
TEST(CurvePresets, HaveTheirLevels)
{
    // Two values at each inner knot let a curve jump: MAP_6 ends piece 15 at 0 (index 31) and
    // starts piece 16 at 0.275 (index 32). GAIN_8 ends piece 2 at 3/32, and eight times that is
    // 0.75.
    const struct {
        uint32_t preset, color, index;
        double level;
    } cases[] = {
        {VX_CURVE_MAP_1, 1, 23, 0.1},
        {VX_CURVE_MAP_5, 2, 63, 0.8},
        {VX_CURVE_MAP_6, 0, 31, 0},
        {VX_CURVE_MAP_6, 0, 32, 0.275},
        {VX_CURVE_MAP_6, 2, 63, 0.745},
        {VX_CURVE_MAP_6, 1, 63, 0.745},
        {VX_CURVE_WARM, 1, 60, 0.9375 + 0.059},
        {VX_CURVE_WARM, 0, 58, 1},
        {VX_CURVE_GREEN, 1, 32, 0.5},
        {VX_CURVE_GREEN, 2, 63, 0},
        {VX_CURVE_GAIN_8, 2, 5, 0.75},
    };
    // The comparison is exact, without a tolerance, so another order of the floating-point steps
    // in a preset may already fail here.
    for (const auto &row : cases)
        EXPECT_EQ(Curve::Preset(row.preset).ToRecord().values[row.color][row.index], row.level)
            << &row - cases;
}

TEST(CurveTable, GoesToTheCameraInTwoHalves)
{
    // The layout of one request as it lies in the driver's buffer: the header and, right behind
    // it, half of the table.
    struct Block {
        devicedriver::AbilityHeader header;
        devicedriver::CurveRecord half;
    };
    struct Listener : DriverBetween {
        using DriverBetween::DriverBetween;
        devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
        {
            // Requests are picked out by their size alone. The copy is taken before the call goes
            // on, so it shows what was sent and not what the driver may leave in the buffer.
            if (buffer.size() == sizeof(Block)) blocks.push_back(*reinterpret_cast<Block *>(buffer.data()));
            return DriverBetween::IoControl(code, buffer);
        }
        std::vector<Block> blocks;
    };
    const auto camera = std::make_shared<simulation::Camera>(simulation::CameraSettings());
    auto listener = std::make_unique<Listener>(camera->CreateDriver());
    // The reference is taken before the listener moves into CDriver. The move hands over the
    // pointer and the object stays where it is, so the reference holds as long as the driver
    // lives.
    const auto &blocks = listener->blocks;
    CDriver driver(std::move(listener));
    const CurveFacts facts{0x60, 4, ColorKind::Bayer, VX_CM_BGR8_PACKED, VX_CONVERTER_NORMAL};
    ToneCurve part;
    // The negative curve comes first and the default settings second, on the same ToneCurve, so
    // the second plan has a table in the camera to take back.
    for (const CurveSettings &settings : {SettingsWith(VX_CURVE_NEGATIVE), CurveSettings()}) {
        part.Apply(settings);
        part.ApplyPlan(PlanCurve(settings, facts), facts, driver);
    }
    // Two blocks belong to the curve and one to the default settings. The test must stop here on
    // another count, or the checks below would read past the end.
    ASSERT_EQ(blocks.size(), 3);
    // Takes the start of a piece from the first color and the end of the same piece from the
    // third, so one line checks both ends and two colors.
    const auto reported = [&](int block, int index) {
        const auto &[header, half] = blocks[block];
        return std::array<uint32_t, 4>{header.operation, half.command, half.values[0][index],
                                       half.values[2][index + 1]};
    };
    // The table has 64 pieces, 32 in each half, and 12 bits. A negative curve starts at 1, which
    // is 4096 held down to 4095, and ends its first piece at 63/64 * 4096 = 4032. The last piece
    // runs from 4096 / 64 = 64 to 0.
    EXPECT_EQ(reported(0, 0), (std::array<uint32_t, 4>{16, 45, 4095, 4032}));
    EXPECT_EQ(reported(1, 62), (std::array<uint32_t, 4>{16, 49, 64, 0}));
    // An array without values holds four zeros, so the default settings send operation 0, command
    // 0 and empty levels, in a single block.
    EXPECT_EQ(reported(2, 0), (std::array<uint32_t, 4>{}));
}

// Opens one simulated camera with a small picture of 256 by 16, so that a line of the test image
// has one column for each 8-bit level.
class Curves : public SimulatedCameras {
protected:
    // An ASSERT in here ends just this function and not the test that called it, so a test goes on
    // with whatever was opened so far.
    void Open(const std::string &camera)
    {
        Connect("[Camera1]\nPace=free\n" + camera);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, width, height), 0);
        ASSERT_EQ(vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_OFF, nullptr), 0); // it rounds levels
        UseMode(VX_CM_BGR8_PACKED, 24);
    }
    ~Curves() override { vx_ExitCamera(handle); }

    // Allocates new memory for the mode and points pixels and bytes at it, for BGR8 256 * 16 * 24
    // / 8 = 12288 bytes. The memory used before isn't freed here, so a pointer kept from it stays
    // usable while the camera is open.
    void UseMode(int32_t mode, int bits)
    {
        int32_t id;
        ASSERT_EQ(vx_SetColorMode(handle, mode), 0);
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, bits, &pixels, &id), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
        bytes = width * height * bits / 8;
    }
    // Waits for the picture and returns a copy, so that a later picture in the same memory doesn't
    // change what a test compares.
    std::vector<uint8_t> Take()
    {
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        return {pixels, pixels + bytes};
    }
    uint32_t State() { return Get<VxLutState>(vx_LUT, VX_LUT_GET_STATE).flags; }
    Curve Own() { return Curve::FromRecord(Get<VxCurve>(vx_LUT, VX_LUT_GET_CURVE)); }
    // The library fills the preset that belongs to the number, and the same struct goes back as
    // the curve. Enabling comes last, when curve and place are both set.
    void Use(uint32_t number, uint32_t place = VX_LUT_LOCATION_ANY)
    {
        VxCurvePreset preset{};
        preset.number = number;
        EXPECT_EQ(vx_LUT(handle, VX_LUT_GET_PRESET, &preset, sizeof preset), 0);
        EXPECT_EQ(Set(vx_LUT, VX_LUT_SET_CURVE, preset), 0);
        EXPECT_EQ(Set(vx_LUT, VX_LUT_SET_LOCATION, place), 0);
        EXPECT_EQ(Set(vx_LUT, VX_LUT_SET_ENABLED, 1), 0);
    }
    // Gamma is in hundredths: 200 is a gamma of 2. The value is passed by address, but of the
    // local copy, so what the call might write back is lost.
    int SetGamma(int32_t gamma) { return vx_Gamma(handle, VX_GAMMA_SET, &gamma, sizeof gamma); }
    // Returns the code without checking it, as some tests want the failure. The temporary UTF-16
    // string lives until the call has returned.
    int File(uint32_t command, const std::string &name = "curve.xml")
    {
        return vx_LUT(handle, command, std::filesystem::path(folder + "/" + name).u16string().data(), 0);
    }

    static constexpr uint32_t ramp = 0x80000000; // a test image, which rises by 1 a column and a line
    static constexpr int width = 256, height = 16;
    static constexpr size_t middle = 3 * (width * height / 2 + width / 2); // blue of a pixel
    char *pixels = nullptr;
    size_t bytes = 0;
};
using ThreadsCurves = Curves;

TEST_F(Curves, DoToEveryLevelWhatTheirNumbersSay)
{
    Open("Sensor=18\n");
    ASSERT_EQ(vx_SetSensorTestImage(handle, ramp, 0), 0);
    Use(VX_CURVE_MAP_1);
    EXPECT_EQ(State(), 0x220);
    // A sample of 128 lies at 128 / 255 * 32 = 16.06 knots. With the first knot at 11 that is 5.06
    // pieces into the rise, so 0.506 * 255 gives 129.1.
    const auto level = [](int sample, int firstKnot) { // rises over ten pieces
        return std::clamp((sample / 255.0 * 32 - firstKnot) / 10, 0.0, 1.0) * 255;
    };
    auto picture = Take();
    // In the first line of the ramp the column is the sample, so x runs through all 256 levels.
    // BGR has the first color at byte 2, and the colors start to rise at the knots 0, 11 and 22. A
    // tolerance of 0.51 allows rounding to the nearest level and nothing more.
    for (int x = 0; x < width; x++)
        for (int color = 0; color < 3; color++)
            ASSERT_NEAR(picture[3 * x + 2 - color], level(x, 11 * color), 0.51) << x;

    UseMode(VX_CM_MONO8, 8);
    // Mono pictures take the curve of the first color, whose first knot is 0. The camera is
    // allowed a whole level of error, twice as much as the conversion.
    for (const auto &[place, error] :
         {std::pair(VX_LUT_LOCATION_CONVERSION, 0.51), {VX_LUT_LOCATION_CAMERA, 1.01}}) {
        Use(VX_CURVE_MAP_1, place);
        picture = Take();
        for (int x = 0; x < width; x++) ASSERT_NEAR(picture[x], level(x, 0), error) << place << " " << x;
    }
    UseMode(VX_CM_UYVY_PACKED, 16);
    Use(VX_CURVE_RED, VX_LUT_LOCATION_CONVERSION);
    // In UYVY the luma bytes are the odd ones, so byte 511 belongs to pixel 255, whose sample is
    // 255.
    EXPECT_EQ(Take()[2 * 255 + 1], 255);
}

TEST_F(Curves, FollowTheColorModeAndLeaveRawPicturesAlone)
{
    Open("Picture=flat:64\n");
    EXPECT_EQ(Get<VxLutSupport>(vx_LUT, VX_LUT_GET_SUPPORTED).camera_bits, 12);
    EXPECT_EQ(Take()[middle], 64);
    Use(VX_CURVE_NEGATIVE);
    ASSERT_EQ(SetGamma(200), 0);
    EXPECT_EQ(State(), 0x310);
    // 64 turned negative is about 0.75, and a gamma of 2 takes the square root: 0.866 * 255 =
    // 220.8. Gamma therefore acts after the curve; before it, the result would be near 127.
    EXPECT_NEAR(Take()[middle], std::sqrt(0.75) * 255, 1);
    // Index 48 is the start of piece 24, at 24/32 = 0.75. The negative of it is 0.25, and its root
    // is exactly 0.5.
    EXPECT_EQ(Get<VxCurve>(vx_LUT, VX_LUT_GET_COMBINED).values[1][48], 0.5);

    UseMode(VX_CM_SENSOR_RAW8, 8);
    EXPECT_EQ(State(), VX_LUT_NOT_APPLIED);
    for (int i = 0; i < 12; i++) EXPECT_EQ(Take()[0], 64); // whichever slot the frame comes from
    // While raw pictures are left alone, setting a gamma is refused and not just ignored. With the
    // feature below the same call succeeds, and 255 - 64 = 191 comes out.
    EXPECT_EQ(SetGamma(100), 1000 + error::invalidColorFormat);
    uint32_t on = 1;
    ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_SET_RAW_CURVE, &on, sizeof on), 0);
    EXPECT_EQ(SetGamma(100), 0);
    EXPECT_NEAR(Take()[0], 191, 1);

    // Nor does a conversion apply them again.
    ASSERT_EQ(SetGamma(200), 0);
    // The source is the raw picture that Take has filled, with the camera's tones already in it. A
    // gamma of 0 in the conversion asks for no other than the picture has.
    VxConversion conversion{};
    conversion.source = pixels;
    conversion.color_mode = VX_CM_MONO8;
    int32_t id;
    ASSERT_EQ(vx_AllocImageMem(handle, width, height, 8, &conversion.target, &id), 0);
    const uint8_t toned = Take()[0];
    EXPECT_NEAR(toned, std::sqrt(0.75) * 255, 1);
    ASSERT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion), 0);
    EXPECT_NEAR(static_cast<uint8_t>(conversion.target[0]), toned, 1);
    conversion.gamma = 100; // in place of the picture's
    ASSERT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion), 0);
    // The gamma of 2 is taken back out of the stored level: 0.866 squared is 0.75, which is 191
    // again. The level was rounded on the way, hence the wider tolerance.
    EXPECT_NEAR(static_cast<uint8_t>(conversion.target[0]), 191, 2);
}

// Converts memory that no camera has filled, so its gamma must act in the conversion: the root of
// 64 / 255 is 0.501, which makes 127.
TEST_F(Curves, ActInAStoredConversionWhileTheCameraHasThem)
{
    Open("Picture=flat:64\n");
    VxConversion conversion{};
    int32_t id;
    ASSERT_EQ(vx_AllocImageMem(handle, width, height, 8, &conversion.source, &id), 0);
    std::memset(conversion.source, 64, width * height);
    conversion.target = pixels;
    conversion.color_mode = VX_CM_BGR8_PACKED;
    conversion.gamma = 200;
    conversion.saturation_u = conversion.saturation_v = 100;
    ASSERT_EQ(vx_Convert(handle, VX_CONVERT, &conversion, sizeof conversion), 0);
    EXPECT_EQ(pixels[middle], 127);
    // SetGamma wasn't called: the state shows a gamma without a curve, held by the camera, after
    // the conversion has ended. The picture below replaces the converted one, as target and active
    // memory are the same.
    EXPECT_EQ(State(), 0x110);
    EXPECT_NEAR(Take()[middle], 127, 1); // the curve acts once, not twice
}

TEST_F(Curves, AreNotLeftToTheNextUserOfTheCamera)
{
    Open("Picture=flat:64\n");
    Use(VX_CURVE_NEGATIVE);
    ASSERT_EQ(vx_SetSensorTestImage(handle, ramp, 1), 0);
    // The handle goes back to 0, which asks vx_InitCamera for any free camera.
    vx_ExitCamera(std::exchange(handle, 0));
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, width, height), 0);
    UseMode(VX_CM_BGR8_PACKED, 24);
    // A curve left over would give 191 here, and the test image 128 + 8 = 136. Color correction
    // isn't switched off this time, so a level may be rounded.
    EXPECT_NEAR(Take()[middle], 64, 1);
}

TEST_F(Curves, RefuseWhatIsWrong)
{
    Open("Picture=flat:64\n");
    Use(VX_CURVE_NEGATIVE);
    VxCurve curve = Curve::Preset(VX_CURVE_WARM).ToRecord();
    // One value that isn't a number is enough to refuse a whole curve.
    curve.values[2][7] = NAN;
    EXPECT_EQ(Set(vx_LUT, VX_LUT_SET_CURVE, curve), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(vx_LUT, VX_LUT_GET_PRESET, VxCurvePreset{15, 0, {}}), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(vx_LUT, VX_LUT_SET_LOCATION, 3), VX_INVALID_PARAMETER);
    // The size tells which of the two structs is meant, and a null pointer gets another code for
    // each.
    EXPECT_EQ(vx_LUT(handle, VX_LUT_SET_CURVE, nullptr, sizeof(VxCurve)), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_LUT(handle, VX_LUT_SET_CURVE, nullptr, sizeof(VxCurvePreset)), VX_INVALID_POINTER);
    EXPECT_EQ(SetGamma(1001), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetGamma(handle, 0), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetCameraLUT(handle, VX_CAMERA_LUT_ON, 63, nullptr, nullptr, nullptr), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetCameraLUT(handle, VX_CAMERA_LUT_NEW_CURVE, 64, nullptr, nullptr, nullptr),
              VX_INVALID_PARAMETER);
    // After all these refusals the place and the curve are still those that Use has set.
    EXPECT_EQ(Get<VxLutState>(vx_LUT, VX_LUT_GET_STATE).location, VX_LUT_LOCATION_ANY);
    EXPECT_TRUE(Own() == Curve::Preset(VX_CURVE_NEGATIVE));

    // With half a table written the camera must not use it. The picture stays at 64, neither
    // negative nor changed by the new gamma.
    simulation::Driver::failAt = 2; // of the two halves of the table the second isn't written
    EXPECT_EQ(SetGamma(200), VX_FAILURE);
    EXPECT_EQ(State(), VX_LUT_NOT_APPLIED);
    EXPECT_EQ(Take()[middle], 64);
}

TEST_F(Curves, ServeTheOldFunctions)
{
    Open("Board=0x81\nPicture=flat:64\n");
    double red[128], green[128], blue[128];
    // The shift binds more tightly than the |, so just the preset bit moves, by one, to choose the
    // preset.
    constexpr uint32_t negative = VX_CAMERA_LUT_ON | VX_CAMERA_LUT_NEW_CURVE | VX_CAMERA_LUT_PRESET << 1;
    ASSERT_EQ(vx_SetCameraLUT(handle, negative, 64, red, green, blue), 0);
    // Index 1 is the end of the first piece. With 64 values that is 1 - 1/32; with 128 values
    // there are 64 pieces, and it is 63/64.
    EXPECT_EQ(blue[1], 31.0 / 32);
    EXPECT_NEAR(Take()[middle], 191, 1);
    ASSERT_EQ(vx_GetCameraLUT(handle, VX_CAMERA_LUT_GET_CURVE, 128, red, green, blue), 0);
    EXPECT_EQ(blue[1], 63.0 / 64);
    ASSERT_EQ(vx_GetCameraLUT(handle, VX_CAMERA_LUT_GET_CHANNELS, 0, red, green, blue), 0);
    EXPECT_EQ(std::tuple(*red, *green, *blue), std::tuple(1, 0, 0));

    ASSERT_EQ(vx_SetGamma(handle, 230), 0);
    EXPECT_EQ(vx_SetGamma(handle, VX_QUERY), 230);
    ASSERT_EQ(vx_SetHardwareGamma(handle, 1), 0);
    EXPECT_EQ(vx_SetHardwareGamma(handle, VX_QUERY), 1);
}

TEST_F(Curves, ComeBackFromFilesThatAreWhole)
{
    Open("");
    // Another curve is set between saving and loading, or a load that does nothing would pass. The
    // file of the last preset, MAP_1, stays for the rest of the test.
    for (const uint32_t preset : {VX_CURVE_GAIN_2, VX_CURVE_MAP_1}) {
        Use(preset);
        ASSERT_EQ(File(VX_LUT_SAVE), 0);
        Use(VX_CURVE_RED);
        ASSERT_EQ(File(VX_LUT_LOAD), 0);
        EXPECT_TRUE(Own() == Curve::Preset(preset));
    }
    std::string whole;
    // Reads up to a null byte, which the text doesn't have, so the whole file comes in one call.
    std::getline(std::ifstream(folder + "/curve.xml"), whole, '\0');
    // Seventeen significant digits bring a double back bit by bit, which the comparisons with ==
    // above need.
    EXPECT_NE(whole.find("\n        <Value_1>0.10000000000000001</Value_1>\n"), whole.npos);
    EXPECT_EQ(File(VX_LUT_LOAD, "none.xml"), 1000 + error::cannotReadFile);
    EXPECT_EQ(File(VX_LUT_SAVE, "none/curve.xml"), 1000 + error::cannotOpenFile);

    Use(VX_CURVE_RED);
    const auto load = [&](const std::string &text) {
        // The stream is a temporary: it is closed at the end of this statement, so the file is
        // complete before it is loaded.
        std::ofstream(folder + "/curve.xml") << text;
        return File(VX_LUT_LOAD);
    };
    const std::pair<const char *, const char *> damages[] = {
        {">64<", ">128<"},      {"Equal>0", "Equal>1"},   {">0.5<", ">0.5x<"},  {">0.5<", ">nan<"},
        {">1<", ">1.0000001<"}, {"Value_63", "Value_64"}, {"</CameraLUT>", ""},
    };
    // Each damage is refused and leaves the red curve in force. A pattern that no longer occurs
    // would leave the file whole, and the load would then return 0 and fail the check.
    for (const auto &[from, to] : damages) {
        EXPECT_EQ(load(std::regex_replace(whole, std::regex(from), to)), 1000 + error::formatMismatch) << to;
        EXPECT_TRUE(Own() == Curve::Preset(VX_CURVE_RED));
    }
    EXPECT_EQ(load(std::regex_replace(whole, std::regex(">0.5<"), ">0.5 <")), 0);

    // The generator has its default seed, so the rounds are the same in every run. A changed byte
    // may still give a valid file, for example by another digit; then the new curve is taken,
    // otherwise the old one must stay.
    std::mt19937 random;
    for (int round = 0; round < 300; round++) {
        std::string text = whole;
        text[random() % text.size()] = static_cast<char>(random());
        const Curve before = Own();
        const int code = load(text);
        EXPECT_TRUE(code == 0 || (code == 1000 + error::formatMismatch && Own() == before)) << round;
    }
}

TEST_F(ThreadsCurves, MoveWhileLiveAndComeBackWithTheCamera)
{
    Open("Picture=flat:64\nUnplug=3\n");
    Use(VX_CURVE_NEGATIVE, VX_LUT_LOCATION_CONVERSION);
    for (const uint32_t event : {VX_EVENT_IMAGE_READY, VX_EVENT_RECONNECTED}) Watch(handle, event);
    const auto next = [&] {
        EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
        return static_cast<uint8_t>(pixels[middle]);
    };
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    // A negative curve applied twice gives 64 again, and one not applied gives 64 as well, so 191
    // shows that it acted exactly once after each move.
    for (const uint32_t place :
         {VX_LUT_LOCATION_CAMERA, VX_LUT_LOCATION_CONVERSION, VX_LUT_LOCATION_CAMERA}) {
        ASSERT_EQ(Set(vx_LUT, VX_LUT_SET_LOCATION, place), 0);
        ASSERT_EQ(vx_ForceTrigger(handle), 0);
        EXPECT_NEAR(next(), 191, 1) << place;
    }
    ASSERT_EQ(vx_ForceTrigger(handle), 0); // the camera goes, and the picture comes when it is back
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_NEAR(next(), 191, 1);
}

TEST_F(ThreadsCurves, ActOnlyIfAnUnpluggedCameraAcceptedThem)
{
    Open("Picture=flat:64\n");
    Use(VX_CURVE_NEGATIVE);
    // The file is written while the camera is there, so that the load further down can fail for
    // the missing camera alone.
    ASSERT_EQ(File(VX_LUT_SAVE), 0);
    Use(VX_CURVE_GAIN_2);
    Watch(handle, VX_EVENT_RECONNECTED);
    {
        const CameraApiLock camera(static_cast<int>(handle)); // without which it can't come back
        ASSERT_EQ(vx_Renumerate(handle, 0), 0);
        const CurveSettings before = camera->colors.Curve().GetSettings();
        const auto set = [&](uint32_t mode) {
            return vx_SetCameraLUT(handle, mode, 64, nullptr, nullptr, nullptr);
        };
        // The braces make all seven calls, from left to right, before the first code is checked.
        // The settings are compared once after them.
        for (const int code :
             {SetGamma(200), vx_SetGamma(handle, 200), File(VX_LUT_LOAD), set(0), set(VX_CAMERA_LUT_FORCED),
              Set(vx_LUT, VX_LUT_SET_CURVE, Curve::Preset(VX_CURVE_WARM).ToRecord()),
              Set(vx_DeviceFeature, VX_FEATURE_SET_RAW_CURVE, 1)})
            EXPECT_EQ(code, VX_NO_CAMERA);
        EXPECT_TRUE(camera->colors.Curve().GetSettings() == before);
        EXPECT_EQ(State(), 0x210);
        // The place alone may change while the camera is away. It shows in the state after the
        // return: 0x210 becomes 0x220, and the gain of 2 makes 128 of 64.
        EXPECT_EQ(Set(vx_LUT, VX_LUT_SET_LOCATION, VX_LUT_LOCATION_CONVERSION), 0);
    }
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_EQ(State(), 0x220);
    EXPECT_NEAR(Take()[middle], 128, 1);
}

} // namespace
