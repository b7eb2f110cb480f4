// The conversion engine of one camera: turns raw frames into pictures in the application's colour mode.
// Setters take effect with the next conversion; conversions and setters may come from any thread.
#pragma once
#include "core/errors.h"
#include "core/geometry.h"
#include "device/renderer/colormodes.h"
#include <cstddef>
#include <cstdint>
#include <memory>

namespace renderer {

// One conversion. The engine checks that everything it will touch lies inside the two buffers.
struct ImageDescriptor {
    const uint8_t *source = nullptr; // first sample of the raw area
    size_t sourceBytes = 0;          // readable from there
    size_t sourcePitch = 0;
    PixelType pixelType = PixelType::Invalid;
    ColorKind sensorColor = ColorKind::Mono;
    Rect area; // of the sensor; its size is that of the raw image

    uint8_t *target = nullptr;
    size_t targetBytes = 0;
    int targetWidth = 0, targetHeight = 0, targetBitsPerPixel = 0;
    size_t targetPitch = 0;
    uint32_t colorMode = 0;

    bool flip = false, mirror = false;
    bool lateLines = false; // the first byte of each line is missing (module cameras)
    bool parallel = true;
};

// Sums that some cameras deliver with a frame.
struct CameraStatistics {
    uint32_t brightness, red, green, blue, brightnessCount, colorCount;
};

namespace conversionflags {
inline constexpr uint32_t noHotPixels = 0x001, noSoftwareGains = 0x002, cameraColorStatistics = 0x100,
                          cameraBrightness = 0x200;
}

struct Means {
    double overall = 0, red = 0, green = 0, blue = 0;
};

// What the engine needs of its camera; it is read at the start of a conversion.
struct CameraFacts {
    uint16_t sensorId = 0;
    bool tenBitGamma = false;
    double tenBitGammaValue = 1;
    // The software look-up curve and gamma come with the look-up table; until then they are neutral.
    double gamma = 1;
};

class CEngine {
public:
    explicit CEngine(const CameraFacts &facts);
    ~CEngine();

    KEM_RETURN_CODE ConvertImage(const ImageDescriptor &image, uint32_t flags = 0,
                                 const CameraStatistics *statistics = nullptr);
    Means GetMeans() const; // of the last conversion

    // Further setters and getters as the engine's features ask for them.

private:
    struct State;
    std::unique_ptr<State> state;
};

} // namespace renderer
