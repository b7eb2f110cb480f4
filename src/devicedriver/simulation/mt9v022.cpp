// The MT9V022: 752 x 480, global shutter. 256 registers of 16 bits, high byte first.
#include "chips/mt9v022.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <array>
#include <cmath>

namespace simulation {
namespace {

using namespace chips::mt9v022;

// Registers not listed here start at 0, because Reset clears them all before it applies this
// table. The chip version is missing since it depends on the colour variant.
constexpr struct {
    uint8_t address;
    uint16_t value;
} defaults[] = {
    {columnStart, 1},     {rowStart, 5},           {rowCount, 480},        {columnCount, 753},
    {lineBlank, 94},      {chipControl, 0x388},    {frameBlank, 45},       {kneeRows1, 443},
    {kneeRows2, 473},     {shutterControl, 0x364}, {shutterRows, 480},     {readMode, 0x300},
    {pixelControl, 0x11}, {reference, 4},          {kneeLevel1, 27},       {kneeLevel2, 26},
    {gain, 16},           {highestGain, 64},       {wantedBrightness, 58}, {highestShutter, 480},
};

class Mt9v022 final : public Chip {
public:
    // Reset gives the registers their first values, as the array has no initialiser of its own.
    explicit Mt9v022(bool color) : color(color) { Reset(); }

    // Restores the registers alone. The clock, the placed flag and the regulated values keep what
    // they had.
    void Reset() override
    {
        registers = {};
        for (const auto &[address, value] : defaults) registers[address] = value;
        registers[chipVersion] = color ? version3 : version1;
    }
    // At least 1, because GetReadout divides by the clock.
    void SetClock(uint16_t mhz) override { clockMHz = std::max<uint16_t>(mhz, 1); }

    // The whole burst is checked before the first register changes, so a refused one leaves no
    // trace. Two bytes make one register: 0x01, 0xE0 stores 480 and moves on to the next address.
    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (bus != busAddress || !Fits(address, data.size())) return false;
        for (size_t i = 0; i < data.size(); i += 2, address++)
            Write(address, static_cast<uint16_t>(data[i] << 8 | data[i + 1]));
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (bus != busAddress || !Fits(address, data.size())) return false;
        // The two reached values exist only as results of the regulators, so they are brought up
        // to date before the copy.
        registers[reachedShutter] = static_cast<uint16_t>(Shutter());
        registers[reachedGain] = static_cast<uint16_t>(GainCode());
        for (size_t i = 0; i < data.size(); i += 2, address++) {
            data[i] = static_cast<uint8_t>(registers[address] >> 8);
            data[i + 1] = static_cast<uint8_t>(registers[address]);
        }
        return true;
    }

    Readout GetReadout() const override
    {
        Readout now;
        // Bits 2 and 3 of the read mode give the column factor, bits 0 and 1 the row factor.
        now.factorX = Factor(registers[readMode] >> 2);
        now.factorY = Factor(registers[readMode]);
        now.average = now.mixesColors = true;
        now.upDown = registers[readMode] & 0x10;
        now.leftRight = registers[readMode] & 0x20;
        // Binned columns begin late, binned rows early; mirrored colours keep their order.
        const auto shift = [this](bool mirrored, int binned) { return mirrored ? -color - binned : binned; };
        // With a factor of 2, a colour sensor shifts its columns by 1, or by -1 - 1 = -2 when
        // mirrored. Its rows shift by -2, or by -1 + 2 = 1.
        now.columns.shift = shift(now.leftRight, now.factorX - 1);
        now.rows.shift = shift(now.upDown, now.factorY > 1 ? -now.factorY : 0);

        // The window is set a little wider than its pixels.
        const int columns = registers[columnCount] - (now.factorX > 1 ? now.factorX + 1 : 1);
        // A start of column 1 and row 5, as after a reset, is the origin, hence the subtractions.
        if (placed) {
            now.columns.strips[0] = {registers[columnStart] - 1, columns / now.factorX};
            now.rows.strips[0] = {registers[rowStart] - 5, registers[rowCount] / now.factorY};
        }
        // The row time counts columns before binning. With the defaults it is 752 + 94 + 1 = 847
        // clocks, or 42.35 µs at 20 MHz.
        const double clock = 1 / (clockMHz * 1e6), rowTime = (columns + registers[lineBlank] + 1) * clock;
        const int rows = registers[rowCount] / now.factorY + registers[frameBlank];
        now.exposure = (Shutter() + 1) * rowTime - earlyClocks * clock;
        // A long shutter stretches the frame. By default 480 + 45 = 525 rows exceed 480 + 2, so
        // the blanking decides; from 524 shutter rows on, the shutter does.
        now.frameTime = std::max(rows, Shutter() + 2) * rowTime;

        // A reference of 6 gives 1.6 / 1.6 and leaves the gain as it is; the default 4 raises it
        // by 1.6 / 1.4.
        now.gain = GainFactor(GainCode()) * 1.6 / (1 + registers[reference] % 8 / 10.0);
        now.blackLevel = registers[darkLevel] / 1023.0;
        now.gamma = registers[toneControl] & 1;
        if (registers[pixelControl] & 0x40) SetKnees(now);
        SetTest(now);
        now.metered = registers[regulators] & 3;
        return now;
    }

    // Shares one correction between shutter and gain, the shutter first. With 300 rows, a change
    // of 2 and a limit of 480, the shutter goes to 480 and 2 * 300 / 480 = 1.25 is left, which
    // takes a gain of 16 to 20.
    void Regulate(double brightness) override
    {
        registers[reachedBrightness] = static_cast<uint16_t>(brightness * 63);
        const double wanted = registers[wantedBrightness] / 63.0;
        auto change = StepTowards(wanted, brightness);
        if (!change) return;
        if (registers[regulators] & exposureRegulator) {
            // The limit is raised to 1 because std::clamp needs its bounds in order, even if the
            // register holds 0.
            const double rows = std::clamp<double>(regulatedShutter * *change, 1,
                                                   std::max<int>(registers[highestShutter], 1));
            *change *= regulatedShutter / rows; // the gain does the rest
            regulatedShutter = rows;
        }
        if (registers[regulators] & gainRegulator)
            regulatedGain =
                std::clamp<double>(regulatedGain * *change, 16, std::max<int>(registers[highestGain], 16));
    }

private:
    static constexpr uint16_t exposureRegulator = 1, gainRegulator = 2;

    void Write(uint16_t address, uint16_t value)
    {
        // A write to the version is dropped without failing, so a burst across it still stores the
        // rest.
        if (address == chipVersion) return;
        if (address == columnStart || address == rowStart) placed = true;
        // This must come before the new value is stored: Shutter and GainCode still choose by the
        // old regulator bits, so a regulator that was off starts from the fixed setting and a
        // running one goes on.
        if (address == regulators) { // they start from what is set
            regulatedShutter = Shutter();
            regulatedGain = GainCode();
        }
        registers[address] = value;
    }

    static bool Fits(uint16_t address, size_t bytes) { return bytes % 2 == 0 && address + bytes / 2 <= 256; }
    // The lower bit wins: 0 gives 1, 1 and 3 give 2, 2 gives 4.
    static int Factor(int bits) { return bits & 1 ? 2 : bits & 2 ? 4 : 1; }

    // The regulated value loses its fraction only here. The double keeps it, so that small steps
    // add up.
    uint16_t Shutter() const
    {
        return registers[regulators] & exposureRegulator ? uint16_t(regulatedShutter)
                                                         : registers[shutterRows];
    }
    uint16_t GainCode() const
    {
        return registers[regulators] & gainRegulator ? uint16_t(regulatedGain) : registers[gain];
    }

    // Places the knees as parts of the set shutter, not of the regulated one. The first default
    // knee lies at 443 / 480 = 0.92 of the time and 0.57 + 0.43 * 4 / 15 = 0.68 of the signal.
    void SetKnees(Readout &now) const
    {
        const auto knee = [this](uint8_t rows, uint8_t level) -> Readout::Knee {
            constexpr double lowest = 0.57; // of the full signal
            const double part = double(registers[rows]) / std::max<int>(registers[shutterRows], 1);
            return {std::min(part, 1.0),
                    lowest + (1 - lowest) * std::clamp((31 - registers[level]) / 15.0, 0.0, 1.0)};
        };
        now.knees[0] = knee(kneeRows1, kneeLevel1);
        // The default 0x364 has this bit, so both knees coincide until it is cleared.
        const bool one = registers[shutterControl] & 0x200;
        now.knees[1] = one ? now.knees[0] : knee(kneeRows2, kneeLevel2);
    }

    void SetTest(Readout &now) const
    {
        constexpr uint16_t on = 0x2000, ownLevel = 0x400;
        using enum Readout::Test;
        // Bits 11 and 12 choose the shade: 0x2800 gives Columns, 0x3000 Rows. With ownLevel set
        // they are ignored and the low ten bits become the level, 0x3FF being full.
        const uint16_t pattern = registers[testControl];
        if (!(pattern & on)) return;
        constexpr Readout::Test shades[] = {Level, Columns, Rows, Diagonal};
        now.test = pattern & ownLevel ? Level : shades[pattern >> 11 & 3];
        now.testLevel = pattern & ownLevel ? (pattern & 0x3FF) / 1023.0 : 0;
    }

    const bool color;
    uint16_t clockMHz = 20;
    bool placed = false; // until somebody sets the window, the board's configuration gives it
    std::array<uint16_t, 256> registers;
    double regulatedShutter = 480, regulatedGain = 16;
};

std::unique_ptr<Chip> Make(const Model &, bool color) { return std::make_unique<Mt9v022>(color); }

constexpr uint32_t abilities = devicedriver::HotPixelChunk::ability | ability::colorGains;
constexpr Model models[] = {{formats::SensorNamed("MT9V022"), 1.52, 1.28, Make, abilities}};

} // namespace

std::span<const Model> Mt9v022Models() { return models; }

} // namespace simulation
