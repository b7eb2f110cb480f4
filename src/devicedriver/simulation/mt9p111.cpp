// The MT9P111: 2592 x 1944, with a processor that scales, regulates, searches the focus and encodes JPEG
// frames. Values have one or two bytes, the high one first. Beside it on the bus lies the converter of a
// thermometer.
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace simulation {
namespace {

constexpr uint8_t busAddress = 0x3C, converterAddress = 0x36;

enum Register : uint16_t {
    Pll = 0x0010,
    PllControl = 0x0014, // bit 0: bypassed
    Standby = 0x0018,
    Resets = 0x001A, // bit 10: of the encoder
    Dividers = 0x002A,
    Motor = 0x0620,
    FrameLines = 0x300A,
    LineClocks = 0x300C,
    Shutter = 0x3012,
    Stages = 0x3210, // bit 7: gamma
    Effect = 0x3348,
    Sepia = 0x334A,
    BlackLevel = 0x337E,
    Quantizer = 0x3C46,

    // Variables of the processor.
    Regulating = 0x8403,
    Command = 0x8404,
    ExposureMode = 0x840E,
    BalanceMode = 0x8410,
    FocusMode = 0x8419,
    Reference = 0xA409,
    LongestShutter = 0xA81A,
    HighestGain = 0xA820,
    RegulatedShutter = 0xA83A,
    Ratios = 0xAC04, // of red and blue
    SearchStatus = 0xB000,
    SearchTrigger = 0xB006,
    Saturation = 0xBC56,
    Sharpening = 0xBC6A,
    Window = 0xC83A, // first and last pixel: each row, then column
    Mirrors = 0xC850,
    NextFrameLines = 0xC860,
    NextDividers = 0xC866,
    NextLineClocks = 0xC86A,
    OutputSize = 0xC8AA,
    ZoomLimit = 0xC8B4,
    ToldShutter = 0xC8D6,
    Gain = 0xC8DA,
    DigitalGain = 0xC8E4,
    Zoom = 0xDC18,
};

constexpr int sharpCode = 76; // of the motor: the place 180
constexpr int leastGain = 76; // code
constexpr struct {
    int turn, grey, least, most; // of the offset, which is the turn less the ratio
} colors[] = {{143, 79, 22, 121}, {128, 63, 34, 94}};

// 16 bits at an address.
struct Memory : std::vector<uint8_t> {
    int Get(int address) const { return (*this)[address] << 8 | (*this)[address + 1]; }
    void Put(int address, double value)
    {
        const long word = std::lround(value);
        (*this)[address] = uint8_t(word >> 8), (*this)[address + 1] = uint8_t(word);
    }
};

class Mt9p111 final : public Chip {
public:
    Mt9p111() { Reset(); }

    void Reset() override
    {
        now.assign(0x10000, 0);
        now.Put(Gain, leastGain);
        now.Put(DigitalGain, 128);
        now.Put(ZoomLimit, 400);
        taken = now;
        searching = false;
    }
    void SetLight(const std::array<double, 3> &next) override { light = next; }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (bus == converterAddress) return converts = data.size() == 1 && data[0] == 0xD0;
        if (bus != busAddress) return false;
        if (address == Motor || address == SearchTrigger) searching = false;
        for (const uint8_t value : data) now[address++] = value;
        if (std::exchange(now[Command], 0)) Obey();
        if (std::exchange(now[SearchTrigger], 0)) searching = true;
        while (searching && taken[FocusMode] == 3) Search(); // continuous focus is there at once
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (bus == converterAddress && converts && data.size() == 2) {
            constexpr int count = 700; // 39.8 °C
            data[0] = count >> 8, data[1] = count & 0xFF;
            return true;
        }
        if (bus != busAddress) return false;
        if (address == SearchStatus && searching) Search();
        if (Regulates()) now.Put(ToldShutter, Lines());
        now.Put(Standby, (now.Get(Standby) & 0x1FFF) | (StandsBy() ? 0x4000 : 0x2000));
        now[PllControl] |= 0x80; // locked
        for (uint8_t &value : data) value = now[address++];
        return true;
    }

    Readout Look() const override
    {
        Readout look;
        const int pll = now.Get(Pll);
        look.awake = !StandsBy() && !(now.Get(PllControl) & 1) && !(now.Get(Resets) & 0x400) && (pll & 0xFF);
        if (!look.awake) return look;
        const int divider = now.Get(Dividers) & 0x1000 ? (now.Get(Dividers) & 15) + 1 : 1;
        const double line = now.Get(LineClocks) / (96e6 * (pll & 0xFF) / ((pll >> 8 & 0x3F) + 1) / divider);
        look.frameTime = now.Get(FrameLines) * line;
        look.exposure = Lines() * line;
        look.leftRight = taken[Mirrors] & 1;
        look.upDown = taken[Mirrors] & 2;
        look.columns = WindowOf(Window + 2, OutputSize, 32, 2592, look.leftRight);
        look.rows = WindowOf(Window, OutputSize + 2, 20, 1944, look.upDown);
        look.blur = 0.34 * std::abs(LensCode() - sharpCode);
        look.gain = FactorOf(now.Get(Gain)) * now.Get(DigitalGain) / 128;
        look.blackLevel = now[BlackLevel] / 255.0;
        look.gamma = now.Get(Stages) & 0x80;
        look.metered = Regulates();
        look.finish = FinishOf(look.gamma ? 0.5 : 1);
        return look;
    }

    // The exposure goes first, the gain does the rest.
    void Regulate(double brightness) override
    {
        constexpr double usualReference = 55, usualBrightness = 0.85;
        const double wanted = std::min(usualBrightness * std::sqrt(now[Reference] / usualReference), 0.98);
        const auto change = StepTowards(wanted, brightness);
        if (!Regulates() || !change) return;
        const double total = Lines() * FactorOf(now.Get(Gain)) * *change;
        const double lines = std::max<double>(std::min<double>(std::round(total), MostLines()), 4);
        int gain = leastGain;
        while (gain < taken.Get(HighestGain) && lines * FactorOf(gain + 1) <= total) gain++;
        now.Put(RegulatedShutter, lines);
        now.Put(Gain, gain);
    }

private:
    // Whatever the command: the processor takes its variables over, and sets registers as it sees fit.
    void Obey()
    {
        std::copy(now.begin() + 0x8000, now.end(), taken.begin() + 0x8000);
        now.Put(FrameLines, now.Get(NextFrameLines));
        now.Put(LineClocks, now.Get(NextLineClocks));
        now.Put(Dividers, now.Get(NextDividers));
        now.Put(Shutter, now.Get(RegulatedShutter));
        now.Put(Effect, 0);
        if (taken[BalanceMode] != 2) return;
        for (int i = 0; const auto &[turn, grey, least, most] : colors) {
            const double offset = grey * light[1] / std::max(light[2 * i], 0.01);
            now[Ratios + i++] = uint8_t(turn - std::lround(std::clamp<double>(offset, least, most)));
        }
    }

    // A single search gets one step further each time that it is looked at.
    void Search()
    {
        constexpr int step = 16, found = 0x10;
        const int code = LensCode() + std::clamp(sharpCode - LensCode(), -step, step);
        now.Put(Motor, (now.Get(Motor) & ~0x3FC0) | code << 6);
        searching = code != sharpCode;
        if (!searching) now[SearchStatus + 1] |= found;
    }

    int LensCode() const { return now.Get(Motor) >> 6 & 0xFF; }
    bool StandsBy() const { return (now.Get(Standby) & 3) == 3; }
    bool Regulates() const { return now[Regulating] & 1 && taken[ExposureMode] == 2; }
    int MostLines() const { return std::min(taken.Get(LongestShutter), now.Get(FrameLines)); }
    int Lines() const
    {
        return Regulates() ? std::min(now.Get(RegulatedShutter), MostLines())
                           : std::min(now.Get(Shutter), now.Get(FrameLines));
    }
    static double FactorOf(int code)
    {
        const double gain = std::clamp((code - leastGain) / 4.32, 0.0, 100.0);
        return 1 + 0.04125 * gain - 0.000198 * gain * gain;
    }

    // The middle of the window, less a border and what the zoom takes, is scaled to the picture's size.
    Readout::Windows WindowOf(int edges, int output, int origin, int most, bool mirrored) const
    {
        const int first = taken.Get(edges), behind = taken.Get(edges + 4) + 1;
        const double pixels = std::clamp(behind - first - 8, 0, most) * 100.0 / std::max(now.Get(Zoom), 100);
        const int size = std::max(taken.Get(output), 1);
        Readout::Windows window;
        window.strips[0] = {std::max(int((first + behind - pixels) / 2) - origin + 1, 0) & ~1, size};
        window.shift = mirrored; // the colours keep their order, and each pixel its cell
        window.scale = std::clamp(pixels / size, 0.125, 8.0);
        return window;
    }

    Readout::Finish FinishOf(double gamma) const
    {
        enum { none, grey, sepia, negative };
        const int effect = now.Get(Effect) & 7;
        const auto balance = [&](int i) {
            return std::pow(std::max(colors[i].turn - now[Ratios + i], 0) / double(colors[i].grey), gamma);
        };
        const auto tint = [&](int part) { return effect == sepia ? int8_t(now[Sepia + part]) / 255.0 : 0; };
        return {.red = balance(0),
                .blue = balance(1),
                .saturation = effect == grey || effect == sepia ? 0 : now[Saturation] / 100.0,
                .sharpening = ((now[Sharpening] & 15) - 2) / 8.0,
                .tint = {tint(0), tint(1)},
                .negative = effect == negative,
                .quality = 99 - now.Get(Quantizer) / 0x400};
    }

    Memory now, taken; // the latter as the last command found the variables
    std::array<double, 3> light{1, 1, 1};
    bool searching = false, converts = false;
};

std::unique_ptr<Chip> Make(const Model &, bool) { return std::make_unique<Mt9p111>(); }

constexpr Model models[] = {{formats::SensorNamed("MT9P111"), 1, 1, Make, 0, false, {0x40, 0x40}}};

} // namespace

std::span<const Model> Mt9p111Models() { return models; }

} // namespace simulation
