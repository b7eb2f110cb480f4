// What the automatics add to the way of a 5-megapixel frame: the meter's share, as it measures every fifth
// frame. Compare with Way/5MP.
#include "device/autocontrol/meter.h"
#include <benchmark/benchmark.h>

namespace {

using autocontrol::Meter;

void Measure(benchmark::State &state, uint32_t colorMode, bool peakWhite, uint8_t rest)
{
    constexpr int width = 2456, height = 2054;
    const size_t pitch = width * formats::LayoutOf(colorMode).Bytes();
    std::vector<uint8_t> pixels(pitch * height, rest);
    // The peak-white automatic looks for a part that is white.
    if (rest > 100) std::fill_n(pixels.begin(), pitch * (height / 5), 255);
    Image picture;
    picture.pixels = pixels.data();
    picture.pitch = pitch;
    picture.frame.area = RectOf(0, 0, width, height);
    picture.frame.colorMode = colorMode;

    Meter::Request request;
    if (peakWhite)
        request.skip[Meter::peakWhite] = 4;
    else
        request.skip[Meter::brightness] = request.skip[Meter::colors] = 4;
    Meter meter;
    meter.SetRequest(request);
    for (auto _ : state) benchmark::DoNotOptimize(meter.Measure(picture, 0, {}));
}

const bool registered = [] {
    for (const auto &[name, colorMode] :
         {std::pair<std::string, uint32_t>("raw", VX_CM_SENSOR_RAW8), {"BGR8", VX_CM_BGR8_PACKED}}) {
        const auto add = [&, name = name, colorMode = colorMode](const char *what, bool peakWhite,
                                                                 uint8_t rest) {
            benchmark::RegisterBenchmark((what + ("/5MP/" + name)).c_str(), Measure, colorMode, peakWhite,
                                         rest)
                ->Unit(benchmark::kMicrosecond);
        };
        add("WayPlusExposureAndBalance", false, 128);
        add("WayPlusPeakWhite", true, 128);
        add("WayPlusPeakWhiteTooDark", true, 50);
    }
    return true;
}();

} // namespace
