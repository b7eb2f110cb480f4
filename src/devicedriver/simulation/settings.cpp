#include "devicedriver/simulation/settings.h"
#include "core/library.h"
#include "core/settings.h"
#include "devicedriver/simulation/chip.h"
#include <cstdlib>

namespace simulation {
namespace {

void ReadPicture(const std::string &text, CameraSettings &camera)
{
    using enum CameraSettings::Picture;
    const size_t colon = text.find(':');
    const std::string kind = text.substr(0, colon), value = colon < text.size() ? text.substr(colon + 1) : "";
    if (kind == "ramp") {
        camera.picture = Ramp;
    } else if (kind == "flat") {
        camera.picture = Flat;
        camera.level = static_cast<uint16_t>(std::strtoul(value.c_str(), nullptr, 0));
    } else if (kind == "file") {
        camera.picture = File;
        camera.file = value;
    }
}

CameraSettings ReadCamera(const char *section)
{
    const auto number = [section](const char *key, uint32_t otherwise) {
        return settings::ReadDword(key, section, settings::File::Simulation).value_or(otherwise);
    };
    const auto text = [section](const char *key, const char *otherwise) {
        return settings::ReadString(key, section, settings::File::Simulation).value_or(otherwise);
    };
    CameraSettings camera;
    camera.sensorId = static_cast<uint16_t>(number("Sensor", camera.sensorId));
    camera.boardType = static_cast<uint8_t>(number("Board", camera.boardType));
    camera.serial = text("Serial", camera.serial.c_str());
    camera.cameraId = static_cast<uint8_t>(number("CameraId", camera.cameraId));
    camera.freePace = text("Pace", "sensor") == "free";
    camera.lose = number("Lose", 0);
    camera.unplug = number("Unplug", 0);
    ReadPicture(text("Picture", "scene"), camera);
    return camera;
}

} // namespace

std::vector<CameraSettings> ReadSettings()
{
    std::vector<CameraSettings> cameras;
    const auto sections = settings::Sections(settings::File::Simulation);
    if (sections.empty()) return {CameraSettings()};
    for (const std::string &section : sections) {
        if (!section.starts_with("Camera")) continue;
        const CameraSettings camera = ReadCamera(section.c_str());
        if (FindModel(camera.sensorId))
            cameras.push_back(camera);
        else
            WriteTrace(CLibrary::Instance().errorLog, "simulation.ini: [%s]: there is no simulated sensor %u",
                       section.c_str(), camera.sensorId);
    }
    return cameras;
}

} // namespace simulation
