// Requests to the adapters and cameras of the network, through its system driver. No camera need be open.
#pragma once
#include "devicedriver/networkrecords.h"
#include "devicedriver/requests.h"
#include <span>

// Sends the data to the adapter or camera that the header names. The answer, if one is wanted, is at most as
// long as the data.
void AskNetwork(devicedriver::Request request, devicedriver::NetworkHeader receiver,
                std::span<const std::byte> data, std::span<std::byte> answer = {});

// Blocks of a camera's configuration, which their first word names. The answer comes in the block.
void ReadDeviceConfiguration(uint32_t deviceId, std::span<std::byte> block);
void WriteDeviceConfiguration(uint32_t deviceId, std::span<const std::byte> block);

// A register of 32 bits in a camera's logic.
uint32_t ReadLogic(uint32_t deviceId, uint32_t area, uint32_t address);
void WriteLogic(uint32_t deviceId, uint32_t area, uint32_t address, uint32_t value);
