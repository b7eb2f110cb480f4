/*
 * Remembers what the chip's registers and the board's timers hold, so that only changes go over
 * the wire. Reads and masked writes take known values from here and ask the chip for the rest.
 * Send gathers the changes into one message and notes them at once; if it fails, they are
 * forgotten, and the next write goes out again. Registers in the wiring's uncached ranges are
 * never kept, so each access to them reaches the chip.
 */
#include "device/sensor/registers.h"
#include <algorithm>

namespace sensor {

uint32_t RegisterCache::Read(uint32_t address, uint8_t count)
{
    uint32_t value = 0;
    int i = 0;
    // All or nothing: if one unit of the value is unknown, the whole value is read anew.
    for (; i < count && Known(address + i); i++) value |= *Known(address + i) << wiring.Shift(i, count);
    if (i == count) return value;
    value = wiring.Read(driver, address, count);
    Keep(address, count, value);
    return value;
}

void RegisterCache::Write(uint32_t address, uint32_t value, uint32_t mask)
{
    const Register write{static_cast<uint16_t>(address), value, mask};
    Write({&write, 1});
}

void RegisterCache::WriteWord(uint32_t address, uint32_t value, uint32_t mask)
{
    const Register write{static_cast<uint16_t>(address), value, mask, 2};
    Write({&write, 1});
}

void RegisterCache::Send(std::span<const Register> registers, std::span<const Timer> timers,
                         Completion completion)
{
    // Outside of the lambda, as the undo below needs the list of what was noted.
    RegisterBatch changes;
    const auto send = [&] {
        for (const Timer &timer : timers) {
            if (Holds(timer)) continue;
            changes.timers.push_back(timer);
            knownTimers[timer.number] = timer.value;
        }
        for (const Register &write : registers) {
            // Asked of the cache, not of the chip, as an earlier write may still be on its way.
            if (Holds(write)) continue;
            // Only a partial mask needs the old value: with 0x1234 held, writing 0x56 under mask
            // 0xFF sends 0x1256. A full mask spares the chip a read.
            const uint32_t ones = wiring.Ones(write.count), kept = ones & ~write.mask;
            const uint32_t others = kept ? Read(write.address, write.count) & kept : 0;
            const uint32_t value = others | (write.value & write.mask & ones);
            changes.Write(write.address, value, write.count);
            Keep(write.address, write.count, value); // at once, as the list may have the register again
        }
        if (changes.registers.empty() && changes.timers.empty()) return;
        wiring.Write(driver, changes.registers, changes.timers, completion);
    };
    ChangeOrUndo(send, [&] { // nobody knows which of the writes have arrived
        for (const Timer &timer : changes.timers) knownTimers.erase(timer.number);
        for (const Register &write : changes.registers)
            for (int i = 0; i < write.count; i++) Place(static_cast<uint16_t>(write.address + i)).reset();
    });
}

void RegisterCache::WriteTogether(RegisterBatch neighbours)
{
    // One register that differs is enough to send them all, including those that already hold
    // their value.
    if (Holds(neighbours)) return;
    std::ranges::sort(neighbours.registers, {}, &Register::address);
    // Until the write has arrived nobody knows what the chip holds.
    for (const Register &write : neighbours.registers) Place(write.address).reset();
    wiring.WriteTogether(driver, neighbours.registers);
    for (const Register &write : neighbours.registers) Keep(write.address, 1, write.value);
}

bool RegisterCache::Holds(const RegisterBatch &batch) const
{
    const auto held = [this](const auto &write) { return Holds(write); };
    return std::ranges::all_of(batch.timers, held) && std::ranges::all_of(batch.registers, held);
}

// An unknown unit counts as different even if the mask leaves it out, so a write is rather sent
// once too often than lost.
bool RegisterCache::Holds(const Register &write) const
{
    for (int i = 0; i < write.count; i++) {
        const std::optional<uint32_t> &value = Known(write.address + i);
        const int shift = wiring.Shift(i, write.count);
        const uint32_t wanted = write.value >> shift, mask = write.mask >> shift & wiring.Ones(1);
        if (!value || (*value & mask) != (wanted & mask)) return false;
    }
    return true;
}

bool RegisterCache::Holds(const Timer &timer) const
{
    const auto found = knownTimers.find(timer.number);
    return found != knownTimers.end() && found->second == timer.value;
}

// Lists the accesses that would bring about the present state over another bus, without sending
// them. A timer must have been written before, as it can't be read back here; registers that
// aren't known are read from the chip.
std::vector<devicedriver::RegisterAccess> RegisterCache::Recall(const devicedriver::RegisterBus &bus,
                                                                std::span<const AddressRange> registers,
                                                                std::span<const uint8_t> timers)
{
    RegisterBatch now;
    for (const uint8_t number : timers) {
        Require(knownTimers.contains(number), error::unspecified);
        now.WriteTimer(number, knownTimers[number]);
    }
    for (const auto &[first, last] : registers)
        for (uint32_t address = first; address <= last; address++) now.Write(address, Read(address));
    // A copy, so that this cache goes on using its own bus.
    Wiring there = wiring;
    there.bus = bus;
    return there.Writes(now.registers, now.timers);
}

void RegisterCache::Invalidate()
{
    known = {};
    knownTimers.clear();
}

// Never makes a page: 0x1234 is entry 0x34 of page 0x12, and where that page is missing the shared
// empty value stands in.
const std::optional<uint32_t> &RegisterCache::Known(uint32_t address) const
{
    static constexpr std::optional<uint32_t> nothing;
    const Page *page = known[address >> 8 & 0xFF].get();
    return page ? (*page)[address & 0xFF] : nothing;
}

// Makes the page on first use. Its entries start out empty, so a page that exists doesn't mean
// that its registers are known.
std::optional<uint32_t> &RegisterCache::Place(uint16_t address)
{
    std::unique_ptr<Page> &page = known[address >> 8];
    if (!page) page = std::make_unique<Page>();
    return (*page)[address & 0xFF];
}

void RegisterCache::Keep(uint32_t address, int count, uint32_t value)
{
    // Holds the address by reference, so the loop below tests each unit by itself, and a value can
    // be kept in part.
    const auto covers = [&](const AddressRange &range) { return range.Has(address); };
    for (int i = 0; i < count; i++, address++)
        if (std::ranges::none_of(wiring.uncached, covers))
            Place(static_cast<uint16_t>(address)) = value >> wiring.Shift(i, count) & wiring.Ones(1);
}

} // namespace sensor
