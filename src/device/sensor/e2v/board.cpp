// What the board does for an e2v sensor: it cuts the exposure into windows, or joins the pictures of two.
#include "device/sensor/e2v/e2v.h"
#include "oslib/time.h"

namespace sensor {

using namespace e2v;
using devicedriver::Request;

namespace {

// In the logic of a board with two sensors.
constexpr uint32_t logic = 4;
constexpr uint32_t linkStatus = 0x0A090000, linkControl = 0x0A090004, joiner = 0x0A0A0004,
                   output = 0x0A0B0004, frames = 0xF0000062, input = 0xF0000084;

// In its memory, before the black levels of the two.
constexpr uint32_t memoryArea = 2, markPlace = 0x6800, levelsPlace = 0x6804;
constexpr std::array<char, 4> mark{'B', 'L', 'D', 4};

void TellTwins(CDriver &driver, Request request, uint32_t value)
{
    devicedriver::TwinWord word{value};
    driver.Control(request, word);
}

} // namespace

void E2vSensor::WriteBoard()
{
    CDriver &driver = board.Driver();
    if (Has(Prop::RepeatedStart)) {
        const auto value = static_cast<uint8_t>(state[Prop::RepeatedStart]);
        Send(sent.repeatedStart, uint32_t{value}, [&] { driver.Send(Packet(0xA8).Put(4, value), 6); });
    }
    if (IsTwin()) WriteTwins();
    if (!Has(Prop::WindowMode) || !board.Facts().Has(WindowTable::feature)) return;

    // It gets the windows that the exposure has room for; a longer one brings the others back.
    WindowTable table{HasWindows() ? static_cast<uint32_t>(state[Prop::WindowMode]) : 0};
    double sum = 0;
    for (const E2vState::Window &window : state.windows)
        if (table.mode == 1 && (sum += window.end * table.tick) <= state.exposure + table.tick)
            table.windows[table.count++] = window;
    if (table.mode != 1 || table.count)
        Send(sent.windows, table, [&] { driver.WriteFeature(table.feature, table); });
}

void E2vSensor::WriteTwins()
{
    CDriver &driver = board.Driver();
    const auto select = [&](uint32_t twin) {
        Send(sent.selectedTwin, twin, [&] { TellTwins(driver, Request::SelectTwin, twin); });
    };
    const auto offsetsOf = [this](size_t twin) {
        return row->blackOffsets(*this, std::min(state.blackLevel + twinLevels[twin], 255));
    };
    const std::array offsets{offsetsOf(0), offsetsOf(1)};
    Send(sent.twinOutput, state.twinOutput,
         [&] { TellTwins(driver, Request::TwinOutput, state.twinOutput); });
    Send(sent.twinOffsets, offsets, [&] {
        for (uint32_t twin = 1; const uint32_t value : offsets) {
            select(twin++);
            const Register write{blackOffsets, value};
            wiring.Write(driver, {&write, 1}, {}, Completion::AtOnce);
        }
    });
    select(state.selectedTwin);
}

void E2vSensor::JoinTwins()
{
    constexpr uint32_t bothLinks = 0xC0, running = 2, attempts = 10;
    const auto write = [this](uint32_t address, uint32_t value) { board.WriteLogic(logic, address, value); };
    const auto set = [&](uint32_t address, uint32_t bits) {
        write(address, board.ReadLogic(logic, address) | bits);
    };
    write(output, 0);
    write(joiner, 0);
    write(frames, 9);
    for (uint32_t attempt = 1;; attempt++) {
        write(linkControl, 0);
        board.ReadLogic(logic, linkStatus); // clears it
        write(linkControl, 3);
        set(linkControl, 0xC);
        oslib::Sleep(1000 / attempts);
        if ((board.ReadLogic(logic, linkStatus) & bothLinks) == bothLinks) break;
        Require(attempt < attempts, error::timeout);
    }
    write(joiner, 1);
    set(input, 1);
    set(frames, 0x10);
    write(output, running);
    Require(board.ReadLogic(logic, output) & running, error::unspecified);
}

void E2vSensor::RestartTwins()
{
    const uint32_t word = board.ReadLogic(logic, joiner);
    board.WriteLogic(logic, joiner, word & ~1u);
    board.WriteLogic(logic, joiner, word | 1);
}

std::optional<E2vSensor::TwinLevels> E2vSensor::ReadTwinLevels() const
{
    if (board.Driver().ReadMemory<std::array<char, 4>>(memoryArea, markPlace) != mark) return {};
    return board.Driver().ReadMemory<TwinLevels>(memoryArea, levelsPlace);
}

// The mark comes last, so that half a record is none.
void E2vSensor::StoreTwinLevels(TwinLevels levels)
{
    const auto write = [this](uint32_t place, const auto &data) {
        board.Driver().WriteMemory(memoryArea, place, std::as_bytes(std::span(data)));
    };
    write(markPlace, std::array<uint8_t, 3>{0xFF, 0xFF, 0xFF});
    write(levelsPlace, levels);
    write(markPlace, mark);
    Reprogram([&] { twinLevels = levels; }, Frames::GoOn);
}

} // namespace sensor
