// The AD9895 of the older CCD cameras: it makes their timing and converts their signal. It can't be read, so
// the library keeps its registers in a shadow. A register has up to 6 bits. A wider value lies in a pair of
// them, the low half first.
#pragma once
#include "chips/ad9895.h"
#include "devicedriver/ad9895records.h"
#include "devicedriver/cdriver.h"
#include <bitset>
#include <optional>
#include <string_view>

namespace sensor::icx {

namespace reg = chips::ad9895;

struct RegisterRow {
    enum Kind : uint8_t { none, single, low, high } kind = none;
    uint8_t bits = 0;
};
RegisterRow RowOf(int address);
int FindRegister(std::string_view name); // its address; for a pair that of the low half

// A step of a chip's program (programs.h): a write to a register or a pair, by its name. With the name `sync`
// the value is a code for Ad9895::Sync.
struct Step {
    std::string_view name;
    int value;
};
inline constexpr std::string_view sync = "SYNC";

class Ad9895 {
public:
    explicit Ad9895(CDriver &driver) : driver(driver) {}
    void Forget(); // the chip was reset

    // These reach only the shadow. With the address of a pair's low half Get and Set mean the whole pair.
    int Get(int address) const;
    void Set(int address, int value);
    void SetHalf(int address, int value);

    // These send at once, even if the chip holds the value already.
    void Send(int address);
    void Write(int address, int value) { Set(address, value), Send(address); }

    // Sets consecutive registers or pairs in the shadow. Flush then sends those that the chip doesn't hold
    // yet, in few packets.
    void Put(int address, std::initializer_list<int> values);
    void Flush();

    void Send(const devicedriver::ad9895::GainRecord &record);
    void Send(const devicedriver::ad9895::TimingRecord &record);
    enum Code { hold = 3, release = 4, resume = 5 }; // hold and release nest
    void Sync(int code);
    void ResetTimingCore();

private:
    void SendRegisters(int address, int count);

    CDriver &driver;
    std::array<uint8_t, devicedriver::ad9895::registerCount> shadow{};
    std::bitset<devicedriver::ad9895::registerCount> held; // the chip has the shadow's value
    std::bitset<devicedriver::ad9895::registerCount> due;  // to be sent by the next Flush
    int holds = 0;                                         // without their release
};

// A camera's calibration: where the edges of its signals have to lie, for each pixel clock.
class Calibration {
public:
    Calibration() = default; // of a camera without one
    // Fails with notCalibrated or checksum, unless the camera may lack a calibration.
    Calibration(CDriver &driver, bool mayLack);

    bool IsMissing() const { return !block; }
    uint32_t FirstClock() const { return block ? block->firstClock : 0; }
    bool IsRetimed() const { return block && block->version >= 4; }
    void Put(Ad9895 &chip, uint32_t mhz) const;

private:
    std::optional<devicedriver::ad9895::Calibration> block;
};

} // namespace sensor::icx
