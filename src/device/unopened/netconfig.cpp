/*
 * Wraps requests to network cameras into messages for the system driver, which the camera list
 * passes on. The configuration calls turn a device id into the driver's index and go through
 * AskNetwork, and the logic registers are reached by such configuration blocks.
 */
#include "device/unopened/netconfig.h"
#include "device/cameralist.h"
#include "devicedriver/message.h"
#include <cstring>

using namespace devicedriver;

namespace {

NetworkHeader CameraOf(uint32_t deviceId)
{
    const Technology &technology = TechnologyOfDeviceId(deviceId);
    Require(technology.code == Technology::Network, error::notSupported);
    // The driver counts from 0, so the technology's base is taken off the id.
    return {.index = deviceId - technology.idBase};
}

} // namespace

void AskNetwork(Request request, NetworkHeader receiver, std::span<const std::byte> data,
                std::span<std::byte> answer)
{
    receiver.length = static_cast<uint32_t>(data.size());
    Message message(receiver, data.size() + networkPadding);
    std::ranges::copy(data, message.Data().begin());
    CCameraList::Instance().Control(Technology::Network, request, message.All());
    // The answer starts at the very beginning of the message, where the header was, and not behind
    // it.
    std::ranges::copy(message.All().first(answer.size()), answer.begin());
}

void ReadDeviceConfiguration(uint32_t deviceId, std::span<std::byte> block)
{
    // One block can serve as both, as the data is copied into the message before the answer is
    // written back.
    AskNetwork(Request::ReadDevice, CameraOf(deviceId), block, block);
}

void WriteDeviceConfiguration(uint32_t deviceId, std::span<const std::byte> block)
{
    AskNetwork(Request::WriteDevice, CameraOf(deviceId), block);
}

uint32_t ReadLogic(uint32_t deviceId, uint32_t area, uint32_t address)
{
    uint32_t value = 0;
    devicedriver::LogicBlock block{.area = area, .address = address, .size = sizeof value};
    ReadDeviceConfiguration(deviceId, BytesOf(block));
    std::memcpy(&value, block.data, sizeof value);
    return value;
}

void WriteLogic(uint32_t deviceId, uint32_t area, uint32_t address, uint32_t value)
{
    // The value is followed by a mask of all ones, so all 32 bits are written. The size in the
    // block counts the value alone.
    const uint32_t withMask[] = {value, UINT32_MAX};
    devicedriver::LogicBlock block{.area = area, .address = address, .size = sizeof value};
    std::memcpy(block.data, withMask, sizeof withMask);
    WriteDeviceConfiguration(deviceId, BytesOf(block));
}
