// What it costs to open a camera and to change a setting, through the exports. Pauses for the hardware's sake
// take no time, so that what remains is the library's own work and that of the simulated camera.
#include "oslib/time.h"
#include "vexo.h"
#include <benchmark/benchmark.h>
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace {

constexpr struct {
    const char *name;
    uint32_t cameraId;
} cameras[] = {{"MT9V022", 1}, {"IMX250", 2}};

// The simulated cameras are read once, with the first list of them.
void Connect()
{
    const auto folder = std::filesystem::temp_directory_path() / ("vexo-bench-" + std::to_string(::getpid()));
    std::filesystem::create_directory(folder);
    std::ofstream(folder / "simulation.ini") << "[Camera1]\nSerial=1\nCameraId=1\nSensor=19\n"
                                                "[Camera2]\nSerial=2\nCameraId=2\nSensor=561\nBoard=0x62\n";
    ::setenv("VEXO_CONFIG_DIR", folder.c_str(), 1);
    oslib::ScalePauses(0);
    VxCameraList list{};
    vx_GetCameraList(&list);
    std::filesystem::remove_all(folder);
}

void OpenAndClose(benchmark::State &state, uint32_t cameraId)
{
    Connect();
    for (auto _ : state) {
        uint32_t handle = cameraId;
        if (vx_InitCamera(&handle, nullptr) || vx_ExitCamera(handle)) state.SkipWithError("refused");
    }
}

// Each change goes to and fro between two values of a setting.
constexpr struct Change {
    const char *name;
    int (*make)(uint32_t handle, bool other);
} changes[] = {
    {"exposure",
     [](uint32_t handle, bool other) {
         double set;
         return vx_SetExposureTime(handle, other ? 2 : 3, &set);
     }},
    {"gain",
     [](uint32_t handle, bool other) { return vx_SetHardwareGain(handle, other ? 10 : 40, 0, 0, 0); }},
    {"area",
     [](uint32_t handle, bool other) { return vx_SetImageAOI(handle, 0, 0, other ? 640 : 320, 240); }},
    {"colours",
     [](uint32_t handle, bool other) {
         return vx_SetColorMode(handle, other ? VX_CM_SENSOR_RAW8 : VX_CM_BGR8_PACKED);
     }},
};

void Set(benchmark::State &state, uint32_t cameraId, const Change &change)
{
    Connect();
    uint32_t handle = cameraId;
    if (vx_InitCamera(&handle, nullptr)) return state.SkipWithError("no camera");
    bool other = false;
    for (auto _ : state)
        if (change.make(handle, other = !other)) state.SkipWithError("refused");
    vx_ExitCamera(handle);
}

const bool registered = [] {
    for (const auto &[camera, id] : cameras) {
        const auto add = [name = std::string(camera)](const std::string &what, auto... run) {
            benchmark::RegisterBenchmark((what + "/" + name).c_str(), run...)
                ->MeasureProcessCPUTime()
                ->UseRealTime()
                ->Unit(benchmark::kMicrosecond);
        };
        add("Open", OpenAndClose, id);
        for (const Change &change : changes) add(std::string("Set/") + change.name, Set, id, change);
    }
    return true;
}();

} // namespace
