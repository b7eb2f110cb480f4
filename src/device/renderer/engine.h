// The conversion engine of one camera: turns raw frames into pictures in the application's colour mode.
// Settings take effect with the next conversion; conversions and setters may come from any thread.
#pragma once
#include "core/geometry.h"
#include "device/renderer/colormodes.h"
#include "device/renderer/convert.h"
#include "device/renderer/tables.h"
#include <cstddef>
#include <cstdint>
#include <memory>

namespace renderer {

// One conversion. The engine checks that everything it will touch lies inside the two buffers.
struct ImageDescriptor {
    const uint8_t *source = nullptr; // first sample of the raw area
    size_t sourceBytes = 0;          // readable from the first sample on; of a JPEG frame its exact size
    size_t sourcePitch = 0;
    PixelType pixelType = PixelType::Invalid;
    ColorKind sensorColor = ColorKind::Mono;
    Rect area; // on the sensor; the raw image has the same size

    uint8_t *target = nullptr;
    Place place = {}; // where the picture begins in the target; pixels around it stay as they are
    size_t targetBytes = 0;
    int targetWidth = 0, targetHeight = 0, targetBitsPerPixel = 0;
    size_t targetPitch = 0;
    uint32_t colorMode = 0;

    bool flip = false, mirror = false;
    bool firstByteMissing = false; // the first byte of each line is missing (module cameras)
    bool processedOutside = false; // the SDK's image-processing library converts frames of all formats
    bool isCorrected = false;      // the camera has made the colours, and corrected them
    bool parallel = true;
    const Toning *toning = nullptr; // if set, it replaces the engine's
    formats::LineOrder order = {};

    bool NeedsOutside() const; // only the SDK's library can process this frame
};

// Sums that some cameras deliver with a frame.
struct CameraStatistics {
    uint32_t brightness, red, green, blue, brightnessCount, colorCount;
};

// What the library needn't do for a frame, as the camera has done it: correct hot pixels, apply colour gains,
// measure colours or brightness.
namespace conversionflags {
inline constexpr uint32_t noHotPixels = 0x001, noSoftwareGains = 0x002, cameraColorStatistics = 0x100,
                          cameraBrightness = 0x200;
}

class CEngine {
public:
    CEngine();
    ~CEngine();

    void ConvertImage(ImageDescriptor image, uint32_t flags = 0);

    // What applications set. The matrix follows from the colour correction, the toning from the tone curve,
    // the colour gains from the sensor.
    struct Settings {
        uint32_t bayerMode = VX_BAYER_NORMAL; // 0 acts as VX_BAYER_BEST
        Gains whiteBalance = {1, 1, 1};
        uint8_t edgeStrength = 0; // 0: off; of 1 to 32 the smallest sharpens most
        bool operator==(const Settings &) const = default;
    };
    Settings GetSettings() const;
    void Apply(const Settings &next);

    void SetBayerConversionMode(uint32_t mode);
    void SetColorCorrection(const Matrix &matrix); // identity: none
    void SetToning(const Toning &toning);
    void SetWhiteBalanceGains(const Gains &gains);
    void SetSoftwareColorGains(double red, double green, double blue);
    void SetEdgeStrength(uint32_t strength);

private:
    template <class Change> void Set(Change change);

    struct State;
    std::unique_ptr<State> state;
};

} // namespace renderer
