// One simulated camera: its board with memory, firmware commands and abilities, and the chip behind it.
#pragma once
#include "devicedriver/camerarecords.h"
#include "devicedriver/driver.h"
#include "devicedriver/memoryrecords.h"
#include "devicedriver/simulation/chip.h"
#include "devicedriver/simulation/defects.h"
#include "devicedriver/simulation/lens.h"
#include "devicedriver/simulation/measuring.h"
#include "devicedriver/simulation/noise.h"
#include "devicedriver/simulation/ports.h"
#include "devicedriver/simulation/retouch.h"
#include "devicedriver/simulation/scene.h"
#include "devicedriver/simulation/sequencer.h"
#include "devicedriver/simulation/settings.h"
#include "devicedriver/simulation/stream.h"
#include <array>
#include <atomic>
#include <map>
#include <mutex>

namespace simulation {

using devicedriver::Status;

class Camera final : public Imager, public std::enable_shared_from_this<Camera> {
public:
    explicit Camera(const CameraSettings &settings);

    std::unique_ptr<devicedriver::IDriver> CreateDriver();

    const std::vector<Defect> defects = DefectsOf(settings);
    // It can keep images in a memory of its own, once it is told to.
    bool KeepsImages() const { return !devicedriver::IsOnUsb(settings.boardType); }

    // Whose camera it is: one driver at a time may have it open.
    Status Open(const void *owner);
    void Close(const void *owner);
    bool IsOpenFor(const void *driver) const { return owner == driver; }
    bool IsPlugged() const { return plugged; }
    void Unplug(); // and plugs it in again a second later
    void ReportChangesTo(std::shared_ptr<oslib::CEvent> event) { devicesChanged = std::move(event); }

    // The camera as lists show it.
    devicedriver::CameraRecord Describe(uint32_t deviceIndex);
    VxDeviceInfo GetInformation(uint32_t deviceIndex); // without what only the network knows
    bool IsInUse() const { return owner != nullptr; }
    bool IsAwaited() const { return isAwaited; } // in use, or it was when it was unplugged

    // The board's answers to requests.
    devicedriver::DeviceStatus GetStatus();
    Status AccessMemory(const devicedriver::MemoryHeader &place, std::span<std::byte> data, bool write);
    uint32_t MemorySize(uint32_t area);         // 0: there is none
    void Command(devicedriver::Packet &packet); // the reply comes in the packet
    Status AccessRegisters(devicedriver::RegisterBlock &block);
    Status Relay(std::span<const devicedriver::RelayEntry> entries);
    // ns, of the board's clock for PWM and debouncing.
    uint32_t Tick() const { return devicedriver::IsOnUsb(settings.boardType) ? 50 : 16; }
    bool TakesStills() const { return model.stills; }
    bool HasSentStill();
    // What a list writes takes effect between two frames.
    void Access(const devicedriver::RegisterBus &bus, std::span<devicedriver::RegisterAccess> accesses);
    Status KeepInSet(const devicedriver::RegisterMessageHeader &header, std::span<const std::byte> data);
    void AccessBoardRegisters(std::span<devicedriver::BoardRegister> accesses, bool write);
    Status WriteAbility(uint32_t ability, std::span<const std::byte> payload, uint32_t operation);
    Status ReadAbility(uint32_t ability, std::span<std::byte> payload);
    uint64_t PixelTypes() const;
    Readout GetReadout() override;
    Retouch GetRetouch();
    std::vector<Correction::Pixel> CorrectedPixels();
    std::vector<devicedriver::NoiseWord> NoiseWords(); // none while the board corrects no noise
    void EndFrame();                                   // a frame is over, also one that was lost
    uint16_t IoState();                                // of the I/O lines, as frames carry it
    void Regulate(double brightness) override;
    std::array<double, 3> ColorGains() override;
    MeasuringArea GetMeasuringArea(uint32_t ability);
    std::atomic<uint32_t> clockMHz = 0; // the pixel clock, as the driver was told
    const Scene &GetScene() override;

    std::atomic<uint32_t> triggers = 0; // frames that were triggered, until somebody resets them
    Stream stream;

private:
    void PlugIn();
    void MakeChip();
    uint8_t Id();
    Status WriteCorrection(uint32_t ability, std::span<const std::byte> payload, uint32_t operation);
    uint32_t Abilities() const; // one bit each
    bool HasSecondLink() const
    {
        return model.secondLink && devicedriver::KindOfBoard(settings.boardType).smallLogic;
    }
    bool HasFullRateLink() const
    {
        return model.fullRateLink && !HasSecondLink() &&
               devicedriver::InterfaceOf(settings.boardType) == devicedriver::interface::usb3;
    }
    Lens NewLens() const { return {settings.lens, 0.01}; }
    void OperateChip(devicedriver::Packet &packet);
    void WriteConfiguration(uint16_t address, uint32_t value);
    uint32_t ReadConfiguration(uint16_t address);
    void CarryOut(const devicedriver::RegisterBus &bus, devicedriver::RegisterAccess &access);
    Readout ReadChip();
    // The record by which an ability is used now; empty until one is written.
    std::span<const std::byte> RecordNow(uint32_t ability) const;

    std::atomic<const void *> owner = nullptr;
    std::atomic<bool> plugged = true, isAwaited = false;
    std::shared_ptr<oslib::CEvent> devicesChanged;

    std::mutex mutex; // of all below
    std::unique_ptr<Chip> chip;
    std::unique_ptr<Scene> scene;
    Retouch retouch;
    Correction correction;
    NoiseCorrection noise;
    Sequencer sequencer;
    std::map<uint8_t, uint32_t> timers;
    std::map<uint32_t, std::vector<std::byte>> memory, abilities;
    std::map<uint16_t, uint32_t> configuration, registers; // of the board
    Ports ports{Tick()};
    Lens lens = NewLens();
};

} // namespace simulation
