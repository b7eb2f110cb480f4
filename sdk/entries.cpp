// The exports: each takes the world's lock, finds its objects, and makes a code of a refusal.
#include "discovery.h"
#include "faults.h"
#include <algorithm>
#include <cstring>
#include <fstream>
#include <utility>

using namespace standin;
using namespace talvo;

namespace {

// Implements the C entry points of a camera SDK on top of objects found by handle. An entry
// defined by the macros at the end runs its body through Answer, which holds the world's lock,
// turns a thrown Refusal into a number and keeps its text per thread for Library_GetLastError.
// What callers construct goes into library.made through Make and leaves it through Destruct or
// Library_Close. Features are reached by node: NodeOf checks the kind, then Read and Write go to
// the features of the node's map. Library_Initialize has to succeed before entries whose names
// don't begin with Library_.
struct Library {
    bool open = false; // initialisations are not counted: the first Library_Close ends all
    // Holds objects of several kinds by their base, under the handle that each object carries. The
    // map is the owner: to erase an item is to delete the object.
    std::map<Handle, std::unique_ptr<Object>> made; // that callers destruct
    // Guarded by world.mutex like the rest: TALVO_StandIn_Fail sets it and Answer uses it up.
    PlannedFailure failure;
};
// Allocated and not deleted, so that no static destructor takes the map away from a call that
// comes while the process ends.
Library &library = *new Library;

// Aligned, because the leak sanitizer crashes on thread memory that begins 16 bytes into a page.
alignas(64) thread_local Refusal lastError{Code::success, ""};

// Runs one entry's body and answers 0, or the code of the refusal. Success leaves lastError as it
// was, so the text of an earlier refusal on this thread stays until the next one. The name comes
// without TALVO_, since that is how tests name a call to TALVO_StandIn_Fail.
template <class Body> int32_t Answer(std::string_view entry, Body body)
{
    // Taken before any lookup, so that, unless a body itself gives up the lock, no entry on
    // another thread can destruct an object between its lookup and its use.
    std::lock_guard lock(world.mutex);
    try {
        // Inside the try, so that a planned failure is answered like any refusal, and before the
        // open check, so that a call counts even while the library is closed. After a plan with n
        // = 2 the first matching call lowers the count to 1 and goes on; the second brings it to 0
        // and throws, and its body doesn't run.
        Require(!library.failure.Strikes(entry), Code::error, "This call was to fail");
        // Library_ entries pass while the library is closed: one of them opens it, and the last
        // error has to be readable after a failed start.
        Require(library.open || entry.starts_with("Library_"), Code::notInitialized,
                "The SDK isn't initialised");
        body();
        return 0;
    } catch (const Refusal &refusal) {
        lastError = refusal;
    } catch (...) {
        // A foreign exception, such as std::bad_alloc, mustn't unwind into a C caller, so it ends
        // here as the general error.
        lastError = {Code::error, "The stand-in failed"};
    }
    // Only the catch branches lead here, so lastError is the refusal of this very call.
    return int32_t(lastError.code);
}

// Gives a caller's out pointer as a reference and refuses null. In `Out(out) = f()` the right side
// is evaluated first, so when f refuses, its code wins over that of a null pointer and the
// caller's variable keeps its value.
template <class Type> Type &Out(Type *place)
{
    Require(place, Code::invalidAddress, "A pointer is null");
    return *place;
}

// The size counts the closing zero, which has to be the first zero in the text: "Width" comes with
// 6.
std::string In(const char *text, size_t size)
{
    // strnlen looks at no more than `size` bytes, and the zero that it finds bounds the copy made
    // by the return. For "Width" a size of 5 gives 5 and not 4, and a size of 8 gives 5 and not 7,
    // so both are refused. `size` is tested before, because size - 1 would wrap at 0.
    Require(text && size && ::strnlen(text, size) == size - 1, Code::invalidArgument,
            "A text's size is wrong");
    return text;
}

// Without a buffer only the size is returned.
template <class Item> void CopyOut(const Item *items, size_t count, Item *buffer, size_t *size)
{
    // The exchange stores the needed count in *size and gives back the capacity that the caller
    // had put there. The count is stored even when the call is then refused, so the caller can try
    // again with enough room: a text of 5 characters needs 6, and with *size = 4 the answer is
    // bufferTooSmall and *size becomes 6.
    Require(std::exchange(Out(size), count) >= count || !buffer, Code::bufferTooSmall,
            "The buffer is too small");
    // Reached with a buffer only if it holds all items, so nothing is copied in part.
    if (buffer) std::copy_n(items, count, buffer);
}
// Adds the closing zero to the count, the way In expects it, so an empty text still needs a buffer
// of 1.
void CopyOut(const std::string &text, char *buffer, size_t *size)
{
    CopyOut(text.c_str(), text.size() + 1, buffer, size);
}

// Constructs an object, keeps it in library.made and gives the caller the handle that the object
// carries. Out comes before the constructor, so a null pointer makes nothing, and a constructor
// that throws leaves the caller's variable alone.
template <class Type> void Make(Handle *out, auto &&...arguments)
{
    Handle &handle = Out(out);
    auto object = std::make_unique<Type>(arguments...);
    // Has to be read before the move below, which leaves `object` empty.
    handle = object->handle;
    library.made[handle] = std::move(object);
}
// Looks the object up as Type and erases by its own handle, the key under which Make stored it.
// The destructor runs within the erase, while Answer holds the lock.
template <class Type> void Destruct(Handle handle) { library.made.erase(As<Type>(handle).handle); }

// A stream isn't in library.made: its device holds it, so the device has to close it and is
// searched for among the objects there.
void DestructStream(Stream &stream)
{
    // Refused before anything changes, so a stream that still has buffers stays open.
    Require(!stream.HasBuffers(), Code::badAccess, "The stream still has buffers");
    // The map mixes kinds, so dynamic_cast passes over all but devices, and a device without a
    // stream has a null pointer, which equals no stream's address.
    for (const auto &[handle, object] : library.made)
        if (auto *device = dynamic_cast<Device *>(object.get()); device && device->stream.get() == &stream)
            return device->CloseStream();
}

// Turns a descriptor into an open device. The checks run before Make, so a wrong access or a
// camera that is gone creates no object.
void Open(const DeviceDescriptor &descriptor, int32_t access, Handle *out)
{
    constexpr int32_t reading = 2, control = 3;
    Require(access == reading || access == control, Code::invalidArgument, "There is no such access");
    // Once the camera's `life` differs from the descriptor's, this descriptor opens nothing any
    // more and the caller needs a newer one.
    Require(descriptor.life == descriptor.camera->life, Code::notAvailable, "The camera is gone");
    // Access 3 gives true and 2 gives false; other values have been refused above.
    Make<Device>(out, descriptor.camera, access == control);
}

// Serves lists of one item, such as a device's streams: 0 passes, 1 is refused. Its callers run it
// before they look up the handle, so a wrong index is reported first.
void RequireFirst(uint64_t index) { Require(index == 0, Code::outOfRange, "There is only one"); }
// Doesn't compare `life` as Open does, so as long as As finds the descriptor, the camera's names
// can be read through it.
Camera &Described(Handle descriptor) { return *As<DeviceDescriptor>(descriptor).camera; }
Camera &Opened(Handle device) { return *As<Device>(device).camera; }
const char *TransportOf(const Camera &camera) { return camera.IsOnNetwork() ? "GEV" : "U3V"; }

// ---- Nodes. A node has the same handle in all its roles: as a node, as an integer, and so on

Node &NodeOf(Handle handle, Kind kind)
{
    Node &node = As<Node>(handle);
    // One handle serves all roles, so finding the node says nothing about its type. This
    // comparison is the whole cast: the Node_To entries return the same handle once it has passed.
    Require(node.GetKind() == kind, Code::invalidCast, "The node is of another kind");
    return node;
}

// The Value carries a number and a text, and the entry takes the one that fits: the number for
// integers, booleans and floats, the text for strings, registers and enumerations.
Value Read(Handle handle, Kind kind)
{
    const Node &node = NodeOf(handle, kind);
    return node.map.GetFeatures().Read(node.feature);
}

// The setters of all kinds come through here, and so does CommandNode_Execute, with an empty
// Value. Load is the other way to change features and makes the same test of MayWrite itself.
void Write(Handle handle, Kind kind, Value value)
{
    const Node &node = NodeOf(handle, kind);
    // Follows the kind check, so a node of another kind gives invalidCast even if the camera is
    // open only for reading.
    Require(node.map.MayWrite(), Code::badAccess, "The camera is open only for reading");
    node.map.GetFeatures().Write(node.feature, std::move(value));
}

Range RangeOf(Handle handle, Kind kind)
{
    const Node &node = NodeOf(handle, kind);
    return node.map.GetFeatures().RangeOf(node.feature);
}

double StepOf(const Range &range)
{
    // FloatNode_GetHasConstantIncrement answers from the same test, so a caller that asks it first
    // needn't meet this refusal. Integers don't come here: their entry raises a step below 1 to 1.
    Require(range.step > 0, Code::notAvailable, "The feature has no step");
    return double(range.step);
}

Access AccessOf(const Node &node)
{
    const Access access = node.map.GetFeatures().AccessOf(node.feature);
    // Decided from left to right: an entry of an enumeration is always ReadWrite, a feature has
    // its own access while the map may be written, and otherwise ReadOnly, in step with the
    // refusal in Write.
    return !node.entry.empty() ? Access::ReadWrite : node.map.MayWrite() ? access : Access::ReadOnly;
}

Handle Find(NodeMap &map, const std::string &name)
{
    Feature *feature = map.GetFeatures().Find(name);
    // A missing name is a refusal here, while NodeMap_GetHasNode asks the features directly and
    // answers 0.
    Require(feature, Code::notFound, "There is no such feature");
    return map.NodeOf(*feature).handle;
}

Handle EntryOf(Handle enumeration, const std::string &entry)
{
    const Node &node = NodeOf(enumeration, Kind::Enumeration);
    // The pair of feature and text names the node. The text isn't checked against the entries,
    // because the callers take it from the feature itself, as its current value or through
    // EntryAt.
    return node.map.NodeOf(node.feature, entry).handle;
}

// An entry's value is its index.
const std::string &EntryAt(Handle enumeration, uint64_t index)
{
    const auto &entries = NodeOf(enumeration, Kind::Enumeration).feature.entries;
    // One comparison also refuses negative values from EnumerationNode_SetCurrentEntryByValue,
    // since -1 arrives as 18446744073709551615.
    Require(index < entries.size(), Code::outOfRange, "There is no such entry");
    return entries[index];
}

void CopyOutValid(const std::vector<Number> &valid, int64_t *buffer, size_t *count)
{
    // Each Number becomes an int64_t in a temporary vector, which lives until the end of the
    // statement and so outlasts the copy.
    CopyOut(std::vector<int64_t>(valid.begin(), valid.end()).data(), valid.size(), buffer, count);
}

void ReadBytes(const std::string &bytes, uint8_t *data, size_t size)
{
    // Here `size` is the number of bytes wanted and not a capacity: of a register of 8 bytes, 4
    // gives the first 4 and 9 is refused.
    Require(size <= bytes.size(), Code::outOfRange, "The register holds fewer bytes");
    std::copy_n(bytes.begin(), size, &Out(data));
}

void Store(NodeMap &map, const std::string &path)
{
    // Made before the file is opened, so a refusal here doesn't empty an existing file.
    const std::string lines = map.GetFeatures().Store();
    // The flush belongs to the test: without it the text could still sit in the stream's buffer,
    // and a full disk would show only in the destructor, which reports nothing. A path that can't
    // be opened fails the same test.
    Require(bool(std::ofstream(path) << lines << std::flush), Code::error, "The file can't be written");
}

void Load(NodeMap &map, const std::string &path)
{
    std::string lines(1 << 20, 0); // far more than all features take
    std::ifstream file(path);
    Require(bool(file), Code::notFound, "The file can't be read");
    Require(map.MayWrite(), Code::badAccess, "The camera is open only for reading");
    // A file shorter than the buffer sets the stream's fail state, which is normal here, so only
    // gcount is used: a file of 300 bytes leaves 300 characters.
    lines.resize(file.read(lines.data(), lines.size()).gcount());
    map.GetFeatures().Load(lines);
}

} // namespace

// Goes past Answer, so it isn't counted as a call itself and works before Library_Initialize. That
// is why it takes the lock on its own.
bool TALVO_StandIn_Fail(const char *entry, uint32_t n)
{
    std::lock_guard lock(world.mutex);
    return library.failure.Plan(entry, n);
}

const char *TALVO_StandIn_NameOfFeature(Handle nodeMap, size_t index)
{
    std::lock_guard lock(world.mutex);
    return As<NodeMap>(nodeMap).GetFeatures().NameAt(index);
}

// The list declares them all, so a definition with other arguments is an error.
#define EXPORT extern "C" [[gnu::visibility("default")]] int32_t
#define DECLARE(name, arguments) EXPORT TALVO_##name arguments;
// Defines the entry without parameters, which is enough because C linkage goes by the name alone.
// It still passes through Answer, so a planned failure and the open check come before
// notImplemented.
#define REFUSE(name)                                                                                         \
    EXPORT TALVO_##name()                                                                                    \
    {                                                                                                        \
        return Answer(#name, [] { throw Refusal{Code::notImplemented, "The stand-in lacks this"}; });        \
    }
// Entries under DECLARE get only a prototype here and need a definition below; those under REFUSE
// are complete. To implement a refused entry, move it to DECLARE with its arguments and define it
// with ENTRY or a macro built on it.
TALVO_ENTRIES(DECLARE, REFUSE)

#define ENTRY(name, arguments, ...)                                                                          \
    EXPORT TALVO_##name arguments                                                                            \
    {                                                                                                        \
        return Answer(#name, [&] { __VA_ARGS__; });                                                          \
    }
// Those that return a value or a text about the object behind the handle `it`.
#define VALUE(name, Type, ...) ENTRY(name, (Handle it, Type * out), Out(out) = Type(__VA_ARGS__))
#define TEXT(name, ...)                                                                                      \
    ENTRY(name, (Handle it, char *text, size_t *size), CopyOut(std::string(__VA_ARGS__), text, size))
#define EVENT(Owner, name, Function, callbacks)                                                              \
    ENTRY(Owner##_Register##name##Callback, (Handle it, Function function, void *context, Handle *out),      \
          Out(out) = As<Owner>(it).callbacks.Add(function, context))                                         \
    ENTRY(Owner##_Unregister##name##Callback, (Handle it, Handle callback),                                  \
          As<Owner>(it).callbacks.Remove(callback))

using enum Kind;

// clang-format off
ENTRY(Library_Initialize, (), if (!library.open) ConnectCameras(); library.open = true)
ENTRY(Library_Close, (),
      Require(std::exchange(library.open, false), Code::notInitialized, "The SDK isn't initialised");
      library.made.clear())
ENTRY(Library_GetVersionMajor, (uint32_t *out), Out(out) = 1)
ENTRY(Library_GetVersionMinor, (uint32_t *out), Out(out) = 2)
ENTRY(Library_GetLastError, (int32_t *code, char *text, size_t *size),
      Out(code) = int32_t(lastError.code); CopyOut(lastError.why, text, size))

// ---- Discovery

ENTRY(EnvironmentInspector_UpdateCTIPaths, (), )
ENTRY(EnvironmentInspector_GetNumCTIPaths, (uint64_t *out), Out(out) = std::size(Producer::paths))
ENTRY(EnvironmentInspector_GetCTIPath, (uint64_t index, char *text, size_t *size),
      Require(index < std::size(Producer::paths), Code::outOfRange, "There is no such producer");
      CopyOut(std::string(Producer::paths[index]), text, size))

ENTRY(ProducerLibrary_Construct, (const char *path, size_t size, Handle *out), Make<Producer>(out, In(path, size)))
VALUE(ProducerLibrary_GetSystem, Handle, As<Producer>(it).handle)
ENTRY(ProducerLibrary_Destruct, (Handle it), Destruct<Producer>(it))

TEXT(SystemDescriptor_GetVendorName, (As<Producer>(it), "ORVO stand-in"))
TEXT(SystemDescriptor_GetCTIFileName, std::strrchr(As<Producer>(it).path.c_str(), '/') + 1)
ENTRY(SystemDescriptor_OpenSystem, (Handle it, Handle *out), Make<System>(out, As<Producer>(it).IsForNetwork()))
ENTRY(System_UpdateInterfaces, (Handle it, uint64_t), As<System>(it).Update())
EVENT(System, InterfaceFound, FoundCallback, found)
EVENT(System, InterfaceLost, LostCallback, lost)
ENTRY(System_Destruct, (Handle it), Destruct<System>(it))

VALUE(InterfaceDescriptor_ToModuleDescriptor, Handle, As<InterfaceDescriptor>(it).handle)
ENTRY(InterfaceDescriptor_OpenInterface, (Handle it, Handle *out),
      Make<Interface>(out, As<InterfaceDescriptor>(it).network))
VALUE(Interface_ToModule, Handle, As<Interface>(it).handle)
ENTRY(Interface_UpdateDevices, (Handle it, uint64_t), As<Interface>(it).Update())
EVENT(Interface, DeviceFound, FoundCallback, found)
EVENT(Interface, DeviceLost, LostCallback, lost)
ENTRY(Interface_Destruct, (Handle it), Destruct<Interface>(it))

TEXT(ModuleDescriptor_GetID, As<Descriptor>(it).id)
VALUE(DeviceDescriptor_ToModuleDescriptor, Handle, As<DeviceDescriptor>(it).handle)
TEXT(DeviceDescriptor_GetVendorName, Described(it).Get("DeviceVendorName").text)
TEXT(DeviceDescriptor_GetModelName, Described(it).Get("DeviceModelName").text)
TEXT(DeviceDescriptor_GetTLType, TransportOf(Described(it)))
TEXT(DeviceDescriptor_GetUserDefinedName, Described(it).Get("DeviceUserID").text)
TEXT(DeviceDescriptor_GetSerialNumber, Described(it).settings.serial)
VALUE(DeviceDescriptor_GetAccessStatus, int32_t, As<DeviceDescriptor>(it).AccessStatus())
ENTRY(DeviceDescriptor_OpenDevice, (Handle it, int32_t access, Handle *out), Open(As<DeviceDescriptor>(it), access, out))
EVENT(DeviceDescriptor, InformationChanged, ChangedCallback, changed)

// ---- Cameras and their frames

TEXT(Device_GetModelName, Opened(it).Get("DeviceModelName").text)
VALUE(Device_GetRemoteDevice, Handle, As<Device>(it).handle)
VALUE(Device_GetNumDataStreams, uint64_t, (As<Device>(it), 1))
ENTRY(Device_GetDataStream, (Handle it, uint64_t index, Handle *out), RequireFirst(index); Out(out) = As<Device>(it).handle)
ENTRY(Device_Destruct, (Handle it), Destruct<Device>(it))
VALUE(RemoteDevice_ToModule, Handle, As<Device>(it).handle)

VALUE(DataStreamDescriptor_OpenDataStream, Handle, As<Device>(it).OpenStream().handle)
VALUE(DataStream_ToModule, Handle, As<Stream>(it).handle)
VALUE(DataStream_GetNumBuffersAnnouncedMinRequired, uint64_t, (As<Stream>(it), 1))
VALUE(DataStream_GetNumUnderruns, uint64_t, As<Stream>(it).Underruns())
ENTRY(DataStream_AnnounceBuffer,
      (Handle it, void *memory, size_t size, void *userPointer, RevokedCallback revoked, void *context, Handle *out),
      Require(memory && revoked && context && out, Code::invalidAddress, "A pointer is null");
      *out = As<Stream>(it).Announce({memory, size, userPointer, revoked, context}).handle)
ENTRY(DataStream_QueueBuffer, (Handle it, Handle buffer), As<Stream>(it).Queue(As<Buffer>(buffer)))
ENTRY(DataStream_RevokeBuffer, (Handle it, Handle buffer), As<Stream>(it).Revoke(As<Buffer>(buffer)))
ENTRY(DataStream_WaitForFinishedBuffer, (Handle it, uint64_t time, Handle *out), Out(out) = As<Stream>(it).Wait(time))
ENTRY(DataStream_KillWait, (Handle it), As<Stream>(it).KillWait())
ENTRY(DataStream_Flush, (Handle it, int32_t), As<Stream>(it).Flush())
ENTRY(DataStream_StartAcquisition, (Handle it, int32_t, uint64_t count), As<Stream>(it).Start(count))
ENTRY(DataStream_StopAcquisition, (Handle it, int32_t), As<Stream>(it).Stop())
ENTRY(DataStream_Destruct, (Handle it), DestructStream(As<Stream>(it)))

VALUE(Buffer_GetPixelFormat, uint64_t, As<Buffer>(it).GetShot().PixelFormatCode())
VALUE(Buffer_GetPixelFormatNamespace, int32_t, (As<Buffer>(it), 4)) // the standard's codes of 32 bits
VALUE(Buffer_GetFrameID, uint64_t, As<Buffer>(it).frame.number + 1)
VALUE(Buffer_GetWidth, uint64_t, As<Buffer>(it).GetShot().format.width)
VALUE(Buffer_GetHeight, uint64_t, As<Buffer>(it).GetShot().format.height)
VALUE(Buffer_GetTimestamp_ticks, uint64_t, As<Buffer>(it).frame.time * 1e9)
VALUE(Buffer_GetIsIncomplete, int8_t, As<Buffer>(it).incomplete)
VALUE(Buffer_GetHasChunks, int8_t, (As<Buffer>(it), false))

// ---- Features

VALUE(Module_GetNumNodeMaps, uint64_t, As<NodeMap>(it).Exists())
ENTRY(Module_GetNodeMap, (Handle it, uint64_t index, Handle *out), RequireFirst(index); Out(out) = As<NodeMap>(it).handle)
ENTRY(NodeMap_GetHasNode, (Handle it, const char *name, size_t size, int8_t *out),
      Out(out) = As<NodeMap>(it).GetFeatures().Find(In(name, size)) != nullptr)
ENTRY(NodeMap_FindNode, (Handle it, const char *name, size_t size, Handle *out),
      Out(out) = Find(As<NodeMap>(it), In(name, size)))
ENTRY(NodeMap_UpdateChunkNodes, (Handle, Handle), throw Refusal{Code::notAvailable, "Frames have no chunks"})
ENTRY(NodeMap_StoreToFile, (Handle it, const char *path, size_t size), Store(As<NodeMap>(it), In(path, size)))
ENTRY(NodeMap_LoadFromFile, (Handle it, const char *path, size_t size), Load(As<NodeMap>(it), In(path, size)))

VALUE(Node_ToIntegerNode, Handle, NodeOf(it, Integer).handle)
VALUE(Node_ToBooleanNode, Handle, NodeOf(it, Boolean).handle)
VALUE(Node_ToCommandNode, Handle, NodeOf(it, Command).handle)
VALUE(Node_ToFloatNode, Handle, NodeOf(it, Float).handle)
VALUE(Node_ToStringNode, Handle, NodeOf(it, String).handle)
VALUE(Node_ToRegisterNode, Handle, NodeOf(it, Register).handle)
VALUE(Node_ToEnumerationNode, Handle, NodeOf(it, Enumeration).handle)
TEXT(Node_GetName, As<Node>(it).feature.name + As<Node>(it).entry)
VALUE(Node_GetAccessStatus, int32_t, AccessOf(As<Node>(it)))
VALUE(Node_GetType, int32_t, As<Node>(it).GetKind())
VALUE(Node_GetNumInvalidatingNodes, uint64_t, As<Node>(it).feature.writable == Feature::Unlocked)
ENTRY(Node_GetInvalidatingNode, (Handle it, uint64_t index, Handle *out),
      RequireFirst(index); Out(out) = Find(As<Node>(it).map, "TLParamsLocked"))

VALUE(IntegerNode_GetMinimum, int64_t, RangeOf(it, Integer).min)
VALUE(IntegerNode_GetMaximum, int64_t, RangeOf(it, Integer).max)
VALUE(IntegerNode_GetIncrement, int64_t, std::max<Number>(RangeOf(it, Integer).step, 1))
VALUE(IntegerNode_GetIncrementType, int32_t, NodeOf(it, Integer).feature.valid.empty() ? 1 : 2) // a step; a list
ENTRY(IntegerNode_GetValidValues, (Handle it, int64_t *values, size_t *count),
      CopyOutValid(NodeOf(it, Integer).feature.valid, values, count))
ENTRY(IntegerNode_GetValue, (Handle it, uint32_t, int64_t *out), Out(out) = int64_t(Read(it, Integer).number))
ENTRY(IntegerNode_SetValue, (Handle it, int64_t value), Write(it, Integer, {Number(value)}))

ENTRY(BooleanNode_GetValue, (Handle it, uint32_t, int8_t *out), Out(out) = Read(it, Boolean).number != 0)
ENTRY(BooleanNode_SetValue, (Handle it, int8_t value), Write(it, Boolean, {Number(value != 0)}))

ENTRY(CommandNode_Execute, (Handle it), Write(it, Command, {}))
ENTRY(CommandNode_WaitUntilDone, (Handle it, uint64_t), Read(it, Command))

VALUE(FloatNode_GetMinimum, double, RangeOf(it, Float).min)
VALUE(FloatNode_GetMaximum, double, RangeOf(it, Float).max)
VALUE(FloatNode_GetIncrement, double, StepOf(RangeOf(it, Float)))
VALUE(FloatNode_GetHasConstantIncrement, int8_t, RangeOf(it, Float).step > 0)
ENTRY(FloatNode_GetValue, (Handle it, uint32_t, double *out), Out(out) = double(Read(it, Float).number))
ENTRY(FloatNode_SetValue, (Handle it, double value), Write(it, Float, {value}))

ENTRY(StringNode_GetValue, (Handle it, uint32_t, char *text, size_t *size), CopyOut(Read(it, String).text, text, size))
ENTRY(StringNode_SetValue, (Handle it, const char *text, size_t size), Write(it, String, {0, In(text, size)}))

ENTRY(RegisterNode_Read, (Handle it, int32_t, uint8_t *data, size_t size), ReadBytes(Read(it, Register).text, data, size))
ENTRY(RegisterNode_Write, (Handle it, const uint8_t *data, size_t size), Write(it, Register, {0, {data, data + size}}))

ENTRY(EnumerationNode_GetCurrentEntry, (Handle it, uint32_t, Handle *out), Out(out) = EntryOf(it, Read(it, Enumeration).text))
ENTRY(EnumerationNode_SetCurrentEntryBySymbolicValue, (Handle it, const char *entry, size_t size),
      Write(it, Enumeration, {0, In(entry, size)}))
ENTRY(EnumerationNode_SetCurrentEntryByValue, (Handle it, int64_t value), Write(it, Enumeration, {0, EntryAt(it, value)}))
VALUE(EnumerationNode_GetNumEntries, uint64_t, NodeOf(it, Enumeration).feature.entries.size())
ENTRY(EnumerationNode_GetEntry, (Handle it, uint64_t index, Handle *out), Out(out) = EntryOf(it, EntryAt(it, index)))
VALUE(EnumerationEntryNode_ToNode, Handle, NodeOf(it, Entry).handle)
TEXT(EnumerationEntryNode_GetSymbolicValue, NodeOf(it, Entry).entry)
// clang-format on
