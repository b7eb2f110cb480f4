// What the firmware of the older CCD cameras takes for their AD9895, and what the factory has measured of it.
#pragma once
#include "devicedriver/memorymap.h"
#include <array>
#include <cstdint>

namespace devicedriver::ad9895 {

// A packet has its operation in byte 2, a code or a count in byte 3, an address in 4 and 5, and then data.
enum Operation : uint8_t { sync = 1, registers = 6, gains = 7, timing = 8 };
inline constexpr int dataOffset = 6, registerCount = 672, maxInPacket = 7;

class Word { // the high byte first
public:
    Word(int value = 0) : high(static_cast<uint8_t>(value >> 8)), low(static_cast<uint8_t>(value)) {}
    int Value() const { return high << 8 | low; }
    bool operator==(const Word &) const = default;

private:
    uint8_t high, low;
};

struct GainRecord {
    Word master, blackLevel;
    std::array<uint8_t, 4> colors; // blue, green twice, red
    bool operator==(const GainRecord &) const = default;
};
static_assert(sizeof(GainRecord) == 8);

// For a trigger the chip runs a frame up to the stop line, to expose, and then one to read out.
struct TimingRecord {
    Word firstPulses = 0, stopLine = 0, shortPulses = 0; // of the shutter, in that first frame
    Word minLines = 0, pulses = 0, lines = 0;            // of a frame that comes by itself
    uint8_t reserved = 0;
    Word firstLine = 0;   // of the picture
    Word wholeFrames = 0; // that are exposed besides
    Word gateMask = 0;
    std::array<uint8_t, 39> unused = {};
    bool operator==(const TimingRecord &) const = default;
};
static_assert(sizeof(TimingRecord) == 58);

struct [[gnu::packed]] Calibration {
    using Tag = std::array<char, 3>;
    static constexpr Tag mark{'C', 'C', 'D'};
    static constexpr uint16_t usualLength = 736;
    static constexpr int clocks = 42, usualFirstClock = 8;
    enum Table {
        shp, // the edges at which a pixel is sampled
        shd,
        outputDelay,
        outputPhase,
        drives, // of H1 to H4
        resetDrive = drives + 4,
        resetRise,
        resetFall,
        h1Rise,
        h1Fall,
        h3Rise,
        h3Fall,
        retimedShp, // from version 4 on
        retimedShd,
        tableCount
    };

    Tag tag;
    uint16_t length;                    // from here on
    uint8_t tables[tableCount][clocks]; // by MHz
    uint8_t firstClock;                 // that was measured; 0: the usual one
    uint8_t reserved1, version, reserved2[13];
    uint32_t checksum; // zlib's, from the length on; 0: none
};
static_assert(sizeof(Calibration) == sizeof(Calibration::Tag) + Calibration::usualLength &&
              sizeof(Calibration) == memoryMap.ad9895Calibration.size);

} // namespace devicedriver::ad9895
