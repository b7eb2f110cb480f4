// What the camera modules MCB1172 and FCB-MA130 understand. Most commands, reports and states are the same
// for both; their registers of 8 bits are not. The low byte of a longer value comes first.
#pragma once
#include <cstdint>

namespace chips::stills {

inline constexpr uint8_t busAddress = 31;

namespace command {
enum : uint8_t {
    exposureMode = 0x02,
    compensation = 0x06,
    backlight = 0x07,
    metering = 0x08,
    outputSwitch = 0x0A, // FCB-MA130
    lamp = 0x11,
    balance = 0x13,
    automaticMode = 0x21,
    takeStill = 0x31,
    leaveStill = 0x33,
    monitor = 0x34,
    sendStill = 0x36, // FCB-MA130
    movie = 0x37,
    moveLens = 0x43,
    focus = 0x44,
    scene = 0x51,         // MCB1172
    exposureLimit = 0x51, // FCB-MA130
    mirror = 0x52,
    blackLevel = 0x54,
    gain = 0x55,
    sharpness = 0x56,
    saturation = 0x58,
    halt = 0x5C, // MCB1172
    zoom = 0x61,
    settle = 0x71,
    fetch = 0x72,
    faces = 0x81,
    faceSetup = 0x82,   // FCB-MA130
    focusWindow = 0xA0, // FCB-MA130
};
}
namespace report {
enum : uint8_t {
    ready = 0xE1,
    zoomed = 0xE2,
    settled = 0xE5,
    mirrored = 0xE6,
    lensMoved = 0xE7,
    booted = 0xE8, // FCB-MA130
    stillTaken = 0xE9,
    state = 0xEA,
    sceneSet = 0xEB, // MCB1172
    started = 0xEC,
    halted = 0xED, // MCB1172
    fetched = 0xEF,
    outputSwitched = 0xF0, // FCB-MA130
    search = 0xF6,
};
}
// What the state's register holds. While the picture is stabilized, every phase but `halted` is one more, and
// so are the commands for monitor and movie.
namespace phase {
enum : uint8_t { monitor = 16, movie = 18, still = 32, sending = 48, halted = 128 };
}

// Exposure times in ms. Their codes count from 1.
inline constexpr double shutters[] = {0.2, 0.25, 1 / 3.,    0.4, 0.5, 2 / 3.,   0.8,      1,   1.25, 5 / 3.,
                                      2,   2.5,  10 / 3.,   4,   5,   20 / 3.,  25 / 3.,  10,  12.5, 50 / 3.,
                                      20,  25,   100 / 3.,  40,  50,  200 / 3., 250 / 3., 100, 125,  500 / 3.,
                                      200, 250,  1000 / 3., 400, 500, 650,      800,      1000};

namespace mcb1172 {
enum : uint8_t {
    monitorSize = 0x20, // a code
    monitorRate = 0x22, // half frames a second
    movieSize = 0x23,
    movieRate = 0x24,
    stillSize = 0x26,
    state = 0x33,
    shutter = 0x60,
    redBalance = 0x65, // that of blue comes next
    exposure = 0xB2,   // two bytes: 1/10 ms
    distance = 0xB5,   // a code
    faceCount = 0xE6,
    faces = 0xE7, // four bytes each
};
}
namespace fcbMa130 {
enum : uint16_t {
    commandRegister = 0x0001, // its parameter, then its code
    status = 0x0003,          // three bytes: the last are detail and code of the oldest report
    acknowledge = 0x0006,
    redBalance = 0x020A, // that of blue comes next
    shutter = 0x030E,
    state = 0x040A,
    exposure = 0x040D, // two bytes: 1/10 ms
    longestShutter = 0x090A,
    stillSize = 0x0A0A, // width, then height: two bytes each
    movieSize = 0x0C0E,
    movieRate = 0x0C14, // half frames a second
    faceCount = 0x0F10,
    faces = 0x0F20, // 16 bytes each
};
// The second byte of a packet, after its length. The motor and the settings have to be unlocked each time.
enum Packet : uint8_t {
    read = 1,
    write = 2,
    readMotor = 3,
    readSetting = 5,
    writeSetting = 6,
    unlock = 0x55
};
// Places of settings that the module keeps without power: how it boots, and a date with time.
enum : uint16_t {
    bootMode = 0xC320,
    yearAndMonth = 0xB302,
    day = 0xB402,
    hour = 0xB602,
    minute = 0xB702,
    second = 0xB802,
};
} // namespace fcbMa130

} // namespace chips::stills
