/*
 * Turns the description of the simulated cameras into camera objects and reports them to callbacks
 * as they come, go and change. ConnectCameras fills the shared list, Interface::Update compares it
 * with the devices found so far, and Interface::Refresh copies data of the selected one into the
 * interface's features. Callbacks finish before an update goes on.
 */
#include "discovery.h"
#include "core/settings.h"
#include "table.h"
#include <algorithm>
#include <fstream>
#include <utility>

namespace standin {
namespace {

struct Connected {
    std::string described; // the path and the text of the simulation.ini that describes the cameras
    std::vector<std::shared_ptr<Camera>> cameras;
};
// Never deleted, so this list isn't torn down at program exit.
Connected &connected = *new Connected;

} // namespace

void ConnectCameras()
{
    const std::filesystem::path path = settings::Folder() / "simulation.ini";
    std::ifstream file(path);
    Connected next{path.string().append(std::istreambuf_iterator<char>(file), {}), {}};
    // The path is compared along with the text, so the same text in another folder still gives new
    // cameras. If both match, the old cameras keep their state.
    if (next.described == connected.described) return;
    for (const simulation::CameraSettings &camera : simulation::ReadDescription().cameras)
        for (const formats::SensorType &type : formats::sensorTypes)
            if (camera.IsBehindSdk() && type.Has(camera.sensorId))
                next.cameras.push_back(std::make_shared<Camera>(camera, type, next.cameras.size() + 1));
    connected = std::move(next);
}

Producer::Producer(std::string_view path) : path(path)
{
    Require(std::ranges::count(paths, path), Code::notFound, "There is no such producer");
}

void System::Update()
{
    if (descriptor) return;
    descriptor.emplace().network = network;
    descriptor->id = network ? "ORVO network interface" : "ORVO USB interface";
    found.Call(descriptor->handle);
}

DeviceDescriptor::DeviceDescriptor(std::shared_ptr<Camera> found) : camera(std::move(found))
{
    id = "ORVO camera " + camera->settings.serial;
    // Starts with the present state, so that the first comparison in Interface::Update doesn't
    // report a change when there was none.
    reported = {AccessStatus(), camera->Get("DeviceUserID").text};
}

int32_t DeviceDescriptor::AccessStatus() const
{
    constexpr int32_t free = 1, noAccess = 3, open = 5;
    return !camera->IsReachable() ? noAccess : camera->controlled ? open : free;
}

Interface::Interface(bool network) : network(network) { AddInterfaceFeatures(*this); }

void Interface::Update()
{
    // Lost devices go first: a camera that was unplugged and is back already has another life, so
    // one update can report it lost and then found again as a new descriptor.
    devices.remove_if([this](const DeviceDescriptor &device) {
        const bool gone = device.life != device.camera->life;
        if (gone) lost.Call(device.id.c_str(), device.id.size() + 1);
        return gone;
    });
    for (DeviceDescriptor &device : devices) {
        static constexpr int32_t role = 0; // what has changed: nobody looks at it
        const std::pair now{device.AccessStatus(), device.camera->Get("DeviceUserID").text};
        // Stores the new state before the call, so one change is reported once.
        if (std::exchange(device.reported, now) != now) device.changed.Call(&role, size_t(1));
    }
    for (const std::shared_ptr<Camera> &camera : connected.cameras)
        if (camera->IsOnNetwork() == network && camera->IsPlugged() &&
            !std::ranges::count(devices, camera, &DeviceDescriptor::camera))
            found.Call(devices.emplace_back(camera).handle);
}

Camera *Interface::SelectedCamera()
{
    const auto index = size_t(NumberOf("DeviceSelector"));
    return index < devices.size() ? std::next(devices.begin(), index)->camera.get() : nullptr;
}

Range Interface::RangeOf(const Feature &feature)
{
    // Without devices the range is 0 to 0 instead of ending at -1; three devices give 0 to 2.
    return feature.name == "DeviceSelector" ? Range{0, std::max<Number>(devices.size(), 1) - 1, 1}
                                            : feature.range;
}

void Interface::Refresh(const std::string &)
{
    // Set before the selection is checked, so the count is right with no device as well. The
    // features below then keep their last values.
    Set("DeviceCount", {Number(devices.size())});
    Camera *camera = SelectedCamera();
    if (!camera) return;
    Set("DeviceSerialNumber", {0, camera->settings.serial});
    for (const auto &[here, there] : {std::pair{"GevDeviceMACAddress", "GevMACAddress"},
                                      {"GevDeviceIPAddress", "GevDeviceIPAddress"},
                                      {"GevDeviceSubnetMask", "GevDeviceSubnetMask"},
                                      {"DevicePersistentIPAddress", "GevPersistentIPAddress"},
                                      {"DevicePersistentSubnetMask", "GevPersistentSubnetMask"}})
        Set(here, camera->Get(there));
    Set("DevicePairedHostMACAddress", camera->controlled ? Get("GevInterfaceMACAddress") : Value());
    Set("DevicePairedHostIPAddress", camera->controlled ? Get("GevInterfaceSubnetIPAddress") : Value());
    Set("GevDeviceIPConfigurationStatus",
        {0, camera->NumberOf("GevCurrentIPConfigurationPersistentIP") ? "PersistentIP"
            : camera->NumberOf("GevCurrentIPConfigurationDHCP")       ? "DHCP"
                                                                      : "LLA"});
}

void Interface::Follow(const std::string &name)
{
    if (name != "GevDeviceForceIP") return;
    Camera *camera = SelectedCamera();
    Require(camera && !camera->controlled, Code::badAccess, "No free camera is selected");
    // Only the current address changes. The persistent one stays, and Camera::Unplug puts it back
    // if the camera is configured to use it.
    camera->Set("GevDeviceIPAddress", Get("GevDeviceForceIPAddress"));
    camera->Set("GevDeviceSubnetMask", Get("GevDeviceForceSubnetMask"));
}

} // namespace standin
