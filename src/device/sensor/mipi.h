// The MIPI link between an image sensor and its board. Unlike the LVDS link it is always up.
#pragma once
#include "devicedriver/cdriver.h"

namespace sensor {

class MipiLink {
public:
    // Clocks are in MHz. Fails for a link clock and depth that the board has no timing for.
    MipiLink(uint32_t pixelClock, uint32_t linkClock, int bits);

    bool IsWide() const { return record.timing[7] == 24; } // the board takes 24 bits at once, else 16
    void Configure(CDriver &driver) const;

private:
    struct {
        uint32_t pixelClock, linkClock;
        uint16_t timing[8];
    } record;
};

} // namespace sensor
