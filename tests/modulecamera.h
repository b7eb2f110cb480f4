// A simulated camera module, opened as applications do, and what its pictures show.
#pragma once
#include "api/call.h"
#include "cameraevents.h"
#include "simulatedcameras.h"

using Color = std::array<int, 3>; // blue, green, red

inline int CodeFor(KEM_RETURN_CODE code) { return TranslateErrorCode(code); }

class ModuleCamera : public SimulatedCameras {
protected:
    explicit ModuleCamera(int sensorId) : sensorId(sensorId) {}
    void Open(const std::string &more = "")
    {
        Connect("[Camera1]\nSensor=" + std::to_string(sensorId) + "\n" + more);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    // In the smallest format, with a lens that stands still.
    void OpenForPictures(const std::string &more = "")
    {
        Open(more);
        ASSERT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, 31), 0);
        ASSERT_EQ(vx_SetFrameRate(handle, 30, nullptr), 0);
        ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 180), 0);
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, 24, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
    }
    ~ModuleCamera() override { vx_ExitCamera(handle); }

    int Auto(int code, double first, double second = 0) const
    {
        return vx_SetAutoParameter(handle, code, &first, &second);
    }
    void Take(int pictures = 1) const
    {
        while (pictures--) ASSERT_EQ(vx_FreezeVideo(handle, 1000), 0);
    }
    Color At(int x, int y) const
    {
        const auto *pixel = reinterpret_cast<uint8_t *>(pixels) + 3 * (y * width + x);
        return {pixel[0], pixel[1], pixel[2]};
    }
    // The mean over the upper half, where nothing moves.
    double Mean(const std::function<int(int x, int y)> &value) const
    {
        double sum = 0, count = 0;
        for (int y = 0; y < height / 2; y += 5)
            for (int x = 0; x < width - 1; x += 3) sum += value(x, y), count++;
        return sum / count;
    }
    double MeanOf(int color) const
    {
        return Mean([&](int x, int y) { return At(x, y)[color]; });
    }

    // To compare later pictures with a first one, at a fixed exposure; in green, unless a colour is named.
    void OpenAndKeepPicture(std::optional<int> jpegQuality = {})
    {
        OpenForPictures();
        ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, 0), 0);
        if (jpegQuality) { ASSERT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_JPEG_QUALITY, *jpegQuality), 0); }
        Take();
        kept.assign(pixels, pixels + 3 * width * height);
    }
    int Kept(int x, int y, int color = 1) const { return kept[3 * (y * width + x) + color]; }
    // How far a new picture lies from the wanted one, in green.
    double Differs(const std::function<int(int x, int y)> &wanted) const
    {
        Take();
        return Mean([&](int x, int y) { return std::abs(At(x, y)[1] - wanted(x, y)); });
    }

    static constexpr int width = 640, height = 480;
    int sensorId;
    char *pixels = nullptr;
    int image = 0;
    std::vector<uint8_t> kept;
};
