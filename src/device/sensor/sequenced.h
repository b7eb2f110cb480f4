// Where a sensor keeps the settings that the camera's sequencer changes from frame to frame.
#pragma once
#include "device/sensor/board.h"
#include "device/sensor/registers.h"

namespace sensor {

struct Sequenced {
    // A record that the board keeps, by the number of its ability.
    struct Quantity {
        uint32_t number = 0, bytes = 0; // number 0: none
    };
    static const Quantity colorGains;

    // All places that hold one setting.
    struct Places {
        std::vector<AddressRange> registers;
        std::vector<uint8_t> timers = {};
        Quantity quantity = {0, 0}; // ignored if the board lacks the ability
    };

    RegisterCache &chip;
    Places exposure, gain, x, y;
};
inline constexpr Sequenced::Quantity Sequenced::colorGains{ability::colorGains, 16};

} // namespace sensor
