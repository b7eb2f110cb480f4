// How the library speaks to the two modules that take stills. Both have registers, commands that may report
// their completion, and states. There is only one exchange at a time, as calls and tasks hold the handle's
// lock.
#pragma once
#include "chips/stills.h"
#include "devicedriver/cdriver.h"
#include "devicedriver/registerrecords.h"
#include <optional>
#include <vector>

namespace sensor::stills {

using namespace chips::stills;

class Link {
public:
    explicit Link(CDriver &driver) : driver(driver) {}
    virtual ~Link() = default;

    virtual void Write(uint16_t address, int value) = 0; // the low byte of the value
    // Waits for the report `completion`; 0: for none.
    virtual void Command(uint8_t code, int parameter, uint8_t completion = 0) = 0;
    std::vector<uint8_t> Read(uint16_t address, size_t count);
    uint8_t Read(uint16_t address) { return Read(address, 1)[0]; }
    int ReadWord(uint16_t address);

protected:
    // The first byte of the answer means nothing.
    virtual void Ask(uint16_t address, std::span<uint8_t> answer) = 0;
    CDriver &driver;
};

// The link to the MCB1172: the camera's firmware passes records on to it, and waits for the completion of
// commands.
class RecordLink final : public Link {
public:
    using Link::Link;
    using Entry = devicedriver::RelayEntry;
    static Entry Put(uint8_t address, int value) { return {Entry::write, 0, address, uint8_t(value)}; }
    static Entry Give(int code, int parameter)
    {
        return {Entry::command, 0, uint8_t(parameter), uint8_t(code)};
    }
    static Entry Await(uint8_t completion) { return {Entry::completion, 0, completion, 0}; }
    static Entry Reach(int state);

    void Send(std::vector<Entry> entries);
    void Write(uint16_t address, int value) override { Send({Put(uint8_t(address), value)}); }
    void Command(uint8_t code, int parameter, uint8_t completion = 0) override;

private:
    void Ask(uint16_t address, std::span<uint8_t> answer) override;
};

// The link to the FCB-MA130: packets on the I2C bus. The module puts its reports into a queue, which the
// library polls.
class PacketLink final : public Link {
public:
    using Link::Link;
    void Write(uint16_t address, int value) override;
    void WriteWord(uint16_t address, int value);
    void Command(uint8_t code, int parameter, uint8_t completion = 0) override;
    void Enter(int code, int parameter, int state, uint32_t longest); // waits for the state; ms

    void AwaitBoot();
    // Waits for a report, and for one with this detail if that is given; returns the detail.
    uint8_t Await(uint8_t code, uint32_t longest, std::optional<int> detail = {});
    std::optional<uint8_t> SearchReport(); // the last report of a search; nothing: none since the last call

    // The area in which the module keeps settings, and the driver chip of the lens's motor.
    uint8_t ReadSetting(uint16_t address);
    void WriteSetting(uint16_t address, uint8_t value);
    uint8_t ReadMotor();

private:
    struct Report {
        uint8_t code, detail;
    };
    void Ask(uint16_t address, std::span<uint8_t> answer) override;
    void Send(std::initializer_list<int> packet);
    uint8_t AskUnlocked(std::initializer_list<int> packet);
    Report TakeReport(); // code 0: there is none

    std::optional<uint8_t> search;
    bool unanswered = false; // a failure came between a command and its report
};

} // namespace sensor::stills
