// The multi-I/O board: its two chips and its firmware keep what is written. No frame ever comes.
#include "chips/multiio.h"
#include "devicedriver/simulation/chip.h"
#include <map>

namespace simulation {
namespace {

using namespace chips::multiio;

class MultiIoBoard final : public Chip {
public:
    void Reset() override {}
    Readout GetReadout() const override { return {.awake = false, .columns = {}, .rows = {}}; }

    bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) override
    {
        if (!IsChip(bus)) return false;
        for (size_t i = 0; i < data.size(); i++) Register(bus, address, i) = data[i];
        return true;
    }
    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        if (!IsChip(bus)) return false;
        for (size_t i = 0; i < data.size(); i++) data[i] = Register(bus, address, i);
        return true;
    }

    // Each odd operation reads what the one before it writes. The first four name a port.
    void Operate(uint8_t operation, std::span<uint8_t> data) override
    {
        if (data.empty() || data.size() > Record().size()) return;
        const bool ofPort = operation < 4;
        Record &record = kept[{operation / 2, ofPort ? data[0] : 0}];
        if (operation % 2)
            std::copy_n(record.begin(), data.size(), data.begin());
        else if (!ofPort)
            std::ranges::copy(data, record.begin());
        else if (data.size() == 3) // port, mask, bits
            record[0] = static_cast<uint8_t>((record[0] & ~data[1]) | data[2]);
        else
            record[0] = data.back();
    }

private:
    using Record = std::array<uint8_t, 15>;
    static bool IsChip(uint8_t bus) { return bus == expanderAddress || bus == potentiometerAddress; }

    // A transfer stays within a pair of the expander's registers.
    uint8_t &Register(uint8_t bus, uint16_t first, size_t index)
    {
        return registers[{bus, bus == expanderAddress ? first ^ index % 2 : first + index}];
    }

    std::map<std::pair<uint8_t, size_t>, uint8_t> registers;
    std::map<std::pair<int, int>, Record> kept;
};

std::unique_ptr<Chip> Make(const Model &, bool) { return std::make_unique<MultiIoBoard>(); }

constexpr Model models[] = {
    {.type = formats::multiIoBoard, .red = 1, .blue = 1, .make = Make, .abilities = 0}};

} // namespace

std::span<const Model> MultiIoModels() { return models; }

} // namespace simulation
