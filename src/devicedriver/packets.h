// What a camera's firmware is told and asked: packets of 64 bytes.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace devicedriver {

// A packet begins with '@' and the number of its command. The reply overwrites it.
class Packet {
public:
    static constexpr uint8_t mark = 0x40;
    enum Command : uint8_t {
        ExchangeSpiByte = 0x03,
        SwitchReset = 0x06, // on, then off
        SwitchSupplies = 0x07,
        ForceTrigger = 0x0A,
        GetLevels = 0x0E, // of the I/O lines and the LED
        SetLevels = 0x0F,
        CountTriggers = 0x10,
        ResetTriggers = 0x11, // sets the count of triggers to 0
        AccessConfiguration = 0x14,
        OperateMultiIo = 0x17,
        OperateAd9895 = 0x1C, // ad9895records.h
        GetFlashOutput = 0x22,
        GetDirections = 0x2E, // of the I/O lines, or what each can be used for
        SetDirections = 0x2F,
        SetDebounce = 0x33,
        Pwm = 0x34, // as a command it sets the pulse generator, as a question it returns how that is set
        SetPixelClock = 0xA2,
        TellTiming = 0xA3, // the sensor has a new timing
        SwitchMulticast = 0xA7,
        RepeatStart = 0xA8, // switches repeated starts on the I2C bus of an e2v sensor
        SetMipiTiming = 0xA9,
        GetFirmwareStatus = 0xAA,
        GetFirmwareFlags = 0xAB,
        GetBandwidth = 0xAD,
    };

    // Packets for levels and directions name a group of signals in byte 2, and a mask of its signals in
    // byte 3.
    enum Group : uint8_t {
        TriggerAndFlash = 0, // the fixed lines; and bit 7 for an LED, which an answer shows in bit 31
        ExtraInputs = 3,
        LedStates = 5,
        Lines = 8, // the I/O lines
        LedToggle = 16,
        Uses = 24, // only GetDirections: the lines that can carry each signal
    };

    // What a SetPixelClock does. Only SetRate and StartClock come with a rate for the sensor.
    enum ClockOption : uint8_t {
        SetRate = 0,
        HaltClock = 2,
        ResumeClock = 3,
        StartClock = 4, // of a CMOSIS sensor, which gets its power with it
        LinkGoesDown = 5,
        LinkIsUp = 6,
        StopClock = 7, // of a CMOSIS sensor
    };

    explicit Packet(Command command) : bytes{mark, command} {}
    Command GetCommand() const { return static_cast<Command>(bytes[1]); }
    template <class Value> Packet &Put(size_t offset, Value value)
    {
        std::memcpy(bytes + offset, &value, sizeof value);
        return *this;
    }
    template <class Value = uint8_t> Value Get(size_t offset) const
    {
        Value value;
        std::memcpy(&value, bytes + offset, sizeof value);
        return value;
    }

private:
    uint8_t bytes[64];
};

#pragma pack(push, 1)

struct PacketRecord {
    uint32_t length, replyLength, mode;
    Packet packet;
};
static_assert(sizeof(PacketRecord) == 76);

#pragma pack(pop)

} // namespace devicedriver
