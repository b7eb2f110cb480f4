// A liquid lens as the camera's firmware offers it, and how each type of lens board is best moved.
#pragma once
#include "devicedriver/abilityrecords.h"
#include "devicedriver/cdriver.h"
#include <atomic>
#include <chrono>
#include <optional>

namespace focus {

using std::chrono::milliseconds;

struct Move {
    uint32_t first; // the lens is held there for the drive time, and then goes to its target
    milliseconds drive, settling;
    bool operator==(const Move &) const = default;
};

struct LensType {
    static const LensType *Find(uint8_t board); // null for an unknown board

    uint8_t board;
    bool overshoots;                      // a pull beyond the target gets the liquid there sooner
    int drive;                            // ms that a lens takes to its target, if it isn't pulled beyond
    int settlingOnce, settlingContinuous; // ms

    Move Plan(const devicedriver::LensStatus &lens, uint32_t from, uint32_t to, bool continuous,
              double celsius) const;
};

class LensDrive {
public:
    explicit LensDrive(CDriver &driver) : driver(driver), atOpening(Ask()), position(atOpening.position) {}

    devicedriver::LensStatus Ask() const;
    const devicedriver::LensStatus &Range() const { return atOpening; }
    void Set(uint32_t target);
    void TrySet(uint32_t target); // doesn't fail: Restore makes up for a move that the camera didn't take
    void Restore() { Set(missed.value_or(position)); } // after the camera was without power
    uint32_t Position() const { return position; }     // as the last move reported it. Any thread

private:
    CDriver &driver;
    const devicedriver::LensStatus atOpening;
    std::atomic<uint32_t> position;
    std::optional<uint32_t> missed; // the target of the last move, if the camera didn't take it
};

} // namespace focus
