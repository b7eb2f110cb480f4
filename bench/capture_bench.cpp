// What the way of a frame costs besides the bare conversion of the same frames. The simulated camera writes
// each slot once and then sends it as it is, so that nothing is measured but the way.
#include "../tests/capturecamera.h"
#include "core/jpeg.h"
#include "core/library.h"
#include "devicedriver/talvo/driver.h"
#include "devicedriver/talvo/scan.h"
#include <benchmark/benchmark.h>
#include <filesystem>
#include <fstream>
#include <thread>
#include <unistd.h>

namespace {

// Pairs each bare cost with the way of a frame under names that differ only in their first part,
// so the difference between the two lines is what capture adds. Way and WayBehindSdk each build a
// camera and hand it to Travel, which sets the colour mode, adds the images, starts video and
// counts Frame events. The bare runs call the converter or the JPEG reader directly, with the same
// eight targets and the same flat grey of 100. All are registered before main starts, by the
// initializer of a constant.
struct Format {
    const char *name;
    uint32_t colorMode, converter;
    int bitsPerPixel;
};
constexpr Format formats[] = {{"raw", 11, VX_CONVERTER_HARDWARE, 8}, {"BGR8", 1, VX_CONVERTER_NORMAL, 24}};
constexpr uint16_t smallSensor = 19, largeSensor = 561; // 0.36 and 5 megapixels
constexpr Format compressed{"JPEG", VX_CM_BGR8_PACKED, VX_CONVERTER_JPEG, 24};
constexpr uint16_t cameraModule = 523; // 5 megapixels
constexpr int images = 8;

// The level of 100 is also the byte that BareConversion fills its sources with, so both convert
// the same picture.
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
    // The division yields 93 sources for 0.36 million pixels, but only 6 for 5 million, where the
    // minimum of 10 takes over.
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
    // One thread, as in Travel, or the two times couldn't be compared.
    conversion.parallel = false;
    size_t frame = 0;
    for (auto _ : state) {
        // Sources and targets turn independently: with 10 and 8 of them, the same pair meets again
        // after 40 frames.
        conversion.source = source[frame % sources].data();
        conversion.target = target[frame % images].data();
        engine.ConvertImage(conversion);
        frame++;
    }
}

// Of the frame that a module with a flat picture sends.
void BareDecoding(benchmark::State &state, uint16_t sensorId, const Format &)
{
    const auto &type = simulation::FindModel(sensorId)->type;
    const size_t pitch = 3 * size_t(type.width);
    std::vector<std::vector<uint8_t>> target(images, std::vector<uint8_t>(pitch * type.height, 100));
    std::vector<uint8_t> source(pitch * type.height);
    // The source is first as large as the raw picture, to give the writer room, and then shrinks
    // to the length that was written, so the reader gets the compressed bytes alone.
    source.resize(jpeg::Write(source, target[0].data(), pitch, type.width, type.height, jpeg::Layout::Bgr,
                              simulation::Readout::Finish().quality));
    size_t frame = 0;
    for (auto _ : state)
        jpeg::Read(std::span<const uint8_t>(source), jpeg::Layout::Bgr, target[frame++ % images], pitch);
}

void Travel(benchmark::State &state, CaptureCamera &camera, uint16_t sensorId, const Format &format)
{
    // This is a setting of the whole library and stays off for the benchmarks that follow.
    CLibrary::Instance().parallel = false;
    const auto &model = *simulation::FindModel(sensorId);
    camera.capture.SetColorMode(format.colorMode, format.converter);
    camera.AddImages(images, model.type.width, model.type.height, format.bitsPerPixel);
    camera.capture.CaptureVideo(100);
    // Each call of deliver stands for 100 iterations, so the reported time is that of one frame.
    constexpr uint32_t batch = 100;
    uint32_t wanted = 0;
    const auto deliver = [&] {
        wanted += batch;
        // The count is compared with a running total, so frames that arrive beyond one batch count
        // towards the next.
        while (camera.CountOf(CaptureEvent::Frame) < wanted)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    deliver(); // the first frames are drawn, into memory that nobody has touched yet
    while (state.KeepRunningBatch(batch)) deliver();
    camera.capture.StopCapture();
    if (camera.capture.GetCaptureStatus().total) state.SkipWithError("frames were lost");
}

void Way(benchmark::State &state, uint16_t sensorId, const Format &format)
{
    CaptureCamera camera(Flat(sensorId));
    Travel(state, camera, sensorId, format);
}

// The same camera behind the stand-in for the SDK, which reads its cameras when the scan starts.
std::shared_ptr<talvo::Camera> FindBehindSdk(uint16_t sensorId)
{
    const auto folder = std::filesystem::temp_directory_path() / ("vexo-bench-" + std::to_string(::getpid()));
    std::filesystem::create_directory(folder);
    // Each section ends with a flush, so the file is complete on disk when the scan starts,
    // although the stream is still open.
    std::ofstream file(folder / "simulation.ini");
    // Both sensors are written whichever is asked for, with the sensor's number as the serial
    // number that the search below compares.
    for (int number = 1; const uint16_t id : {smallSensor, largeSensor})
        file << "[Camera" << number++ << "]\nBoard=0xE1\nPicture=flat:100\nPace=free\nSensor=" << id
             << "\nSerial=" << id << std::endl;
    ::setenv("VEXO_CONFIG_DIR", folder.c_str(), 1);
    talvo::Scan::Instance().Start();
    std::filesystem::remove_all(folder);
    return talvo::Scan::Instance().Find(
        [=](auto &camera) { return camera.serial == std::to_string(sensorId); });
}

void WayBehindSdk(benchmark::State &state, uint16_t sensorId, const Format &format)
{
    const auto found = FindBehindSdk(sensorId);
    if (!found) return state.SkipWithError("ORVO_TALVO_SDK_PATH doesn't lead to the stand-in");
    const auto &type = simulation::FindModel(sensorId)->type;
    CaptureCamera camera(talvo::MakeDriver(found), type.width, type.height);
    Travel(state, camera, sensorId, format);
}

void Add(const char *what, decltype(Way) *run, uint16_t sensorId, const Format &format)
{
    // The camera module isn't the small sensor either and so gets the name of 5 megapixels.
    const std::string size = sensorId == smallSensor ? "/0.4MP/" : "/5MP/";
    // The work is done on other threads than the benchmark's, so the processor time is that of the
    // whole process.
    benchmark::RegisterBenchmark((what + size + format.name).c_str(), run, sensorId, format)
        ->MeasureProcessCPUTime()
        ->UseRealTime()
        ->Unit(benchmark::kMicrosecond);
}

const bool registered = [] {
    for (const uint16_t sensorId : {smallSensor, largeSensor})
        for (const Format &format : formats) {
            Add("Conversion", BareConversion, sensorId, format);
            Add("Way", Way, sensorId, format);
            Add("WayBehindSdk", WayBehindSdk, sensorId, format);
        }
    // Decoding takes the name of the conversion, so that it stands beside the way of the same JPEG
    // frames.
    Add("Conversion", BareDecoding, cameraModule, compressed);
    Add("Way", Way, cameraModule, compressed);
    return true;
}();

} // namespace
