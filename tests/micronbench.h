// The sensor layer alone, on a simulated camera with one of the older Micron sensors.
#pragma once
#include "sensorbench.h"

namespace micronbench {

using namespace sensor;
using namespace devicedriver;

using Words = std::vector<uint32_t>;

// Notes which registers are written and which commands are sent, and spoils what is read from a register.
struct Listener final : DriverBetween {
    using DriverBetween::DriverBetween;
    // Packets are noted before the call goes on, so a command that fails is listed too. Registers
    // are looked at afterwards, because a block that was read holds its data only then. Spoiling
    // flips the lowest bit of the last byte and leaves the status as it was.
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        if (static_cast<Request>(code) == Request::VendorCommand)
            commands.push_back(reinterpret_cast<PacketRecord *>(buffer.data())->packet);
        const Status status = DriverBetween::IoControl(code, buffer);
        if (static_cast<Request>(code) != Request::SensorRegisters) return status;
        RegisterBlock &block = *reinterpret_cast<RegisterBlock *>(buffer.data());
        if (block.operation == operation::write)
            written.push_back(block.address);
        else if (block.address == spoiled)
            block.data[block.length - 1] ^= 1;
        return status;
    }
    Words written;
    std::vector<Packet> commands;
    // Register 0x0000 can be spoiled too, so -1 and not 0 stands for none.
    int spoiled = -1; // register
};

// Keeps the values of the last call of each kind instead of passing them on to Camera; logic stays
// empty until the first write.
struct Watcher : Camera {
    using Camera::Camera;
    void SetTriggerTimes(const TriggerTimes &next) override { times = next; }
    void WriteLogic(uint32_t area, uint32_t address, uint32_t value) override
    {
        logic = {area, address, value};
    }
    TriggerTimes times;
    Words logic;
};

struct Bench : SensorBench<Watcher, Listener> {
    Bench(uint16_t id, const BoardFacts &facts, std::string_view factoryRecord = {})
        : SensorBench(id, facts), base(OpenWith(factoryRecord))
    {
    }
    explicit Bench(uint16_t id, uint8_t board = 0x40) : Bench(id, BoardFacts{.type = board}) {}

    // The list is a copy whose addresses are overwritten in place, so the values come back in the
    // order asked for.
    Words Read(Words addresses)
    {
        const std::string_view name = base.Chip().GetModel().type.name;
        const bool bytes = name.starts_with("MT9J001");
        const uint8_t bus = name.starts_with("MT9P001") ? 0x48 : name == "MT9V403" ? 0x5C : 0x5D;
        const Wiring wiring{Wiring::Transport::I2c, bytes ? I2cBus(0x10, 2, 1) : I2cBus(bus, 1, 2)};
        for (uint32_t &at : addresses) at = wiring.Read(driver, uint16_t(at), bytes ? 2 : 1);
        return addresses;
    }
    // Clearing first leaves out the writes made by opening and by earlier settings.
    Words Written(const auto &change)
    {
        between.written.clear();
        change();
        return between.written;
    }

    CSensorBase &base;

private:
    // Runs while base is being initialised, so it can use only what SensorBench has set up. A
    // record must be in memory before the sensor is opened; an empty one leaves the memory alone.
    CSensorBase &OpenWith(std::string_view record)
    {
        if (!record.empty())
            driver.WriteMemory(memoryMap.micronCalibration, std::as_bytes(std::span(record)));
        return Open();
    }
};

} // namespace micronbench
