// The fx4 and the NSC1003: registers of 32 bits among those of the board. They expose for the whole frame.
#include "chips/fx4.h"
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <cmath>

namespace simulation {
namespace {

using namespace chips::fx4;

// Gains are fixed-point numbers with 16 bits behind the point, so 65536 stands for 1.
constexpr double unitGain = 65536, standardGain = 6;

class Fx4 final : public Chip {
public:
    Fx4(uint16_t moved, double sensitivity) : moved(moved), sensitivity(sensitivity) {}

    // Registers, run state and regulated gain survive a reset.
    void Reset() override {}
    // Never zero, because the times are divided by it.
    void SetClock(uint16_t mhz) override { clockMHz = std::max<uint16_t>(mhz, 1); }

    void WriteThroughBoard(uint16_t address, uint32_t value) override
    {
        // Looked at before the check of the range, so that starting and stopping do not depend on
        // the register being kept.
        if (address == run) awake = value & going;
        if (address < registers.size()) registers[address] = value;
    }

    uint32_t ReadThroughBoard(uint16_t address, uint32_t written) override
    {
        // Gives the regulated gain rather than anything written: 6 * 65536 = 393216 at first.
        if (address == reachedGain + moved) return static_cast<uint32_t>(regulated * unitGain);
        // Clears the bits that would show work in progress or faults, so whoever polls them finds
        // each command done at once.
        return address == frame ? written & ~pending : address == run ? written & ~(busy | faults) : written;
    }

    Readout GetReadout() const override
    {
        using enum Readout::Test;
        // With the register at zero and 15 MHz, a line takes 1 + 1 + 51.5 = 53.5 µs, and the 578
        // lines below about 31 ms.
        const double line = Field(frame, 15, 4) + 1 + Field(frame, 23, 1) + 1 + 773.0 / clockMHz; // µs
        Readout now;
        now.awake = awake;
        now.exposure = now.frameTime = ((577 + Field(frame, 1, 14) + 1) * line - 1.0 / clockMHz) / 1e6;
        now.sensitivity = sensitivity;
        now.metered = Field(regulator + moved, 26, 1);
        now.gain = now.metered ? regulated : Field(gain + moved, 0, 28) / unitGain;
        // 128 is the neutral code; smaller ones raise the level.
        now.blackLevel = (128 - Field(black + moved, 18, 8)) / 1023.0;
        constexpr Readout::Test tests[] = {None, Diagonal, Level, Level};
        now.test = tests[Field(control, 24, 2)];
        // Codes 2 and 3 both show an even level, the first black and the second white.
        now.testLevel = Field(control, 24, 2) == 3;
        return now;
    }

    void Regulate(double brightness) override
    {
        // Without a step to take, the gain stays; otherwise it is multiplied and held within 1 to
        // 32.
        if (const auto change = StepTowards(0.85, brightness))
            regulated = std::clamp(regulated * *change, 1.0, 32.0);
    }

private:
    // Needs fewer than 32 bits, and an address below 16 with `moved` already added.
    int Field(int address, int first, int bits) const
    {
        return static_cast<int>(registers[address] >> first & ((1u << bits) - 1));
    }

    const uint16_t moved; // by so many addresses the registers from `black` on lie higher than on the fx4
    const double sensitivity;
    uint16_t clockMHz = 15;
    bool awake = false;
    std::array<uint32_t, 16> registers{};
    double regulated = standardGain;
};

// The scene is lit well at the standard rate and gain.
template <uint16_t moved, int fps> std::unique_ptr<Chip> Make(const Model &, bool)
{
    // Gives 0.125 at 25 frames per second and 0.025 at 5, so the slower chip's longer exposure
    // comes out equally bright.
    return std::make_unique<Fx4>(moved, 0.03 * fps / standardGain);
}

constexpr Model ModelOf(std::string_view name, auto make)
{
    return {.type = formats::SensorNamed(name),
            .red = 1,
            .blue = 1,
            .make = make,
            .abilities = 0,
            .boards = {0x40, 0x81},
            .pureColors = true};
}
constexpr Model models[] = {ModelOf("fx4", Make<0, 25>), ModelOf("NSC1003", Make<2, 5>)};

} // namespace

std::span<const Model> Fx4Models() { return models; }

} // namespace simulation
