// The memory in which a simulated network camera keeps its images when it is told to. Any thread.
#pragma once
#include "devicedriver/abilityrecords.h"
#include "devicedriver/framequeue.h"
#include <atomic>
#include <functional>
#include <map>

namespace simulation {

class ImageMemory {
public:
    explicit ImageMemory(devicedriver::FrameQueue &queue) : queue(queue) {}

    devicedriver::Status Answer(const devicedriver::ImageMemoryCommand &record);
    bool IsOn() const { return on; }

    // Keeps the image that take puts into a slot of so many bytes, in place of the oldest if need be.
    devicedriver::ImageNotice Keep(size_t bytes, bool completes,
                                   const std::function<void(devicedriver::FrameQueue::Slot &)> &take);
    void BreakOff(); // the sequence under way stays incomplete

private:
    struct Image {
        std::vector<uint8_t> pixels;
        devicedriver::ImageInformation information;
    };
    devicedriver::Status Send(uint32_t handle);

    devicedriver::FrameQueue &queue;
    std::atomic<bool> on = false;

    std::mutex mutex;                 // of all below
    std::map<uint32_t, Image> images; // by their handles, which count up
    uint32_t nextHandle = 1, sequence = 0, number = 0, request = 0;
};

} // namespace simulation
