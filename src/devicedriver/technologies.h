// The technologies by which cameras are reached. Each is a row here and a folder with its drivers; README.md
// says what they must do.
#pragma once
#include "devicedriver/driver.h"

namespace devicedriver {

struct Technology {
    enum Code : uint32_t { Usb = 1, Network = 2, Multicast = 16, Talvo = 32 } code;
    uint32_t idBase;     // a camera's device id is this plus its index, which counts from 1
    uint32_t lastId;     // by which a camera is reached while it is closed
    uint32_t firstEvent; // a camera came. +1: one went; +2: either. 0: it has no events of its own
    using Maker = std::unique_ptr<ISystemDriver>();
    Maker *makeDriver = nullptr;  // null: no camera is reached by it
    bool (*isWanted)() = nullptr; // null: always; else the application switches the technology on and off

    bool Has(uint32_t deviceId) const { return deviceId > idBase && deviceId <= lastId; }
};

std::span<const Technology> Technologies(); // by their ids, rising
const Technology &TechnologyOf(Technology::Code code);
const Technology &TechnologyOfDeviceId(uint32_t id);

// For tests with a driver of their own: it takes the place of the technology's. The list of cameras asks the
// makers once, when it is first used.
void ReplaceMaker(Technology::Code code, Technology::Maker *maker);

} // namespace devicedriver
