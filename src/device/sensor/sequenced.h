// Where a sensor keeps the settings that the camera's sequencer changes from frame to frame.
#pragma once
#include "device/sensor/board.h"
#include "device/sensor/registers.h"

namespace sensor {

struct Sequenced {
    struct Record {
        uint32_t ability = 0, bytes = 0; // of the board; ability 0: none
    };
    static const Record colorGains;

    // All places that hold one setting.
    struct Places {
        std::vector<AddressRange> registers;
        std::vector<uint8_t> timers = {};
        Record record = {0, 0}; // ignored if the board lacks the ability
    };

    RegisterCache &chip;
    devicedriver::RegisterBus bus = chip.Bus(); // by which the board's sequencer reaches the chip
    Places exposure, gain, x, y;
};
inline constexpr Sequenced::Record Sequenced::colorGains{ability::colorGains, 16};

} // namespace sensor
