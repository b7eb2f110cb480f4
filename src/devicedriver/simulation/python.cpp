// The PYTHON sensors: 512 registers of 16 bits. With a trigger the board times their frames.
#include "chips/python.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <array>
#include <map>

namespace simulation {
namespace {

using namespace chips::python;

// What differs between the sensor families. GetReadout combines these constants with the
// registers.
struct Series {
    int channels; // of its link
    int unit;     // of the windows' columns
    int windows;
    int overhead; // clocks of a frame besides its lines
    int ownNoise; // MHz from which each column has a noise of its own
    double sensitivity;
    double lowKnee, highKnee; // the levels of the last code and of the first
    // The code that gives highKnee, while 15 gives lowKnee. A value other than 0 also marks the
    // series whose overhead shrinks with the first knee, see ReadTime.
    int firstKneeCode;
};
constexpr Series tiny{1, 4, 4, 3100, 280, 1.1, 0, 1, 0};
constexpr Series small{4, 8, 8, 3100, 280, 1.3, 0.38, 0.94, 9};
constexpr Series large{8, 16, 16, 3500, 400, 0.7, 0, 1, 0};

// Stores what is written and interprets it late: GetReadout derives the whole state from
// registers, timers and link clock at each call. Registers can therefore be written in any order,
// and nothing derived can become stale.
class Python final : public Chip {
public:
    Python(const Series &series, uint16_t size, int width) : series(series), size(size), width(width) {}

    // Timers and link clock keep their values, since only the registers are cleared.
    void Reset() override { registers.fill(0); }
    void SetClock(uint16_t code) override { linkMHz = (code + 5) * 10; }
    void SetTimer(uint8_t timer, uint32_t value) override
    {
        if (timer < timers.size()) timers[timer] = value;
    }

    bool Write(uint8_t, uint16_t address, std::span<const uint8_t> data) override
    {
        // Registers travel as two bytes, high byte first; any other length or an address from 512
        // on is refused and changes nothing.
        if (address >= registers.size() || data.size() != 2) return false;
        registers[address] = static_cast<uint16_t>(data[0] << 8 | data[1]);
        return true;
    }

    bool Read(uint8_t, uint16_t address, std::span<uint8_t> data) override
    {
        if (address >= registers.size() || data.size() != 2) return false;
        // These two registers answer with fixed values, whatever was written to them.
        const int value = address == identity ? size : address == clockLocked ? 1 : registers[address];
        data[0] = static_cast<uint8_t>(value >> 8), data[1] = static_cast<uint8_t>(value);
        return true;
    }

    Readout GetReadout() const override
    {
        Readout now;
        now.awake = registers[general] & sendsFrames;
        now.sensitivity = series.sensitivity;
        ReadTime(now);
        ReadWindows(now);
        ReadSignal(now);
        return now;
    }

private:
    // Decides whether exposure, frame time and knees come from the board's timers or from the
    // sensor's registers.
    bool IsTriggered() const { return registers[general] & waitsForTrigger; }

    void ReadTime(Readout &now) const
    {
        const int code = registers[clockGenerator] >> fewerChannels & 3;
        // Each step of the code halves the channels, down to one: four channels with code 3 would
        // give 4 >> 3 = 0.
        const int channels = std::max(series.channels >> code, 1);
        // Four channels at 100 MHz without eightBits give 100 * 4 / 5 = 80 MHz. The period below
        // divides by the full channel count, 4 / 80 MHz = 50 ns, so switching channels off makes
        // every line slower.
        const double mhz = linkMHz * channels / (registers[clockGenerator] & eightBits ? 4.0 : 5.0);
        const double period = series.channels / mhz / 1e6, halfLine = registers[halfRow] * period;
        const bool shortOverhead = series.firstKneeCode && (registers[integration] & oneKnee);
        const int overhead = shortOverhead ? 800 : series.overhead;
        if (IsTriggered()) {
            // The prescaler gives the tick in microseconds: 10 with an exposure timer of 500 makes
            // 5 ms, to which 2000 clock periods are added.
            const double tick = timers[prescaler] * 1e-6;
            now.exposure = timers[exposureTimer] * tick + 2000 * period;
            now.frameTime = (timers[exposureTimer] + timers[restTimer]) * tick + overhead * period;
        } else {
            now.exposure = registers[exposedHalfRows] * halfLine + std::max(overhead * period, 50e-6) -
                           612 * period - 7.3e-6;
            // An exposure longer than the set frame stretches the frame.
            now.frameTime =
                std::max(registers[frameHalfRows], registers[exposedHalfRows]) * halfLine + overhead * period;
        }
        now.noisePeriod = mhz < series.ownNoise ? 32 : width;
    }

    void ReadWindows(Readout &now) const
    {
        const int modes = registers[integration];
        // In both fields bit 0 stands for columns and bit 1 for rows. They count only while the
        // general register enables the mode.
        const int skipped = registers[general] & skipsPixels ? modes >> skippedAxes & 3 : 0;
        const int joined = registers[general] & joinsPixels ? modes >> joinedAxes & 3 : 0;
        // Skipping and joining the same axis together still halves it only once.
        now.factorX = (skipped | joined) & 1 ? 2 : 1;
        now.factorY = (skipped | joined) & 2 ? 2 : 1;
        now.average = joined;

        const bool packedRows = series.channels == 1;
        // The low byte is the first unit and the high byte the last, inclusive: 0x0901 with units
        // of 8 gives 8 up to 80, the end excluded.
        const auto unpacked = [this](int word) {
            return std::pair((word & 0xFF) * series.unit, ((word >> 8) + 1) * series.unit);
        };
        // Windows that share a start in one axis make one strip there, with the end of the first
        // one inserted. The map also sorts the strips by place, whatever the order of the windows.
        std::map<int, int> columns, rows; // the end of each strip, by its start
        for (int i = 0; i < series.windows; i++) {
            if (!(registers[windowEnables] >> i & 1)) continue;
            const uint16_t *window = &registers[firstWindow + i * (packedRows ? 2 : 3)];
            columns.insert(unpacked(window[0]));
            rows.insert(packedRows ? unpacked(window[1]) : std::pair<int, int>(window[1], window[2] + 1));
        }
        // Starts stay in sensor pixels, but lengths are in samples that are read out: 8 to 80 with
        // factor 2 becomes a start of 8 and a length of 36. Strips beyond the array's room are
        // dropped.
        const auto fill = [](Readout::Windows &windows, const std::map<int, int> &strips, int factor) {
            for (size_t i = 0; const auto &[first, end] : strips)
                if (i < windows.strips.size()) windows.strips[i++] = {first, (end - first) / factor};
        };
        fill(now.columns, columns, now.factorX);
        fill(now.rows, rows, now.factorY);
    }

    void ReadSignal(Readout &now) const
    {
        constexpr double steps[] = {1, 2, 4, 1.33, 1, 1.57, 2.67, 1.14}; // by their codes
        const int analog = registers[analogGain], step = analog >> 5 & 0xF;
        const bool shortRows = registers[darkRows] == darkRowsOfShortRows,
                   high = (analog & 0x1F) == (shortRows ? 4 : 1);
        // A digital gain of 128 is 1. With high, step code 1 and 192 the result is 1.98 * 2 * 1.5
        // = 5.94. After Reset the factor is 0 until the register is written.
        now.gain = (high ? 1.98 : 1) * (step < 8 ? steps[step] : 1) * registers[digitalGain] / 128;

        const int black = registers[blackCalibration],
                  offset = (black >> blackOffset & 0x1FF) * (black & negativeOffset ? -1 : 1);
        // Either the target that the chip regulates to, or a fixed offset of nine bits with its
        // sign in a separate bit; both as a part of the 10-bit range.
        now.blackLevel = (black & findsBlackLevel ? registers[blackTarget] & 0xFF : offset) / 1023.0;

        // Stops at the first knee that is off, so the second one counts only together with the
        // first.
        for (int i = 0; i < 2 && (registers[integration] >> i & 1); i++) {
            // The part of the exposure at which the knee lies. With 1000 exposed half rows and 100
            // for the knee it is 0.9. The lower limit of 1 avoids a division by zero.
            const double part =
                IsTriggered()
                    ? timers[kneeTimers + 2 * i] / std::max<double>(timers[exposureTimer], 1)
                    : 1 - registers[kneeHalfRows + i] / std::max<double>(registers[exposedHalfRows], 1);
            // In the small series code 12 gives 3 / 6 = 0.5 and thus the level 0.38 + 0.5 * 0.56 =
            // 0.66. Codes below firstKneeCode exceed highKnee, hence the limit to 1.
            const double height =
                (15.0 - (registers[kneeCodes] >> 4 * i & 0xF)) / (15 - series.firstKneeCode);
            if (part > 0 && part < 1)
                now.knees[i] = {part,
                                std::min(series.lowKnee + height * (series.highKnee - series.lowKnee), 1.0)};
        }

        // Leaves the function, so anything that must hold without a test pattern belongs above.
        if (!(registers[testPattern] & 1)) return;
        // Ten bits from two registers: eight low ones from one, two high ones from the other.
        const auto level = [this](int channel) {
            return (registers[testLowBits] >> 8 * channel & 0xFF) |
                   (registers[testHighBits] >> 2 * channel & 3) << 8;
        };
        now.test = level(0) == level(1) ? Readout::Test::Level : Readout::Test::Columns;
        now.testLevel =
            (series.channels == 1 ? registers[testPattern] >> testLevel & 0x3FF : level(0)) / 1023.0;
    }

    const Series &series;
    const uint16_t size; // of the chip, as it reports it
    const int width;
    int linkMHz = 100;
    std::array<uint32_t, 7> timers{};
    std::array<uint16_t, 512> registers{};
};

// Series and size are template arguments so that the lambda can use them without a capture. Python
// keeps a reference to the series, which is valid because the constants live as long as the
// program.
template <const Series &series, uint16_t size = 0> constexpr Model Row(std::string_view name)
{
    constexpr uint32_t abilities = ability::colorGains | ability::lineCrop | ability::partialReadout |
                                   devicedriver::NoiseCommand::ability;
    const auto make = [](const Model &model, bool) -> std::unique_ptr<Chip> {
        return std::make_unique<Python>(series, size, model.type.width);
    };
    return {formats::SensorNamed(name), 1.16, 1.64, make, abilities, true};
}

constexpr Model models[] = {
    Row<tiny>("PYTHON480"),          Row<small, 0x200>("PYTHON500"), Row<small>("PYTHON1300"),
    Row<large, 0x100>("PYTHON2000"), Row<large>("PYTHON5000"),
};

} // namespace

std::span<const Model> PythonModels() { return models; }

} // namespace simulation
