// What it costs to paint a picture of five megapixels, compared with its conversion on one thread.
#include "device/display/paint.h"
#include "device/renderer/engine.h"
#include "oslib/time.h"
#include <benchmark/benchmark.h>

namespace {

// Converts a raw frame into a picture and paints that same picture into a buffer of 32-bit pixels,
// over and over. One clock runs across both steps, and its reading in between splits the time. The
// two sums give the counter, which is thus a ratio of averages and not of best runs. The cases
// differ in the colour mode, the size of the target and its rotation.
constexpr int width = 2448, height = 2048;

// Painting and conversion take turns, so that a busy machine slows them alike. The time reported is that of
// painting.
void Paint(benchmark::State &state, uint32_t colorMode, display::Placement placement)
{
    ImageStore store;
    const Image raw = store.Allocate(width, height, 8);
    Image image = store.Allocate(width, height, formats::ColorModeBitsPerPixel(colorMode));
    image.frame.colorMode = colorMode;
    // The low byte of each product gives a pattern instead of a flat picture: 0, 7, 14 up to 252,
    // and then 3.
    for (size_t i = 0; i < raw.bytes; i++) raw.pixels[i] = static_cast<uint8_t>(i * 7);
    const renderer::ImageDescriptor conversion{.source = raw.pixels,
                                               .sourceBytes = raw.bytes,
                                               .sourcePitch = raw.pitch,
                                               .pixelType = formats::PixelType::BayerRG8,
                                               .sensorColor = formats::ColorKind::Bayer,
                                               .area = RectOf(0, 0, width, height),
                                               .target = image.pixels,
                                               .targetBytes = image.bytes,
                                               .targetWidth = width,
                                               .targetHeight = height,
                                               .targetBitsPerPixel = image.bitsPerPixel,
                                               .targetPitch = image.pitch,
                                               .colorMode = colorMode,
                                               .parallel = false};
    renderer::CEngine engine;
    std::vector<uint32_t> pixels(size_t(placement.width) * placement.height);
    double converting = 0, painting = 0;
    for (auto _ : state) {
        const oslib::CCounter time;
        engine.ConvertImage(conversion);
        const double converted = time.ElapsedUs();
        display::Paint({pixels.data(), placement.width, placement.height}, image, placement);
        // If the clock shows 5000 after the conversion and 6200 after painting, 1200 microseconds
        // belong to painting, reported as 0.0012 seconds.
        const double painted = time.ElapsedUs() - converted;
        state.SetIterationTime(painted / 1e6);
        converting += converted;
        painting += painted;
    }
    // With 1200 against 5000 microseconds this is 0.24.
    state.counters["x conversion"] = painting / converting;
}

const bool registered = [] {
    const auto add = [](const char *name, uint32_t colorMode, display::Placement placement) {
        benchmark::RegisterBenchmark(name, Paint, colorMode, placement)
            ->UseManualTime()
            ->Unit(benchmark::kMillisecond);
    };
    // 1280 by 1024 is about half the picture's width and height, so painting has to scale; the
    // whole cases paint pixel for pixel.
    add("Paint/BGR8/fitted", VX_CM_BGR8_PACKED, {1280, 1024});
    add("Paint/BGR8/turned", VX_CM_BGR8_PACKED, {1280, 1024, display::Rotation::Quarter});
    add("Paint/BGR8/whole", VX_CM_BGR8_PACKED, {width, height});
    add("Paint/BGRA8/whole", VX_CM_BGRA8_PACKED, {width, height});
    add("Paint/UYVY/fitted", VX_CM_UYVY_PACKED, {1280, 1024});
    return true;
}();

} // namespace
