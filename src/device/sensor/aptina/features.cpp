// The switches of the Aptina 1590, its thermometer, and what service tools reach by the numbers of registers.
#include "core/commands.h"
#include "device/sensor/aptina/aptina.h"
#include "oslib/time.h"

namespace sensor {

using namespace aptina;

namespace {

// Numbers of registers that the chip doesn't have. Service tools reach settings of the library by them.
enum : uint32_t {
    // Numbers below this one are registers of the chip; from here on they are settings and actions
    // of this class.
    firstOwn = 0x8000,
    colorsByBoard = 0x8001,
    lineMargin = 0x8101,
    clockOptions = 0x8301,
    restartLink = 0x8901,
    restartStream = 0x8902,
    restartChip = 0x8903,
    mirroredLines = 0x8991,
};

// Some of the numbers are taken and do nothing.
void CheckNumber(uint32_t address)
{
    // A range with one number stands for that number alone. So 0x8002 is accepted, reads as 0 and
    // ignores writes, while 0x8006 is refused with an error.
    constexpr AddressRange known[] = {
        {0, firstOwn - 1}, {colorsByBoard, 0x8005},    {lineMargin},           {0x8201},
        {clockOptions},    {restartLink, restartChip}, {mirroredLines, 0x8999}};
    Require(std::ranges::any_of(known, [=](const AddressRange &range) { return range.Has(address); }));
}

} // namespace

uint32_t AptinaSensor::Features() const
{
    return VX_FEATURE_SUPPORTS_TEMPERATURE | (extended ? VX_FEATURE_SUPPORTS_BIT_DEPTH : 0);
}

std::optional<PropRange> AptinaSensor::RangeOf(Prop prop) const
{
    constexpr PropRange whileStopped{.frames = Frames::Stop};
    if (prop == Prop::GlobalShutter && extended) return whileStopped;
    if (prop == Prop::LongExposure && longExposures) return whileStopped;
    if (prop == Prop::BitDepth && !mipi)
        return PropRange{VX_BIT_DEPTH_10, VX_BIT_DEPTH_12, 2, VX_BIT_DEPTH_10, Frames::RestartLive};
    if (prop == Prop::HotPixelCorrection) return PropRange{.standard = 1, .frames = Frames::Stop};
    // An empty result means that this camera doesn't have the setting.
    return {};
}

uint32_t AptinaSensor::ReadTemperature()
{
    // The wait gives the measurement time to finish. The result is raw; the command for the
    // temperature converts it, so that 393 becomes (393 - 331.92) / 1.2261, about 49.8.
    constexpr Register measure[] = {{at::thermometer, 0x21}, {at::thermometer, 0x11}}; // clear, start
    chip->Write(measure);
    oslib::Sleep(2);
    return chip->Read(at::temperature);
}

void AptinaSensor::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    if (group != Group::Feature) return Sensor::Command(group, number, record);
    static constexpr CommandOf<AptinaSensor &> features[] = {
        Row(VX_FEATURE_GET_TEMPERATURE,
            [](AptinaSensor &s) { return (s.ReadTemperature() - 331.92) / 1.2261; }),
        Row(VX_FEATURE_GET_RAW_TEMPERATURE, [](AptinaSensor &s) { return s.ReadTemperature(); }),
    };
    RunCommand(features, {.null = error::nullPointer}, *this, number, record);
}

uint32_t AptinaSensor::ReadChipRegister(uint32_t address)
{
    CheckNumber(address);
    // Goes past the cache, so tools see what the chip holds at this moment.
    if (address < firstOwn) return wiring.Read(board.Driver(), address);
    return address == colorsByBoard  ? state.colorsByBoard
           : address == lineMargin   ? state.lineMargin
           : address == clockOptions ? state.clockOptions
                                     : 0;
}

void AptinaSensor::WriteChipRegister(uint32_t address, uint32_t value)
{
    CheckNumber(address);
    // Only the lower 16 bits count: 0x12345 is written as 0x2345.
    const auto word = static_cast<uint16_t>(value);
    // Written past the cache, so that the value stays until the setting that owns the register changes.
    if (address < firstOwn) return wiring.Write(board.Driver(), address, word);
    switch (address) {
    case colorsByBoard:
        return Adjust(state.colorsByBoard, word != 0);
    case lineMargin:
        return Change(state.lineMargin, word);
    case clockOptions:
        // Other options may change lanes or rate, so the emptied clock makes ChangeClock take the
        // chip through a full restart.
        return Reprogram([&] { state.clockOptions = word & 7, clocked = {}; });
    case restartLink:
        if (mipi || !IsRunning()) return;
        // If the restart fails halfway, the undo step powers the link up again, so that it isn't
        // left off under a running stream.
        return ChangeOrUndo([this] { link.PowerDown(), link.PowerUp(); }, [this] { link.PowerUp(); });
    case restartStream:
        // Makes Write pass through ChangeClock and Start begin a new stream, though the clock is
        // the same.
        return Reprogram([this] { streaming = false; });
    case restartChip:
        // An empty clock matches none on offer, so ChangeClock switches the chip off and on and
        // sets it up anew.
        return Reprogram([this] { clocked = {}; });
    case mirroredLines:
        // Isn't kept in the state: the next change that stops the frames tells the board the
        // sensor's own mirroring again.
        return TellBoardOfLines(word & 1);
    }
}

} // namespace sensor
