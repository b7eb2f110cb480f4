// CCDs behind the T3 timing generator, whose registers are the board's. The frame follows from them alone.
#include "chips/t3.h"
#include "core/bytes.h"
#include "core/errors.h"
#include "devicedriver/ccdcalibration.h"
#include "devicedriver/simulation/chip.h"
#include "devicedriver/simulation/settings.h"
#include <algorithm>
#include <cmath>

namespace simulation {
namespace {

using devicedriver::CcdCalibration, devicedriver::memoryMap;

using namespace chips::t3;

struct Ccd {
    std::string_view name;
    int line, left, top; // clocks of a line and before its first pixel; rows before the first
    int minGain;
    double white;       // ms of exposure that fill the pixels
    double red, blue;   // gains that make grey grey
    bool early = false; // its hot pixels come a sample early when columns are joined
    bool hasVoltage = false;
};

// clang-format off
constexpr Ccd ccds[] = {
    {"ICX204_T3", 1270, 240, 14, 180,  45, 1.48, 1.72},
    {"ICX267",   1790, 422, 19, 130,  55, 1.44, 1.56},
    {"ICX274_T3", 1920, 302, 29, 130,  17, 1.48, 1.52},
    {"ICX414_T3",  780, 129, 19, 130,  17, 1.32, 1.60},
    {"ICX415_T3",  944, 168, 15, 180,  33, 1.32, 1.64},
    {"ICX424_T3",  780, 127, 19, 130,  17, 1.24, 1.68},
    {"ICX445",   1650, 362, 14, 280,  55, 1.36, 1.96, true},
    {"ICX655",   3192, 652, 13,   0, 330, 1.44, 1.92, true, true},
    {"ICX692",   1600, 306, 18, 130,  17, 1.40, 1.92},
};
// clang-format on

const Ccd &CcdOf(const Model &model) { return *std::ranges::find(ccds, model.type.name, &Ccd::name); }

class T3 final : public Chip {
public:
    explicit T3(const Ccd &ccd) : ccd(ccd) {}

    void Reset() override { written = acting = {}; }
    void SetClock(uint16_t mhz) override { byteRate = mhz; }

    // The converter for the substrate's voltage is all that there is on the bus.
    bool Write(uint8_t bus, uint16_t, std::span<const uint8_t>) override
    {
        return ccd.hasVoltage && bus == 15;
    }

    void WriteThroughBoard(uint16_t address, uint32_t value) override
    {
        if (address >= written.size()) return;
        const bool held = HoldsBack();
        written[address] = value & 0xFFFFFFF;
        if (HoldsBack()) return;
        if (held) acting = written;
        acting[address] = written[address];
    }

    uint32_t ReadThroughBoard(uint16_t address, uint32_t kept) override
    {
        if (address == status)
            return (written[mode] & standby ? inStandby : 0U) |
                   (written[mode] & endsFrame ? frameEnded : 0U) | (acting[pixelPath] >> 24 & 3) << 8;
        if (address == sleepStatus) return written[clockMode] & asleep;
        return address < written.size() ? written[address] : kept;
    }

    Readout GetReadout() const override
    {
        const double clock = byteRate * 1e6 / (acting[clockMode] & depthMask ? 2 : 1);
        const double line = Low(lineLength) + 2, exposed = acting[exposedLines];
        const int first = Low(lastShutterPulse), second = High(lastShutterPulse);
        const int gate = High(gates + Bits(frameControl, 4, 3));

        Readout now;
        now.awake = acting[outputsOn] & 1 && acting[mode] & triggerMode && !(acting[mode] & standby) &&
                    !(acting[clockMode] & asleep);
        now.frameTime = (acting[firstCount] + acting[secondCount] + 1 + exposed) * line / clock;
        now.exposure = std::max((exposed + (first <= second)) * line + gate - second, 0.0) / clock;

        now.factorY = std::min(High(joinedRows) + 1, 4);
        now.factorX = acting[pixelPath] & joinsColumns ? std::min(Bits(pixelPath, 15, 3) + 1, 4) : 1;
        now.average = now.mixesColors = now.factorX * now.factorY > 1;
        now.sensitivity = now.factorY * 33 / ccd.white; // the charges of rows add up
        const int longer = static_cast<int>(line) - ccd.line;
        now.columns.strips[0] = {Low(windowColumns) - longer - ccd.left, High(windowColumns) / now.factorX};
        now.defectShift = ccd.early && now.factorX > 1 ? now.factorX : 0;
        now.rows.strips[0] = {High(sweptRows) + 1 - ccd.top, High(windowLines)};
        ReadSignal(now);
        return now;
    }

    std::vector<uint16_t> Curve() const override
    {
        constexpr int bankSize = 64;
        std::vector<uint16_t> values;
        if (!(acting[pixelPath] & curveOn) || acting[pixelPath] & testOn)
            return values; // test images come after it
        for (int i = 0; i < 2 * bankSize; i++)
            values.push_back(static_cast<uint16_t>(
                Bits(curves + bankSize * Bits(pixelPath, 24, 2) + i / 2, i % 2 * 14, 14)));
        return values;
    }

    void EndFrame() override { moved = acting[pixelPath] & testMoves ? moved + 1 : 0; }

private:
    void ReadSignal(Readout &now) const
    {
        const double part = double(Bits(analogGain, 0, 10) - ccd.minGain) / (1023 - ccd.minGain);
        now.gain = (99 * std::exp(3.099 * part) + 1) / 100;
        now.blackLevel = Bits(clampLevel, 0, 10) / 4096.0;
        for (int i = 0; i < 3 && acting[pixelPath] & gainsOn; i++)
            now.colorGains[size_t(i)] = Bits(redAndGreen + i / 2, i % 2 * 14, 14) / 1024.0;

        using enum Readout::Test;
        constexpr Readout::Test tests[] = {Diagonal, Bars, Diagonal, Columns, Rows, Level, Level, Level};
        if (!(acting[pixelPath] & testOn)) return;
        now.test = tests[Bits(pixelPath, 11, 3)];
        now.testShift = moved;
        now.testLevel = Bits(pixelPath, 11, 3) == 5;
    }

    bool HoldsBack() const { return (written[mode] & holdsBack) || (written[updates] & coreHoldsBack); }
    int Bits(int address, int lowest, int count = 1) const
    {
        return static_cast<int>(acting[size_t(address)] >> lowest) & ((1 << count) - 1);
    }
    int Low(int address) const { return Bits(address, 0, 13); }
    int High(int address) const { return Bits(address, 13, 13); }

    const Ccd &ccd;
    uint16_t byteRate = 10; // MHz
    uint32_t moved = 0;     // the test image
    std::array<uint32_t, clockMode + 1> written{}, acting{};
};

void Calibrate(std::span<std::byte> memory, const CameraSettings &camera)
{
    constexpr uint32_t highestClock = 66; // of any chip
    const devicedriver::VoltageRecord voltage;
    if (CcdOf(*FindModel(camera.sensorId)).hasVoltage)
        std::ranges::copy(BytesOf(voltage), &memory[memoryMap.t3Voltage.offset]);

    CcdCalibration calibration = CcdCalibration::Typical(highestClock);
    calibration.version = 1;
    calibration.calibrated.set();
    const KEM_RETURN_CODE code = CodeOf([&] {
        if (!camera.calibration.empty()) calibration = CcdCalibration::FromFile(camera.calibration);
        std::ranges::copy(calibration.ToBlock(), &memory[memoryMap.t3Calibration.offset]);
    });
    if (code != error::none)
        ReportProblem("[" + camera.section + "]: Calibration = " + camera.calibration +
                      ": there is no calibration in it");
}

std::unique_ptr<Chip> Make(const Model &model, bool) { return std::make_unique<T3>(CcdOf(model)); }

constexpr Model Row(const Ccd &ccd)
{
    Model model{formats::SensorNamed(ccd.name), ccd.red, ccd.blue, Make, 0};
    model.boards = {0x40, 0x81};
    model.eightOrTwelveBits = true;
    model.factoryPixels = PixelsIn(memoryMap.t3HotPixels);
    model.calibrate = Calibrate;
    return model;
}

constexpr Model models[] = {Row(ccds[0]), Row(ccds[1]), Row(ccds[2]), Row(ccds[3]), Row(ccds[4]),
                            Row(ccds[5]), Row(ccds[6]), Row(ccds[7]), Row(ccds[8])};
static_assert(std::size(models) == std::size(ccds));

} // namespace

std::span<const Model> T3Models() { return models; }

} // namespace simulation
