/*
 * Turns ability records and I2C requests into reads and writes of named camera features. For an
 * ability, the table for its direction gives the exact payload size and the function to run, which
 * works on a copy of the payload's words; the copy then goes back to the caller whatever the
 * answer. An I2C request uses no table: its features and length are checked, the operation, data
 * and address are set, the command is run, and its status decides whether data is fetched.
 */
#include "devicedriver/talvo/featureblocks.h"
#include "devicedriver/boards.h"
#include <algorithm>
#include <array>

using namespace devicedriver;

namespace talvo {
namespace {

using namespace devicedriver::ability;

constexpr uint32_t abilities = 0; // the record that says which others there are
// Writing one of these succeeds and does nothing: the sensor's class sets the SDK's features itself.
constexpr uint32_t leftToSensor[] = {colorGains,      columnBinning, lineBinning, columnSubsampling,
                                     lineSubsampling, columnCrop,    lineCrop};

struct Block {
    // A reference, so a change here reaches the caller directly, unlike the words, which Run
    // copies in and out.
    AbilityHeader &header;
    // Ten words fit the longest row of the tables, the colour matrix as it is written; a longer
    // row needs a larger array, or the copy in Run would go past its end.
    std::array<uint32_t, 10> words;
};

constexpr const char *matrix = "ColorCorrectionMatrix", *ownMatrix = "Custom0",
                     *correction = "ColorCorrectionMode", *place = "ColorCorrectionMatrixValueSelector",
                     *coefficient = "ColorCorrectionMatrixValue", *divider = "TriggerDivider";

// Reports the board's abilities. The library uses none that is missing here.
void GetAbilities(Features &features, Block &block)
{
    block.header = {abilities, 1, 0};
    block.words = {};
    const auto add = [&](uint32_t bit, bool has) { block.words[0] |= has ? bit : 0; };
    TryTwice([&] {
        add(colorGains, features.Has("Gain"));
        add(columnBinning, features.Has("BinningHorizontal"));
        add(lineBinning, features.Has("BinningVertical"));
        // Whether a coefficient can be written may depend on the matrix that is selected.
        add(colorMatrix, features.Offers(matrix, ownMatrix) && features.CanWrite(matrix) &&
                             features.CanWrite(correction) && features.CanWrite(place) &&
                             features.Has(coefficient));
        // The trigger is selected before the divider is asked about, since the answer may depend
        // on the selection.
        add(prescalers, SelectFrameTrigger(features) && features.CanWrite(divider));
    });
}

// ---- The colour matrix: row by row, each coefficient in 256ths and 12 bits, with a sign

void ForEachCoefficient(Features &features, const auto &action)
{
    // Index 5 selects Gain12, row 1 and column 2. A place that Try can't select is skipped, and
    // its word stays as it was.
    for (size_t i = 0; i < 9; i++)
        if (features.Try(place, "Gain" + std::to_string(i / 3) + std::to_string(i % 3))) action(i);
}

// Only the camera's own matrix shows its coefficients.
void GetMatrix(Features &features, Block &block)
{
    if (!features.Has(matrix)) return;
    const auto before = features.Get<std::string>(matrix);
    const auto read = [&](size_t i) {
        // 1.5 becomes 384, or 0x180, and -0.5 becomes -128, or 0xF80 after the mask. The clamp
        // keeps the conversion to 32 bits defined for huge values.
        const double value = std::clamp(features.Get<double>(coefficient) * 256, -1e9, 1e9);
        block.words[i] = static_cast<uint32_t>(static_cast<int32_t>(value)) & 0xFFF;
    };
    if (before == ownMatrix) return ForEachCoefficient(features, read);
    // Lives until the function returns, so it covers the switch to the other matrix, the reading
    // and the switch back.
    const auto paused = features.PauseFor(matrix);
    features.Write(matrix, ownMatrix);
    const auto restore = [&] { features.Write(matrix, before); };
    ChangeOrUndo([&] { ForEachCoefficient(features, read); }, restore);
    restore();
}

// Word 0 is 1 if coefficients follow in words 1 to 9, which is why a write has one word more than
// a read.
void SetMatrix(Features &features, Block &block)
{
    if (block.words[0] == 1 && features.Has(matrix)) {
        if (features.Get<std::string>(matrix) != ownMatrix) features.Select(matrix, ownMatrix);
        // Try doesn't pause by itself, so both pauses are kept for the whole loop.
        const Features::Paused paused[] = {features.PauseFor(place), features.PauseFor(coefficient)};
        ForEachCoefficient(features, [&](size_t i) {
            // The shift up puts bit 11 in the sign's place and the shift down spreads it: 0xF80
            // becomes -128, then -0.5.
            features.Try(coefficient, (static_cast<int32_t>(block.words[i + 1] << 20) >> 20) / 256.0);
        });
    }
    // This follows the header's operation alone, so it happens even when word 0 brings no matrix.
    if (features.Has(correction))
        features.Select(correction, block.header.operation == AbilityHeader::apply ? "Auto" : "Off");
}

// ---- Prescalers: of lines, which these cameras don't have, and of frames

void GetPrescalers(Features &features, Block &block)
{
    if (features.Has(divider) && SelectFrameTrigger(features))
        block.words = {1, static_cast<uint32_t>(features.Get<int64_t>(divider))};
}

void SetPrescalers(Features &features, Block &block)
{
    if (features.Has(divider) && SelectFrameTrigger(features)) features.Set(divider, block.words[1]);
}

struct BlockRow {
    uint32_t ability;
    size_t words;
    void (*run)(Features &, Block &);
};
constexpr BlockRow reads[] = {
    {abilities, 3, GetAbilities}, {colorMatrix, 9, GetMatrix}, {prescalers, 2, GetPrescalers}};
constexpr BlockRow writes[] = {
    {abilities, 3, [](Features &, Block &) {}}, {colorMatrix, 10, SetMatrix}, {prescalers, 2, SetPrescalers}};

Status Run(std::span<const BlockRow> table, Features &features, AbilityHeader &header,
           std::span<std::byte> payload)
{
    const uint32_t ability = header.ability;
    const auto row = std::ranges::find(table, ability, &BlockRow::ability);
    // Reads come here too: an ability left to the sensor succeeds with its payload untouched.
    if (row == table.end())
        return std::ranges::count(leftToSensor, ability) ? status::success : status::requestNotSupported;
    // 36 bytes to read the matrix, 40 to write it: the exact match keeps both copies below inside
    // the payload.
    if (payload.size() != row->words * sizeof(uint32_t)) return status::ioError;
    Block block{header, {}};
    std::memcpy(block.words.data(), payload.data(), payload.size());
    const Status answer = TakeSteps(status::invalidParameter, [&] { row->run(features, block); });
    std::memcpy(payload.data(), block.words.data(), payload.size());
    return answer;
}

// ---- I2C: the bytes of a transfer are one number

Status Transfer(Features &features, RegisterBlock &block)
{
    const bool write = block.operation == operation::write;
    int64_t data = 0;
    features.Write("I2COperationSelector", write ? "Write" : "Read");
    if (write) {
        // The length is at most 8, as HandleI2CRequest has checked, and unused bytes stay zero. On
        // a little-endian machine the bytes 12 34 become 0x3412.
        std::memcpy(&data, block.data, block.length);
        features.Write("I2CData", data);
        features.Write("I2CDataLength", block.length);
    } else {
        // A camera that fixes the length of a read doesn't fail the transfer here, as Write would.
        features.Try("I2CDataLength", block.length);
    }
    features.Write("I2CAddress", block.bus);
    features.Write("I2CRegisterAddress", uint16_t(block.address));
    // The wide address wins if both flags are set; with neither, the register address has one
    // byte.
    features.Write("I2CRegisterAddressLength", block.flags & block.wideAddress ? 2
                                               : block.flags & block.noAddress ? 0
                                                                               : 1);
    features.Write("I2CAckPollingEnable", (block.flags & block.wait) != 0);
    features.Run("I2COperationExecute");

    const auto outcome = features.Get<std::string>("I2COperationStatus");
    if (outcome != "Ready") return outcome == "Timeout" ? status::timeout : status::unsuccessful;
    // Reached after Ready alone, so a failed read leaves the caller's data as it was.
    if (block.operation == operation::read) {
        data = features.Get<int64_t>("I2CData");
        std::memcpy(block.data, &data, block.length);
    }
    return status::success;
}

} // namespace

Status ReadAbility(Features &features, AbilityHeader &header, std::span<std::byte> payload)
{
    return Run(reads, features, header, payload);
}

Status WriteAbility(Features &features, AbilityHeader &header, std::span<std::byte> payload)
{
    return Run(writes, features, header, payload);
}

Status HandleI2CRequest(Features &features, RegisterBlock &block)
{
    // The features must be there before the limit is asked for, because Limits fails on a missing
    // one.
    if (!HasAll(features, {"I2COperationSelector", "I2CDataLength"}) || block.length > sizeof(int64_t) ||
        block.length > features.Limits<int64_t>("I2CDataLength").max)
        return status::requestNotSupported;
    // Stays the answer if an error cuts Transfer short before it returns a status.
    Status answer = status::ioError;
    Attempt([&] { answer = Transfer(features, block); });
    return answer;
}

} // namespace talvo
