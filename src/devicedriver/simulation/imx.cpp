// Sony's IMX sensors: registers of 8 bits. The board times their frames.
#include "chips/imx.h"
#include "devicedriver/boards.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

namespace simulation {
namespace {

using namespace chips::imx;

// Pixels by which a chip misses its windows when it mirrors or bins.
struct Shifts {
    struct Pair {
        int x = 0, y = 0;
    };
    Pair mirrored, mirroredColor; // to the right and down
    Pair binned;                  // in the order of the readout
    // Follows `binned` unless a table gives its own value.
    int binnedUpDown = binned.y;
    const Shifts *onSmallLogic = nullptr;
};
constexpr Shifts exact{{}, {}, {}};
constexpr Shifts like178{{3, 1}, {3, 1}, {}}, like290{{-3, 1}, {-3, 1}, {}};
constexpr Shifts like250{{-1, 0}, {-1, 0}, {0, -1}};
// The second table writes out -1, its default, only to reach the pointer behind it.
constexpr Shifts small252{{0, -2}, {-1, 0}, {0, -1}, 3}, like252{{-1, 0}, {-1, 0}, {0, -1}, -1, &small252};
constexpr Shifts like253{{-1, 0}, {-1, 0}, {4, -1}};
constexpr Shifts like267{{-1, 0}, {-1, 0}, {4, 3}};
constexpr Shifts like273{{0, -2}, {-1, 0}, {4, -1}, 1};

class Imx final : public Chip {
public:
    Imx(const RegisterPlaces &map, const Shifts &shifts, int number, bool color)
        : map(map), shifts(&shifts), number(number), color(color)
    {
        Reset();
    }

    void Reset() override { registers.fill(0); }
    void SetBoard(uint8_t type) override
    {
        // On small logic the chip changes to the other table for good; that one names no further
        // table, so a repeated call changes nothing.
        if (shifts->onSmallLogic && devicedriver::KindOfBoard(type).smallLogic) shifts = shifts->onSmallLogic;
    }
    void SetTimer(uint8_t timer, uint32_t value) override
    {
        if (timer < timers.size()) timers[timer] = value;
    }
    // 10 bits give 1023, 12 bits 4095. Black and test levels are divided by this, so they stay
    // fractions of full scale.
    void SetDepth(int bits) override { largest = (1 << bits) - 1; }

    bool Write(uint8_t, uint16_t address, std::span<const uint8_t> data) override
    {
        // The sum is formed in size_t and cannot wrap round at 16 bits. A transfer that would pass
        // the end is refused whole.
        if (address + data.size() > registers.size()) return false;
        std::ranges::copy(data, &registers[address]);
        return true;
    }

    bool Read(uint8_t, uint16_t address, std::span<uint8_t> data) override
    {
        if (address + data.size() > registers.size()) return false;
        // Put in place at each read, so that neither a reset nor a write can hide it. Number 250
        // gives 0x80 and 0x3E, or 0xBE on a monochrome chip: the number begins at bit 6, and the
        // top bit marks monochrome.
        if (map.identity) {
            registers[map.identity] = static_cast<uint8_t>(number << 6);
            registers[map.identity + 1] = static_cast<uint8_t>(number >> 2 | (color ? 0 : 0x80));
        }
        std::copy_n(&registers[address], data.size(), data.begin());
        return true;
    }

    Readout GetReadout() const override
    {
        constexpr double clock = 74e6, shortestFrame = 1e-4;
        // A timer value of 728 makes 740 clocks, or 10 µs.
        const double line = (timers[lineTimer] + 12) / clock;
        // Chips with exposure registers of their own use three bytes, the lowest first; for the
        // others the board's timer counts.
        const int exposed =
            map.exposure ? Word(map.exposure) | registers[map.exposure + 2] << 16 : timers[exposureTimer];

        Readout now;
        now.readoutMargin = map.window.top;
        now.awake = !(registers[map.standby] & 1);
        // A timer value of 999 makes 1000 lines, 10 ms at 10 µs each. The lower bound keeps a
        // timer not yet set from giving frames of almost no length.
        now.frameTime = std::max((timers[frameTimer] + 1) * line, shortestFrame);
        now.exposure = (exposed - map.linesToExposure) * line + map.exposureOffset / 1000;
        now.sensitivity = 0.6; // small pixels
        // The low two bits reduce the rows and bits 4 and 5 the columns: 0x11 halves both without
        // averaging, 0x22 with it. A map without this register reads as unreduced.
        const uint8_t reduction = map.reduction ? registers[map.reduction] : 0;
        now.factorY = reduction & 0x03 ? 2 : 1;
        now.factorX = reduction & 0x30 ? 2 : 1;
        now.average = reduction & 0x22;
        if (map.mirror) {
            now.upDown = registers[map.mirror] & 1;
            now.leftRight = registers[map.mirror] & 2;
        }
        // Needs the factors, averaging and mirroring set above.
        Shift(now);
        const WindowRegisters &at = map.window;
        for (int i = 0; i < at.count; i++) {
            // Each window has two bits, for columns and rows. With four windows to a register,
            // window 5 uses the next register, shifted by 2. Chips without such registers have all
            // their windows on, and windows that are off keep their default strips.
            const int enable = at.enable + i / at.enablesPerRegister * at.enableStride;
            const int on = at.enable ? registers[enable] >> 2 * (i % at.enablesPerRegister) : 3;
            if (on & 1) now.columns.strips[i] = Columns(i, now.leftRight, now.factorX);
            if (on & 2) now.rows.strips[i] = Rows(i, now.upDown, now.factorY);
        }
        // Steps count in gainStep tenths of a decibel: if that is 1, 200 steps are 20 dB, a
        // tenfold gain. The boost doubles the result.
        const int steps = Word(map.gain) + (map.digitalGain ? Word(map.digitalGain) : 0);
        now.gain = std::pow(10, steps * (map.gainStep / 10.0) / 20) *
                   (registers[map.gainBoost.address] & map.gainBoost.bits ? 2 : 1);
        now.blackLevel = Word(map.blackLevel) / largest;
        // Bit 0 switches the pattern on and the upper five bits choose it; all but the even level
        // are shown as columns.
        if (const uint8_t mode = registers[map.test.mode]; mode & 1) {
            const bool level = (mode & 0xF8) == map.test.patterns[twoLevels];
            now.test = level ? Readout::Test::Level : Readout::Test::Columns;
            now.testLevel = (Word(map.test.values[0].address) & 0x1FFF) / largest;
        }
        return now;
    }

private:
    int Word(int address) const { return registers[address] | registers[address + 1] << 8; }

    void Shift(Readout &now) const
    {
        // Binning shifts count in the order of the readout, so mirroring turns their sign: with
        // like253, averaged columns shift by 4, but mirrored by -1 - 4 = -5. Reduction without
        // averaging adds no such shift.
        const Shifts::Pair mirrored = color ? shifts->mirroredColor : shifts->mirrored;
        const int x = now.average && now.factorX > 1 ? shifts->binned.x : 0;
        const int y = !now.average || now.factorY == 1 ? 0
                      : now.upDown                     ? shifts->binnedUpDown
                                                       : shifts->binned.y;
        // Zero without reduction; with it, one line for colour and two for monochrome, which
        // matter only upside down.
        const int spare = (now.factorY - 1) * (color ? 1 : 2); // the lines below the area are not reduced
        now.columns.shift = now.leftRight ? mirrored.x - x : x;
        now.rows.shift = now.upDown ? mirrored.y - y - spare : y;
    }

    // The registers count reduced pixels, and a window begins at an even one.
    Readout::Strip Columns(int index, bool mirrored, int factor) const
    {
        const WindowRegisters &at = map.window;
        const int place = Word(at.at[0] + index * at.stride) - at.left - (mirrored ? at.mirroredX : 0);
        // The place is rounded down to even before it is multiplied: 17 at factor 2 becomes 32.
        // The size stays in reduced pixels.
        return {(place & ~1) * factor, Word(at.at[2] + index * at.stride)};
    }
    Readout::Strip Rows(int index, bool mirrored, int factor) const
    {
        const WindowRegisters &at = map.window;
        // Never negative, even if the register holds fewer lines than the extra ones.
        const int size = std::max(Word(at.at[3] + index * at.stride) - at.extraLines, 0);
        // On chips that count from the end, a mirrored window's register names its far side, so
        // the size is taken off as well.
        const int moved = mirrored ? at.mirroredY + (at.fromEnd ? size : 0) : 0;
        return {((Word(at.at[1] + index * at.stride) - moved) & ~1) * factor, size};
    }

    // Refers to a static table, as does `shifts`; neither is owned.
    const RegisterPlaces &map;
    const Shifts *shifts;
    const int number;
    const bool color;
    double largest = 1023; // value of a sample
    std::array<uint32_t, 4> timers{};
    std::array<uint8_t, 0x4000> registers;
};

template <const RegisterPlaces &map, const Shifts &shifts>
std::unique_ptr<Chip> Make(const Model &model, bool color)
{
    return std::make_unique<Imx>(map, shifts, std::atoi(model.type.number), color);
}

// Map and shifts are template arguments, so each row gets a plain function pointer that needs no
// stored state.
template <const RegisterPlaces &map, const Shifts &shifts = exact>
constexpr Model Row(std::string_view name, double red, double blue, double sensitivity = 1)
{
    constexpr uint32_t abilities = ability::colorGains | ability::columnSubsampling |
                                   ability::lineSubsampling | ability::columnCrop | ability::lineCrop |
                                   ability::partialReadout;
    return {.type = formats::SensorNamed(name),
            .red = red,
            .blue = blue,
            .make = Make<map, shifts>,
            .abilities = abilities,
            .fullRateLink = true,
            .sensitivity = sensitivity};
}

// Chips that share a map differ in their shifts and colour factors; only the last row departs from
// the default sensitivity.
constexpr Model models[] = {
    Row<firstGeneration>("IMX174", 1.68, 2.03),
    Row<imx178, like178>("IMX178", 1.97, 1.93),
    Row<firstGeneration>("IMX249", 1.68, 2.03),
    Row<secondGeneration, like250>("IMX250", 1.76, 2.32),
    Row<secondGeneration, like252>("IMX252", 1.76, 2.32),
    Row<secondGeneration, like253>("IMX253", 1.60, 2.40),
    Row<secondGeneration, like253>("IMX255", 1.60, 2.40),
    Row<secondGeneration, like250>("IMX264", 1.76, 2.32),
    Row<secondGeneration, like252>("IMX265", 1.76, 2.32),
    Row<secondGeneration, like267>("IMX267", 1.60, 2.40),
    Row<secondGeneration, like273>("IMX273", 1.48, 2.36),
    Row<secondGeneration, like273>("IMX287", 1.48, 2.36),
    Row<imx290, like290>("IMX290", 1.65, 2.06),
    Row<secondGeneration, like253>("IMX304", 1.60, 2.40, 0.7),
};

} // namespace

std::span<const Model> ImxModels() { return models; }

} // namespace simulation
