/*
 * Answers the control requests of a network camera driver from state kept in memory: one adapter,
 * and a station for each camera. IoControl looks a request up in a table and, under the mutex,
 * runs the method its row names; other requests go to SystemDriver. Most requests begin with a
 * header that names the adapter or a camera by index or MAC. OfAdapter and OfCamera check that
 * name, then AnswerInPlace runs the handler on the payload and moves the result to the front of
 * the buffer. What the handlers store shows up later in the records that the Complete methods fill
 * in.
 */
#include "devicedriver/simulation/network.h"
#include "chips/e2v.h"
#include "core/bytes.h"
#include <algorithm>
#include <cstring>

using namespace devicedriver;

namespace simulation {
namespace {

using oslib::Address;

constexpr uint32_t firmware = 0x01040021;

constexpr uint32_t AddressAfter(uint32_t address, uint32_t places)
{
    return __builtin_bswap32(__builtin_bswap32(address) + places);
}

// An address of the kind that no maker gives out. Number 0 is the adapter's.
VxMac MacOf(size_t number)
{
    // The 2 in the first byte marks a locally administered address. The number fills the last two
    // bytes, so 258 ends in 1, 2.
    return {{2, 'V', 'X', 0, static_cast<uint8_t>(number >> 8), static_cast<uint8_t>(number)}};
}

// Take copies a record from the first bytes of the data, Give copies it there.
template <class Type> Status Take(std::span<const std::byte> data, Type &record)
{
    // Data that is too short leaves the record untouched; extra bytes are ignored. The copy by
    // memcpy needs no alignment of the buffer.
    if (data.size() < sizeof record) return status::invalidParameter;
    std::memcpy(&record, data.data(), sizeof record);
    return status::success;
}
template <class Type> Status Give(std::span<std::byte> data, const Type &record)
{
    // Bytes behind the record keep what the caller had there.
    if (data.size() < sizeof record) return status::invalidParameter;
    std::memcpy(data.data(), &record, sizeof record);
    return status::success;
}

template <class Request>
Status AnswerInPlace(NetworkHeader &header, std::span<std::byte> rest, Request request)
{
    // The stated length and the padding must fill the rest exactly, so the handler gets the
    // payload without the padding.
    if (header.length + networkPadding != rest.size()) return status::invalidParameter;
    const auto data = rest.first(header.length);
    const Status status = request(data);
    // The payload moves down over its own header, and the two ranges can overlap, hence memmove.
    // It happens after a failed request too, and the header's fields can't be used from here on.
    std::memmove(static_cast<void *>(&header), data.data(), data.size());
    return status;
}

} // namespace

// clang-format off
using Net = NetworkDriver;
// Each wrapper named in a row does the header check, so the handlers inside it see nothing but a
// checked station or adapter and the payload.
const RequestRow Net::requests[] = {
    Row<&Net::OfAdapter<&Net::Keep<&VxAdapterInfo::range>>>(Request::SetIpRange),
    Row<&Net::OfAdapter<&Net::Keep<&VxAdapterInfo::dhcp>>>(Request::SetDhcp),
    Row<&Net::OfAdapter<&Net::Keep<&VxAdapterInfo::packet_filter>>>(Request::SetPacketFilter),
    Row<&Net::OfAdapter<&Net::Keep<&VxAdapterInfo::switched_on>>>(Request::SwitchAdapter),
    Row<&Net::OfAdapter<&Net::SetSpeed>>(Request::SetAdapterSpeed),
    Row<&Net::OfAdapter<&Net::SetWord>>(Request::SetAdapterWord),
    Row<&Net::OfAdapter<&Net::GetLink>>(Request::AdapterLink),
    Row<&Net::OfAdapter<&Net::WriteRaw>>(Request::WriteAdapter),
    Row<&Net::OfAdapter<&Net::ReadRaw>>(Request::ReadAdapter),
    Row<&Net::DescribeAdapter>(Request::AdapterInformation),
    Row<&Net::ListAdapters>(Request::AdapterList),
    Accepted(Request::UpdateAdapters, 0, 0),
    Row<&Net::OfCamera<&Net::SetPersistentIp>>(Request::SetPersistentIp),
    Row<&Net::OfCamera<&Net::SetCameraId>>(Request::SetCameraId),
    Row<&Net::OfCamera<&Net::SetStarterFirmware>>(Request::SetStarterFirmware),
    Row<&Net::OfCamera<&Net::Configure<false>>>(Request::ReadDevice),
    Row<&Net::OfCamera<&Net::Configure<true>>>(Request::WriteDevice),
    Row<&Net::ConfigureIp>(Request::IpConfiguration),
    Row<&Net::BootBoost>(Request::BootBoost),
    Row<&Net::ExchangeMode>(Request::NetworkMode),
    Accepted<std::array<Word, 2>>(Request::NetworkWords),
    Row<&Net::SetDebugMask>(Request::SetDebugMask),
    Row<&Net::GetDebugMask>(Request::GetDebugMask),
};
// clang-format on

NetworkDriver::NetworkDriver(std::vector<std::shared_ptr<Camera>> given) : SystemDriver(std::move(given))
{
    adapter.adapter = {{oslib::loopback, oslib::loopbackMask, 0}, MacOf(0), {}, 1};
    adapter.range = {Address(127, 0, 0, 11), Address(127, 0, 0, 254), 0};
    adapter.link.speed = 1000;
    for (const auto &camera : cameras) Connect(*camera);
}

// Indices count from 1 and follow the order of the cameras, so station n is stations[n - 1]
// everywhere. The MAC number is the same index, which leaves 0 to the adapter.
void NetworkDriver::Connect(Camera &camera)
{
    const CameraSettings &settings = camera.settings;
    const auto index = static_cast<uint32_t>(stations.size() + 1);
    stations.push_back({camera, MacOf(index)});
    if (settings.address) stations.back().persistent = {settings.address, oslib::loopbackMask, 0};
    if (!CanMulticast(settings.boardType)) return;
    camera.stream.group = settings.group;
    // A group from the settings switches multicast on only if it really is a group address.
    camera.stream.on = oslib::IsGroup(settings.group);
    // The callback keeps the driver and the camera by reference, so both must outlive its use.
    // Complete takes the mutex, so whoever calls this must not hold it.
    camera.stream.describe = [this, &camera, index] {
        VxDeviceInfo record = camera.GetInformation(index);
        Complete(index, record);
        return record;
    };
}

Status NetworkDriver::IoControl(uint32_t code, std::span<std::byte> buffer)
{
    // A driver that isn't open leaves even its own requests to the base class.
    const bool own = std::ranges::count(requests, static_cast<Request>(code), &RequestRow::request) != 0;
    if (!own || !IsOpen()) return SystemDriver::IoControl(code, buffer);
    // The handlers run with the mutex held and don't take it themselves. The base class is called
    // without it, because Complete locks it.
    std::lock_guard lock(mutex);
    return Answer(*this, requests, code, buffer);
}

// ---- The adapter

bool NetworkDriver::IsAdapter(const Header &header) const
{
    // The index indexOfMac is a marker: it says that the MAC in the header names the device.
    return header.index == indexOfMac ? std::ranges::equal(header.mac.bytes, adapter.adapter.mac.bytes)
                                      : header.index == adapter.adapter.index;
}

template <auto request> Status NetworkDriver::OfAdapter(Header &header, Bytes rest)
{
    if (!IsAdapter(header)) return status::noSuchDevice;
    return AnswerInPlace(header, rest, [this](Bytes data) { return (this->*request)(data); });
}

template <auto field> Status NetworkDriver::Keep(Bytes data)
{
    // Shorter data is accepted and replaces only the first bytes of the field; longer data would
    // run into the next field.
    if (data.size() > sizeof(adapter.*field)) return status::invalidParameter;
    std::memcpy(&(adapter.*field), data.data(), data.size());
    return status::success;
}

Status NetworkDriver::SetSpeed(Bytes data) { return Take(data, adapter.link.speed); }
Status NetworkDriver::SetWord(Bytes data) { return Take(data, adapter.link.word); }
Status NetworkDriver::GetLink(Bytes data) { return Give(data, adapter.link); }

Status NetworkDriver::WriteRaw(Bytes data)
{
    // Replaces what was written before, including its length.
    raw.assign(data.begin(), data.end());
    return status::success;
}

Status NetworkDriver::ReadRaw(Bytes data)
{
    // If less was written than is asked for, the remaining bytes stay as the caller sent them.
    std::copy_n(raw.begin(), std::min(raw.size(), data.size()), data.begin());
    return status::success;
}

Status NetworkDriver::DescribeAdapter(std::array<std::byte, sizeof(VxAdapterInfo)> &record)
{
    Header header;
    // The record is question and answer at once, so the header has to be taken out before Give
    // overwrites it.
    Take(record, header);
    return IsAdapter(header) ? Give(record, adapter) : status::noSuchDevice;
}

Status NetworkDriver::ListAdapters(std::array<std::byte, sizeof(VxAdapter)> &first, Bytes others)
{
    // There is a single adapter. The other places are cleared so that nothing the caller left
    // there passes for one.
    std::ranges::fill(others, std::byte());
    return Give(first, adapter.adapter);
}

// ---- The cameras

NetworkDriver::Station *NetworkDriver::FindStation(uint32_t index, const VxMac &mac)
{
    // A matching MAC replaces the marker by the station's index, which also ends the loop: the
    // second station gives 2. Without a match the marker stays, and Find decides on it as on any
    // other index.
    for (uint32_t place = 0; place < stations.size() && index == indexOfMac; place++)
        if (std::ranges::equal(stations[place].mac.bytes, mac.bytes)) index = place + 1;
    return Find(index) ? &stations[index - 1] : nullptr;
}

// The station handlers are called without a driver object and get their station instead.
template <auto request> Status NetworkDriver::OfCamera(Header &header, Bytes rest)
{
    Station *station = FindStation(header.index, header.mac);
    if (!station) return status::noSuchDevice;
    return AnswerInPlace(header, rest, [=](Bytes data) { return request(*station, data); });
}

// Adds to a camera's record what only the network side knows. The index must belong to a station,
// as it isn't checked here.
void NetworkDriver::Complete(uint32_t index, VxDeviceInfo &record)
{
    std::lock_guard lock(mutex);
    const Station &station = stations[index - 1];
    const VxAdapter &host = adapter.adapter;
    const Stream &stream = station.camera.stream;
    record.network_state = VX_NETWORK_REACHABLE;
    record.firmware = firmware;
    // Capturing is tested first, because a capturing camera would otherwise be reported as merely
    // open.
    record.state = stream.capturing           ? VX_STATE_CAPTURING
                   : station.camera.IsInUse() ? VX_STATE_OPEN
                                              : VX_STATE_FREE;
    if (stream.on) record.state |= VX_STATE_MULTICAST;
    record.group = stream.group;
    record.link_speed = static_cast<uint16_t>(adapter.link.speed);
    record.mac = station.mac;
    // Assumes a persistent address at first; the next step replaces the current one if there is
    // none.
    record.ip = record.persistent_ip = station.persistent;
    if (!station.persistent.address) {
        // The address follows from the index and the adapter's range, so a new range moves these
        // cameras at once. Camera 3 gets the first address plus 2.
        record.ip = {AddressAfter(adapter.range.first, index - 1), host.ip.mask, host.ip.gateway};
        if (station.dhcp) record.network_state |= VX_NETWORK_DHCP;
    }
    // The host is entered only while somebody uses the camera.
    if (station.camera.IsInUse()) {
        record.host_mac = host.mac;
        record.host_address = host.ip.address;
    }
    record.adapter_index = host.index;
    record.adapter_ip = host.ip;
    record.adapter_mac = host.mac;
    record.adapter_dhcp = adapter.dhcp;
    record.adapter_first = adapter.range.first;
    record.adapter_last = adapter.range.last;
}

Status NetworkDriver::SetPersistentIp(Station &station, Bytes data) { return Take(data, station.persistent); }

Status NetworkDriver::SetCameraId(Station &station, Bytes data)
{
    // The test for empty data must come first, since the others read the first byte. The ids 0 and
    // 255 are refused.
    if (data.empty() || data[0] == std::byte(0) || data[0] == std::byte(255)) return status::invalidParameter;
    constexpr MemoryPlace id = memoryMap.cameraId;
    return station.camera.AccessMemory({0, 0, id.area, id.offset, id.size}, data.first(id.size), true);
}

template <bool write> Status NetworkDriver::Configure(Station &station, Bytes block)
{
    // The first bytes of a block tell its kind. A block too short for a tag leaves this at 0.
    uint32_t tag = 0;
    Take(block, tag);
    switch (tag) {
    case ConfigurationBlock::ownTag:
        return write ? Take(block, station.block) : Give(block, station.block);
    case LogicBlock::ownTag:
        return AccessLogic(station, block, write);
    case LensBoardBlock::ownTag: {
        LensBoardBlock answer{.size = 0, .record = {}}; // without a lens board
        const auto record = BytesOf(answer.record);
        constexpr MemoryPlace board = memoryMap.lensBoard;
        // A failed read of the camera's memory is not an error here: the size stays 0 and the
        // request succeeds.
        if (station.camera.AccessMemory({0, 0, board.area, board.offset, board.size}, record, false) ==
            status::success)
            answer.size = sizeof answer.record;
        // The caller may pass a shorter block and then gets only the beginning of the answer.
        std::memcpy(block.data(), &answer, std::min(block.size(), sizeof answer));
        return status::success;
    }
    default:
        return status::notSupported;
    }
}

Status NetworkDriver::AccessLogic(Station &station, Bytes bytes, bool write)
{
    LogicBlock block;
    // The limits differ because a write carries two bytes for each one stored: first all the data,
    // then a mask of the same size.
    const uint32_t max = write ? LogicBlock::maxWritten : LogicBlock::maxRead;
    if (Take(bytes, block) != status::success || block.size > max) return status::invalidParameter;
    if (KindOfBoard(station.camera.settings.boardType).twinSensors) {
        using namespace chips::e2v::twins;
        // The link status follows the control register and is worked out before every access, so a
        // read after switching the links on finds them up.
        const bool on = station.logic[{logicArea, linkControl}] == std::byte(linksOn);
        station.logic[{logicArea, linkStatus}] = std::byte(on ? linksUp : 0);
    }
    for (uint32_t i = 0; i < block.size; i++) {
        std::byte &kept = station.logic[{+block.area, block.address + i}];
        // Only the bits set in the mask change. With 0xF0 kept, data 0x0F and mask 0x3C, the
        // difference 0xFF is cut to 0x3C and the result is 0xCC.
        if (write)
            kept ^= (kept ^ block.data[i]) & block.data[block.size + i];
        else
            block.data[i] = kept;
    }
    return write ? status::success : Give(bytes, block);
}

// Changes the same stream fields that Connect set, so the next device record shows the new group
// and state.
Status NetworkDriver::SetMulticast(Camera &camera, Bytes data)
{
    if (!CanMulticast(camera.settings.boardType)) return status::notSupported;
    VxIpMulticast record;
    if (Take(data, record) != status::success || !record.valid) return status::invalidParameter;
    camera.stream.group = record.group;
    camera.stream.on = record.on != 0;
    return status::success;
}

Status NetworkDriver::RunIpCommand(Station &station, uint32_t command, Bytes data)
{
    // This holds for every command, even unknown ones, and lets the DHCP case read the first byte
    // without a test of its own.
    if (data.size() < sizeof(uint32_t)) return status::invalidParameter;
    switch (command) {
    case VX_IP_GET_SUPPORTED:
        return Give(data, 3U);
    case VX_IP_SET_PERSISTENT:
        return Take(data, station.persistent);
    case VX_IP_GET_PERSISTENT:
        // Without an address the setup counts as unset, and an empty one is given even if a mask
        // or gateway was stored.
        return Give(data, station.persistent.address ? station.persistent : VxIpSetup());
    case VX_IP_SET_DHCP:
        // Only the lowest bit of the first byte counts: 2 switches DHCP off.
        station.dhcp = std::to_integer<int>(data[0]) & 1;
        return status::success;
    case VX_IP_GET_DHCP:
        return Give(data, uint32_t(station.dhcp));
    case VX_IP_SET_MULTICAST:
        return SetMulticast(station.camera, data);
    default: // as drivers do with commands that they don't know
        return status::success;
    }
}

// The outcome of the command goes into the header's status while the call itself succeeds; only a
// wrong length fails the call. Header and payload stay in their places, unlike in AnswerInPlace.
Status NetworkDriver::ConfigureIp(IpHeader &header, Bytes rest)
{
    if (header.length + networkPadding != rest.size()) return status::invalidParameter;
    Station *station = FindStation(header.index, header.mac);
    header.status =
        station ? RunIpCommand(*station, header.command, rest.first(header.length)) : status::noSuchDevice;
    return status::success;
}

// ---- The driver's own switches

Status NetworkDriver::BootBoost(BootBoostHeader &header, Bytes)
{
    const bool on = header.command == VX_BOOT_BOOST_ENABLE;
    header.status = on || header.command == VX_BOOT_BOOST_DISABLE ? status::success : status::notSupported;
    // Repeating the current wish changes nothing and doesn't start the half second again.
    if (header.status == status::success && on != boostWanted) {
        // The state must be read before the wish and the time change, because IsBoosted depends on
        // both. If boost is switched on and off again 200 ms later, this stores false, and the
        // cameras never appear boosted.
        wasBoosted = IsBoosted();
        boostWanted = on;
        boostSwitched = oslib::Clock::now();
    }
    return status::success;
}

// The cameras take half a second to follow.
bool NetworkDriver::IsBoosted() const
{
    // During the first 500 ms after a switch the earlier state still holds.
    return oslib::Clock::now() - boostSwitched < std::chrono::milliseconds(500) ? wasBoosted : boostWanted;
}

void NetworkDriver::Complete(uint32_t, CameraRecord &record)
{
    std::lock_guard lock(mutex);
    // The two bits differ while the cameras follow: just after switching on, boost is wanted but
    // not yet there; just after switching off, it is the other way round.
    if (boostWanted) record.status |= VX_CAMERA_BOOST_WANTED;
    if (IsBoosted()) record.status |= VX_CAMERA_BOOSTED;
}

Status NetworkDriver::ExchangeMode(Word &word)
{
    // The value ask only queries. Any other value is stored first and so comes back as the answer.
    if (word.value != networkmode::ask) mode = word.value;
    word.value = mode;
    return status::success;
}

Status NetworkDriver::SetDebugMask(DebugMask &mask)
{
    // The mask is only kept for GetDebugMask to return; nothing here acts on its bits.
    debugMask = mask.bits;
    return status::success;
}

Status NetworkDriver::GetDebugMask(DebugMask &mask)
{
    mask.bits = debugMask;
    return status::success;
}

} // namespace simulation
