// Manual white balance, as applications ask for it.
#include "api/call.h"
#include "simulatedcameras.h"

namespace {

// Set and Get send a 4-byte value through the same call. Set hands back the result code, so
// refusals can be tested; Get expects success and returns the value.
class ManualWhiteBalance : public SimulatedCameras {
protected:
    void Open(int sensor)
    {
        Connect("[Camera1]\nSensor=" + std::to_string(sensor));
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    void TearDown() override { vx_ExitCamera(handle); }
    int Set(uint32_t command, uint32_t value) { return vx_ColorTemperature(handle, command, &value, 4); }
    uint32_t Get(uint32_t command)
    {
        uint32_t value = 0;
        EXPECT_EQ(vx_ColorTemperature(handle, command, &value, 4), 0);
        return value;
    }
    std::array<int, 3> Gains()
    {
        // The colour is part of the command: VX_GAIN_QUERY plus 1, 2 or 3 asks for one gain, which
        // comes back as the return value.
        const auto ask = [&](int color) {
            return vx_SetHardwareGain(handle, VX_GAIN_QUERY + color, -1, -1, -1);
        };
        return {ask(1), ask(2), ask(3)};
    }
};

TEST_F(ManualWhiteBalance, ATemperatureHasItsGainsWhateverCameBefore)
{
    Open(19);
    EXPECT_EQ(Get(VX_COLOR_TEMPERATURE_GET), 5000u);
    EXPECT_EQ(Get(VX_COLOR_TEMPERATURE_GET_MIN), 2200u);
    // 3000 comes twice because its gains must not build on those already set: the repeat has to
    // give {4, 0, 20} again.
    const std::pair<uint32_t, std::array<int, 3>> cases[] = {
        {3000, {4, 0, 20}}, {3000, {4, 0, 20}}, {5000, {12, 0, 6}}, {6500, {15, 0, 2}}};
    for (const auto &[kelvin, gains] : cases) {
        EXPECT_EQ(Set(VX_COLOR_TEMPERATURE_SET, kelvin), 0);
        EXPECT_EQ(Gains(), gains) << kelvin;
    }

    // 4000 is a valid temperature, so the call with size 8 can fail for its size alone.
    uint32_t value = 4000;
    EXPECT_EQ(Set(VX_COLOR_TEMPERATURE_SET, 2199), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(VX_COLOR_TEMPERATURE_SET, 10001), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(VX_COLOR_TEMPERATURE_SET_MODEL, 3), VX_NOT_SUPPORTED);
    EXPECT_EQ(Set(VX_COLOR_TEMPERATURE_SET_PRESET, 1), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_ColorTemperature(handle, VX_COLOR_TEMPERATURE_SET, &value, 8), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_ColorTemperature(handle, VX_COLOR_TEMPERATURE_SET, nullptr, 4),
              TranslateErrorCode(error::nullPointer));
    // Command 20 is answered with 0 yet sets nothing: temperature and gains are still those of
    // 6500, the last case.
    EXPECT_EQ(Set(20, 4000), 0);
    EXPECT_EQ(Get(VX_COLOR_TEMPERATURE_GET), 6500u);
    EXPECT_EQ(Gains(), cases[3].second);
}

TEST_F(ManualWhiteBalance, AnotherModelRaisesTheTemperatureToItsLeast)
{
    Open(561);
    ASSERT_EQ(Get(VX_COLOR_TEMPERATURE_GET_MIN), 2240u);
    // The first model's least is set on purpose: the new model's least is higher, so the
    // temperature has to move.
    ASSERT_EQ(Set(VX_COLOR_TEMPERATURE_SET, 2240), 0);
    const auto before = Gains();
    ASSERT_EQ(Set(VX_COLOR_TEMPERATURE_SET_MODEL, VX_RGB_SRGB_D65), 0);
    EXPECT_GT(Get(VX_COLOR_TEMPERATURE_GET), 2240u);
    EXPECT_EQ(Get(VX_COLOR_TEMPERATURE_GET), Get(VX_COLOR_TEMPERATURE_GET_MIN));
    EXPECT_NE(Gains(), before);
}

TEST_F(ManualWhiteBalance, MonochromeHasNoTemperature)
{
    Open(18);
    // Get would expect success, so the query goes through Set, which returns the code.
    EXPECT_EQ(Set(VX_COLOR_TEMPERATURE_GET, 0), VX_NOT_SUPPORTED);
}

TEST_F(ManualWhiteBalance, MultipliersCanOnlyBeRead)
{
    Open(19);
    EXPECT_EQ(vx_SetWhiteBalance(handle, 1), VX_FAILURE);
    EXPECT_EQ(vx_SetWhiteBalanceMultipliers(handle, 2, 2, 2), VX_FAILURE);
    // Starting from zeros shows that both ones were really written. A null pointer for green is
    // accepted.
    double red = 0, blue = 0;
    EXPECT_EQ(vx_GetWhiteBalanceMultipliers(handle, &red, nullptr, &blue), 0);
    EXPECT_EQ(red, 1);
    EXPECT_EQ(blue, 1);
}

} // namespace
