// Lines, PWM, LED, registers and buses, as applications use them.
#include "api/call.h"
#include "cameraevents.h"
#include "device/sensor/registermap.h"
#include "devicedriver/simulation/driver.h"
#include "simulatedcameras.h"
#include <future>
#include <random>

namespace {

// Fixture for lines and buses with a flat picture. It keeps one camera open at a time, and since
// the destructor expects the close to succeed, a test has to leave handle on an open camera.
class Io : public SimulatedCameras {
protected:
    void Open(const std::string &cameras = "")
    {
        Connect("[Camera1]\nPicture=flat:9\n" + cameras);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    // The exchange hands the old handle to the close and leaves the new camera number in handle,
    // where vx_InitCamera expects it.
    void Reopen(uint32_t cameraId)
    {
        ASSERT_EQ(vx_ExitCamera(std::exchange(handle, cameraId)), 0);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    ~Io() override { EXPECT_EQ(vx_ExitCamera(handle), 0); }

    // The temporary stream is closed at the end of the statement, so the text is in the file
    // before the next call. Tests call this with the camera already open.
    void AllowWrites()
    {
        std::ofstream(folder + "/settings.ini") << "[Parameters]\nWriteFPGARegisterAllowed=1\n";
    }
    // Looks the device up by the current handle, so a reference from before a Reopen must not be
    // used after it.
    CDevice &Camera() { return *CLibrary::Instance().GetDevice(static_cast<int>(handle)); }
    // A capture needs a memory in the sequence, so this comes before a test takes pictures.
    void AddImage() { Camera().images.AddToSequence(Camera().images.Allocate(1936, 1216, 32).id); }

    // Serves requests to set a line as well as queries, in which only the line number matters and
    // the rest stays 0.
    static VxLine Line(uint32_t line, uint32_t use = 0, uint32_t level = 0)
    {
        return {line, 0, use, level, {}};
    }
    std::pair<uint32_t, uint32_t> Uses()
    {
        return {Get(vx_IO, VX_IO_GET_LINE, Line(1)).use, Get(vx_IO, VX_IO_GET_LINE, Line(2)).use};
    }
};
using ThreadsIo = Io;

constexpr uint32_t in = VX_LINE_INPUT, out = VX_LINE_OUTPUT, flash = VX_LINE_FLASH, pwm = VX_LINE_PWM;
// The calls take the 7-bit bus address shifted left by one, so chip 56 is passed as 112. The
// register map below wants it unshifted.
constexpr int32_t memory = 56 << 1; // on the I2C bus

TEST_F(Io, ALineHasOneUseThroughEveryDoor)
{
    Open();
    const struct {
        uint32_t command, value;
        int code;
        std::pair<uint32_t, uint32_t> uses;
    } steps[] = {
        {VX_IO_SET_OUTPUTS, 1, 0, {out, in}},
        {VX_IO_SET_OUTPUTS, 4, VX_INVALID_PARAMETER, {out, in}},
        {VX_IO_SET_FLASH_MODE, 0x20, 0, {out, flash}},
        {VX_IO_SET_PWM_LINES, 1, 0, {pwm, flash}},
        {VX_IO_SET_OUTPUTS, 3, 0, {pwm, flash}},
        {VX_IO_SET_PWM_LINES, 6, VX_INVALID_PARAMETER, {pwm, flash}},
        {VX_IO_SET_PWM_LINES, 2 | VX_PWM_ON_FLASH_OUTPUT, 0, {out, pwm}},
        {VX_IO_SET_FLASH_MODE, 0x30, 0, {flash, flash}},
        {VX_IO_SET_OUTPUTS, 2, 0, {in, flash}},
    };
    for (const auto &[command, value, code, uses] : steps) {
        SCOPED_TRACE(testing::Message() << command << ", " << value);
        EXPECT_EQ(Set(vx_IO, command, value), code);
        EXPECT_EQ(Uses(), uses);
        const auto with = [&](uint32_t use) { return !!(Uses().first & use) + 2U * !!(Uses().second & use); };
        EXPECT_EQ(Get(vx_IO, VX_IO_GET_OUTPUTS), with(out | flash | pwm));
        EXPECT_EQ(Get(vx_IO, VX_IO_GET_FLASH_MODE) >> 4, with(flash));
        EXPECT_EQ(Get(vx_IO, VX_IO_GET_PWM_LINES) & 3, with(pwm));
    }
    for (const VxLine &requested : {Line(1, in | out), Line(1, 0x10), Line(1, out, 2), Line(4, in)})
        EXPECT_EQ(Set(vx_IO, VX_IO_SET_LINE, requested), VX_NOT_SUPPORTED);
    EXPECT_EQ(Set(vx_IO, VX_IO_SET_LINE, Line(3, in)), VX_INVALID_PARAMETER);

    // Whichever request fails, flash and lines stay as they were.
    const CDevice::Settings before = Camera().GetSettings();
    // Lets the first request fail, then the second, and so on. The driver clears failAt when it
    // makes a request fail; if it is still set after the call, fewer requests were made than at,
    // so the call went through and the loop ends.
    for (int at = 1;; at++) {
        simulation::Driver::failAt = at;
        const int code = Set(vx_IO, VX_IO_SET_LINE, Line(2, out, 1));
        if (std::exchange(simulation::Driver::failAt, 0)) break;
        EXPECT_NE(code, 0);
        ASSERT_TRUE(Camera().GetSettings() == before) << at;
    }
    EXPECT_EQ(Uses(), std::pair(in, out));
    EXPECT_EQ(Get(vx_IO, VX_IO_GET_LINE, Line(1)).level, 1U);
}

TEST_F(Io, UsesAreResetAndComeBackWithAParameterSet)
{
    Open();
    EXPECT_EQ(Set(vx_IO, VX_IO_SET_LINE, Line(1, out, 1)) | Set(vx_IO, VX_IO_SET_PWM_LINES, 2), 0);
    EXPECT_EQ(Set(vx_IO, VX_IO_SET_PWM, VxPwm{100, 0.25}), 0);
    EXPECT_EQ(Set(vx_IO, VX_IO_SET_LED, VX_LED_ON), 0);
    // Kept as a copy, to be compared after the reset and the load.
    const Lines::Settings set = Camera().lines.GetSettings();
    ASSERT_EQ(vx_SaveParameters(handle, "/cam/set1") | vx_ResetToDefault(handle), 0);
    // Shows that the reset did take the uses away, so the comparison below can only hold through
    // the load.
    EXPECT_EQ(Uses(), std::pair(in, in));
    ASSERT_EQ(vx_LoadParameters(handle, "/cam/set1"), 0);
    EXPECT_TRUE(Camera().lines.GetSettings() == set);
}

TEST_F(Io, AppliedSettingsLeaveTheSensorItsLine)
{
    Open("Sensor=539\n");
    uint32_t mode = 5;
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
    ASSERT_EQ(Set(vx_IO, VX_IO_SET_PWM_LINES, 3), 0);
    ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_SET_PARTIAL_READOUT, &mode, sizeof mode), 0);
    EXPECT_EQ(Uses(), std::pair(pwm, in));

    CDevice::Settings next = Camera().GetSettings();
    next.flash.SetLines(3);
    Camera().Apply(next);
    EXPECT_EQ(Uses(), std::pair(flash, in));
}

TEST_F(ThreadsIo, LevelsReachTheOtherLineAndPicturesAndComeBackWithTheCamera)
{
    Open("Unplug=1\n");
    EXPECT_EQ(vx_SetIO(handle, 1), 0);
    EXPECT_EQ(vx_SetIO(handle, VX_QUERY), 0); // the line isn't an output yet, so nothing drives it
    EXPECT_EQ(vx_SetIOMask(handle, 1), 0);
    EXPECT_EQ(vx_SetLED(handle, VX_LED_TOGGLE), 0);

    AddImage();
    // Waits for the picture, because its line state is read from the frame right afterwards.
    ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(Camera().images.Find(0)->frame.ioState, 0x33U);
    // Watched before the next picture, whose request may meet the camera dropping out; that is why
    // its result is ignored.
    Watch(handle, VX_EVENT_RECONNECTED);
    vx_FreezeVideo(handle, VX_DONT_WAIT);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    EXPECT_EQ(vx_SetIO(handle, VX_QUERY), 3);
    EXPECT_EQ(vx_SetLED(handle, VX_QUERY), VX_LED_ON);

    // Levels survive a reconnection but not closing and opening the camera.
    Reopen(1);
    EXPECT_EQ(vx_SetIO(handle, VX_QUERY), 0);
}

TEST_F(Io, BoardAndSensorDecideWhatThereIs)
{
    // Each row is a camera with what it should offer: the mask of its lines, the code that level
    // commands return, the PWM tick in nanoseconds or 0 for no PWM, and the lower of its two LED
    // states.
    const struct {
        int sensor, board, lines, levels, tick, led;
    } cameras[] = {
        {19, 0x40, 3, 0, 0, VX_LED_OFF},        {561, 0x62, 3, 0, 50, VX_LED_OFF},
        {569, 0x62, 3, 0, 0, VX_LED_OFF},       {569, 0x60, 3, 0, 50, VX_LED_OFF},
        {551, 0x84, 0, -1, 50, VX_LED_ENABLED}, {539, 0x84, 0, -1, 16, VX_LED_ENABLED},
        {551, 0x8A, 3, -1, 16, VX_LED_ENABLED}, {19, 0x80, 3, 0, 16, VX_LED_ENABLED},
    };
    std::string text;
    // Numbers start at 2, because Open itself writes the section of Camera1.
    for (int number = 2; const auto &row : cameras)
        text += "[Camera" + std::to_string(number++) + "]\nSensor=" + std::to_string(row.sensor) +
                "\nBoard=" + std::to_string(row.board) + "\n";
    Open(text);
    for (uint32_t cameraId = 2; const auto &row : cameras) {
        SCOPED_TRACE(cameraId);
        Reopen(cameraId++);
        EXPECT_EQ(vx_SetIO(handle, VX_IO_QUERY_LINES), row.lines);
        EXPECT_EQ(Set(vx_IO, VX_IO_SET_LEVELS, 1), row.levels);
        // Called through Set because only the returned code matters here.
        EXPECT_EQ(Set(vx_IO, VX_IO_GET_EXTRA_LEVELS, 0), row.levels);
        // A camera with lines always takes an input, but an output at level 1 only where levels
        // can be set. Without lines both requests are not supported.
        for (const auto &[line, code] : {std::pair(Line(1, out, 1), row.levels), {Line(1, in), 0}})
            EXPECT_EQ(Set(vx_IO, VX_IO_SET_LINE, line), row.lines ? code : VX_NOT_SUPPORTED);

        // A plain LED is switched and toggled; the other kind knows only its own two states. The
        // state read back shows that the refused one changed nothing.
        const bool plain = row.led == VX_LED_OFF;
        EXPECT_EQ(Set(vx_IO, VX_IO_SET_LED, row.led + 1), 0);
        EXPECT_EQ(Set(vx_IO, VX_IO_SET_LED, plain ? VX_LED_BLINKING : VX_LED_ON), VX_NOT_SUPPORTED);
        EXPECT_EQ(int(Get(vx_IO, VX_IO_GET_LED)), row.led + 1);
        EXPECT_EQ(Set(vx_IO, VX_IO_TOGGLE_LED, 0), plain ? 0 : VX_NOT_SUPPORTED);

        EXPECT_EQ(Set(vx_IO, VX_IO_SET_PWM, VxPwm{9000, 0.25}), row.tick ? 0 : VX_NOT_SUPPORTED);
        if (!row.tick) continue;
        // NaN needs a check of its own kind: each comparison with it is false, so a test for being
        // too small or too large would let it pass.
        for (const VxPwm wrong : {VxPwm{0.5, 0}, VxPwm{100, 1.1}, VxPwm{std::nan(""), 0}})
            EXPECT_EQ(Set(vx_IO, VX_IO_SET_PWM, wrong), VX_INVALID_PARAMETER);
        // Times are rounded to whole ticks. 9000 Hz is 111111 ns, which makes 2222 ticks of 50 ns
        // or 6944 of 16 ns; a quarter of these is 556 or 1736. The getter reports the rounded
        // result, about 9000.9 Hz with the 50 ns tick.
        const double period = row.tick == 50 ? 2222 : 6944, high = row.tick == 50 ? 556 : 1736;
        EXPECT_DOUBLE_EQ(Get<VxPwm>(vx_IO, VX_IO_GET_PWM).frequency, 1e9 / period / row.tick);
        EXPECT_DOUBLE_EQ(Get<VxPwm>(vx_IO, VX_IO_GET_PWM).duty_cycle, high / period);
    }
    // Works on the last camera of the table, which is still open and has PWM.
    EXPECT_EQ(Set(vx_IO, VX_IO_SET_PWM_LINES, 2), 0);
    for (const double duty : {1, 0}) {
        EXPECT_EQ(Set(vx_IO, VX_IO_SET_PWM, VxPwm{100, duty}), 0);
        EXPECT_EQ(Get(vx_IO, VX_IO_GET_LEVELS), 3 * duty);
    }
}

TEST_F(Io, TheMultiIoBoardKeepsWhatIsSet)
{
    Open("[Camera2]\nSensor=0x800\n");
    // Starts at 7 so that the 0 is seen to be written even though the call fails.
    uint32_t isBoard = 7;
    EXPECT_EQ(vx_IO(handle, VX_MULTI_IO_HAS_BOARD, &isBoard, sizeof isBoard), VX_FAILURE);
    EXPECT_EQ(isBoard, 0U);
    Reopen(2);
    VxSensorInfo info;
    ASSERT_EQ(vx_GetSensorInfo(handle, &info), 0);
    EXPECT_STREQ(info.name, "MIOB");
    EXPECT_EQ(Get(vx_IO, VX_MULTI_IO_HAS_BOARD), 1U);
    const std::string file = folder + "/set.ini";
    EXPECT_EQ(vx_SaveParameters(handle, file.c_str()) | vx_LoadParameters(handle, file.c_str()), 0);

    // Commands for a channel are the base command plus its distance, so twice the step leads from
    // the first to the third.
    constexpr uint32_t third = 2 * VX_MULTI_IO_NEXT_CHANNEL;
    EXPECT_EQ(Set(vx_IO, VX_MULTI_IO_SET_SWITCH + third, 0), 0);
    // Only the low byte is kept: 0x1AB becomes 0xAB.
    EXPECT_EQ(Set(vx_IO, VX_MULTI_IO_SET_LEVEL + third, 0x1AB), 0);
    uint16_t pins = 0, level = 0;
    EXPECT_EQ(vx_ReadI2C(handle, 78, 2, &pins, 2) | vx_ReadI2C(handle, 94, 2, &level, 1), 0);
    EXPECT_EQ(pins, 0xFEFF); // the other switches stay as they were
    EXPECT_EQ(level, 0xAB);
    EXPECT_EQ(Get(vx_IO, VX_MULTI_IO_GET_SWITCH + third), 0U);
    EXPECT_EQ(Get(vx_IO, VX_MULTI_IO_GET_SWITCH), 1U);
    EXPECT_EQ(Get(vx_IO, VX_MULTI_IO_GET_LEVEL + third), 0xABU);
    EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 1) | vx_CameraStatus(handle, VX_STATUS_STANDBY, 0),
              0);
    EXPECT_EQ(vx_ReadI2C(handle, 78, 2, &pins, 2), 0);
    EXPECT_EQ(pins, 0xFEFF); // also after standby
    // The reset switches the third channel on again, which sets the cleared bit: 0xFEFF becomes
    // 0xFFFF.
    EXPECT_EQ(vx_ResetToDefault(handle) | vx_ReadI2C(handle, 78, 2, &pins, 2), 0);
    EXPECT_EQ(pins, 0xFFFF);
    for (const auto &[command, value] :
         {std::pair(0x420, 2), {0x426, 0}, {0x460, 0}, {0x610, 0}, {0x60A, 70000}})
        EXPECT_EQ(Set(vx_IO, command, value), VX_INVALID_PARAMETER) << command;

    using Record = std::array<uint32_t, 4>;
    const Record record{0x030201, 0x11223344, 5, 0x66000000};
    EXPECT_EQ(Set(vx_IO, VX_MULTI_IO_SET_RECORD, record), 0);
    EXPECT_EQ(Get<Record>(vx_IO, VX_MULTI_IO_GET_RECORD), record);
    EXPECT_EQ(Set(vx_IO, VX_MULTI_IO_SET_PORT, 0xFF'0F'03), 0);
    // The top byte 0xFF of what was set isn't part of the answer.
    EXPECT_EQ(Get(vx_IO, VX_MULTI_IO_GET_PORT, 3U), 0x0F'03U);
    EXPECT_EQ(Set(vx_IO, VX_MULTI_IO_SET_WORD, 0x1234), 0);
    // Asks the board directly instead of through vx_IO. The answer 0x34120000 is 0x00001234 with
    // its four bytes reversed, so the word travels with its high byte first.
    Packet packet(Packet::OperateMultiIo);
    Camera().driver.Ask(packet.Put(2, uint8_t(9)).Put(5, uint8_t(4)), 10, 10);
    EXPECT_EQ(packet.Get<uint32_t>(6), 0x34120000U);
}

TEST_F(Io, AMapConvertsWhatItsIdsSay)
{
    Open();
    using Map = sensor::RegisterMap;
    // Only registers 39 and 40 exist for this map, which is why reading 41 fails below.
    constexpr sensor::AddressRange existing[] = {{39, 40}};
    Map map(Camera().driver, {sensor::Wiring::Transport::I2c, sensor::I2cBus(memory >> 1, 1, 2), true},
            existing);
    // The id covers bits 4 to 11 of register 40 and carries the conversions. Writing 3 adds 12 to
    // make 15, whose Gray code is 15 ^ 7 = 8; shifted by 4 that is 0x80, so 0xF001 becomes 0xF081
    // and the other bits stay. Reading goes the same way back to 3.
    const uint32_t id = Map::Field(40 | Map::gray | Map::plus12, 11, 4);
    map.SetValue(40, 0xF001);
    map.SetValue(id, 3);
    // A read-only id must drop the write without an error; written, 4 would have made the register
    // 0xF181.
    map.SetValue(id | Map::readOnly, 4);
    uint16_t held = 0;
    EXPECT_EQ(vx_ReadI2C(handle, memory, 40, &held, 2), 0);
    EXPECT_EQ(held, 0xF081);
    EXPECT_EQ(map.GetValue(id), 3U);
    EXPECT_EQ(CodeOf([&] { map.GetValue(41); }), error::unspecified);
    // The registers hold 16 bits, so a field that reaches bit 16 doesn't fit.
    EXPECT_EQ(CodeOf([&] { map.GetValue(Map::Field(40, 16, 0)); }), error::invalidParameter);
}

TEST_F(Io, BusesCarryBytesAndSpareTheCamerasOwnDevices)
{
    Open();
    uint8_t bytes[65] = {1, 2, 3};
    // Register 10 gets 1, register 11 gets 2 and so on. The empty write after it only moves the
    // chip's address to 11, and the read without a register goes on from there, so its first byte
    // is 2.
    EXPECT_EQ(vx_WriteI2C(handle, memory | VX_I2C_DONT_WAIT, 10, bytes, 62), 0);
    EXPECT_EQ(vx_WriteI2C(handle, memory, 11, bytes, 0), 0);
    EXPECT_EQ(vx_ReadI2C(handle, memory, VX_I2C_NO_REGISTER, bytes, 64), 0);
    EXPECT_EQ(bytes[0], 2);
    // One byte more than the longest write and read that succeeded above.
    EXPECT_EQ(vx_WriteI2C(handle, memory, 0, bytes, 63), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_ReadI2C(handle, memory, 0, bytes, 65), VX_INVALID_PARAMETER);
    // 0x91 differs from 0x90 only in the lowest bit and 0x290 only above the low byte, so neither
    // may slip past the check.
    for (const int32_t chip : {0x90, 0x91, 0x290})
        EXPECT_EQ(vx_WriteI2C(handle, chip, 1, bytes, 2), VX_INVALID_I2C_ADDRESS);

    uint16_t value = 0;
    // With the internal flag the same device can be read.
    EXPECT_EQ(vx_ReadI2C(handle, 0x90 | VX_I2C_INTERNAL_DEVICE, 0, &value, 2), 0);
    EXPECT_EQ(value, 0x1313);
    EXPECT_EQ(vx_SetExtendedRegister(handle, 0, 4) | vx_GetExtendedRegister(handle, 0, &value), 0);
    EXPECT_EQ(value, 4);
    EXPECT_EQ(vx_SetExtendedRegister(handle, 99, 0), VX_FAILURE);

    // Each exchange returns the byte sent by the one before it, so sending 8 brings back the 7.
    // The answer may be null if it isn't wanted.
    EXPECT_EQ(vx_SPIExchangeByte(handle, 7, nullptr) | vx_SPIExchangeByte(handle, 8, bytes), 0);
    EXPECT_EQ(bytes[0], 7);
    simulation::Driver::failAt = 1;
    EXPECT_EQ(vx_SPIExchangeByte(handle, 9, bytes), VX_FAILURE);
}

TEST_F(Io, ACameraWithoutMemorySparesNoDeviceForIt)
{
    Open("Sensor=560\nBoard=0x84\n");
    uint8_t byte = 0;
    // Only a refusal as a reserved address would be wrong; whether a chip answers there is left
    // open.
    for (const int32_t device : {0, 32 << 1})
        EXPECT_NE(vx_WriteI2C(handle, device, 1, &byte, 1), VX_INVALID_I2C_ADDRESS);
}

TEST_F(ThreadsIo, I2cAnswersWhileAnotherCallWaits)
{
    Open();
    AddImage();
    // Lets the read below run while vx_FreezeVideo waits. Otherwise it would have to wait for a
    // picture that only the vx_ForceTrigger after it brings, and the test would hang.
    CLibrary::Instance().unlockedI2c = true;
    // With this trigger no picture comes by itself, which keeps the other thread waiting.
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_RISING), 0);
    auto waiting = std::async([this] { return vx_FreezeVideo(handle, VX_WAIT); });
    while (!Camera().capture.IsCaptureRunning()) std::this_thread::yield();
    uint8_t byte;
    EXPECT_EQ(vx_ReadI2C(handle, memory, 0, &byte, 1), 0);
    EXPECT_EQ(vx_ForceTrigger(handle), 0);
    EXPECT_EQ(waiting.get(), 0);
    // The library object is shared with the tests that follow, so the option is put back.
    CLibrary::Instance().unlockedI2c = false;
}

TEST_F(Io, RegistersAreWrittenOnlyWithLeave)
{
    Open("Sensor=539\nBoard=0x84\n");
    // Without a mask the whole value is written.
    const auto write = [this](uint32_t space, uint32_t address, uint32_t value, const void *mask = nullptr) {
        return vx_WriteFPGARegister(handle, space, address, &value, mask, sizeof value);
    };
    // Writes are refused until the settings file allows them; no reopening is needed afterwards.
    EXPECT_EQ(write(VX_SPACE_BOARD, 9, 1), VX_NOT_SUPPORTED);
    AllowWrites();
    const uint32_t mask = 0xF0;
    // In the first two spaces the mask 0xF0 limits the second write to bits 4 to 7: 0x1234 without
    // them is 0x1204, and 0x20 from 0x21 makes 0x1224. The configuration and sensor spaces ignore
    // the mask and hold 0x21.
    for (const auto &[space, held] : {std::pair<uint32_t, uint32_t>(VX_SPACE_BOARD, 0x1224),
                                      {4, 0x1224},
                                      {VX_SPACE_CONFIGURATION, 0x21},
                                      {VX_SPACE_SENSOR, 0x21}}) {
        uint32_t value = 0;
        EXPECT_EQ(write(space, 0x2F0, 0x1234) | write(space, 0x2F0, 0x21, &mask), 0) << space;
        EXPECT_EQ(vx_ReadFPGARegister(handle, space, 0x2F0, &value, sizeof value), 0);
        EXPECT_EQ(value, held) << space;
    }
    EXPECT_EQ(write(VX_SPACE_MAP, 0, 0), VX_NOT_SUPPORTED);
    EXPECT_EQ(write(11, 0, 0), VX_NOT_SUPPORTED);

    AddImage();
    // Capture runs only while registers 2048 and 2049 are both 1. The first step is enough to
    // start it, as 2049 is 1 already.
    const std::tuple<uint32_t, uint32_t, bool> steps[] = {
        {2048, 1, true}, {2049, 0, false}, {2049, 1, true}, {2048, 0, false}};
    for (const auto &[address, value, runs] : steps) {
        EXPECT_EQ(write(VX_SPACE_CONFIGURATION, address, value), 0);
        EXPECT_EQ(Camera().capture.IsCaptureRunning(), runs) << address;
    }
}

// Each buffer is as long as its caller says, so the address sanitizer sees every step beyond it.
TEST_F(Io, RandomArgumentsStayWithinTheirBuffers)
{
    Open("[Camera2]\nSensor=0x800\n[Camera3]\nSensor=539\nBoard=0x8B\n");
    AllowWrites();
    // A fixed seed repeats the same arguments in each run, so a round named in a failure can be
    // reached again.
    std::mt19937 random(1);
    // Picks one of the bases and adds 0 to range - 1, which gives values at and just above the
    // places where a limit may lie.
    const auto near = [&](std::initializer_list<uint32_t> bases, uint32_t range) {
        return bases.begin()[random() % bases.size()] + static_cast<uint32_t>(random() % range);
    };
    for (int round = 0; round < 3000; round++) {
        // Rounds 0, 1000 and 2000 open cameras 1, 2 and 3, so each kind gets a thousand rounds.
        if (round % 1000 == 0) Reopen(1 + round / 1000);
        // Three of four sizes are common ones, so that many calls get past the size check; the
        // others are 0 to 5, 60 to 65, 112 to 117 or 226 to 231.
        const auto size =
            static_cast<int32_t>(random() % 4 ? near({4, 4, 8, 16, 64}, 1) : near({0, 60, 112, 226}, 6));
        std::vector<uint8_t> buffer(size);
        // Mostly zeros, otherwise 0 to 3 or 252 to 255, so that commands often find values they
        // accept.
        for (uint8_t &byte : buffer) byte = static_cast<uint8_t>(random() % 4 ? 0 : near({0, 0, 0, 252}, 4));
        // One time in 16 the pointer is null while the size stays as it is.
        void *data = random() % 16 ? buffer.data() : nullptr;
        const uint32_t address = near({0, 2040, 0xFFF0, 0xFFFFFFF0, VX_I2C_NO_REGISTER}, 16),
                       space = near({0}, 12);
        const auto device =
            static_cast<int32_t>(near({memory, 78, 94, 0xFFFFFFFE, VX_I2C_INTERNAL_DEVICE | 20}, 2));

        // A vx_IO call that returns an error must leave the settings exactly as they were.
        const CDevice::Settings before = Camera().GetSettings();
        if (vx_IO(handle, near({0, 12, 24, 0x400, 0x420, 0x450, 0x600, 0x8000}, 12), data, size)) {
            ASSERT_TRUE(Camera().GetSettings() == before) << round;
        }
        // The last base gives -8 to -1 when taken as a signed number.
        for (const auto call : {vx_SetIO, vx_SetIOMask, vx_SetLED}) call(handle, near({0, 0x8000, ~7U}, 8));
        vx_ReadFPGARegister(handle, space, address, data, size);
        // In odd rounds the buffer is value and mask at once.
        vx_WriteFPGARegister(handle, space, address, data, round % 2 ? data : nullptr, size);
        vx_ReadI2C(handle, device, address, data, size);
        // Each eighth round passes a negative size.
        vx_WriteI2C(handle, device, address, data, round % 8 ? size : -size);
        vx_ReadEEPROMEx(handle, space % 4, static_cast<int32_t>(address), data, size,
                        VX_CONFIGURATION_BLOCK_KEY);
        vx_WriteEEPROMEx(handle, space % 4, static_cast<int32_t>(address), data, size,
                         VX_CONFIGURATION_BLOCK_KEY);
        uint16_t value = 0;
        vx_GetExtendedRegister(handle, address, data ? &value : nullptr);
        // Writes back the value just read, or 0 if the read gave none.
        vx_SetExtendedRegister(handle, address, value);
        vx_WriteTimingRegister(handle, 1, address, 1);
    }
}

} // namespace
