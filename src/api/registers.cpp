// For those who know the hardware: registers of board and sensor, and the devices on the camera's buses.
#include "api/call.h"
#include "core/settings.h"
#include "device/sensor/registermap.h"
#include "device/sensor/timinggenerator.h"
#include "device/unopened/netconfig.h"
#include <cstring>

namespace {

using namespace api;
using devicedriver::LogicBlock;
using Bytes = std::span<std::byte>;
using Given = std::span<const std::byte>;

// ---- Spaces of registers

constexpr size_t wordBytes = sizeof(uint32_t);
constexpr sensor::Wiring ofBoard{sensor::Wiring::Transport::Board, sensor::boardBus};

// The first bytes as a word. If there are fewer than four, they are its lowest.
uint32_t WordOf(Given bytes)
{
    uint32_t word = 0;
    std::memcpy(&word, bytes.data(), std::min(bytes.size(), wordBytes));
    return word;
}

void PutWord(uint32_t word, Bytes bytes)
{
    std::memcpy(bytes.data(), &word, std::min(bytes.size(), wordBytes));
}

uint16_t BoardAddress(uint32_t first, size_t bytes)
{
    Require(first + (bytes - 1) / wordBytes <= UINT16_MAX);
    return static_cast<uint16_t>(first);
}

void ReadBoard(CDevice &camera, uint32_t first, Bytes data)
{
    uint16_t address = BoardAddress(first, data.size());
    for (size_t at = 0; at < data.size(); at += wordBytes)
        PutWord(ofBoard.Read(camera.driver, address++, 1), data.subspan(at));
}

void WriteBoard(CDevice &camera, uint32_t first, Given data, Given mask)
{
    uint16_t address = BoardAddress(first, data.size());
    sensor::RegisterBatch batch;
    for (size_t at = 0; at < data.size(); at += wordBytes)
        batch.Write(address++, WordOf(data.subspan(at)), 1, WordOf(mask.subspan(at)));
    sensor::RegisterCache(camera.driver, ofBoard).Write(batch.registers);
}

sensor::RegisterMap &MapOf(CDevice &camera, size_t bytes)
{
    Require(bytes == wordBytes);
    sensor::TimingGenerator *generator = camera.Sensor().GetTimingGenerator();
    sensor::RegisterMap *map = generator ? generator->GetRegisterMap() : nullptr;
    CheckPointer(map, error::notSupportedByCamera);
    return *map;
}

void WriteBoardRegister(CDevice &camera, uint16_t address, uint32_t value)
{
    if (address < VX_REGISTER_LIVE) return camera.driver.WriteConfigRegister(address, value);
    Require(address <= VX_REGISTER_RESUME_CAPTURE && value <= 1);
    CCaptureEngine &capture = camera.capture;
    if (address == VX_REGISTER_RESUME_CAPTURE)
        return value ? capture.ResumeCapture() : capture.SuspendCapture();
    if (!value) return capture.StopCapture();
    camera.WakeFor(CCaptureEngine::RequestedCapture::Live, VX_DONT_WAIT);
    capture.CaptureVideo(VX_DONT_WAIT);
}

uint32_t ReadWord(CDevice &camera, uint32_t space, uint32_t address, size_t bytes)
{
    if (space == VX_SPACE_MAP) return MapOf(camera, bytes).GetValue(address);
    Require(bytes <= wordBytes);
    if (space == VX_SPACE_SENSOR) return camera.Sensor().Registers().ReadChipRegister(address);
    Require(static_cast<uint16_t>(address) < VX_REGISTER_LIVE);
    return camera.driver.ReadConfigRegister(static_cast<uint16_t>(address));
}

void WriteWord(CDevice &camera, uint32_t space, uint32_t address, Given data)
{
    if (space == VX_SPACE_MAP) return MapOf(camera, data.size()).SetValue(address, WordOf(data));
    Require(data.size() <= wordBytes);
    if (space == VX_SPACE_SENSOR) return camera.Sensor().Registers().WriteChipRegister(address, WordOf(data));
    WriteBoardRegister(camera, static_cast<uint16_t>(address), WordOf(data));
}

void ReadLogic(CDevice &camera, uint32_t area, uint32_t address, Bytes data)
{
    LogicBlock block{.area = area, .address = address, .size = static_cast<uint32_t>(data.size())};
    ReadDeviceConfiguration(camera.GetDeviceId(), BytesOf(block));
    std::copy_n(block.data, data.size(), data.begin());
}

void WriteLogic(CDevice &camera, uint32_t area, uint32_t address, Given data, Given mask)
{
    LogicBlock block{.area = area, .address = address, .size = static_cast<uint32_t>(data.size())};
    std::ranges::copy(mask, std::ranges::copy(data, block.data).out);
    WriteDeviceConfiguration(camera.GetDeviceId(), BytesOf(block));
}

// ---- I2C

uint8_t DeviceOf(CDevice &camera, int32_t word)
{
    constexpr int32_t markerBits = ~0xFFFFFF;
    const auto device = static_cast<uint8_t>(word >> 1);
    Require((word & markerBits) == VX_I2C_INTERNAL_DEVICE || !camera.Sensor().IsOwnI2cAddress(device),
            error::invalidI2cAddress);
    return device;
}

uint8_t FlagsOf(uint32_t number)
{
    using devicedriver::RegisterBlock;
    return static_cast<uint8_t>((number & VX_I2C_NO_REGISTER ? RegisterBlock::noAddress : 0) |
                                (number & VX_I2C_WIDE_REGISTER ? RegisterBlock::wideAddress : 0));
}

// A transfer is one request and changes nothing of the camera's parts, so it can do without the lock.
template <class Body> int CallI2c(const char *name, uint32_t handle, Body body)
{
    const auto transfer = [&](CDevice &camera) {
        const SentOnce once; // only the application knows what its device does each time
        body(camera);
    };
    CLibrary &library = CLibrary::Instance();
    const auto camera = library.unlockedI2c ? library.GetDevice(static_cast<int>(handle)) : nullptr;
    return camera ? CallLibrary([&] { transfer(*camera); }) : Call(name, handle, transfer);
}

} // namespace

int vx_ReadFPGARegister(uint32_t handle, uint32_t space, uint32_t address, void *data, int32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(data && size > 0);
        Require(space <= VX_SPACE_SENSOR, error::notSupportedByCamera);
        const Bytes bytes(static_cast<std::byte *>(data), static_cast<size_t>(size));
        if (space > VX_SPACE_BOARD) return PutWord(ReadWord(camera, space, address, bytes.size()), bytes);
        Require(bytes.size() <= LogicBlock::maxRead);
        space == VX_SPACE_BOARD ? ReadBoard(camera, address, bytes)
                                : ReadLogic(camera, space, address, bytes);
    });
}

int vx_WriteFPGARegister(uint32_t handle, uint32_t space, uint32_t address, const void *data,
                         const void *mask, int32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(settings::ReadDword("WriteFPGARegisterAllowed") == 1u, error::notSupportedByCamera);
        Require(data && size > 0);
        Require(space <= VX_SPACE_SENSOR, error::notSupportedByCamera);
        const Given bytes(static_cast<const std::byte *>(data), static_cast<size_t>(size));
        if (space > VX_SPACE_BOARD) return WriteWord(camera, space, address, bytes);
        Require(bytes.size() <= LogicBlock::maxWritten);
        std::vector bits(bytes.size(), std::byte(0xFF));
        if (mask) std::memcpy(bits.data(), mask, bits.size());
        space == VX_SPACE_BOARD ? WriteBoard(camera, address, bytes, bits)
                                : WriteLogic(camera, space, address, bytes, bits);
    });
}

int vx_ReadI2C(uint32_t handle, int32_t device, uint32_t number, void *data, int32_t size)
{
    return CallI2c(__func__, handle, [=](CDevice &camera) {
        Require(data && size > 0);
        camera.driver.ReadI2c(DeviceOf(camera, device), static_cast<uint16_t>(number), FlagsOf(number),
                              {static_cast<uint8_t *>(data), static_cast<size_t>(size)});
    });
}

int vx_WriteI2C(uint32_t handle, int32_t device, uint32_t number, const void *data, int32_t size)
{
    return CallI2c(__func__, handle, [=](CDevice &camera) {
        Require(data && size >= 0);
        uint8_t flags = FlagsOf(number);
        if (!(device & VX_I2C_DONT_WAIT)) flags |= devicedriver::RegisterBlock::wait;
        camera.driver.WriteI2c(DeviceOf(camera, device), static_cast<uint16_t>(number), flags,
                               {static_cast<const uint8_t *>(data), static_cast<size_t>(size)});
    });
}

int vx_SPIExchangeByte(uint32_t handle, uint8_t sent, uint8_t *received)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const uint8_t answer = camera.driver.ExchangeSpiByte(sent);
        if (received) *received = answer;
    });
}

int vx_GetExtendedRegister(uint32_t handle, uint32_t number, uint16_t *value)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(value, error::unspecified);
        *value = 0xBEEF; // stays when there is no such register
        *value = camera.Sensor().Registers().GetExtendedRegister(number);
    });
}

int vx_SetExtendedRegister(uint32_t handle, uint32_t number, uint16_t value)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        return Value(CodeOf([&] { camera.Sensor().Registers().SetExtendedRegister(number, value); }));
    });
}

int vx_WriteTimingRegister(uint32_t handle, uint8_t value, uint32_t number, uint32_t apply)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        sensor::TimingGenerator *generator = camera.Sensor().GetTimingGenerator();
        if (!generator) return Require(number >= sensor::TimingGenerator::moves);
        generator->WriteTimingRegister(value, number, apply);
    });
}
