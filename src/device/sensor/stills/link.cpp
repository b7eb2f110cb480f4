/*
 * Carries register accesses, commands and reports between the library and the still modules. Link
 * builds its reads on Ask, which each link supplies. RecordLink packs its entries into one message
 * for the driver, while PacketLink writes packets over I2C and does the waiting itself. There
 * reports pass through TakeReport, which acknowledges them and keeps the end of a search aside;
 * Await drops those that don't match, so callers must wait in the order in which reports arrive.
 * After a failure, unanswered makes the next Command empty the queue first.
 */
#include "device/sensor/stills/link.h"
#include "devicedriver/message.h"
#include "oslib/time.h"
#include <utility>

using namespace devicedriver;

namespace sensor::stills {

std::vector<uint8_t> Link::Read(uint16_t address, size_t count)
{
    std::vector<uint8_t> answer(1 + count);
    Ask(address, answer);
    answer.erase(answer.begin());
    return answer;
}

int Link::ReadWord(uint16_t address)
{
    const auto bytes = Read(address, 2);
    return bytes[0] | bytes[1] << 8;
}

// ---- Records

RelayEntry RecordLink::Reach(int state)
{
    // States divisible by 16 take another kind of entry: 32 goes out as roundState, 33 as state.
    return {state % 16 ? Entry::state : Entry::roundState, 0, report::state, uint8_t(state)};
}

void RecordLink::Send(std::vector<Entry> entries)
{
    // An empty entry closes the list, and the length in the header counts it too.
    entries.push_back({});
    const auto bytes = std::as_bytes(std::span(entries));
    Message message(RelayHeader{uint16_t(sizeof(RelayHeader) + bytes.size())}, bytes);
    driver.Control(Request::Relay, message.All());
}

void RecordLink::Command(uint8_t code, int parameter, uint8_t completion)
{
    Send({Give(code, parameter)});
    if (completion) Send({Await(completion)});
}

void RecordLink::Ask(uint16_t address, std::span<uint8_t> answer)
{
    driver.ReadI2c(busAddress, address, 0, answer);
}

// ---- Packets

namespace {

namespace at = fcbMa130;

constexpr std::initializer_list<int> unlock = {at::unlock, 0xAA};
constexpr uint32_t usualWait = 2000, longWait = 5000; // ms

// Asks again and again until the condition holds, with a pause between two questions.
void Poll(uint32_t longest, uint32_t pause, const auto &isSo)
{
    const oslib::CCounter time;
    // The condition is asked at least once. The time is taken from the pauses or the clock,
    // whichever is further on.
    for (uint32_t waited = 0; !isSo(); waited += pause) {
        Require(std::max<uint64_t>(waited, time.ElapsedMs()) < longest, error::timeout);
        oslib::Sleep(pause);
    }
}

} // namespace

// Sends a packet. It begins with its length.
void PacketLink::Send(std::initializer_list<int> packet)
{
    // The length counts its own byte: the four values of Write make a packet that begins with 5.
    std::vector<uint8_t> bytes{uint8_t(1 + packet.size())};
    for (const int byte : packet) bytes.push_back(uint8_t(byte));
    driver.WriteI2c(busAddress, 0, RegisterBlock::noAddress, bytes);
}

void PacketLink::Ask(uint16_t address, std::span<uint8_t> answer)
{
    Send({at::read, address >> 8, address, int(answer.size()) - 1});
    driver.ReadI2c(busAddress, 0, RegisterBlock::noAddress, answer);
}

void PacketLink::Write(uint16_t address, int value) { Send({at::write, address >> 8, address, value}); }

void PacketLink::WriteWord(uint16_t address, int value)
{
    Send({at::write, address >> 8, address, value, value >> 8});
}

void PacketLink::Command(uint8_t code, int parameter, uint8_t completion)
{
    // Drops the reports of an earlier command, so that none of them passes for the answer to this one.
    if (unanswered) Poll(usualWait, 1, [this] { return TakeReport().code == 0; });
    // The flag is set before the write and cleared after it, so a write that fails leaves it set,
    // and the next Command drops old reports first.
    unanswered = true;
    WriteWord(at::commandRegister, code << 8 | uint8_t(parameter));
    unanswered = false;
    if (completion) Await(completion, completion == report::mirrored ? longWait : usualWait);
}

void PacketLink::Enter(int code, int parameter, int state, uint32_t longest)
{
    Command(uint8_t(code), parameter);
    Await(report::state, longest, state);
}

// Takes the next report from the module's queue. As the end of a search can be reported at any time, that
// report is kept for SearchReport.
PacketLink::Report PacketLink::TakeReport()
{
    const auto status = Read(at::status, 3);
    const Report next{status[2], status[1]};
    if (next.code == report::search) search = next.detail;
    if (next.code) Write(at::acknowledge, 3);
    return next;
}

uint8_t PacketLink::Await(uint8_t code, uint32_t longest, std::optional<int> detail)
{
    Report last{};
    // A timeout leaves unanswered set, while success puts back the value from before.
    const bool before = std::exchange(unanswered, true);
    Poll(longest, 1, [&] {
        last = TakeReport();
        // Without a wanted detail the last one is compared with itself, so any detail passes.
        return last.code == code && last.detail == detail.value_or(last.detail);
    });
    unanswered = before;
    return last.detail;
}

// Until the module is ready it doesn't answer at all.
void PacketLink::AwaitBoot()
{
    oslib::Sleep(1260);
    Poll(longWait, 35, [this] {
        Report next{};
        const KEM_RETURN_CODE code = CodeOf([&] { next = TakeReport(); });
        // A failed look counts as not ready yet and is repeated, but error::noCamera ends the wait
        // at once.
        Require(code != error::noCamera, code);
        return next.code == report::ready;
    });
    unanswered = false;
}

std::optional<uint8_t> PacketLink::SearchReport()
{
    TakeReport();
    return std::exchange(search, {});
}

uint8_t PacketLink::AskUnlocked(std::initializer_list<int> packet)
{
    uint8_t answer[2];
    // The unlock packet goes directly before the request, and the answer is read last; its first
    // byte is skipped.
    Send(unlock);
    Send(packet);
    driver.ReadI2c(busAddress, 0, RegisterBlock::noAddress, answer);
    return answer[1];
}

uint8_t PacketLink::ReadSetting(uint16_t address)
{
    return AskUnlocked({at::readSetting, address >> 8, address, 1});
}

uint8_t PacketLink::ReadMotor() { return AskUnlocked({at::readMotor, 0xF2, 0x35, 0x10, 0x00, 0x01}); }

void PacketLink::WriteSetting(uint16_t address, uint8_t value)
{
    Send(unlock);
    Send({at::writeSetting, address >> 8, address, value});
}

} // namespace sensor::stills
