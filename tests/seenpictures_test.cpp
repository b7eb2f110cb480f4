// Automatics measure what the application sees, whatever happens to a picture between sensor and memory.
#include "simulatedcameras.h"
#include "vexo.h"
#include <functional>

namespace {

// The parameter is a sensor and its board.
class SeenPictures : public SimulatedCameras, public testing::WithParamInterface<std::pair<int, int>> {
protected:
    static constexpr int width = 128, height = 64;

    // Runs also when an assertion ends the test early, so the camera is left before the next
    // parameter.
    ~SeenPictures() override { vx_ExitCamera(handle); }

    // The brightness of one quarter, as the automatic exposure measures it and as the picture has it.
    void ExpectSeen()
    {
        // The lower right quarter, 64 by 32 pixels. An area that is mirrored or shifted wrongly
        // falls on other pixels.
        constexpr int partWidth = width / 2, partHeight = height / 2;
        VxRect area{};
        ASSERT_EQ(vx_AOI(handle, VX_AOI_GET, &area, sizeof area), 0);
        ASSERT_EQ(std::pair(area.width, area.height), std::pair(width, height));
        // The offset of the AOI is added here but not in the loop over the memory, which begins
        // with the first pixel of the AOI.
        const VxRect part{area.x + partWidth, area.y + partHeight, partWidth, partHeight};
        ASSERT_EQ(Set(vx_AOI, VX_AOI_SET_BRIGHTNESS_AREA, part), 0);
        const auto automatic = [this](int code, double value) {
            ASSERT_EQ(vx_SetAutoParameter(handle, code, &value, nullptr), 0);
        };
        automatic(VX_AUTO_SET_SKIP, 0), automatic(VX_AUTO_SET_EXPOSURE, 1);
        for (int frame = 0; frame < 3; frame++) ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        VxAutoInfo info{};
        ASSERT_EQ(vx_GetAutoInfo(handle, &info), 0);
        // Switched off only after its measurement has been read; the memory still holds the last
        // of the three frames.
        automatic(VX_AUTO_SET_EXPOSURE, 0);
        int sum = 0;
        // char may be signed, and without the cast pixels above 127 would then lower the sum. The
        // index relies on rows of exactly 128 bytes.
        for (int y = partHeight; y < height; y++)
            for (int x = partWidth; x < width; x++) sum += uint8_t(pixels[y * width + x]);
        EXPECT_NEAR(info.brightness, sum / (partWidth * partHeight), 12); // only some pixels are measured
    }

    char *pixels = nullptr;
    int32_t id = 0;
};

TEST_P(SeenPictures, AreWhatTheAutomaticExposureMeasures)
{
    const auto [sensor, board] = GetParam();
    Connect("[Camera1]\nPicture=ramp\nPace=free\nSensor=" + std::to_string(sensor) +
            "\nBoard=" + std::to_string(board) + "\n");
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    // One byte for each pixel, as the memory of 8 bits and the sum in ExpectSeen() need it.
    ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
    ASSERT_EQ(vx_AllocImageMem(handle, width, height, 8, &pixels, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    const auto second = [&](uint32_t percent) {
        return Set(vx_Exposure, VX_EXPOSURE_SET_DUAL_RATIO, percent);
    };
    const auto feature = [&](uint32_t number, uint32_t value) {
        return Set(vx_DeviceFeature, number, value);
    };
    // Each of these may be refused by some sensors.
    const std::function<int()> kinds[] = {
        [] { return 0; },
        [&] { return second(50); },
        [&] { return second(100), feature(VX_FEATURE_SET_PARTIAL_READOUT, 1); },
        [&] {
            // The | makes both settings and reports a refusal of either. In the kind before, the
            // comma drops the answer of second(100), so only the partial readout decides.
            return feature(VX_FEATURE_SET_PARTIAL_LINES, 16) |
                   feature(VX_FEATURE_SET_PARTIAL_SECOND_POSITION, 40);
        },
    };
    constexpr uint32_t upDown = VX_MIRROR_UP_DOWN, leftRight = VX_MIRROR_LEFT_RIGHT;
    for (const uint32_t mirror : {0U, upDown, leftRight, upDown | leftRight}) {
        // The defaults return once for each mirror, not for each kind, so a kind starts from what
        // the one before left. That makes the order of the kinds matter: second(100) takes back
        // second(50).
        ASSERT_EQ(vx_ResetToDefault(handle) | vx_SetColorMode(handle, VX_CM_MONO8), 0);
        ASSERT_EQ(vx_SetRopEffect(handle, mirror), 0);
        for (const auto &kind : kinds) {
            SCOPED_TRACE(testing::Message() << "mirror " << mirror << " kind " << &kind - kinds);
            // A refused kind is passed over without a failure.
            if (kind() != 0) continue;
            // ExpectSeen() insists on an AOI as large as the memory, whatever the kind has done to
            // it.
            ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, width, height), 0);
            ExpectSeen();
        }
    }
}
// Sensor 104 is measured on two boards, 0x84 and 0x60.
INSTANTIATE_TEST_SUITE_P(, SeenPictures,
                         testing::Values(std::pair(18, 0x84), std::pair(104, 0x84), std::pair(105, 0x8A),
                                         std::pair(542, 0x8A), std::pair(564, 0x8A), std::pair(80, 0x60),
                                         std::pair(104, 0x60)));

} // namespace
