#include "devicedriver/cameraname.h"

namespace {

// Boards of the sub-type 5 have a product line of their own.
const char *ProductTag(uint8_t boardType, uint16_t subType)
{
    // clang-format off
    static constexpr struct { uint8_t board; const char *tag, *ofSubType5; } tags[] = {
        {0x40, "QJ", "XQ"}, {0x41, "PB", "PB"}, {0x60, "QJ", "QJ"}, {0x62, "ZN", "ZN"}, {0x64, "RJ", "RJ"},
        {0x65, "VJ", "VJ"}, {0x81, "QJ", "XQ"}, {0x82, "ZN", "ZN"}, {0x84, "RJ", "RJ"},
        {0x86, "QJ PoE", "XQ PoE"}, {0x87, "ZNHU", "ZNHU"}, {0x88, "YM", "YM"}, {0x8A, "BX", "BX"},
        {0x8B, "QJ", "QJ"}, {0x8C, "RJ", "RJ"},
    };
    // clang-format on
    for (const auto &row : tags)
        if (row.board == boardType) return subType >> 8 == 5 ? row.ofSubType5 : row.tag;
    return boardType >= 0x80 ? "JW" : "";
}

} // namespace

std::string CameraName(const formats::SensorType &sensor, uint16_t sensorId, uint8_t boardType,
                       uint16_t boardSubType)
{
    return std::string(boardType < 0x80 ? "USB" : "NET") + sensor.number +
           ProductTag(boardType, boardSubType) + "-" + sensor.VariantOf(sensorId);
}
