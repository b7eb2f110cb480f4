#include "devicedriver/simulation/settings.h"
#include "core/settings.h"
#include "formats/sensors.h"
#include "oslib/udp.h"
#include <algorithm>
#include <cstdlib>
#include <limits>
#include <sstream>

namespace simulation {
namespace {

// Decimal or 0x...; what is too large becomes the largest.
template <class Number> Number ToNumber(const std::string &text)
{
    constexpr unsigned long largest = std::numeric_limits<Number>::max();
    return static_cast<Number>(std::min(std::strtoul(text.c_str(), nullptr, 0), largest));
}

void ReadPicture(const std::string &text, CameraSettings &camera)
{
    using enum CameraSettings::Picture;
    const auto colon = std::ranges::find(text, ':');
    const std::string kind(text.begin(), colon), value(colon + (colon != text.end()), text.end());
    if (kind == "ramp") {
        camera.picture = Ramp;
    } else if (kind == "white") {
        camera.picture = White;
    } else if (kind == "flat") {
        camera.picture = Flat;
        camera.level = ToNumber<uint16_t>(value);
    } else if (kind == "file") {
        camera.picture = File;
        camera.file = value;
    }
}

void ReadLight(const std::string &text, CameraSettings &camera)
{
    std::istringstream words(text);
    words.imbue(std::locale::classic());
    std::array<double, 3> light{};
    if (words >> light[0] >> light[1] >> light[2])
        std::ranges::transform(light, camera.light.begin(),
                               [](double part) { return std::clamp(part, 0.0, 1e6); });
}

CameraSettings ReadCamera(const settings::Ini &ini, const std::string &section, size_t number)
{
    CameraSettings camera{.boardType = 0, .section = section};
    camera.serial = std::to_string(4'100'000'000 + number);
    camera.cameraId = static_cast<uint8_t>(number);

    const auto textOf = [&](const char *key) { return ini.Get(section.c_str(), key).value_or(""); };
    const auto read = [&]<class Number>(const char *key, Number &value) {
        if (const std::string text = textOf(key); !text.empty()) value = ToNumber<Number>(text);
    };
    read("Sensor", camera.sensorId);
    read("Board", camera.boardType);
    read("CameraId", camera.cameraId);
    read("HotPixels", camera.hotPixels);
    read("Lose", camera.lose);
    read("LoseAbove", camera.loseAbove);
    read("FillAbove", camera.fillAbove);
    read("Lens", camera.lens);
    read("Unplug", camera.unplug);
    read("Signal", camera.signal);
    for (const auto &[key, value] : {std::pair("Address", &camera.address), {"Group", &camera.group}})
        if (const uint32_t address = oslib::ParseAddress(textOf(key)); address != oslib::noAddress)
            *value = address;
    if (const std::string serial = textOf("Serial"); !serial.empty()) camera.serial = serial;
    camera.freePace = textOf("Pace") == "free" && !formats::multiIoBoard.Has(camera.sensorId);
    camera.calibration = textOf("Calibration");
    ReadPicture(textOf("Picture"), camera);
    ReadLight(textOf("Light"), camera);
    return camera;
}

} // namespace

std::vector<CameraSettings> ReadSections()
{
    std::vector<CameraSettings> cameras;
    const settings::Ini ini(settings::File::Simulation);
    const auto sections = ini.Sections();
    if (sections.empty()) return {CameraSettings()};
    for (const std::string &section : sections)
        if (section.starts_with("Camera")) cameras.push_back(ReadCamera(ini, section, cameras.size() + 1));
    return cameras;
}

} // namespace simulation
