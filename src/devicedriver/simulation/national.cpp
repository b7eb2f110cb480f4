// The National sensors: 256 registers of 8 bits. An exposure of no lines lasts the whole frame.
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <cmath>

namespace simulation {
namespace {

using Registers = std::array<uint8_t, 256>;

class National : public Chip {
public:
    void Reset() override { registers = {}; }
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
        registers[1] = 6; // the version
        std::copy_n(registers.begin() + address, data.size(), data.begin());
        return true;
    }

protected:
    static void SetTimes(Readout &now, double line, int blank, int shutter)
    {
        const int lines = now.rows.strips[0].size + blank;
        now.frameTime = lines * line;
        now.exposure = (shutter ? std::min(shutter, lines) : lines) * line;
    }

    Registers registers{};
    double boardClock = 24e6;

private:
    static bool Answers(uint8_t bus, size_t address, size_t count)
    {
        return bus == 0x55 && address + count <= std::tuple_size_v<Registers>;
    }
};

// Window and times count only from the next write to register 0 on.
class National9628 final : public National {
public:
    explicit National9628(bool color) : color(color) {}

    void Reset() override { registers = taken = {}; }
    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (!National::Write(bus, address, data)) return false;
        if (address == 0) taken = registers;
        return true;
    }

    Readout Look() const override
    {
        constexpr int dark = 8;
        const auto strip = [](int first, int last, int factor) {
            return Readout::Strip{first - dark, (last - first) / factor + 1};
        };
        const int low = taken[18], divider = std::max(registers[5] & 0x7F, 1);
        Readout now;
        now.factorX = registers[3] & 0x20 ? 2 : 1;
        now.factorY = registers[3] & 0x10 ? 2 : 1;
        now.columns.strips[0] =
            strip(taken[16] << 2 | (low >> 2 & 3), taken[17] << 2 | (low >> 4 & 3), now.factorX);
        now.rows.strips[0] = strip(taken[14] << 1 | (low & 1), taken[15] << 1 | (low >> 1 & 1), now.factorY);
        SetTimes(now, 780 * divider / boardClock, taken[23] << 8 | taken[24], taken[19] << 8 | taken[20]);

        const auto gain = [this](int address) { return 1 + registers[address] / 32.0; };
        now.sensitivity = 0.6;
        now.gain = (1 + registers[25] * 0.07032) / 1.07032 * (registers[6] & 0x10 ? 2 : 1);
        if (color)
            now.colorGains = {gain(28), gain(27), gain(26)};
        else
            now.gain *= gain(27);
        constexpr int pedestal = 12;
        now.blackLevel = (pedestal + (registers[43] & 0x7F) * (registers[43] & 0x80 ? -1 : 1)) / 1023.0;
        return now;
    }

private:
    const bool color;
    Registers taken{};
};

class National9648 final : public National {
public:
    explicit National9648(bool color) : color(color) {}

    Readout Look() const override
    {
        const auto lines = [this](int address) { return registers[address] << 7 | registers[address + 1]; };
        const int left = registers[28] << 3 | (registers[30] >> 3 & 4);
        const int end = registers[29] << 3 | (registers[30] & 7);
        const int top = registers[25] << 3 | (registers[27] >> 3 & 7);
        const int bottom = registers[26] << 3 | (registers[27] & 7);
        Readout now;
        now.awake = registers[5] == 0;
        now.factorX = registers[19] & 3 ? 2 : 1;
        now.factorY = registers[17] & 3 ? 2 : 1;
        now.average = (registers[17] | registers[19]) & 1;
        now.columns.strips[0] = {left, (end - left) / now.factorX};
        now.rows.strips[0] = {top, (bottom + 1 - top) / now.factorY};
        SetTimes(now, (now.columns.strips[0].size + 183) / boardClock, lines(registers[48] & 32 ? 49 : 32),
                 lines(36));

        const auto gain = [this](int address) { return std::pow(10, registers[address] / 160.0); };
        now.sensitivity = 0.3;
        now.gain = (color ? 1 : gain(66)) * (registers[9] & 8 ? 2 : 1);
        if (color) now.colorGains = {gain(67), gain(68), gain(69)};
        now.blackLevel = (registers[64] & 7 ? registers[65] - 128 : int8_t(registers[70])) / 1023.0;
        return now;
    }

private:
    const bool color;
};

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
