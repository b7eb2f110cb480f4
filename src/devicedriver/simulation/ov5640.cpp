// The OV5640: 2592 x 1944, with a scaler, automatics, a JPEG encoder and a motor for its lens. Registers of
// 8 bits; the high byte of a longer value comes first.
#include "chips/ov5640.h"
#include "devicedriver/simulation/chip.h"
#include "devicedriver/simulation/lens.h"
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

namespace simulation {
namespace {

using namespace chips::ov5640;

// Balance divides by these, so registers that hold these ratios to green give factors of 1.
constexpr double greyRed = 2.31, greyBlue = 1.94; // gains in white light
constexpr uint32_t sharpCode = 341;               // of the motor: the position 180

// The registers are the state: the readout, the clock and the colours are worked out from them
// whenever they are asked for. The automatics write their results back into the same registers, so
// a host reads what they chose.
class Ov5640 final : public Chip {
public:
    Ov5640() { Reset(); }

    void Reset() override
    {
        // One byte for each 16-bit address, so no access by such an address needs a check.
        registers.assign(0x10000, 0);
        group.reset();
        lens = NewLens();
        // The shutter counts sixteenths of a line in three bytes: 600 lines are 9600, stored as 00
        // 25 80. A gain of 16 is 1.
        Put(shutter, 600 * 16, 3);
        Put(gain, 16);
    }
    void SetLight(const std::array<double, 3> &next) override { light = next; }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (bus != busAddress) return false;
        for (const uint8_t value : data) Write(address++, value);
        // The position has ten bits: the low four in the upper half of the first register, the
        // high six in the second. 0x50 and 0x15 give 0x155, which is 341.
        const uint32_t code = registers[motor] >> 4 | (registers[motor + 1] & 0x3F) << 4;
        // This runs after each write, whatever its address, so the lens is only sent off when the
        // code differs from its position.
        if (code != lens.Position()) lens.MoveTo(code);
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (bus != busAddress) return false;
        // With automatic balance the gains are put into their registers just before the read.
        // Equal light in all colours gives 2.31 * 1024, rounded to 2365, for red; 4095 is the most
        // that 12 bits hold.
        if (!(registers[manualBalance] & 1)) {
            const auto [red, blue] = Balance();
            Put(redGain, std::min(red * greyRed * 0x400, 4095.0));
            Put(blueGain, std::min(blue * greyBlue * 0x400, 4095.0));
        }
        for (uint8_t &value : data) value = registers[address++];
        return true;
    }

    Readout GetReadout() const override
    {
        Readout now;
        // A PLL multiplier of 0 counts as asleep, as it is after a reset; the clock would be 0 and
        // the line time below a division by it.
        now.awake = !(registers[systemControl] & standsBy) && registers[pll + 2];
        if (!now.awake) return now;
        const double line = Get(lineClocks) / Clock();
        now.frameTime = Get(frameLines) * line;
        // Exposure can't outlast the frame: it is cut to the lines that MaxLines allows, whatever
        // the shutter register says.
        now.exposure = std::min(Get(shutter, 3) / 16.0, MaxLines()) * line;
        now.upDown = registers[verticalMode] & 6;
        now.leftRight = !(registers[horizontalMode] & 6); // it is built in the other way round
        now.columns = WindowOf(0, 16, now.leftRight);
        now.rows = WindowOf(1, 6, now.upDown);
        now.blur = lens.Blur();
        now.gain = Get(gain) / 16.0;
        now.blackLevel = registers[blackLevel] / 1023.0;
        now.gamma = registers[processing] & 0x20;
        using enum Readout::Test;
        const uint8_t test = registers[testPattern];
        // Bit 7 switches the pattern on. Low bits of 3 select the level before bit 6 is looked at.
        now.test = !(test & 0x80) ? None : (test & 3) == 3 ? Level : test & 0x40 ? Diagonal : Columns;
        now.metered = !(registers[manualExposure] & 3) && now.test == None;
        // The balance acts on light, but the finish on samples behind the gamma curve. A factor of
        // 1.44 on the light is one of 1.44 ^ 0.5 = 1.2 there.
        now.finish = FinishOf(now.gamma ? 0.5 : 1);
        return now;
    }

    // The exposure goes first, the gain does the rest.
    void Regulate(double brightness) override
    {
        constexpr double usualLevel = 40, usualBrightness = 0.85;
        const double level = (registers[upperLevel] + registers[lowerLevel]) / 2.0;
        // The middle of the two level registers sets the target: 40 gives 0.85, 20 gives 0.60, and
        // 60 would give 1.04 but is held at 0.98.
        const double wanted = std::min(usualBrightness * std::sqrt(level / usualLevel), 0.98);
        const auto change = StepTowards(wanted, brightness);
        if (!change) return;
        const double total = std::min(Get(shutter, 3) / 16.0, MaxLines()) * Get(gain) * *change;
        // The total is lines times gain in sixteenths. From 600 lines at gain 16, a change of 2
        // makes 19200, or 1200 lines; if only 1000 fit, the gain becomes 19.2, stored as 19.
        const double lines = std::clamp(std::round(total / 16), 2.0, MaxLines());
        Put(shutter, lines * 16, 3);
        Put(gain, std::clamp<double>(total / lines, 16, std::max(Get(highestGain), 16)));
    }

private:
    static Lens NewLens() { return {sharpCode, 0.06}; }

    void Write(uint16_t address, uint8_t value)
    {
        // A reset acts at once, even while a group is being collected, and drops that group.
        if (address == systemControl && value & resets) return Reset();
        if (address != groupControl)
            return group ? group->push_back({address, value}) : void(registers[address] = value);
        // The held writes are applied in their order before the group is dropped below. An end
        // keeps them waiting; any other value discards them, and a begin then starts an empty
        // group.
        if (value == launchGroup && group)
            for (const auto &[place, held] : *group) registers[place] = held;
        if (value != endGroup) group.reset();
        if (value == beginGroup) group.emplace();
    }

    int Get(int address, int count = 2) const
    {
        int value = 0;
        while (count--) value = value << 8 | registers[address++];
        return value;
    }
    void Put(int address, double value, int count = 2)
    {
        // Runs from the last byte to the first; bits beyond the given bytes are lost.
        for (auto rest = std::lround(value); count--; rest >>= 8) registers[address + count] = uint8_t(rest);
    }

    // At least 2, so that the lower limit in Regulate never exceeds the upper one.
    double MaxLines() const { return std::max(Get(frameLines) - 4, 2); }

    double Clock() const // Hz
    {
        const int bits = registers[pll] & 15, system = registers[pll + 1] >> 4,
                  first = registers[pll + 3] & 15;
        // Codes 5 and 7 stand for the halves 1.5 and 2.5. With a divider of 3, a multiplier of 70,
        // a system divider of 1, bit 4 set and 8 bits, the clock is 24 MHz / 3 * 70 / 4 / 2 = 70
        // MHz.
        const double before = first == 5 ? 1.5 : first == 7 ? 2.5 : first == 0 || first > 8 ? 1 : first;
        const double after = (system ? system : 16) * (registers[pll + 3] & 0x10 ? 2 : 1) *
                             (bits == 8 || bits == 10 ? bits / 4.0 : 1);
        return 24e6 / before * registers[pll + 2] / after / 2;
    }

    // What the offsets leave of the window is scaled to the picture's size.
    Readout::Windows WindowOf(int axis, int border, bool mirrored) const
    {
        // With an increment of 0x31 an offset of one sample spans two sensor pixels.
        const int offset = Get(windowOffsets + 2 * axis) * (registers[increments + axis] == 0x31 ? 2 : 1);
        const int first = Get(pictureWindow + 2 * axis) + offset,
                  last = Get(pictureWindow + 4 + 2 * axis) - offset;
        const int size = std::max(Get(pictureWindow + 8 + 2 * axis), 1);
        Readout::Windows window;
        // The start is made even, so that the window begins with a whole cell of the colour
        // filter.
        window.strips[0] = {(first - border) & ~1, size};
        window.shift = mirrored; // the colours keep their order, and each pixel its cell
        // A window from 0 to 2623 with offset 16 leaves 2592 pixels; for a picture of 1296 the
        // scale is 2.
        window.scale = std::clamp(double(last + 1 - first) / size, 0.25, 8.0);
        return window;
    }

    // Factors for red and blue; 1 leaves white light white.
    std::array<double, 2> Balance() const
    {
        // Automatic balance evens out the light itself; the floor of 0.01 avoids a division by
        // zero in the dark.
        if (!(registers[manualBalance] & 1))
            return {light[1] / std::max(light[0], 0.01), light[1] / std::max(light[2], 0.01)};
        const double green = std::max(Get(greenGain), 0x100);
        return {Get(redGain) / green / greyRed, Get(blueGain) / green / greyBlue};
    }

    Readout::Finish FinishOf(double gamma) const
    {
        const uint8_t effects = registers[effectControl];
        const auto [red, blue] = Balance();
        const auto tint = [&](int part) {
            // With a fixed colour the saturation registers hold the tint instead: 0 is -0.5, 255
            // is 0.5, and about the middle is neutral.
            return effects & fixedColor ? registers[saturationLevels + part] / 255.0 - 0.5 : 0;
        };
        return {.red = std::pow(red, gamma),
                .blue = std::pow(blue, gamma),
                .saturation = effects & (fixedColor | greyOnly) ? 0 : registers[saturationLevels] / 100.0,
                .sharpening = (registers[sharpening] - 21) / 42.0,
                .tint = {tint(0), tint(1)},
                .negative = (effects & negative) != 0,
                .quality = std::max(98 - (registers[quantizer1] & 0x7F), 1)};
    }

    std::vector<uint8_t> registers;
    std::optional<std::vector<std::pair<uint16_t, uint8_t>>> group; // writes that wait for their launch
    std::array<double, 3> light{1, 1, 1};
    Lens lens = NewLens();
};

std::unique_ptr<Chip> Make(const Model &, bool) { return std::make_unique<Ov5640>(); }

constexpr Model models[] = {{formats::SensorNamed("OV5640"), 1, 1, Make, 0, false, {0x40, 0x40}}};

} // namespace

std::span<const Model> Ov5640Models() { return models; }

} // namespace simulation
