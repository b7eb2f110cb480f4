// The image sensors of the simulated cameras: register files that behave like the chip.
#pragma once
#include <cstdint>
#include <memory>
#include <span>

namespace simulation {

// What a chip makes of one frame, as its registers say when the frame begins.
struct Readout {
    double frameTime = 0, exposure = 0; // s
};

class Chip {
public:
    virtual ~Chip() = default;
    virtual void Reset() = 0;
    virtual void SetClock(uint16_t /*mhz*/) {}
    // Consecutive registers from an address on; false: nobody answers there.
    virtual bool Write(uint8_t bus, uint16_t address, std::span<const uint8_t> data) = 0;
    virtual bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) = 0;
    virtual Readout Look() const = 0;
};

// What is known of a sensor without asking it.
struct Model {
    uint16_t firstId, lastId; // odd ids above 12 are colour sensors
    const char *name;
    uint16_t width, height;
    std::unique_ptr<Chip> (*make)(bool color);
};
const Model *FindModel(uint16_t sensorId); // null: there is no simulation of it

} // namespace simulation
