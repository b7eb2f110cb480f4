// What the board does for an e2v sensor: it cuts the exposure into windows, or joins the pictures of two
// sensors.
#include "device/sensor/e2v/e2v.h"
#include "oslib/time.h"
#include <cmath>

namespace sensor {

using namespace e2v;
using devicedriver::Request;

namespace {

// In the memory of a camera with two sensors: a mark, and after it their black levels.
constexpr std::array<char, 4> mark{'B', 'L', 'D', 4};
constexpr uint32_t memoryArea = memoryMap.e2vBlackLevels.area, markPlace = memoryMap.e2vBlackLevels.offset,
                   levelsPlace = markPlace + sizeof mark;

} // namespace

void E2vSensor::WriteBoard()
{
    if (Has(Prop::RepeatedStart))
        SendIfChanged(
            sent.repeatedStart, static_cast<uint8_t>(state[Prop::RepeatedStart]),
            [this](uint8_t value) { board.Driver().Send(Packet(Packet::RepeatStart).Put(4, value), 6); });
    if (Has(Prop::WindowMode) && board.Facts().Has(ability::exposureWindows)) WriteWindows();
    if (IsTwin()) WriteTwins();
}

// ---- Windows of the exposure

E2vSensor::WindowTable::Ticks E2vSensor::WindowTable::TicksOf(const ExposureWindow &window)
{
    const auto ticks = [](double ms) { return static_cast<uint32_t>(std::lround(ms / tick)); };
    // The sum is rounded once, so the end of the window is at most half a tick off. Adding two
    // rounded parts could double that.
    return {ticks(window.pause + window.length), ticks(window.pause)};
}

// The limits that hold with any clock and exposure.
void E2vSensor::CheckWindows() const
{
    // WriteWindows adds entries to its table without a limit of its own, so the number of windows
    // has to be bounded here.
    Require(state.windows.size() <= ExposureWindow::maxCount);
    for (const auto &[pause, length] : state.windows)
        Require(pause >= WindowTable::minTime && length >= WindowTable::minTime &&
                pause + length >= WindowTable::minSum && pause + length <= longestExposure);
}

// The board gets the windows that the exposure has room for. The others stay in the settings for a longer
// exposure.
void E2vSensor::WriteWindows()
{
    // When the windows aren't in use, a table with mode 0 goes out and ends an earlier one.
    WindowTable table{HasWindows() ? static_cast<uint32_t>(state[Prop::WindowMode]) : 0};
    if (table.mode == 1) {
        // The sum goes on growing, so the first window that doesn't fit also shuts out those after
        // it. With 10 ms of exposure, windows of 4, 5 and 3 ms reach 4, 9 and 12, and two are
        // sent. The extra tick allows for the rounding of the exposure.
        for (double sum = 0; const ExposureWindow &window : state.windows)
            if ((sum += window.pause + window.length) <= state.exposure + table.tick)
                table.windows[table.count++] = table.TicksOf(window);
        // If not even the first window fits, nothing is sent and the board keeps the table it has.
        if (!table.count) return;
    }
    SendIfChanged(sent.windows, table,
                  [this](const auto &next) { board.Driver().WriteAbility(ability::exposureWindows, next); });
}

// ---- Two sensors

void E2vSensor::WriteTwins()
{
    CDriver &driver = board.Driver();
    const auto ask = [&](Request request, std::optional<uint32_t> &last, uint32_t wanted) {
        SendIfChanged(last, wanted, [&](uint32_t value) {
            devicedriver::TwinWord word{value};
            driver.Control(request, word);
        });
    };
    // The twin's own level is added to the common one, and the sum stops at 255.
    const auto offsetsOf = [this](size_t twin) {
        return row->blackOffsets(*this, std::min(state.blackLevel + twinLevels[twin], 255));
    };
    ask(Request::TwinOutput, sent.twinOutput, state.twinOutput);
    SendIfChanged(sent.twinOffsets, {offsetsOf(0), offsetsOf(1)}, [&](const auto &offsets) {
        for (uint32_t twin = 1; const uint32_t value : offsets) {
            // The write to the chip reaches the selected twin, so selecting has to come first.
            // Twins count from 1.
            ask(Request::SelectTwin, sent.selectedTwin, twin++);
            wiring.Write(driver, blackOffsets, value);
        }
    });
    // The loop above leaves the second twin selected, so the user's choice is restored last.
    ask(Request::SelectTwin, sent.selectedTwin, state.selectedTwin);
}

void E2vSensor::JoinTwins()
{
    using namespace twins;
    constexpr uint32_t running = 2, attempts = 10;
    const auto write = [this](uint32_t address, uint32_t value) {
        board.WriteLogic(logicArea, address, value);
    };
    // Adds bits to a register and keeps those already set, which a plain write would clear.
    const auto set = [&](uint32_t address, uint32_t bits) {
        write(address, board.ReadLogic(logicArea, address) | bits);
    };
    // Output and joiner stay off until the links are up.
    write(output, 0);
    write(joiner, 0);
    write(frames, 9);
    for (uint32_t attempt = 1;; attempt++) {
        write(linkControl, 0);
        board.ReadLogic(logicArea, linkStatus); // clears it
        write(linkControl, 3);
        set(linkControl, 0xC);
        // Ten attempts of 100 ms each give the links about a second in all.
        oslib::Sleep(1000 / attempts);
        if ((board.ReadLogic(logicArea, linkStatus) & linksUp) == linksUp) break;
        // The tenth failure ends the loop with a timeout.
        Require(attempt < attempts, error::timeout);
    }
    write(joiner, 1);
    set(input, 1);
    set(frames, 0x10);
    write(output, running);
    // Reading the bit back shows whether the output has really started.
    Require(board.ReadLogic(logicArea, output) & running, error::unspecified);
}

void E2vSensor::RestartTwins()
{
    using namespace twins;
    const uint32_t word = board.ReadLogic(logicArea, joiner);
    // Bit 0 goes off and on again while the other bits stay. It ends up set even if it was clear
    // before.
    board.WriteLogic(logicArea, joiner, word & ~1u);
    board.WriteLogic(logicArea, joiner, word | 1);
}

std::optional<E2vSensor::TwinLevels> E2vSensor::ReadTwinLevels() const
{
    // Without the mark the levels mean nothing, so none are returned, and PowerUp then uses
    // default ones.
    if (board.Driver().ReadMemory<std::array<char, 4>>(memoryArea, markPlace) != mark) return {};
    return board.Driver().ReadMemory<TwinLevels>(memoryArea, levelsPlace);
}

// The mark comes last, so that half a record is none.
void E2vSensor::StoreTwinLevels(TwinLevels levels)
{
    const auto write = [this](uint32_t place, const auto &data) {
        board.Driver().WriteMemory(memoryArea, place, std::as_bytes(std::span(data)));
    };
    // Spoiling three of the mark's four bytes is enough to make ReadTwinLevels reject the record
    // while the levels are being replaced.
    write(markPlace, std::array<uint8_t, 3>{0xFF, 0xFF, 0xFF});
    write(levelsPlace, levels);
    write(markPlace, mark);
    // The new levels take effect only after they have been stored, and without stopping the
    // frames.
    Reprogram([&] { twinLevels = levels; }, Frames::KeepRunning);
}

} // namespace sensor
