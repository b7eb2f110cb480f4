// How the MT9J001 is started, and its picture and signal.
#include "device/sensor/micron/mt9j001.h"
#include "chips/mt9j001.h"
#include "device/sensor/await.h"
#include <algorithm>
#include <bit>

namespace sensor {

using namespace chips::mt9j001;

namespace {

// Identify polls the first of these while the chip restarts. A cached value would end that wait at
// once.
constexpr AddressRange uncached[] = {{identity, revision}, {lowControl}};
constexpr Wiring wiring{
    .transport = Wiring::Transport::I2c, .bus = I2cBus(busAddress, 2, 1), .uncached = uncached};

// clang-format off
constexpr ColorMatrices colors{0x105, {
    {{1.11, -0.06, -0.05, -0.35, 1.76, -0.38, -0.06, -0.58, 1.64}, {35, 0, 32}},
    {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {35, 0, 32}},
    {{1.11, -0.06, -0.05, -0.35, 1.73, -0.38, -0.06, -0.58, 1.64}, {35, 0, 32}}}};

// Start values. All of them take two bytes.
constexpr Register ofAllRevisions[] = {
    {0x316C, 0x0429}, {0x3174, 0x8000}, {0x3E40, 0xDC05}, {0x3E42, 0x6E22}, {0x3E44, 0xDC22},
    {0x3E46, 0xFF00}, {0x3ED6, 0x9789}, {0x3EDE, 0xE424}, {0x3EE0, 0xA43F},
};
constexpr Register ofRevision2[] = {{0x3EE2, 0xA4B7}, {0x3EEC, 0x1C1C}};
constexpr Register ofRevision3[] = {{0x3EE2, 0xA49B}, {0x3EEC, 0x1C1C}};
constexpr Register ofEarlyRevision2[] = {{0x3ED8, 0x5803}, {0x3EDA, 0xD7C3}, {0x3EDC, 0xD7E4}};
// Written after the chip answers again. A third number is the mask of the bits that change; the
// rest of the register stays.
constexpr Register start[] = {
    {0x31AE, 0x0301}, {0x315E, 0x0030, 0x0030}, {control, 0x11C2, 0x11DA},
    {0x3064, 0x0805}, {0x3ED4, 0xF1C7},         {0x3016, 0x0010, 0x0070},
};

// Applications pass the index, so entries must keep their places. Numbers 6 and 16 reach the same
// register, and dropping one would shift those after it.
constexpr uint16_t extended[] = {
    0x316C, 0x3174, 0x3E40, 0x3E42, 0x3E44, 0x3E46, 0x3ECE, 0x3ED4, 0x3ED6, 0x3ED8, 0x3EDA, 0x3EDC,
    0x3EDE, 0x3EE0, 0x3EE2, 0x3EEC, 0x3ECE, 0x301A, 0x3064, 0x301E, 0x3004, 0x3008, 0x3002, 0x3006,
    0x0340, 0x0342, 0x034C, 0x034E, 0x3040, 0x3178, 0x3014, 0x3018, 0x3170, 0x0002, 0x300A, 0x300C,
};

constexpr struct {
    uint32_t id, binning;
    double scale;
} imageFormats[] = {
    {21, 0, 1},      {1, 0, 1},       {2, 0, 1.125},  {3, 0, 1.125},   {4, 0, 1.375},  {26, 0, 1.3125},
    {5, 0, 1.75},    {6, 3, 1},       {22, 0, 2},     {7, 3, 1},       {20, 3, 1.125}, {30, 3, 1.3125},
    {25, 3, 1.3125}, {8, 3, 1.375},   {9, 3, 1.5},    {28, 3, 1.3125}, {27, 3, 1},     {11, 3, 2},
    {29, 3, 2.25},   {12, 3, 2.375},  {24, 3, 2},     {13, 3, 2.75},   {14, 3, 3},     {15, 3, 4.75},
    {16, 3, 4.75},   {18, 3, 5.625},  {17, 3, 3.875}, {19, 3, 4.25},
};

// The master gain, in steps of four: a digital factor, and the code of an analog factor, which is
// 8 / (8 - code).
constexpr struct MasterGain {
    // MasterGainOf picks entry (gain + 2) / 4, so gains must stay within 0 to 101 for these 26
    // entries. Gain 10 gives entry 3, a digital factor of 2 without analog gain. From gain 90 on
    // the entries repeat, and the factor stays at 7 * 8 / 5 = 11.2.
    uint32_t digital, code;
} masterGains[] = {
    {1, 1}, {1, 2}, {1, 3}, {2, 0}, {2, 1}, {2, 2}, {3, 0}, {2, 3}, {3, 1}, {4, 0}, {4, 1}, {3, 3}, {5, 0},
    {4, 2}, {5, 1}, {6, 0}, {4, 3}, {5, 2}, {6, 1}, {7, 0}, {6, 2}, {7, 2}, {6, 3}, {7, 3}, {7, 3}, {7, 3},
};
// clang-format on

MasterGain MasterGainOf(int gain) { return masterGains[(gain + 2) / 4]; }

// The code of a colour gain: 64ths, which bits 7 and 8 double, each once.
uint32_t ColorGainCode(int gain)
{
    // Gain 0 gives 96, or 1.5. Gain 32 gives 195, where bit 7 doubles the lower 67 to 134 64ths.
    // Gain 63 gives 449, where both bits turn 65 into 260. From gain 94 on the code stays at 511,
    // the largest that nine bits hold.
    return static_cast<uint32_t>(gain < 32   ? gain + 96
                                 : gain < 63 ? 2 * gain + 131
                                             : std::min(2 * gain + 323, 511));
}

// The rows differ in the name that finds their ids and in the test images, as mono sensors have
// none in colour.
constexpr Model RowOf(bool scales, bool color)
{
    return {.type = formats::SensorNamed(scales ? "MT9J001" : "MT9J001F"),
            .areas = {.min = {448, 4}, .positionStep = {8, 2}},
            .globalShutter = false,
            .frames = {.extraColumns = 2},
            .start = {.supplyClock = 24, .boardClock = false},
            .colors = &colors,
            .automaticBlackLevel = true,
            .testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK |
                          (color ? VX_TEST_IMAGE_COLOR_BARS | VX_TEST_IMAGE_FADING_BARS | VX_TEST_IMAGE_RED |
                                       VX_TEST_IMAGE_GREEN | VX_TEST_IMAGE_BLUE
                                 : 0u),
            .hotPixels = {.mono = {{.pre = 1}}}};
}

uint16_t ExtendedAddress(uint32_t number)
{
    Require(number < std::size(extended), error::unspecified);
    return extended[number];
}

} // namespace

std::unique_ptr<ProgrammedSensor> MakeMt9j001(uint16_t id, Board &board)
{
    // Static, because a sensor goes on using its row after this function returns. The first index
    // says whether the chip scales, the second whether it has colours.
    static constexpr Model models[2][2] = {{RowOf(false, false), RowOf(false, true)},
                                           {RowOf(true, false), RowOf(true, true)}};
    for (const bool scales : {false, true}) {
        // Both rows of a pair have the same type, so either can be asked for the id.
        const formats::SensorType &type = models[scales][0].type;
        const bool color = type.ColorOf(id) == formats::ColorKind::Bayer;
        if (type.Has(id)) return std::make_unique<Mt9j001>(models[scales][color], id, board, scales);
    }
    return nullptr;
}

Mt9j001::Mt9j001(const Model &model, uint16_t id, Board &board, bool scales)
    : Programmed(model, id, board), chip(board.Driver(), wiring), scales(scales),
      clockUnlocked(IsClockUnlocked())
{
    // Only mono sensors go on to the calibration. Its bytes 10 to 13 are gains for the four colour
    // channels, which AppendGains writes in place of colour gains. Without a usable record
    // evenGains stays as it was.
    if (IsColor()) return;
    const micron::Calibration record = micron::ReadCalibration(board.Driver(), 6);
    if (record[9] == 0xC5) evenGains = {record[10], record[11], record[12], record[13]};
}

// ---- Registers

uint16_t Mt9j001::GetExtendedRegister(uint32_t number)
{
    return static_cast<uint16_t>(wiring.Read(board.Driver(), ExtendedAddress(number), 2));
}

// Writes past the cache, so that the value stays until the setting that owns the register changes.
void Mt9j001::SetExtendedRegister(uint32_t number, uint16_t value)
{
    wiring.Write(board.Driver(), ExtendedAddress(number), value, 2);
}

// Throws both when the chip doesn't answer and when it answers with another identity. PowerUp uses
// it for a first check and then, within Attempt, to wait.
void Mt9j001::Identify() { Require(chip.Read(identity, 2) == ownIdentity, error::wrongSensor); }

void Mt9j001::PowerUp()
{
    constexpr uint32_t longestWait = 2560; // ms
    const auto write = [this](std::span<const Register> words) {
        for (const Register &word : words) chip.WriteWord(word.address, word.value, word.mask);
    };
    // The cache must forget the chip's old values first, or start values that it seems to hold
    // could be left out.
    chip.Invalidate();
    Identify();
    const uint32_t made = chip.Read(revision);
    Require(made == 0x20 || made == 0x30, error::unspecified);
    // Early chips of revision 0x20 are known by what this register holds after the start, so it is
    // read before the start values, which replace it on these chips.
    const bool early = made == 0x20 && chip.Read(0x3ED8, 2) == 0x9817;

    Stop();
    chip.WriteWord(0x3026, 0x4470, 0xFFF0);
    if (!board.Facts().fullRateLink) board.Driver().SetPixelClock(model.start.supplyClock);
    WriteClock();
    write(ofAllRevisions);
    // Early chips get the values of their revision first and then those of their own.
    write(made == 0x20 ? ofRevision2 : ofRevision3);
    if (early) write(ofEarlyRevision2);
    // While the chip takes the values over, it may not answer.
    const auto answers = [this] { return Attempt([this] { Identify(); }); };
    // The values in `start` must wait until the chip answers again. If it doesn't in time,
    // starting fails.
    Require(Await(answers, 1, longestWait), error::unspecified);
    write(start);
}

void Mt9j001::Stop() { chip.SetBits(lowControl, streams, false); }

void Mt9j001::Start() { chip.SetBits(lowControl, streams, true); }

// Lets all values of a batch begin with the same frame.
void Mt9j001::WriteHeld(const RegisterBatch &batch)
{
    // The hold is set only if some value differs from what the chip has.
    if (!chip.Holds(batch)) chip.Write(holdChanges, 1);
    chip.Write(batch.registers);
    chip.Write(holdChanges, 0); // also after a failure, as the old settings are then written the same way
}

void Mt9j001::Write(Frames frames)
{
    RegisterBatch batch;
    // While frames keep running, clock, window and test image are left alone, and only time, gains
    // and black level are written.
    if (frames != Frames::KeepRunning) {
        WriteClock();
        AppendPicture(batch);
        AppendTestImage(batch);
    }
    AppendTime(batch);
    AppendGains(batch);
    // Level 0 writes 16 and level 10 writes 36.
    batch.Write(blackLevel, 2u * (state.blackLevel + 8), 2);
    // While triggers start the frames, placeHold lets the chip take a new place with the next one.
    if (!state.triggered) chip.Write(placeHold, 0);
    // A window that moves between triggers takes the way below, with placeHold in place of
    // holdChanges. placeHold then stays set until a Write without triggers clears it.
    if (!state.triggered || frames != Frames::Move) return WriteHeld(batch);
    chip.Write(placeHold, 1);
    chip.Write(batch.registers);
    chip.Write(holdChanges, 0); // a change that failed may have left it on
}

// ---- Picture

AoiLimits Mt9j001::Limits() const
{
    AoiLimits limits = Programmed::Limits();
    // The limit applies to the picture after the scaler, so it shrinks with the factor: 448
    // columns and factor 3 give 149, or 144 with a step of 8.
    limits.min.width =
        RoundDown(static_cast<int>(model.areas.min.width / state.scaler.factor), limits.sizeStep.width);
    return limits;
}

std::vector<ImageFormat> Mt9j001::Formats() const
{
    std::vector<ImageFormat> all;
    for (const auto &format : imageFormats)
        all.push_back({.id = format.id, .x = 0, .y = 0, .binning = format.binning, .scale = format.scale});
    return all;
}

std::optional<ScalerRules> Mt9j001::GetScalerRules() const
{
    if (!scales) return {};
    // The step of 1/16 matches the scale register, which AppendPicture fills with 16ths.
    return ScalerRules{8, 1 / 16.0, VX_SCALER_ON | VX_SCALER_SMOOTH};
}

// Columns and rows that the scaler needs beyond its window.
Size Mt9j001::Margins() const
{
    const auto [x, y] = onChip.Factors();
    return state.scaler ? Size{x == 4 ? 20 : 7, y == 4 ? 22 : 7} : Size();
}

void Mt9j001::AppendPicture(RegisterBatch &batch) const
{
    constexpr int firstColumn = 32, firstRow = 8;
    const auto put = [&](uint32_t address, int value, uint32_t mask = wholeRegister) {
        batch.Write(address, static_cast<uint32_t>(value), 2, mask);
    };
    const auto [x, y] = onChip.Factors();
    const Rect window = BeforeScaler(onChip.SensorArea());
    const Size margins = Margins();
    // Windows begin at an even row and column: top 101 writes 8 + 100 = 108.
    put(windowTop, firstRow + (window.top & ~1));
    put(windowLeft, firstColumn + (window.left & ~1));
    put(windowBottom, firstRow + window.bottom + margins.height);
    // The picture is sent with two columns more than the area, see sentWidth. On the sensor these
    // take 2 * x * factor columns, so 6 with x = 2 and factor 1.5.
    put(windowRight,
        firstColumn + window.right + margins.width + static_cast<int>(2 * x * state.scaler.factor + 0.5));
    put(sentWidth, onChip.area.Width() + 2);
    put(sentHeight, onChip.area.Height());

    const bool binsX = onChip.binning.FactorX() > 1, binsY = onChip.binning.FactorY() > 1;
    // Binning and subsampling both step by 2 * factor - 1, and bits 13 and 11 tell that rows or
    // columns are binned. Binning 2x2 gives 0x28C3, the full picture 0x41. Bit 12 is in the mask
    // and so is cleared.
    put(readMode, binsY << 13 | binsX << 11 | (2 * x - 1) << 6 | (2 * y - 1), 0x39FF);
    put(0x3178, binsX ? 0x70 : binsY ? 0x40 : 0, 0x0070);

    // Factor 1.125 writes 18.
    put(scale, static_cast<int>(16 * state.scaler.factor));
    put(scalerMode, state.scaler ? 2 : 0);
    put(outputControl, state.scaler.mode & VX_SCALER_SMOOTH ? 0x30 : 0, 0x0030);
}

// ---- Signal

void Mt9j001::AppendGains(RegisterBatch &batch) const
{
    const Gains &gains = state.gains;
    const MasterGain master = MasterGainOf(gains.master);
    const std::array channels =
        IsColor() ? std::array{gains.red, gains.green, gains.green, gains.blue} : evenGains;
    // Gains below 10 are those whose entry in masterGains has the digital factor 1.
    batch.Write(0x3172, gains.master < 10 ? 2 : 0, 2, 0x0002);
    // One word holds the digital factor from bit 12, the analog code from bit 9 and the colour
    // gain below. Master gain 10 with colour gain 0 gives 0x2060. The mask leaves bits 15 and 11
    // as they are.
    for (size_t i = 0; const uint32_t address : {redGain, green1Gain, green2Gain, blueGain})
        batch.Write(address, master.digital << 12 | master.code << 9 | ColorGainCode(channels[i++]), 2,
                    0x77FF);
}

Amplification Mt9j001::AmplificationAt(int gain) const
{
    const auto [digital, analog] = MasterGainOf(gain);
    // The first entry, 8/7, counts as 100 percent. Gain 10 doubles the signal, which is 175
    // percent of that, and the correction below makes it 164.
    const uint32_t nominal = (800 * digital / (8 - analog) * 7 + 4) / 8; // in percent of the first
    // Undoes ColorGainCode: the count of set bits above the lower seven is the number of
    // doublings. Gain 32 gives 134 64ths, and relative to the 96 of gain 0 that is 140 percent.
    const uint32_t code = ColorGainCode(gain), sixtyFourths = (code & 0x7F) << std::popcount(code >> 7);
    const uint32_t color = (100 * sixtyFourths + 48) / 96;
    return {static_cast<uint32_t>(nominal * 0.855 + 15), color}; // as it was measured
}

std::pair<uint32_t, uint32_t> Mt9j001::TestImageRange(uint32_t image) const
{
    // Only the images in a single colour have a level.
    return {0, image & (VX_TEST_IMAGE_RED | VX_TEST_IMAGE_GREEN | VX_TEST_IMAGE_BLUE) ? 4095 : 0};
}

void Mt9j001::AppendTestImage(RegisterBatch &batch) const
{
    const auto [image, value] = OwnTestImage();
    // Plain images, black included, share pattern 1 and differ in the colour registers below.
    // Without an image the pattern is 0.
    batch.Write(testPattern,
                image == VX_TEST_IMAGE_FADING_BARS  ? 3
                : image == VX_TEST_IMAGE_COLOR_BARS ? 2
                                                    : image != 0,
                2);
    // Four registers of two bytes follow each other from testRed on. Green stands in the list
    // twice, so a green image fills both of its registers, while the other colours get 0.
    for (uint32_t address = testRed; const uint32_t color : {VX_TEST_IMAGE_RED, VX_TEST_IMAGE_GREEN,
                                                             VX_TEST_IMAGE_BLUE, VX_TEST_IMAGE_GREEN}) {
        batch.Write(address, image == VX_TEST_IMAGE_WHITE ? 0xFFFF : image == color ? value : 0, 2);
        address += 2;
    }
}

} // namespace sensor
