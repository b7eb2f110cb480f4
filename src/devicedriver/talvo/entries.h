// The C interface of the camera SDK. The library and the stand-in (sdk/) both include this list, so that a
// wrong argument compiles on neither side.
#pragma once

#include <cstddef>
#include <cstdint>

namespace talvo {

using Handle = void *; // of any object of the SDK

// What every entry point answers, and what Library_GetLastError returns again.
enum class Code : int32_t {
    // The values are counted from 0 by position: notFound, for instance, is 11. Entry points
    // answer a plain int32_t, so the compiler can't notice a shift. A code inserted or moved here
    // would silently change the meaning of those after it.
    success,
    // Library_GetLastError gives the code through its int32_t * and a text through the char * and
    // size_t * after it. That text follows the same rule as others that come out: ask once for the
    // size, then again with a buffer.
    error,
    notInitialized,
    aborted,
    badAccess,
    badAlloc,
    // A text that comes out takes two calls, and the size from the first holds for that moment
    // only: a text that grows in between no longer fits. IntegerNode_GetValidValues has the same
    // pair of arguments, with int64_t in place of characters.
    bufferTooSmall,
    invalidAddress,
    // A text that goes in is counted with its ending zero: "cam" is passed with 4, not 3. The
    // compiler can't check this, as the size is an ordinary size_t.
    invalidArgument,
    // A node is found as a general one and has to go through the Node_To... entry of its kind
    // before its value can be read or set. An entry of an enumeration has its own way back,
    // EnumerationEntryNode_ToNode.
    invalidCast,
    // Handle is void * for every kind of object. The shared list catches a wrong number or type of
    // arguments, but a node passed where a device belongs still compiles.
    invalidHandle,
    // NodeMap_GetHasNode gives its result through an int8_t *, apart from the code that it
    // answers. So a caller can ask whether a node exists without treating its absence as a
    // failure.
    notFound,
    // Entries that take a uint64_t index have a partner that gives the count, such as NodeMap
    // nodes of an enumeration with EnumerationNode_GetNumEntries and EnumerationNode_GetEntry. For
    // numbers, the limits and the increment can be asked for before a value is set.
    outOfRange,
    timeout,
    notAvailable,
    // The last known code, 15. The enum has a fixed underlying type, so a cast from any other
    // int32_t is still well defined and simply matches no name; a switch over the codes needs a
    // branch for that. Another code belongs after this one, where it shifts nothing.
    notImplemented,
};

// The SDK calls these on threads of its own. The last argument is the context that they were registered with.
using FoundCallback = void (*)(Handle descriptor, void *);
using LostCallback = void (*)(const char *identifier, size_t sizeWithZero, void *);
using ChangedCallback = void (*)(const int32_t *roles, size_t count, void *);
using RevokedCallback = void (*)(void *memory, void *userPointer, void *);

} // namespace talvo

// Every name is exported with TALVO_ before it, and answers an int32_t. CALLED comes with its arguments: the
// handle, the inputs, the outputs. A text in is its characters and its length + 1; a text out is asked for
// twice, first without a buffer for its size. The uint32_t of a value is 0. PRESENT must exist, but is never
// called.
// clang-format off
#define TALVO_ENTRIES(CALLED, PRESENT)                                                                       \
    CALLED(Library_Initialize, ())                                                                           \
    CALLED(Library_Close, ())                                                                                \
    CALLED(Library_GetVersionMajor, (uint32_t *))                                                            \
    CALLED(Library_GetVersionMinor, (uint32_t *))                                                            \
    CALLED(Library_GetLastError, (int32_t *, char *, size_t *))                                              \
    CALLED(EnvironmentInspector_UpdateCTIPaths, ())                                                          \
    CALLED(EnvironmentInspector_GetNumCTIPaths, (uint64_t *))                                                \
    CALLED(EnvironmentInspector_GetCTIPath, (uint64_t, char *, size_t *))                                    \
    CALLED(ProducerLibrary_Construct, (const char *, size_t, Handle *))                                      \
    CALLED(ProducerLibrary_GetSystem, (Handle, Handle *))                                                    \
    CALLED(ProducerLibrary_Destruct, (Handle))                                                               \
    CALLED(SystemDescriptor_GetVendorName, (Handle, char *, size_t *))                                       \
    CALLED(SystemDescriptor_GetCTIFileName, (Handle, char *, size_t *))                                      \
    CALLED(SystemDescriptor_OpenSystem, (Handle, Handle *))                                                  \
    CALLED(System_UpdateInterfaces, (Handle, uint64_t))                                                      \
    CALLED(System_RegisterInterfaceFoundCallback, (Handle, FoundCallback, void *, Handle *))                 \
    CALLED(System_UnregisterInterfaceFoundCallback, (Handle, Handle))                                        \
    CALLED(System_RegisterInterfaceLostCallback, (Handle, LostCallback, void *, Handle *))                   \
    CALLED(System_UnregisterInterfaceLostCallback, (Handle, Handle))                                         \
    CALLED(System_Destruct, (Handle))                                                                        \
    CALLED(InterfaceDescriptor_ToModuleDescriptor, (Handle, Handle *))                                       \
    CALLED(InterfaceDescriptor_OpenInterface, (Handle, Handle *))                                            \
    CALLED(Interface_ToModule, (Handle, Handle *))                                                           \
    CALLED(Interface_UpdateDevices, (Handle, uint64_t))                                                      \
    CALLED(Interface_RegisterDeviceFoundCallback, (Handle, FoundCallback, void *, Handle *))                 \
    CALLED(Interface_UnregisterDeviceFoundCallback, (Handle, Handle))                                        \
    CALLED(Interface_RegisterDeviceLostCallback, (Handle, LostCallback, void *, Handle *))                   \
    CALLED(Interface_UnregisterDeviceLostCallback, (Handle, Handle))                                         \
    CALLED(Interface_Destruct, (Handle))                                                                     \
    CALLED(DeviceDescriptor_ToModuleDescriptor, (Handle, Handle *))                                          \
    CALLED(DeviceDescriptor_GetVendorName, (Handle, char *, size_t *))                                       \
    CALLED(DeviceDescriptor_GetModelName, (Handle, char *, size_t *))                                        \
    CALLED(DeviceDescriptor_GetTLType, (Handle, char *, size_t *))                                           \
    CALLED(DeviceDescriptor_GetUserDefinedName, (Handle, char *, size_t *))                                  \
    CALLED(DeviceDescriptor_GetSerialNumber, (Handle, char *, size_t *))                                     \
    CALLED(DeviceDescriptor_GetAccessStatus, (Handle, int32_t *))                                            \
    CALLED(DeviceDescriptor_OpenDevice, (Handle, int32_t, Handle *))                                         \
    CALLED(DeviceDescriptor_RegisterInformationChangedCallback, (Handle, ChangedCallback, void *, Handle *)) \
    CALLED(DeviceDescriptor_UnregisterInformationChangedCallback, (Handle, Handle))                          \
    CALLED(Device_GetModelName, (Handle, char *, size_t *))                                                  \
    CALLED(Device_GetRemoteDevice, (Handle, Handle *))                                                       \
    CALLED(Device_GetNumDataStreams, (Handle, uint64_t *))                                                   \
    CALLED(Device_GetDataStream, (Handle, uint64_t, Handle *))                                               \
    CALLED(Device_Destruct, (Handle))                                                                        \
    CALLED(RemoteDevice_ToModule, (Handle, Handle *))                                                        \
    CALLED(DataStreamDescriptor_OpenDataStream, (Handle, Handle *))                                          \
    CALLED(DataStream_ToModule, (Handle, Handle *))                                                          \
    CALLED(DataStream_GetNumBuffersAnnouncedMinRequired, (Handle, uint64_t *))                               \
    CALLED(DataStream_GetNumUnderruns, (Handle, uint64_t *))                                                 \
    CALLED(DataStream_AnnounceBuffer, (Handle, void *, size_t, void *, RevokedCallback, void *, Handle *))   \
    CALLED(DataStream_QueueBuffer, (Handle, Handle))                                                         \
    CALLED(DataStream_RevokeBuffer, (Handle, Handle))                                                        \
    CALLED(DataStream_WaitForFinishedBuffer, (Handle, uint64_t, Handle *))                                   \
    CALLED(DataStream_KillWait, (Handle))                                                                    \
    CALLED(DataStream_Flush, (Handle, int32_t))                                                              \
    CALLED(DataStream_StartAcquisition, (Handle, int32_t, uint64_t))                                         \
    CALLED(DataStream_StopAcquisition, (Handle, int32_t))                                                    \
    CALLED(DataStream_Destruct, (Handle))                                                                    \
    CALLED(Buffer_GetPixelFormat, (Handle, uint64_t *))                                                      \
    CALLED(Buffer_GetPixelFormatNamespace, (Handle, int32_t *))                                              \
    CALLED(Buffer_GetFrameID, (Handle, uint64_t *))                                                          \
    CALLED(Buffer_GetWidth, (Handle, uint64_t *))                                                            \
    CALLED(Buffer_GetHeight, (Handle, uint64_t *))                                                           \
    CALLED(Buffer_GetTimestamp_ticks, (Handle, uint64_t *))                                                  \
    CALLED(Buffer_GetIsIncomplete, (Handle, int8_t *))                                                       \
    CALLED(Buffer_GetHasChunks, (Handle, int8_t *))                                                          \
    CALLED(ModuleDescriptor_GetID, (Handle, char *, size_t *))                                               \
    CALLED(Module_GetNumNodeMaps, (Handle, uint64_t *))                                                      \
    CALLED(Module_GetNodeMap, (Handle, uint64_t, Handle *))                                                  \
    CALLED(NodeMap_GetHasNode, (Handle, const char *, size_t, int8_t *))                                     \
    CALLED(NodeMap_FindNode, (Handle, const char *, size_t, Handle *))                                       \
    CALLED(NodeMap_UpdateChunkNodes, (Handle, Handle))                                                       \
    CALLED(NodeMap_StoreToFile, (Handle, const char *, size_t))                                              \
    CALLED(NodeMap_LoadFromFile, (Handle, const char *, size_t))                                             \
    CALLED(Node_ToIntegerNode, (Handle, Handle *))                                                           \
    CALLED(Node_ToBooleanNode, (Handle, Handle *))                                                           \
    CALLED(Node_ToCommandNode, (Handle, Handle *))                                                           \
    CALLED(Node_ToFloatNode, (Handle, Handle *))                                                             \
    CALLED(Node_ToStringNode, (Handle, Handle *))                                                            \
    CALLED(Node_ToRegisterNode, (Handle, Handle *))                                                          \
    CALLED(Node_ToEnumerationNode, (Handle, Handle *))                                                       \
    CALLED(Node_GetName, (Handle, char *, size_t *))                                                         \
    CALLED(Node_GetAccessStatus, (Handle, int32_t *))                                                        \
    CALLED(Node_GetType, (Handle, int32_t *))                                                                \
    CALLED(Node_GetNumInvalidatingNodes, (Handle, uint64_t *))                                               \
    CALLED(Node_GetInvalidatingNode, (Handle, uint64_t, Handle *))                                           \
    CALLED(IntegerNode_GetMinimum, (Handle, int64_t *))                                                      \
    CALLED(IntegerNode_GetMaximum, (Handle, int64_t *))                                                      \
    CALLED(IntegerNode_GetIncrement, (Handle, int64_t *))                                                    \
    CALLED(IntegerNode_GetIncrementType, (Handle, int32_t *))                                                \
    CALLED(IntegerNode_GetValidValues, (Handle, int64_t *, size_t *))                                        \
    CALLED(IntegerNode_GetValue, (Handle, uint32_t, int64_t *))                                              \
    CALLED(IntegerNode_SetValue, (Handle, int64_t))                                                          \
    CALLED(BooleanNode_GetValue, (Handle, uint32_t, int8_t *))                                               \
    CALLED(BooleanNode_SetValue, (Handle, int8_t))                                                           \
    CALLED(CommandNode_Execute, (Handle))                                                                    \
    CALLED(CommandNode_WaitUntilDone, (Handle, uint64_t))                                                    \
    CALLED(FloatNode_GetMinimum, (Handle, double *))                                                         \
    CALLED(FloatNode_GetMaximum, (Handle, double *))                                                         \
    CALLED(FloatNode_GetIncrement, (Handle, double *))                                                       \
    CALLED(FloatNode_GetHasConstantIncrement, (Handle, int8_t *))                                            \
    CALLED(FloatNode_GetValue, (Handle, uint32_t, double *))                                                 \
    CALLED(FloatNode_SetValue, (Handle, double))                                                             \
    CALLED(StringNode_GetValue, (Handle, uint32_t, char *, size_t *))                                        \
    CALLED(StringNode_SetValue, (Handle, const char *, size_t))                                              \
    CALLED(RegisterNode_Read, (Handle, int32_t, uint8_t *, size_t))                                          \
    CALLED(RegisterNode_Write, (Handle, const uint8_t *, size_t))                                            \
    CALLED(EnumerationNode_GetCurrentEntry, (Handle, uint32_t, Handle *))                                    \
    CALLED(EnumerationNode_SetCurrentEntryBySymbolicValue, (Handle, const char *, size_t))                   \
    CALLED(EnumerationNode_SetCurrentEntryByValue, (Handle, int64_t))                                        \
    CALLED(EnumerationNode_GetNumEntries, (Handle, uint64_t *))                                              \
    CALLED(EnumerationNode_GetEntry, (Handle, uint64_t, Handle *))                                           \
    CALLED(EnumerationEntryNode_ToNode, (Handle, Handle *))                                                  \
    CALLED(EnumerationEntryNode_GetSymbolicValue, (Handle, char *, size_t *))                                \
    PRESENT(Library_IsInitialized) PRESENT(Library_GetVersionSubminor) PRESENT(ProducerLibrary_GetKey)       \
    PRESENT(SystemDescriptor_ToModuleDescriptor) PRESENT(SystemDescriptor_GetKey)                            \
    PRESENT(SystemDescriptor_GetInfo) PRESENT(SystemDescriptor_GetDisplayName)                               \
    PRESENT(SystemDescriptor_GetModelName) PRESENT(SystemDescriptor_GetVersion)                              \
    PRESENT(SystemDescriptor_GetTLType) PRESENT(SystemDescriptor_GetCTIFullPath)                             \
    PRESENT(SystemDescriptor_GetGenTLVersionMajor) PRESENT(SystemDescriptor_GetGenTLVersionMinor)            \
    PRESENT(SystemDescriptor_GetCharacterEncoding) PRESENT(SystemDescriptor_GetParentLibrary)                \
    PRESENT(System_ToModule) PRESENT(System_ToEventSupportingModule) PRESENT(System_GetKey)                  \
    PRESENT(System_GetInfo) PRESENT(System_GetID) PRESENT(System_GetDisplayName)                             \
    PRESENT(System_GetVendorName) PRESENT(System_GetModelName) PRESENT(System_GetVersion)                    \
    PRESENT(System_GetTLType) PRESENT(System_GetCTIFileName) PRESENT(System_GetCTIFullPath)                  \
    PRESENT(System_GetGenTLVersionMajor) PRESENT(System_GetGenTLVersionMinor)                                \
    PRESENT(System_GetCharacterEncoding) PRESENT(System_GetParentLibrary) PRESENT(System_GetNumInterfaces)   \
    PRESENT(System_GetInterface) PRESENT(InterfaceDescriptor_GetKey) PRESENT(InterfaceDescriptor_GetInfo)    \
    PRESENT(InterfaceDescriptor_GetDisplayName) PRESENT(InterfaceDescriptor_GetTLType)                       \
    PRESENT(InterfaceDescriptor_GetParentSystem) PRESENT(Interface_ToEventSupportingModule)                  \
    PRESENT(Interface_GetKey) PRESENT(Interface_GetInfo) PRESENT(Interface_GetID)                            \
    PRESENT(Interface_GetDisplayName) PRESENT(Interface_GetTLType) PRESENT(Interface_GetParentSystem)        \
    PRESENT(Interface_GetNumDevices) PRESENT(Interface_GetDevice) PRESENT(DeviceDescriptor_GetKey)           \
    PRESENT(DeviceDescriptor_GetInfo) PRESENT(DeviceDescriptor_GetDisplayName)                               \
    PRESENT(DeviceDescriptor_GetVersion) PRESENT(DeviceDescriptor_GetTimestampTickFrequency)                 \
    PRESENT(DeviceDescriptor_GetIsOpenableExclusive) PRESENT(DeviceDescriptor_GetIsOpenable)                 \
    PRESENT(DeviceDescriptor_GetParentInterface) PRESENT(DeviceDescriptor_GetMonitoringUpdateInterval)       \
    PRESENT(DeviceDescriptor_SetMonitoringUpdateInterval)                                                    \
    PRESENT(DeviceDescriptor_IsInformationRoleMonitored)                                                     \
    PRESENT(DeviceDescriptor_AddInformationRoleToMonitoring)                                                 \
    PRESENT(DeviceDescriptor_RemoveInformationRoleFromMonitoring) PRESENT(Device_ToModule)                   \
    PRESENT(Device_ToEventSupportingModule) PRESENT(Device_GetKey) PRESENT(Device_GetInfo)                   \
    PRESENT(Device_GetID) PRESENT(Device_GetDisplayName) PRESENT(Device_GetVendorName)                       \
    PRESENT(Device_GetVersion) PRESENT(Device_GetTLType) PRESENT(Device_GetUserDefinedName)                  \
    PRESENT(Device_GetSerialNumber) PRESENT(Device_GetAccessStatus)                                          \
    PRESENT(Device_GetTimestampTickFrequency) PRESENT(Device_GetParentInterface)                             \
    PRESENT(RemoteDevice_GetLocalDevice) PRESENT(DataStreamDescriptor_ToModuleDescriptor)                    \
    PRESENT(DataStreamDescriptor_GetKey) PRESENT(DataStreamDescriptor_GetParentDevice)                       \
    PRESENT(DataStream_ToEventSupportingModule) PRESENT(DataStream_GetKey) PRESENT(DataStream_GetInfo)       \
    PRESENT(DataStream_GetID) PRESENT(DataStream_GetTLType) PRESENT(DataStream_GetNumBuffersAnnounced)       \
    PRESENT(DataStream_GetNumBuffersQueued) PRESENT(DataStream_GetNumBuffersAwaitDelivery)                   \
    PRESENT(DataStream_GetNumBuffersDelivered) PRESENT(DataStream_GetNumBuffersStarted)                      \
    PRESENT(DataStream_GetNumChunksPerBufferMax) PRESENT(DataStream_GetBufferAlignment)                      \
    PRESENT(DataStream_GetPayloadSize) PRESENT(DataStream_GetDefinesPayloadSize)                             \
    PRESENT(DataStream_GetIsGrabbing) PRESENT(DataStream_GetParentDevice)                                    \
    PRESENT(DataStream_AllocAndAnnounceBuffer) PRESENT(DataStream_StartAcquisitionInfinite)                  \
    PRESENT(Buffer_ToModule) PRESENT(Buffer_ToEventSupportingModule) PRESENT(Buffer_GetInfo)                 \
    PRESENT(Buffer_GetTLType) PRESENT(Buffer_GetBasePtr) PRESENT(Buffer_GetSize) PRESENT(Buffer_GetUserPtr)  \
    PRESENT(Buffer_GetPayloadType) PRESENT(Buffer_GetPixelEndianness) PRESENT(Buffer_GetExpectedDataSize)    \
    PRESENT(Buffer_GetDeliveredDataSize) PRESENT(Buffer_GetImageOffset)                                      \
    PRESENT(Buffer_GetDeliveredImageHeight) PRESENT(Buffer_GetDeliveredChunkPayloadSize)                     \
    PRESENT(Buffer_GetChunkLayoutID) PRESENT(Buffer_GetFileName) PRESENT(Buffer_GetXOffset)                  \
    PRESENT(Buffer_GetYOffset) PRESENT(Buffer_GetXPadding) PRESENT(Buffer_GetYPadding)                       \
    PRESENT(Buffer_GetTimestamp_ns) PRESENT(Buffer_GetIsQueued) PRESENT(Buffer_GetIsAcquiring)               \
    PRESENT(Buffer_GetHasNewData) PRESENT(Buffer_GetHasImage) PRESENT(Buffer_UpdateChunks)                   \
    PRESENT(Buffer_GetNumChunks) PRESENT(Buffer_GetChunk) PRESENT(Buffer_UpdateParts)                        \
    PRESENT(Buffer_GetNumParts) PRESENT(Buffer_GetPart) PRESENT(BufferChunk_GetID)                           \
    PRESENT(BufferChunk_GetBasePtr) PRESENT(BufferChunk_GetSize) PRESENT(BufferChunk_GetParentBuffer)        \
    PRESENT(BufferPart_GetInfo) PRESENT(BufferPart_GetSourceID) PRESENT(BufferPart_GetBasePtr)               \
    PRESENT(BufferPart_GetSize) PRESENT(BufferPart_GetType) PRESENT(BufferPart_GetFormat)                    \
    PRESENT(BufferPart_GetFormatNamespace) PRESENT(BufferPart_GetWidth) PRESENT(BufferPart_GetHeight)        \
    PRESENT(BufferPart_GetXOffset) PRESENT(BufferPart_GetYOffset) PRESENT(BufferPart_GetXPadding)            \
    PRESENT(BufferPart_GetDeliveredImageHeight) PRESENT(BufferPart_GetParentBuffer) PRESENT(Module_GetPort)  \
    PRESENT(NodeMap_InvalidateNodes) PRESENT(NodeMap_PollNodes) PRESENT(NodeMap_GetNumNodes)                 \
    PRESENT(NodeMap_GetNode) PRESENT(NodeMap_GetHasBufferSupportedChunks)                                    \
    PRESENT(NodeMap_GetHasEventSupportedData) PRESENT(NodeMap_UpdateEventNodes) PRESENT(NodeMap_Lock)        \
    PRESENT(NodeMap_Unlock) PRESENT(Node_ToCategoryNode) PRESENT(Node_ToEnumerationEntryNode)                \
    PRESENT(Node_GetDisplayName) PRESENT(Node_GetNamespace) PRESENT(Node_GetVisibility)                      \
    PRESENT(Node_GetIsCacheable) PRESENT(Node_GetIsAccessStatusCacheable) PRESENT(Node_GetIsStreamable)      \
    PRESENT(Node_GetIsDeprecated) PRESENT(Node_GetIsFeature) PRESENT(Node_GetCachingMode)                    \
    PRESENT(Node_GetPollingTime) PRESENT(Node_GetToolTip) PRESENT(Node_GetDescription)                       \
    PRESENT(Node_GetParentNodeMap) PRESENT(Node_FindInvalidatedNode) PRESENT(Node_GetNumInvalidatedNodes)    \
    PRESENT(Node_GetInvalidatedNode) PRESENT(Node_FindInvalidatingNode) PRESENT(Node_FindSelectedNode)       \
    PRESENT(Node_GetNumSelectedNodes) PRESENT(Node_GetSelectedNode) PRESENT(Node_FindSelectingNode)          \
    PRESENT(Node_GetNumSelectingNodes) PRESENT(Node_GetSelectingNode) PRESENT(Node_RegisterChangedCallback)  \
    PRESENT(Node_UnregisterChangedCallback) PRESENT(IntegerNode_ToNode)                                      \
    PRESENT(IntegerNode_GetRepresentation) PRESENT(IntegerNode_GetUnit) PRESENT(BooleanNode_ToNode)          \
    PRESENT(CommandNode_ToNode) PRESENT(CommandNode_GetIsDone) PRESENT(CommandNode_WaitUntilDoneInfinite)    \
    PRESENT(FloatNode_ToNode) PRESENT(FloatNode_GetIncrementType) PRESENT(FloatNode_GetValidValues)          \
    PRESENT(FloatNode_GetRepresentation) PRESENT(FloatNode_GetUnit) PRESENT(FloatNode_GetDisplayNotation)    \
    PRESENT(FloatNode_GetDisplayPrecision) PRESENT(StringNode_ToNode) PRESENT(StringNode_GetMaximumLength)   \
    PRESENT(RegisterNode_ToNode) PRESENT(RegisterNode_GetAddress) PRESENT(RegisterNode_GetLength)            \
    PRESENT(CategoryNode_ToNode) PRESENT(CategoryNode_GetNumSubNodes) PRESENT(CategoryNode_GetSubNode)       \
    PRESENT(EnumerationNode_ToNode) PRESENT(EnumerationNode_SetCurrentEntry)                                 \
    PRESENT(EnumerationNode_FindEntryBySymbolicValue) PRESENT(EnumerationNode_FindEntryByValue)              \
    PRESENT(EnumerationEntryNode_GetIsSelfClearing) PRESENT(EnumerationEntryNode_GetValue)                   \
    PRESENT(Port_GetInfo) PRESENT(Port_GetID) PRESENT(Port_GetName) PRESENT(Port_GetVendorName)              \
    PRESENT(Port_GetModelName) PRESENT(Port_GetVersion) PRESENT(Port_GetTLType) PRESENT(Port_GetModuleName)  \
    PRESENT(Port_GetDataEndianness) PRESENT(Port_GetIsReadable) PRESENT(Port_GetIsWritable)                  \
    PRESENT(Port_GetIsAvailable) PRESENT(Port_GetIsImplemented) PRESENT(Port_Read) PRESENT(Port_Write)       \
    PRESENT(Port_GetNumURLs) PRESENT(Port_GetURL) PRESENT(PortURL_GetInfo) PRESENT(PortURL_GetURL)           \
    PRESENT(PortURL_GetScheme) PRESENT(PortURL_GetFileName) PRESENT(PortURL_GetFileRegisterAddress)          \
    PRESENT(PortURL_GetFileSize) PRESENT(PortURL_GetFileSHA1Hash) PRESENT(PortURL_GetFileVersionMajor)       \
    PRESENT(PortURL_GetFileVersionMinor) PRESENT(PortURL_GetFileVersionSubminor)                             \
    PRESENT(PortURL_GetFileSchemaVersionMajor) PRESENT(PortURL_GetFileSchemaVersionMinor)                    \
    PRESENT(PortURL_GetParentPort) PRESENT(EventSupportingModule_EnableEvents)                               \
    PRESENT(EventController_GetInfo) PRESENT(EventController_GetNumEventsInQueue)                            \
    PRESENT(EventController_GetNumEventsFired) PRESENT(EventController_GetEventMaxSize)                      \
    PRESENT(EventController_GetEventDataMaxSize) PRESENT(EventController_GetControlledEventType)             \
    PRESENT(EventController_WaitForEvent) PRESENT(EventController_KillWait)                                  \
    PRESENT(EventController_FlushEvents) PRESENT(EventController_Destruct) PRESENT(Event_GetInfo)            \
    PRESENT(Event_GetID) PRESENT(Event_GetData) PRESENT(Event_GetType) PRESENT(Event_GetRawData)             \
    PRESENT(Event_Destruct) PRESENT(FirmwareUpdater_Construct)                                               \
    PRESENT(FirmwareUpdater_CollectAllFirmwareUpdateInformation)                                             \
    PRESENT(FirmwareUpdater_CollectFirmwareUpdateInformation)                                                \
    PRESENT(FirmwareUpdater_GetNumFirmwareUpdateInformation)                                                 \
    PRESENT(FirmwareUpdater_GetFirmwareUpdateInformation) PRESENT(FirmwareUpdater_UpdateDevice)              \
    PRESENT(FirmwareUpdater_UpdateDeviceWithResetTimeout) PRESENT(FirmwareUpdater_Destruct)                  \
    PRESENT(FirmwareUpdateInformation_GetIsValid) PRESENT(FirmwareUpdateInformation_GetFileName)             \
    PRESENT(FirmwareUpdateInformation_GetDescription) PRESENT(FirmwareUpdateInformation_GetVersion)          \
    PRESENT(FirmwareUpdateInformation_GetVersionExtractionPattern)                                           \
    PRESENT(FirmwareUpdateInformation_GetVersionStyle) PRESENT(FirmwareUpdateInformation_GetReleaseNotes)    \
    PRESENT(FirmwareUpdateInformation_GetReleaseNotesURL)                                                    \
    PRESENT(FirmwareUpdateInformation_GetUserSetPersistence)                                                 \
    PRESENT(FirmwareUpdateInformation_GetSequencerSetPersistence)                                            \
    PRESENT(FirmwareUpdateProgressObserver_Construct)                                                        \
    PRESENT(FirmwareUpdateProgressObserver_RegisterUpdateStartedCallback)                                    \
    PRESENT(FirmwareUpdateProgressObserver_UnregisterUpdateStartedCallback)                                  \
    PRESENT(FirmwareUpdateProgressObserver_RegisterUpdateStepStartedCallback)                                \
    PRESENT(FirmwareUpdateProgressObserver_UnregisterUpdateStepStartedCallback)                              \
    PRESENT(FirmwareUpdateProgressObserver_RegisterUpdateStepProgressChangedCallback)                        \
    PRESENT(FirmwareUpdateProgressObserver_UnregisterUpdateStepProgressChangedCallback)                      \
    PRESENT(FirmwareUpdateProgressObserver_RegisterUpdateStepFinishedCallback)                               \
    PRESENT(FirmwareUpdateProgressObserver_UnregisterUpdateStepFinishedCallback)                             \
    PRESENT(FirmwareUpdateProgressObserver_RegisterUpdateFinishedCallback)                                   \
    PRESENT(FirmwareUpdateProgressObserver_UnregisterUpdateFinishedCallback)                                 \
    PRESENT(FirmwareUpdateProgressObserver_RegisterUpdateFailedCallback)                                     \
    PRESENT(FirmwareUpdateProgressObserver_UnregisterUpdateFailedCallback)                                   \
    PRESENT(FirmwareUpdateProgressObserver_Destruct)
// clang-format on
