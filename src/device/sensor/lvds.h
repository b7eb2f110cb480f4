// The serial lanes between an image sensor and its board, seen from the board.
#pragma once
#include "devicedriver/cdriver.h"
#include "vexo.h"

namespace sensor {

// The board's two registers for the link. Each word replaces the bits of its mask.
struct LvdsWords {
    uint32_t control, controlMask = 0x3FFFF;
    uint32_t configuration = 0, configurationMask = UINT32_MAX;
};

// What most families have to say in the control word.
struct LvdsFormat {
    static constexpr uint8_t eightBits = 1;

    uint32_t clock = 0;              // MHz
    uint8_t lanes = 0;               // 2, 4 or 8
    uint8_t depth = VX_BIT_DEPTH_10; // of the samples: VX_BIT_DEPTH_... or eightBits
    uint8_t rate = 1;                // class of the pixel clock: 1, 2 or 4
    bool newerNetwork = false;       // newer network boards divide the clocks into other ranges
    LvdsWords Words() const;
};

class LvdsLink {
public:
    explicit LvdsLink(CDriver &driver, uint32_t settleMs = 10) : driver(driver), settleMs(settleMs) {}

    void Configure(const LvdsWords &words); // only while the link is down
    void PowerUp();
    void PowerDown();

private:
    enum class State { Unknown, Down, Up };
    void Change(uint16_t address, uint32_t clear, uint32_t set);
    void WaitForStatus(uint32_t bit, bool set, uint32_t milliseconds);

    CDriver &driver;
    const uint32_t settleMs; // after this time errors of the link would show
    State state = State::Unknown;
};

} // namespace sensor
