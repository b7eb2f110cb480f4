// White balance by hand, as applications ask for it.
#include "api/frame.h"
#include "simulatedcameras.h"

namespace {

class WhiteByHand : public SimulatedCameras {
protected:
    void Open(int sensor)
    {
        Connect("[Camera1]\nSensor=" + std::to_string(sensor));
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    void TearDown() override { vx_ExitCamera(handle); }
    uint32_t handle = 0;
};

TEST_F(WhiteByHand, MultipliersCanOnlyBeRead)
{
    Open(19);
    EXPECT_EQ(vx_SetWhiteBalance(handle, 1), VX_FAILURE);
    EXPECT_EQ(vx_SetWhiteBalanceMultipliers(handle, 2, 2, 2), VX_FAILURE);
    double red = 0, blue = 0;
    EXPECT_EQ(vx_GetWhiteBalanceMultipliers(handle, &red, nullptr, &blue), 0);
    EXPECT_EQ(red, 1);
    EXPECT_EQ(blue, 1);
}

} // namespace
