// The older CCDs: an AD9895 makes their timing, and the firmware passes packets on to it.
#include "chips/ad9895.h"
#include "core/bytes.h"
#include "devicedriver/ad9895records.h"
#include "devicedriver/packets.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <cmath>

namespace simulation {
namespace {

using namespace devicedriver::ad9895;
using devicedriver::memoryMap;

namespace reg = chips::ad9895;

// Turns the packets that the firmware sends to an AD9895 into the timing, window and gains of a
// simulated CCD. TakePacket only stores: registers of 6 bits in `values`, and the count of whole
// frames beside them. GetReadout works out its result from this state anew at each call, with the
// rate from SetClock to turn clocks into seconds. A row of the table holds what differs between
// the sensors; ModelOf makes a Model of it, through which the chip is built and its calibration
// memory filled.
struct Ccd {
    std::string_view name;
    int columnsBefore, rowsBefore;   // the sensor's first pixel, as the chip counts them
    // SetSignal subtracts one of these from the master gain, whose steps are 0.035 dB. With 530, a
    // register of 630 gives 3.5 dB, a factor of about 1.5.
    int colorGainCode, monoGainCode; // that amplify by 1
    double red, blue, sensitivity = 1;
    int factoryColumn = 0;
    std::array<int, 2> skipsMore = {}; // further rows, when it reads one of two, and one of four
    bool pairsLieHigher = false;       // by a line of the picture, when it joins two rows
};

// clang-format off
constexpr Ccd ccds[] = {
    {"ICX098", 36, 13, 530, 402, 1.27, 1.75, 1,     0, {1, 0}},
    {"ICX204", 43,  5, 520, 440, 1.38, 1.75, 0.5,   8, {}, true},
    {"ICX205", 86,  9, 480, 374, 1.41, 1.61, 0.33, 56},
    {"ICX274", 51,  9, 480, 372, 1.47, 1.47, 0.16, 26, {1, 4}, true},
    {"ICX414", 32, 11, 405, 270, 1.32, 1.64, 1,     0, {}, true},
    {"ICX415", 34, 11, 480, 366, 1.3,  1.64},
    {"ICX424", 32, 11, 405, 305, 1.3,  1.72, 1,     0, {}, true},
};
// clang-format on

class Ad9895 final : public Chip {
public:
    // The type's name must stand in `ccds`, as the result of the search is used unchecked. The
    // type is kept by reference and has to outlive the chip.
    Ad9895(const formats::SensorType &type, bool color)
        : type(type), ccd(*std::ranges::find(ccds, type.name, &Ccd::name)), color(color)
    {
    }

    // The clock stays as it is, since SetClock sets it apart from the registers.
    void Reset() override { values = {}, wholeFrames = 0; }
    // At least 1 MHz, because GetReadout divides by the clock.
    void SetClock(uint16_t mhz) override { clock = std::max<int>(mhz, 1) * 1e6; }

    void TakePacket(const devicedriver::Packet &packet) override
    {
        if (packet.Get(2) == registers) {
            const int first = packet.Get<uint16_t>(4), count = std::min<int>(packet.Get(3), maxInPacket);
            for (int i = 0; i < count && first + i < registerCount; i++)
                values[first + i] = packet.Get(dataOffset + i) & 63;
            // Checked after the loop, so a packet that sets this register also loses whatever else
            // it wrote.
            if (values[reg::softReset]) Reset();
        } else if (packet.Get(2) == gains) {
            const auto record = packet.Get<GainRecord>(dataOffset);
            SetPair(reg::masterGain, record.master);
            SetPair(reg::blackLevel, record.blackLevel);
            std::ranges::copy(record.colors, &values[reg::colorGains]);
        } else if (packet.Get(2) == timing) {
            // The whole frames have no register here; they are kept beside `values` and last until
            // the next such packet or a reset.
            const auto record = packet.Get<TimingRecord>(dataOffset);
            SetPair(reg::frameLines, record.lines);
            SetPair(reg::shutterPulses, record.pulses);
            wholeFrames = record.wholeFrames.Value();
        }
    }

    Readout GetReadout() const override
    {
        Readout now;
        const int frame = ClocksBefore(Pair(reg::frameLines));
        now.awake =
            values[reg::outputsOn] && values[reg::coreRuns] && (values[reg::operation] & 3) != 3 && frame > 0;
        // The other fields keep their defaults. Going on with a frame of 0 clocks would give times
        // without meaning.
        if (!now.awake) return now;

        // The shutter pulses start where the first part of the frame ends, one in each line up to
        // `last`. These lines clear the sensor, so they don't count as exposure.
        const int first = Pair(reg::regionOrder + 1), last = first + Pair(reg::shutterPulses);
        const int cleared = ClocksBefore(last) - ClocksBefore(first);
        // Only the long lines of the first sweep have room for a second pulse. With a trigger the firmware
        // uses its place for other lines.
        const int next = ClocksBefore(last + 1) - ClocksBefore(last);
        const bool second = next > LengthIn(0) && Pair(reg::secondShutterEnd) != Pair(reg::shutterEnd);
        const int half = second ? next / 2 : 0;
        // At 20 MHz, a frame of 1,000,000 clocks with 400,000 cleared and equal pulse positions
        // leaves 600,000, or 30 ms. Two whole frames add 100 ms. When the pulses fill the frame
        // this can fall below 0, hence the limit further down.
        const int rest = frame - cleared - half + Pair(reg::gateStart) - Pair(reg::shutterEnd);
        now.frameTime = frame / clock;
        now.triggeredTime = (wholeFrames + 1) * now.frameTime;
        now.exposure = wholeFrames * now.frameTime + std::max(rest, 0) / clock;
        SetWindow(now);
        SetSignal(now);
        return now;
    }

private:
    // The low 6 bits come first: 530 is stored as 18 and 8, as 8 * 64 + 18 = 530. Bits above the
    // twelfth are lost in SetPair.
    int Pair(int address) const { return values[address] | values[address + 1] << 6; }
    void SetPair(int address, Word word)
    {
        values[address] = word.Value() & 63;
        values[address + 1] = word.Value() >> 6 & 63;
    }

    int LengthIn(int region) const { return Pair(reg::lineLength + reg::perRegion * std::min(region, 4)); }
    int ClocksBefore(int line) const
    {
        int clocks = 0;
        for (int from = 0, part = 0; from < line; part++) {
            // The eighth part has no end of its own and reaches to `line`, which also ends the
            // loop. The clamp makes a part empty when its end lies before its start.
            const int until = part < 7 ? std::clamp(Pair(reg::regionOrder + 1 + 3 * part), from, line) : line;
            clocks += (until - from) * LengthIn(values[reg::regionOrder + 3 * part]);
            from = until;
        }
        return clocks;
    }

    // The chip sends all from the window's corner on. The board is told how much of it is the picture.
    void SetWindow(Readout &now) const
    {
        now.factorY = std::clamp(Pair(reg::patternRepeats), 1, 4);
        const bool skips = values[reg::gateMask] != 0;
        now.average = now.mixesColors = !skips;
        const int more = skips ? ccd.skipsMore[now.factorY > 2] : 0;
        now.columns.strips[0] = {Pair(reg::firstColumn) - Pair(reg::blankingEnd) - ccd.columnsBefore,
                                 type.width};
        // An ICX274 that reads one row of four has 4 rows more and 9 before, so a sum of 14 in the
        // registers means row 0.
        now.rows.strips[0] = {Pair(reg::patternRepeats + 2 * reg::perPattern) + Pair(reg::gateLine) - 1 -
                                  more - ccd.rowsBefore,
                              type.height};
        if (ccd.pairsLieHigher && !skips && now.factorY == 2) now.rows.shift = now.factorY;
    }

    void SetSignal(Readout &now) const
    {
        // The xor turns a signed value of 6 bits into 0 to 63: a register of 32 amplifies by 1,
        // and one of 0 by 10^0.3, about 2.
        const auto amplified = [this](int which) {
            return std::pow(10, (values[reg::colorGains + which] ^ 32) * 0.009375);
        };
        now.gain = std::pow(10, (Pair(reg::masterGain) - (color ? ccd.colorGainCode : ccd.monoGainCode)) *
                                    0.035 / 20);
        // Red, green and blue lie in registers 3, 1 and 0. A monochrome sensor uses register 0
        // alone, and the division makes its resting value of 0 count as 1.
        if (color)
            now.colorGains = {amplified(3), amplified(1), amplified(0)};
        else
            now.gain *= amplified(0) / std::pow(10, 0.3); // it rests in the middle of its range
        now.blackLevel = Pair(reg::blackLevel) / 1023.0;
        // Open outputs give the level 1; the lowest bit of the operation register alone gives the
        // level 0.
        now.testLevel = values[reg::control] & reg::outputsOpen ? 1 : 0;
        if (now.testLevel > 0 || values[reg::operation] & 1) now.test = Readout::Test::Level;
    }

    const formats::SensorType &type;
    const Ccd &ccd;
    const bool color;
    double clock = 20e6;
    std::array<uint8_t, registerCount> values{};
    int wholeFrames = 0;
};

std::unique_ptr<Chip> Make(const Model &model, bool color)
{
    return std::make_unique<Ad9895>(model.type, color);
}

void Calibrate(std::span<std::byte> memory, const CameraSettings &)
{
    constexpr uint8_t usual[Calibration::tableCount] = {26, 58, 2, 50, 4, 4,  0,  0, 1,
                                                        0,  10, 0, 32, 0, 32, 26, 58};
    Calibration block{};
    block.tag = block.mark;
    block.length = block.usualLength;
    block.firstClock = block.usualFirstClock;
    block.version = 3;
    // Each table gets a single value throughout, so the calibration is the same at each of its
    // entries.
    for (int table = 0; table < block.tableCount; table++)
        std::ranges::fill(block.tables[table], usual[table]);
    std::ranges::copy(BytesOf(block), &memory[memoryMap.ad9895Calibration.offset]);
}

constexpr Model ModelOf(size_t row)
{
    const Ccd &ccd = ccds[row];
    return {.type = formats::SensorNamed(ccd.name),
            .red = ccd.red,
            .blue = ccd.blue,
            .make = Make,
            .abilities = ability::reductions,
            .boards = {0x40, 0x81},
            .factoryPixels = PixelsIn(memoryMap.ad9895HotPixels),
            .factoryColumn = ccd.factoryColumn,
            .calibrate = Calibrate,
            .sensitivity = ccd.sensitivity};
}
// A row added to `ccds` becomes a model only when its index is added here too.
constexpr Model models[] = {ModelOf(0), ModelOf(1), ModelOf(2), ModelOf(3),
                            ModelOf(4), ModelOf(5), ModelOf(6)};

} // namespace

std::span<const Model> IcxModels() { return models; }

} // namespace simulation
