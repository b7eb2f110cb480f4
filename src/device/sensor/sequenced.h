// Where a sensor keeps the settings that the camera's sequencer changes from frame to frame.
#pragma once
#include "device/sensor/board.h"
#include "device/sensor/registers.h"

namespace sensor {

struct Sequenced {
    // A record of the board.
    struct Quantity {
        uint32_t number = 0, bytes = 0; // 0: none
    };
    static const Quantity colorGains;

    // All that makes up one setting.
    struct Places {
        std::vector<AddressRange> registers;
        std::vector<uint8_t> timers = {};
        Quantity quantity = {0, 0}; // counts only where the board has it
    };

    RegisterCache &chip;
    Places exposure, gain, x, y;
};
inline constexpr Sequenced::Quantity Sequenced::colorGains{ability::colorGains, 16};

} // namespace sensor
