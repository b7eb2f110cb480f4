// The board takes the noise of the columns away, by an entry for each that the library makes from a table.
#pragma once
#include "device/onboard/noisecolumns.h"
#include "device/onboard/noisetables.h"
#include "devicedriver/abilityrecords.h"
#include <array>

namespace noise {

using Entries = std::vector<devicedriver::NoiseCommand::Entry>;

// Those of the factory's second table; on USB, without that, of its first. Fails with notCalibrated.
Entries FactoryEntries(CDriver &driver, bool usb);

// The two clocks, in MHz, at which a measured table has each column. Below the first, 32 entries serve all.
struct KeptClocks {
    uint32_t low, high;
};
struct WorkingPoint {
    uint32_t mhz;
    size_t pass; // of a calibration, for this clock
    bool last;   // the chip runs as in the last pass
};
std::vector<std::byte> Pack(std::span<const uint32_t> clocks, std::span<const Columns> passes,
                            KeptClocks kept);
std::vector<std::byte> ReadMeasured(CDriver &driver); // empty: there is none, or it is disabled
// For these columns of the sensor.
Entries EntriesOf(std::span<const std::byte> table, KeptClocks kept, WorkingPoint point,
                  std::span<const int> columns);

class Correction {
public:
    explicit Correction(CDriver &driver) : driver(driver) {}

    // Both send only what the board doesn't have already.
    void SwitchOn(const Entries &entries);
    void SwitchOff();
    void Forget(); // the board may have lost what it had
    bool IsOn();   // as the board tells

private:
    void Switch(bool next);

    CDriver &driver;
    std::optional<Entries> uploaded;
    std::optional<bool> on;
};

} // namespace noise
