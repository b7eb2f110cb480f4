/*
 * Builds a camera's name from its sensor and board; a sensor without a number gives its own name
 * unchanged.
 */
#include "devicedriver/cameraname.h"
#include "devicedriver/boards.h"

std::string CameraName(const formats::SensorType &sensor, uint16_t sensorId, uint8_t boardType,
                       uint16_t boardSubType)
{
    if (!sensor.number) return std::string(sensor.name);
    const devicedriver::BoardKind board = devicedriver::KindOfBoard(boardType);
    // Only the high byte decides: 0x0512 >> 8 is 5.
    const char *productLine = boardSubType >> 8 == 5 ? board.ofSubType5 : board.productLine;
    return std::string(devicedriver::IsOnUsb(boardType) ? "USB" : "NET") + sensor.number + productLine + "-" +
           sensor.VariantOf(sensorId) + sensor.EndingOf(sensorId);
}
