// The board corrects the noise of the columns. It wants an entry for each, which is made from a table.
#pragma once
#include "device/onboard/noisecolumns.h"
#include "device/onboard/noisetables.h"
#include "devicedriver/abilityrecords.h"
#include <array>

namespace noise {

using Entries = std::vector<devicedriver::NoiseCommand::Entry>;

// The entries of the factory's second table, or, on USB cameras that lack it, of its first. Fails with
// notCalibrated if there is none.
Entries FactoryEntries(CDriver &driver, bool usb);

// The clocks, in MHz, at which a measured table holds all columns. Below "low", 32 entries serve for all.
struct KeptClocks {
    uint32_t low, high;
};
struct WorkingPoint {
    uint32_t mhz;
    size_t pass; // number of the calibration's pass for this clock
    bool last;   // the chip runs as in the calibration's last pass
};
std::vector<std::byte> Pack(std::span<const uint32_t> clocks, std::span<const Columns> passes,
                            KeptClocks kept);
std::vector<std::byte> ReadMeasured(CDriver &driver); // empty: there is none, or it is disabled
// The entries of these columns of the sensor, at a working point.
Entries EntriesOf(std::span<const std::byte> table, KeptClocks kept, WorkingPoint point,
                  std::span<const int> columns);

class Correction {
public:
    explicit Correction(CDriver &driver) : driver(driver) {}

    // SwitchOn and SwitchOff send only what the board doesn't have already.
    void SwitchOn(const Entries &entries);
    void SwitchOff();
    void Forget(); // the board may have lost what it had
    bool IsOn();   // as the board reports

private:
    void Switch(bool next);

    CDriver &driver;
    std::optional<Entries> uploaded;
    std::optional<bool> on;
};

} // namespace noise
