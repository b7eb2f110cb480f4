// The Aptina 1590: registers of 16 bits at even addresses. It times its frames itself.
#include "chips/aptina.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <cmath>
#include <optional>

namespace simulation {
namespace {

using namespace chips::aptina;

// Gains that make grey grey. Cameras with MIPI have another glass before the chip.
constexpr double red = 1.42, blue = 1.96, mipiRed = 1.69, mipiBlue = 1.93;

// What can't be written: the chip's identity and version, the limits of its timing, and 40 °C.
constexpr std::pair<uint16_t, uint16_t> fixed[] = {
    {at::identity, identityWord}, {0x1140, 84},     {0x1142, 65535},
    {at::minLine, 3800},          {0x1146, 65532},  {at::lineOverhead, 200},
    {at::minBlank, 66},           {0x3000, 0x1590}, {at::temperature, 381}};

// Keeps the registers as words, indexed by half their address, and derives the readout from them
// on demand. Word puts the fixed values before the stored ones, so a write to such an address
// succeeds but doesn't show.
class Aptina final : public Chip {
public:
    // `registers` has no initializer, so it must be cleared here before anything reads it.
    Aptina() { Reset(); }

    void Reset() override
    {
        registers.fill(0);
        held.reset();
    }
    void SetClock(uint16_t mhz) override { input = mhz; }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        for (size_t i = 0; i < data.size(); i += 2, address += 2) {
            const auto word = static_cast<uint16_t>(data[i] << 8 | data[i + 1]);
            // The copy is taken before this word is stored, but after earlier words of the same
            // write. While one is held, GetReadout returns it, so asking again to hold keeps the
            // first copy. A control word without the bit drops it, and the changes since then show
            // together.
            if (address == at::control) held = word & holds ? std::optional(GetReadout()) : std::nullopt;
            // Spread over the single gains, as GetReadout looks only at those. A later write to
            // one of them then overrides it for that colour.
            if (address == at::allGains)
                std::fill(&registers[at::green1Gain / 2], &registers[at::allGains / 2], word);
            registers[address / 2] = word;
        }
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        // The high byte goes first, as in Write: an even `i` takes the upper half of the word, an
        // odd one the lower half.
        for (size_t i = 0; i < data.size(); i++)
            data[i] = static_cast<uint8_t>(Word(address + (i & ~1)) >> (i & 1 ? 0 : 8));
        return true;
    }

    Readout GetReadout() const override
    {
        if (held) return *held;
        Readout now;
        // Starting with 2.0 keeps the product in floating point, where it can't overflow.
        const double dividers =
            2.0 * Word(at::inputDivider) * Word(at::systemDivider) * Word(at::pixelDivider);
        const double cycles = 1e6 * input * Word(at::multiplier) * (Word(at::link) & 0xF);
        const bool converts = Word(at::depth) >> 8 != 12 || Word(at::converter) == converterAt12;
        now.awake = Word(at::control) & streams && dividers > 0 && cycles > 0 && converts;
        // With 24 MHz, a multiplier of 40, 4 in the link's low bits and dividers of 40 in all, a
        // line length of 3840 takes 3840 * 40 / 3.84e9 s = 40 µs. A sleeping chip gets 0, which
        // also avoids a division by 0.
        const double line = now.awake ? Word(at::lineLength) * dividers / cycles : 0;
        now.exposure = Word(at::shutter) * line;
        // An exposure longer than the frame stretches it: at 40 µs a line, a shutter of 1000 lines
        // makes a frame of 500 lines last 40 ms.
        now.frameTime = std::max(Word(at::frameLength) * line, now.exposure);
        now.triggeredTime = now.exposure + (Word(at::height) + Word(at::minBlank)) * line;
        now.sensitivity = 0.6; // small pixels
        ReadWindow(now);

        now.gain = Gain(at::green1Gain);
        // Relative to the first green, whose gain is already in `gain`. Gain never returns 0, so
        // the division holds.
        now.colorGains = {Gain(at::redGain) / now.gain, 1, Gain(at::blueGain) / now.gain};
        // A camera with MIPI needs a red gain of 1.69 where the model states 1.42; the factor
        // makes its 1.69 count as 1.42.
        if (IsOnMipi()) now.colorGains[0] *= red / mipiRed, now.colorGains[2] *= blue / mipiBlue;
        now.blackLevel = Word(at::blackLevel) / 4095.0;
        using enum Readout::Test;
        now.test = std::array{None, Level, Bars, FadingBars}[Word(at::testPattern) & 3];
        now.testLevel = 1;
        for (size_t color = 0; const uint16_t address : {at::testRed, at::testGreen1, at::testBlue})
            now.testColor[color++] = (Word(address) & 0xFFF) / 4095.0;
        return now;
    }

private:
    // Only whole words within the array are accepted. Write and Read rely on this, as they index
    // by pairs of bytes without a further check.
    bool Answers(uint8_t bus, uint16_t address, size_t bytes) const
    {
        return bus == usualDevice && address % 2 == 0 && bytes % 2 == 0 &&
               (address + bytes) / 2 <= registers.size();
    }
    int Word(size_t address) const
    {
        const auto row = std::ranges::find(fixed, address, [](const auto &row) { return size_t(row.first); });
        return row != std::end(fixed) ? row->second : registers[address / 2];
    }
    bool IsOnMipi() const { return Word(at::link) >> 8 == 2; }
    double Gain(uint16_t address) const
    {
        const int word = Word(address), coarse = word >> coarseStage & 7, fine = word >> fineStage & 15,
                  code = word >> digitalStage;
        // A code of 64 with coarse 1 and fine 0 amplifies by 1; coarse 2 and fine 8 make it 2 /
        // 0.75, about 2.67. A code of 0 counts as 1, and the divisor stays above 0.5.
        return std::ldexp(std::max(code, 1) / 64.0, coarse - 1) / (1 - fine / 32.0);
    }

    void ReadWindow(Readout &now) const
    {
        const int mode = Word(at::readMode);
        // Steps of 1, 3 and 7 mean factors of 1, 2 and 4. The row field is wider and could give up
        // to 16, so it is limited to 4.
        now.factorX = (mode >> columnStep & 7) / 2 + 1;
        now.factorY = std::min((mode >> rowStep & 0x1F) / 2 + 1, 4);
        now.average = mode & (1 << joinsColumns | 1 << joinsRows);
        now.leftRight = mode & 1 << mirrors;
        const int columns = std::max(Word(at::right) - Word(at::left) + 1, 0);
        now.columns.strips[0] = {Word(at::left) - border, columns / now.factorX};
        now.rows.strips[0] = {Word(at::top) - border,
                              std::max(Word(at::bottom) - Word(at::top), 0) / now.factorY};
        now.columns.early = IsOnMipi() && !now.leftRight;
        // With a factor of 2, 1000 mirrored columns shift by 1 and 1001 by 2. Joined columns that
        // aren't mirrored get an odd shift of 2 instead, or 0 at full resolution.
        if (now.leftRight) // from the window's end, and with the same colour as from its start
            now.columns.shift = columns % now.factorX + 1;
        else if (now.average)
            now.columns.oddShift = 2 * (now.factorX - 1);
    }

    // It is 0 until SetClock is called, and until then the chip doesn't count as awake. Reset
    // leaves it alone.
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
