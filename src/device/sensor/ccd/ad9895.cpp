/*
 * Keeps a shadow of the chip's registers and sends changes to it in packets, and fills the timing
 * registers from a calibration block in the camera's memory. Put compares new values with the
 * shadow and marks what differs or was never sent; nothing goes out until Flush collects the
 * marked registers. Set alone changes just the shadow and needs a Send after it. Gains and frame
 * timing travel as records instead, with the shadow updated alongside.
 */
#include "device/sensor/ccd/ad9895.h"
#include <algorithm>
#include <zlib.h>

namespace sensor::icx {

namespace records = devicedriver::ad9895;
using records::dataOffset, records::GainRecord, records::TimingRecord;

namespace {

constexpr int halfBits = 6, largestHalf = 63, largestPair = 4095;

int SizeAt(int address) { return RowOf(address).kind == RegisterRow::low ? 2 : 1; }

Packet PacketOf(records::Operation operation, int code = 0)
{
    return Packet(Packet::OperateAd9895).Put(2, operation).Put(3, static_cast<uint8_t>(code));
}

} // namespace

// ---- Registers

void Ad9895::Forget()
{
    // With nothing held, the next Put of a register marks it even if its value equals the zero in
    // the shadow.
    shadow = {};
    held = due = {};
    holds = 0;
}

int Ad9895::Get(int address) const
{
    return shadow[address] | (SizeAt(address) == 2 ? shadow[address + 1] << halfBits : 0);
}

void Ad9895::SetHalf(int address, int value)
{
    const RegisterRow row = RowOf(address);
    Require(row.kind != row.none, error::unspecified);
    if (row.kind == row.single) value = std::min(value, largestHalf);
    shadow[address] = static_cast<uint8_t>(value & ((1 << row.bits) - 1));
    // From here on the chip may differ from the shadow. SendRegisters sets the mark again, or Put,
    // if the value turns out to be the old one.
    held[address] = false;
}

void Ad9895::Set(int address, int value)
{
    if (SizeAt(address) == 1) return SetHalf(address, value);
    // A pair splits at 6 bits: 100 becomes 36 in the low half and 1 in the high one. Larger values
    // stop at 4095.
    value = std::min(value & 0xFFFF, largestPair);
    SetHalf(address, value);
    SetHalf(address + 1, value >> halfBits);
}

void Ad9895::SendRegisters(int address, int count)
{
    Packet packet = PacketOf(records::registers, count).Put(4, static_cast<uint16_t>(address));
    for (int i = 0; i < count; i++) packet.Put(dataOffset + i, shadow[address + i]);
    driver.Send(packet, dataOffset + count);
    for (int i = address; i < address + count; i++) held[i] = true, due[i] = false;
}

void Ad9895::Send(int address)
{
    const RegisterRow row = RowOf(address);
    Require(row.kind == row.single || row.kind == row.low, error::unspecified);
    SendRegisters(address, SizeAt(address));
}

void Ad9895::Put(int address, std::initializer_list<int> values)
{
    for (const int value : values) {
        const int before = Get(address), last = address + SizeAt(address) - 1;
        // This has to be read before Set, which clears both marks. A value that was put but not
        // yet flushed isn't held, so putting it again keeps it due.
        const bool known = held[address] && held[last];
        Set(address, value);
        held[address] = held[last] = known && Get(address) == before;
        due[address] = due[last] = !held[address];
        address = last + 1;
    }
}

void Ad9895::Flush()
{
    for (int first = 0; due.any(); first++) {
        // A run ends at the first register that isn't due, or when the next one or pair would
        // exceed the packet. The rest of a long run is still due, and the outer loop reaches it
        // later.
        int end = first; // the halves of a pair stay in one packet
        while (end < records::registerCount && due[end] && end + SizeAt(end) <= first + records::maxInPacket)
            end += SizeAt(end);
        if (end > first) SendRegisters(first, end - first);
    }
}

void Ad9895::ResetTimingCore()
{
    // Both values have to reach the chip. With Put, the 1 would replace the 0 in the shadow before
    // Flush sent anything.
    Write(reg::coreRuns, 0);
    Write(reg::coreRuns, 1);
}

// ---- Records, which the firmware writes into the registers itself

void Ad9895::Send(const GainRecord &record)
{
    // Set leaves these registers not held, so a later Put sends them again even if they are
    // unchanged.
    Set(reg::masterGain, record.master.Value());
    Set(reg::blackLevel, record.blackLevel.Value());
    for (int address = reg::colorGains; const uint8_t code : record.colors) Set(address++, code);
    driver.Send(PacketOf(records::gains).Put(dataOffset, record), dataOffset + sizeof record);
}

void Ad9895::Send(const TimingRecord &record)
{
    Set(reg::frameLines, record.lines.Value());
    Set(reg::shutterPulses, record.pulses.Value());
    driver.Send(PacketOf(records::timing).Put(dataOffset, record), dataOffset + sizeof record);
}

void Ad9895::Sync(int code)
{
    // Holds nest: of hold, hold, release, release just the first and the last are sent. A release
    // without a hold is sent too.
    if (code == hold && holds++ > 0) return;
    if (code == release && holds > 0 && --holds > 0) return;
    driver.Send(PacketOf(records::sync, code), 4);
}

// ---- Calibration

using Block = records::Calibration;

Calibration::Calibration(CDriver &driver, bool mayLack)
{
    const auto read = driver.ReadMemory<Block>(memoryMap.ad9895Calibration);
    const bool exists =
        read.tag == Block::mark && read.length == Block::usualLength && read.firstClock < Block::clocks;
    const auto *summed = reinterpret_cast<const Bytef *>(&read) + sizeof read.tag;
    // A checksum of 0 counts as none and is accepted. The sum leaves out the tag and the checksum
    // itself.
    const bool whole =
        !read.checksum || read.checksum == crc32(0, summed, Block::usualLength - sizeof read.checksum);
    if (exists && whole)
        block = read;
    else
        Require(mayLack, exists ? error::checksum : error::notCalibrated);
}

void Calibration::Put(Ad9895 &chip, uint32_t mhz) const
{
    if (!block) return;
    // Clocks below the first one that was measured take its values. In the oldest blocks that is the usual
    // one, whatever they say.
    constexpr uint32_t usual = Block::usualFirstClock;
    const uint32_t first =
        std::max(block->firstClock ? block->firstClock : usual, block->version ? 0 : usual);
    const auto of = [&](int table) -> int {
        constexpr int slowPhase = 50;
        if (table == Block::outputPhase && !block->firstClock && mhz < usual) return slowPhase;
        // If the first measured clock is 10 and the version isn't 0, 7 MHz reads entry 10. The
        // retimed tables are read at the clock itself.
        return block->tables[table][table < Block::retimedShp ? std::max(mhz, first) : mhz];
    };
    const int sampling = IsRetimed() ? Block::retimedShp : Block::shp, drive = Block::drives;
    chip.Put(reg::outputPhase, {of(Block::outputPhase)});
    chip.Put(reg::outputDelay, {of(Block::outputDelay)});
    chip.Put(reg::h1Edges, {of(Block::h1Rise), of(Block::h1Fall)});
    chip.Put(reg::h3Edges,
             {of(Block::h3Rise), of(Block::h3Fall), of(drive), of(drive + 1), of(drive + 2), of(drive + 3)});
    chip.Put(reg::resetEdges, {of(Block::resetRise), of(Block::resetFall), of(Block::resetDrive),
                               of(sampling), of(sampling + 1)});
}

} // namespace sensor::icx
