// Sony's IMX sensors: registers of 8 bits. The board times their frames.
#include "devicedriver/boards.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

namespace simulation {
namespace {

// The windows in one direction: words for the place and the size of each.
struct WindowMap {
    uint16_t place, size;
    int margin = 0;       // before the picture
    int extra = 0;        // in the size, and not sent
    int mirrored = 0;     // what the place of a mirrored window is moved by
    bool fromEnd = false; // and by its size
};

// Where the chips of a generation keep what a picture shows; 0: there is no such register. Words of 16 bits
// have their low byte first.
struct Map {
    uint16_t standby = 0x200; // bit 0
    uint16_t identity = 0;
    uint16_t mirror = 0;    // bit 0 up-down, bit 1 left-right
    uint16_t reduction = 0; // bits 0 and 4 skip, 1 and 5 join pixels: vertically and horizontally
    WindowMap columns, rows;
    int readoutMargin = 0; // rows before the picture, where the board joins readouts
    int windows = 1, stride = 0;
    uint16_t enable = 0; // two bits for each window, columns and rows; 0: always on
    int enablesPerRegister = 1, enableStride = 1;
    uint16_t shutter = 0; // lines of the exposure; 0: the board counts them
    uint16_t gain = 0x402, digitalGain = 0x404;
    double decibels = 0.1; // of a step
    uint16_t boost = 0;    // doubles the pixels' own gain
    uint8_t boostBits = 0;
    uint16_t blackLevel;
    uint16_t test, testLevel; // bit 0 on
    uint8_t levelPattern = 0x38;
};

// clang-format off
constexpr Map first{
    .columns = {0x301, 0x305}, .rows = {0x303, 0x307}, .windows = 4, .stride = 9, .enable = 0x300,
    .enableStride = 9, .blackLevel = 0x458, .test = 0x43D, .testLevel = 0x447};
constexpr Map second{
    .identity = 0x348, .mirror = 0x20E, .reduction = 0x20D,
    .columns = {0x510, 0x514, 4}, .rows = {0x512, 0x516}, .windows = 8, .stride = 8, .enable = 0x500,
    .enablesPerRegister = 4, .blackLevel = 0x454, .test = 0x438, .testLevel = 0x444};
constexpr Map imx178{
    .standby = 0x3000, .mirror = 0x300F,
    .columns = {.place = 0x319C, .size = 0x319E, .mirrored = 4},
    .rows = {.place = 0x31A0, .size = 0x31A2, .extra = 2, .mirrored = 2020, .fromEnd = true},
    .readoutMargin = 2,
    .shutter = 0x3037, .gain = 0x301F, .digitalGain = 0, .boost = 0x301B, .boostBits = 0x1E,
    .blackLevel = 0x3015, .test = 0x3099, .testLevel = 0x30A3};
constexpr Map imx290{
    .mirror = 0x207, .columns = {0x240, 0x242}, .rows = {.place = 0x23C, .size = 0x23E, .mirrored = 1},
    .shutter = 0x224, .gain = 0x214, .digitalGain = 0, .decibels = 0.3, .boost = 0x209, .boostBits = 0x10,
    .blackLevel = 0x20A, .test = 0x28C, .testLevel = 0x292, .levelPattern = 0xC0};
// clang-format on

// Pixels by which a chip misses its windows.
struct Shifts {
    struct Pair {
        int x = 0, y = 0;
    };
    Pair mirrored, mirroredColor; // to the right and down
    Pair binned;                  // in the order of the readout
    int binnedUpDown = binned.y;
    const Shifts *onSmallLogic = nullptr;
};
constexpr Shifts exact{{}, {}, {}};
constexpr Shifts like178{{3, 1}, {3, 1}, {}}, like290{{-3, 1}, {-3, 1}, {}};
constexpr Shifts like250{{-1, 0}, {-1, 0}, {0, -1}};
constexpr Shifts small252{{0, -2}, {-1, 0}, {0, -1}, 3}, like252{{-1, 0}, {-1, 0}, {0, -1}, -1, &small252};
constexpr Shifts like253{{-1, 0}, {-1, 0}, {4, -1}};
constexpr Shifts like267{{-1, 0}, {-1, 0}, {4, 3}};
constexpr Shifts like273{{0, -2}, {-1, 0}, {4, -1}, 1};

class Imx final : public Chip {
public:
    Imx(const Map &map, const Shifts &shifts, int number, bool color)
        : map(map), shifts(&shifts), number(number), color(color)
    {
        Reset();
    }

    void Reset() override { registers.fill(0); }
    void SetBoard(uint8_t type) override
    {
        if (shifts->onSmallLogic && devicedriver::KindOfBoard(type).smallLogic) shifts = shifts->onSmallLogic;
    }
    void SetTimer(uint8_t timer, uint32_t value) override
    {
        if (timer < timers.size()) timers[timer] = value;
    }
    void SetDepth(int bits) override { largest = (1 << bits) - 1; }

    bool Write(uint8_t, uint16_t address, std::span<const uint8_t> data) override
    {
        if (address + data.size() > registers.size()) return false;
        std::ranges::copy(data, &registers[address]);
        return true;
    }

    bool Read(uint8_t, uint16_t address, std::span<uint8_t> data) override
    {
        if (address + data.size() > registers.size()) return false;
        if (map.identity) {
            registers[map.identity] = static_cast<uint8_t>(number << 6);
            registers[map.identity + 1] = static_cast<uint8_t>(number >> 2 | (color ? 0 : 0x80));
        }
        std::copy_n(&registers[address], data.size(), data.begin());
        return true;
    }

    Readout Look() const override
    {
        enum Timer { Lines, LineClocks, ExposedLines };
        constexpr double clock = 74e6, shortestFrame = 1e-4;
        const double line = (timers[LineClocks] + 12) / clock;
        const uint32_t exposed =
            map.shutter ? Word(map.shutter) | registers[map.shutter + 2] << 16 : timers[ExposedLines];

        Readout now;
        now.readoutMargin = map.readoutMargin;
        now.awake = !(registers[map.standby] & 1);
        now.frameTime = std::max((timers[Lines] + 1) * line, shortestFrame);
        now.exposure = exposed * line;
        now.sensitivity = 0.6; // small pixels
        const uint8_t reduction = map.reduction ? registers[map.reduction] : 0;
        now.factorY = reduction & 0x03 ? 2 : 1;
        now.factorX = reduction & 0x30 ? 2 : 1;
        now.average = reduction & 0x22;
        if (map.mirror) {
            now.upDown = registers[map.mirror] & 1;
            now.leftRight = registers[map.mirror] & 2;
        }
        Shift(now);
        for (int i = 0; i < map.windows; i++) {
            const int enable = map.enable + i / map.enablesPerRegister * map.enableStride;
            const int on = map.enable ? registers[enable] >> 2 * (i % map.enablesPerRegister) : 3;
            if (on & 1) now.columns.strips[i] = Window(map.columns, i, now.leftRight, now.factorX);
            if (on & 2) now.rows.strips[i] = Window(map.rows, i, now.upDown, now.factorY);
        }
        const int steps = Word(map.gain) + (map.digitalGain ? Word(map.digitalGain) : 0);
        now.gain = std::pow(10, steps * map.decibels / 20) * (registers[map.boost] & map.boostBits ? 2 : 1);
        now.blackLevel = Word(map.blackLevel) / largest;
        if (registers[map.test] & 1) {
            const bool level = (registers[map.test] & 0xF8) == map.levelPattern;
            now.test = level ? Readout::Test::Level : Readout::Test::Columns;
            now.testLevel = (Word(map.testLevel) & 0x1FFF) / largest;
        }
        return now;
    }

private:
    int Word(int address) const { return registers[address] | registers[address + 1] << 8; }

    void Shift(Readout &now) const
    {
        const Shifts::Pair mirrored = color ? shifts->mirroredColor : shifts->mirrored;
        const int x = now.average && now.factorX > 1 ? shifts->binned.x : 0;
        const int y = !now.average || now.factorY == 1 ? 0
                      : now.upDown                     ? shifts->binnedUpDown
                                                       : shifts->binned.y;
        const int spare = (now.factorY - 1) * (color ? 1 : 2); // the lines below the area are not reduced
        now.columns.shift = now.leftRight ? mirrored.x - x : x;
        now.rows.shift = now.upDown ? mirrored.y - y - spare : y;
    }

    // The registers count reduced pixels, and a window begins at an even one.
    Readout::Strip Window(const WindowMap &at, int index, bool mirrored, int factor) const
    {
        const int size = std::max(Word(at.size + index * map.stride) - at.extra, 0);
        const int moved = mirrored ? at.mirrored + (at.fromEnd ? size : 0) : 0;
        return {((Word(at.place + index * map.stride) - at.margin - moved) & ~1) * factor, size};
    }

    const Map &map;
    const Shifts *shifts;
    const int number;
    const bool color;
    double largest = 1023; // value of a sample
    std::array<uint32_t, 4> timers{};
    std::array<uint8_t, 0x4000> registers;
};

template <const Map &map, const Shifts &shifts> std::unique_ptr<Chip> Make(const Model &model, bool color)
{
    return std::make_unique<Imx>(map, shifts, std::atoi(model.type.number), color);
}

template <const Map &map, const Shifts &shifts = exact>
constexpr Model Row(std::string_view name, double red, double blue)
{
    constexpr uint32_t abilities = ability::colorGains | ability::columnSubsampling |
                                   ability::lineSubsampling | ability::columnCrop | ability::lineCrop |
                                   ability::partialReadout;
    return {formats::SensorNamed(name), red, blue, Make<map, shifts>, abilities, true};
}

constexpr Model models[] = {
    Row<first>("IMX174", 1.68, 2.03),           Row<imx178, like178>("IMX178", 1.97, 1.93),
    Row<first>("IMX249", 1.68, 2.03),           Row<second, like250>("IMX250", 1.76, 2.32),
    Row<second, like252>("IMX252", 1.76, 2.32), Row<second, like253>("IMX253", 1.60, 2.40),
    Row<second, like253>("IMX255", 1.60, 2.40), Row<second, like250>("IMX264", 1.76, 2.32),
    Row<second, like252>("IMX265", 1.76, 2.32), Row<second, like267>("IMX267", 1.60, 2.40),
    Row<second, like273>("IMX273", 1.48, 2.36), Row<second, like273>("IMX287", 1.48, 2.36),
    Row<imx290, like290>("IMX290", 1.65, 2.06), Row<second, like253>("IMX304", 1.60, 2.40),
};

} // namespace

std::span<const Model> ImxModels() { return models; }

} // namespace simulation
