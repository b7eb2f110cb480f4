// What a picture by the SDK's image-processing library costs besides that library's own time.
#include "device/renderer/engine.h"
#include "devicedriver/talvo/ipl.h"
#include "formats/sdkformats.h"
#include <benchmark/benchmark.h>
#include <chrono>

namespace {

using namespace talvo::ipl;
using formats::PixelType;

// Compares the engine's whole conversion with the bare call into the outside library for the same
// frame and target. Both are timed in the same iteration by one helper, which runs a callable once
// and returns its time in microseconds. The smallest time of each survives the loop, and their
// difference is reported as the cost besides the library.
double MicrosecondsOf(const auto &work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count();
}

// The library's conversion and the plain call take turns, and the fastest run of each counts.
void BesidesOutsideLibrary(benchmark::State &state)
{
    if (!IsUsable()) return state.SkipWithError("ORVO_TALVO_SDK_PATH doesn't lead to the stand-in");
    const int width = static_cast<int>(state.range(0)), height = static_cast<int>(state.range(1));
    // One byte a pixel goes in and three come out, which is also the target pitch given below.
    std::vector<uint8_t> frame(size_t(width) * height, 100), picture(3 * frame.size());
    const renderer::ImageDescriptor image{.source = frame.data(),
                                          .sourceBytes = frame.size(),
                                          .pixelType = PixelType::BayerGR8,
                                          .sensorColor = formats::ColorKind::Bayer,
                                          .area = RectOf(0, 0, width, height),
                                          .target = picture.data(),
                                          .targetBytes = picture.size(),
                                          .targetWidth = width,
                                          .targetHeight = height,
                                          .targetPitch = 3 * size_t(width),
                                          .colorMode = VX_CM_BGR8_PACKED};
    const uint32_t from = PixelFormatFromPixelType(image.pixelType),
                   to = PixelFormatFromPixelType(PixelType::BGR8);
    // Wrapped once before the loop, so the bare time holds nothing but the call itself.
    const Owned source = Pixels{from, frame.data(), frame.size(), width, height}.AsImage();
    renderer::CEngine engine;
    double bare = 1e9, whole = 1e9;
    for (auto _ : state) {
        bare = std::min(bare, MicrosecondsOf([&] {
                            Make(api.Image_ConvertToBuffer, api.Image_Destruct, source.get(), to,
                                 picture.data(), picture.size(), 2U);
                        }));
        whole = std::min(whole, MicrosecondsOf([&] { engine.ConvertImage(image); }));
    }
    state.counters["outside_us"] = bare;
    // A whole time of 50 with a bare one of 45 leaves 5 microseconds.
    state.counters["besides_us"] = whole - bare;
}
// The second size has 64 times the pixels of the first, which tells a fixed cost for each picture
// from one that grows with it.
BENCHMARK(BesidesOutsideLibrary)->Args({32, 16})->Args({256, 128})->Unit(benchmark::kMicrosecond);

} // namespace
