#include "devicedriver/talvo/identity.h"
#include "core/errors.h"
#include <algorithm>

namespace {

struct SensorCode {
    std::string_view name;
    uint32_t code;
    uint16_t id; // of the same chip in other cameras; 0: none of them has it
};
constexpr SensorCode sensors[] = {
    {"Sony IMX273LQR-C", 0x01000002, 0x247},
    {"Sony IMX273LLR-C", 0x01000005, 0x246},
    {"Sony IMX174LQJ-C", 0x01000008, 0x21B},
    {"Sony IMX174LLJ-C", 0x01000009, 0x21A},
    {"Sony IMX252LQR-C", 0x0100000C, 0x23B},
    {"Sony IMX252LLR-C", 0x01000010, 0x23A},
    {"Sony IMX250LQR-C", 0x01000012, 0x231},
    {"Sony IMX250LLR-C", 0x01000013, 0x230},
    {"Sony IMX250MZR-C", 0x01000014, 0x230},
    {"Sony IMX255LQR-C", 0x01000017, 0x241},
    {"Sony IMX255LLR-C", 0x01000018, 0x240},
    {"Sony IMX304LQR-C", 0x0100001A, 0x245},
    {"Sony IMX304LLR-C", 0x0100001F, 0x244},
    {"Sony IMX249LQJ-C", 0x01000022, 0x227},
    {"Sony IMX249LLJ-C", 0x01000024, 0x226},
    {"Sony IMX265LQR-C", 0x01000027, 0x239},
    {"Sony IMX265LLR-C", 0x01000029, 0x238},
    {"Sony IMX264LQR-C", 0x0100002B, 0x233},
    {"Sony IMX264LLR-C", 0x0100002D, 0x232},
    {"Sony IMX267LQR-C", 0x0100002E, 0x23F},
    {"Sony IMX267LLR-C", 0x01000032, 0x23E},
    {"Sony IMX290LQR-C", 0x01000034, 0x235},
    {"Sony IMX290LLR-C", 0x01000037, 0x234},
    {"Sony IMX178LQJ-C", 0x0100003B, 0x237},
    {"Sony IMX178LLJ-C", 0x0100003C, 0x236},
    {"Sony IMX226CQJ-C", 0x01000044, 0},
    {"Sony IMX226CLJ-C", 0x01000048, 0},
    {"Sony IMX183CQJ-C", 0x0100004C, 0},
    {"Sony IMX183CLJ-C", 0x01000050, 0},
    {"Sony IMX253LQR-C", 0x01000053, 0x243},
    {"Sony IMX253LLR-C", 0x01000058, 0x242},
    {"Sony IMX426LQJ-C", 0x01000070, 0},
    {"Sony IMX426LLJ-C", 0x01000073, 0},
    {"Sony IMX428LQJ-C", 0x01000076, 0},
    {"Sony IMX428LLJ-C", 0x01000079, 0},
    {"Sony IMX541AAQJ-C", 0x01000090, 0},
    {"Sony IMX541AAMJ-C", 0x01000093, 0},
    {"e2v EV76C560ACT", 0x02000002, 0x51},
    {"e2v EV76C560ABT", 0x02000005, 0x50},
    {"e2v EV76C661ABT", 0x02000006, 0x200},
    {"e2v EV76C570ACT", 0x02000009, 0x6D},
    {"e2v EV76C570ABT", 0x0200000F, 0x6C},
    {"ON Semiconductor MT9P031STM", 0x03000002, 0xB},
    {"ON Semiconductor MT9P006STC", 0x03000007, 0xC},
    {"", 0x0300000D, 0x223},
};

struct BoardCode {
    std::string_view family; // behind "DQ-"
    uint32_t code;
    uint16_t boardClass;
};
constexpr BoardCode boards[] = {
    {"", 1, 0xD00},
    {"", 7, 0x800},
    {"", 17, 0xD08},
    {"", 20, 0x600},
    {"", 23, 0x600},
    {"", 24, 0x300},
    {"RJ", 0x10000021, 0xD00},
    {"YDM", 0x10000022, 0xD08},
    {"QJ", 0x10000025, 0x800},
    {"BX", 0x10000029, 0x504},
    {"MUB", 0x20000001, 0x901},
    {"TIRN", 0x20000004, 0x902},
    {"ZH", 0x30000001, 0x900},
};

constexpr std::pair<std::string_view, uint16_t> filters[] = {{"GL", 0x100}, {"Normal", 0x200}, {"DL", 0x300},
                                                             {"HQ", 0x400}, {"RED", 0x600},    {"GU", 0x700}};
constexpr uint16_t noFilter = 0x500;

// An empty row if none has the key; an empty key finds none.
template <class Row, size_t count, class Key>
Row Find(const Row (&rows)[count], Key Row::*column, const std::type_identity_t<Key> &key)
{
    const Row *row = std::ranges::find(rows, key, column);
    return key != Key() && row != std::end(rows) ? *row : Row{};
}

std::string FamilyOf(const talvo::Features &camera)
{
    const std::string name = camera.Find<std::string>("DeviceFamilyName").value_or("");
    return name.starts_with("DQ-") ? name.substr(std::min(name.find_first_not_of('-', 2), name.size())) : "";
}

} // namespace

VxRevisionInfo RevisionOf(const talvo::Features &camera)
{
    const auto version = [&](const char *name) {
        return static_cast<uint16_t>(camera.Find<int64_t>(name).value_or(1));
    };
    const auto text = [&](const char *name) { return camera.Find<std::string>(name).value_or(""); };
    const auto board = camera.Find<int64_t>("LogicBoardType"), sensor = camera.Find<int64_t>("SensorBoard");

    VxRevisionInfo info{};
    info.size = sizeof info;
    info.board_code =
        board ? static_cast<uint32_t>(*board) : Find(boards, &BoardCode::family, FamilyOf(camera)).code;
    info.board_class = Find(boards, &BoardCode::code, info.board_code).boardClass;
    info.sensor_code =
        sensor ? static_cast<uint32_t>(*sensor) : Find(sensors, &SensorCode::name, text("SensorName")).code;
    info.sensor_id = Find(sensors, &SensorCode::code, info.sensor_code).id;
    info.sensor_board_firmware = version("SensorBoardFirehare");
    info.connector_board = version("ConnectorBoardType");
    info.connector_board_firmware = version("ConnectorBoardFirehare");
    info.logic_board_firmware = version("LogicBoardFirehare");
    info.filter = noFilter;
    const std::string filter = text("DeviceOpticalFilterType");
    for (const auto &[name, code] : filters)
        if (name == filter) info.filter = code;
    return info;
}

int LinkSpeedOf(const talvo::Features &camera)
{
    constexpr int64_t bytesOfMegabit = 125'000;
    int64_t bytes = 0; // a second
    Attempt([&] { bytes = camera.Get<int64_t>("DeviceLinkSpeed"); });
    for (const int speed : {10, 100, 480, 1000, 4000})
        if (bytes == speed * bytesOfMegabit) return speed;
    return 0;
}
