// Every record that travels between the library and a camera's driver, with the request that carries it.
// All are packed and little-endian; a field named "reserved" is 0.
#pragma once
#include "vexo.h"
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace devicedriver {

enum class Request : uint32_t {
    // system drivers
    CameraList = 0x2221C8,        // CameraListHeader, then CameraRecord[]
    DeviceInformation = 0x222788, // DeviceInformation
    Reenumerate = 0x222500,       // Reenumeration
    RereadSettings = 0x2227B4,    // Word
    WriteSerialPort = 0x222708,   // SerialPortWrite
    SetUpSerialPort = 0x222710,   // SerialPortSetup
    TwinOutput = 0x222BA0,        // TwinWord, of a board with two sensors
    SelectTwin = 0x222BBC,        // the same
    // the network's system driver
    SetPersistentIp = 0x22278C,    // NetworkHeader of a camera, then VxIpSetup
    WriteDevice = 0x2227A4,        // ..., then a block that its first word names
    ReadDevice = 0x2227A8,         // the same; the answer is the block
    SetStarterFirmware = 0x2227AC, // ..., then a path
    SetCameraId = 0x2227B0,        // ..., then a byte
    SetIpRange = 0x222790,         // NetworkHeader of an adapter, then VxIpRange
    SetDhcp = 0x222794,            // ..., then a Word
    SetPacketFilter = 0x222798,    // the same
    SetAdapterSpeed = 0x222B88,    // the same
    SetAdapterWord = 0x222B90,     // the same
    SwitchAdapter = 0x222BB4,      // ..., then a byte
    WriteAdapter = 0x22279C,       // ..., then any bytes
    ReadAdapter = 0x2227A0,        // the same, for the answer
    AdapterLink = 0x222B80,        // ..., then room for VxAdapterLink
    AdapterInformation = 0x222B84, // VxAdapterInfo; in: NetworkHeader at its begin
    AdapterList = 0x2227BC,        // VxAdapter[]
    UpdateAdapters = 0x2227B8,     // nothing
    IpConfiguration = 0x222B8C,    // IpHeader, then the command's record
    BootBoost = 0x2221D0,          // BootBoostHeader, then the command's record
    NetworkMode = 0x222BB0,        // Word: networkmode
    NetworkWords = 0x222BB8,       // two Words
    SetDebugMask = 0x222218,       // DebugMask
    GetDebugMask = 0x22221C,       // the same
    // the system driver of cameras that are watched
    StartListening = VX_MULTICAST_START,        // nothing
    StopListening = VX_MULTICAST_STOP,          // nothing
    AddCamera = VX_MULTICAST_ADD,               // CameraKey
    RemoveCamera = VX_MULTICAST_REMOVE,         // the same
    RemoveAllCameras = VX_MULTICAST_REMOVE_ALL, // nothing
    SaveCameras = VX_MULTICAST_SAVE,            // nothing
    AddSavedCameras = VX_MULTICAST_ADD_SAVED,   // nothing
    // the device
    DeviceStatus = 0x222008,       // DeviceStatus
    Opened = 0x2224F8,             // Word 1
    ReenumerateOwn = 0x22201C,     // Word: the mode
    ReadMemory = 0x2224EC,         // MemoryHeader, then the bytes; the system drivers answer it, too
    WriteMemory = 0x2224F0,        // the same
    DescribeMemory = 0x2224E4,     // MemoryDescriptionHeader, then MemoryDescription
    MemorySize = 0x2224E8,         // MemoryHeader; out: the size of its area
    VendorCommand = 0x22200C,      // PacketRecord, no reply
    VendorRequest = 0x222204,      // PacketRecord, the reply in its packet
    ControlBlock = 0x222010,       // the 64 packet bytes alone, their length at byte 6
    SensorRegisters = 0x2221CC,    // RegisterBlock
    BoardRegisters = 0x222200,     // BoardRegisterHeader, then BoardRegister[]
    RegisterMessage = 0x222224,    // RegisterMessageHeader, then RegisterAccess[]
    Relay = 0x222220,              // RelayHeader, then RelayEntry[]
    Clock = 0x2221E0,              // Word
    PixelTypes = 0x22220C,         // CapabilityBlock
    WriteAbility = 0x222210,       // AbilityHeader, then the payload
    ReadAbility = 0x222214,        // the same
    TransferParameters = 0x222198, // TransferParameters
    SwitchNotice = 0x222B9C,       // NoticeSwitch
    Received = 0x2100,             // Received; only of cameras that are watched
    // capture
    AnnounceSlots = 0x2221A0,  // SlotListHeader, then SlotEntry[]
    WithdrawSlots = 0x2221A4,  // the same
    ExchangeFrames = 0x2221C0, // ExchangeHeader, then CompletionRecord[]
    Configure = 0x222194,      // CaptureConfiguration
    Capture = 0x2221D4,        // CaptureRequest
    ReadStatus = 0x222190,     // StatusHeader, then StatusEntry[]
    StreamGeometry = 0x2221B4, // ImageGeometry
    Timeouts = 0x222024,       // TransferTimeouts
    FlashRecord = 0x2221B8,    // IoRecord
    TriggerWait = 0x2221FC,    // Word
};

#pragma pack(push, 1)

struct Word { // of requests that carry nothing else
    uint32_t value;
};

struct TwinWord {
    uint32_t value, unused[7] = {};
};

// ---- Finding and opening cameras

struct CameraListHeader {
    uint32_t count; // in: room for records, 0 only counts; out: cameras
};
struct CameraRecord {
    uint32_t cameraId;
    uint32_t deviceIndex; // within the technology; the camera list adds the technology's base
    uint32_t sensorId;
    uint32_t inUse;
    char serial[16];
    char model[16];
    uint32_t status;
    uint8_t boardType;
    uint8_t reserved[7];
    char fullModel[32];
    uint32_t reserved2;
    uint8_t identifier[16];
};
static_assert(sizeof(CameraRecord) == 112);

struct Reenumeration {
    uint32_t reserved1, deviceIndex, mode;
    uint8_t reserved2[20];
};
static_assert(sizeof(Reenumeration) == 32);

union DeviceInformation {
    uint32_t deviceIndex; // in, and zeros behind it
    VxDeviceInfo answer;
};
static_assert(sizeof(DeviceInformation) == 640);

struct DeviceStatus {
    static constexpr uint8_t always = 0x02, hasLinkRecord = 0x08, color = 0x10, ccd = 0x20; // flags
    // Of the extension: it takes any pixel clock, without rounding; only a network reaches it.
    static constexpr uint8_t anyClock = 0x04, onlyNetwork = 0x08;

    uint8_t reserved1;
    uint8_t flags;
    uint8_t cameraId;
    uint8_t boardType;
    uint8_t reserved2[2];
    uint16_t sensorId;
    char serial[12];
    uint8_t reserved3[12];
    uint8_t triggerEdges, inputLines, outputLines;
    uint8_t reserved4[4];
    uint8_t extension;
    bool operator==(const DeviceStatus &) const = default;
};
static_assert(sizeof(DeviceStatus) == 40);

struct MemoryHeader {
    uint32_t status, deviceIndex, area, offset, size;
};

struct MemoryDescriptionHeader {
    uint64_t reserved1 = 0;
    uint32_t area = 0;
    uint8_t reserved2[12] = {};
    uint32_t length = 0; // of the description; a request without room for it only learns this
    uint8_t reserved3[3] = {};
};
static_assert(sizeof(MemoryDescriptionHeader) == 31);
struct MemoryDescription { // its begin
    uint8_t reserved[9];
    uint32_t size;
};

// What the board keeps of itself.
struct BoardRecord {
    static constexpr uint32_t area = 1, offset = 0x1F00; // in its memory
    char serial[12];
    char maker[42];
    uint8_t cameraId;
    uint8_t boardType;
    uint8_t reserved[8];
};
static_assert(sizeof(BoardRecord) == 64);

// How the board is made.
struct LinkRecord {
    static constexpr uint32_t area = 20; // of its memory
    uint32_t reserved1;
    uint32_t mode; // of the data link: 1, 3 full rate; 2 the second kind
    uint8_t reserved2[68];
    uint64_t flags; // 0x200 without 0x100: persistent memory
    uint8_t reserved3[56];
    bool IsFullRate() const { return mode == 1 || mode == 3; }
    bool HasPersistentMemory() const { return (flags & 0x300) == 0x200; }
};
static_assert(sizeof(LinkRecord) == 140);

// What a camera starts with, in memory area 8.
struct SettingsBlock {
    char marker[3];
    uint8_t version;
    uint16_t serialPort; // its number less 100
    uint8_t imageMemory; // 1: on
    uint8_t reserved;
};
static_assert(sizeof(SettingsBlock) == 8);

struct NoticeSwitch { // of the notice that status entries tell as message 15
    uint64_t reserved1 = 0;
    uint32_t count = 1;
    uint32_t on = 0;
    uint8_t reserved2[16] = {};
};
static_assert(sizeof(NoticeSwitch) == 32);

// ---- Serial port and network

struct SerialPortHeader {
    uint32_t status = 1; // out
    uint32_t kind;
    uint8_t reserved[12] = {};
    uint8_t identifier[16] = {}; // as in the camera's record
    uint16_t port = 0;
};
struct SerialPortWrite {
    SerialPortHeader header{.kind = 0x23};
    uint32_t size = 0;
    std::byte data[4] = {};
};
static_assert(sizeof(SerialPortWrite) == 46);
struct SerialPortSetup {
    SerialPortHeader header{.kind = 0x6E};
    VxComportConfig config{};
};
static_assert(sizeof(SerialPortSetup) == 118);

inline constexpr uint32_t indexOfMac = 0xFFFFFFFF; // in place of an index: the MAC address tells who is meant
inline constexpr size_t networkPadding = 3;        // zeros behind the data of the next two

// An answer begins at byte 0, in the place of this.
struct NetworkHeader {
    uint32_t index = indexOfMac; // of an adapter or a camera
    VxMac mac{};
    uint16_t reserved = 0;
    uint32_t length = 0; // of the data behind it
};
static_assert(sizeof(NetworkHeader) == 16);

struct IpHeader {
    uint32_t status, index;
    VxMac mac;
    uint16_t reserved;
    uint32_t command, length;
};
static_assert(sizeof(IpHeader) == 24);

struct BootBoostHeader {
    uint32_t status, command, length;
};

struct ConfigurationBlock { // of a network camera
    static constexpr uint32_t ownTag = 0x3FBF0006;
    uint32_t tag = ownTag, reserved1 = 0, index = 0, size = 512;
    std::byte data[512] = {};
    uint16_t reserved2 = 0;
};
static_assert(sizeof(ConfigurationBlock) == 530);

struct LensBoardRecord { // in the memory of a camera with a lens board
    static constexpr uint32_t area = 22;
    uint8_t reserved1[8] = {}, type = 0, reserved2[6] = {};
};
struct LensBoardBlock { // the same of a network camera
    static constexpr uint32_t ownTag = 0x3FBF0007;
    uint32_t tag = ownTag;
    uint16_t reserved1 = 0, size = sizeof(LensBoardRecord);
    LensBoardRecord record;
    std::byte reserved2[233] = {};
};
static_assert(sizeof(LensBoardBlock) == 256);

struct LogicBlock { // registers in the logic of a network camera
    static constexpr uint32_t ownTag = 0x3FBF0005, mostRead = 228, mostWritten = mostRead / 2;
    uint32_t tag = ownTag, area = 0, address = 0, size = 0;
    std::byte data[mostRead] = {}; // of a write: the mask follows at once
};
static_assert(sizeof(LogicBlock) == 244);

namespace networkmode {
inline constexpr uint32_t on = 1, off = 2, ask = 3;
}

struct CameraKey {
    VxMulticastCamera key;
};

struct DebugMask {
    uint64_t bits;
};

// ---- Registers, abilities

namespace operation { // on registers
inline constexpr uint8_t write = 1, read = 2;
inline constexpr uint8_t writeTimer = 3; // in register messages: not of the chip, but of the board
} // namespace operation

struct RegisterBlock {
    // Flags: until the device answers again; and an address that has not one byte.
    enum : uint8_t { wait = 1, noAddress = 2, wideAddress = 4 };
    uint8_t operation; // as above
    uint8_t flags;
    uint16_t address;
    uint8_t bus;
    uint8_t length;
    uint8_t data[64];
};
static_assert(sizeof(RegisterBlock) == 70);

// What the firmware passes on to a camera module, and what it then waits for. An entry of zeros ends the
// list.
struct RelayHeader {
    static constexpr size_t most = 64;
    uint16_t length; // of the whole
};
struct RelayEntry {
    enum Kind : uint8_t {
        write = 1,      // register, value
        command = 2,    // parameter, code
        completion = 3, // its code
        firstCompletion = 0x13,
        state = 0x23,     // 0xEA, the state
        roundState = 0x63 // a multiple of 16
    } kind;
    uint8_t reserved, first, second;
};
static_assert(sizeof(RelayEntry) == 4);

struct BoardRegisterHeader {
    enum : uint32_t { read, write };
    uint32_t count, operation;
};
struct BoardRegister {
    uint16_t address;
    uint32_t value;
};
static_assert(sizeof(BoardRegister) == 6);

// How a chip is reached through the board's bus controller.
struct RegisterBus {
    uint8_t kind;         // 0 serial, 1 I2C
    uint8_t addressBytes; // of the chip's registers
    uint8_t addressBits;
    uint8_t dataBytes, dataBits;
    uint8_t device; // on the bus
    uint16_t reserved;
    uint32_t clock; // Hz
};
static_assert(sizeof(RegisterBus) == 12);

// Register accesses that belong together: carried out in order, answered in place.
struct RegisterMessageHeader {
    // With one of these bits in its completion, a message goes into the selected set of the sequencer. It may
    // then carry bytes in place of accesses, as the kind of its bus tells: whole requests that write
    // abilities, or an IoRecord.
    static constexpr uint32_t intoSet = 0xC0;
    static constexpr uint8_t featureBytes = 3, flashBytes = 4;

    uint32_t count;
    uint32_t completion; // 1: all take effect between two frames, 2: at once
    RegisterBus bus;
};
static_assert(sizeof(RegisterMessageHeader) == 20);
struct RegisterAccess {
    uint8_t operation; // as above
    uint8_t failed;    // out
    uint8_t addressBytes, dataBytes;
    uint32_t address, value;
};
static_assert(sizeof(RegisterAccess) == 12);

struct AbilityHeader {
    uint32_t ability;
    uint32_t operation; // 16 write, 0 read or commit
    uint32_t length;    // of the payload behind it
};

// Switches a board's own correction of hot pixels off, before it gets a list.
struct HotPixelSwitch {
    static constexpr uint32_t ability = 0, operation = 1; // for the header
    uint32_t on = 0;
    uint32_t fixed[2] = {1, 0};
};
static_assert(sizeof(HotPixelSwitch) == 12);

// A piece of the list that a board corrects. The last one switches the correction on.
struct HotPixelChunk {
    static constexpr uint32_t ability = 0x1, more = 0, last = 16; // for the header
    static constexpr uint32_t store = 1, storeAndUse = 7;         // commands
    static constexpr size_t size = 100, mostPixels = 383, mostWithTrailer = 1023;
    uint32_t command = store;
    uint32_t total = 0; // in the last one; like the next two it counts coordinates, two a pixel
    uint32_t reserved = 0;
    uint32_t first = 0, count = 0;
    struct Pixel {
        uint16_t y, x;
    } pixels[size] = {};
};
static_assert(sizeof(HotPixelChunk) == 420);

// The correction of one column's noise: (sample - offset) * gain, on a scale of 12 bits.
struct NoiseWord {
    uint32_t bits = 0;
    static NoiseWord Of(double gain, double offset)
    {
        const auto field = [](double value, double most) {
            return static_cast<uint32_t>(std::clamp(value + 0.5, 0.0, most));
        };
        return {field(gain * 65536, 0x1FFFF) | field(offset * 16, 0x1FFF) << 18};
    }
    double Gain() const { return (bits & 0x3FFFF) / 65536.0; }
    double Offset() const { return (bits >> 18) / 16.0; }
};

// Tells a board of these, one after the other, and switches its correction.
struct NoiseCommand {
    static constexpr uint32_t ability = 0x400000;
    enum : uint32_t { off, on, begin, add, end };
    using Entry = std::array<uint8_t, 5>; // most are a NoiseWord and a 0
    uint32_t operation;
    Entry entry = {};
};
static_assert(sizeof(NoiseCommand) == 9);

// Of a table of them in the sensor's memory.
struct NoiseTableHeader {
    static constexpr uint32_t area = 2, first = 0x1B10, second = 0x1B20; // where two of these lie
    char tag[3] = {'F', 'P', 'N'};
    uint8_t version = 0, marker = 0;
    uint16_t address = 0, size = 0; // of the table
    uint8_t format[2] = {}, flags = 0, reserved[4] = {};
    static constexpr NoiseTableHeader OfSecond()
    {
        return {.version = 1, .marker = 'R', .address = 0x4800, .size = 8192, .format = {0, 1}};
    }
};
static_assert(sizeof(NoiseTableHeader) == 16);

// The liquid lens of a lens board: what its ability tells, and what it is told.
struct LensStatus {
    static constexpr uint32_t ability = 0x08000000;
    uint32_t least, most, step, place, reserved[2];
};
struct LensCommand {
    static constexpr uint32_t operation = 0, move = 1; // for the header; the command
    uint32_t command = move, place = 0, reserved = 0;
};

// Half of a board's table of curves: start and end of 32 pieces, in 4096ths.
struct CurveRecord {
    static constexpr uint32_t ability = 0x4, on = 16, off = 0; // for the header
    static constexpr uint32_t lower = 13, upper = 17;          // commands
    static constexpr uint32_t forced = 2, ownCurve = 32;       // are added to them
    static constexpr size_t size = 64;
    uint32_t command = 0;
    uint16_t values[3][size] = {};
    bool operator==(const CurveRecord &) const = default;
};
static_assert(sizeof(CurveRecord) == 388);

// The payload of the ability by which a network camera keeps its images.
struct ImageMemoryCommand {
    static constexpr uint32_t ability = 0x20000;
    static constexpr size_t mostHandles = 32;
    enum : uint32_t { transfer = 1, release = 2, setMode = 3 };
    enum : uint32_t { on = 1, off = 2 };
    struct List {
        uint8_t count;
        uint32_t handles[mostHandles];
    };
    uint32_t command;
    uint32_t reserved = 0;
    union {
        List list = {}; // of the images to transfer or release
        uint32_t value; // of the mode
    };
};
static_assert(sizeof(ImageMemoryCommand) == 137);

struct TransferParameters {
    uint32_t size = 28;
    uint32_t imageDelay = 0;               // µs
    uint32_t fixed[4] = {0, 65535, 0, 32}; // as the driver wants them
    uint32_t packetInterval = 0;           // µs
};
static_assert(sizeof(TransferParameters) == 28);

// The payload of the sequencer's ability.
struct SequencerCommand {
    static constexpr uint32_t ability = 0x200000, sets = 32, paths = 2;
    enum : uint32_t {
        reset,
        run,
        configure,
        selectFeature,
        enableFeature,
        selectSet,
        storeSet, // empties it; register messages follow
        ofSet,    // what it does is the firmware's matter
        status,   // read
        startSet,
        selectPath,
        pathNext,
        pathSource,
        pathActivation,
        capabilities, // read
    };
    uint32_t command, value;
};
static_assert(sizeof(SequencerCommand) == 8);

struct CapabilityBlock {
    uint64_t pixelTypes; // format bits of the pixel types that the camera can send
    uint64_t reserved;
};

// ---- Frames

// Slots: places for one frame each, which the library lends to the driver.
struct SlotListHeader {
    uint32_t count, sameCount;
};
struct SlotEntry {
    uint32_t size; // 88
    uint32_t reserved1;
    uint64_t data, movedData;
    uint64_t image, sameImage; // on a page boundary
    uint64_t information;      // the ImageInformation behind the image
    uint32_t capacity;
    uint32_t reserved2;
    uint64_t informationOffset; // from the image
    uint64_t locked;            // out: not 0 for a slot that the driver took
    uint32_t index;
    uint32_t reserved3;
    uint64_t configuration;
};
static_assert(sizeof(SlotEntry) == 88);

namespace framestatus {
inline constexpr uint32_t slotMask = 0xFFFFFF;
inline constexpr uint32_t transferFailure = 1u << 29; // detail in bits 8-23
inline constexpr uint32_t requestComplete = 1u << 30;
inline constexpr uint32_t error = 1u << 31; // class in bits 0-7
inline constexpr uint32_t oneLost = transferFailure | 1 << 8;
inline constexpr uint32_t brokenOff = error | 177, noFreeSlot = error | 178,
                          incomplete = error | VX_LOST_INCOMPLETE, timedOut = error | VX_LOST_TIMEOUT,
                          otherFormat = error | VX_LOST_OTHER_FORMAT,
                          droppedOnTheWay = error | VX_LOST_DROPPED, lostOnTheWay = error | VX_LOST_TRANSFER;
} // namespace framestatus

// Comes in place of a frame that stays in the camera.
struct ImageNotice {
    uint32_t handle = 0; // by which commands name the image
    uint32_t sequence = 0, number = 0;
    uint8_t completes = 0, overwrites = 0; // its sequence; an older image
    uint16_t reserved = 0;
    uint32_t overwritten = 0; // the handle of that
};

struct CompletionRecord {
    uint32_t status; // bits 0-23 slot; framestatus above
    uint32_t request;
    ImageNotice notice;
    // It looks like a failed transfer that lost nothing.
    bool IsNotice() const { return (status & ~framestatus::requestComplete) == framestatus::transferFailure; }
};
static_assert(sizeof(CompletionRecord) == 28);

struct ExchangeHeader {
    uint32_t capacity, count; // in: frames given back; out: finished frames
};

// The second half of an ImageInformation, as a network camera sends it before and behind each frame.
struct FrameInformation {
    static constexpr uint64_t ticksPerSecond = 10'000'000;
    uint32_t framesBefore, status, request;
    uint8_t reserved[20];
    uint32_t width, lines, bytesPerLine;
    uint64_t pixelTypeBit; // where the other has a number
    uint64_t counter;      // rises from frame to frame: the camera's clock
    uint8_t rest[52];      // as there, from missedFrames on
};
static_assert(sizeof(FrameInformation) == 112);

// The last that came of a camera that is watched.
struct Received {
    FrameInformation leader;
    VxDeviceInfo camera; // the first 248 bytes; with its real board and sensor
};

struct ImageInformation {
    uint32_t size; // 192
    uint32_t reserved1;
    uint64_t startUs, endUs;
    uint64_t systemTimeAtZero;              // 100 ns, file time, when the device clock stood at 0
    uint64_t timestamp, timestampFrequency; // frequency 0: the image has no times
    uint64_t furtherTicks, furtherFrequency;
    uint32_t interfaceWord, keptWord;
    uint64_t frameNumber;  // from 1; of cameras that are watched from 0
    uint32_t framesBefore; // that the driver counted
    uint32_t status;
    uint32_t request;
    uint8_t reserved3[20];
    uint32_t width, lines, bytesPerLine;
    uint32_t pixelType;
    uint32_t reserved4;
    uint64_t trailerTime;
    uint32_t missedFrames;
    uint32_t secondCounter;
    uint32_t ioState;
    uint32_t sequencerB, sequencerA;
    uint32_t statistics[6]; // brightness, red, green, blue sums; brightness, colour counts
    uint32_t conversionFlags;
    uint16_t filterCode, formatCode;

    static constexpr size_t firstHalf = 80;
    FrameInformation SecondHalf() const
    {
        FrameInformation half;
        std::memcpy(&half, reinterpret_cast<const std::byte *>(this) + firstHalf, sizeof half);
        return half;
    }
    void SetSecondHalf(const FrameInformation &half)
    {
        std::memcpy(reinterpret_cast<std::byte *>(this) + firstHalf, &half, sizeof half);
    }
};
static_assert(sizeof(ImageInformation) == 192 && offsetof(ImageInformation, trailerTime) == 132);

// Ends the image bytes of some cameras.
struct ImageTrailer {
    uint32_t crc; // CRC-32, polynomial 0x04C11DB7, start 0, of the image before it
    uint64_t time;
    uint16_t ioState;
    uint8_t filterCode, formatCode;
    uint32_t secondCounter; // 24 bits
    uint32_t missedFrames;  // 24 bits; bit 24: the counter was reset
    uint32_t reserved;
    uint32_t statistics[6]; // brightness count, brightness, colour count, red, green, blue sums
    uint32_t conversionFlags;
    uint16_t sequencerA, sequencerB;
};
static_assert(sizeof(ImageTrailer) == 60);

// ---- Capture

struct IoRecord {
    uint32_t size = 24;
    uint32_t mode = 15; // bits 0-3: 1 all lines are exposed at once; bits 16-19 what the flash output does
    uint32_t flashDelay = 0, flashDuration = 0; // µs
    uint32_t lines = 0;                         // that carry the flash, too
    uint32_t flashOffset = 0;                   // µs, added to the delay
    bool operator==(const IoRecord &) const = default;
};
static_assert(sizeof(IoRecord) == 24);

struct Factor {
    uint32_t factor = 0, code = 0;
    bool operator==(const Factor &) const = default;
};

struct ImageGeometry {
    int32_t marker = 0; // 64 when the record is sent alone
    uint32_t left = 0, top = 0, right = 0, bottom = 0;
    uint32_t partial = 0;                                // the area is not the whole sensor
    uint32_t allBinningY = 0, allBinningX = 0;           // factors: of sensor and board together
    uint32_t sensorBinningY = 0, sensorSubsamplingX = 0; // of the sensor's part
    uint32_t fullWidth = 0, fullHeight = 0, fullPixels = 0;
    Factor subsamplingY, subsamplingX, binningY, binningX; // of the board's part
    uint64_t pixelTypeBit = 0;
    uint32_t pixelType = 0;
    uint32_t width = 0, height = 0; // of the image in a slot
    uint32_t imageBytes = 0;        // with the trailer
    uint32_t pitch = 0;
    uint32_t mirror = 0; // VX_MIRROR_..., if left-right is among them
    uint32_t columnOffset = 0;
    uint32_t reserved = 0;
    uint32_t color = 0;
    bool operator==(const ImageGeometry &) const = default;
};
static_assert(sizeof(ImageGeometry) == 128);

struct CaptureConfiguration {
    uint32_t size = 208;
    uint32_t sensorFlags = 0;
    uint32_t bufferParameter = 1024;
    uint32_t reserved[2] = {};
    uint32_t timingWord = 0;                       // µs that the sensor needs to send a frame
    uint32_t frameTimeout = 0, requestTimeout = 0; // ms
    uint32_t trigger = 0; // low 16 bits: driver trigger code; 0x10000 global shutter, 0x20000 a further flag
    uint32_t inputLine = 1;
    uint32_t triggerDelay = 0; // µs
    uint32_t prescaler = 0;    // µs from the trigger to the exposure
    uint32_t framesPerTrigger = 1;
    IoRecord io;
    ImageGeometry geometry;
    uint32_t trailerWords = 0;
    bool operator==(const CaptureConfiguration &) const = default;
};
static_assert(sizeof(CaptureConfiguration) == 208);

struct TransferTimeouts {
    uint32_t size = 24;
    uint32_t timingWord, frameTimeout, requestTimeout, triggerDelay, framesPerTrigger;
    bool operator==(const TransferTimeouts &) const = default;
};
static_assert(sizeof(TransferTimeouts) == 24);

namespace capture {
enum : uint32_t { start = 1, stop = 2, resume = 16, suspend = 32 };
// Answers, tested in this order.
inline constexpr uint32_t pending = 0x20000000, // the state to come is in the other bits
    pendingStop = 0x10000000, done = 0x40000100, doneStopped = 0x40000200, alsoStopped = 0x40000400,
                          refused = 0;
} // namespace capture

struct CaptureRequest {
    uint32_t code;
    uint32_t parameter;
    uint32_t single; // for a start: one frame instead of live
    uint32_t number; // of the request, never 0
    uint32_t answer;
};
static_assert(sizeof(CaptureRequest) == 20);

struct StatusHeader {
    uint32_t size, capacity, filled, room, reserved;
};
struct StatusEntry {
    uint8_t reserved1[8];
    uint32_t kind, code, values[3];
    uint8_t reserved2[12];
};
static_assert(sizeof(StatusEntry) == 40);

// Kind and code of the status entries.
namespace entry {
struct Name {
    uint32_t kind, code;
    bool operator==(const Name &) const = default;
};
inline constexpr Name restartLive{2, 1}, reclaim{4, 1},
    stateChanged{4, 2}, // values: state, single-frame flag, last request handled
    configured{4, 3}, statusChanged{4, 4}, message15{4, 5}, message16{4, 6}, message17{5, 1}, message18{5, 2};
} // namespace entry

#pragma pack(pop)

} // namespace devicedriver
