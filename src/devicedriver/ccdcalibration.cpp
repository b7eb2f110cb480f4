/*
 * Converts the register values of a CCD, one for each field and clock, between their forms. They
 * come from a stored block, a text file or the table of typical steps, and each of these ways
 * enters them through Set. ToBlock writes what FromBlock reads: a header, records for runs of
 * clocks, zeros up to a multiple of four bytes, and a CRC-32 of all before it.
 */
#include "devicedriver/ccdcalibration.h"
#include "core/bytes.h"
#include "core/errors.h"
#include "core/settings.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <sstream>
#include <zlib.h>

namespace devicedriver {
namespace {

#pragma pack(push, 1)
// Copied byte for byte to and from the block, so the order and the packing of the members are the
// format.
struct Header {
    char tag[3] = {'T', 'C', '3'};
    uint8_t version = 0;
    char date[3][2] = {};  // year, month, day: digits, the units first
    uint8_t time[6] = {};  // second, minute, hour
    uint16_t length = 0;   // of the whole block, with the checksum at its end
    uint8_t first[5] = {}; // the lowest clock stands in bytes 1 and 3
    uint8_t unused = 0, records = 0;
    uint8_t calibrated[16] = {};
};
// The values for the clocks from first to last. Behind this header stands one value for all of them, or a
// list with a value for each.
struct RecordHeader {
    enum : uint8_t { constant, list };
    uint8_t kind, first, last;
    uint32_t id;
};
#pragma pack(pop)
static_assert(sizeof(Header) == 41 && sizeof(RecordHeader) == 7);

using Bytes = std::span<const std::byte>;

// Cuts a record off the front of the rest, so calls must follow the order of the block. The copy
// is needed because records may stand at odd addresses.
template <class Record> Record Take(Bytes &rest)
{
    Record record;
    Require(rest.size() >= sizeof record, error::unspecified);
    std::memcpy(&record, rest.data(), sizeof record);
    rest = rest.subspan(sizeof record);
    return record;
}

void Append(std::vector<std::byte> &block, const auto &record)
{
    for (const std::byte byte : BytesOf(record)) block.push_back(byte);
}

uint32_t ChecksumOf(Bytes bytes)
{
    return static_cast<uint32_t>(crc32_z(0, reinterpret_cast<const Bytef *>(bytes.data()), bytes.size()));
}

// Uses local time. The date becomes characters, so the year 2024 (tm_year 124) is stored as '4',
// '2'; the time stays in plain numbers.
void Stamp(Header &header, std::time_t time)
{
    std::tm local{};
    localtime_r(&time, &local);
    for (size_t i = 0; const int part : {local.tm_year % 100, local.tm_mon + 1, local.tm_mday}) {
        header.date[i][0] = static_cast<char>('0' + part % 10);
        header.date[i++][1] = static_cast<char>('0' + part / 10);
    }
    for (size_t i = 0; const int part : {local.tm_sec, local.tm_min, local.tm_hour})
        header.time[i++] = static_cast<uint8_t>(part);
}

// A register field has this value from this clock on, up to the next step.
struct Step {
    uint8_t clock, value;
};
// clang-format off
constexpr struct {
    // Rows with fewer than 11 steps end in zeros. Their clock 0 matches none of the rising clocks
    // that Typical looks for, so the last real value holds.
    uint32_t id;
    Step steps[11];
} typical[] = {
    // Where the two samples of a pixel are taken.
    {0x05008036, {{10, 50}, {15, 53}, {20, 56}, {25, 59}, {30, 3}, {35, 1}, {40, 4}, {50, 8}, {55, 12}, {60, 4},
                  {65, 16}}},
    {0x0B068036, {{10, 24}, {15, 27}, {20, 29}, {25, 31}, {35, 36}, {40, 32}, {45, 36}, {50, 40}, {55, 43},
                  {60, 45}, {65, 43}}},
    // How hard H1 to H4, HL and the reset gate are driven.
    {0x02008035, {{10, 3}, {40, 4}, {55, 5}, {65, 6}}},
    {0x06048035, {{10, 3}, {50, 4}, {60, 5}}},
    {0x0A088035, {{10, 0}}},
    {0x0E0C8035, {{10, 1}, {15, 2}, {25, 3}, {45, 4}, {55, 5}}},
    {0x12108035, {{10, 2}, {25, 3}, {50, 4}, {60, 5}, {65, 6}}},
    {0x16148035, {{10, 1}, {40, 2}, {65, 3}}},
    // Where the reset gate closes.
    {0x0D088033, {{10, 8}, {20, 10}, {25, 12}, {30, 14}, {35, 16}, {55, 17}, {60, 18}, {65, 16}}},
};
// clang-format on

} // namespace

// Adds the field at its first value; a later value for the same clock replaces the earlier one.
void CcdCalibration::Set(uint32_t id, uint32_t clock, uint8_t value)
{
    const auto found = std::ranges::find(fields, id, &Field::id);
    (found != fields.end() ? *found : fields.emplace_back(Field{id, {}})).values[clock] = value;
}

// Also true if there are no fields at all.
bool CcdCalibration::HasValuesFor(uint32_t clock) const
{
    return std::ranges::all_of(fields, [=](const Field &field) { return field.values.contains(clock); });
}

CcdCalibration CcdCalibration::Typical(uint32_t last)
{
    CcdCalibration made{.last = last};
    for (const auto &[id, steps] : typical) {
        const Step *step = steps;
        for (uint32_t clock = made.first; clock <= last; clock++) {
            // Moves on by one step at most for each clock: in the first row clock 14 still has 50,
            // and 15 gets 53. The first test keeps a full row from being read past its end.
            if (step + 1 != std::end(steps) && step[1].clock == clock) step++;
            made.Set(id, clock, step->value);
        }
    }
    return made;
}

CcdCalibration CcdCalibration::FromBlock(Bytes block, uint32_t highest)
{
    Bytes rest = block;
    const auto header = Take<Header>(rest);
    Require(std::ranges::equal(header.tag, Header().tag), error::notCalibrated);
    // Must come before the subtraction below, which needs room for header and checksum. Bytes
    // behind the stated length are ignored.
    Require(header.length >= sizeof header + sizeof(uint32_t) && header.length <= block.size(),
            error::unspecified);
    const Bytes content = block.first(header.length - sizeof(uint32_t));
    Bytes end = block.subspan(content.size());
    Require(Take<uint32_t>(end) == ChecksumOf(content), error::checksum);

    CcdCalibration read{.version = header.version, .first = header.first[1]};
    for (uint32_t clock = read.first; clock <= std::min(highest, maxClock - 1); clock++)
        if (header.calibrated[clock / 8] >> clock % 8 & 1) read.calibrated.set(read.last = clock);
    Require(read.calibrated.any() && read.last >= minClock, error::unspecified);

    // Ends before the checksum, so that no record can take its bytes for values.
    rest = content.subspan(sizeof header);
    for (int i = 0; i < header.records; i++) {
        const auto record = Take<RecordHeader>(rest);
        Require(record.kind <= RecordHeader::list && record.first <= record.last, error::unspecified);
        uint8_t value = 0;
        // The counter is wider than the record's bytes, so a last clock of 255 still ends the
        // loop.
        for (uint32_t clock = record.first; clock <= record.last; clock++) {
            // A constant takes one byte at its first clock and keeps it; a list from 20 to 22
            // takes three.
            if (record.kind == RecordHeader::list || clock == record.first) value = Take<uint8_t>(rest);
            read.Set(record.id, clock, value);
        }
    }
    return read;
}

// Fails unless every field has a value for every clock from first to last, as records can't leave
// gaps.
std::vector<std::byte> CcdCalibration::ToBlock() const
{
    constexpr size_t minRun = 10; // of equal values, for a record of their own
    Header header{.version = version};
    Stamp(header, time);
    header.first[1] = header.first[3] = static_cast<uint8_t>(first);
    for (uint32_t clock = 0; clock <= std::min(last, maxClock - 1); clock++)
        header.calibrated[clock / 8] |= static_cast<uint8_t>(calibrated[clock] << clock % 8);

    // Only keeps the place of the header, whose record count and length are known after the
    // records are written.
    std::vector<std::byte> block(sizeof header);
    for (uint32_t clock = first; clock <= last; clock++) Require(HasValuesFor(clock), error::unspecified);
    for (const auto &[id, values] : fields)
        for (uint32_t from = first; from <= last; header.records++) {
            uint32_t run = 1;
            while (from + run <= last && values.at(from + run) == values.at(from)) run++;
            // A run of 10 or more equal values becomes a constant. A shorter one starts a list
            // that takes all remaining clocks, even if a long run follows. With 3 from clock 10, 4
            // from 40, 5 from 55 and 6 at 65, the last, there are constants for 10-39, 40-54 and
            // 55-64, then a list of one value.
            const bool constant = run >= minRun;
            const uint32_t to = constant ? from + run - 1 : last;
            Append(block, RecordHeader{constant ? RecordHeader::constant : RecordHeader::list,
                                       static_cast<uint8_t>(from), static_cast<uint8_t>(to), id});
            // For a constant this starts at its last clock, and so writes a single value.
            for (uint32_t clock = constant ? to : from; clock <= to; clock++) Append(block, values.at(clock));
            from = to + 1;
        }

    // Rounds up with zeros: 49 bytes become 52, and with the checksum the length is 56.
    block.resize((block.size() + 3) / 4 * 4);
    Require(block.size() + sizeof(uint32_t) <= maxBytes, error::unspecified);
    header.length = static_cast<uint16_t>(block.size() + sizeof(uint32_t));
    // Has to precede the checksum, which covers the header too.
    std::memcpy(block.data(), &header, sizeof header);
    Append(block, ChecksumOf(block));
    return block;
}

// Checks the range of clocks but not that each section has the same fields; a gap shows only when
// ToBlock refuses it.
CcdCalibration CcdCalibration::FromFile(const std::filesystem::path &path)
{
    // A section has a "reg" line for each field, so repeated keys must all be kept.
    const settings::Ini ini(path, settings::Ini::Repeated::All);
    const auto number = [&](const char *key) { return ini.GetDword("header", key).value_or(0); };
    // A missing number counts as 0.
    CcdCalibration read{static_cast<uint8_t>(number("version")), number("local_time"), number("pclk_min"),
                        number("pclk_max")};
    Require(read.first >= minClock && read.first <= read.last && read.last <= maxClock);
    for (uint32_t clock = read.first; clock <= read.last; clock++) {
        const std::string section = "clk_" + std::to_string(clock);
        // Only the lowest bit counts. Values are read for clocks that aren't calibrated, too.
        read.calibrated[clock] = ini.GetDword(section.c_str(), "calibrated").value_or(0) & 1;
        for (const std::string &line : ini.GetAll(section.c_str(), "reg")) {
            std::istringstream text(line);
            std::vector<long long> numbers; // id and value
            for (std::string piece; std::getline(text, piece, ',');)
                if (!piece.empty()) numbers.push_back(std::strtoll(piece.c_str(), nullptr, 10));
            // A line with fewer than two numbers is skipped, while a value outside 0 to 255 makes
            // the whole file fail. Numbers after the second are ignored.
            if (numbers.size() < 2) continue;
            Require(numbers[1] >= 0 && numbers[1] <= UINT8_MAX);
            read.Set(static_cast<uint32_t>(numbers[0]), clock, static_cast<uint8_t>(numbers[1]));
        }
    }
    return read;
}

} // namespace devicedriver
