// Questions are answered by the same facts as the settings that they are about.
#include "core/errors.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include <array>
#include <vector>

namespace {

// Compares what a camera answers about its abilities with the result codes of the settings that
// those answers describe. A test describes its cameras to Plug, selects one with Open and then
// calls getters and setters through the helpers. Open leaves the camera in the shared handle,
// which the helpers and direct calls use, so it has to follow Plug and come before them. Feature
// and Auto hand back the result code instead of checking it, because a refusal is often the
// expected answer.
class Questions : public SimulatedCameras {
protected:
    // Sections are numbered from 1, so cameras[0] becomes [Camera1] and is opened with Open(1).
    void Plug(const std::vector<std::string> &cameras)
    {
        std::string all;
        for (size_t i = 0; i < cameras.size(); i++)
            all += "[Camera" + std::to_string(i + 1) + "]\n" + cameras[i] + "\n";
        Connect(all);
    }
    void Open(uint32_t camera)
    {
        // The handle goes in as the number of the camera. A failed assertion here leaves this
        // helper but not the test that called it.
        handle = camera;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0) << camera;
    }
    int Feature(uint32_t number, uint32_t value) const { return Set(vx_DeviceFeature, number, value); }
    // The value travels both ways: a setter reads it and a getter overwrites it. The second value
    // that the call takes is a plain 0 here, so settings with two values call the function
    // directly.
    int Auto(uint32_t code, double &value) const
    {
        double max = 0;
        return vx_SetAutoParameter(handle, static_cast<int32_t>(code), &value, &max);
    }
};

TEST_F(Questions, AreAnsweredOrRefused)
{
    Plug({"Sensor=119", "Sensor=74"});
    Open(1);
    const std::pair<Function, uint32_t> supported[] = {
        {vx_FaceDetection, VX_FACE_GET_SUPPORTED},
        {vx_ImageStabilization, VX_STABILIZATION_GET_SUPPORTED},
        {vx_ScenePreset, VX_SCENE_GET_SUPPORTED}};
    for (const auto &[group, question] : supported)
        for (uint32_t number = 0; number < 30; number++) {
            // Starts at 77 so that the expected 0 must have been written by the call and cannot be
            // a leftover.
            uint32_t word = 77;
            const int code = group(handle, number, &word, sizeof word);
            // Having no support is still a successful answer: the question returns 0 and writes 0,
            // while the other numbers below 30 are refused.
            EXPECT_EQ(code, number == question ? 0 : VX_NOT_SUPPORTED) << number;
            if (number == question) { EXPECT_EQ(word, 0u); }
        }
    for (const uint32_t number : {VX_FEATURE_GET_NOISE_REDUCTION, VX_FEATURE_SET_NOISE_REDUCTION,
                                  VX_FEATURE_GET_MOVIE_PIPELINE, VX_FEATURE_HAS_MODULE_TIME})
        EXPECT_EQ(Feature(number, 1), VX_NOT_SUPPORTED) << number;
    // Unlike the numbers above, this question is answered, with 0, and not refused.
    EXPECT_EQ(Get<uint32_t>(vx_DeviceFeature, VX_FEATURE_HAS_I2C_COMMAND, 0xF0F0), 0u);

    double value = 1;
    ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, value), 0);
    EXPECT_EQ(Auto(VX_AUTO_GET_REFERENCE_DEFAULT, value), 0);
    EXPECT_EQ(Auto(VX_AUTO_GET_SKIP_RANGE, value), VX_NOT_SUPPORTED);
    Open(2);
    // The getter may have overwritten value, so it is set to 1 again. The assignment yields the
    // variable itself, which the reference parameter needs.
    ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_GAIN, value = 1), 0);
    EXPECT_EQ(Auto(VX_AUTO_GET_REFERENCE_DEFAULT, value), VX_NOT_SUPPORTED);
}

TEST_F(Questions, ReturnWhatCanBeSet)
{
    const std::vector<std::string> cameras = {"Sensor=538\nBoard=0x84",
                                              "Sensor=550\nBoard=0x84",
                                              "Sensor=567",
                                              "Sensor=556",
                                              "Sensor=558\nBoard=0x8A",
                                              "Sensor=572",
                                              "Sensor=81",
                                              "Sensor=19",
                                              "Sensor=104",
                                              "Sensor=119",
                                              "Sensor=523"};
    Plug(cameras);
    for (uint32_t camera = 1; camera <= cameras.size(); camera++) {
        SCOPED_TRACE(cameras[camera - 1]);
        Open(camera);
        const uint32_t offered = Get<uint32_t>(vx_DeviceFeature, VX_FEATURE_GET_SUPPORTED);
        // The bit must be set exactly when the setting succeeds, so both a promise that is refused
        // and an ability that goes unannounced fail. The setting is really made and stays in force
        // afterwards.
        const auto agrees = [&](uint32_t bit, uint32_t number, uint32_t value) {
            EXPECT_EQ((offered & bit) != 0, Feature(number, value) == 0) << number;
        };
        agrees(VX_FEATURE_SUPPORTS_LEVEL_TRIGGER, VX_FEATURE_SET_LEVEL_TRIGGER, 0);
        agrees(VX_SHUTTER_ROLLING, VX_FEATURE_SET_SHUTTER, VX_SHUTTER_ROLLING);

        // The greatest position is itself allowed: the limit that the question reports is
        // inclusive.
        const auto place = Get<VxPoint>(vx_AOI, VX_AOI_GET_POSITION_MAX);
        EXPECT_EQ(Set(vx_AOI, VX_AOI_SET_POSITION, place), 0) << place.x;

        for (const uint32_t mode : {VX_LOG_RESPONSE_BY_EXPOSURE, VX_LOG_RESPONSE_MANUAL}) {
            Feature(VX_FEATURE_SET_LOG_MODE, mode); // which few sensors have
            uint32_t images = 0;
            ASSERT_EQ(vx_GetSupportedTestImages(handle, &images), 0);
            // The bit moves up through all 32 places and becomes 0 when it leaves the top, which
            // ends the loop.
            for (uint32_t image = 1; image; image <<= 1)
                if (images & image) { EXPECT_EQ(vx_SetSensorTestImage(handle, image, 0), 0) << image; }
            ASSERT_EQ(vx_SetSensorTestImage(handle, 0, 0), 0);
        }

        const auto greatest = [&] {
            return Get<VxIntegerRange>(vx_PixelClock, VX_PIXEL_CLOCK_GET_RANGE).max;
        };
        // Has to be read before the next line, because agrees switches the extended clocks on
        // where the camera has them.
        const uint32_t usual = greatest();
        agrees(VX_FEATURE_SUPPORTS_EXTENDED_CLOCKS, VX_FEATURE_SET_EXTENDED_CLOCKS, 1);
        if (offered & VX_FEATURE_SUPPORTS_EXTENDED_CLOCKS) { EXPECT_GT(greatest(), usual); }

        // The loop variable is a double because Auto takes its value by reference. A refusal is
        // ignored: the question and the setting must agree in whichever state results.
        for (double bySensor : {0, 1}) {
            Auto(VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, bySensor);
            EXPECT_EQ(Get<uint32_t>(vx_AutoParameter, VX_AUTO_HAS_PEAK),
                      Set(vx_AutoParameter, VX_AUTO_PEAK_SET_MODE, VX_AUTO_ON) == 0);
            Set(vx_AutoParameter, VX_AUTO_PEAK_SET_MODE, VX_AUTO_OFF);
        }
        const int corrections = vx_SetColorCorrection(handle, VX_COLOR_CORRECTION_QUERY_SUPPORTED, nullptr);
        // Each correction is one bit. The loop ends below VX_COLOR_CORRECTION_WITH_FACTOR, so that
        // bit is not tried by itself.
        for (int mode = 1; mode < VX_COLOR_CORRECTION_WITH_FACTOR; mode <<= 1)
            if (corrections & mode) {
                EXPECT_EQ(vx_SetColorCorrection(handle, mode, nullptr), 0) << mode;
                EXPECT_EQ(vx_SetColorCorrection(handle, VX_QUERY, nullptr), mode);
            }
    }
}

TEST_F(Questions, KnowWhatASmallLogicLacksWithoutAMemory)
{
    // Both cameras have the same board number, so the sensor alone makes the difference: the first
    // is expected to lack both abilities and the second to have them.
    Plug({"Sensor=19\nBoard=0x62", "Sensor=561\nBoard=0x62"});
    for (const uint32_t camera : {1, 2}) {
        Open(camera);
        const uint32_t has = camera == 2;
        EXPECT_EQ(Get<uint32_t>(vx_Trigger, VX_TRIGGER_HAS_BURST), has);
        EXPECT_EQ(Get<uint32_t>(vx_TriggerDebounce, VX_DEBOUNCE_GET_MODE_SUPPORTED) != 0, has);
    }
}

TEST_F(Questions, KnowTheOldFormsOfSeveralAreas)
{
    Plug({"Sensor=566", "Sensor=564", "Sensor=80", "Sensor=104"});
    // The last two fields are the codes expected for a record that is too short. A camera with the
    // form objects to the parameter, and one with the other form does not support the call. The
    // first two cameras report no old form and yet return 0 for both.
    const struct {
        uint32_t camera, forms;
        int grid, stripes;
    } cases[] = {{1, 0, 0, 0},
                 {2, 0, 0, 0},
                 {3, VX_AOI_FORM_GRID, VX_INVALID_PARAMETER, VX_NOT_SUPPORTED},
                 {4, VX_AOI_FORM_STRIPES, VX_NOT_SUPPORTED, VX_INVALID_PARAMETER}};
    for (const auto &[camera, forms, grid, stripes] : cases) {
        SCOPED_TRACE(camera);
        Open(camera);
        EXPECT_EQ(Get<uint32_t>(vx_AOI, VX_AOI_GET_OLD_FORMS), forms);
        EXPECT_EQ(Set(vx_AOI, VX_AOI_SET_GRID, 0), grid); // a record that is too short
        EXPECT_EQ(Set(vx_AOI, VX_AOI_SET_STRIPES, 0), stripes);
    }
}

TEST_F(Questions, AnswerNumbersOutOfRangeWithWhatIsInForce)
{
    Plug({"Sensor=566\nBoard=0x8A", "Sensor=554"});
    Open(1);
    for (const uint32_t mode : {0, 3, 4, 100})
        EXPECT_EQ(Set(vx_Transfer, VX_TRANSFER_SET_MODE, mode), VX_INVALID_PARAMETER) << mode;
    // The refused modes must have left the mode in force untouched.
    EXPECT_EQ(Get<uint32_t>(vx_Transfer, VX_TRANSFER_GET_MODE), VX_TRANSFER_TO_HOST);

    // Set first so that the query after the refused modes has something to show other than the
    // live mode.
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    for (const int mode : {0x100, 0x2000})
        EXPECT_EQ(vx_SetExternalTrigger(handle, mode), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_QUERY), VX_TRIGGER_SOFTWARE);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_LIVE), 0);

    // Each row holds the setter, the getter, the value given and the value reported. These
    // settings are not refused when out of range but limited: -5 becomes 0 and 300 becomes 255,
    // while 2000 is kept.
    const std::array<std::array<double, 4>, 4> cases = {{
        {VX_AUTO_SET_SKIP, VX_AUTO_GET_SKIP, -5, 0},
        {VX_AUTO_SET_SKIP, VX_AUTO_GET_SKIP, 2000, 2000},
        {VX_AUTO_SET_WHITE_BALANCE_SKIP, VX_AUTO_GET_WHITE_BALANCE_SKIP, -5, 0},
        {VX_AUTO_SET_REFERENCE, VX_AUTO_GET_REFERENCE, 300, 255},
    }};
    // Taken as a copy because Auto writes the answer into value.
    for (auto [set, get, value, reported] : cases) {
        EXPECT_EQ(Auto(static_cast<uint32_t>(set), value), 0);
        EXPECT_EQ(Auto(static_cast<uint32_t>(get), value), 0);
        EXPECT_EQ(value, reported) << get;
    }

    Open(2);
    // The boundary from both sides: 7 is still accepted and 8 is refused.
    for (const auto &[value, code] : {std::pair(7u, 0), {8u, VX_INVALID_PARAMETER}})
        EXPECT_EQ(vx_SetSensorTestImage(handle, VX_TEST_IMAGE_CHESSBOARD, value), code);
    double none = 0;
    EXPECT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET_LONG_RATE, &none, sizeof none), VX_NOT_SUPPORTED);
}

TEST_F(Questions, ReturnTheGainsForWhiteBalanceAsTheyWereSet)
{
    Plug({"Sensor=19"});
    Open(1);
    // Neighbouring ranges such as 50 to 80 and 10 to 30 do not overlap, so a new lower limit may
    // not be checked against the old upper one, nor the reverse.
    for (const auto &[min, max] : {std::pair(50.0, 80.0), {10.0, 30.0}, {60.0, 90.0}}) {
        double from = min, to = max;
        ASSERT_EQ(vx_SetAutoParameter(handle, VX_AUTO_SET_WHITE_BALANCE_GAINS, &from, &to), 0);
        ASSERT_EQ(vx_SetAutoParameter(handle, VX_AUTO_GET_WHITE_BALANCE_GAINS, &from, &to), 0);
        EXPECT_EQ(std::pair(from, to), std::pair(min, max));
    }
}

TEST_F(Questions, ReturnThePlaceOfAPartialReadoutThatIsYetToCome)
{
    Plug({"Sensor=80", "Sensor=554"});
    Open(1);
    // The position is given before the readout is switched on, and must be reported in both modes.
    ASSERT_EQ(Feature(VX_FEATURE_SET_PARTIAL_POSITION, 100), 0);
    for (const uint32_t mode : {0, 1}) {
        ASSERT_EQ(Feature(VX_FEATURE_SET_PARTIAL_READOUT, mode), 0);
        EXPECT_EQ(Get<uint32_t>(vx_DeviceFeature, VX_FEATURE_GET_PARTIAL_POSITION), 100u);
    }
    Open(2);
    EXPECT_EQ(Feature(VX_FEATURE_SET_PARTIAL_POSITION, 100), VX_NOT_SUPPORTED);
}

TEST_F(Questions, KnowWhereNoCurveActs)
{
    Plug({"Sensor=19\nBoard=0x40", "Sensor=119"});
    const struct {
        uint32_t camera;
        int without, with; // colour modes
    } cases[] = {{1, VX_CM_UYVY_BAYER_PACKED, VX_CM_UYVY_PACKED},
                 {2, VX_CM_CBYCRY_PACKED, VX_CM_BGR8_PACKED}};
    for (const auto &[camera, without, with] : cases) {
        SCOPED_TRACE(camera);
        Open(camera);
        // The gamma is set while the colour mode has no use for a curve. It must be accepted and
        // reported as not applied, then take effect once the second mode is chosen, without being
        // set again.
        ASSERT_EQ(vx_SetColorMode(handle, without), 0);
        ASSERT_EQ(Set(vx_Gamma, VX_GAMMA_SET, 200), 0);
        EXPECT_EQ(Get<VxLutState>(vx_LUT, VX_LUT_GET_STATE).flags, VX_LUT_NOT_APPLIED);
        ASSERT_EQ(vx_SetColorMode(handle, with), 0);
        EXPECT_TRUE(Get<VxLutState>(vx_LUT, VX_LUT_GET_STATE).flags & VX_LUT_IN_CONVERSION);
    }
}

} // namespace
