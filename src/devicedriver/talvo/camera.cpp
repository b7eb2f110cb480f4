/*
 * Keeps what is known of one camera and controls its opening. Its name, serial number and type are
 * read from the SDK's descriptor once, in the constructor. Both ways to open it meet in the
 * private Open, which first claims the camera through Use, so that one claim exists at a time, and
 * the claim lasts as long as the features that were handed out. Refresh asks the SDK who else has
 * the camera and stores a status, which Describe combines with our own use. The mutex guards these
 * flags but is let go before the SDK is called, so Refresh must check afterwards whether its
 * answer has gone stale.
 */
#include "devicedriver/talvo/camera.h"
#include "core/bytes.h"
#include "devicedriver/talvo/scan.h"
#include <algorithm>
#include <random>
#include <utility>

using namespace devicedriver;

namespace talvo {
namespace {

// What the SDK says of the access to a camera.
namespace access {
// Refresh takes 2 to 6 as one range of states in which the camera can't be had, and picks 3 out of
// it for the check of the address. A value outside the range, such as 1 or 7, counts as free.
constexpr int32_t readOnly = 2, none = 3, lastOfOpened = 6;
}

// The status in the camera's record.
constexpr uint32_t inService = 1, foreignAddress = 8, taken = 64;

// The match is exact. Another transport gives 0, and HasForeignAddress then answers false without
// asking the interface.
uint8_t BoardTypeOf(const std::string &transport)
{
    return transport == "GEV" ? onNetwork : transport == "U3V" ? onUsb : 0;
}

// The camera keeps its id as the name that its user gave it.
uint8_t CameraIdOf(const std::string &name)
{
    // 255 does two jobs: it is the answer for a name that isn't a number, and the cap for a number
    // that is too large.
    constexpr int none = 255;
    // One character that isn't a digit spoils the whole name: "12a" gives 255, not 12. The test
    // for an empty name is needed because the search finds nothing wrong in it.
    if (name.empty() || name.find_first_not_of("0123456789") != name.npos) return none;
    int id = 0;
    // The cap is applied at each digit, not at the end, so a long name can't overflow the int.
    // "300" goes 3, 30, 255; a further 9 would make 2559, which is cut to 255 again.
    for (const char digit : name) id = std::min(id * 10 + (digit - '0'), none);
    // "0" and "000" become 1, so the result lies between 1 and 255 and the cast loses nothing.
    return static_cast<uint8_t>(std::max(id, 1));
}

// A UUID of version 4.
std::array<uint8_t, 16> RandomIdentifier()
{
    // The array starts without values; the loop below must fill it before the two masks are
    // applied.
    std::array<uint8_t, 16> bytes;
    // What the token means is up to the standard library; libstdc++ takes it as the device to read
    // from. The constructor throws if it can't get its source.
    std::random_device random("/dev/urandom");
    // One draw is made for each byte, and the cast keeps its lowest 8 bits.
    for (uint8_t &byte : bytes) byte = static_cast<uint8_t>(random());
    // The upper half of byte 6 holds the version: 0xAB becomes 0x4B.
    bytes[6] = static_cast<uint8_t>((bytes[6] & 0x0F) | 0x40);
    // The top two bits of byte 8 hold the variant, binary 10: 0xFF becomes 0xBF and 0x00 becomes
    // 0x80.
    bytes[8] = static_cast<uint8_t>((bytes[8] & 0x3F) | 0x80);
    return bytes;
}

} // namespace

// Members are set up in the order of the class, not of this list. The first three read through
// found, which is then moved into descriptor, so cameraId, declared later, has to read through
// descriptor. Moving descriptor up in the class would leave the others with an empty pointer. The
// identifier is drawn anew for each object, so a camera that comes back gets another one.
Camera::Camera(std::shared_ptr<void> found, std::shared_ptr<Features> interface)
    : serial(Text(api.DeviceDescriptor_GetSerialNumber, found.get())),
      model(Text(api.DeviceDescriptor_GetModelName, found.get())),
      boardType(BoardTypeOf(Text(api.DeviceDescriptor_GetTLType, found.get()))),
      interface(std::move(interface)), descriptor(std::move(found)), identifier(RandomIdentifier()),
      cameraId(CameraIdOf(Text(api.DeviceDescriptor_GetUserDefinedName, descriptor.get())))
{
    // If this fails, status keeps the 0 that the class gives it. For a camera on the network,
    // Refresh may take the Hold of the interface, so the constructor can wait for it.
    Attempt([this] { Refresh(); }); // a camera that is starting may not answer yet; each scan asks again
}

// ---- Opening

std::shared_ptr<Features> Camera::Open()
{
    // Only this way in refuses a model that ends in "-Service". Borrow goes past the check and can
    // open such a camera.
    Require(!IsInService(), error::unspecified);
    return Open(Right::Control);
}

// If the camera is open already, the caller shares those features and the right asked for plays no
// part. If another thread opens it between the two steps, the private Open fails with
// accessDenied.
std::shared_ptr<Features> Camera::Borrow(Right right)
{
    const auto features = Opened();
    return features ? features : Open(right);
}

std::shared_ptr<Features> Camera::Open(Right right)
{
    // A lost camera stays lost; when the device returns, it has another Camera object.
    Require(!lost, error::noCamera);
    // The claim comes before the first SDK call, so a second opener is turned away without
    // touching the device. If a later step fails, this local goes and the claim with it.
    const Owned use = Use();
    // The values of Right are passed to the SDK as they are, so they can't be renumbered freely.
    const auto opening = Get<Handle>(api.DeviceDescriptor_OpenDevice, descriptor.get(), int32_t(right));
    // The device gets its owner at once, so that a failure in the two calls below still destructs
    // it. The claim goes along, so that the camera counts as in use for as long as the device is
    // held.
    const Owned device = Own(opening, api.Device_Destruct, use);
    // The list of entry points has none that destructs a remote device, so this handle gets no
    // owner. It is the device, given to the features below, that is kept.
    const auto remote = Get<Handle>(api.Device_GetRemoteDevice, opening);
    const auto features = std::make_shared<Features>(Get<Handle>(api.RemoteDevice_ToModule, remote), device);
    std::lock_guard lock(mutex);
    if (right == Right::Control) status = IsInService() ? inService : 0; // nobody else can have it
    // This is a weak pointer, so remembering the features here doesn't keep the camera in use.
    opened = features;
    return features;
}

// Needs the camera to be held by a shared_ptr already, because of shared_from_this; it can't be
// called from the constructor.
std::shared_ptr<void> Camera::Use()
{
    {
        std::lock_guard lock(mutex);
        // Testing and setting are one step under the lock, so of two threads one wins. For the
        // loser the flag was true and stays true, and there is nothing to undo.
        Require(!std::exchange(inUse, true), error::accessDenied);
        // Set after the check, so a refused attempt leaves no trace. It outlives the use itself
        // and tells Refresh that there was one.
        wasUsed = true;
    }
    // The pointer deletes nothing; its deleter ends the use. It holds the camera too, so the
    // camera can't go away while it is in use. Should making the pointer fail, shared_ptr runs the
    // deleter, and the claim is still given back.
    return {this, [self = shared_from_this()](Camera *) mutable {
                // The camera is moved into a local that is declared before the lock. Locals go in
                // reverse order, so the mutex is unlocked before what may be the last reference to
                // the camera is dropped.
                const auto camera = std::move(self);
                std::lock_guard lock(camera->mutex);
                camera->inUse = false;
            }};
}

std::shared_ptr<Features> Camera::Opened() const
{
    std::lock_guard lock(mutex);
    // Gives null as soon as the last holder has let go, even if the device is still being closed
    // at that moment.
    return opened.lock();
}

bool Camera::ScanForLoss()
{
    // A new scan can't bring a lost camera back, so none is made for one.
    if (!lost) Scan::Instance().Update();
    return lost;
}

// ---- Whether others can open it

bool Camera::Refresh()
{
    std::unique_lock lock(mutex);
    // While we have the camera ourselves, the SDK's answer would describe our own use. wasUsed is
    // left set, so the first Refresh after the use still hears of it.
    if (inUse) return false;
    // Taking the mark also clears it, so that the check at the end sees only a use that began
    // after this point.
    const bool freed = std::exchange(wasUsed, false);
    // The mutex isn't held across the calls below, which go into the SDK and may wait for the Hold
    // of the interface.
    lock.unlock();

    const auto said = Get<int32_t>(api.DeviceDescriptor_GetAccessStatus, descriptor.get());
    // This is the result for a camera that nobody has. The test below overrules it, so a service
    // model that is taken is reported as taken. A code of 3 gives foreignAddress or taken, 4 gives
    // taken.
    uint32_t now = IsInService() ? inService : 0;
    if (said >= access::readOnly && said <= access::lastOfOpened)
        now = said == access::none && HasForeignAddress() ? foreignAddress : taken;

    lock.lock();
    // The status is left alone, and as wasUsed is still set, the next Refresh after that use
    // reports a change.
    if (wasUsed) return false; // meanwhile: the SDK may have reported our own use
    // The exchange has to stand to the left of ||, or a camera that was freed would keep its old
    // status. A freed camera counts as changed even with the same status, since Describe called it
    // taken during the use.
    return std::exchange(status, now) != now || freed;
}

bool Camera::IsOutOfReach() const
{
    // Asks the SDK at this moment instead of trusting the stored status. A camera that this
    // process has open is within reach, and the SDK isn't asked.
    return !Opened() && Get<int32_t>(api.DeviceDescriptor_GetAccessStatus, descriptor.get()) == access::none;
}

bool Camera::HasForeignAddress() const
{
    // Stays false when the board isn't on the network, when the interface doesn't list the camera,
    // or when one of the three features is missing: without proof, the address isn't called
    // foreign.
    bool foreign = false;
    if (boardType == onNetwork)
        OnInterface([&](Features &features) {
            // OnInterface has selected this camera, so the address read here is its own and not
            // that of a neighbour.
            const auto own = features.Find<int64_t>("GevDeviceIPAddress");
            const auto subnet = features.Find<int64_t>("GevInterfaceSubnetIPAddress");
            const auto mask = features.Find<int64_t>("GevInterfaceSubnetMask");
            // XOR leaves the bits that differ, and the mask drops those of the host part. With
            // mask 0xFF00, 0x1205 against 0x1301 leaves 0x0100, so it is foreign; 0x1205 against
            // 0x1209 leaves 0.
            foreign = own && subnet && mask && ((*own ^ *subnet) & *mask) != 0;
        });
    return foreign;
}

void Camera::OnInterface(const std::function<void(Features &)> &action) const
{
    // Held until the action has returned, because the selector is shared by all who use the
    // interface: another user could otherwise point it at a different camera halfway.
    const auto hold = interface->Hold(); // a scan takes it, too
    // An interface without this feature counts as having no devices, so the action isn't run.
    const auto count = interface->Find<int64_t>("DeviceCount").value_or(0);
    for (int64_t index = 0; index < count; index++) {
        // The selector decides which device the serial number below belongs to, so it must be
        // written first. It stays where the search ended.
        interface->Write("DeviceSelector", index);
        if (interface->Get<std::string>("DeviceSerialNumber") == serial) return action(*interface);
    }
}

// ---- Its records

void Camera::SetCameraId(Features &features, uint8_t id)
{
    // The camera is written first: if that fails, cameraId still matches what the camera holds.
    // The id goes in as decimal text, the form that CameraIdOf reads back: 7 becomes "7" and then
    // 7 again.
    features.Set("DeviceUserID", std::to_string(id));
    cameraId = id;
}

CameraRecord Camera::Describe() const
{
    // The braces zero the record, so fields that aren't set below don't carry stray memory to the
    // caller.
    CameraRecord record{};
    record.cameraId = cameraId;
    record.deviceIndex = deviceIndex;
    record.sensorId = sensorId;
    record.boardType = boardType;
    CopyText(serial, record.serial);
    CopyText(model, record.model);
    CopyText(model, record.fullModel);
    std::ranges::copy(identifier, record.identifier);
    std::lock_guard lock(mutex);
    // A use by this process looks the same to the reader as one by somebody else. The stored
    // status shows again once the use has ended.
    record.status = inUse ? taken : status;
    // Follows from the line above: true for our own use and for another's, but not for a foreign
    // address.
    record.inUse = record.status == taken;
    return record;
}

Status Camera::ReadMemory(const MemoryHeader &place, std::span<std::byte> data) const
{
    // An area is read whole or not at all. The offset, the size in the header and the size of the
    // buffer must all fit the record; a part of it gets invalidParameter.
    const auto answer = [&](uint32_t offset, const auto &record) {
        if (place.offset != offset || place.size != sizeof record || data.size() != sizeof record)
            return status::invalidParameter;
        std::ranges::copy(BytesOf(record), data.begin());
        return status::success;
    };
    // Built afresh for each read, so it shows the current id, also after SetCameraId.
    BoardRecord board{{}, "ORVO Ltd", cameraId, boardType, {}};
    CopyText(serial, board.serial);
    if (place.area == MemoryPlace::Board) return answer(memoryMap.board.offset, board);
    // This place is recognised by its offset as well as its area. Another offset in the same area
    // goes on to the checks below. Its content is a two-byte zero.
    if (constexpr MemoryPlace subType = memoryMap.boardSubType;
        place.area == subType.area && place.offset == subType.offset)
        return answer(subType.offset, uint16_t());
    if (place.area == MemoryPlace::Id) return answer(memoryMap.cameraId.offset, board.cameraId);
    // The user area ends here as well, since it can't be read without open features; the driver
    // serves it before it would ask the camera.
    return status::notSupported;
}

} // namespace talvo
