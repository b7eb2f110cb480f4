/*
 * Runs the sensor classes against a simulated chip: CSensorBase works on a Camera, whose CDriver
 * hands the requests to RegisterFile, and that keeps the registers in a map. The tests change
 * settings through CSensorBase and then compare the registers, the clock and the picture held in
 * Camera, so both ends of the path are checked. SensorInitialize() comes before the settings. A
 * reset puts the map back to its first contents and a countdown makes one write fail, which is how
 * restarts and undone changes are tested.
 */
#include "device/sensor/automatics.h"
#include "device/sensor/hdr.h"
#include "devicedriver/abilityrecords.h"
#include "oslib/time.h"
#include "sensorcamera.h"
#include <cmath>
#include <gtest/gtest.h>
#include <map>

using namespace sensor;
using namespace devicedriver;

namespace {

// A chip that keeps what is written, and a board that takes every command.
struct RegisterFile : IDriver {
    // The contents at the start and after a reset. An address not listed reads as 0, because
    // operator[] adds it with that value.
    std::map<uint16_t, uint16_t> registers{{0x00, 0x1313}, {0x0B, 480}, {0x72, 10}, {0x7F, 0}};
    uint32_t clock = 0;
    int failAt = -1;                                               // writes until one fails; -1: none does
    // The round brackets make four zeros; braces would make a single element with the value 4.
    std::vector<uint32_t> boardFactors = std::vector<uint32_t>(4); // answers of the features 0x10 to 0x80

    Status Open() override { return status::success; }
    void Close() override {}
    bool IsOpen() const override { return true; }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(RemoteEvent) override { return nullptr; }
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        if (static_cast<Request>(code) == Request::SensorRegisters)
            return Access(*reinterpret_cast<RegisterBlock *>(buffer.data()));
        if (static_cast<Request>(code) == Request::VendorCommand) {
            const auto &packet = reinterpret_cast<PacketRecord *>(buffer.data())->packet;
            if (packet.GetCommand() == Packet::SetPixelClock) clock = packet.Get(4);
            // Only the registers fall back, clock keeps its value. A setting therefore outlives a
            // reset only if it is written again.
            if (packet.GetCommand() == Packet::SwitchReset && packet.Get(2))
                registers = RegisterFile().registers; // reset
        }
        if (static_cast<Request>(code) == Request::ReadAbility) {
            // The feature is a single bit, and its number less 4 is the index: 0x10 is bit 4 and
            // gives 0, 0x80 is bit 7 and gives 3.
            const auto feature = reinterpret_cast<AbilityHeader *>(buffer.data())->ability;
            std::memcpy(buffer.data() + sizeof(AbilityHeader), &boardFactors[std::countr_zero(feature) - 4],
                        4);
        }
        return status::success;
    }
    Status Access(RegisterBlock &block)
    {
        // 0xBB has the exposure in force: here always the one that was set.
        uint16_t &value = registers[block.address == 0xBB ? 0x0B : block.address];
        // Operation 2 reads, any other writes. The high byte comes first: 480 is 0x01E0 and goes
        // out as 0x01, 0xE0.
        if (block.operation == 2) {
            block.data[0] = static_cast<uint8_t>(value >> 8);
            block.data[1] = static_cast<uint8_t>(value);
            return status::success;
        }
        // With failAt at 3, three writes pass and the fourth fails without changing its register.
        // failAt is then -1, so the writes that undo a change pass again.
        if (failAt >= 0 && failAt-- == 0) return status::unsuccessful;
        value = static_cast<uint16_t>(block.data[0] << 8 | block.data[1]);
        return status::success;
    }
};

class Mt9v022Sensor : public testing::Test {
protected:
    explicit Mt9v022Sensor(const BoardFacts &facts = {.type = 0x60}) : camera(driver, facts)
    {
        oslib::ScalePauses(0);
    }
    // A second call builds the new sensor object before the old one is destroyed, both on the same
    // camera.
    void Open(uint16_t id = 19)
    {
        base = std::make_unique<CSensorBase>(camera, id);
        base->SensorInitialize();
    }
    // driver owns the chip; this reference only looks inside. The order of the members matters:
    // base is destroyed first, while camera and driver still exist.
    RegisterFile &chip = *new RegisterFile;
    CDriver driver{std::unique_ptr<IDriver>(&chip)};
    Camera camera;
    std::unique_ptr<CSensorBase> base;
};

KEM_RETURN_CODE Code(auto action) { return CodeOf(action); }

TEST_F(Mt9v022Sensor, OpensWithItsWholePictureAtItsUsualRate)
{
    Open();
    EXPECT_EQ(base->Name(), "USB022QJ-C");
    EXPECT_EQ(camera.picture.area, RectOf(0, 0, 752, 480));
    EXPECT_EQ(chip.registers[0x03], 480);
    EXPECT_EQ(chip.registers[0x04], 753);
    EXPECT_EQ(chip.clock, 20u);
    EXPECT_NEAR(camera.frameRate, 30, 0.05);
    EXPECT_NEAR(camera.exposure, 1000 / 30.0, 0.1); // without a request the longest
    EXPECT_EQ(camera.blocked, 0);
    EXPECT_EQ(camera.suspended, 0);
    // The constructor itself refuses an unknown number, before any SensorInitialize().
    EXPECT_EQ(CodeOf([&] { CSensorBase(camera, 5000); }), error::invalidParameter);
}

// Registers that a restart must bring back, whatever was set in whatever order.
TEST_F(Mt9v022Sensor, KeepsEverySettingThroughARestart)
{
    Open();
    base->SetPixelClock(32);
    base->SetBinning(ModeWord::Of(2, 2));
    base->SetAoi(RectOf(32, 20, 320, 200));
    base->SetFrameRate(1000);
    base->SetExposure(1.5);
    base->SetHardwareGain({50, 10, 0, 20});
    base->SetBlackLevel(false, 80);
    base->Set(Prop::GainBoost, 1);
    base->Set(Prop::HardwareGamma, 1);
    base->GetHdr()->SetPoints({{60, 60}, {95, 80}});
    base->GetHdr()->Enable(true);
    base->GetAutomatics()->Set(Automatics::Value::Reference, 100);
    base->GetAutomatics()->Switch(Automatics::autoGain, true);
    base->SetMeasuringArea(Measuring::Brightness, RectOf(40, 30, 50, 50));
    base->SetSensorTestImage(8, 0);

    for (const bool triggered : {false, true}) {
        base->SetTrigger(triggered);
        const auto before = chip.registers;
        const PictureGeometry picture = camera.picture;
        const double exposure = base->GetExposure();
        base->SetCameraStandby(true);
        base->SetCameraStandby(false);
        // After a reset, a register that was not written again has its first value, or 0 where it
        // has none, and differs from the copy unless it had that value before.
        for (const auto &[address, value] : before)
            EXPECT_EQ(chip.registers[address], value) << "register 0x" << std::hex << address;
        EXPECT_EQ(camera.picture, picture);
        EXPECT_DOUBLE_EQ(base->GetExposure(), exposure);
    }
    EXPECT_EQ(chip.clock, 32u);
}

TEST_F(Mt9v022Sensor, AFailureLeavesThePictureAsItWas)
{
    Open();
    base->SetAoi(RectOf(64, 40, 400, 300));
    const auto before = chip.registers;
    // The failure hits the first, fourth, seventh or tenth write, and so different stages of the
    // change.
    for (const int writes : {0, 3, 6, 9}) {
        chip.failAt = writes;
        EXPECT_EQ(Code([&] { base->SetBinning(ModeWord::Of(2, 2)); }), error::unspecified) << writes;
        chip.failAt = -1;
        // Maps compare their addresses too, so the undone change may not leave an entry for a
        // register that was not in use before.
        EXPECT_EQ(chip.registers, before) << writes;
        EXPECT_EQ(base->GetBinning().bits, 0u);
        EXPECT_EQ(camera.picture.area, RectOf(64, 40, 400, 300));
        EXPECT_EQ(camera.blocked, 0);
    }
}

TEST_F(Mt9v022Sensor, RefusesWhatDoesNotFit)
{
    Open();
    const auto refused = [&](Rect area) { return Code([&] { base->SetAoi(area); }); };
    EXPECT_EQ(refused(RectOf(0, 0, 754, 480)), error::invalidImageSize);
    EXPECT_EQ(refused(RectOf(0, 0, 12, 480)), error::invalidImageSize);
    // The size alone is valid here, but 752 columns from column 4 end at 756, so the position is
    // refused and not the size.
    EXPECT_EQ(refused(RectOf(4, 0, 752, 480)), error::invalidParameter);
    EXPECT_EQ(refused(RectOf(-4, 0, 100, 100)), error::invalidParameter);
    EXPECT_EQ(refused(RectOf(3, 0, 100, 100)), error::invalidParameter);
    EXPECT_EQ(Code([&] { base->SetPixelClock(41); }), error::invalidParameter);
    EXPECT_EQ(Code([&] { base->SetBinning({0x200}); }), error::notSupportedByCamera);
    EXPECT_EQ(Code([&] { base->SetBinning({0x5}); }),
              error::invalidParameter); // two factors in one direction
    EXPECT_EQ(camera.picture.area, RectOf(0, 0, 752, 480));
    EXPECT_EQ(base->GetPicture(), camera.picture);
    Open(83); // with two clocks, 12 and 24
    EXPECT_EQ(Code([&] { base->SetPixelClock(18); }), error::notSupported);
}

TEST_F(Mt9v022Sensor, BinningKeepsTheSceneAndTheClockInRange)
{
    Open();
    base->SetAoi(RectOf(64, 40, 400, 300));
    base->SetBinning(ModeWord::Of(2, 2));
    // Position and size are halved together, so the picture shows the same part of the scene.
    EXPECT_EQ(camera.picture.area, RectOf(32, 20, 200, 150));
    base->SetPixelClock(60);
    base->SetBinning({});
    EXPECT_EQ(camera.picture.area, RectOf(64, 40, 400, 300));
    // 60 was accepted with binning; without it the clock has to come down to 40.
    EXPECT_EQ(chip.clock, 40u);
    base->SetAoi(RectOf(736, 476, 16, 4));
    base->SetBinning(ModeWord::Of(4, 4)); // half of the least size is none
    // A quarter of 16 by 4 would be 4 by 1, so the size stays at its least. The position 184, 119
    // moves back to fit the binned 188 by 120: 188 - 16 is 172 and 120 - 4 is 116.
    EXPECT_EQ(camera.picture.area, RectOf(172, 116, 16, 4));
}

TEST_F(Mt9v022Sensor, ExposureAndRateReadBackSetThemselves)
{
    Open();
    for (const double requested : {0.0, 0.001, 1.0, 12.34, 500.0}) {
        const double set = base->SetExposure(requested);
        // A value already rounded to what the chip can do must round to itself, so the answer can
        // be kept and set again without drifting.
        EXPECT_DOUBLE_EQ(base->SetExposure(set), set) << requested;
        // A request of 0 means the longest exposure and is not raised to the least one, as 0.001
        // may be.
        const Range range = base->Chip().Exposures();
        EXPECT_NEAR(set, requested == 0 ? range.max : std::clamp(requested, range.min, range.max),
                    2 * range.step)
            << requested;
    }
    for (const double requested : {1.0, 25.0, 57.3, 1000.0}) {
        const double set = base->SetFrameRate(requested);
        EXPECT_DOUBLE_EQ(base->SetFrameRate(set), set) << requested;
    }
}

TEST_F(Mt9v022Sensor, WhatARegulatorReachedStays)
{
    Open();
    base->GetAutomatics()->Switch(Automatics::autoBoth, true);
    chip.registers[0x0B] = 123; // read back as the regulated exposure
    chip.registers[0xBA] = 40;
    EXPECT_EQ(base->GetHardwareGains().master, 48);
    // The regulated gain is read from 0xBA. Switching off must carry its 40 over to 0x35, or the
    // gain would jump as the regulator stops.
    base->GetAutomatics()->Switch(Automatics::autoBoth, false);
    EXPECT_EQ(base->GetHardwareGains().master, 48);
    EXPECT_EQ(chip.registers[0x35], 40);
    EXPECT_EQ(chip.registers[0x0B], 123);
}

// Where the sensor can't bin or subsample by a factor, the board does it.
TEST_F(Mt9v022Sensor, MeasuresWhereTheMirroredPictureShowsTheArea)
{
    Open();
    base->SetAoi(RectOf(100, 40, 200, 100));
    base->SetMeasuringArea(Measuring::Brightness, RectOf(110, 44, 50, 20));
    constexpr uint32_t both = VX_MIRROR_LEFT_RIGHT | VX_MIRROR_UP_DOWN;
    // The registers take the first and last column, then the first and last row, counted within
    // the picture. Columns 110 to 159 less 100 are 10 to 59; mirrored in a width of 200 they
    // become 199 - 59 = 140 to 199 - 10 = 189. Rows 4 to 23 of 100 become 76 to 95.
    for (const auto &[mirror, window] :
         {std::pair(0U, std::array{10, 59, 4, 23}), {both, {140, 189, 76, 95}}}) {
        base->SetMirror(mirror);
        EXPECT_EQ((std::array<int, 4>{chip.registers[0x99], chip.registers[0x9A], chip.registers[0x9F],
                                      chip.registers[0xA0]}),
                  window);
    }
}

TEST(SensorBoard, DoesTheRestOfAMode)
{
    oslib::ScalePauses(0);
    auto *chip = new RegisterFile;
    // The last two entries answer for 0x40 and 0x80, the bits set in abilities.
    chip->boardFactors = {0, 0, 0x2, 0x2}; // subsampling by 2 in both directions
    CDriver driver{std::unique_ptr<IDriver>(chip)};
    Camera camera(driver, {.type = 0x81, .abilities = 0xC0});
    CSensorBase base(camera, 18);
    base.SensorInitialize();
    base.SetSubsampling(ModeWord::Of(2, 2));
    EXPECT_EQ(camera.picture.area, RectOf(0, 0, 376, 240));
    // sent is what leaves the sensor, area what remains after the board. The sensor sends
    // everything here and the board halves both directions.
    EXPECT_EQ(camera.picture.sent, RectOf(0, 0, 752, 480));
    EXPECT_EQ(camera.picture.boardSubsampling, ModeWord::Of(2, 2));
    base.SetBinning(ModeWord::Of(2, 1)); // switches subsampling off
    EXPECT_EQ(base.GetSubsampling().bits, 0u);
    // This time the width is already halved in what the sensor sends.
    EXPECT_EQ(camera.picture.sent, RectOf(0, 0, 376, 480));
}

} // namespace
