/*
 * Plays the firmware of a simulated camera: it answers a driver's requests from byte memories,
 * register maps and ability records, and passes chip traffic on to a chip model. The constructor
 * fills the memories like those of a delivered camera, and PlugIn rebuilds the volatile state
 * while the memories stay. What requests write is read back on the frame side by GetReadout,
 * GetRetouch, ColorGains and others, so settings reach the pictures by way of the stored records.
 * One mutex guards this state. It isn't recursive: methods that lock it must not call one another
 * while they hold it, and helpers such as CarryOut, ReadChip and RecordNow expect it to be held.
 */
#include "devicedriver/simulation/camera.h"
#include "chips/link.h"
#include "core/bytes.h"
#include "devicedriver/cameraname.h"
#include "devicedriver/simulation/driver.h"
#include "oslib/thread.h"
#include <algorithm>
#include <cstring>

using namespace devicedriver;

namespace simulation {
namespace {

using namespace devicedriver::ability;
namespace link = chips::link;

constexpr uint32_t curves = CurveRecord::ability, sets = SequencerCommand::ability;
// WriteAbility takes a record only if its ability stands here and the payload has exactly this
// many bytes. So As can later read a record from the abilities map without checking its size
// again. An ability that is added to the masks needs a row here, too, before it can be written.
constexpr struct {
    uint32_t ability;
    size_t bytes;
} recordSizes[] = {{colorGains, 16},
                   {balanceArea, sizeof(MeasuringArea)},
                   {brightnessArea, sizeof(MeasuringArea)},
                   {columnCrop, 4},
                   {partialReadout, 16},
                   {exposureWindows, 520},
                   {lineCrop, 4},
                   {curves, sizeof(CurveRecord)},
                   {testImages, 24},
                   {NoiseCommand::ability, sizeof(NoiseCommand)},
                   {LensStatus::ability, sizeof(LensCommand)},
                   {power, 4}};

// The abilities that a board has with any sensor.
uint32_t BoardAbilities(uint8_t type)
{
    const BoardKind kind = KindOfBoard(type);
    if (InterfaceOf(type) == interface::network)
        return curves | sets | balanceArea | brightnessArea | (kind.newerNetwork ? testImages : 0);
    // Power can be set only on LVDS boards with large or small logic. A board that is neither on
    // the network nor LVDS adds nothing of its own.
    return kind.lvds ? curves | sets | testImages | (kind.largeLogic || kind.smallLogic ? power : 0) : 0;
}

// The payload must hold at least a whole record, because first() doesn't check that. Copying,
// instead of casting the pointer, keeps this right for payloads at any alignment.
template <class Record> Record As(std::span<const std::byte> payload)
{
    Record record;
    std::ranges::copy(payload.first(sizeof record), reinterpret_cast<std::byte *>(&record));
    return record;
}

// A payload that is too short gets nothing at all, not a part of the words. In a longer one the
// rest stays as it was, which is 0 after the fill in ReadAbility.
Status Answer(std::span<std::byte> payload, std::initializer_list<uint32_t> words)
{
    const auto bytes = std::as_bytes(std::span(words));
    if (payload.size() < bytes.size()) return status::ioError;
    std::ranges::copy(bytes, payload.begin());
    return status::success;
}

constexpr uint32_t lastLensPosition = 1000;
constexpr uint16_t testPattern = 131; // a configuration register

using Area = MemoryPlace::Area;

// As much of the text as fits. A full field has no 0 at its end.
template <size_t size> void FillText(const std::string &text, char (&field)[size])
{
    // No 0 is added here, so a shorter text only ends properly if the field was zeroed before. The
    // callers therefore start from records initialised with {}.
    std::memcpy(field, text.data(), std::min(text.size(), size));
}

} // namespace

// The sensor ID must be one that FindModel knows, as its result is dereferenced at once. The areas
// are sized first, because the records below are copied to offsets within them.
Camera::Camera(const CameraSettings &given) : Imager(given, *FindModel(given.sensorId))
{
    MakeChip();
    memory[Area::Board].resize(0x2000);
    // The two calls make two regions: zeros up to the noise header, then 0xFF up to 0x10000. The
    // second resize only fills the bytes that it adds, so their order matters.
    memory[Area::Sensor].resize(memoryMap.noiseHeader.offset);
    memory[Area::Sensor].resize(0x10000, std::byte(0xFF));
    if (model.factoryNoise) WriteFactoryNoiseTable(memory[Area::Sensor], settings.serial);
    memory[Area::Id].resize(memoryMap.cameraId.size);
    memory[Area::Eeprom].resize(0x2000);
    memory[Area::HotPixels].resize(memoryMap.addedHotPixels.size, std::byte(0xFF));
    memory[Area::Settings].resize(memoryMap.settings.size);
    memory[Area::User].resize(memoryMap.persistent.size);
    if (settings.lens) memory[Area::Lens].resize(memoryMap.lensBoard.size);

    BoardRecord board{};
    FillText(settings.serial, board.serial);
    board.cameraId = settings.cameraId;
    board.boardType = settings.boardType;
    std::memcpy(&memory[Area::Board][memoryMap.board.offset], &board, sizeof board);
    std::byte *const sensorId = &memory[Area::Sensor][memoryMap.sensorId.offset];
    // The high byte comes first: 0x0123 is stored as 01 at index 1 and 23 at index 2.
    sensorId[1] = static_cast<std::byte>(settings.sensorId >> 8);
    sensorId[2] = static_cast<std::byte>(settings.sensorId);
    // The list of defects is a member with an initializer of its own, so it is ready before this
    // body runs.
    std::ranges::copy(FactoryList(defects, model), &memory[Area::Sensor][memoryMap.hotPixels.offset]);
    if (model.calibrate && settings.calibration != "none") model.calibrate(memory[Area::Sensor], settings);
    // The camera ID is kept twice, here and in the board record above. Id() reads this one, and
    // AccessMemory carries changes over to the other.
    memory[Area::Id][0] = static_cast<std::byte>(settings.cameraId);
    const SettingsBlock start;
    std::memcpy(memory[Area::Settings].data(), &start, sizeof start);
    VxRevisionInfo revision{};
    revision.size = sizeof revision;
    revision.sensor_id = settings.sensorId;
    revision.board_code = settings.boardType;
    std::memcpy(&memory[Area::Eeprom][memoryMap.revision.offset], &revision, sizeof revision);
    // Without such a link the area is not created at all, so MemorySize gives 0 for it and
    // AccessMemory says notSupported.
    if (HasFullRateLink() || HasSecondLink()) {
        LinkRecord link{};
        link.mode = HasSecondLink() ? 2 : 1;
        link.flags = LinkRecord::persistent;
        const auto bytes = BytesOf(link);
        memory[Area::Link].assign(bytes.begin(), bytes.end());
    }
}

// A new chip knows neither its board nor the light, so both are set again here, for the
// constructor and for PlugIn alike. PlugIn holds the mutex meanwhile, as the old chip is destroyed
// by the assignment.
void Camera::MakeChip()
{
    chip = model.make(model, IsColor());
    chip->SetBoard(settings.boardType);
    chip->SetLight(settings.light);
}

// The camera must already belong to a shared_ptr; otherwise shared_from_this() throws. The driver
// gets shared ownership, not a bare pointer.
std::unique_ptr<IDriver> Camera::CreateDriver() { return std::make_unique<Driver>(shared_from_this()); }

// It takes the mutex itself, so it must not be called with the mutex held. GetInformation asks for
// the ID before it locks for that reason.
uint8_t Camera::Id()
{
    std::lock_guard lock(mutex);
    return std::to_integer<uint8_t>(memory[Area::Id][0]);
}

CameraRecord Camera::Describe(uint32_t deviceIndex)
{
    const std::string name = CameraName(model.type, settings.sensorId, settings.boardType, 0);
    CameraRecord record{};
    record.cameraId = Id();
    record.deviceIndex = deviceIndex;
    record.sensorId = settings.sensorId;
    record.inUse = IsInUse();
    record.boardType = settings.boardType;
    FillText(settings.serial, record.serial);
    FillText(name, record.model);
    FillText(name, record.fullModel);
    // The identifier is the beginning of the serial number, so the serial must have been filled in
    // before.
    std::memcpy(record.identifier, record.serial, sizeof record.identifier);
    return record;
}

VxDeviceInfo Camera::GetInformation(uint32_t deviceIndex)
{
    constexpr int degrees = 38;
    VxDeviceInfo record{};
    FillText(settings.serial, record.serial);
    record.board_type = settings.boardType;
    record.camera_id = Id();
    record.sensor_id = settings.sensorId;
    record.firmware = 0x01000000;
    // The temperature is given in sixteenths of a degree: 38 degrees become 608.
    record.temperature = degrees * 16;
    record.link_speed = InterfaceOf(settings.boardType) == interface::usb3 ? 4000 : 480;
    record.device_id = TechnologyOf(settings.GetTechnology()).idBase + deviceIndex;
    std::lock_guard lock(mutex);
    // The port comes from the stored settings, so a driver that has written that area sees its own
    // value here.
    std::memcpy(&record.serial_port, &memory[Area::Settings][offsetof(SettingsBlock, serialPort)], 2);
    return record;
}

// ---- Plugging and opening

Status Camera::Open(const void *driver)
{
    if (!plugged) return status::noSuchDevice;
    const void *nobody = nullptr;
    // The exchange only succeeds while nobody owns the camera. Of two drivers that open it at once
    // one wins, and a second Open by the same driver is denied as well.
    if (!owner.compare_exchange_strong(nobody, driver)) return status::accessDenied;
    isAwaited = true;
    return status::success;
}

void Camera::Close(const void *driver)
{
    // Only the owner can close. After Unplug has cleared the owner, a late Close changes nothing,
    // so isAwaited stays true and still tells that the camera was in use when it went.
    if (owner.compare_exchange_strong(driver, nullptr)) isAwaited = false;
}

void Camera::Unplug()
{
    // The exchange lets one caller through: a second Unplug before the camera is back would start
    // a second thread.
    if (!plugged.exchange(false)) return;
    // The thread is detached and holds only a weak pointer, so it doesn't keep the camera alive.
    // It ends when the camera is gone; if PlugIn fails, it tries again a second later.
    const auto comeBack = [camera = weak_from_this()] {
        for (bool isBack = false; !isBack;) {
            std::this_thread::sleep_for(std::chrono::seconds(1));
            const auto gone = camera.lock();
            isBack = !gone || Attempt([&] { gone->PlugIn(); });
        }
    };
    // If the thread can't be started, nothing would bring the camera back, so it counts as plugged
    // in again.
    ChangeOrUndo([&] { oslib::StartThread(comeBack).detach(); }, [this] { plugged = true; });
    owner = nullptr;
    if (devicesChanged) devicesChanged->Set();
}

void Camera::PlugIn()
{
    {
        // This is what a camera loses without power. The memories, and with them the camera ID and
        // the user's data, are left alone, as is the scene.
        std::lock_guard lock(mutex);
        MakeChip();
        abilities.clear();
        retouch = {};
        correction = {};
        noise = {};
        sequencer = {};
        timers.clear();
        configuration.clear();
        registers.clear();
        ports = Ports(Tick());
        lens = NewLens();
    }
    // Set only after the reset is complete, since Open accepts drivers from this moment on. The
    // event comes last, so that whoever it wakes finds the camera plugged in.
    plugged = true;
    if (devicesChanged) devicesChanged->Set();
}

// ---- The board

DeviceStatus Camera::GetStatus()
{
    DeviceStatus record{};
    record.flags = record.always | (IsColor() ? record.color : 0) | (model.type.IsCcd() ? record.ccd : 0);
    // Both kinds of link have a record in memory, but only the full-rate link reports extended
    // logic. HasFullRateLink is false when there is a second link, so the two exclude each other.
    if (HasFullRateLink() || HasSecondLink()) record.flags |= record.hasLinkRecord;
    if (HasFullRateLink()) record.extension = record.extendedLogic;
    record.boardType = settings.boardType;
    record.sensorId = settings.sensorId;
    FillText(settings.serial, record.serial);
    record.triggerEdges = record.falling | record.rising | record.software |
                          (model.synchronousTriggers ? record.synchronous : 0);
    record.inputLines = record.outputLines = Ports::lines;
    record.cameraId = Id();
    return record;
}

Status Camera::AccessMemory(const MemoryHeader &place, std::span<std::byte> data, bool write)
{
    std::lock_guard lock(mutex);
    const auto area = memory.find(place.area);
    if (area == memory.end()) return status::notSupported;
    const std::span<std::byte> bytes = area->second;
    // Subtracting avoids the overflow that offset + size could have. In an area of 0x2000 bytes, 8
    // bytes at 0x1FFC are refused because only 4 are left; an empty access right at the end is
    // accepted.
    if (place.offset > bytes.size() || data.size() > bytes.size() - place.offset)
        return status::invalidParameter;
    const auto kept = bytes.subspan(place.offset, data.size());
    if (write)
        std::ranges::copy(data, kept.begin());
    else
        std::ranges::copy(kept, data.begin());
    // Keeps the copy in the board record equal to the ID. It works in this direction only: writing
    // the board record doesn't change what Id() returns.
    if (write && place.area == Area::Id)
        memory[Area::Board][memoryMap.board.offset + offsetof(BoardRecord, cameraId)] = memory[Area::Id][0];
    return status::success;
}

uint32_t Camera::MemorySize(uint32_t area)
{
    std::lock_guard lock(mutex);
    // Looking with contains first matters: memory[area] alone would create an empty area, and
    // AccessMemory would then no longer answer notSupported for it.
    return memory.contains(area) ? static_cast<uint32_t>(memory[area].size()) : 0;
}

// Replies are put into the same packet, over the bytes of the request. Commands that aren't listed
// go to the ports.
void Camera::Command(Packet &packet)
{
    std::lock_guard lock(mutex);
    switch (packet.GetCommand()) {
    case Packet::SwitchReset:
        if (packet.Get(2)) chip->Reset();
        break;
    case Packet::CountTriggers:
        packet.Put(6, triggers.load());
        break;
    case Packet::ResetTriggers:
        // The counter is atomic because the capture thread increments it without holding this
        // mutex.
        triggers = 0;
        break;
    case Packet::AccessConfiguration:
        if (packet.Get(6) == operation::write)
            WriteConfiguration(packet.Get<uint16_t>(8), packet.Get<uint32_t>(10));
        else
            packet.Put(10, ReadConfiguration(packet.Get<uint16_t>(8)));
        break;
    case Packet::OperateMultiIo:
        OperateChip(packet);
        break;
    case Packet::OperateAd9895:
        chip->TakePacket(packet);
        break;
    case Packet::SetPixelClock:
        // Other options of this command are accepted without any effect.
        if (const uint8_t option = packet.Get(2); option == Packet::SetRate || option == Packet::StartClock)
            chip->SetClock(packet.Get<uint16_t>(4));
        break;
    default:
        ports.Command(packet);
    }
}

void Camera::OperateChip(Packet &packet)
{
    auto data = packet.Get<std::array<uint8_t, 58>>(6);
    // The length comes from the packet and is limited to the 58 bytes that there are. The whole
    // array goes back afterwards, including bytes that the chip didn't touch.
    chip->Operate(packet.Get(2), std::span(data).first(std::min<size_t>(packet.Get(5), data.size())));
    packet.Put(6, data);
}

uint16_t Camera::IoState()
{
    std::lock_guard lock(mutex);
    const uint8_t levels = ports.Levels();
    // The levels appear in both halves of the byte: 0x5 becomes 0x55.
    return static_cast<uint16_t>(levels << 4 | levels);
}

// The link to the chip: its status follows from what the library switches in the control register.
void Camera::WriteConfiguration(uint16_t address, uint32_t value)
{
    configuration[address] = value;
    // Bits 4 to 6 choose the pattern, so 0x35 chooses 3. Writing 0 to the register ends the test
    // image, whereas a value such as 0x01 shows pattern 0.
    if (address == testPattern) retouch.testValue = value ? std::optional(value >> 4 & 7) : std::nullopt;
    // The field has two bits. Only the value 2 means 12 bits; the other three leave the chip at
    // 10.
    if (address == link::control) chip->SetDepth((value >> link::depthBit & 3) == 2 ? 12 : 10);
}

// The status is worked out at each read and never taken from the map: aligned while synchronising
// is off, synchronised when both it and the link are on, and 0 when only the enabling is missing.
// Other registers read as 0 until they are written.
uint32_t Camera::ReadConfiguration(uint16_t address)
{
    if (address != link::status) return configuration[address];
    const uint32_t control = configuration[link::control];
    if (!(control & link::synchronise)) return link::aligned;
    return control & link::enable ? uint32_t{link::synchronised} : 0;
}

void Camera::Access(const RegisterBus &bus, std::span<RegisterAccess> accesses)
{
    // The lock spans the whole list, so GetReadout sees either none or all of its writes.
    std::lock_guard lock(mutex);
    for (RegisterAccess &access : accesses) CarryOut(bus, access);
}

void Camera::CarryOut(const RegisterBus &bus, RegisterAccess &access)
{
    // Timer values have 24 bits. They are noted in the map as well as given to the chip, because
    // ReadChip takes them from there when it must put them back.
    if (access.operation == operation::writeTimer) {
        const auto number = static_cast<uint8_t>(access.address);
        return chip->SetTimer(number, timers[number] = access.value & 0xFFFFFF);
    }
    uint8_t bytes[4]; // the high byte first
    const size_t size = std::min<size_t>(access.dataBytes, sizeof bytes);
    const auto address = static_cast<uint16_t>(access.address);
    if (access.operation == operation::write) {
        // With two data bytes 0x1234 is sent as 12, 34: the first shift is 8, the second 0.
        // Reading below puts the bytes together in the same order.
        for (size_t i = 0; i < size; i++) bytes[i] = static_cast<uint8_t>(access.value >> 8 * (size - 1 - i));
        access.failed = !chip->Write(bus.device, address, {bytes, size});
    } else {
        access.failed = !chip->Read(bus.device, address, {bytes, size});
        access.value = 0;
        for (size_t i = 0; i < size; i++) access.value = access.value << 8 | bytes[i];
    }
}

Status Camera::AccessRegisters(RegisterBlock &block)
{
    // This must come before the span is made, as the length is given by the caller and could reach
    // beyond the block.
    if (block.length > sizeof block.data) return status::invalidParameter;
    const std::span data(block.data, block.length);
    // Without the flag only the low byte counts, so 0x1234 addresses register 0x34.
    const uint16_t address = block.flags & RegisterBlock::wideAddress ? block.address : block.address & 0xFF;
    std::lock_guard lock(mutex);
    // This one device hangs on the board's ports, not on the chip. The request itself then counts
    // as successful.
    if (block.bus == Ports::i2cDevice) {
        ports.Transfer(block, data);
        return status::success;
    }
    const bool answered = block.operation == operation::write ? chip->Write(block.bus, address, data)
                                                              : chip->Read(block.bus, address, data);
    return answered ? status::success : status::ioError;
}

Status Camera::Relay(std::span<const RelayEntry> entries)
{
    std::lock_guard lock(mutex);
    for (const RelayEntry &entry : entries) {
        // An entry of kind 0 ends the list. A list without one, also an empty one, is invalid, but
        // its entries have been relayed by the time this is noticed. The first entry that the chip
        // refuses stops the list with a time-out.
        if (!entry.kind) return status::success;
        if (!chip->Relay(entry)) return status::timeout;
    }
    return status::invalidParameter;
}

bool Camera::HasSentStill()
{
    std::lock_guard lock(mutex);
    return chip->HasSentStill();
}

void Camera::AccessBoardRegisters(std::span<BoardRegister> accesses, bool write)
{
    std::lock_guard lock(mutex);
    for (auto &[address, value] : accesses) {
        if (write) {
            registers[address] = value;
            chip->WriteThroughBoard(address, value);
        } else {
            // The chip is given the value last written, or 0, along with the address and decides
            // what is read.
            value = chip->ReadThroughBoard(address, registers[address]);
        }
    }
}

// ---- The sequencer

Status Camera::KeepInSet(const RegisterMessageHeader &header, std::span<const std::byte> data)
{
    if (!(Abilities() & sets)) return status::requestNotSupported;
    std::lock_guard lock(mutex);
    return sequencer.Keep(header, data);
}

void Camera::EndFrame()
{
    std::lock_guard lock(mutex);
    sequencer.EndFrame();
    chip->EndFrame();
}

// A set of the sequencer lies over the chip's registers only while these are read. So what the library writes
// to the chip in the meantime stays there.
Readout Camera::ReadChip()
{
    // The mutex must be held throughout, or others would see the registers of the set. GetReadout
    // is the caller that sees to this.
    const Sequencer::Content *set = sequencer.Now();
    if (!set) return chip->GetReadout();
    // The copy keeps the operation of each access, so that it can be carried out later to write
    // the old value back. That is why reading goes through a second copy, whose operation is
    // changed.
    std::vector<RegisterAccess> held = set->accesses;
    for (RegisterAccess &access : held) {
        RegisterAccess read = access;
        read.operation = operation::read;
        const bool timer = access.operation == operation::writeTimer;
        if (!timer) CarryOut(set->bus, read);
        access.value = timer ? timers[static_cast<uint8_t>(access.address)] : read.value;
    }
    // Starts only after the last old value has been read. So a register that the set writes twice
    // is still put back to what it held before.
    for (RegisterAccess access : set->accesses) CarryOut(set->bus, access);
    const Readout now = chip->GetReadout();
    for (RegisterAccess &access : held) CarryOut(set->bus, access);
    return now;
}

// A set replaces only the records that it contains; for other abilities the camera's own record
// goes on to apply. The span points into the stored record, so it must be used up before the mutex
// is released.
std::span<const std::byte> Camera::RecordNow(uint32_t ability) const
{
    const Sequencer::Content *set = sequencer.Now();
    const auto &from = set && set->abilities.contains(ability) ? set->abilities : abilities;
    const auto found = from.find(ability);
    return found != from.end() ? found->second : std::span<const std::byte>();
}

// ---- Abilities and formats

uint32_t Camera::Abilities() const
{
    // Depends on nothing but the model and the settings, which is why callers may ask without the
    // mutex. A camera that makes colors itself loses the curves of the board, though not those its
    // model may list.
    const uint32_t ofBoard = BoardAbilities(settings.boardType);
    return model.abilities | (MakesColors() ? ofBoard & ~curves : ofBoard) |
           (settings.lens ? LensStatus::ability : 0) | (KeepsImages() ? ImageMemoryCommand::ability : 0);
}

Status Camera::WriteAbility(uint32_t ability, std::span<const std::byte> payload, uint32_t operation)
{
    // Comes before the search, because these low values carry hot pixel data and have payloads of
    // their own sizes.
    if (ability <= HotPixelChunk::ability && Abilities() & HotPixelChunk::ability)
        return WriteCorrection(ability, payload, operation);
    if (ability & Abilities() & sets) {
        std::lock_guard lock(mutex);
        return sequencer.Execute(payload);
    }
    const auto row = std::ranges::find(recordSizes, ability, [](const auto &row) { return row.ability; });
    if (row == std::end(recordSizes) || !(ability & Abilities())) return status::requestNotSupported;
    if (payload.size() != row->bytes) return status::ioError;
    std::lock_guard lock(mutex);
    abilities[ability].assign(payload.begin(), payload.end());
    if (ability == curves) {
        const auto half = As<CurveRecord>(payload);
        // The comparison serves as an index: false is the lower half of the table, true the upper.
        // Either write also decides whether the table is used at all.
        retouch.table[half.command % CurveRecord::ownCurve >= CurveRecord::upper] = half;
        retouch.tableOn = operation == AbilityHeader::apply;
    } else if (ability == LensStatus::ability) {
        const auto wanted = As<LensCommand>(payload);
        if (operation != AbilityHeader::pass || wanted.command != LensCommand::move)
            return status::invalidParameter;
        // Positions beyond the end stop there: 1500 moves the lens to 1000, the limit that
        // ReadAbility reports.
        lens.MoveTo(std::min(wanted.position, lastLensPosition));
    } else if (ability == NoiseCommand::ability) {
        if (!noise.Execute(As<NoiseCommand>(payload))) return status::invalidParameter;
    } else if (ability == testImages) {
        const auto words = As<std::array<uint32_t, 6>>(payload);
        // The first word switches the test image, the fifth is its number.
        retouch.testValue = words[0] ? std::optional(words[4]) : std::nullopt;
    }
    return status::success;
}

Status Camera::WriteCorrection(uint32_t ability, std::span<const std::byte> payload, uint32_t operation)
{
    const bool isSwitch = ability == HotPixelSwitch::ability;
    if (payload.size() != (isSwitch ? sizeof(HotPixelSwitch) : sizeof(HotPixelChunk))) return status::ioError;
    std::lock_guard lock(mutex);
    if (isSwitch) correction.Switch(As<HotPixelSwitch>(payload).on);
    // For a switch the payload is not a chunk, and the short circuit keeps it from being read as
    // one.
    const bool taken =
        isSwitch || correction.Take(As<HotPixelChunk>(payload), operation == AbilityHeader::apply);
    return taken ? status::success : status::invalidParameter;
}

Status Camera::ReadAbility(uint32_t ability, std::span<std::byte> payload)
{
    // The sequencer gets the payload as the caller filled it, so this must come before the bytes
    // are set to 0.
    if (ability & Abilities() & sets) {
        std::lock_guard lock(mutex);
        return sequencer.Ask(payload);
    }
    std::ranges::fill(payload, std::byte());
    // 0x2E has the bits 1, 2, 3 and 5, which stand for the factors 2, 3, 4 and 6.
    constexpr uint32_t factors = 0x2E; // bit f - 1: factor f
    if (ability == 0) return Answer(payload, {Abilities()});
    if (ability & Abilities() & reductions) return Answer(payload, {factors});
    if (ability & Abilities() & testImages) return Answer(payload, {0, 0, Retouch::testImage});
    std::lock_guard lock(mutex);
    if (ability & Abilities() & LensStatus::ability)
        return Answer(payload, {0, lastLensPosition, 1, lens.Position()});
    if (ability & Abilities() & NoiseCommand::ability) return Answer(payload, {noise.IsOn()});
    const auto kept = abilities.find(ability);
    constexpr uint32_t profiles = 7;
    // Profile 1 is reported until another one is written.
    if (ability & Abilities() & power)
        return Answer(payload, {0, profiles, kept == abilities.end() ? 1 : As<uint32_t>(kept->second)});
    // What has no answer of its own reads back as it was last written, cut to the payload. If
    // nothing was written, the zeros remain and the request still succeeds.
    if (kept != abilities.end())
        std::copy_n(kept->second.begin(), std::min(kept->second.size(), payload.size()), payload.begin());
    return status::success;
}

uint64_t Camera::PixelTypes() const
{
    using enum formats::PixelType;
    const auto bitsOf = [](std::initializer_list<formats::PixelType> types) {
        uint64_t bits = 0;
        for (const formats::PixelType type : types) bits |= formats::Find(type)->Mask();
        return bits;
    };
    // Has to be asked before IsColor: a camera that makes colors itself offers no raw Bayer data
    // here.
    if (MakesColors()) return bitsOf({YCbCr422_8});
    if (IsColor()) return bitsOf({BayerRG8, BayerRG12}) | (model.eightOrTwelveBits ? 0 : bitsOf({BayerRG10}));
    return bitsOf({Raw8, Raw12}) | (model.eightOrTwelveBits ? 0 : bitsOf({Raw10, Raw16}));
}

Readout Camera::GetReadout()
{
    std::lock_guard lock(mutex);
    Readout now = ReadChip();
    now.sensitivity *= model.sensitivity;
    // A record that is shorter than the words asked for counts as not written. A longer one is
    // fine: of the 16 bytes for partial readout only the first 4 are used.
    const auto read = [this]<class Words>(uint32_t ability, Words words) { // zeros until it is written
        const auto written = RecordNow(ability);
        if (written.size() >= sizeof words) std::memcpy(&words, written.data(), sizeof words);
        return words;
    };
    const auto columns = read(columnCrop, std::array<uint16_t, 2>()),
               rows = read(lineCrop, std::array<uint16_t, 2>());
    now.columns.kept = {columns[0], columns[1]};
    now.rows.kept = {rows[0], rows[1]};
    if (settings.lens) now.blur = lens.Blur();
    const int readouts = read(partialReadout, int32_t()); // that the board joins into a frame; 0: none
    if (readouts) now.rows.shift -= now.readoutMargin;
    // With 3 readouts and a readout time of 10 ms the frame time becomes 10 ms and the count 3,
    // which the capture multiplies to 30 ms. Both 0 and negative numbers count as one readout.
    now.frames = std::clamp(readouts, 1, 0x8000);
    if (now.frames > 1 && now.readoutTime > 0) now.frameTime = now.readoutTime;
    return now;
}

Retouch Camera::GetRetouch()
{
    std::lock_guard lock(mutex);
    // Works on a copy, so a curve in the chip covers the written table only for as long as the
    // chip has one.
    Retouch now = retouch;
    const std::vector<uint16_t> curve = chip->Curve();
    now.tableOn |= !curve.empty();
    // The curve runs through the halves of the table one after the other: entry size + 3 lands in
    // the second half at 3. The colors share the same values.
    for (size_t i = 0; i < curve.size(); i++)
        for (auto &color : now.table[i / CurveRecord::size].values) color[i % CurveRecord::size] = curve[i];
    return now;
}

std::vector<Correction::Pixel> Camera::CorrectedPixels()
{
    std::lock_guard lock(mutex);
    return correction.InUse();
}

std::vector<NoiseWord> Camera::NoiseWords()
{
    std::lock_guard lock(mutex);
    return noise.InUse();
}

void Camera::Regulate(double brightness)
{
    std::lock_guard lock(mutex);
    chip->Regulate(brightness);
}

std::array<double, 3> Camera::ColorGains()
{
    std::lock_guard lock(mutex);
    const auto written = RecordNow(colorGains);
    uint32_t words[4]; // 1, then the factors of red, green and blue in 1/256
    // Without a complete record the colors stay as they are. Otherwise 256 means 1.0, and 384
    // gives a factor of 1.5.
    if (written.size() < sizeof words) return {1, 1, 1};
    std::memcpy(words, written.data(), sizeof words);
    return {words[1] / 256.0, words[2] / 256.0, words[3] / 256.0};
}

MeasuringArea Camera::GetMeasuringArea(uint32_t ability)
{
    std::lock_guard lock(mutex);
    const auto written = RecordNow(ability);
    return written.empty() ? MeasuringArea() : As<MeasuringArea>(written);
}

const Scene &Camera::GetScene()
{
    std::lock_guard lock(mutex);
    // Made when it is first needed and not replaced afterwards, not even by PlugIn. So the
    // reference stays valid without the mutex for as long as the camera lives.
    if (!scene) scene = std::make_unique<Scene>(model, IsColor(), MakesColors() || model.pureColors);
    return *scene;
}

} // namespace simulation
