/*
 * Prepares gains and offsets for a sensor's columns and has the camera's board apply them. Entries
 * come from a factory table or from the measured one, which Pack lays out and EntriesOf reads for
 * a working point. Correction uploads them and switches the board, and remembers both to avoid
 * needless commands. An empty uploaded or on means that the board's state is unknown, so the next
 * call sends it again.
 */
#include "device/onboard/noisecorrection.h"
#include <algorithm>
#include <cmath>

using devicedriver::NoiseCommand;
using devicedriver::NoiseWord;

namespace noise {
namespace {

// The measured table, in words. It begins with a block for each pass, in which columns that lie 32 apart
// share a word. Then come all columns at the low clock, at the high one, and at that of the last pass.
constexpr size_t blockSize = 32, blocks = 33, maxColumns = 2592;
// In words, the parts begin at 0, 1056, 3648 and 6240, and the table ends at 8832. Pack and
// EntriesOf both depend on this layout.
constexpr size_t ofLow = blocks * blockSize, ofHigh = ofLow + maxColumns, ofLast = ofHigh + maxColumns,
                 words = ofLast + maxColumns;

NoiseWord WordAt(std::span<const std::byte> table, size_t index)
{
    NoiseWord word;
    // Copied, as the bytes needn't be aligned for a NoiseWord.
    std::memcpy(&word, &table[index * sizeof word], sizeof word);
    return word;
}

} // namespace

Entries FactoryEntries(CDriver &driver, bool usb)
{
    constexpr size_t columns = 2048;
    const bool first = usb && !FlagsOf(driver, Table::SecondOfFactory);
    const size_t size = first ? 5 : 4;
    const auto data = Read(driver, first ? Table::FirstOfFactory : Table::SecondOfFactory, columns * size);
    // An answer of the wrong length gives no entries instead of an error.
    Entries entries(data.size() == columns * size ? columns : 0);
    for (size_t i = 0; i < entries.size(); i++) std::memcpy(entries[i].data(), &data[i * size], size);
    return entries;
}

// ---- The measured table

// A clock without a pass of its own gets the columns of the nearest pass below.
std::vector<std::byte> Pack(std::span<const uint32_t> clocks, std::span<const Columns> passes,
                            KeptClocks kept)
{
    Require(!passes.empty() && passes.size() == clocks.size() && passes.size() <= blocks);
    // Fewer than 32 columns would leave nothing to divide by below, and more than 2592 would run
    // into the next part.
    for (const Columns &columns : passes)
        Require(columns.size() >= blockSize && columns.size() <= maxColumns);
    std::vector<NoiseWord> table(words);
    for (size_t i = 0; i < ofLow; i++) {
        // Blocks beyond the last pass repeat that pass.
        const Columns &columns = passes[std::min(i / blockSize, passes.size() - 1)];
        // Columns after the last full group of 32 are left out: of 2590 columns, 2560 count.
        const size_t count = columns.size() / blockSize;
        double gain = 0, offset = 0;
        for (size_t x = i % blockSize; x < count * blockSize; x += blockSize)
            gain += columns[x].gain, offset += columns[x].offset;
        table[i] = NoiseWord::Of(gain / double(count), offset / double(count));
    }
    for (auto [place, mhz] : {std::pair(ofLow, kept.low), {ofHigh, kept.high}, {ofLast, clocks.back()}}) {
        // The clocks have to ascend. With passes at 100, 200 and 300, a kept clock of 250 takes
        // the pass at 200; one below 100 takes the first pass.
        const auto reached = static_cast<size_t>(std::ranges::upper_bound(clocks, mhz) - clocks.begin());
        for (const auto &[gain, offset] : passes[reached ? reached - 1 : 0])
            table[place++] = NoiseWord::Of(gain, offset);
    }
    const auto bytes = std::as_bytes(std::span(table));
    return {bytes.begin(), bytes.end()};
}

std::vector<std::byte> ReadMeasured(CDriver &driver)
{
    // A table without flags counts as disabled.
    if (FlagsOf(driver, Table::Measured).value_or(disabled) & disabled) return {};
    std::vector<std::byte> table = Read(driver, Table::Measured, words * sizeof(NoiseWord));
    Require(table.size() == words * sizeof(NoiseWord), error::structureSize);
    return table;
}

Entries EntriesOf(std::span<const std::byte> table, KeptClocks kept, WorkingPoint point,
                  std::span<const int> columns)
{
    const bool shared = point.mhz < kept.low;
    Require(table.size() == words * sizeof(NoiseWord) && (!shared || point.pass < blocks));
    // With kept clocks of 100 and 300, a point at 150 gets a weight of 0.25. Above the high clock
    // the weight exceeds 1 and the line is extended. Unless it is the last pass, the two clocks
    // must differ.
    const double weight = point.last ? 1 : (double(point.mhz) - kept.low) / (kept.high - kept.low);
    Entries entries;
    for (const int column : columns) {
        const auto x = static_cast<size_t>(column);
        // A negative column has become a huge number and fails here, too.
        Require(x < maxColumns);
        // Below the low clock, column 70 of pass 3 reads word 3 * 32 + 6 = 102.
        NoiseWord word = WordAt(table, shared ? point.pass * blockSize + x % blockSize : ofLow + x);
        if (!shared) {
            // For the last pass the weight of 1 yields exactly its own word.
            const NoiseWord other = WordAt(table, (point.last ? ofLast : ofHigh) + x);
            word = NoiseWord::Of(std::lerp(word.Gain(), other.Gain(), weight),
                                 std::lerp(word.Offset(), other.Offset(), weight));
        }
        std::memcpy(entries.emplace_back().data(), &word, sizeof word);
    }
    return entries;
}

// ---- The board

void Correction::SwitchOn(const Entries &entries)
{
    if (uploaded != entries) {
        const auto send = [this](NoiseCommand command) {
            driver.WriteAbility(NoiseCommand::ability, command);
        };
        const auto upload = [&] {
            const SentOnce once; // the board might add an entry twice
            send({NoiseCommand::begin});
            for (const NoiseCommand::Entry &entry : entries) send({NoiseCommand::add, entry});
            send({NoiseCommand::end});
        };
        // Cleared first, so that after a failed upload the same entries aren't taken for present.
        // The second try starts again from begin, with the whole list.
        uploaded.reset();
        WithSecondTry(upload);
        uploaded = entries;
    }
    Switch(true);
}

void Correction::SwitchOff() { Switch(false); }

void Correction::Switch(bool next)
{
    // An empty state equals neither value, so the command is sent.
    if (on == next) return;
    // If the write fails, it is unknown whether the board has switched.
    on.reset();
    driver.WriteAbility(NoiseCommand::ability, NoiseCommand{next ? NoiseCommand::on : NoiseCommand::off});
    on = next;
}

void Correction::Forget()
{
    // The next SwitchOn then uploads even the same entries again.
    uploaded.reset();
    on.reset();
}

bool Correction::IsOn()
{
    // This asks the board and leaves the remembered state alone. The zeros mean off if no answer
    // is stored.
    std::array<uint32_t, 2> answer{};
    Attempt([&] { answer = driver.ReadAbility<decltype(answer)>(NoiseCommand::ability); });
    return answer[0] == 1;
}

} // namespace noise
