// Accesses to the registers of sensor and board.
#pragma once
#include <cstddef>
#include <cstdint>

namespace devicedriver {

#pragma pack(push, 1)

namespace operation { // on registers
inline constexpr uint8_t write = 1, read = 2;
inline constexpr uint8_t writeTimer = 3; // in register messages: not of the chip, but of the board
} // namespace operation

struct RegisterBlock {
    // Flags. With `wait` a write ends only when the device answers again. The register's address has one
    // byte, unless a flag says that it has none or two.
    enum : uint8_t { wait = 1, noAddress = 2, wideAddress = 4 };
    uint8_t operation; // operation::write, ...
    uint8_t flags;
    uint16_t address;
    uint8_t bus;
    uint8_t length;
    uint8_t data[64];
};
static_assert(sizeof(RegisterBlock) == 70);

// What the firmware passes on to a camera module, and which reports of the module it then waits for. An entry
// of zeros ends the list.
struct RelayHeader {
    static constexpr size_t max = 64;
    uint16_t length; // of header and entries, in bytes
};
struct RelayEntry {
    enum Kind : uint8_t { // and what `first` and `second` are
        write = 1,        // register, value
        command = 2,      // parameter, code
        completion = 3,   // waits for a report: its code, 0
        firstCompletion = 0x13,
        state = 0x23,     // waits for a state: the code of its report, the state
        roundState = 0x63 // as `state`, for one that is a multiple of 16
    } kind;
    uint8_t reserved, first, second;
};
static_assert(sizeof(RelayEntry) == 4);

struct BoardRegisterHeader {
    enum : uint32_t { read, write };
    uint32_t count, operation;
};
struct BoardRegister {
    uint16_t address;
    uint32_t value;
};
static_assert(sizeof(BoardRegister) == 6);

// How a chip is reached through the board's bus controller.
struct RegisterBus {
    uint8_t kind;         // 0 serial, 1 I2C
    uint8_t addressBytes; // of the chip's registers
    uint8_t addressBits;
    uint8_t dataBytes, dataBits;
    uint8_t device; // on the bus
    uint16_t reserved;
    uint32_t clock; // Hz
};
static_assert(sizeof(RegisterBus) == 12);

// Register accesses that belong together: carried out in order, answered in place.
struct RegisterMessageHeader {
    // With one of these bits in its completion, a message goes into the selected set of the sequencer. It may
    // then carry bytes in place of accesses, as the kind of its bus says: whole requests that write
    // abilities, or an IoRecord.
    static constexpr uint32_t intoSet = 0xC0;
    static constexpr uint8_t quantityBytes = 3, flashBytes = 4;

    uint32_t count;
    uint32_t completion; // 1: all take effect between two frames, 2: at once
    RegisterBus bus;
};
static_assert(sizeof(RegisterMessageHeader) == 20);
struct RegisterAccess {
    uint8_t operation; // operation::write, ...
    uint8_t failed;    // out
    uint8_t addressBytes, dataBytes;
    uint32_t address, value;
};
static_assert(sizeof(RegisterAccess) == 12);

#pragma pack(pop)

} // namespace devicedriver
