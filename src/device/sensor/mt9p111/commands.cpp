// The commands that the MT9P111 answers in its own way, and its thermometer.
#include "core/commands.h"
#include "device/sensor/modulecommands.h"
#include "device/sensor/mt9p111/mt9p111.h"
#include <cmath>
#include <numeric>

namespace sensor::mt9p111 {
namespace {

// Focus commands whose record is one number, but may be longer.
constexpr uint32_t withNumber[] = {
    VX_FOCUS_GET_SUPPORTED,    VX_FOCUS_GET_CONTINUOUS,   VX_FOCUS_SET_POSITION,      VX_FOCUS_GET_POSITION,
    VX_FOCUS_GET_POSITION_MIN, VX_FOCUS_GET_POSITION_MAX, VX_FOCUS_GET_POSITION_STEP, VX_FOCUS_GET_STATE};

using Weights = std::array<uint32_t, 25>;
// The place of a weight in this array is its code of two bits, so the order matters to both
// conversions below.
constexpr uint32_t percents[] = {0, 33, 50, 66};
constexpr size_t zonesInRow = 5;

Weights WeightsOf(const ModuleSettings::Zones &zones)
{
    Weights weights;
    // Zone 7 is in row 1, at bits 4 and 5. If that row is 0x20, the code is 2 and the weight 50.
    for (size_t i = 0; i < weights.size(); i++)
        weights[i] = percents[zones[i / zonesInRow] >> 2 * (i % zonesInRow) & 3];
    return weights;
}

ModuleSettings::Zones ZonesOf(const Weights &weights)
{
    // Has to start from zeros, as the codes are only added bit by bit.
    ModuleSettings::Zones zones{};
    for (size_t i = 0; i < weights.size(); i++) {
        // A weight that isn't in the list is found at its end, place 4, and 4 & 3 is 0.
        const auto code = (std::ranges::find(percents, weights[i]) - percents) & 3; // any other counts as 0
        zones[i / zonesInRow] |= static_cast<uint32_t>(code << 2 * (i % zonesInRow));
    }
    return zones;
}

} // namespace

void Thermometer::Start(CDriver &driver)
{
    constexpr uint32_t setup = 0xD0;
    Wiring{Wiring::Transport::I2c, I2cBus(thermometerAddress, 1, 1)}.Write(driver, 0, setup);
    oslib::Sleep(20);
}

// Gives the mean of the last five readings at most. A new one is taken only if the last is more
// than a second old, so quick calls get the same answer, and a sudden change shows in full only
// after five new readings.
double Thermometer::Read(CDriver &driver)
{
    constexpr size_t maxReadings = 5;
    // The first call has to take a reading, or the mean would divide by 0.
    if (readings.empty() || oslib::Clock::now() - lastRead > std::chrono::seconds(1)) {
        const uint32_t count =
            Wiring{Wiring::Transport::I2c, I2cBus(thermometerAddress, 0, 2)}.Read(driver, 0) & 0x3FF;
        // The result falls as the count rises: 800 gives about 22.8. The mask keeps the count to
        // 1023 at most, for which the root still gets a positive number.
        readings.push_back(std::sqrt(2.1962e6 + (1.8639 - count * 0.002) / 3.88e-6) - 1481.96);
        if (readings.size() > maxReadings) readings.pop_front();
        lastRead = oslib::Clock::now();
    }
    return std::accumulate(readings.begin(), readings.end(), 0.0) / static_cast<double>(readings.size());
}

// The handlers are static and take the chip, as the rows of a command table require. Being nested,
// they may use its private members.
struct Mt9p111::Commands {
    static double GetTemperature(Mt9p111 &chip)
    {
        // Without power even the mean of earlier readings is refused.
        Require(chip.IsPowered(), error::unspecified);
        return chip.thermometer.Read(chip.board.Driver());
    }

    static void SetNoiseMode(Mt9p111 &chip, uint32_t mode)
    {
        // Modes above 1 change nothing and give no error.
        if (mode <= 1) chip.Adjust(chip.state.module.noiseReduction, mode);
    }

    static void SetZoom(Mt9p111 &chip, double factor)
    {
        Require(chip.SendsJpeg(), error::accessDenied);
        // Rounded before the limit is tested: with a maxZoom of 2, a factor of 2.004 passes as 2,
        // while 2.006 becomes 2.01 and fails.
        factor = std::round(factor * 100) / 100;
        Require(factor <= chip.maxZoom);
        chip.Adjust(chip.state.module.zoom, factor);
    }

    static int GetPlace(Mt9p111 &chip)
    {
        const ModuleSettings &now = chip.state.module;
        // Only continuous focus moves the lens without a note in the settings, so only then the
        // chip is asked. During a single search, LookAtSearch keeps lensPosition up to date.
        return now.focusesItself && chip.IsPowered() ? chip.AskLensPosition() : now.lensPosition;
    }

    // What the window leaves for its position, or for its size.
    template <class Record, auto across, auto down> static Record GetRoom(Mt9p111 &chip)
    {
        // The limits depend on the present window: with a width of 100, x may be 155 at most.
        const FocusWindow &window = chip.state.module.window;
        return {FocusWindow::whole - window.*across, FocusWindow::whole - window.*down};
    }

    static std::span<const CommandOf<Mt9p111 &>> Of(Group group)
    {
        using W = FocusWindow;
        // clang-format off
        static constexpr CommandOf<Mt9p111 &> features[] = {
            Row<GetTemperature>(VX_FEATURE_GET_TEMPERATURE),
            Row<SetNoiseMode>(VX_FEATURE_SET_NOISE_REDUCTION),
            Row(VX_FEATURE_GET_NOISE_REDUCTION,         [](Mt9p111 &chip) -> uint32_t { return chip.state.module.noiseReduction; }),
            Row(VX_FEATURE_GET_NOISE_REDUCTION_DEFAULT, [](Mt9p111 &chip) -> uint32_t { return chip.offers.standard.noiseReduction; }),
        };
        static constexpr CommandOf<Mt9p111 &> zoom[] = {Row<SetZoom>(VX_ZOOM_SET)};
        static constexpr CommandOf<Mt9p111 &> focus[] = {
            Row<GetPlace>(VX_FOCUS_GET_POSITION),
            Row<GetRoom<VxPoint, &W::width, &W::height>>(VX_FOCUS_GET_WINDOW_POSITION_MAX),
            Row<GetRoom<VxSize, &W::x, &W::y>>(VX_FOCUS_GET_WINDOW_SIZE_MAX),
            Row(VX_FOCUS_SET_ZONES,         [](Mt9p111 &chip, Weights next) { chip.Adjust(chip.state.module.zones, ZonesOf(next)); }),
            Row(VX_FOCUS_GET_ZONES,         [](Mt9p111 &chip) { return WeightsOf(chip.state.module.zones); }),
            Row(VX_FOCUS_GET_ZONES_DEFAULT, [](Mt9p111 &chip) { return WeightsOf(chip.offers.standard.zones); }),
            Row(VX_FOCUS_GET_ZONE_COUNT,    [](Mt9p111 &) { return uint32_t(Weights().size()); }),
        };
        // clang-format on
        if (group == Group::Feature) return features;
        if (group == Group::Zoom) return zoom;
        if (group == Group::Focus) return focus;
        return {};
    }
};

// The chip's own table comes first, so its rows take the place of common ones with the same
// number, such as those for setting the zoom or getting the lens position.
void Mt9p111::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    if (group == Group::Focus) {
        // In continuous focus the command goes on to the common row, which switches to manual
        // focus.
        if (number == VX_FOCUS_STOP && !state.module.focusesItself) return; // a single search goes on
        if (std::ranges::count(withNumber, number)) {
            Require(record.size() >= sizeof(uint32_t));
            // Cuts off what follows the number, so that the handlers get a record of just the size
            // they work with.
            record = record.first(sizeof(uint32_t));
        }
    }
    const bool temperature = group == Group::Feature && number == VX_FEATURE_GET_TEMPERATURE;
    if (const auto table = Commands::Of(group); HasCommand(table, number))
        return RunCommand(table, {.null = temperature ? error::invalidParameter : error::nullPointer}, *this,
                          number, record);
    if (RunModuleCommand(*this, group, number, record)) return;
    // Unknown numbers of these three groups end here, each group with its own error. Those of the
    // other groups, sharpness and saturation included, go on to Sensor.
    Require(group != Group::Feature);
    Require(group != Group::Zoom, error::notSupported);
    Require(group != Group::Focus, error::notSupportedByCamera);
    Sensor::Command(group, number, record);
}

} // namespace sensor::mt9p111
