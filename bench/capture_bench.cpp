// What the road of a frame costs beside the bare conversion of the same frames. The simulated camera writes
// each slot once and then sends it as it is, so that nothing is measured but the road.
#include "../tests/capturecamera.h"
#include "core/library.h"
#include <benchmark/benchmark.h>
#include <thread>

namespace {

struct Format {
    const char *name;
    uint32_t colorMode, converter;
    int bitsPerPixel;
};
constexpr Format formats[] = {{"raw", 11, VX_CONVERTER_HARDWARE, 8}, {"BGR8", 1, VX_CONVERTER_NORMAL, 24}};
constexpr uint16_t smallSensor = 19, largeSensor = 561; // 0.36 and 5 megapixels
constexpr int images = 8;

simulation::CameraSettings Flat(uint16_t sensorId)
{
    simulation::CameraSettings settings;
    settings.sensorId = sensorId;
    settings.picture = simulation::CameraSettings::Picture::Flat;
    settings.level = 100;
    settings.freePace = true;
    return settings;
}

void BareConversion(benchmark::State &state, uint16_t sensorId, const Format &format)
{
    const auto *model = simulation::FindModel(sensorId);
    const size_t width = model->type.width, height = model->type.height;
    const size_t sources =
        std::max<size_t>(10, (32 << 20) / (width * height)); // as many as the pool has slots
    std::vector<std::vector<uint8_t>> source(sources, std::vector<uint8_t>(width * height, 100));
    const size_t pitch = width * format.bitsPerPixel / 8;
    std::vector<std::vector<uint8_t>> target(images, std::vector<uint8_t>(pitch * height));

    renderer::CEngine engine;
    renderer::ImageDescriptor conversion;
    conversion.sourceBytes = width * height;
    conversion.sourcePitch = width;
    conversion.pixelType = formats::PixelType::BayerRG8;
    conversion.sensorColor = formats::ColorKind::Bayer;
    conversion.area = RectOf(0, 0, model->type.width, model->type.height);
    conversion.targetBytes = pitch * height;
    conversion.targetWidth = model->type.width;
    conversion.targetHeight = model->type.height;
    conversion.targetBitsPerPixel = format.bitsPerPixel;
    conversion.targetPitch = pitch;
    conversion.colorMode = format.colorMode;
    conversion.parallel = false;
    size_t frame = 0;
    for (auto _ : state) {
        conversion.source = source[frame % sources].data();
        conversion.target = target[frame % images].data();
        engine.ConvertImage(conversion);
        frame++;
    }
}

void Road(benchmark::State &state, uint16_t sensorId, const Format &format)
{
    CLibrary::Instance().parallel = false;
    CaptureCamera camera(Flat(sensorId));
    const auto &model = camera.simulated->model;
    camera.capture.SetColorMode(format.colorMode, format.converter);
    camera.AddImages(images, model.type.width, model.type.height, format.bitsPerPixel);
    camera.capture.CaptureVideo(100);
    constexpr uint32_t batch = 100;
    uint32_t wanted = 0;
    const auto deliver = [&] {
        wanted += batch;
        while (camera.CountOf(CaptureEvent::Frame) < wanted)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    deliver(); // the first frames are drawn, into memory that nobody has touched yet
    while (state.KeepRunningBatch(batch)) deliver();
    camera.capture.StopCapture();
    if (camera.capture.GetCaptureStatus().total) state.SkipWithError("frames were lost");
}

const bool registered = [] {
    for (const uint16_t sensorId : {smallSensor, largeSensor})
        for (const Format &format : formats) {
            const auto add = [&](const char *what, auto *run) {
                const std::string size = sensorId == smallSensor ? "/0.4MP/" : "/5MP/";
                benchmark::RegisterBenchmark((what + size + format.name).c_str(), run, sensorId, format)
                    ->MeasureProcessCPUTime()
                    ->UseRealTime()
                    ->Unit(benchmark::kMicrosecond);
            };
            add("Conversion", BareConversion);
            add("Road", Road);
        }
    return true;
}();

} // namespace
