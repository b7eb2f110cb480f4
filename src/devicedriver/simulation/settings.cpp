/*
 * Turns simulation.ini into the settings of the simulated cameras and a list of what is wrong in
 * it. ReadDescription goes through the sections and has ReadCamera look up each key in a table,
 * whose rows name a reader and the complaint for a text that it refuses. A reader writes straight
 * into the settings, and may have done so even when it refuses. Problems are collected as text,
 * and ReportProblem prints such a text.
 */
#include "devicedriver/simulation/settings.h"
#include "core/settings.h"
#include "formats/sensors.h"
#include "oslib/perprocess.h"
#include "oslib/udp.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <limits>
#include <mutex>
#include <set>
#include <sstream>
#include <strings.h>

namespace simulation {
namespace {

// ---- What reads the text after a key. False: the key doesn't take that text

// Decimal or 0x...; what is too large becomes the largest.
template <class Number> bool ToNumber(const std::string &text, Number &number)
{
    constexpr unsigned long largest = std::numeric_limits<Number>::max();
    char *end;
    const unsigned long value = std::strtoul(text.c_str(), &end, 0);
    number = static_cast<Number>(std::min(value, largest));
    // strtoul alone would take leading blanks and a sign, and turn -1 into a huge number; so the
    // first character must be a digit. For a byte, 300 is refused but leaves 255 behind.
    return text[0] >= '0' && text[0] <= '9' && !*end && value <= largest;
}

template <auto field, uint32_t max = UINT32_MAX>
bool ReadNumber(const std::string &text, CameraSettings &camera)
{
    return ToNumber(text, camera.*field) && camera.*field <= max;
}

template <auto field> bool ReadText(const std::string &text, CameraSettings &camera)
{
    camera.*field = text;
    return true;
}

template <auto field> bool ReadAddress(const std::string &text, CameraSettings &camera)
{
    const uint32_t address = oslib::ParseAddress(text);
    // The field is left as it was, unlike in ReadNumber.
    if (address == oslib::noAddress) return false;
    camera.*field = address;
    return true;
}

bool ReadSensor(const std::string &text, CameraSettings &camera)
{
    const auto isIts = [&](const formats::SensorType &type) { return type.Has(camera.sensorId); };
    if (ToNumber(text, camera.sensorId) &&
        (std::ranges::any_of(formats::sensorTypes, isIts) || isIts(formats::multiIoBoard)))
        return true;
    camera.sensorId = 0; // so that it is missing
    return false;
}

bool ReadBoard(const std::string &text, CameraSettings &camera)
{
    return ToNumber(text, camera.boardType) && devicedriver::IsBoard(camera.boardType);
}

bool ReadPace(const std::string &text, CameraSettings &camera)
{
    camera.freePace = text == "free";
    return camera.freePace || text == "sensor";
}

bool ReadPicture(const std::string &text, CameraSettings &camera)
{
    using enum CameraSettings::Picture;
    constexpr struct {
        std::string_view name;
        CameraSettings::Picture picture;
    } kinds[] = {{"scene", Scene}, {"white", White}, {"ramp", Ramp}, {"flat", Flat}, {"file", File}};
    const auto colon = std::ranges::find(text, ':');
    // flat:512 is split into flat and 512. Without a colon the value is empty, and a second colon
    // belongs to the value.
    const std::string name(text.begin(), colon), value(colon + (colon != text.end()), text.end());
    const auto kind = std::ranges::find_if(kinds, [&](const auto &row) { return row.name == name; });
    if (kind == std::end(kinds)) return false;
    camera.picture = kind->picture;
    if (camera.picture == File) camera.file = value;
    // An empty value is no number, so flat alone is refused.
    return camera.picture != Flat || ToNumber(value, camera.level);
}

bool ReadLight(const std::string &text, CameraSettings &camera)
{
    std::istringstream words(text);
    // The decimal sign is a point, whatever the locale of the program.
    words.imbue(std::locale::classic());
    std::array<double, 3> light{};
    if (!(words >> light[0] >> light[1] >> light[2])) return false;
    std::ranges::transform(light, camera.light.begin(),
                           [](double part) { return std::clamp(part, 0.0, 1e6); });
    // The numbers are compared as they were before the clamping: -1 1 1 is stored as 0 1 1 and yet
    // refused. Something after the third number, even a blank, keeps eof from being true.
    return words.eof() && camera.light == light;
}

using Settings = CameraSettings;
// Key names are compared without regard to case. ReadText refuses nothing, so its rows need no
// complaint of their own.
constexpr struct {
    const char *name;
    bool (*read)(const std::string &, CameraSettings &);
    const char *complaint = "it takes a number";
} keys[] = {
    {"Sensor", ReadSensor, "there is no such sensor"},
    {"Board", ReadBoard, "there is no such board"},
    {"Serial", ReadText<&Settings::serial>},
    {"CameraId", ReadNumber<&Settings::cameraId>, "it takes 0 to 255"},
    {"Address", ReadAddress<&Settings::address>, "this is no address"},
    {"Group", ReadAddress<&Settings::group>, "this is no address"},
    {"Picture", ReadPicture, "it takes scene, white, ramp, flat:N or file:PATH"},
    {"Light", ReadLight, "it takes three numbers"},
    {"Lens", ReadNumber<&Settings::lens, 1000>, "it takes 0 to 1000"},
    {"HotPixels", ReadNumber<&Settings::hotPixels>, "it takes 0 to 65535"},
    {"Calibration", ReadText<&Settings::calibration>},
    {"Pace", ReadPace, "it takes sensor or free"},
    {"Lose", ReadNumber<&Settings::lose>},
    {"LoseAbove", ReadNumber<&Settings::loseAbove>},
    {"FillAbove", ReadNumber<&Settings::fillAbove>},
    {"Unplug", ReadNumber<&Settings::unplug>},
    {"Signal", ReadNumber<&Settings::signal>},
};

CameraSettings ReadCamera(const settings::Ini &ini, const std::string &section, size_t number,
                          std::vector<std::string> &problems)
{
    // Board 0 takes the place of the struct's default, so that a section without a board can be
    // told. The second camera begins with serial 4100000002 and id 2, which its keys may replace.
    CameraSettings camera{.boardType = 0, .section = section};
    camera.serial = std::to_string(4'100'000'000 + number);
    camera.cameraId = static_cast<uint8_t>(number);
    std::vector<std::string> own;
    for (const std::string &name : ini.Keys(section.c_str())) {
        const std::string text = ini.Get(section.c_str(), name.c_str()).value_or("");
        const auto key = std::ranges::find_if(
            keys, [&](const auto &row) { return ::strcasecmp(row.name, name.c_str()) == 0; });
        const bool known = key != std::end(keys);
        // A known key without text counts as absent: the default stays, and nobody complains.
        if (known && (text.empty() || key->read(text, camera))) continue;
        own.push_back("[" + section + "]: " + name + " = " + text + ": " +
                      (known ? key->complaint : "there is no such key"));
    }
    // Decided after the loop, since the board may be written below the keys that were refused.
    if (!camera.IsBehindSdk()) std::ranges::move(own, std::back_inserter(problems));
    // Also after the loop, so that Pace = free has no effect on this board wherever it is written.
    if (formats::multiIoBoard.Has(camera.sensorId)) camera.freePace = false;
    return camera;
}

} // namespace

Description ReadDescription()
{
    Description described;
    const settings::Ini ini(settings::File::Simulation);
    const auto sections = ini.Sections();
    // No sections can mean that the file is missing, can't be opened or is empty; the three are
    // told apart here.
    if (sections.empty()) {
        std::error_code unknown;
        const auto path = settings::Folder() / "simulation.ini";
        if (!exists(path, unknown))
            described.cameras.emplace_back();
        else if (!std::ifstream(path))
            described.problems.emplace_back("it can't be read");
    }
    // Cameras are numbered as they come, not by their names: Camera7 as the first of them gets
    // number 1.
    for (const std::string &section : sections)
        if (section.starts_with("Camera"))
            described.cameras.push_back(
                ReadCamera(ini, section, described.cameras.size() + 1, described.problems));
        else
            described.problems.push_back("[" + section + "]: cameras are called Camera1, Camera2 and so on");
    return described;
}

void ReportProblem(const std::string &problem)
{
    struct Reports {
        std::mutex mutex;
        std::set<std::string> known;
    };
    auto &[mutex, known] = oslib::PerProcess([] { return new Reports; });
    std::lock_guard lock(mutex);
    // insert tells whether the text is new. The lock covers the set, which several threads may
    // reach.
    if (known.insert(problem).second) std::fprintf(stderr, "simulation.ini: %s\n", problem.c_str());
}

} // namespace simulation
