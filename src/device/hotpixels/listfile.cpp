/*
 * Keeps a list of hot pixels in a file: a header, then one entry for each pixel. The defaults of
 * Header are both what is written and what a file is checked against when it is loaded, so a
 * change to them makes older files unreadable. Pixels are returned in the file's order, unsorted.
 */
#include "device/hotpixels/listfile.h"
#include "core/errors.h"
#include "oslib/files.h"
#include <fstream>

namespace hotpixels {
namespace {

struct Entry {
    Pixel pixel;
    uint32_t reserved = 0;
};

struct Header {
    std::array<char, 12> marker = {'@', '@', '@', 'H', 'O', 'T', 'P', 'I', 'X', '@', '@', '@'};
    // The whole header has 108 bytes, less 12 for the marker.
    uint32_t size = 96; // without the marker
    uint32_t version = 1;
    VxSensorInfo sensor = {};
    uint32_t count = 0;
    uint32_t entrySize = sizeof(Entry); // others may write shorter or longer ones
};
static_assert(sizeof(Header) == 108 && sizeof(Entry) == 8);

} // namespace

List LoadHotpixelList(const std::filesystem::path &path, uint16_t sensorId)
{
    const auto require = [](bool condition) { Require(condition, error::unspecified); };
    std::error_code failure;
    const uint64_t bytes = std::filesystem::file_size(path, failure);
    require(!failure);
    std::ifstream file(path, std::ios::binary);
    const auto read = [&](auto &record) {
        require(file.read(reinterpret_cast<char *>(&record), sizeof record).good());
    };

    const Header ours;
    Header header;
    read(header);
    require(header.marker == ours.marker && header.size == ours.size && header.version == ours.version);
    require(header.sensor.sensor_id == sensorId);
    require(header.count <= UINT16_MAX && header.entrySize >= sizeof(Pixel));
    // Multiplied in 64 bits, so that a huge entry size can't wrap around. Three entries of 8 bytes
    // need 108 + 24 = 132 bytes; a longer file passes, too.
    require(sizeof header + uint64_t(header.count) * header.entrySize <= bytes);
    List list(header.count);
    for (Pixel &pixel : list) {
        read(pixel);
        // Skips what an entry holds beyond its pixel: 4 bytes of 8, or none if it is just a pixel.
        file.ignore(header.entrySize - sizeof pixel);
    }
    return list;
}

void SaveHotpixelList(const std::filesystem::path &path, const VxSensorInfo &sensor, const List &list)
{
    std::string content;
    const auto write = [&](const auto &record) {
        content.append(reinterpret_cast<const char *>(&record), sizeof record);
    };
    write(Header{.sensor = sensor, .count = static_cast<uint32_t>(list.size())});
    for (const Pixel &pixel : list) write(Entry{pixel});
    Require(oslib::ReplaceFile(path, content), error::unspecified);
}

} // namespace hotpixels
