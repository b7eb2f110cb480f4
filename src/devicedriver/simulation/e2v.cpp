// The e2v sensors: registers of 16 bits that the board mirrors, four areas that take turns, and a scaler.
#include "chips/e2v.h"
#include "devicedriver/boards.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>

namespace simulation {
namespace {

using namespace chips::e2v;

class E2v final : public Chip {
public:
    // Keeps a reference to the type, which has to outlive the chip; Make passes the one in the
    // static table. Reset gives the registers their first values, as they have no initializer.
    E2v(const formats::SensorType &type, bool color) : type(type), color(color) { Reset(); }

    void Reset() override
    {
        registers.fill(0);
        registers[pixelReset] = pixelResetAtStart;
        frame = 0;
    }
    void SetBoard(uint8_t board) override { twins = devicedriver::KindOfBoard(board).twinSensors; }

    void WriteThroughBoard(uint16_t address, uint32_t value) override
    {
        // Only the 128 mirrored registers are kept, cut to 16 bits; writes beyond them have no
        // effect.
        if (address < registers.size()) registers[address] = static_cast<uint16_t>(value);
        // Any write to this register, even of the value it has, starts the round of areas again at
        // the first.
        if (address == control) frame = 0;
    }
    uint32_t ReadThroughBoard(uint16_t address, uint32_t written) override
    {
        // The status is worked out from the standby bit, whatever was written there. Addresses
        // beyond the mirror give back the value the caller says was written.
        if (address == status) return Sleeps() ? 0 : uint32_t{ready};
        return address < registers.size() ? registers[address] : written;
    }

    // For the board's sequencer.
    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        // A register travels as exactly two bytes, the high one first: 0x12, 0x34 stores 0x1234.
        // Other lengths and other devices are refused, and nothing changes.
        if (bus != device || data.size() != 2) return false;
        WriteThroughBoard(address, data[0] << 8 | data[1]);
        return true;
    }
    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (bus != device || data.size() != 2) return false;
        const uint32_t value = ReadThroughBoard(address, 0);
        data[0] = static_cast<uint8_t>(value >> 8), data[1] = static_cast<uint8_t>(value);
        return true;
    }

    // Moves the round of AreaInTurn on by one frame, so a readout has to be fetched before this
    // call to describe the frame that ends.
    void EndFrame() override { frame++; }

    Readout GetReadout() const override
    {
        const int area = AreaInTurn();
        Readout now;
        now.area = NumberOf(area);
        // A line length of zero counts as asleep, since times worked out from it would be zero.
        // The area is reported even then; the rest keeps its defaults.
        now.awake = !Sleeps() && Units() > 0;
        if (!now.awake) return now;
        ReadTimes(now, area);
        ReadSignal(now, area);
        now.upDown = Bit(readoutMode, mirrorsRows), now.leftRight = Bit(readoutMode, mirrorsColumns);
        now.factorX = now.factorY = Binning();
        now.average = true;
        now.rows = WindowsOf(area, false);
        now.columns = WindowsOf(area, true);
        if (twins) now.columns.strips[1] = now.columns.strips[0]; // both sensors see the same scene
        // Replaces the windows of rows by a single row, so it has to come after they are set. A
        // register value of 524 selects row 500.
        if (Bit(readoutMode, scansLine))
            now.rows = {.strips = {{{(registers[scannedRows] & 0x7FF) - 24, 1}}}, .kept = {}, .scale = 0};
        return now;
    }

private:
    bool Bit(int address, int bit) const { return registers[address] >> bit & 1; }
    bool Sleeps() const { return registers[control] & standby; }
    bool IsLarge() const { return type.width > 1280; }
    // The same register holds the flags for narrow and fast readout, which the mask keeps out of
    // the count.
    int Units() const { return registers[lineLength] & lineUnits; }
    int Binning() const { return 1 + Bit(processing, bins); }
    // The low byte counts eighths above one: 0 gives 1, 4 gives 1.5 and 8 gives 2.
    double Scale() const { return 1 + (registers[scalerSteps] & 0xFF) / 8.0; }

    // Each area in use is read for one frame plus the high byte of its exposureSteps register,
    // then the next has its turn. With high bytes 2 and 0, two areas take 3 and 1 frames, a round
    // of 4: frame 5 leaves a rest of 1 and falls to the first, frame 7 leaves 3 and falls to the
    // second. The rest is below the round, so the search ends before the list does.
    int AreaInTurn() const
    {
        const auto inUse =
            std::span(areaAddresses)
                .first(Bit(processing, alternates) ? 1 + (registers[processing] >> alternatingCount & 3) : 1);
        const auto framesOf = [this](int area) { return 1u + (registers[area + exposureSteps] >> 8); };
        uint32_t round = 0;
        for (const int area : inUse) round += framesOf(area);
        auto area = inUse.begin();
        for (uint32_t rest = frame % round; rest >= framesOf(*area); ++area) rest -= framesOf(*area);
        return *area;
    }

    static int NumberOf(int area) { return int(std::ranges::find(areaAddresses, area) - areaAddresses); }

    void ReadTimes(Readout &now, int area) const
    {
        const int plan = registers[clockPlan];
        const double mhz = plan == mhz120 ? 120 : plan == mhz171 ? 171 : plan == mhz147 ? 147 : 114;
        // A unit is 16 clocks: 100 units at 114 MHz take about 14 µs.
        const double line = Units() * 16 / (mhz * 1e6);
        // At least one step, as the fraction of a line below is divided by it.
        const int steps = std::max(Units() >> (registers[processing] >> stepDivider), 1);
        const bool narrow = registers[lineLength] & narrowReadout,
                   merged = narrow && !Bit(readoutMode, scansLine);
        // The first case that holds wins: narrow readout before the size of the sensor, and that
        // before fast readout. `merged` adds its one line as a number.
        const int modeLines = narrow                                ? 2 + merged
                              : IsLarge()                           ? 7
                              : registers[lineLength] & fastReadout ? 5
                                                                    : 9;
        // The frame time follows the first area and the second window, whichever area has its
        // turn; only the exposure is that of the current area.
        const int rows =
            int((registers[areaAddresses[0] + rowCount] + registers[secondWindow + 1]) / Scale());
        // Rows count in whole pairs, or in fours when binned: 1027 binned rows count as 1024.
        now.frameTime = (rows - rows % (2 * Binning()) + 9 + modeLines + registers[blanking]) * line;
        // The low byte adds a fraction of a line: 100 lines and 57 of 114 steps make 100.5 lines.
        now.exposure =
            (registers[area + exposureLines] + double(registers[area + exposureSteps] & 0xFF) / steps) * line;
        if (!merged) now.triggeredTime = now.frameTime + now.exposure;
    }

    void ReadSignal(Readout &now, int area) const
    {
        constexpr double stages[] = {1, 1.5, 2, 3, 4, 6, 7, 8};
        const int gain = registers[area + gainCode];
        // Three bits choose the stage and the low byte adds 64ths: 0x0220 gives 2 * 1.5 = 3.
        now.gain = stages[gain >> 8 & 7] * (1 + (gain & 0xFF) / 64.0);
        // The upper two bits of a code choose 1/4, 1/2, 1 or 2, the lower six add 64ths: 0x80
        // gives 1 and 0xA0 gives 1.5. Bits above the low byte are masked out, so a whole register
        // can be passed.
        const auto factor = [](int code) { return (1 << (code >> 6 & 3)) / 4.0 * (1 + (code & 63) / 64.0); };
        if (color)
            now.colorGains = {factor(registers[blueAndRedGain]), factor(registers[greenGains]),
                              factor(registers[blueAndRedGain] >> 8)};
        now.gamma = Bit(processing, appliesGamma);
        // Zero leaves the response straight. Otherwise the second number falls with the code: 10
        // gives 0.5 on the small sensor and 0.7 on the large one.
        if (const int response = registers[readoutMode] >> logResponse & 0xF)
            now.knees[0] = {0.9, 1 - response * (IsLarge() ? 0.03 : 0.05)};

        // Each shutter has its own dark signal.
        const uint32_t shutter = registers[control] & (globalStart | rolling);
        // Neither bit set, or both, counts as the global shutter.
        const bool global = !shutter || shutter == (globalStart | rolling);
        const int dark = IsLarge() ? (global ? -38 : 4) : (global ? -12 : 0),
                  offsets = registers[blackOffsets];
        const int manualLevel =
            (Bit(readoutMode, scansLine) && (offsets & 0xFF) == 0x18 ? 0x18 : 127) - (offsets & 0xFF);
        // With the automatic level, the signed high byte is the target, and the dark signal is
        // taken off it: 0xF4 is -12 and cancels the -12 of the small sensor's global shutter. The
        // manual level falls as the low byte rises, and is zero at 127.
        now.blackLevel =
            (Bit(readoutMode, findsBlackLevel) ? static_cast<int8_t>(offsets >> 8) - dark : manualLevel) /
            1023.0;

        using enum Readout::Test;
        constexpr Readout::Test patterns[] = {None, Diagonal, Columns, Rows};
        now.test = patterns[registers[readoutMode] >> testPattern & 3];
        const RegisterBit &white = IsLarge() ? white570 : white560;
        // Comes last, because white overrides the pattern chosen above.
        if (registers[white.address] & white.mask) now.test = Level, now.testLevel = 1;
    }

    Readout::Windows WindowsOf(int area, bool columns) const
    {
        const double scale = Scale();
        const bool corrects = Bit(processing, correctsHotPixels),
                   mirrored = Bit(readoutMode, columns ? mirrorsColumns : mirrorsRows),
                   binned = Binning() > 1;
        // What is lost at the edges: binned columns with correction lose 4 + 4 = 8 on a board
        // without twin sensors.
        const int margin = (corrects ? 4 : 0) + (columns && !twins ? 2 * Binning() : 0);
        // Where the first pixel of the picture lies, behind those that scaler and correction use up.
        const int origin = 6 - 2 * int(scale - 1) + (corrects ? 0 : int(2 * scale) & ~1) +
                           (color && mirrored == columns) - (columns && binned ? 2 * int(scale - 1) + 6 : 0);
        // Place and size lie in neighbouring registers, those of the columns two addresses behind
        // those of the rows.
        const int first = area + firstRow + 2 * columns, second = secondWindow + 2 * columns;
        const bool two = registers[second + 1] != 0;
        // Later areas give fewer rows when there is one window: 2 less for the second area, 6 less
        // for the fourth.
        const int turn = columns ? 0 : 2 * NumberOf(area);
        // The loss comes off after scaling but before binning: 1024 columns at scale 1, less 8,
        // make 508 binned ones.
        const auto strip = [&](int at, int less) {
            return Readout::Strip{registers[at] - origin,
                                  (int(registers[at + 1] / scale) - less) / Binning()};
        };

        // With two windows only the second bears the loss, so the first keeps its full size.
        Readout::Windows windows{
            .strips = {strip(first, two ? 0 : margin + turn)}, .kept = {}, .scale = scale};
        if (two) windows.strips[1] = strip(second, margin);
        auto &[place, size] = windows.strips[0];
        // Back to pixels of the sensor, as a mirrored window is placed from the far edge: at width
        // 1280, place 100 and 640 pixels read, it begins at 540.
        const int read = int(size * Binning() * scale + 0.5);
        if (mirrored) // only partial readouts, which are never scaled, have an odd number of lines
            place = (columns ? type.width : type.height) - place - (scale > 1 ? read & ~1 : read);
        if (mirrored)
            windows.shift = columns && binned ? -1 : (columns ? -6 : -4) - color;
        else if (columns && binned)
            windows.shift = -5 - color;
        if (columns && binned && color) windows.oddShift = mirrored ? -2 : 2;
        return windows;
    }

    const formats::SensorType &type;
    const bool color;
    bool twins = false;
    uint32_t frame = 0; // since it was started
    std::array<uint16_t, 128> registers;
};

std::unique_ptr<Chip> Make(const Model &model, bool color)
{
    return std::make_unique<E2v>(model.type, color);
}

// The abilities are the board's: it joins partial readouts, and cuts exposures into windows. If the EV76C570
// were more sensitive, its first pictures would show white beyond the bend of its response, and so in pink.
constexpr Model models[] = {{.type = formats::SensorNamed("EV76C560"),
                             .red = 1.34,
                             .blue = 1.53,
                             .make = Make,
                             .abilities = ability::partialReadout,
                             .fullRateLink = true,
                             .sensitivity = 0.5},
                            {.type = formats::SensorNamed("EV76C570"),
                             .red = 1.33,
                             .blue = 1.41,
                             .make = Make,
                             .abilities = ability::partialReadout | ability::exposureWindows,
                             .fullRateLink = true,
                             .sensitivity = 0.36}};

} // namespace

// The table is static, so the span and the references to its types stay valid.
std::span<const Model> E2vModels() { return models; }

} // namespace simulation
