// The MT9P001: 2560 x 1920, rolling shutter. 256 registers of 16 bits, high byte first.
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <optional>

namespace simulation {
namespace {

// Unscoped, so that the names serve as indices and compare with the addresses on the bus.
enum Register : uint8_t {
    ChipVersion = 0x00,
    RowStart = 0x01,
    ColumnStart = 0x02,
    RowSize = 0x03, // this and the next: less one
    ColumnSize = 0x04,
    HorizontalBlanking = 0x05,
    VerticalBlanking = 0x06,
    OutputControl = 0x07, // bit 0 holds changes back
    Shutter = 0x09,
    Restart = 0x0B, // bit 1: it waits at the begin of a frame
    RowMode = 0x22, // this and the next: bits 0 to 2 skip, bits 4 and 5 join
    ColumnMode = 0x23,
    // The four gains must stay side by side: Reset and a write to AllGains fill them as one range.
    GreenGain = 0x2B,
    BlueGain = 0x2C,
    RedGain = 0x2D,
    OtherGreenGain = 0x2E,
    TestLevel = 0x32,
    AllGains = 0x35,
    Reference = 0x43, // of the converter: 0 is a higher gain
    BlackTarget = 0x49,
    BlackOffset = 0x60,
    BlackControl = 0x62, // bit 0: the offset counts
    TestPattern = 0xA0,
    TestGreen = 0xA1,
    TestRed = 0xA2,
    TestBlue = 0xA3,
};

// Stores the words as written and derives the picture's properties in Look, so no write has to
// update anything but the registers and the held readout.
class Mt9p001 final : public Chip {
public:
    Mt9p001(bool color, int leastGain) : color(color), leastGain(leastGain) { Reset(); }

    void Reset() override
    {
        // The list starts at address 0 and reaches to the shutter; the other registers become 0.
        // Bit 0 of the output control is clear in it, which agrees with the empty held. The clock
        // outlasts the reset.
        registers = {0x1801, 54, 16, 1943, 2591, 0, 25, 0x1F82, 0, 1943};
        std::fill(&registers[GreenGain], &registers[OtherGreenGain + 1], 8);
        held.reset();
    }
    // At least 1, because the time of a pair of clocks is a division by it.
    void SetClock(uint16_t mhz) override { clockMHz = std::max<uint16_t>(mhz, 1); }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        for (size_t i = 0; i < data.size(); i += 2, address++) {
            const auto word = static_cast<uint16_t>(data[i] << 8 | data[i + 1]);
            // Looks before the word is stored, so that earlier words of the message still count
            // and later ones wait. A second hold keeps the first readout, since Look returns it.
            // Clearing the bit makes all waiting words count at once.
            if (address == OutputControl) held = word & 1 ? std::optional(Look()) : std::nullopt;
            if (address == AllGains) std::fill(&registers[GreenGain], &registers[OtherGreenGain + 1], word);
            // A write to the version is accepted and has no effect.
            if (address != ChipVersion) registers[address] = word;
        }
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        // Even bytes are the high halves: bytes 0 and 1 come from the first register, 2 and 3 from
        // the next.
        for (size_t i = 0; i < data.size(); i++)
            data[i] = static_cast<uint8_t>(registers[address + i / 2] >> (i & 1 ? 0 : 8));
        return true;
    }

    Readout Look() const override
    {
        if (held) return *held;
        Readout now;
        now.awake = !(registers[Restart] & 2);
        // The window goes first, because LookAtTime needs its rows and its factor.
        LookAtWindow(now);
        LookAtTime(now);
        now.sensitivity = 0.1; // white fills the pixels in a frame of its first rate
        now.gain = Gain(GreenGain) * (color && registers[Reference] == 0 ? 1.5 : 1);
        // Gain can't be 0, as its analog part is at least 1, so the ratios are defined for all
        // codes.
        if (color) now.colorGains = {Gain(RedGain) / Gain(GreenGain), 1, Gain(BlueGain) / Gain(GreenGain)};
        const bool byHand = registers[BlackControl] & 1;
        // By hand, 447 is zero and a step counts 8: 460 gives 104 / 4095, and a smaller value than
        // 447 a negative level.
        now.blackLevel = (byHand ? 8 * (registers[BlackOffset] - 447) : registers[BlackTarget]) / 4095.0;
        LookAtTest(now);
        return now;
    }

private:
    static bool Answers(uint8_t bus, uint16_t address, size_t bytes)
    {
        // An odd number of bytes or a range past register 255 is refused as a whole, before a word
        // is stored.
        return bus == 0x48 && bytes % 2 == 0 && address + bytes / 2 <= 256;
    }
    // The field holds one less, so the result is 1 to 4.
    int Joined(Register mode) const { return (registers[mode] >> 4 & 3) + 1; }

    double Gain(Register address) const
    {
        // Bit 6 doubles the low six bits. With a leastGain of 9, 0x0109 gives 9 / 9 * 9 / 9 = 1,
        // and 0x0149 gives 2.
        const int word = registers[address], analog = std::max(word & 0x3F, 1) << (word >> 6 & 1);
        return double(analog) / leastGain * (8 + (word >> 8 & 0x7F)) / 9;
    }

    void LookAtWindow(Readout &now) const
    {
        now.factorX = (registers[ColumnMode] & 7) + 1;
        now.factorY = (registers[RowMode] & 7) + 1;
        now.average = Joined(RowMode) > 1 || Joined(ColumnMode) > 1;
        now.columns.strips[0] = {registers[ColumnStart] - 32, (registers[ColumnSize] - 1) / now.factorX};
        // Rows come in pairs, so that the colours stay whole: a size of 1943 gives 1944 rows, and
        // at factor 2 it gives (485 + 1) * 2 = 972.
        now.rows.strips[0] = {registers[RowStart] - 64, (registers[RowSize] / (2 * now.factorY) + 1) * 2};
        if (Joined(ColumnMode) == 1) return;
        if (color) // joined columns begin late
            now.columns.oddShift = 2 * (now.factorX - 1);
        else
            now.columns.shift = now.factorX - 1;
    }

    // It counts pairs of pixel clocks.
    void LookAtTime(Readout &now) const
    {
        const double pair = 2 / (clockMHz * 1e6);
        const int joined = Joined(RowMode), rows = now.rows.strips[0].size;
        const int columns = (registers[ColumnSize] + 1) / (2 * now.factorX) + 1;
        const int blank =
            std::max(registers[HorizontalBlanking] + 1, 346 * joined + 64 + 40 / Joined(ColumnMode));
        // After a reset, 1297 pairs for the columns and the least blank of 450 make 1747 pairs,
        // which is 36.4 µs at 96 MHz. Joined rows raise both minimums.
        const double line = std::max(columns + blank, 486 * joined + 148) * pair;
        // One line and a fixed part are lost, 115.98 pairs when no rows are joined. A shutter of 0
        // or 1 would come out negative and gives 0.
        now.exposure = std::max((registers[Shutter] - 1) * line - (208 * joined - 92.02) * pair, 0.0);
        // Blanking has at least 9 lines. After a reset a frame has 1944 + 25 = 1969 lines; a
        // shutter of 3000 stretches it to 3001.
        now.frameTime =
            std::max(rows + std::max<int>(registers[VerticalBlanking], 9), registers[Shutter] + 1) * line;
        now.triggeredTime = now.exposure + (rows + 8) * line;
    }

    void LookAtTest(Readout &now) const
    {
        using enum Readout::Test;
        constexpr Readout::Test patterns[16] = {Level, Columns, Rows,    Diagonal, Level,
                                                None,  Rows,    Columns, Bars};
        // Without the switch the readout keeps the test it was made with.
        if (!(registers[TestPattern] & 1)) return;
        const int pattern = registers[TestPattern] >> 3 & 15;
        const auto level = [this](Register address) { return (registers[address] & 0xFFF) / 4095.0; };
        now.test = patterns[pattern];
        // Pattern 0 takes its brightness from the three colour registers, so the common level
        // stays 1.
        now.testLevel = pattern == 0 ? 1 : level(TestLevel);
        if (pattern == 0) now.testColor = {level(TestRed), level(TestGreen), level(TestBlue)};
    }

    const bool color;
    const int leastGain; // in eighths: with it a full pixel just fills the converter
    uint16_t clockMHz = 24;
    std::array<uint16_t, 256> registers;
    std::optional<Readout> held; // while changes are held back
};

template <int leastColorGain> std::unique_ptr<Chip> Make(const Model &, bool color)
{
    // The template's gain applies to colour chips only; a monochrome one has 14 in both models.
    return std::make_unique<Mt9p001>(color, color ? leastColorGain : 14);
}

constexpr uint32_t features = 0x2; // colour gains
constexpr Model models[] = {{formats::SensorNamed("MT9P001"), 1.33, 1.33, Make<9>, features, true},
                            {formats::SensorNamed("MT9P001R"), 1.1, 1.6, Make<10>, features, true}};

} // namespace

std::span<const Model> Mt9p001Models() { return models; }

} // namespace simulation
