// The drivers of the simulated cameras: they answer like kernel drivers, out of this process.
#pragma once
#include "devicedriver/emulateddriver.h"
#include "devicedriver/simulation/camera.h"
#include "devicedriver/simulation/capture.h"

namespace simulation {

class Driver final : public devicedriver::EmulatedDriver {
public:
    explicit Driver(std::shared_ptr<Camera> camera) : camera(std::move(camera)) {}
    ~Driver() override { Close(); }

    Status Open() override;
    void Close() override;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override;

private:
    static const devicedriver::RequestRow requests[];

    Status Accept(std::span<std::byte>) { return devicedriver::status::success; }
    Status GetStatus(devicedriver::DeviceStatus &record);
    Status GetInformation(devicedriver::DeviceInformation &record);
    Status ReadMemory(std::span<std::byte> buffer);
    Status WriteMemory(std::span<std::byte> buffer);
    Status Command(devicedriver::PacketRecord &record);
    Status ControlBlock(std::span<std::byte> buffer);
    Status SensorRegisters(devicedriver::RegisterBlock &block);
    Status BoardRegisters(std::span<std::byte> buffer);
    Status RegisterMessage(std::span<std::byte> buffer);
    Status PixelTypes(devicedriver::CapabilityBlock &block);
    Status WriteFeature(std::span<std::byte> buffer);
    Status ReadFeature(std::span<std::byte> buffer);

    Status Announce(std::span<std::byte> list) { return queue.Announce(list); }
    Status Withdraw(std::span<std::byte> list) { return queue.Withdraw(list); }
    Status Exchange(std::span<std::byte> record) { return queue.Exchange(record); }
    Status ReadMessages(std::span<std::byte> record) { return queue.ReadStatus(record); }
    Status Configure(devicedriver::CaptureConfiguration &record) { return capture.Configure(record); }
    Status SetTimeouts(devicedriver::TransferTimeouts &record) { return capture.SetTimeouts(record); }
    Status SetFlash(devicedriver::IoRecord &record) { return capture.SetFlash(record); }
    Status SetCapture(devicedriver::CaptureRequest &request) { return capture.Answer(request); }
    Status TriggerWait(uint32_t &milliseconds);

    const std::shared_ptr<Camera> camera;
    std::atomic<uint32_t> triggerWait = 60'000; // ms
    Capture capture{*camera, queue};
};

} // namespace simulation
