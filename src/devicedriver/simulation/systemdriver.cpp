#include "devicedriver/simulation/systemdriver.h"
#include "core/bytes.h"
#include "core/library.h"
#include "devicedriver/multicast/settings.h"
#include "devicedriver/simulation/network.h"
#include <algorithm>

using namespace devicedriver;

namespace simulation {

// clang-format off
const RequestRow SystemDriver::requests[] = {
    Row<&SystemDriver::List>(Request::CameraList),
    Row<&SystemDriver::GetInformation>(Request::DeviceInformation),
    Row<&SystemDriver::Reenumerate>(Request::Reenumerate),
    Accepted<Word>(Request::RereadSettings),
    Row<&SystemDriver::AccessMemory<false>>(Request::ReadMemory),
    Row<&SystemDriver::AccessMemory<true>>(Request::WriteMemory),
    Row<&SystemDriver::WriteSerialPort>(Request::WriteSerialPort),
    Row<&SystemDriver::SetUpSerialPort>(Request::SetUpSerialPort),
};
// clang-format on

std::vector<CameraSettings> ReadSettings()
{
    Description described = ReadDescription();
    std::ranges::for_each(described.problems, ReportProblem);
    std::vector<CameraSettings> cameras;
    for (CameraSettings &camera : described.cameras) {
        const Model *model = FindModel(camera.sensorId);
        if (!model || camera.IsBehindSdk()) continue;
        if (!camera.boardType) camera.boardType = model->boards[0];
        cameras.push_back(std::move(camera));
    }
    return cameras;
}

std::unique_ptr<ISystemDriver> MakeSystemDriver(Technology::Code technology)
{
    std::vector<std::shared_ptr<Camera>> cameras;
    for (const CameraSettings &settings : ReadSettings())
        if (settings.GetTechnology() == technology) cameras.push_back(std::make_shared<Camera>(settings));
    if (technology == Technology::Network) return std::make_unique<NetworkDriver>(std::move(cameras));
    return std::make_unique<SystemDriver>(std::move(cameras));
}

SystemDriver::SystemDriver(std::vector<std::shared_ptr<Camera>> cameras) : cameras(std::move(cameras))
{
    for (const auto &camera : this->cameras) camera->ReportChangesTo(changed);
}

Status SystemDriver::Open()
{
    open = true;
    return status::success;
}

Status SystemDriver::IoControl(uint32_t code, std::span<std::byte> buffer)
{
    return open ? Answer(*this, requests, code, buffer) : status::accessDenied;
}

std::shared_ptr<oslib::CEvent> SystemDriver::CreateRemoteEvent(RemoteEvent kind)
{
    return kind == RemoteEvent::DevicesChanged ? changed : nullptr;
}

std::unique_ptr<IDriver> SystemDriver::CreateDeviceDriver(uint32_t deviceIndex)
{
    Camera *camera = Find(deviceIndex);
    return camera ? camera->CreateDriver() : nullptr;
}

// ---- The cameras

Camera *SystemDriver::Find(uint32_t index) const
{
    return index && index <= cameras.size() && cameras[index - 1]->IsPlugged() ? cameras[index - 1].get()
                                                                               : nullptr;
}

// Without simulation.ini there is one camera, which no program should open by mistake in place of another.
static bool IsLeftOut(const Camera &camera)
{
    const bool isInFile = !camera.settings.section.empty();
    return !isInFile && !camera.IsAwaited() &&
           (CLibrary::Instance().talvoCompatibility || multicast::IsAllowed());
}

Status SystemDriver::List(CameraListHeader &header, std::span<CameraRecord> records)
{
    if (header.count > records.size()) return status::invalidParameter;
    const auto room = records.first(header.count);
    header.count = 0;
    for (uint32_t index = 1; index <= cameras.size(); index++) {
        Camera *camera = Find(index);
        if (!camera || IsLeftOut(*camera)) continue;
        if (header.count < room.size()) {
            room[header.count] = camera->Describe(index);
            Complete(index, room[header.count]);
        }
        header.count++;
    }
    return status::success;
}

Status SystemDriver::GetInformation(DeviceInformation &record)
{
    Camera *camera = Find(record.deviceIndex);
    if (!camera) return status::noSuchDevice;
    VxDeviceInfo answer = camera->GetInformation(record.deviceIndex);
    Complete(record.deviceIndex, answer);
    record.answer = answer;
    return status::success;
}

Status SystemDriver::Reenumerate(Reenumeration &record)
{
    Camera *camera = Find(record.deviceIndex);
    if (!camera) return status::noSuchDevice;
    camera->Unplug();
    return status::success;
}

template <bool write> Status SystemDriver::AccessMemory(MemoryHeader &place, std::span<std::byte> data)
{
    Camera *camera = Find(place.deviceIndex);
    if (!camera) return status::noSuchDevice;
    return place.size == data.size() ? camera->AccessMemory(place, data, write) : status::invalidParameter;
}

// ---- The cameras' serial ports, on which nobody listens

Camera *SystemDriver::FindPort(SerialPortHeader &header) const
{
    for (uint32_t index = 1; index <= cameras.size(); index++) {
        Camera *camera = Find(index);
        if (!camera || !std::ranges::equal(camera->Describe(index).identifier, header.identifier)) continue;
        header.status = status::success;
        return camera;
    }
    header.status = status::noSuchDevice;
    return nullptr;
}

Status SystemDriver::WriteSerialPort(SerialPortWrite &record)
{
    if (record.size > sizeof record.data) return status::invalidParameter;
    return FindPort(record.header) ? status::success : status::noSuchDevice;
}

Status SystemDriver::SetUpSerialPort(SerialPortSetup &record)
{
    Camera *camera = FindPort(record.header);
    if (!camera) return status::noSuchDevice;
    // The port's number lies in the camera's memory. Into a USB camera the library writes it itself.
    if (IsOnUsb(camera->settings.boardType) || !(record.config.flags & VX_COMPORT_NUMBER))
        return status::success;
    uint16_t number = record.config.number;
    return camera->AccessMemory(
        {0, 0, memoryMap.settings.area, offsetof(SettingsBlock, serialPort), sizeof number}, BytesOf(number),
        true);
}

} // namespace simulation
