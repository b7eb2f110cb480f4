// The noise of the columns: its arithmetic on made frames, the tables in a camera, and a whole calibration.
#include "core/library.h"
#include "device/device.h"
#include "device/onboard/noisecorrection.h"
#include "devicedriver/simulation/camera.h"
#include "simulatedcameras.h"
#include <cmath>
#include <random>

namespace {

// How much neighbouring columns differ. The slow change of the shading counts for nothing in that.
double Spread(const std::vector<double> &levels)
{
    // This is the root of the squared steps from column to column, divided by the number of
    // columns: levels 0, 3, 0, 3 give 27 / 4 and so about 2.6. The vector mustn't be empty, as 0 /
    // 0 isn't a number.
    double sum = 0;
    for (size_t x = 1; x < levels.size(); x++) sum += std::pow(levels[x] - levels[x - 1], 2);
    return std::sqrt(sum / levels.size());
}

// A surface that is darker towards its corners. Red and blue samples are of no use.
struct MadeFrames : noise::FrameSource {
    static constexpr int width = 256, height = 32;
    // Each column has a gain of up to 4 percent and an offset of up to 0.018 of full scale, in a
    // pattern that repeats exactly. For column 1 at signal 0.4 that is 0.4 * 1.016 + 0.012 =
    // 0.4184.
    double Level(int x, double signal) const
    {
        return signal * (1 + x * 37 % 11 * 0.004) + x * 53 % 7 * 0.003;
    }
    noise::Frame Take() override
    {
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++) {
                // The light is strongest at column 100 of the first row and falls off by about 2
                // percent towards the right edge and the last row.
                const double shade = 1 - std::pow(x / 1000.0 - 0.1, 2) - std::pow(y / 200.0, 2);
                // Signals above full scale are cut to 1 before rounding, so a frame that is too
                // bright has columns that all read 1023 and tell nothing about their noise.
                const int sample = std::min(Level(x, exposure * light * shade), 1.0) * 1023 + 0.5;
                // Samples are set where x + y is odd, as in a checkerboard, and the rest stay 0,
                // so a measurement that counted them would find far too little light. A dead
                // column has zeros throughout.
                samples[y * width + x] = (x + y) % 2 && x != dead ? sample : 0;
            }
        // The frame points into samples, so the next Take overwrites it. The pitch is in bytes,
        // two for each sample.
        return {reinterpret_cast<uint8_t *>(samples), 2 * width, width, height, 10, true};
    }
    double SetExposure(double ms) override { return exposure = ms; }
    std::pair<double, double> Exposures() const override { return {0.01, 20}; }

    double light = 0.1, exposure = 0;
    // No column has the number -1, so by default none is dead.
    int dead = -1;
    uint16_t samples[width * height];
};

TEST(ColumnNoise, IsMeasuredAtWhateverLight)
{
    for (const double light : {0.1, 0.3}) {
        MadeFrames frames;
        frames.light = light;
        // The exposure is passed by reference: it is the starting value and afterwards holds what
        // the measurement ended with.
        double exposure = 5;
        const noise::Columns columns = noise::MeasureColumns(frames, exposure);
        std::vector<double> before, after;
        for (int x = 0; x < frames.width; x++) {
            const auto [gain, offset] = columns[x];
            // Level gives parts of full scale, while offsets and gains are made for levels of 12
            // bits, hence the 4096.
            before.push_back(frames.Level(x, 0.4) * 4096);
            after.push_back((before.back() - offset) * gain);
            EXPECT_GE(offset, 0);
            // White has to stay white after the offset is taken away. An offset of 40 therefore
            // needs a gain of at least 4095 / 4055, about 1.0099; the missing 0.01 allows for
            // rounding.
            EXPECT_GE((4095 - offset) * gain, 4094.99);
        }
        EXPECT_LT(Spread(after), Spread(before) / 15);
        // The correction evens out the columns but mustn't change the brightness as a whole by
        // more than 7 percent.
        EXPECT_NEAR(after[100] / before[100], 1, 0.07);
        // At light 0.3 the first 5 ms would give 1.5 of full scale, so the exposure must have been
        // shortened. At 0.1 they give 0.5, which can stay.
        EXPECT_EQ((exposure < 5), (light > 0.2)); // for the next pass
    }
}

TEST(ColumnNoise, IsNotMeasuredInTheDarkOrWithADeadColumn)
{
    MadeFrames dark, broken;
    // Even the longest exposure of 20 ms gives the dark frames just 0.2 of full scale.
    dark.light = 0.01, broken.dead = 7;
    double exposure = 5;
    EXPECT_EQ(CodeOf([&] { noise::MeasureColumns(dark, exposure); }), error::incompatibleSetting);
    // The exposure is set again because the attempt in the dark may have changed it. At 8 ms there
    // is light enough, so the failure is due to column 7.
    EXPECT_NE(CodeOf([&] { noise::MeasureColumns(broken, exposure = 8); }), error::none);
}

TEST(ColumnNoise, EntriesFollowClockAndColumns)
{
    const std::vector<uint32_t> clocks{120, 400, 448};
    std::vector<noise::Columns> passes(3, noise::Columns(128));
    // The gain tells the passes apart, with 1, 1.125 and 1.25, and the offset is the number of the
    // column. The results below thus show which passes and columns went into an entry.
    for (size_t pass = 0; pass < 3; pass++)
        for (size_t x = 0; x < 128; x++) passes[pass][x] = {1 + 0.125 * pass, double(x)};
    const auto table = noise::Pack(clocks, passes, {400, 464});
    const auto at = [&](noise::WorkingPoint point, int column) {
        devicedriver::NoiseWord word;
        // The entry is a row of bytes without alignment for a word, so it is copied and not cast.
        std::memcpy(&word.bits, noise::EntriesOf(table, {400, 464}, point, {&column, 1})[0].data(),
                    sizeof word);
        return std::pair(word.Gain(), word.Offset());
    };
    EXPECT_EQ(at({120, 0, false}, 48), std::pair(1.0, 64.0));  // the mean of 16, 48, 80 and 112
    // The gain is that of the pass at 448, and the offset is the mean of 0, 32, 64 and 96.
    EXPECT_EQ(at({384, 18, false}, 0), std::pair(1.25, 48.0)); // a clock at which no pass measured
    // The gain lies halfway between 1.125 of the pass at 400 and 1.25 of the one at 448.
    EXPECT_EQ(at({432, 21, false}, 48), std::pair(1.1875, 48.0));
    // Here the column stands for itself: offset 5 is its own number and no mean.
    EXPECT_EQ(at({480, 24, true}, 5), std::pair(1.25, 5.0));
    EXPECT_EQ(CodeOf([&] { at({480, 24, true}, 2592); }), error::invalidParameter);
}

TEST(ColumnNoise, TablesOfTheFactoryHaveTheirOwnPlaces)
{
    const auto camera = std::make_shared<simulation::Camera>(simulation::CameraSettings());
    CDriver driver(camera->CreateDriver());
    // The record comes by value, so a command that reads fills a copy, and the two patterns below
    // stay as they are.
    const auto run = [&](uint32_t number, std::vector<std::byte> record) {
        return CodeOf([&] { noise::RunTableCommand(driver, number, record); });
    };
    // Both lengths hold 2048 entries, the first with 5 bytes each and the second with 4. The
    // different bytes show which table an entry came from.
    const std::vector first(10240, std::byte(1)), second(8192, std::byte(2));
    EXPECT_EQ(run(VX_FEATURE_READ_FPN_TABLE, first), error::notCalibrated);
    EXPECT_EQ(run(VX_FEATURE_WRITE_FPN_TABLE, first), 0);
    EXPECT_EQ(noise::FactoryEntries(driver, true).at(2047)[4], 1);
    EXPECT_EQ(run(VX_FEATURE_WRITE_FPN_TABLE, second), 0);
    // The second table now takes precedence. It has no fifth byte for an entry, so that byte is 0.
    EXPECT_EQ(noise::FactoryEntries(driver, true).at(2047), (std::array<uint8_t, 5>{2, 2, 2, 2, 0}));
    EXPECT_EQ(run(VX_FEATURE_WRITE_FPN_TABLE, std::vector<std::byte>(10241)), error::invalidParameter);
    EXPECT_EQ(run(VX_FEATURE_READ_FPN_TABLE, std::vector<std::byte>(100)), error::structureSize);
    EXPECT_EQ(run(VX_FEATURE_READ_FPN_TABLE, std::vector<std::byte>(20000)), error::unspecified);

    noise::Clear(driver, noise::Table::Measured);
    // Neither writing the second table nor clearing the measured one has touched the first.
    EXPECT_EQ(noise::Read(driver, noise::Table::FirstOfFactory, first.size()), first);
    EXPECT_EQ(run(VX_FEATURE_CLEAR_FPN_TABLES, {}), 0);
    EXPECT_EQ(CodeOf([&] { noise::FactoryEntries(driver, true); }), error::notCalibrated);
}

class NoisyCamera : public SimulatedCameras {
protected:
    void Open(const std::string &description)
    {
        // The description is added to the section that is already open, so it holds lines for this
        // camera and needs no header.
        Connect("[Camera1]\nPicture=white\nPace=free\n" + description);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    // The camera is closed through the member, so a test that opens it again has to keep the new
    // handle there.
    ~NoisyCamera() override { vx_ExitCamera(handle); }

    int Run(uint32_t command, uint32_t value = 0)
    {
        return vx_CalibrateFPN(handle, command, &value, sizeof value);
    }
    uint32_t HasTable()
    {
        // The 7 is no valid answer and shows a call that succeeded without writing one.
        uint32_t answer = 7;
        EXPECT_EQ(vx_CalibrateFPN(handle, VX_FPN_HAS_TABLE, &answer, sizeof answer), 0);
        return answer;
    }
    // One call serves both directions: value goes in for a command that sets and comes out for one
    // that gets. It expects success, so commands that should be refused are called directly.
    uint32_t Feature(uint32_t number, uint32_t value = 7)
    {
        EXPECT_EQ(vx_DeviceFeature(handle, number, &value, sizeof value), 0) << number;
        return value;
    }
};

TEST_F(NoisyCamera, IsEvenAfterACalibration)
{
    Open("Sensor=554\nBoard=0x84\n");
    constexpr int width = 400;
    char *pixels = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_AllocImageMem(handle, width, 2, 16, &pixels, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    const auto look = [&] { // at a clock that no pass of the calibration used, and with a moved area
        VxRect area{88, 10, width, 2};
        uint32_t mhz = 136;
        double exposure = 3;
        EXPECT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW10), 0);
        EXPECT_EQ(vx_AOI(handle, VX_AOI_SET, &area, sizeof area), 0);
        EXPECT_EQ(vx_SetPixelClock(handle, mhz), 0);
        EXPECT_EQ(vx_SetExposureTime(handle, exposure, &exposure), 0);
        EXPECT_EQ(vx_FreezeVideo(handle, patience / 10), 0);
        const auto *row = reinterpret_cast<uint16_t *>(pixels);
        // The level has to lie near the middle of the 10 bits, since in a black or overexposed row
        // the columns would look even without a correction.
        EXPECT_NEAR(row[0], 500, 25);
        return Spread({row, row + width});
    };
    const double before = look();
    EXPECT_GT(before, 5);
    EXPECT_EQ(HasTable(), 0u);

    // The calibration takes frames of its own, and none of them may land in the caller's active
    // memory. The copy covers the whole image: 400 pixels of 2 bytes in 2 rows.
    const std::string held(pixels, 4 * width);
    ASSERT_EQ(Run(VX_FPN_CALIBRATE, VX_FPN_FORCED), 0);
    EXPECT_EQ(std::string(pixels, 4 * width), held);
    EXPECT_EQ(HasTable(), 1u);
    EXPECT_EQ(Feature(VX_FEATURE_GET_FPN_CORRECTION), 1u);
    EXPECT_LT(look(), before / 4);
    EXPECT_EQ(Run(VX_FPN_CALIBRATE), VX_NOT_SUPPORTED);
    // The black level belongs to the correction while that is on. The same call is accepted below
    // once the correction is switched off.
    EXPECT_EQ(vx_SetBlCompensation(handle, 0, 0, 0), VX_NOT_SUPPORTED);

    Feature(VX_FEATURE_SET_FPN_TABLE_IN_USE, 0);
    // The comparison is exact: with the table out of use the simulated camera delivers the same
    // row as before the calibration.
    EXPECT_EQ(look(), before);
    Feature(VX_FEATURE_SET_FPN_TABLE_IN_USE, 1);
    ASSERT_EQ(vx_ExitCamera(handle), 0);
    // The handle is cleared in the argument, so the call opens a free camera and doesn't get the
    // number that was just closed. The correction is on again because its table lies in the
    // camera.
    ASSERT_EQ(vx_InitCamera(&(handle = 0), nullptr), 0);
    EXPECT_EQ(Feature(VX_FEATURE_GET_FPN_CORRECTION), 1u);

    // A black level of one's own comes back only together with the switch.
    Feature(VX_FEATURE_SET_FPN_CORRECTION, 0);
    ASSERT_EQ(vx_SetBlCompensation(handle, 0, 0, 0), 0);
    ASSERT_EQ(vx_SaveParameters(handle, "/cam/set1"), 0);
    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(vx_LoadParameters(handle, "/cam/set1"), 0);
    EXPECT_EQ(Feature(VX_FEATURE_GET_FPN_CORRECTION), 0u);
    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(Feature(VX_FEATURE_GET_FPN_CORRECTION), 1u);

    EXPECT_EQ(Run(VX_FPN_CLEAR), 0);
    EXPECT_EQ(HasTable(), 0u);
    EXPECT_EQ(Feature(VX_FEATURE_GET_FPN_CORRECTION), 0u);
}

TEST_F(NoisyCamera, KeepsItsSettingsWhenACalibrationFails)
{
    // This camera loses frames, which makes the calibration fail after it has begun to change
    // settings.
    Open("Sensor=572\nLose=1\n");
    ASSERT_EQ(vx_SetPixelClock(handle, 50), 0);
    char *pixels = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vx_AllocImageMem(handle, 3000, 3000, 32, &pixels, &id), 0);
    ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0); // for the next capture
    // The lock lasts for this one statement and the settings are returned as a copy, so the
    // calibration can lock the camera itself.
    const auto settings = [&] { return CameraApiLock(handle)->GetSettings(); };
    const CDevice::Settings before = settings();
    EXPECT_NE(Run(VX_FPN_CALIBRATE), 0);
    EXPECT_TRUE(settings() == before);
    // Live capture was running before, so it has to be running again after the failure.
    EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), 1);
    EXPECT_EQ(HasTable(), 0u);
}

TEST_F(NoisyCamera, OpensWithADamagedTable)
{
    Open("Sensor=556\n");
    std::mt19937 random(1);
    // Of the four headers the last alone is right. The others point to the wrong place, claim too
    // many bytes or too few.
    for (const auto &[address, size] :
         {std::pair(0xFFFF, 35328), {0x2000, 0xFFFF}, {0x2000, 3}, {0x2000, 35328}}) {
        const devicedriver::NoiseTableHeader header{
            .version = 1, .address = uint16_t(address), .size = uint16_t(size)};
        std::vector<uint32_t> words(35328 / 4);
        for (uint32_t &word : words) word = random();
        // The words are random even under the right header, so their contents may not stop the
        // camera from opening.
        CameraApiLock(handle)->driver.WriteMemory(memoryMap.measuredNoise, std::as_bytes(std::span(words)));
        CameraApiLock(handle)->driver.WriteMemory(memoryMap.noiseHeader, BytesOf(header));
        ASSERT_EQ(vx_ExitCamera(handle), 0);
        // The header is looked at when the camera opens, hence the closing and opening after each
        // write.
        ASSERT_EQ(vx_InitCamera(&(handle = 0), nullptr), 0);
        EXPECT_EQ(vx_SetPixelClock(handle, 400), 0);
        const bool sound = address == 0x2000 && size == 35328;
        EXPECT_EQ(Feature(VX_FEATURE_GET_FPN_CORRECTION), sound);
        uint32_t on = 1;
        // Feature would report a refusal as an error, but three of the four tables have to be
        // refused, so the code is compared here.
        EXPECT_EQ(vx_DeviceFeature(handle, VX_FEATURE_SET_FPN_TABLE_IN_USE, &on, sizeof on) == 0, sound);
    }
}

TEST_F(NoisyCamera, OthersHaveNothingToCalibrate)
{
    Open("Sensor=18\n");
    EXPECT_EQ(Run(VX_FPN_CALIBRATE), VX_NOT_SUPPORTED);
    EXPECT_EQ(HasTable(), 0u);
    // Clearing where there is no table succeeds, although calibrating is refused.
    EXPECT_EQ(Run(VX_FPN_CLEAR), 0);
    EXPECT_EQ(Run(4), VX_INVALID_PARAMETER);
}

} // namespace
