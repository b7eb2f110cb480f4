// Cameras that send to a group: watching those of other computers, and making one's own send.
#include "api/call.h"
#include "device/unopened/netconfig.h"
#include "devicedriver/message.h"
#include "devicedriver/multicast/settings.h"

// Both records cross a binary boundary as plain bytes, the first from applications and the second
// inside a driver message, so their sizes must not change.
static_assert(sizeof(VxMulticastCamera) == 16 && sizeof(VxIpMulticast) == 8);

namespace {

using namespace api;
using namespace devicedriver;

// ---- Watching

template <Request request> void Ask(CCameraList &list)
{
    list.Control(Technology::Multicast, request, std::span<std::byte>());
}

template <Request request> void AskWithCamera(CCameraList &list, VxMulticastCamera camera)
{
    list.Control(Technology::Multicast, request, camera);
}

// Tells the driver of network cameras, for each adapter that it knows, whether it lets packets pass to
// others. Other adapters need no switch.
void SwitchAdapters(CCameraList &list, bool on)
{
    // The list has room for 16 adapters and starts zeroed. Entries that the driver leaves alone
    // keep index 0 and are skipped below.
    std::array<VxAdapter, 16> adapters{};
    list.Control(Technology::Network, Request::AdapterList, adapters);
    for (const VxAdapter &adapter : adapters)
        if (adapter.index) AskNetwork(Request::SwitchAdapter, {.mac = adapter.mac}, BytesOf(on));
}

void Start(CCameraList &list)
{
    // Listening has to start, or the command fails; switching the adapters afterwards is optional.
    Ask<Request::StartListening>(list);
    Attempt([&] { SwitchAdapters(list, true); }); // the network's driver may refuse it
}

void Allow(CCameraList &list, uint32_t on)
{
    // Unlike in Start, a refusal is passed on here. The setting below is then not reached and
    // keeps its former value.
    SwitchAdapters(list, on != 0);
    multicast::Allow(on != 0);
}

constexpr CommandOf<CCameraList &> watchCommands[] = {
    Row<Start>(VX_MULTICAST_START),
    Row<Ask<Request::StopListening>>(VX_MULTICAST_STOP),
    Row<AskWithCamera<Request::AddCamera>>(VX_MULTICAST_ADD),
    Row<AskWithCamera<Request::RemoveCamera>>(VX_MULTICAST_REMOVE),
    Row<Ask<Request::SaveCameras>>(VX_MULTICAST_SAVE),
    Row<Ask<Request::AddSavedCameras>>(VX_MULTICAST_ADD_SAVED),
    Row<Allow>(VX_MULTICAST_SET_ALLOWED),
    Row(VX_MULTICAST_GET_ALLOWED, [](CCameraList &) { return uint32_t{multicast::IsAllowed()}; }),
    Row<Ask<Request::RemoveAllCameras>>(VX_MULTICAST_REMOVE_ALL),
};

void Watch(uint32_t command, void *parameter, uint32_t size)
{
    // Adding and removing carry a camera record and answer a wrong size with unspecified; the
    // other commands answer it with invalidParameter.
    const bool ofCamera = command == VX_MULTICAST_ADD || command == VX_MULTICAST_REMOVE;
    const Refusals refusals{.unknown = error::unspecified,
                            .size = ofCamera ? error::unspecified : error::invalidParameter,
                            .sizeFirst = true};
    RunCommand(watchCommands, refusals, CCameraList::Instance(), command, parameter, size);
}

// ---- One's own cameras

struct Sender {
    uint32_t deviceId;
    CDevice *open; // null: it was named by its device id

    bool IsOnNetwork() const { return TechnologyOf(Technology::Network).Has(deviceId); }
    VxDeviceInfo Information() const
    {
        // Whatever relies on this information fails for a camera that is not on the network.
        // GetSupported therefore tests that first and answers 0.
        Require(IsOnNetwork());
        return CCameraList::Instance().ReadInformation(deviceId);
    }
};

uint32_t GetGroup(const Sender &camera) { return camera.Information().group; }
uint32_t IsSending(const Sender &camera) { return (camera.Information().state & VX_STATE_MULTICAST) != 0; }

void Configure(const Sender &camera, uint32_t group, bool on)
{
    // A group of 0 is accepted only together with switching off. Any other value must be a group
    // address, even when sending stays off.
    Require(group ? oslib::IsGroup(group) : !on);
    const VxIpMulticast record{group, 1, on, {}};
    // The driver counts its cameras from 0, so the base is taken off: an id of base + 2 gives
    // index 2.
    const uint32_t index = camera.deviceId - TechnologyOf(Technology::Network).idBase;
    // The message has room for padding behind the record, but the length in the header counts the
    // record alone.
    Message message(IpHeader{0, index, {}, 0, VX_IP_SET_MULTICAST, sizeof record},
                    sizeof record + networkPadding);
    std::memcpy(message.Data().data(), &record, sizeof record);
    CCameraList::Instance().Control(Technology::Network, Request::IpConfiguration, message.All());
    // The request can get through and still be turned down, so the status in the returned header
    // is checked as well.
    CheckStatus(message.Head().status);
}

void SetGroup(const Sender &camera, uint32_t group)
{
    Require(!camera.open, error::notSupported);
    // Configure writes group and switch together, so the present switch is read and sent along.
    // Setting group 0 while the camera is sending is therefore refused.
    Configure(camera, group, IsSending(camera));
}

void SetSending(const Sender &camera, uint32_t on)
{
    const uint32_t group = GetGroup(camera);
    // A camera named by its id is configured through the driver, an open one switches through its
    // own object. Switching on needs a valid group either way.
    if (!camera.open) return Configure(camera, group, on != 0);
    Require(!on || oslib::IsGroup(group));
    camera.open->SendToGroup(on != 0);
}

uint32_t GetSupported(const Sender &camera)
{
    constexpr uint32_t switchesWhileOpen = 0x01040021; // the first firmware that does
    if (!camera.IsOnNetwork()) return 0;
    VxDeviceInfo information = camera.Information();
    // If the information lacks a board type, the camera list is searched for the same device id.
    if (!information.board_type)
        for (const CCameraList::Camera &listed : CCameraList::Instance().Read())
            if (listed.deviceIndex == camera.deviceId) information.board_type = listed.boardType;
    if (information.board_type == firstNetworkBoard) return 0;
    return VX_MULTICAST_CAN_SEND |
           (information.firmware >= switchesWhileOpen ? VX_MULTICAST_CAN_SWITCH_OPEN : 0);
}

constexpr CommandOf<const Sender &> sendCommands[] = {
    Row<SetGroup>(VX_MULTICAST_SET_GROUP),         Row<GetGroup>(VX_MULTICAST_GET_GROUP),
    Row<SetSending>(VX_MULTICAST_SET_SENDING),     Row<IsSending>(VX_MULTICAST_GET_SENDING),
    Row<GetSupported>(VX_MULTICAST_GET_SUPPORTED),
};

} // namespace

int vx_Multicast(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    constexpr uint32_t watches = 0x2000, sends = 0x1000;
    // This bit is tested first, so a command with both bits goes to watching, where the handle
    // plays no part. A command with neither bit succeeds without doing anything.
    if (command & watches) return CallLibrary([=] { Watch(command, parameter, size); });
    if (!(command & sends)) return VX_SUCCESS;
    // Each sending command carries exactly one uint32_t. A wrong size is answered before the
    // handle is looked at.
    if (size != sizeof(uint32_t)) return VX_INVALID_PARAMETER;

    const auto run = [=](const Sender &camera) {
        // An open camera passes even off the network, so that GetSupported can answer 0 for it.
        // One named by its id is refused here.
        Require(camera.open || camera.IsOnNetwork());
        RunCommand(sendCommands, {.unknown = error::invalidParameter}, camera, command, parameter, size);
    };
    if (handle & VX_BY_DEVICE_ID) return CallLibrary([=] { run({handle & ~VX_BY_DEVICE_ID, nullptr}); });
    return Call(__func__, handle, [=](CDevice &camera) { run({camera.GetDeviceId(), &camera}); });
}
