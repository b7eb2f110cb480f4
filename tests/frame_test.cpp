// The frame around each export.
#include "core/library.h"
#include "device/device.h"
#include "vexo.h"
#include <gtest/gtest.h>

// Puts a bare CDevice into the library to see what calls for absent hardware answer: a handle
// without a camera gives 1, whereas with a camera vx_SetHue returns 125 but leaves 32 in
// lastError.
TEST(Frame, AnswersOfFormerHardware)
{
    EXPECT_EQ(vx_SetHue(0, 5), 1);
    EXPECT_EQ(vx_SetHue(128, 5), 1);
    const auto camera = std::make_shared<CDevice>();
    const auto handle = static_cast<uint32_t>(CLibrary::Instance().Add(camera));
    EXPECT_EQ(vx_SetVideoMode(handle, 0x8000), 3);
    EXPECT_EQ(camera->lastError, 0);
    EXPECT_EQ(vx_SetHue(handle, 5), 125);
    EXPECT_EQ(camera->lastError, 32);
    // Returns 0 and leaves lastError alone, so the 32 still comes from the hue call.
    EXPECT_EQ(vx_SetDisplaySize(handle), 0);
    EXPECT_EQ(camera->lastError, 32);
    EXPECT_EQ(vx_SetVideoCrossbar(handle, 0x18000), 0);
    EXPECT_EQ(vx_SetVideoCrossbar(handle, 0x7FFF), 125);
    EXPECT_EQ(vx_SetScaler(handle, 1.0F), 125);
    CLibrary::Instance().Remove(static_cast<int>(handle));
    EXPECT_EQ(vx_SetHue(handle, 0x8000), 1);
}
