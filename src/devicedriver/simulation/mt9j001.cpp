// The MT9J001: 3840 x 2748, rolling shutter, with a scaler. Its registers are bytes; of two the high one
// comes first.
#include "chips/mt9j001.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <bit>
#include <optional>

namespace simulation {
namespace {

using namespace chips::mt9j001;

constexpr uint16_t firstWritable = 0x0004; // the chip's identity and revision stand before it

// Keeps only the bytes as written and works out the readout from them on each call, so that a
// write needs no further step.
class Mt9j001 final : public Chip {
public:
    explicit Mt9j001(bool color) : color(color) { Reset(); }

    void Reset() override
    {
        // The third byte tells a colour chip from a monochrome one. All bytes after it become 0,
        // so the chip sleeps until its clock is set up.
        registers = {ownIdentity >> 8, ownIdentity & 0xFF, color ? uint8_t(0x30) : uint8_t(0x20)};
        held.reset();
    }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        for (const uint8_t byte : data) {
            // The readout is taken before the byte is stored, with all earlier bytes of the
            // message in it. Setting the bit again while changes are held keeps the first readout,
            // because GetReadout returns that one.
            if (address == holdChanges) held = byte & 1 ? std::optional(GetReadout()) : std::nullopt;
            // Writes to the identity are accepted but have no effect, and the address still moves
            // on.
            if (address >= firstWritable) registers[address] = byte;
            address++;
        }
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        std::copy_n(registers.begin() + address, data.size(), data.begin());
        return true;
    }

    Readout GetReadout() const override
    {
        if (held) return *held;
        Readout now;
        // Comes first: the times below need its factorX and its scale.
        ReadWindow(now);
        const double dividers = 1.0 * Word(inputDivider) * Word(systemDivider) * Word(pixelDivider);
        // Also guards the division below: without a multiplier or with a divider of 0 the chip
        // sleeps, and its times are 0.
        now.awake = Word(control) & streams && dividers > 0 && Word(multiplier) > 0;
        const double clock = now.awake ? dividers / (24e6 * Word(multiplier)) : 0,
                     line = Word(lineLength) * clock;
        // Adds a fixed part to the whole lines, which is longer when columns are skipped.
        now.exposure = Word(shutterRows) * line + (now.factorX > 1 ? 2278 : 1166) * clock;
        now.frameTime = std::max(Word(frameLength), Word(shutterRows) + 1) * line;
        // The scaler shrinks the picture after reading, so the rows sent stand for scale times as
        // many lines.
        now.triggeredTime = now.exposure + (Word(sentHeight) * now.rows.scale + 2) * line;

        now.sensitivity = 0.066; // white fills the pixels in a frame of its first rate
        now.gain = Gain(green1Gain);
        // No part of a gain can be 0, so the division holds for whatever the registers contain.
        if (color) now.colorGains = {Gain(redGain) / now.gain, 1, Gain(blueGain) / now.gain};
        now.blackLevel = Word(blackLevel) / 4095.0;
        using enum Readout::Test;
        now.test = std::array{None, Level, Bars, FadingBars}[Word(testPattern) & 3];
        now.testLevel = 1;
        for (size_t filter = 0; const uint16_t address : {testRed, testGreen1, testBlue})
            now.testColor[filter++] = (Word(address) & 0xFFF) / 4095.0;
        return now;
    }

private:
    bool Answers(uint8_t bus, uint16_t address, size_t bytes) const
    {
        return bus == busAddress && address + bytes <= registers.size();
    }
    int Word(uint16_t address) const { return registers[address] << 8 | registers[address + 1]; }

    double Gain(uint16_t address) const
    {
        constexpr double min = 8.0 / 7 * 96; // with it a full pixel just fills the converter
        const int word = Word(address);
        // Bits 7 and 8 double the gain for each one set. 0x1260 gives 1 * 8 / 7 * 96 / min = 1,
        // and 0x12E0 gives 2.
        const int fine = std::max(word & 0x7F, 1) << std::popcount(word & 0x180u);
        return std::max(word >> 12 & 7, 1) * 8.0 / (8 - (word >> 9 & 7)) * fine / min;
    }

    void ReadWindow(Readout &now) const
    {
        const int mode = Word(readMode);
        // The fields hold odd steps: 1 gives factor 1, 3 gives 2 and 7 gives 4.
        now.factorX = (mode >> 6 & 7) / 2 + 1;
        now.factorY = (mode & 7) / 2 + 1;
        now.average = mode & 0x2800;
        now.columns.strips[0] = {Word(windowLeft) - 32, Word(sentWidth) - 2};
        now.rows.strips[0] = {Word(windowTop) - 8, Word(sentHeight)};
        // The scale counts sixteenths: 24 gives 1.5. Values outside 16 to 128 are taken as the
        // nearest limit.
        if (Word(scalerMode) == 2)
            now.columns.scale = now.rows.scale = std::clamp(Word(scale), 16, 128) / 16.0;
        // Only this bit joins columns; the other one of the mask above changes no column's place.
        if (!(mode & 0x0800)) return;
        if (color) // joined columns begin late
            now.columns.oddShift = 2 * (now.factorX - 1);
        else
            now.columns.shift = now.factorX - 1;
    }

    const bool color;
    std::array<uint8_t, 0x4000> registers;
    std::optional<Readout> held; // while changes are held back
};

constexpr Model ModelOf(std::string_view name)
{
    return {.type = formats::SensorNamed(name),
            .red = 1.52,
            .blue = 1.4,
            .make = [](const Model &, bool color) -> std::unique_ptr<Chip> {
                return std::make_unique<Mt9j001>(color);
            },
            .boards = {0x40, 0x84}};
}
constexpr Model models[] = {ModelOf("MT9J001"), ModelOf("MT9J001F")};

} // namespace

std::span<const Model> Mt9j001Models() { return models; }

} // namespace simulation
