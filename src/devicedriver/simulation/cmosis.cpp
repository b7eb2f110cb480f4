// The CMOSIS sensors: registers of 8 bits, and beside them the controller of their supply. They count their
// lines from the bottom, and the board counts the pause between two frames.
#include "chips/cmosis.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/boards.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>

namespace simulation {
namespace {

using namespace chips::cmosis;

class Cmosis final : public Chip {
public:
    // The registers have no initial values of their own, so Reset must run before anything reads
    // them.
    explicit Cmosis(const formats::SensorType &type) : type(type) { Reset(); }

    // The supply controller, the bit rate, the pause and the kind of board outlast a reset.
    void Reset() override { registers.fill(0); }
    void SetBoard(uint8_t board) override { onNetwork = !devicedriver::IsOnUsb(board); }
    void SetClock(uint16_t mhz) override { bitRate = mhz; }
    void SetTimer(uint8_t, uint32_t value) override { pause = value; }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        // All or nothing: a block that runs past the last register changes none of them.
        const std::span<uint8_t> place = Find(bus, address, data.size());
        if (!place.empty()) std::ranges::copy(data, place.begin());
        return !place.empty();
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        // Inputs and temperature are set afresh before each read, so whatever was written there
        // doesn't come back.
        supply[inputs] = wiredForOneLine;
        registers[temperature] = 0x40, registers[temperature + 1] = 0x04;
        const std::span<uint8_t> place = Find(bus, address, data.size());
        std::ranges::copy(place, data.begin());
        return !place.empty();
    }

    Readout GetReadout() const override
    {
        const bool twelveBits = registers[resolution] == 2;
        const int lanes = 16 >> (registers[outputMode] & 3);
        // The chip's times count in units of 129 sample clocks. At 400 MHz and 10 bits the clock
        // is 40 MHz and a unit 3.225 µs; with 12 bits it is 3.87 µs.
        const double clock = bitRate * 1e6 / (twelveBits ? 12 : 10), unit = 129 / clock;
        const double between = (32.0 / lanes + registers[overheadUnits]) * unit;
        const auto exposed = [&](int at) { return (Word(at, 3) + 0.43 * registers[overheadUnits]) * unit; };

        Readout now;
        // After a reset the line count is 0, so no frame comes until it is written and the
        // supply's outputs are all on.
        now.awake = supply[outputs] == 0xFF && Word(lineCount) > 0;
        // A row takes one unit on 16 lanes and eight on 2 lanes.
        const double readout = between + 16.0 / lanes * Word(lineCount) * unit;
        // The board's pause in seconds. A pause of 10 at 40 MHz is 21640 / 2 clocks or 270.5 µs on
        // 2 lanes, and 21140 / 4 clocks or about 132 µs on more.
        const double waited = (lanes == 2 ? (2064.0 * pause + 1000) / 2 : (2064.0 * pause + 500) / 4) / clock;
        now.readoutTime = onNetwork ? std::max(readout + 0.31e-3, 1e-3) : std::max(readout, 1 / 3250.0);
        // Exposure and pause lengthen the frame only once they exceed the readout, which is the
        // lower limit.
        now.frameTime = std::max(between + Word(exposureUnits, 3) * unit + waited, now.readoutTime);
        now.exposure = exposed(exposureUnits);
        if (registers[exposureMode] & twoExposures) now.secondExposure = exposed(secondExposureUnits);
        now.sensitivity = 0.6;
        now.noisePeriod = type.width;

        // Skips of 1 and 1 give a factor of 2 with single rows left out. Skips of 0 and 2 also
        // give 2, but the smaller first one marks rows that are left out in pairs.
        now.factorY = 1 + (Word(firstSkip) + Word(secondSkip)) / 2;
        now.skipsPairs = Word(firstSkip) < Word(secondSkip);
        now.columns.strips[0] = {0, type.width};
        now.rows.fromEnd = type.height;
        for (int i = 0; auto &strip : now.rows.strips) {
            strip = {Word(windowStarts + 2 * i), Word(windowSizes + 2 * i)};
            i++;
        }
        // Without a first window the line count stands in for its size, so the frame still has
        // rows.
        if (now.rows.strips[0].size == 0) now.rows.strips[0].size = Word(lineCount);

        now.gain = registers[options] & gainBoost ? 2 : 1;
        // The distance from the register value for no level, as a signed number of 14 bits: 5
        // below gives 0x1FFB after the mask and -5 once 0x2000 is taken off. Without this wrap, a
        // value below that point could turn into a huge positive level.
        const int level =
            (Word(blackLevel) - (twelveBits ? noLevelIn12Bits : noLevelIn10Bits) + 0x2000) & 0x3FFF;
        now.blackLevel = (level - 0x2000) / (twelveBits ? 4095.0 : 1023.0);
        return now;
    }

private:
    // Empty where nobody answers.
    std::span<uint8_t> Find(uint8_t bus, size_t address, size_t count)
    {
        std::span<uint8_t> all;
        if (bus == device) all = registers;
        if (bus == expanderDevice) all = supply;
        // Of the 128 registers, address 126 with two bytes fits and 127 with two doesn't. An
        // unknown bus leaves the span empty, so no block fits.
        return address + count <= all.size() ? all.subspan(address, count) : std::span<uint8_t>();
    }

    int Word(int address, int bytes = 2) const
    {
        // The low byte comes first: 0x34, 0x12 is 0x1234. Nothing checks the range here, so
        // address and bytes must stay within the registers.
        return bytes ? registers[address] | Word(address + 1, bytes - 1) << 8 : 0;
    }

    const formats::SensorType &type;
    bool onNetwork = false;
    uint16_t bitRate = 400; // of a lane, in MHz
    uint32_t pause = 0;
    std::array<uint8_t, 4> supply{0, 0xFF, 0, 0xFF};
    std::array<uint8_t, 128> registers;
};

std::unique_ptr<Chip> Make(const Model &model, bool) { return std::make_unique<Cmosis>(model.type); }

// The board amplifies, subsamples and crops the columns, joins partial readouts and corrects the noise.
constexpr Model Row(std::string_view name)
{
    constexpr uint32_t abilities = ability::colorGains | ability::columnSubsampling | ability::columnCrop |
                                   ability::partialReadout | devicedriver::NoiseCommand::ability;
    Model model{formats::SensorNamed(name), 1.25, 1.36, Make, abilities, true};
    model.factoryNoise = true;
    return model;
}

constexpr Model models[] = {Row("CMV2000"), Row("CMV4000")};

} // namespace

std::span<const Model> CmosisModels() { return models; }

} // namespace simulation
