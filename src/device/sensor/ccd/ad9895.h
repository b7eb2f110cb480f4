// The AD9895 of the older CCD cameras: it makes their timing and converts their signal. It can't be read, so
// a shadow keeps its registers. They have up to 6 bits; a wider value lies in a pair, the low half first.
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
int FindRegister(std::string_view name); // of a pair the low half

// A write to a register or a pair, by its name; or a code for Ad9895::Sync.
struct Step {
    std::string_view name;
    int value;
};
inline constexpr std::string_view sync = "SYNC";

class Ad9895 {
public:
    explicit Ad9895(CDriver &driver) : driver(driver) {}
    void Forget(); // it was reset

    // The shadow alone. At the low half of a pair these two mean both halves.
    int Get(int address) const;
    void Set(int address, int value);
    void SetHalf(int address, int value);

    // At once, whatever the chip holds.
    void Send(int address);
    void Write(int address, int value) { Set(address, value), Send(address); }

    // Consecutive registers or pairs. Flush sends those that the chip doesn't hold, in few packets.
    void Put(int address, std::initializer_list<int> values);
    void Flush();

    void Send(const devicedriver::ad9895::GainRecord &record);
    void Send(const devicedriver::ad9895::TimingRecord &record);
    enum Code { hold = 3, release = 4, resume = 5 }; // the first two nest
    void Sync(int code);
    void ResetTimingCore();

private:
    void SendRegisters(int address, int count);

    CDriver &driver;
    std::array<uint8_t, devicedriver::ad9895::registerCount> shadow{};
    std::bitset<devicedriver::ad9895::registerCount> held, due; // by the chip; for the next flush
    int holds = 0;
};

// Where the edges of a camera's signals have to lie, for each pixel clock.
class Calibration {
public:
    Calibration() = default; // none
    // Fails with notCalibrated or checksum, unless the camera may do without.
    Calibration(CDriver &driver, bool mayLack);

    uint32_t FirstClock() const { return block ? block->firstClock : 0; }
    bool IsRetimed() const { return block && block->version >= 4; }
    void Put(Ad9895 &chip, uint32_t mhz) const;

private:
    std::optional<devicedriver::ad9895::Calibration> block;
};

} // namespace sensor::icx
