#include "device/sensor/micron/mt9v022.h"
#include <algorithm>

namespace sensor {
namespace {

constexpr ColorMatrices colors{0x107,
                               {{{1.1, 0.0, -0.1, -0.4, 1.6, -0.2, -0.2, -0.5, 1.7}, {13, 0, 7}},
                                {{1.3, -0.2, -0.1, -0.37, 1.5, -0.13, -0.2, -0.55, 1.75}, {11, 0, 12}},
                                {{1.1, -0.08, -0.02, -0.37, 1.5, -0.13, -0.2, -0.55, 1.75}, {4, 0, 13}}}};

constexpr uint32_t levelImage = 0x20000; // the test image whose value is its grey level

// clang-format off
constexpr ExtendedRegister extended[] = {
    {0x20, 0xFFFF}, {0x21, 0xFFFF}, {0x22, 0xFFFF}, {0x29, 0xFFFF}, {0xC2, 0xFFFF}, {0xAF, 0x0003},
    {0xA5, 0x003F}, {0xBC, 0x003F}, {0xA6, 0x000F}, {0xA8, 0x0003}, {0xBB, 0xFFFF}, {0xBD, 0xFFFF},
    {0xA9, 0x000F}, {0xAB, 0x0003}, {0xBA, 0x007F}, {0x36, 0x007F}, {0xB0, 0xFFFF}, {0x08, 0xFFFF},
    {0x09, 0xFFFF}, {0x0A, 0xFFFF}, {0x0F, 0xFFFF}, {0x31, 0xFFFF}, {0x32, 0xFFFF}, {0x33, 0xFFFF},
    {0x34, 0xFFFF}, {0x0B, 0xFFFF}, {0xC1, 0xFFFF}, {0x15, 0xFFFF}, {0x2F, 0xFFFF}, {0x01, 0xFFFF},
    {0x02, 0xFFFF}, {0x48, 0x00FF},
};
// clang-format on

constexpr MicronModel mt9v022{
    .common = {.type = formats::SensorNamed("MT9V022"),
               .extraColumns = 1,
               .standardGains = {0, 13, 0, 7},
               .blackLevelKinds = {.switches = true},
               .automaticBlackLevel = true,
               .testImages = levelImage | 0x1F,
               .plainTestImages = true,
               .colors = &colors},
    .bus = 0x48,
    .frameRate = 30,
    .blankRegister = 0x06,
    .shutterRegister = 0x0B,
    .triggeredBlank = 4,
    .extraLines = 0,
    .leastBlank = 50,
    .leastSafeBlank = 80,
    .mostBlank = 31743,
    .leastShutter = 3,
    .lateLines = 1,
    .earlyClocks = 255,
    .darkLines = 2,
    .extended = extended,
};

} // namespace

std::unique_ptr<ProgrammedSensor> MakeMt9v022(uint16_t id, Board &board)
{
    return mt9v022.common.type.Has(id) ? std::make_unique<Mt9v022>(id, board) : nullptr;
}

Mt9v022::Mt9v022(uint16_t id, Board &board) : MicronSensor(mt9v022, id, board)
{
    state.blank = leastBlank;
    state.hdr.points = {{87, 57}};
    state.automatics = {.reference = 232, .speed = 100, .interval = 8, .highestGain = 100};
}

void Mt9v022::PowerUp()
{
    MicronSensor::PowerUp();
    version = ChipVersion();
    const bool latest = version == version3;
    Put(0x0F, 0, 0x0004);
    const struct {
        uint8_t address;
        uint16_t value;
    } start[] = {
        {0xAF, 0x0000}, // no automatics
        {0x74, board.Facts().IsNetwork() ? uint16_t(0) : uint16_t(16)},
        {0x10, 0x002D},
        {0x15, 0x8032},
        {0x22, 0x0028},
        {0x2F, latest ? uint16_t(3) : uint16_t(2)},
        {0x46, 0x1606},
        {0x70, 0x0032},
        {0x73, 0x0307},
        {0x2E, 0x0004},
        {0x2B, 0x0003},
        {0x13, 0x2D30},
        {0x20, latest ? uint16_t(0x03D5) : uint16_t(0x01D1)},
    };
    for (const auto &[address, value] : start) Put(address, value);
    Put(0xC2, 0x0010, 0x0010);
    testPattern = Read(0x7F);

    // One tile takes the whole picture, the others lie outside.
    for (int tile = 0x81; tile <= 0x98; tile++) Put(static_cast<uint8_t>(tile), 0x0004);
    for (int edge = 0xA1; edge <= 0xA4; edge++) {
        Put(static_cast<uint8_t>(edge - 6), 0x02F0);
        Put(static_cast<uint8_t>(edge), 0x01E0);
    }
}

void Mt9v022::Write(Frames frames)
{
    MicronSensor::Write(frames);
    if (frames != Frames::GoOn) WritePicture();
    WriteSignal();
    WriteKnees();
    WriteRegulators();
}

Clocks Mt9v022::PixelClocks() const
{
    const BoardFacts &facts = board.Facts();
    const auto x = static_cast<uint32_t>(binning.FactorX());
    const auto most = [this](uint32_t ofBoard) { return anyClock ? 60 : std::min(ofBoard, 60u); };
    if (facts.IsNetwork()) return {.min = 5, .max = most(14 * x + 32), .standard = 20};
    Require(facts.IsUsb(), error::invalidCameraType);
    if (id == 82 || id == 83) return {.min = 12, .max = 24, .standard = 24, .step = 12};
    return {.min = x == 1 ? 5u : 4 * x, .max = most(20 * (x + 1)), .standard = 20};
}

void Mt9v022::SettleClock()
{
    const int x = binning.FactorX();
    const bool tooSlow = x > 1 && state.clockMHz < static_cast<uint32_t>(4 * x);
    Require(!tooSlow || !board.Facts().IsUsb(), error::invalidPixelClock);
    MicronSensor::SettleClock();
}

int Mt9v022::HorizontalBlank() const
{
    const int x = binning.FactorX(), width = aoi.Width() * x;
    const int least = x == 1 ? 683 : x == 2 ? 693 : 713; // clocks of a line with its blanking
    return width < 640 ? least - width : 113;
}

void Mt9v022::WritePicture()
{
    const int x = binning.FactorX(), y = binning.FactorY();
    const int width = aoi.Width() * x, height = aoi.Height() * y;
    Put(0x0D, static_cast<uint16_t>((x == 2) << 2 | (x == 4) << 3 | (y == 2) | (y == 4) << 1), 0x000F);
    Put(0x02, static_cast<uint16_t>(aoi.top * y + 5));
    Put(0x01, static_cast<uint16_t>(aoi.left * x + 1));
    Put(0x03, static_cast<uint16_t>(y > 1 ? height + 1 : height));
    Put(0x04, static_cast<uint16_t>(x > 1 ? width + x + 1 : width + 1));
    Put(0x05, static_cast<uint16_t>(HorizontalBlank()));
    Put(0x07, state.triggered ? 0x0010 : 0, 0x0010);

    const int above5 = static_cast<int>(state.clockMHz) - 5;
    Put(0x28, static_cast<uint16_t>(above5 * 18 / 36 + 5));
    Put(0x21, static_cast<uint16_t>(above5 * (y == 2 ? 8 : y == 4 ? 4 : 16) / 36 + 9));
    Put(0x29, static_cast<uint16_t>(above5 * (y == 2 ? 5 : y == 4 ? 2 : 11) / 36 + 18));
}

std::vector<ImageFormat> Mt9v022::Formats() const
{
    return {{13, 56, 0}, {14, 56, 60}, {16, 200, 96}, {17, 232, 64}, {19, 256, 80}};
}

Flash Mt9v022::GlobalFlash() const
{
    const double line = LineTime() * 1000;
    const double duration = state.shutter * line, delay = FrameLines() * line - duration - 5 * line;
    if (state.triggered || state.clockMHz == 0 || delay < 0) return {};
    return {static_cast<int32_t>(delay), static_cast<uint32_t>(duration), 0};
}

std::array<uint32_t, 4> Mt9v022::GainFactors(int gain) const
{
    const int code = gain / 2 + 16;
    const double master = code < 32 ? code / 16.0 : code < 64 ? code / 2 / 8.0 : 4.0;
    const uint32_t color = IsColor() ? 100 + 4 * static_cast<uint32_t>(gain) : 100;
    return {static_cast<uint32_t>(100 * master + 0.5), color, color, color};
}

std::pair<uint32_t, uint32_t> Mt9v022::TestImageRange(uint32_t image) const
{
    return {0, image == levelImage ? 1023 : 0};
}

void Mt9v022::WriteSignal()
{
    const uint32_t image = OwnTestImage().image, value = OwnTestImage().value;
    const auto pattern = [&]() -> uint32_t {
        switch (image) {
        case 0:
            return testPattern;
        case 1:
            return 0x27FF;
        case 2:
            return testPattern | 0x2000u;
        case 4:
            return 0x2800;
        case 8:
            return 0x3000;
        case 16:
            return 0x3800;
        case levelImage:
            return 0x2400 | value;
        default:
            Fail(error::notSupportedByCamera);
        }
    }();
    Put(0x7F, static_cast<uint16_t>(pattern));
    Put(0x72, static_cast<uint16_t>(image == 1 || image == 2 ? 0 : state.blackLevel / 4 + 1));
    Put(0x47, !state.automaticBlackLevel, 0x0001);
    Put(0x48, 0x007F); // counts only without the automatic black level
    Put(0x35, GainCode(state.gains.master));
    Put(0x2C, Is(Prop::GainBoost) ? 0 : 6);
    Put(0x1C, Is(Prop::HardwareGamma), 0x0001);
    if (version == version1) Put(0x2F, state.exposure < 10 ? 3 : 2);
}

std::optional<PropRange> Mt9v022::RangeOf(Prop prop) const
{
    if (prop == Prop::GainBoost || prop == Prop::HardwareGamma) return PropRange();
    return {};
}

} // namespace sensor
