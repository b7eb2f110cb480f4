// The Aptina 1590: registers of 16 bits at even addresses. It times its frames itself.
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <cmath>
#include <optional>

namespace simulation {
namespace {

enum : uint16_t {
    Identity = 0x0000,
    BlackLevel = 0x0008,
    Shutter = 0x0202,
    PixelDivider = 0x0300,
    SystemDivider = 0x0302,
    InputDivider = 0x0304,
    Multiplier = 0x0306,
    FrameLength = 0x0340,
    LineLength = 0x0342,
    Left = 0x0344,
    Top = 0x0346,
    Right = 0x0348,
    Bottom = 0x034A,
    Height = 0x034E,
    TestPattern = 0x0600,
    TestRed = 0x0602,
    TestGreen = 0x0604,
    TestBlue = 0x0606,
    LeastBlank = 0x114A,
    Control = 0x301A,
    ReadMode = 0x3040,
    GreenGain = 0x3056,
    BlueGain = 0x3058,
    RedGain = 0x305A,
    AllGains = 0x305E,
    Link = 0x31AE,
};
constexpr uint16_t streams = 0x4, holds = 0x8000; // of the control register

// Gains that make grey grey. Cameras with MIPI have another glass before the chip.
constexpr double red = 1.42, blue = 1.96, mipiRed = 1.69, mipiBlue = 1.93;

// What can't be written: who it is, the limits of its timing, its version, and 40 °C.
constexpr std::pair<uint16_t, uint16_t> fixed[] = {{Identity, 80},   {0x1140, 84},     {0x1142, 65535},
                                                   {0x1144, 3800},   {0x1146, 65532},  {0x1148, 200},
                                                   {LeastBlank, 66}, {0x3000, 0x1590}, {0x30B2, 381}};

class Aptina final : public Chip {
public:
    Aptina() { Reset(); }

    void Reset() override
    {
        registers.fill(0);
        held.reset();
    }
    void SetClock(uint16_t mhz) override
    {
        if (mhz) input = mhz; // 0 only brings news of the link
    }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        for (size_t i = 0; i < data.size(); i += 2, address += 2) {
            const auto word = static_cast<uint16_t>(data[i] << 8 | data[i + 1]);
            if (address == Control) held = word & holds ? std::optional(Look()) : std::nullopt;
            if (address == AllGains) std::fill(&registers[GreenGain / 2], &registers[AllGains / 2], word);
            registers[address / 2] = word;
        }
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        for (size_t i = 0; i < data.size(); i++)
            data[i] = static_cast<uint8_t>(Word(address + (i & ~1)) >> (i & 1 ? 0 : 8));
        return true;
    }

    Readout Look() const override
    {
        if (held) return *held;
        Readout now;
        const double dividers = 2.0 * Word(InputDivider) * Word(SystemDivider) * Word(PixelDivider);
        const double cycles = 1e6 * input * Word(Multiplier) * (Word(Link) & 0xF);
        now.awake = Word(Control) & streams && dividers > 0 && cycles > 0;
        const double line = now.awake ? Word(LineLength) * dividers / cycles : 0;
        now.exposure = Word(Shutter) * line;
        now.frameTime = std::max(Word(FrameLength) * line, now.exposure);
        now.triggeredTime = now.exposure + (Word(Height) + Word(LeastBlank)) * line;
        now.sensitivity = 0.6; // small pixels
        LookAtWindow(now);

        now.gain = Gain(GreenGain);
        now.colorGains = {Gain(RedGain) / now.gain, 1, Gain(BlueGain) / now.gain};
        if (IsOnMipi()) now.colorGains[0] *= red / mipiRed, now.colorGains[2] *= blue / mipiBlue;
        now.blackLevel = Word(BlackLevel) / 4095.0;
        using enum Readout::Test;
        now.test = std::array{None, Level, Bars, FadingBars}[Word(TestPattern) & 3];
        now.testLevel = 1;
        for (size_t color = 0; const uint16_t address : {TestRed, TestGreen, TestBlue})
            now.testColor[color++] = (Word(address) & 0xFFF) / 4095.0;
        return now;
    }

private:
    bool Answers(uint8_t bus, uint16_t address, size_t bytes) const
    {
        return bus == 0x37 && address % 2 == 0 && bytes % 2 == 0 && (address + bytes) / 2 <= registers.size();
    }
    int Word(size_t address) const
    {
        const auto row = std::ranges::find(fixed, address, [](const auto &row) { return size_t(row.first); });
        return row != std::end(fixed) ? row->second : registers[address / 2];
    }
    bool IsOnMipi() const { return Word(Link) >> 8 == 2; }
    double Gain(uint16_t address) const
    {
        const int word = Word(address), coarse = word & 7, fine = word >> 3 & 15, code = word >> 7;
        return std::ldexp(std::max(code, 1) / 64.0, coarse - 1) / (1 - fine / 32.0);
    }

    void LookAtWindow(Readout &now) const
    {
        constexpr int border = 8;
        const int mode = Word(ReadMode);
        now.factorX = (mode >> 6 & 7) / 2 + 1;
        now.factorY = std::min((mode & 0x1F) / 2 + 1, 4);
        now.average = mode & 0x2800;
        now.leftRight = mode & 0x4000;
        const int columns = std::max(Word(Right) - Word(Left) + 1, 0);
        now.columns.strips[0] = {Word(Left) - border, columns / now.factorX};
        now.rows.strips[0] = {Word(Top) - border, std::max(Word(Bottom) - Word(Top), 0) / now.factorY};
        now.columns.early = IsOnMipi() && !now.leftRight;
        if (now.leftRight) // from the window's end, and with the same colour as from its begin
            now.columns.shift = columns % now.factorX + 1;
        else if (now.average)
            now.columns.oddShift = 2 * (now.factorX - 1);
    }

    uint16_t input = 0; // MHz
    std::array<uint16_t, 0x2000> registers;
    std::optional<Readout> held; // while changes are held back
};

constexpr uint32_t abilities = ability::colorGains | ability::columnCrop;
constexpr Model models[] = {
    {.type = formats::SensorNamed("Aptina1590"),
     .red = red,
     .blue = blue,
     .make = [](const Model &, bool) -> std::unique_ptr<Chip> { return std::make_unique<Aptina>(); },
     .abilities = abilities,
     .fullRateLink = true,
     .boards = {0x60, 0x62},
     .secondLink = true}};

} // namespace

std::span<const Model> AptinaModels() { return models; }

} // namespace simulation
