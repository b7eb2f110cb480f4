// The MT9V022: 752 x 480, global shutter. 256 registers of 16 bits, high byte first.
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <array>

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
    ShutterRows = 0x0B,
    ReadMode = 0x0D,
    AnalogGain = 0x35,
    AutoShutterRows = 0xBB,
};

struct Default {
    uint8_t address;
    uint16_t value;
};
constexpr Default defaults[] = {
    {ColumnStart, 1},
    {RowStart, 4},
    {WindowHeight, 480},
    {WindowWidth, 752},
    {HorizontalBlanking, 94},
    {0x07, 0x388},
    {VerticalBlanking, 45},
    {0x08, 443},
    {0x09, 473},
    {0x0A, 0x164},
    {ShutterRows, 480},
    {ReadMode, 0x300},
    {0x0F, 0x11},
    {AnalogGain, 16},
};

class Mt9v022 final : public Chip {
public:
    explicit Mt9v022(bool color) : version(color ? 0x1313 : 0x1311) { Reset(); }

    void Reset() override
    {
        registers = {};
        for (const auto [address, value] : defaults) registers[address] = value;
        registers[ChipVersion] = version;
    }
    void SetClock(uint16_t mhz) override { clockMHz = std::max<uint16_t>(mhz, 1); }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (bus != busAddress || !Fits(address, data.size())) return false;
        for (size_t i = 0; i < data.size(); i += 2, address++)
            if (address != ChipVersion)
                registers[address] = static_cast<uint16_t>(data[i] << 8 | data[i + 1]);
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (bus != busAddress || !Fits(address, data.size())) return false;
        for (size_t i = 0; i < data.size(); i += 2, address++) {
            const uint16_t source = address == AutoShutterRows ? uint16_t(ShutterRows) : address;
            const uint16_t value = registers[source];
            data[i] = static_cast<uint8_t>(value >> 8);
            data[i + 1] = static_cast<uint8_t>(value);
        }
        return true;
    }

    Readout Look() const override
    {
        const int factorX = Factor(registers[ReadMode] >> 2), factorY = Factor(registers[ReadMode]);
        // A binned window is set one factor wider than its pixels.
        const double columns = registers[WindowWidth] - (factorX > 1 ? factorX + 1 : 1);
        const double rowTime = (columns + registers[HorizontalBlanking] + 1) / (clockMHz * 1e6);
        const double rows = registers[WindowHeight] / factorY + registers[VerticalBlanking];
        return {rows * rowTime, (registers[ShutterRows] + 1) * rowTime};
    }

private:
    static bool Fits(uint16_t address, size_t bytes) { return bytes % 2 == 0 && address + bytes / 2 <= 256; }
    static int Factor(int bits) { return bits & 1 ? 2 : bits & 2 ? 4 : 1; }

    const uint16_t version;
    uint16_t clockMHz = 20;
    std::array<uint16_t, 256> registers;
};

} // namespace

std::unique_ptr<Chip> MakeMt9v022(bool color) { return std::make_unique<Mt9v022>(color); }

} // namespace simulation
