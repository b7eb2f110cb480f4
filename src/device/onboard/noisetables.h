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

std::optional<uint8_t> FlagsOf(CDriver &driver, Table table); // empty: there is no such table
// Fails with notCalibrated if there is no table, and with structureSize if it has more bytes than "max".
std::vector<std::byte> Read(CDriver &driver, Table table, size_t max);
// After a failure there is no table.
void Write(CDriver &driver, Table table, std::span<const std::byte> data, uint8_t flags = 0);
void Clear(CDriver &driver, Table table);   // leaves alone another table that lies in its place
void SetDisabled(CDriver &driver, bool on); // of the measured one

// Answers VX_FEATURE_READ_FPN_TABLE, VX_FEATURE_WRITE_FPN_TABLE and VX_FEATURE_CLEAR_FPN_TABLES, which are
// for the factory's tables. False: the number is none of them.
bool RunTableCommand(CDriver &driver, uint32_t number, std::span<std::byte> record);

} // namespace noise
