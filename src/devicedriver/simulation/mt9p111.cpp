// The MT9P111: 2592 x 1944, with a processor that scales, regulates, searches the focus and encodes JPEG
// frames. Values have one or two bytes, the high one first. Beside it on the bus lies the converter of a
// thermometer.
#include "chips/mt9p111.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace simulation {
namespace {

using namespace chips::mt9p111;

constexpr int sharpCode = 76; // of the motor: the position 180
constexpr int minGain = 76;   // code
// The first entry is for red, the second for blue. Obey turns light into a ratio with them and
// FinishOf turns it back, so both must use the same numbers.
constexpr struct {
    int turn, grey, min, max; // of the offset, which is the turn less the ratio
} colors[] = {{143, 79, 22, 121}, {128, 63, 34, 94}};

// 16 bits at an address.
struct Memory : std::vector<uint8_t> {
    int Get(int address) const { return (*this)[address] << 8 | (*this)[address + 1]; }
    // Rounds to the nearest whole number and keeps its low 16 bits.
    void Put(int address, double value)
    {
        const long word = std::lround(value);
        (*this)[address] = uint8_t(word >> 8), (*this)[address + 1] = uint8_t(word);
    }
};

// The registers and the processor's variables share one memory. Writes go to now; what depends on
// variables reads taken, which follows only when a command is given.
class Mt9p111 final : public Chip {
public:
    Mt9p111() { Reset(); }

    void Reset() override
    {
        // One byte for each address of 16 bits, so an address that counts on past the end starts
        // again at 0 and stays inside.
        now.assign(0x10000, 0);
        now.Put(analogGain, minGain);
        now.Put(digitalGain, 128);
        now.Put(zoomLimit, 400);
        // Gives taken its full size, which Obey's copy relies on.
        taken = now;
        searching = false;
    }
    // Has no effect on the colours until a command makes Obey work out the ratios.
    void SetLight(const std::array<double, 3> &next) override { light = next; }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        // Only this single byte starts the converter. Another message is refused and also makes
        // later reads of it fail.
        if (bus == thermometerAddress) return converts = data.size() == 1 && data[0] == 0xD0;
        if (bus != busAddress) return false;
        // Moving the motor by hand ends a search; a new trigger begins again.
        if (address == motor || address == searchTrigger) searching = false;
        for (const uint8_t value : data) now[address++] = value;
        // The command reads back as 0, that is, as done. It is obeyed before the trigger is looked
        // at, so that a focus mode in the same message already counts.
        if (std::exchange(now[command], 0)) Obey();
        if (std::exchange(now[searchTrigger], 0)) searching = true;
        while (searching && taken[focusModes[0]] == 3) Search(); // continuous focus is there at once
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (bus == thermometerAddress && converts && data.size() == 2) {
            constexpr int count = 700; // 39.8 °C
            data[0] = count >> 8, data[1] = count & 0xFF;
            return true;
        }
        if (bus != busAddress) return false;
        // Bits that the chip sets by itself are brought up to date here, before the bytes are
        // copied out.
        if (address == searchStatus && searching) Search();
        if (Regulates()) now.Put(reportedShutter, Lines());
        // The three high bits report the state and replace what was written there; the low ones
        // stay.
        now.Put(standbyControl, (now.Get(standbyControl) & 0x1FFF) | (StandsBy() ? standsBy : 0x2000));
        now.Put(pllControl, now.Get(pllControl) | pllLocked);
        for (uint8_t &value : data) value = now[address++];
        return true;
    }

    Readout GetReadout() const override
    {
        Readout readout;
        const int factors = now.Get(pll);
        // A multiplier of 0 in the low byte counts as asleep, which also keeps the line's time
        // below from dividing by 0.
        readout.awake = !StandsBy() && !(now.Get(pllControl) & bypassesPll) &&
                        !(now.Get(resetControl) & encoder) && (factors & 0xFF);
        if (!readout.awake) return readout;
        const int divider = now.Get(dividers) & 0x1000 ? (now.Get(dividers) & 15) + 1 : 1;
        // The PLL multiplies by the low byte and divides by the next field plus one. With 8, 7 and
        // no further divider the clock is 96 MHz, and 3000 clocks take 31.25 µs.
        const double line =
            now.Get(lineClocks) / (96e6 * (factors & 0xFF) / ((factors >> 8 & 0x3F) + 1) / divider);
        readout.frameTime = now.Get(frameLines) * line;
        readout.exposure = Lines() * line;
        readout.leftRight = taken[mirrors] & 1;
        readout.upDown = taken[mirrors] & 2;
        // The edges lie as first row, first column, last row, last column, but the size has its
        // width first; hence the crossed offsets.
        readout.columns = WindowOf(windowEdges + 2, outputSize, 32, 2592, readout.leftRight);
        readout.rows = WindowOf(windowEdges, outputSize + 2, 20, 1944, readout.upDown);
        // Ten codes away from the sharp one blur by 3.4.
        readout.blur = 0.34 * std::abs(LensCode() - sharpCode);
        readout.gain = FactorOf(now.Get(analogGain)) * now.Get(digitalGain) / 128;
        readout.blackLevel = now[blackLevel] / 255.0;
        readout.gamma = now.Get(stages) & 0x80;
        readout.metered = Regulates();
        // With gamma on, the colour factors are applied to values already bent, so they need its
        // exponent.
        readout.finish = FinishOf(readout.gamma ? 0.5 : 1);
        return readout;
    }

    // The exposure goes first, the gain does the rest.
    void Regulate(double brightness) override
    {
        constexpr double usualReference = 55, usualBrightness = 0.85;
        // The reference acts through a square root: 55 asks for 0.85, and a large one ends at
        // 0.98.
        const double wanted = std::min(usualBrightness * std::sqrt(now[reference] / usualReference), 0.98);
        const auto change = StepTowards(wanted, brightness);
        if (!Regulates() || !change) return;
        // The product of lines and gain that is wanted. With 3000 and at most 2000 lines, the gain
        // must supply 1.5.
        const double total = Lines() * FactorOf(now.Get(analogGain)) * *change;
        const double lines = std::max<double>(std::min<double>(std::round(total), MaxLines()), 4);
        // Takes the highest code that doesn't exceed the total; in that example 131, with a factor
        // of 1.493. It starts from the least gain each time, so the gain falls as well when the
        // scene gets brighter.
        int gain = minGain;
        while (gain < taken.Get(highestGain) && lines * FactorOf(gain + 1) <= total) gain++;
        now.Put(regulatedShutter, lines);
        now.Put(analogGain, gain);
    }

private:
    // Whatever the command says, the processor takes its variables over and sets the registers by them.
    void Obey()
    {
        // The variables fill the upper half of the memory.
        std::copy(now.begin() + 0x8000, now.end(), taken.begin() + 0x8000);
        now.Put(frameLines, now.Get(nextFrameLines));
        now.Put(lineClocks, now.Get(nextLineClocks));
        now.Put(dividers, now.Get(nextDividers));
        now.Put(shutterNow, now.Get(regulatedShutter));
        // An effect has to be written after the command, or it is lost here.
        now.Put(effectMode, 0);
        if (taken[balanceModes[0]] != 2) return;
        for (int i = 0; const auto &[turn, grey, min, max] : colors) {
            // Compares green with red, then with blue. Under even light the offsets are 79 and 63,
            // so the ratios become 64 and 65. The lower limit avoids a division by 0.
            const double offset = grey * light[1] / std::max(light[2 * i], 0.01);
            now[redRatio + i++] = uint8_t(turn - std::lround(std::clamp<double>(offset, min, max)));
        }
    }

    // A single search gets one step further each time that its status is read.
    void Search()
    {
        constexpr int step = 16;
        // Moves by at most 16 codes and stops exactly on the sharp one: from 0 it takes five
        // steps, the last from 64 to 76. The loop in Write ends for that reason.
        const int code = LensCode() + std::clamp(sharpCode - LensCode(), -step, step);
        now.Put(motor, (now.Get(motor) & ~positionBits) | code << positionShift);
        searching = code != sharpCode;
        if (!searching) now[searchStatus + 1] |= searchFound;
    }

    int LensCode() const { return (now.Get(motor) & positionBits) >> positionShift; }
    bool StandsBy() const { return (now.Get(standbyControl) & asksForStandby) == asksForStandby; }
    bool Regulates() const { return now.Get(regulating) & 1 && taken[exposureModes[0]] == 2; }
    int MaxLines() const { return std::min(taken.Get(longestShutter), now.Get(frameLines)); }
    // Both ways keep the exposure within the frame; only the regulated one also heeds the longest
    // shutter.
    int Lines() const
    {
        return Regulates() ? std::min(now.Get(regulatedShutter), MaxLines())
                           : std::min(now.Get(shutterNow), now.Get(frameLines));
    }
    static double FactorOf(int code)
    {
        // Between the limits the curve rises all the way, from 1 to 3.145, and Regulate's search
        // for the gain relies on it.
        const double gain = std::clamp((code - minGain) / 4.32, 0.0, 100.0);
        return 1 + 0.04125 * gain - 0.000198 * gain * gain;
    }

    // The middle of the window, less a border and what the zoom takes, is scaled to the picture's size.
    Readout::Windows WindowOf(int edges, int output, int origin, int max, bool mirrored) const
    {
        const int first = taken.Get(edges), end = taken.Get(edges + 4) + 1;
        // Zoom counts in percent, and less than 100 is taken as 100. Edges 0 and 2599 give 2592
        // pixels, at zoom 200 half of them, 1296.
        const double pixels = std::clamp(end - first - 8, 0, max) * 100.0 / std::max(now.Get(zoom), 100);
        const int size = std::max(taken.Get(output), 1);
        Readout::Windows window;
        // In that example with origin 32 the middle part begins at 652 - 32 + 1 = 621, cut to the
        // even 620.
        window.strips[0] = {std::max(int((first + end - pixels) / 2) - origin + 1, 0) & ~1, size};
        window.shift = mirrored; // the colours keep their order, and each pixel its cell
        window.scale = std::clamp(pixels / size, 0.125, 8.0);
        return window;
    }

    Readout::Finish FinishOf(double gamma) const
    {
        enum { none, grey, sepia, negative };
        const int effect = now.Get(effectMode) & 7;
        const auto balance = [&](int i) {
            // Undoes Obey's subtraction: a ratio of 64 for red gives (143 - 64) / 79 = 1. A ratio
            // above the turn gives 0.
            return std::pow(std::max(colors[i].turn - now[redRatio + i], 0) / double(colors[i].grey), gamma);
        };
        const auto tint = [&](int part) {
            return effect == sepia ? int8_t(now[sepiaTint + part]) / 255.0 : 0;
        };
        // A saturation of 100 leaves the colours as they are, a sharpening of 2 does nothing and
        // less softens. A quantizer of 0x4000 gives the quality 83.
        return {.red = balance(0),
                .blue = balance(1),
                .saturation = effect == grey || effect == sepia ? 0 : now[saturation] / 100.0,
                .sharpening = ((now[sharpening] & 15) - 2) / 8.0,
                .tint = {tint(0), tint(1)},
                .negative = effect == negative,
                .quality = 99 - now.Get(quantizer) / 0x400};
    }

    Memory now, taken; // taken: as the last command found the variables
    std::array<double, 3> light{1, 1, 1};
    bool searching = false, converts = false;
};

std::unique_ptr<Chip> Make(const Model &, bool) { return std::make_unique<Mt9p111>(); }

constexpr Model models[] = {{formats::SensorNamed("MT9P111"), 1, 1, Make, 0, false, {0x40, 0x40}}};

} // namespace

std::span<const Model> Mt9p111Models() { return models; }

} // namespace simulation
