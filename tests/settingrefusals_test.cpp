// Settings that can't act are refused, and change nothing.
#include "core/errors.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include <functional>

namespace {

// Makes calls that a camera cannot carry out, or only in part, and checks both the returned code
// and what is in force afterwards. The tests connect simulated cameras with chosen sensors and
// work on their handles. One leads a colour camera through modes that rule out certain features,
// one runs a table of sensors, calls and expected codes, and one compares older calls with newer
// ones for the same setting.
class SettingRefusals : public SimulatedCameras {};

TEST_F(SettingRefusals, ReportWhatCannotAct)
{
    Connect("[Camera1]\nSensor=19\n[Camera2]\nSensor=76\n");
    uint32_t camera = 1, module = 2;
    ASSERT_EQ(vx_InitCamera(&camera, nullptr), 0);
    ASSERT_EQ(vx_InitCamera(&module, nullptr), 0);
    // Read before the wrong values are tried, to show that they leave the offset alone.
    const int offset = vx_SetBlCompensation(camera, VX_BLACK_LEVEL_QUERY_OFFSET, 0, 0);
    for (const int wrong : {300, -2})
        EXPECT_EQ(vx_SetBlCompensation(camera, 0, wrong, 0), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetBlCompensation(camera, VX_BLACK_LEVEL_QUERY_OFFSET, 0, 0), offset);

    double value = 1;
    EXPECT_EQ(vx_Exposure(camera, VX_EXPOSURE_GET_LONG_RATE, &value, sizeof value), VX_NOT_SUPPORTED);

    double on = 1, balances = 0;
    ASSERT_EQ(vx_SetAutoParameter(camera, VX_AUTO_SET_WHITE_BALANCE, &on, nullptr), 0);
    ASSERT_EQ(vx_SetBinning(camera, VX_VERTICAL_2), 0);
    // Automatic white balance was accepted, but with vertical binning it must read as off.
    ASSERT_EQ(vx_SetAutoParameter(camera, VX_AUTO_GET_WHITE_BALANCE, &balances, nullptr), 0);
    EXPECT_EQ(balances, 0);
    ASSERT_EQ(vx_SetColorMode(camera, VX_CM_UYVY_BAYER_PACKED), 0); // samples in place of colours
    // Errors that have no code of their own in the interface come out as the internal number plus
    // 1000.
    EXPECT_EQ(vx_SetAutoParameter(camera, VX_AUTO_SET_WHITE_BALANCE, &on, nullptr),
              1000 + error::whiteBalanceColorMode);

    char *pixels = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_SetColorMode(camera, VX_CM_RGB8_PLANAR), 0);
    ASSERT_EQ(vx_AllocImageMem(camera, 752, 480, 24, &pixels, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(camera, pixels, id), 0);
    // Waits for the image, so the histogram is refused for its colour format and not for want of a
    // picture.
    ASSERT_EQ(vx_FreezeVideo(camera, VX_WAIT), 0);
    // Room for 256 counts in each of three colours.
    uint32_t counts[768];
    EXPECT_EQ(vx_GetImageHistogram(camera, id, static_cast<uint8_t>(VX_CM_RGB8_PLANAR), counts),
              1000 + error::invalidColorFormat);

    // The range is checked before the support: 999 is invalid for any camera, whereas 100 is a
    // proper value that this one can't apply.
    EXPECT_EQ(vx_SetSaturation(module, 999, 100), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetSaturation(module, 100, 100), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetSaturation(module, VX_SATURATION_QUERY_U, 0), 100);
}

// What a sensor lacks is refused, whichever call asks for it.
TEST_F(SettingRefusals, NobodyTakesWhatTheSensorLacks)
{
    constexpr int missing = VX_NOT_SUPPORTED, wrong = VX_INVALID_PARAMETER;
    // The helpers from here on each return a call that still lacks its camera, so that the table
    // can hold calls of different kinds. VX_KEEP leaves a gain alone, so a row can test master or
    // red by itself.
    const auto gain = [](int master, int red) {
        return [=](uint32_t camera) { return vx_SetHardwareGain(camera, master, red, VX_KEEP, VX_KEEP); };
    };
    // For calls that take a command number, a record and its size. The lambda keeps its own copy
    // of the record and is mutable because the call gets a pointer that it may write through.
    const auto command = [](Function function, uint32_t number, auto record) {
        return [=](uint32_t camera) mutable { return function(camera, number, &record, sizeof record); };
    };
    const auto automatic = [](uint32_t number) {
        return [=](uint32_t camera) {
            double value = 20;
            return vx_SetAutoParameter(camera, static_cast<int32_t>(number), &value, nullptr);
        };
    };
    const auto trigger = [](int mode) {
        return [=](uint32_t camera) { return vx_SetExternalTrigger(camera, mode); };
    };
    const auto boost = [](uint32_t camera) { return vx_SetGainBoost(camera, 1); };
    const auto pixels = [](uint32_t camera) {
        return vx_SetBadPixelCorrection(camera, VX_HOTPIXEL_BY_SENSOR, 7);
    };
    const auto testImage = [](uint32_t value) {
        return [=](uint32_t camera) { return vx_SetSensorTestImage(camera, VX_TEST_IMAGE_WHITE, value); };
    };
    // An empty list of knee points: a sensor that has them finds the list wrong, one without the
    // list fails in another way, as the rows for 542 and 18 show.
    const auto noKnees = [](uint32_t camera) {
        const VxKneePoints none{};
        return vx_SetHdrKneepoints(camera, &none, sizeof none);
    };
    // Switching the correction off is accepted even where switching it on is not supported.
    const auto noise = [&](uint32_t on) {
        return command(vx_DeviceFeature, VX_FEATURE_SET_FPN_CORRECTION, on);
    };
    const auto temperature = command(vx_ColorTemperature, VX_COLOR_TEMPERATURE_SET, 5000U);
    const auto measure = command(vx_AOI, VX_AOI_SET_BRIGHTNESS_AREA, VxRect{0, 0, 100, 100});
    // Several calls appear with more than one sensor or value, so that a refusal can be told from
    // a call that never works: gain boost is missing on 20 but taken on 21, and 41 refuses a
    // master gain but takes a red one.
    const struct {
        int sensor;
        std::function<int(uint32_t camera)> call;
        int code;
    } cases[] = {
        {41, gain(50, VX_KEEP), missing},
        {41, gain(0, 50), 0},
        {4, gain(50, VX_KEEP), missing},
        {119, gain(VX_KEEP, 50), missing},
        {66, temperature, missing},
        {519, temperature, missing},
        {20, boost, missing},
        {21, boost, 0},
        {538, pixels, wrong},
        {1, pixels, 0},
        {74, command(vx_Exposure, VX_EXPOSURE_SET, 5.0), VX_FAILURE},
        {76, command(vx_AOI, VX_AOI_SET_POSITION, VxPoint{16, 16}), wrong},
        {119, [](uint32_t camera) { return vx_SetSubSampling(camera, VX_HORIZONTAL_2 | VX_VERTICAL_2); },
         missing},
        {119, measure, missing},
        {119, automatic(VX_AUTO_SET_REFERENCE), 0},
        {119, automatic(VX_AUTO_SET_SPEED), missing},
        {76, automatic(VX_AUTO_SET_HIGHEST_GAIN), missing},
        {74, automatic(VX_AUTO_SET_LONGEST_EXPOSURE), missing},
        {523, trigger(VX_TRIGGER_SOFTWARE), missing},
        {540, trigger(VX_TRIGGER_RISING), missing},
        {540, trigger(VX_TRIGGER_SOFTWARE), 0},
        {561, testImage(0), 0},
        {561, testImage(5), wrong},
        {19, testImage(5), 0},
        {542, noKnees, wrong},
        {18, noKnees, VX_FAILURE},
        {542, noise(0), 0},
        {542, noise(1), missing},
    };
    std::string cameras;
    // The place in the table gives the camera's number, so row 0 becomes Camera1. Each row has a
    // camera to itself, even where a sensor repeats, and no call can affect another row.
    for (const auto &row : cases)
        cameras +=
            "[Camera" + std::to_string(&row - cases + 1) + "]\nSensor=" + std::to_string(row.sensor) + '\n';
    Connect(cameras);
    for (const auto &row : cases) {
        // Id 0 asks for a camera that is still free. None is closed in this loop, so cameras and
        // rows go in step.
        uint32_t camera = 0;
        ASSERT_EQ(vx_InitCamera(&camera, nullptr), 0);
        EXPECT_EQ(row.call(camera), row.code) << "sensor " << row.sensor << ", row " << &row - cases;
    }
}

TEST_F(SettingRefusals, TheOldCallsReportWhatIsInForce)
{
    Connect("[Camera1]\nSensor=81\n[Camera2]\nSensor=539\n");
    uint32_t e2v = 1, imx = 2;
    ASSERT_EQ(vx_InitCamera(&e2v, nullptr) | vx_InitCamera(&imx, nullptr), 0);
    // Asks by the newer call, to be compared with what the older one reports.
    const auto modeOf = [&] {
        uint32_t mode = 0;
        EXPECT_EQ(vx_HotPixel(e2v, VX_HOTPIXEL_GET_MODE, &mode, sizeof mode), 0);
        return mode;
    };
    // The second round starts from the mode that the newer call left behind, and the older call
    // must be able to switch the correction on from there too.
    for (int i = 0; i < 2; i++) {
        ASSERT_EQ(vx_SetBadPixelCorrection(e2v, VX_HOTPIXEL_BY_SENSOR, 0), 0);
        EXPECT_EQ(vx_SetBadPixelCorrection(e2v, VX_QUERY, 0), VX_HOTPIXEL_BY_SENSOR);
        EXPECT_EQ(modeOf(), VX_HOTPIXEL_BY_SENSOR);
        ASSERT_EQ(vx_SetBadPixelCorrection(e2v, VX_HOTPIXEL_OFF, 0), 0);
        // The two calls differ here on purpose: the older one reports off, while the newer one is
        // back at the mode of a freshly opened camera. Only the newer command below makes it read
        // off.
        EXPECT_EQ(vx_SetBadPixelCorrection(e2v, VX_QUERY, 0), VX_HOTPIXEL_OFF);
        EXPECT_EQ(modeOf(), VX_HOTPIXEL_BY_SENSOR) << "as at opening";
        ASSERT_EQ(vx_HotPixel(e2v, VX_HOTPIXEL_NOT_BY_SENSOR, nullptr, 0), 0);
        EXPECT_EQ(modeOf(), VX_HOTPIXEL_OFF);
    }

    const int mode = vx_SetBlCompensation(imx, VX_QUERY, 0, 0);
    // Asks for the opposite mode together with a new offset. The mode stays as it was, but the
    // offset of 9 is taken.
    ASSERT_EQ(vx_SetBlCompensation(imx, !mode, 9, 0), 0);
    EXPECT_EQ(vx_SetBlCompensation(imx, VX_QUERY, 0, 0), mode);
    EXPECT_EQ(vx_SetBlCompensation(imx, VX_BLACK_LEVEL_QUERY_OFFSET, 0, 0), 9);

    // An old gamma waits for a mode that shows it.
    ASSERT_EQ(vx_SetColorMode(imx, VX_CM_SENSOR_RAW8) | vx_SetGamma(imx, 200), 0);
    VxLutState state{};
    ASSERT_EQ(vx_LUT(imx, VX_LUT_GET_STATE, &state, sizeof state), 0);
    // Raw samples don't pass through the table, so the gamma is kept and reported as not applied.
    EXPECT_EQ(state.flags, VX_LUT_NOT_APPLIED);
    // The change of mode alone must bring the gamma into force, without setting it again.
    ASSERT_EQ(vx_SetColorMode(imx, VX_CM_BGR8_PACKED), 0);
    ASSERT_EQ(vx_LUT(imx, VX_LUT_GET_STATE, &state, sizeof state), 0);
    EXPECT_NE(state.flags, VX_LUT_NOT_APPLIED);
}

} // namespace
