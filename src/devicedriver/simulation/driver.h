// The drivers of the simulated cameras: they answer like kernel drivers, out of this process.
#pragma once
#include "devicedriver/emulateddriver.h"
#include "devicedriver/simulation/camera.h"
#include "devicedriver/simulation/capture.h"

namespace simulation {

// Splits the requests in two: those that set up and run the capture go straight on to `capture`,
// while the others have functions of their own. Several drivers may hold the same camera, as each
// only shares its ownership.
class Driver final : public devicedriver::EmulatedDriver {
public:
    explicit Driver(std::shared_ptr<Camera> camera) : camera(std::move(camera)) {}
    // Closes here, while capture and camera still exist: once the destructor of the base runs,
    // this override can no longer be reached.
    ~Driver() override { Close(); }

    Status Open() override;
    void Close() override;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override;

    // The n-th request from now that this thread makes of any simulated camera fails; 0: none.
    static inline thread_local int failAt = 0;

private:
    // Declared without a bound, so its length is known only after the definition.
    static const devicedriver::RequestRow requests[];

    Status GetStatus(devicedriver::DeviceStatus &record);
    Status Reenumerate(devicedriver::Word &mode);
    Status SetClock(devicedriver::Word &mhz);
    // The direction is chosen at compile time, so that both share one body.
    template <bool write> Status AccessMemory(devicedriver::MemoryHeader &place, std::span<std::byte> data);
    uint32_t SizeOfArea(uint32_t area) override { return camera->MemorySize(area); }
    Status Command(devicedriver::PacketRecord &record);
    Status SensorRegisters(devicedriver::RegisterBlock &block);
    Status Relay(devicedriver::RelayHeader &header, std::span<devicedriver::RelayEntry> entries);
    Status BoardRegisters(devicedriver::BoardRegisterHeader &header,
                          std::span<devicedriver::BoardRegister> accesses);
    Status RegisterMessage(devicedriver::RegisterMessageHeader &header, std::span<std::byte> data);
    Status PixelTypes(devicedriver::CapabilityBlock &block);
    Status WriteAbility(devicedriver::AbilityHeader &header, std::span<std::byte> payload);
    Status ReadAbility(devicedriver::AbilityHeader &header, std::span<std::byte> payload);

    Status Configure(devicedriver::CaptureConfiguration &record) { return capture.Configure(record); }
    Status SetTimeouts(devicedriver::TransferTimeouts &record) { return capture.SetTimeouts(record); }
    Status SetFlash(devicedriver::IoRecord &record) { return capture.SetFlash(record); }
    Status SetCapture(devicedriver::CaptureRequest &request) { return capture.Answer(request); }

    // Has to stay above `capture`, whose initializer dereferences it: members are built in the
    // order of their declaration and destroyed in reverse, so capture never outlives the camera it
    // refers to.
    const std::shared_ptr<Camera> camera;
    Capture capture{*camera, queue};
};

} // namespace simulation
