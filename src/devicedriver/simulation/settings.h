// The simulated cameras as simulation.ini describes them.
#pragma once
#include "devicedriver/boards.h"
#include "devicedriver/technologies.h"
#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace simulation {

struct CameraSettings {
    uint16_t sensorId = 19;
    uint8_t boardType = 0x60; // 0x80 and up: a network camera
    std::string serial = "4100000001";
    uint8_t cameraId = 1;
    enum class Picture { Scene, Ramp, Flat, File, White } picture = Picture::Scene;
    uint16_t level = 0;                   // of Flat
    std::string file = {};                // raw samples
    std::array<double, 3> light{1, 1, 1}; // on the scene: red, green, blue
    bool freePace = false;                // frames come as fast as buffers come back
    uint32_t lose = 0;                    // every n-th frame ends as a transfer failure
    uint32_t loseAbove = 0;               // MHz: but only at higher pixel clocks
    uint32_t fillAbove = 0;               // MHz: it counts its buffers, and at higher clocks they fill up
    uint32_t lens = 0;                    // the position at which its liquid lens is sharp; 0: it has none
    uint32_t unplug = 0;                  // the camera disappears after n frames
    uint16_t hotPixels = 0;
    uint32_t address = 0, group = 0; // of a network camera: its persistent address; the group it sends to
    uint32_t signal = 0;             // Hz on the input lines of a camera behind the SDK
    std::string calibration = {};    // of a CCD: a file, or "none"; empty: every clock is calibrated
    std::string section = {};        // of the file

    bool IsBehindSdk() const
    {
        return devicedriver::InterfaceOf(boardType) == devicedriver::interface::talvo;
    }
    devicedriver::Technology::Code GetTechnology() const
    {
        using namespace devicedriver;
        if (IsBehindSdk()) return Technology::Talvo;
        return IsOnUsb(boardType) ? Technology::Usb : Technology::Network;
    }
};

// Without the file there is one colour USB camera, and with an empty one none.
struct Description {
    std::vector<CameraSettings> cameras; // all, as they are written; without a board its type is 0
    std::vector<std::string> problems;   // not of cameras behind the SDK, which have keys of their own
};
Description ReadDescription();
std::vector<CameraSettings> ReadSettings(); // of the cameras that the library simulates itself

// Writes a problem in simulation.ini to standard error, each one once in a process.
void ReportProblem(const std::string &problem);

} // namespace simulation
