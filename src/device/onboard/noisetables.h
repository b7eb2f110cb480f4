// Each column of some sensors has a gain and an offset of its own. Their cameras keep tables of these in
// their memory: from the factory, or measured by a calibration.
#pragma once
#include "devicedriver/cdriver.h"
#include <optional>
#include <vector>

namespace noise {

enum class Table { FirstOfFactory, SecondOfFactory, Measured };

// Flags of a table.
inline constexpr uint8_t forced = 0x01;   // only a forced calibration replaces it
inline constexpr uint8_t disabled = 0x80; // it is not to be used

std::optional<uint8_t> FlagsOf(CDriver &driver, Table table); // nothing: there is none
// Fails with notCalibrated without one, and if it has more bytes than these.
std::vector<std::byte> Read(CDriver &driver, Table table, size_t most);
// After a failure there is none.
void Write(CDriver &driver, Table table, std::span<const std::byte> data, uint8_t flags = 0);
void Clear(CDriver &driver, Table table);   // another one in its place stays
void SetDisabled(CDriver &driver, bool on); // of the measured one

// VX_FEATURE_READ_NOISE_TABLE, _WRITE_ and _CLEAR_, of the factory's tables. False: it is another number.
bool RunTableCommand(CDriver &driver, uint32_t number, std::span<std::byte> record);

} // namespace noise
