// The two forms of a parameter set: INI text, and the record that a camera stores.
#include "core/crc32.h"
#include "core/settings.h"
#include "device/parameters/parameterrows.h"
#include "device/parameters/parameters.h"
#include "device/parameters/usersets.h"
#include "oslib/files.h"
#include "oslib/time.h"
#include <bit>
#include <charconv>
#include <cstring>

namespace parameters {

// ---- Text

namespace {

constexpr auto converterSection = "Selected Converter";

template <class Number> std::optional<Number> NumberOf(const std::string &text)
{
    Number value;
    const auto [rest, failure] = std::from_chars(text.data(), text.data() + text.size(), value);
    return failure == std::errc() && !*rest ? std::optional(value) : std::nullopt;
}

// With as many digits as it takes to get the same number back.
std::string TextOf(const Row &row)
{
    if (row.size != Row::real) return std::to_string(static_cast<int64_t>(row.Get()));
    char text[32];
    return {text, std::to_chars(text, std::end(text), row.Get()).ptr};
}

// Older sets name the sensor without the ending that some of its models have.
void CheckSensor(CDevice &camera, const std::string &name)
{
    const sensor::Sensor &chip = camera.Sensor().Chip();
    const std::string own = camera.Sensor().Name();
    Require(name.empty() || name == "#" || name == own ||
                name + chip.GetModel().type.EndingOf(chip.Id()) == own,
            error::invalidCameraType);
}

} // namespace

void ReadFile(ParameterSet &set, CDevice &camera, const std::filesystem::path &path)
{
    const settings::Ini ini(path);
    const auto name = ini.Get("Sensor", "Sensor");
    CheckSensor(camera, name.value_or(""));
    bool isSet = name.has_value(); // a file that holds no set would only reset the camera
    for (const Row &row : RowsOf(set, camera))
        if (const auto text = ini.Get(row.section, row.key.c_str())) {
            const auto value = NumberOf<double>(*text);
            Require(value.has_value());
            row.Set(*value);
            isSet = true;
        }
    for (const formats::ColorMode &mode : formats::ColorModes())
        if (const auto converter = NumberOf<uint32_t>(ini.Get(converterSection, mode.name).value_or(""))) {
            SetConverter(set, camera, mode.number, *converter);
            isSet = true;
        }
    Require(isSet);
}

void WriteFile(ParameterSet set, CDevice &camera, const std::filesystem::path &path)
{
    settings::Ini ini;
    ini.Set("Versions", "Parameter file", "1");
    ini.Set("Sensor", "Sensor", camera.Sensor().Name());
    for (const Row &row : RowsOf(set, camera))
        if (row.IsSaved()) ini.Set(row.section, row.key.c_str(), TextOf(row));
    for (const formats::ColorMode &mode : formats::ColorModes())
        ini.Set(converterSection, mode.name, std::to_string(camera.colors.Modes().Find(mode.number).current));
    Require(oslib::ReplaceFile(path, ini.Text()), error::unspecified);
}

// ---- The record. Its body and its extension each lie behind a mark in a slot of their own. A third part
// fills the rest of the extension's slot; older sets lack it. Each begins with its size and ends with a
// checksum. Free bytes have all bits set, so older sets hold no value for a later row.

namespace {

constexpr uint32_t memoryArea = memoryMap.parameterSet.area, slotSize = memoryMap.parameterSet.size;
constexpr size_t namePlace = 4, nameSize = 32, checksumSize = 4;

struct Part {
    std::string_view mark;
    size_t place, size, sizeBytes;
    size_t ChecksumPlace() const { return place + size - checksumSize; }
};
constexpr Part body{"INI", 0, 499, 4}, extension{"EXT", 499, 237, 2};
constexpr Part rest{"", 736, 272, 2};
constexpr auto restOffset = static_cast<uint32_t>(extension.mark.size() + extension.size);
static_assert(restOffset + rest.size == slotSize);
constexpr size_t ownerPlace = 728; // in the extension: the checksum of the body that it was saved with

struct StoredRecord {
    std::array<uint8_t, body.size + extension.size + rest.size> bytes;

    StoredRecord() { bytes.fill(0xFF); }
    uint64_t Get(size_t place, size_t size) const
    {
        uint64_t value = 0;
        std::memcpy(&value, &bytes[place], size);
        return value;
    }
    void Put(size_t place, size_t size, uint64_t value) { std::memcpy(&bytes[place], &value, size); }
    std::span<std::byte> Of(const Part &part)
    {
        return std::as_writable_bytes(std::span(bytes).subspan(part.place, part.size));
    }
    uint32_t Checksum(const Part &part) const
    {
        return Crc32(std::span(bytes).subspan(part.place, part.size - checksumSize));
    }
    bool IsSound(const Part &part) const
    {
        return Get(part.place, part.sizeBytes) == part.size &&
               Get(part.ChecksumPlace(), checksumSize) == Checksum(part);
    }
};

// Whole numbers are stored without sign: if the least one is negative, they are counted from there.
uint64_t BitsOf(const Row &row)
{
    if (row.size == Row::real) return std::bit_cast<uint64_t>(row.Get());
    return static_cast<uint64_t>(row.Get() - std::min(row.min, 0.0));
}

void SetBits(const Row &row, uint64_t bits)
{
    if (std::countr_one(bits) == 8 * row.size) return;
    row.Set(row.size == Row::real ? std::bit_cast<double>(bits)
                                  : static_cast<double>(bits) + std::min(row.min, 0.0));
}

bool HasMark(CDriver &driver, uint32_t offset, const Part &part)
{
    return std::ranges::equal(driver.ReadMemory<std::array<char, 3>>(memoryArea, offset), part.mark);
}

// False: the slot doesn't hold this part.
bool ReadPart(CDriver &driver, uint32_t offset, const Part &part, StoredRecord &record)
{
    if (!HasMark(driver, offset, part)) return false;
    driver.ReadMemory(memoryArea, offset + static_cast<uint32_t>(part.mark.size()), record.Of(part));
    Require(record.IsSound(part), error::checksum);
    return true;
}

// Gives the part its size and checksum, and returns what its slot is to hold.
std::vector<std::byte> Seal(const Part &part, StoredRecord &record)
{
    record.Put(part.place, part.sizeBytes, part.size);
    record.Put(part.ChecksumPlace(), checksumSize, record.Checksum(part));
    std::vector<std::byte> slot(slotSize);
    const auto afterMark = std::ranges::copy(std::as_bytes(std::span(part.mark)), slot.begin()).out;
    std::ranges::copy(record.Of(part), afterMark);
    return slot;
}

void ReadRest(CDriver &driver, StoredRecord &record)
{
    driver.ReadMemory(memoryArea, secondSlot.offset + restOffset, record.Of(rest));
    if (record.Get(rest.place, rest.sizeBytes) == rest.size)
        Require(record.IsSound(rest), error::checksum);
    else
        std::ranges::fill(record.Of(rest), std::byte(0xFF));
}

} // namespace

void ReadStored(ParameterSet &set, CDevice &camera, Slot slot)
{
    StoredRecord record;
    Require(ReadPart(camera.driver, slot.offset, body, record), error::unspecified);
    const bool extended = slot.extended && ReadPart(camera.driver, secondSlot.offset, extension, record) &&
                          record.Get(ownerPlace, checksumSize) == record.Checksum(body);
    if (extended) ReadRest(camera.driver, record);
    const auto *name = reinterpret_cast<const char *>(&record.bytes[namePlace]);
    CheckSensor(camera, {name, ::strnlen(name, nameSize)});
    for (const Row &row : RowsOf(set, camera))
        if (row.place != row.onlyInFiles && (extended || row.place < body.size))
            SetBits(row, record.Get(row.place, row.size));
    for (const formats::ColorMode &mode : formats::ColorModes())
        if (mode.settingsByte) SetConverter(set, camera, mode.number, record.bytes[mode.settingsByte]);
}

void WriteStored(ParameterSet set, CDevice &camera, Slot slot)
{
    StoredRecord record;
    std::string name = camera.Sensor().Name();
    name.resize(nameSize);
    std::ranges::copy(name, &record.bytes[namePlace]);
    for (const Row &row : RowsOf(set, camera))
        if (row.place != row.onlyInFiles && row.IsSaved()) record.Put(row.place, row.size, BitsOf(row));
    for (const formats::ColorMode &mode : formats::ColorModes())
        if (mode.settingsByte)
            record.Put(mode.settingsByte, 1, camera.colors.Modes().Find(mode.number).current);

    camera.driver.WriteMemory(memoryArea, slot.offset, Seal(body, record));
    record.Put(ownerPlace, checksumSize, record.Checksum(body));
    if (!slot.extended) return;
    std::vector<std::byte> second = Seal(extension, record);
    std::ranges::copy_n(Seal(rest, record).begin(), rest.size, second.begin() + restOffset);
    camera.driver.WriteMemory(memoryArea, secondSlot.offset, second);
}

bool HasCameraSet(CDevice &camera)
{
    if (const auto features = camera.driver.GetFeatures()) return usersets::Has(*features, 1);
    bool has = false;
    Attempt([&] { has = HasMark(camera.driver, firstSlot.offset, body); });
    return has;
}

void EraseCameraSet(CDevice &camera)
{
    Require(!camera.driver.GetFeatures(), error::notSupported); // user sets can't be erased
    constexpr int attempts = 4, pause = 20;
    constexpr std::array<std::byte, slotSize> zeros{};
    KEM_RETURN_CODE failure = error::none;
    for (int attempt = 0; HasMark(camera.driver, firstSlot.offset, body); attempt++) {
        Require(attempt < attempts, failure ? failure : error::unspecified);
        if (attempt) oslib::Sleep(pause);
        failure = CodeOf([&] { camera.driver.WriteMemory(memoryArea, firstSlot.offset, zeros); });
    }
}

} // namespace parameters
