// The National sensors: 256 registers of 8 bits. An exposure of no lines lasts the whole frame.
#include "chips/national.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <cmath>

namespace simulation {
namespace {

using namespace chips::national;

using Registers = std::array<uint8_t, 256>;

// Holds what both sensors share: the register file, the bus access and the frame timing. The
// derived classes turn the registers into a readout.
class National : public Chip {
public:
    void Reset() override { registers = {}; }
    // A clock of 0 counts as 1 MHz, since line times are divided by it.
    void SetClock(uint16_t mhz) override { boardClock = std::max<uint16_t>(mhz, 1) * 1e6; }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        std::ranges::copy(data, registers.begin() + address);
        return true;
    }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (!Answers(bus, address, data.size())) return false;
        // Set again before each read, so neither Reset nor a write to this register shows in what
        // is read.
        registers[version] = 6;
        std::copy_n(registers.begin() + address, data.size(), data.begin());
        return true;
    }

protected:
    // Takes the row count from the first strip, so the caller must set the window first. With 480
    // rows and 20 blank lines the frame has 500: a shutter of 600 is cut to 500, and 0 also gives
    // 500.
    static void SetTimes(Readout &now, double line, int blank, int shutter)
    {
        const int lines = now.rows.strips[0].size + blank;
        now.frameTime = lines * line;
        now.exposure = (shutter ? std::min(shutter, lines) : lines) * line;
    }

    Registers registers{};
    double boardClock = 24e6;

private:
    // A transfer may end at the last register but not go past it: address 255 takes one byte, not
    // two.
    static bool Answers(uint8_t bus, size_t address, size_t count)
    {
        return bus == busAddress && address + count <= std::tuple_size_v<Registers>;
    }
};

// Window and times count only from the next write to register 0 on.
class National9628 final : public National {
public:
    explicit National9628(bool color) : color(color) {}

    // The taken copy is cleared too, or the old window would outlive the reset.
    void Reset() override { registers = taken = {}; }
    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (!National::Write(bus, address, data)) return false;
        // The copy follows the store, so the other values of a burst that starts at this register
        // count at once.
        if (address == update) taken = registers;
        return true;
    }

    // Window, blanking and shutter come from the taken copy. Binning, clock divider, gains and
    // black level come from the live registers and act without an update.
    Readout GetReadout() const override
    {
        using namespace of9628;
        constexpr int dark = 8;
        const auto strip = [](int first, int last, int factor) {
            // The last position is included: 8 to 647 gives 640 pixels from 0, and 639 / 2 + 1 =
            // 320 when halved.
            return Readout::Strip{first - dark, (last - first) / factor + 1};
        };
        // A divider of 0 counts as 1, so that a line never takes no time.
        const int low = taken[windowLowBits], divider = std::max(registers[clockDivider] & 0x7F, 1);
        Readout now;
        now.factorX = registers[readMode] & 0x20 ? 2 : 1;
        now.factorY = registers[readMode] & 0x10 ? 2 : 1;
        // Column positions have ten bits, the lower two from the shared register; row positions
        // have nine, with one from there.
        now.columns.strips[0] = strip(taken[windowLeft] << 2 | (low >> 2 & 3),
                                      taken[windowRight] << 2 | (low >> 4 & 3), now.factorX);
        now.rows.strips[0] =
            strip(taken[windowTop] << 1 | (low & 1), taken[windowBottom] << 1 | (low >> 1 & 1), now.factorY);
        // A line takes 780 clocks whatever the window, 32.5 µs at 24 MHz with a divider of 1.
        SetTimes(now, 780 * divider / boardClock, taken[blank] << 8 | taken[blank + 1],
                 taken[shutter] << 8 | taken[shutter + 1]);

        const auto gain = [this](int address) { return 1 + registers[address] / 32.0; };
        now.sensitivity = 0.6;
        // Scaled so that a master gain of 1 is the unit.
        now.gain = (1 + registers[masterGain] * 0.07032) / 1.07032 * (registers[amplifier] & 0x10 ? 2 : 1);
        // Without colours the green gain acts on the whole picture, and red and blue have no
        // effect.
        if (color)
            now.colorGains = {gain(redGain), gain(greenGain), gain(blueGain)};
        else
            now.gain *= gain(greenGain);
        constexpr int pedestal = 12;
        // Bit 7 is a sign and not part of a two's complement: 0x85 means -5 and gives (12 - 5) /
        // 1023.
        const int offset = registers[blackOffset];
        now.blackLevel = (pedestal + (offset & 0x7F) * (offset & 0x80 ? -1 : 1)) / 1023.0;
        return now;
    }

private:
    const bool color;
    Registers taken{};
};

// Unlike the 9628, it has no taken copy: a written window or time counts from the next readout.
class National9648 final : public National {
public:
    explicit National9648(bool color) : color(color) {}

    Readout GetReadout() const override
    {
        using namespace of9648;
        // The first register counts in steps of 128: 3 and 16 make 3 * 128 + 16 = 400 lines.
        const auto lines = [this](int address) { return registers[address] << 7 | registers[address + 1]; };
        // Only bit 5 of the column bits belongs to the left edge and adds 4, so the edge moves in
        // steps of four pixels. The right end uses all three lower bits.
        const int left = registers[windowLeft] << 3 | (registers[windowColumnBits] >> 3 & 4);
        const int end = registers[windowEnd] << 3 | (registers[windowColumnBits] & 7);
        const int top = registers[windowTop] << 3 | (registers[windowRowBits] >> 3 & 7);
        const int bottom = registers[windowBottom] << 3 | (registers[windowRowBits] & 7);
        Readout now;
        now.awake = registers[clockControl] == 0;
        now.factorX = registers[columnMode] & 3 ? 2 : 1;
        now.factorY = registers[rowMode] & 3 ? 2 : 1;
        now.average = (registers[rowMode] | registers[columnMode]) & 1;
        // The column end lies just past the window, while the bottom row belongs to it, hence the
        // + 1 below.
        now.columns.strips[0] = {left, (end - left) / now.factorX};
        now.rows.strips[0] = {top, (bottom + 1 - top) / now.factorY};
        // The line grows with the columns left after binning: 640 + 183 = 823 clocks. The rows had
        // to be set before this call.
        SetTimes(now, (now.columns.strips[0].size + 183) / boardClock,
                 lines(registers[trigger] & 32 ? triggeredBlank : blank), lines(shutter));

        // A logarithmic scale: 160 steps make a factor of ten, and 48 about two.
        const auto gain = [this](int address) { return std::pow(10, registers[address] / 160.0); };
        now.sensitivity = 0.3;
        now.gain = (color ? 1 : gain(masterGain)) * (registers[amplifier] & 8 ? 2 : 1);
        if (color) now.colorGains = {gain(redGain), gain(greenGain), gain(blueGain)};
        // The target is stored with 128 added, the fixed offset as a signed byte: a target of 140
        // gives 12 / 1023, an offset of 0xF4 gives -12 / 1023.
        now.blackLevel =
            (registers[blackMode] & 7 ? registers[blackTarget] - 128 : int8_t(registers[blackOffsets])) /
            1023.0;
        return now;
    }

private:
    const bool color;
};

// Gives both classes a maker of the one signature that the model table takes.
template <class Kind> std::unique_ptr<Chip> Make(const Model &, bool color)
{
    return std::make_unique<Kind>(color);
}

constexpr Model models[] = {
    {formats::SensorNamed("National9628"), 1.09, 1.06, Make<National9628>, 0, false, {0x40, 0x81}},
    {formats::SensorNamed("National9648"), 1.22, 1.22, Make<National9648>, 0, false, {0x40, 0x81}},
};

} // namespace

std::span<const Model> NationalModels() { return models; }

} // namespace simulation
