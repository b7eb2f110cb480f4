// The requests to a camera's driver. Each names the records that its buffer carries; they stand in the
// headers that end with "records.h" and, for firmware, in packets.h. All are packed and little-endian; a
// field named "reserved" is 0.
#pragma once
#include "vexo.h"
#include <cstdint>

namespace devicedriver {

enum class Request : uint32_t {
    // system drivers
    CameraList = 0x2221C8,        // CameraListHeader, then CameraRecord[]
    DeviceInformation = 0x222788, // DeviceInformation
    Reenumerate = 0x222500,       // Reenumeration
    RereadSettings = 0x2227B4,    // Word
    WriteSerialPort = 0x222708,   // SerialPortWrite
    SetUpSerialPort = 0x222710,   // SerialPortSetup
    // the network's system driver, behind the NetworkHeader of a camera
    SetPersistentIp = 0x22278C,    // VxIpSetup
    WriteDevice = 0x2227A4,        // a ConfigurationBlock or LogicBlock, which its first word names
    ReadDevice = 0x2227A8,         // room for such a block or a LensBoardBlock, with its first word
    SetStarterFirmware = 0x2227AC, // a path
    SetCameraId = 0x2227B0,        // a byte
    // the network's system driver, behind the NetworkHeader of an adapter
    SetIpRange = 0x222790,      // VxIpRange
    SetDhcp = 0x222794,         // Word
    SetPacketFilter = 0x222798, // Word
    SetAdapterSpeed = 0x222B88, // Word
    SetAdapterWord = 0x222B90,  // Word
    SwitchAdapter = 0x222BB4,   // a byte
    WriteAdapter = 0x22279C,    // any bytes
    ReadAdapter = 0x2227A0,     // any bytes, for the answer
    AdapterLink = 0x222B80,     // room for VxAdapterLink
    // the network's system driver
    AdapterInformation = 0x222B84, // room for VxAdapterInfo, with a NetworkHeader at its start
    AdapterList = 0x2227BC,        // VxAdapter[]
    UpdateAdapters = 0x2227B8,     // nothing
    IpConfiguration = 0x222B8C,    // IpHeader, then the command's record
    BootBoost = 0x2221D0,          // BootBoostHeader, then the command's record
    NetworkMode = 0x222BB0,        // Word, of networkmode
    NetworkWords = 0x222BB8,       // two Words
    SetDebugMask = 0x222218,       // DebugMask
    GetDebugMask = 0x22221C,       // DebugMask
    // the system driver of cameras that are watched
    StartListening = VX_MULTICAST_START,        // nothing
    StopListening = VX_MULTICAST_STOP,          // nothing
    AddCamera = VX_MULTICAST_ADD,               // CameraKey
    RemoveCamera = VX_MULTICAST_REMOVE,         // CameraKey
    RemoveAllCameras = VX_MULTICAST_REMOVE_ALL, // nothing
    SaveCameras = VX_MULTICAST_SAVE,            // nothing
    AddSavedCameras = VX_MULTICAST_ADD_SAVED,   // nothing
    // the device
    DeviceStatus = 0x222008,       // DeviceStatus
    Opened = 0x2224F8,             // Word 1
    ReenumerateOwn = 0x22201C,     // Word: the mode
    ReadMemory = 0x2224EC,         // MemoryHeader, then the bytes; also for system drivers
    WriteMemory = 0x2224F0,        // MemoryHeader, then the bytes; also for system drivers
    DescribeMemory = 0x2224E4,     // MemoryDescriptionHeader, then MemoryDescription
    MemorySize = 0x2224E8,         // MemoryHeader; out: the size of its area
    VendorCommand = 0x22200C,      // PacketRecord, no reply
    VendorRequest = 0x222204,      // PacketRecord, the reply in its packet
    ControlBlock = 0x222010,       // a Packet alone; byte 6 says how many of its bytes the answer needs
    SensorRegisters = 0x2221CC,    // RegisterBlock
    BoardRegisters = 0x222200,     // BoardRegisterHeader, then BoardRegister[]
    RegisterMessage = 0x222224,    // RegisterMessageHeader, then RegisterAccess[]
    Relay = 0x222220,              // RelayHeader, then RelayEntry[]
    Clock = 0x2221E0,              // Word, in MHz
    TwinOutput = 0x222BA0,         // TwinWord, of a board with two sensors
    SelectTwin = 0x222BBC,         // TwinWord: whose registers are reached from now on; 0: those of both
    PixelTypes = 0x22220C,         // CapabilityBlock
    WriteAbility = 0x222210,       // AbilityHeader, then the payload
    ReadAbility = 0x222214,        // AbilityHeader, then room for the payload
    TransferParameters = 0x222198, // TransferParameters
    SwitchNotice = 0x222B9C,       // NoticeSwitch
    Received = 0x2100,             // Received; only of cameras that are watched
    // capture
    AnnounceSlots = 0x2221A0,  // SlotListHeader, then SlotEntry[]
    WithdrawSlots = 0x2221A4,  // SlotListHeader, then SlotEntry[]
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

struct Word { // of requests that carry one number
    uint32_t value;
};

struct TwinWord {
    uint32_t value, unused[7] = {};
};

#pragma pack(pop)

} // namespace devicedriver
