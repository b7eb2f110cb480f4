// The MT9V022: 752 x 480, global shutter. 256 registers of 16 bits, high byte first.
#include "devicedriver/abilityrecords.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <array>
#include <cmath>

namespace simulation {
namespace {

constexpr uint8_t busAddress = 0x48;

enum Register : uint8_t {
    ChipVersion = 0x00,
    ColumnStart = 0x01,
    RowStart = 0x02,
    WindowHeight = 0x03,
    WindowWidth = 0x04,
    HorizontalBlanking = 0x05,
    VerticalBlanking = 0x06,
    KneeRows1 = 0x08, // of the exposure, before the first knee point
    KneeRows2 = 0x09,
    ShutterControl = 0x0A, // bit 9: one knee point
    ShutterRows = 0x0B,
    ReadMode = 0x0D,     // bits 0, 1: rows 2, 4 to 1; bits 2, 3: columns; bit 4 up-down, bit 5 left-right
    PixelControl = 0x0F, // bit 6: knee points
    Companding = 0x1C,
    Reference = 0x2C, // of the converter: a lower voltage is a higher gain
    KneeLevel1 = 0x31,
    KneeLevel2 = 0x32,
    Gain = 0x35,
    HighestGain = 0x36,
    DarkLevel = 0x72,
    TestPattern = 0x7F,
    WantedBrightness = 0xA5, // of 64
    Regulators = 0xAF,       // bit 0 exposure, bit 1 gain
    RegulatedGain = 0xBA,
    RegulatedShutter = 0xBB,
    Brightness = 0xBC,
    HighestShutter = 0xBD,
};

constexpr struct {
    uint8_t address;
    uint16_t value;
} defaults[] = {
    {ColumnStart, 1},
    {RowStart, 5},
    {WindowHeight, 480},
    {WindowWidth, 753},
    {HorizontalBlanking, 94},
    {0x07, 0x388},
    {VerticalBlanking, 45},
    {KneeRows1, 443},
    {KneeRows2, 473},
    {ShutterControl, 0x364},
    {ShutterRows, 480},
    {ReadMode, 0x300},
    {PixelControl, 0x11},
    {Reference, 4},
    {KneeLevel1, 27},
    {KneeLevel2, 26},
    {Gain, 16},
    {HighestGain, 64},
    {WantedBrightness, 58},
    {HighestShutter, 480},
};

class Mt9v022 final : public Chip {
public:
    explicit Mt9v022(bool color) : color(color) { Reset(); }

    void Reset() override
    {
        registers = {};
        for (const auto &[address, value] : defaults) registers[address] = value;
        registers[ChipVersion] = color ? 0x1313 : 0x1311;
    }
    void SetClock(uint16_t mhz) override { clockMHz = std::max<uint16_t>(mhz, 1); }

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
        registers[RegulatedShutter] = static_cast<uint16_t>(Shutter());
        registers[RegulatedGain] = static_cast<uint16_t>(GainCode());
        for (size_t i = 0; i < data.size(); i += 2, address++) {
            data[i] = static_cast<uint8_t>(registers[address] >> 8);
            data[i + 1] = static_cast<uint8_t>(registers[address]);
        }
        return true;
    }

    Readout Look() const override
    {
        Readout now;
        now.factorX = Factor(registers[ReadMode] >> 2);
        now.factorY = Factor(registers[ReadMode]);
        now.average = now.mixesColors = true;
        now.upDown = registers[ReadMode] & 0x10;
        now.leftRight = registers[ReadMode] & 0x20;
        // Binned columns begin late, binned rows early; mirrored colours keep their order.
        const auto shift = [this](bool mirrored, int binned) { return mirrored ? -color - binned : binned; };
        now.columns.shift = shift(now.leftRight, now.factorX - 1);
        now.rows.shift = shift(now.upDown, now.factorY > 1 ? -now.factorY : 0);

        // The window is set a little wider than its pixels.
        const int columns = registers[WindowWidth] - (now.factorX > 1 ? now.factorX + 1 : 1);
        if (placed) {
            now.columns.strips[0] = {registers[ColumnStart] - 1, columns / now.factorX};
            now.rows.strips[0] = {registers[RowStart] - 5, registers[WindowHeight] / now.factorY};
        }
        const double rowTime = (columns + registers[HorizontalBlanking] + 1) / (clockMHz * 1e6);
        const int rows = registers[WindowHeight] / now.factorY + registers[VerticalBlanking];
        now.exposure = Shutter() * rowTime;
        now.frameTime = std::max(rows, Shutter() + 2) * rowTime;

        now.gain = GainCode() / 16.0 * 1.6 / (1 + registers[Reference] % 8 / 10.0);
        now.blackLevel = registers[DarkLevel] / 1023.0;
        now.gamma = registers[Companding] & 1;
        if (registers[PixelControl] & 0x40) SetKnees(now);
        SetTest(now);
        now.metered = registers[Regulators] & 3;
        return now;
    }

    void Regulate(double brightness) override
    {
        registers[Brightness] = static_cast<uint16_t>(brightness * 63);
        const double wanted = registers[WantedBrightness] / 63.0;
        auto change = StepTowards(wanted, brightness);
        if (!change) return;
        if (registers[Regulators] & exposureRegulator) {
            const double rows = std::clamp<double>(regulatedShutter * *change, 1,
                                                   std::max<int>(registers[HighestShutter], 1));
            *change *= regulatedShutter / rows; // the gain does the rest
            regulatedShutter = rows;
        }
        if (registers[Regulators] & gainRegulator)
            regulatedGain =
                std::clamp<double>(regulatedGain * *change, 16, std::max<int>(registers[HighestGain], 16));
    }

private:
    static constexpr uint16_t exposureRegulator = 1, gainRegulator = 2;

    void Write(uint16_t address, uint16_t value)
    {
        if (address == ChipVersion) return;
        if (address == ColumnStart || address == RowStart) placed = true;
        if (address == Regulators) { // they start from what is set
            regulatedShutter = Shutter();
            regulatedGain = GainCode();
        }
        registers[address] = value;
    }

    static bool Fits(uint16_t address, size_t bytes) { return bytes % 2 == 0 && address + bytes / 2 <= 256; }
    static int Factor(int bits) { return bits & 1 ? 2 : bits & 2 ? 4 : 1; }

    uint16_t Shutter() const
    {
        return registers[Regulators] & exposureRegulator ? uint16_t(regulatedShutter)
                                                         : registers[ShutterRows];
    }
    uint16_t GainCode() const
    {
        return registers[Regulators] & gainRegulator ? uint16_t(regulatedGain) : registers[Gain];
    }

    void SetKnees(Readout &now) const
    {
        const auto knee = [this](Register rows, Register level) -> Readout::Knee {
            constexpr double lowest = 0.57; // of the full signal
            const double part = double(registers[rows]) / std::max<int>(registers[ShutterRows], 1);
            return {std::min(part, 1.0),
                    lowest + (1 - lowest) * std::clamp((31 - registers[level]) / 15.0, 0.0, 1.0)};
        };
        now.knees[0] = knee(KneeRows1, KneeLevel1);
        const bool one = registers[ShutterControl] & 0x200;
        now.knees[1] = one ? now.knees[0] : knee(KneeRows2, KneeLevel2);
    }

    void SetTest(Readout &now) const
    {
        constexpr uint16_t on = 0x2000, ownLevel = 0x400;
        using enum Readout::Test;
        const uint16_t pattern = registers[TestPattern];
        if (!(pattern & on)) return;
        constexpr Readout::Test shades[] = {Level, Columns, Rows, Diagonal};
        now.test = pattern & ownLevel ? Level : shades[pattern >> 11 & 3];
        now.testLevel = pattern & ownLevel ? (pattern & 0x3FF) / 1023.0 : 0;
    }

    const bool color;
    uint16_t clockMHz = 20;
    bool placed = false; // until somebody sets the window, the board's configuration tells it
    std::array<uint16_t, 256> registers;
    double regulatedShutter = 480, regulatedGain = 16;
};

std::unique_ptr<Chip> Make(const Model &, bool color) { return std::make_unique<Mt9v022>(color); }

constexpr uint32_t abilities = devicedriver::HotPixelChunk::ability | ability::colorGains;
constexpr Model models[] = {{formats::SensorNamed("MT9V022"), 1.52, 1.28, Make, abilities}};

} // namespace

std::span<const Model> Mt9v022Models() { return models; }

} // namespace simulation
