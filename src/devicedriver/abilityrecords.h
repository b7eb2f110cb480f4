// The records by which a board's abilities are used. Those that are only a few numbers have no struct, but
// stand in boards.h.
#pragma once
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

namespace devicedriver {

#pragma pack(push, 1)

struct AbilityHeader {
    enum Operation : uint32_t {
        pass = 0,  // the payload is a command, or more pieces follow; or what it describes is switched off
        apply = 16 // the payload comes into force, with all pieces before it
    };
    uint32_t ability;
    uint32_t operation;
    uint32_t length; // of the payload behind it
};

// Switches a board's own correction of hot pixels off, before it gets a list.
struct HotPixelSwitch {
    static constexpr uint32_t ability = 0, operation = 1; // for the header
    uint32_t on = 0;
    uint32_t fixed[2] = {1, 0};
};
static_assert(sizeof(HotPixelSwitch) == 12);

// A piece of the list that a board corrects. The last one switches the correction on.
struct HotPixelChunk {
    static constexpr uint32_t ability = 0x1;
    static constexpr uint32_t store = 1, storeAndUse = 7; // commands
    static constexpr size_t size = 100, maxPixels = 383, maxWithTrailer = 1023;
    uint32_t command = store;
    uint32_t total = 0; // in the last piece. total, first and count are coordinates, two a pixel
    uint32_t reserved = 0;
    uint32_t first = 0, count = 0;
    struct Pixel {
        uint16_t y, x;
    } pixels[size] = {};
};
static_assert(sizeof(HotPixelChunk) == 420);

// The correction of one column's noise: (sample - offset) * gain, on a scale of 12 bits.
struct NoiseWord {
    uint32_t bits = 0;
    static NoiseWord Of(double gain, double offset)
    {
        const auto field = [](double value, double max) {
            return static_cast<uint32_t>(std::clamp(value + 0.5, 0.0, max));
        };
        return {field(gain * 65536, 0x1FFFF) | field(offset * 16, 0x1FFF) << 18};
    }
    double Gain() const { return (bits & 0x3FFFF) / 65536.0; }
    double Offset() const { return (bits >> 18) / 16.0; }
};

// Gives a board the entries for all columns, one after the other, and switches its correction of their noise.
struct NoiseCommand {
    static constexpr uint32_t ability = 0x400000;
    enum : uint32_t { off, on, begin, add, end };
    using Entry = std::array<uint8_t, 5>; // a NoiseWord and a 0; older tables use all five bytes
    uint32_t operation;
    Entry entry = {};
};
static_assert(sizeof(NoiseCommand) == 9);

// The liquid lens of a lens board: what it reports, and how it is moved.
struct LensStatus {
    static constexpr uint32_t ability = 0x08000000;
    uint32_t min, max, step, position, reserved[2];
};
struct LensCommand {
    static constexpr uint32_t move = 1; // the command
    uint32_t command = move, position = 0, reserved = 0;
};

// Half of a board's table of curves: start and end of 32 pieces, in 4096ths.
struct CurveRecord {
    static constexpr uint32_t ability = 0x4;
    static constexpr uint32_t lower = 13, upper = 17;    // commands
    static constexpr uint32_t forced = 2, ownCurve = 32; // are added to a command
    static constexpr size_t size = 64;
    uint32_t command = 0;
    uint16_t values[3][size] = {};
    bool operator==(const CurveRecord &) const = default;
};
static_assert(sizeof(CurveRecord) == 388);

// The payload of the ability by which a network camera keeps its images.
struct ImageMemoryCommand {
    static constexpr uint32_t ability = 0x20000;
    static constexpr size_t maxHandles = 32;
    enum : uint32_t { transfer = 1, release = 2, setMode = 3 };
    enum : uint32_t { on = 1, off = 2 };
    struct List {
        uint8_t count;
        uint32_t handles[maxHandles];
    };
    uint32_t command;
    uint32_t reserved = 0;
    union {
        List list = {}; // of the images to transfer or release
        uint32_t value; // of the mode
    };
};
static_assert(sizeof(ImageMemoryCommand) == 137);

// The payload of the sequencer's ability.
struct SequencerCommand {
    static constexpr uint32_t ability = 0x200000, sets = 32, paths = 2;
    enum : uint32_t {
        reset,
        run,
        configure,
        selectQuantity,
        enableQuantity,
        selectSet,
        storeSet, // empties the selected set, which register messages then fill
        ofSet,    // what it does is the firmware's matter
        status,   // read
        startSet,
        selectPath,
        pathNext,
        pathSource,
        pathActivation,
        capabilities, // read
    };
    uint32_t command, value;
};
static_assert(sizeof(SequencerCommand) == 8);

#pragma pack(pop)

} // namespace devicedriver
