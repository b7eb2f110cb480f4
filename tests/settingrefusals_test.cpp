// Settings that can't act are refused, and change nothing.
#include "core/errors.h"
#include "simulatedcameras.h"
#include "vexo.h"

namespace {

class SettingRefusals : public SimulatedCameras {};

TEST_F(SettingRefusals, TellWhatCannotAct)
{
    Connect("[Camera1]\nSensor=19\n[Camera2]\nSensor=76\n");
    uint32_t camera = 1, module = 2;
    ASSERT_EQ(vx_InitCamera(&camera, nullptr), 0);
    ASSERT_EQ(vx_InitCamera(&module, nullptr), 0);
    const int offset = vx_SetBlCompensation(camera, VX_BLACK_LEVEL_ASK_OFFSET, 0, 0);
    for (const int wrong : {300, -2})
        EXPECT_EQ(vx_SetBlCompensation(camera, 0, wrong, 0), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetBlCompensation(camera, VX_BLACK_LEVEL_ASK_OFFSET, 0, 0), offset);

    double value = 1;
    EXPECT_EQ(vx_Exposure(camera, VX_EXPOSURE_GET_LONG_RATE, &value, sizeof value), VX_NOT_SUPPORTED);

    double on = 1, balances = 0;
    ASSERT_EQ(vx_SetAutoParameter(camera, VX_AUTO_SET_BALANCE, &on, nullptr), 0);
    ASSERT_EQ(vx_SetBinning(camera, VX_VERTICAL_2), 0);
    ASSERT_EQ(vx_SetAutoParameter(camera, VX_AUTO_GET_BALANCE, &balances, nullptr), 0);
    EXPECT_EQ(balances, 0);
    ASSERT_EQ(vx_SetColorMode(camera, VX_CM_UYVY_BAYER_PACKED), 0); // samples in place of colours
    EXPECT_EQ(vx_SetAutoParameter(camera, VX_AUTO_SET_BALANCE, &on, nullptr),
              1000 + error::whiteBalanceColorMode);

    char *pixels = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_SetColorMode(camera, VX_CM_RGB8_PLANAR), 0);
    ASSERT_EQ(vx_AllocImageMem(camera, 752, 480, 24, &pixels, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(camera, pixels, id), 0);
    ASSERT_EQ(vx_FreezeVideo(camera, VX_WAIT), 0);
    uint32_t counts[768];
    EXPECT_EQ(vx_GetImageHistogram(camera, id, static_cast<uint8_t>(VX_CM_RGB8_PLANAR), counts),
              1000 + error::invalidColorFormat);

    EXPECT_EQ(vx_SetSaturation(module, 999, 100), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetSaturation(module, 100, 100), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_SetSaturation(module, VX_SATURATION_ASK_U, 0), 100);
}

} // namespace
