// The second kind of link between an image sensor and its board. It is always up.
#pragma once
#include "devicedriver/cdriver.h"

namespace sensor {

class MipiLink {
public:
    // Clocks in MHz. Fails for a link that the board has no timing for.
    MipiLink(uint32_t pixelClock, uint32_t linkClock, int bits);

    bool IsWide() const { return record.timing[7] == 24; } // bits that the board takes at once; else 16
    void Configure(CDriver &driver) const;

private:
    struct {
        uint32_t pixelClock, linkClock;
        uint16_t timing[8];
    } record;
};

} // namespace sensor
