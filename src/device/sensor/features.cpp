// Device features that don't depend on the chip: those of the board, and the answers that need the whole
// sensor layer. Every other number goes to the sensor.
#include "device/sensor/aoilist.h"
#include "device/sensor/base.h"
#include <algorithm>
#include <array>
#include <cstring>

using namespace sensor;

namespace {

template <class Value> Value &As(std::span<std::byte> record)
{
    Require(record.size() == sizeof(Value));
    return *reinterpret_cast<Value *>(record.data());
}

// Features of the board that keep a record; what it is good for is the board's matter.
enum : uint32_t { triple = 0x40000, i2cCommand = 0x100000, word = 0x800000 };

using Triple = std::array<int32_t, 3>; // 1, 0 to 3, 0 or 1; the latter two may be -1: not given
struct I2cCommand {
    uint8_t bytes[22]; // the third: the device's address, shifted left by one
};

enum Number : uint32_t {
    Supported = 1,
    SetShutter = 6,
    GetShutter = 7,
    SetPartialReadout = 24,
    GetTriple = 53,
    SetTriple = 54,
    SupportedPartialReadout = 85,
    HasMemory = 90, // of the camera, for images
    SetMemory = 91,
    GetMemory = 92,
    HasI2cCommand = 97,
    GetI2cCommand = 98,
    SetI2cCommand = 99,
    StandardMemory = 102,
    GetWord = 107,
    StandardWord = 108,
    SetWord = 109,
};

uint32_t SupportedByBoard(const Board &board)
{
    const BoardFacts &facts = board.Facts();
    Packet question(0xAB);
    constexpr uint8_t firmwareBit = 4;
    const bool byFirmware = CodeOf([&] { board.Driver().Ask(question, 14, 14); }) == error::none &&
                            (question.Get(6) & firmwareBit);
    return (facts.IsUsb3() || facts.Kind().newerNetwork ? 0x2000000u : 0) |
           (facts.Has(triple) ? 0x10000u : 0) | (byFirmware ? 0x4000000u : 0);
}

} // namespace

void CSensorBase::WriteBoardFeature(uint32_t feature, std::span<const std::byte> payload)
{
    chip->Edit([&](Setup &next) { next.boardFeatures[feature].assign(payload.begin(), payload.end()); },
               Frames::GoOn);
}

// Those that keep a record in the board. False for any other.
bool CSensorBase::BoardFeature(uint32_t number, std::span<std::byte> record)
{
    const BoardFacts &facts = owner.Facts();
    const auto kept = [&]<class Value>(uint32_t feature, Value &value) {
        const auto found = wanted.boardFeatures.find(feature);
        value = {};
        if (found != wanted.boardFeatures.end()) std::memcpy(&value, found->second.data(), sizeof value);
    };
    switch (number) {
    case GetTriple:
    case SetTriple: {
        Triple &value = As<Triple>(record);
        Require(facts.Has(triple), error::notSupported);
        if (number == GetTriple) {
            kept(triple, value);
            value[0] = value[0] != 0;
            return true;
        }
        const auto [enable, a, b] = value;
        Require(enable == 1 && a >= -1 && a <= 3 && b >= -1 && b <= 1);
        const Triple payload{4 | (b >= 0) << 1 | (a >= 0), a, b};
        WriteBoardFeature(triple, std::as_bytes(std::span(payload)));
        return true;
    }

    case GetWord:
    case StandardWord:
    case SetWord: {
        uint32_t &value = As<uint32_t>(record);
        Require(facts.Has(word), error::notSupported);
        if (number == GetWord)
            kept(word, value);
        else if (number == SetWord)
            WriteBoardFeature(word, record);
        else
            value = 0;
        return true;
    }

    case HasI2cCommand:
        As<uint32_t>(record) |= facts.IsUsb3();
        return true;
    case GetI2cCommand:
    case SetI2cCommand: {
        I2cCommand &command = As<I2cCommand>(record);
        Require(facts.IsUsb3(), error::notSupported);
        if (number == GetI2cCommand) {
            kept(i2cCommand, command);
            return true;
        }
        Require(!IsOwnI2cAddress(command.bytes[2] >> 1));
        I2cCommand sent = command;
        std::fill(sent.bytes + 7, sent.bytes + 18, uint8_t(0));
        WriteBoardFeature(i2cCommand, std::as_bytes(std::span(&sent, 1)));
        return true;
    }
    }
    return false;
}

// Partial readout takes the sensor's whole timing for itself.
bool CSensorBase::AllowsPartialReadout() const
{
    const AoiList *list = chip->GetAoiList();
    return wanted.binning == ModeWord{} && wanted.subsampling == ModeWord{} && Get(Prop::LongExposure) == 0 &&
           !(list && list->IsActive()) && owner.TakesPlainTriggers();
}

void CSensorBase::DeviceFeature(uint32_t number, std::span<std::byte> record)
{
    if (BoardFeature(number, record)) return;
    switch (number) {
    case Supported:
        chip->Command(Group::Feature, number, record);
        As<uint32_t>(record) |= SupportedByBoard(owner);
        return;

    case GetShutter: {
        enum : uint32_t { rolling = 1, global = 2, switchedToGlobal = 64 };
        As<uint32_t>(record) = Get(Prop::GlobalShutter) != 0 ? switchedToGlobal
                               : chip->Row().globalShutter   ? global
                                                             : rolling;
        return;
    }
    case SetShutter: {
        const uint32_t kind = As<uint32_t>(record);
        Require(chip->Has(Prop::GlobalShutter) && (kind == 1 || kind == 64), error::notSupported);
        return Set(Prop::GlobalShutter, kind == 64);
    }

    case SetPartialReadout:
        if (As<uint32_t>(record) != 0) {
            Require(AllowsPartialReadout(), error::notSupported);
            Require(!owner.IsCapturing(), error::captureRunning);
        }
        break;
    case SupportedPartialReadout:
        if (AllowsPartialReadout()) break;
        As<uint32_t>(record) = 0;
        return;

    case HasMemory:
    case GetMemory:
    case StandardMemory:
        As<uint32_t>(record) = 0;
        return;
    case SetMemory:
        Fail(error::notSupported);
    }

    constexpr uint32_t reprogram[] = {24, 28, 44, 59, 63, 70}; // depth, clocks and lines of the sensor
    std::optional<Owner::LivePause> still;
    if (std::ranges::count(reprogram, number)) still.emplace(owner);
    chip->Command(Group::Feature, number, record);
}
