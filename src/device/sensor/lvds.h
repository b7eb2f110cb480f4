// The serial lanes between an image sensor and its board, seen from the board.
#pragma once
#include "devicedriver/cdriver.h"

namespace sensor {

struct LvdsFormat {
    uint32_t clock = 0;      // MHz
    uint8_t lanes = 0;       // 2, 4 or 8
    uint8_t depth = 2;       // of the samples: 1 8 bits, 2 10 bits, 4 12 bits
    uint8_t rate = 1;        // class of the pixel clock: 1, 2 or 4
    bool type8Ato8C = false; // these boards divide the clocks into other ranges
    uint32_t ControlWord() const;
};

class LvdsLink {
public:
    explicit LvdsLink(CDriver &driver) : driver(driver) {}

    void Configure(const LvdsFormat &format); // only while the link is down
    void PowerUp();
    void PowerDown();

private:
    enum class State { Unknown, Down, Up };
    void ChangeControl(uint32_t clear, uint32_t set);
    void WaitForStatus(uint32_t bit, bool set, uint32_t milliseconds);

    CDriver &driver;
    State state = State::Unknown;
};

} // namespace sensor
