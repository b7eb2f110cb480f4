/*
 * Reads and writes a camera's features by name, turning the SDK's nodes of different kinds into
 * one Value type and back. NodeOf finds the node, its kind picks the SDK call, and the public
 * methods add their own rules on top. Set takes the hold and pauses the camera if the feature is
 * locked, Write does neither and leaves both to its caller, and Try checks and clamps first and
 * answers false for what the feature doesn't accept. The action given to PauseBy is what Pause and
 * PauseFor run, and its result is kept in the Paused they return.
 */
#include "devicedriver/talvo/features.h"
#include "devicedriver/talvo/sdk.h"
#include <algorithm>
#include <cstring>

namespace talvo {
namespace {

// GetKind casts the SDK's number straight to this, so the order of the names must stay as it is.
enum class Kind : int32_t { Integer, Boolean, Command, Float, String, Register, Category, Enumeration };
constexpr uint32_t plainly = 0;        // how values are asked for
constexpr int32_t fixedStep = 1;       // of the kinds of increment
constexpr uint64_t commandTime = 500;  // ms
constexpr uint64_t longestList = 4096; // of entries and values: no camera has more

// Whole numbers and truth values are cast directly. A real number is checked first, and text fails
// because it is none of the three.
template <class Number> Number As(const Features::Value &value)
{
    if (const auto *whole = std::get_if<int64_t>(&value)) return static_cast<Number>(*whole);
    if (const auto *truth = std::get_if<bool>(&value)) return static_cast<Number>(*truth);
    const auto *real = std::get_if<double>(&value);
    // NaN is the one value that differs from itself, so this refuses it along with a missing
    // number.
    Require(real && *real == *real, error::unspecified);
    constexpr double largest = 9e18; // that is a whole number of 64 bits
    // Towards a whole number, 3.9 becomes 3 and 1e20 becomes 9e18; without the clamp the cast of
    // 1e20 would be undefined.
    return static_cast<Number>(std::is_integral_v<Number> ? std::clamp(*real, -largest, largest) : *real);
}

// The reference points into the value, so it must not outlive it.
const std::string &TextOf(const Features::Value &value)
{
    Require(std::holds_alternative<std::string>(value), error::unspecified);
    return std::get<std::string>(value);
}

// Checked before a caller sizes a vector or starts a loop with it, so a nonsensical count fails
// instead of using up memory or time.
uint64_t Count(const auto &entry, const auto &...arguments)
{
    const auto count = Get<uint64_t>(entry, arguments...);
    Require(count <= longestList, error::unspecified);
    return count;
}

Access AccessOf(Handle node) { return static_cast<Access>(Get<int32_t>(api.Node_GetAccessStatus, node)); }

// Null if the module has no node map; Has then answers false for every name, and NodeOf fails
// before the SDK is asked.
Handle FirstNodeMap(Handle module)
{
    const bool has = Get<uint64_t>(api.Module_GetNumNodeMaps, module) > 0;
    return has ? Get<Handle>(api.Module_GetNodeMap, module, 0U) : nullptr;
}

} // namespace

// The SDK refuses to see a node as of another kind than its own.
struct Features::Node {
    Handle handle;

    Kind GetKind() const { return static_cast<Kind>(talvo::Get<int32_t>(api.Node_GetType, handle)); }
    Handle As(const auto &cast) const { return talvo::Get<Handle>(cast, handle); }
    Handle Integer() const { return As(api.Node_ToIntegerNode); }
    Handle Float() const { return As(api.Node_ToFloatNode); }
    Handle Enumeration() const { return As(api.Node_ToEnumerationNode); }

    // The kind of the node decides which alternative the Value holds; an enumeration gives the
    // name of its current entry, not its number.
    Value Read() const
    {
        switch (GetKind()) {
        case Kind::Integer:
            return talvo::Get<int64_t>(api.IntegerNode_GetValue, Integer(), plainly);
        case Kind::Float:
            return talvo::Get<double>(api.FloatNode_GetValue, Float(), plainly);
        case Kind::Boolean:
            return talvo::Get<int8_t>(api.BooleanNode_GetValue, As(api.Node_ToBooleanNode), plainly) > 0;
        case Kind::String:
            return Text(api.StringNode_GetValue, As(api.Node_ToStringNode), plainly);
        // Kinds without a case of their own are treated as enumerations, here and in Write.
        default:
            return Text(api.EnumerationEntryNode_GetSymbolicValue,
                        talvo::Get<Handle>(api.EnumerationNode_GetCurrentEntry, Enumeration(), plainly));
        }
    }

    // The value is converted to the node's kind, whatever it came as: 2.7 written to an integer
    // node becomes 2, and true becomes 1. An enumeration takes either the name of an entry or its
    // number. The lengths of texts include the closing zero.
    void Write(const Value &value) const
    {
        switch (GetKind()) {
        case Kind::Integer:
            return Call(api.IntegerNode_SetValue, Integer(), talvo::As<int64_t>(value));
        case Kind::Float:
            return Call(api.FloatNode_SetValue, Float(), talvo::As<double>(value));
        case Kind::Boolean:
            return Call(api.BooleanNode_SetValue, As(api.Node_ToBooleanNode), int8_t{talvo::As<bool>(value)});
        case Kind::String:
            return Call(api.StringNode_SetValue, As(api.Node_ToStringNode), TextOf(value).c_str(),
                        TextOf(value).size() + 1);
        default:
            if (const auto *name = std::get_if<std::string>(&value))
                return Call(api.EnumerationNode_SetCurrentEntryBySymbolicValue, Enumeration(), name->c_str(),
                            name->size() + 1);
            Call(api.EnumerationNode_SetCurrentEntryByValue, Enumeration(), talvo::As<int64_t>(value));
        }
    }

    // The feature can't be written now, but it has the value already.
    bool Keeps(const Value &value) const
    {
        // A writable feature answers false even if the value is equal, so it is written again.
        if (AccessOf(handle) != Access::ReadOnly) return false;
        const Value now = Read();
        // Text is compared with text alone: an enumeration that is asked about by number is never
        // taken as kept.
        if (std::holds_alternative<std::string>(now)) return now == value;
        // Compared after conversion, so a whole 5 keeps both 5.0 and 5.7, while a real 5 keeps 5.0
        // but not 5.7.
        return std::holds_alternative<int64_t>(now) ? std::get<int64_t>(now) == talvo::As<int64_t>(value)
                                                    : talvo::As<double>(now) == talvo::As<double>(value);
    }

    Range<int64_t> WholeLimits() const
    {
        const Handle node = Integer();
        const auto ask = [=](const auto &entry) { return talvo::Get<int64_t>(entry, node); };
        // A step of 0 stands for no fixed step, and the increment isn't asked for then.
        const bool stepped = talvo::Get<int32_t>(api.IntegerNode_GetIncrementType, node) == fixedStep;
        return {ask(api.IntegerNode_GetMinimum), ask(api.IntegerNode_GetMaximum),
                stepped ? ask(api.IntegerNode_GetIncrement) : 0};
    }

    Range<double> RealLimits() const
    {
        const Handle node = Float();
        const auto ask = [=](const auto &entry) { return talvo::Get<double>(entry, node); };
        const bool stepped = talvo::Get<int8_t>(api.FloatNode_GetHasConstantIncrement, node) > 0;
        return {ask(api.FloatNode_GetMinimum), ask(api.FloatNode_GetMaximum),
                stepped ? ask(api.FloatNode_GetIncrement) : 0};
    }
};

Features::Features(void *module, std::shared_ptr<void> owner)
    : owner(std::move(owner)), map(FirstNodeMap(module))
{
}

// Looks the node up anew for each call and fails with notSupported for an unknown name, so the
// other methods needn't check for it.
Features::Node Features::NodeOf(const char *name) const
{
    Require(Has(name), error::notSupported);
    return {talvo::Get<Handle>(api.NodeMap_FindNode, map, name, std::strlen(name) + 1)};
}

// ---- Questions

bool Features::Has(const char *name) const
{
    return map && talvo::Get<int8_t>(api.NodeMap_GetHasNode, map, name, std::strlen(name) + 1) > 0;
}

// An unknown name gives Missing instead of failing, which lets CanRead and CanWrite be asked about
// anything.
Access Features::GetAccess(const char *name) const
{
    return Has(name) ? AccessOf(NodeOf(name).handle) : Access::Missing;
}

bool Features::CanRead(const char *name) const
{
    const Access access = GetAccess(name);
    return access == Access::ReadOnly || access == Access::ReadWrite;
}

bool Features::CanWrite(const char *name) const
{
    const Access access = GetAccess(name);
    return access == Access::WriteOnly || access == Access::ReadWrite;
}

// Numbers and truth values convert into each other, but a number asked of a text or enumeration
// feature fails, and so does text asked of a number. The text is copied before the temporary value
// goes away.
template <class Type> Type Features::Get(const char *name) const
{
    if constexpr (std::is_arithmetic_v<Type>)
        return As<Type>(NodeOf(name).Read());
    else
        return TextOf(NodeOf(name).Read());
}
// The template's body is in this file, so other files can use just the types listed here; a new
// one needs its own line.
template bool Features::Get(const char *) const;
template int64_t Features::Get(const char *) const;
template double Features::Get(const char *) const;
template std::string Features::Get(const char *) const;

template <class Number> Range<Number> Features::Limits(const char *name) const
{
    const auto convert = [](const auto &range) {
        // Everybody clamps with these.
        Require(range.min <= range.max && range.step >= 0, error::unspecified);
        // As whole numbers, limits of 0.5 to 10.9 in steps of 0.5 become 0 to 10 with step 0,
        // because the fractions are cut off.
        return Range<Number>{As<Number>(range.min), As<Number>(range.max), As<Number>(range.step)};
    };
    const Node node = NodeOf(name);
    // Any kind but Integer is asked as a real number.
    return node.GetKind() == Kind::Integer ? convert(node.WholeLimits()) : convert(node.RealLimits());
}
template Range<int64_t> Features::Limits(const char *) const;
template Range<double> Features::Limits(const char *) const;

std::vector<int64_t> Features::ValidValues(const char *name) const
{
    const Handle node = NodeOf(name).Integer();
    // Without an array the SDK gives just the count; the second call fills the array and may
    // report another count.
    size_t count = Count(api.IntegerNode_GetValidValues, node, nullptr);
    std::vector<int64_t> values(count);
    if (count) Call(api.IntegerNode_GetValidValues, node, values.data(), &count);
    // Drops places that weren't filled, and never grows the list beyond what was allocated.
    values.resize(std::min(count, values.size()));
    return values;
}

std::vector<std::string> Features::Entries(const char *name) const
{
    const Handle node = NodeOf(name).Enumeration();
    std::vector<std::string> names;
    for (uint64_t index = 0, count = Count(api.EnumerationNode_GetNumEntries, node); index < count; index++) {
        const auto entry = talvo::Get<Handle>(api.EnumerationNode_GetEntry, node, index);
        // Relies on the order of Access, in which what can't be used at present comes up to
        // NotNow. The list can therefore change with the camera's state.
        if (AccessOf(talvo::Get<Handle>(api.EnumerationEntryNode_ToNode, entry)) > Access::NotNow)
            names.push_back(Text(api.EnumerationEntryNode_GetSymbolicValue, entry));
    }
    return names;
}

bool Features::Offers(const char *name, std::string_view entry) const
{
    // Has comes first because Entries fails for a missing feature.
    return Has(name) && std::ranges::count(Entries(name), entry) > 0;
}

// A read-only feature can be just what it is: one that stands at Off can be Off, but not On, even
// if On is among its entries.
bool Features::CanBe(const char *name, std::string_view entry) const
{
    return Offers(name, entry) && (GetAccess(name) != Access::ReadOnly || Get<std::string>(name) == entry);
}

// Finds the node once, so that Read needs no lookup by name. An error, such as a feature of
// another kind, is kept in here.
Gauge Features::GaugeOf(const char *name) const noexcept
{
    Gauge gauge;
    Attempt([&] { gauge.node = Has(name) ? NodeOf(name).Integer() : nullptr; });
    return gauge;
}

// Gives the fallback both without a node and when the SDK refuses, so a caller can't tell the two
// apart.
int64_t Gauge::Read(int64_t otherwise) const noexcept
{
    int64_t value = 0;
    return node && CallQuietly(api.IntegerNode_GetValue, node, plainly, &value) ? value : otherwise;
}

// ---- Changes

void Features::Set(const char *name, const Value &value)
{
    // Taken before the comparison, so that comparing, pausing and writing happen under one hold.
    // PauseFor takes the hold again, so it must allow nesting.
    const auto hold = Hold();
    const Node node = NodeOf(name);
    if (node.Keeps(value)) return;
    // Comes after the comparison, so a locked feature that has the value already causes no pause.
    // It must live until the write is done.
    const Paused paused = PauseFor(name);
    node.Write(value);
}

void Features::Write(const char *name, const Value &value)
{
    const Node node = NodeOf(name);
    if (!node.Keeps(value)) node.Write(value);
}

bool Features::Try(const char *name, const Value &value)
{
    // What can't be written still counts as a success if it has the value already.
    if (!CanWrite(name)) return Has(name) && NodeOf(name).Keeps(value);
    const Node node = NodeOf(name);
    const Kind kind = node.GetKind();
    const auto *entry = std::get_if<std::string>(&value);
    // Checks names alone; an entry given by number goes to the SDK unchecked.
    if (kind == Kind::Enumeration && entry && !Offers(name, *entry)) return false;
    // With limits of 10 to 100, a 5 is written as 10 and Try still answers true. The step isn't
    // applied.
    const auto clamped = [&]<class Number>(const Range<Number> &range) {
        return Value(std::clamp(As<Number>(value), range.min, range.max));
    };
    node.Write(kind == Kind::Integer ? clamped(Limits<int64_t>(name))
               : kind == Kind::Float ? clamped(Limits<double>(name))
                                     : value);
    return true;
}

// Returns without waiting for the command to finish.
void Features::Start(const char *command)
{
    Call(api.CommandNode_Execute, NodeOf(command).As(api.Node_ToCommandNode));
}

void Features::Run(const char *command)
{
    Start(command);
    // The I2C transfer depends on this wait, because it reads the command's status right
    // afterwards.
    Call(api.CommandNode_WaitUntilDone, NodeOf(command).As(api.Node_ToCommandNode), commandTime);
}

void Features::ReadRegister(const char *name, std::span<std::byte> data) const
{
    Call(api.RegisterNode_Read, NodeOf(name).As(api.Node_ToRegisterNode), int32_t{plainly},
         reinterpret_cast<uint8_t *>(data.data()), data.size());
}

void Features::WriteRegister(const char *name, std::span<const std::byte> data)
{
    Call(api.RegisterNode_Write, NodeOf(name).As(api.Node_ToRegisterNode),
         reinterpret_cast<const uint8_t *>(data.data()), data.size());
}

void Features::LoadFromFile(const std::string &path)
{
    // A file can change many features, so there is no single name to ask about and the pause
    // doesn't depend on a lock.
    const Paused paused = Pause();
    Call(api.NodeMap_LoadFromFile, map, path.c_str(), path.size() + 1);
}

void Features::StoreToFile(const std::string &path) const
{
    Call(api.NodeMap_StoreToFile, map, path.c_str(), path.size() + 1);
}

// ---- While frames come

bool Features::IsLocked(const char *name) const
{
    constexpr const char *lock = "TLParamsLocked";
    const Handle node = NodeOf(name).handle;
    const Access access = AccessOf(node);
    // A feature that can't be written now counts as locked, whatever the reason, so PauseFor gives
    // the pause a chance to free it.
    if (access == Access::NotNow || access == Access::ReadOnly) return true;
    // The index is tested and then lowered: a count of 3 visits 2, 1 and 0, and a count of 0
    // visits nothing. If the lock is among the nodes that affect this one, its present value is
    // the answer.
    for (uint64_t index = Count(api.Node_GetNumInvalidatingNodes, node); index--;)
        if (Text(api.Node_GetName, talvo::Get<Handle>(api.Node_GetInvalidatingNode, node, index)) == lock)
            return Get<bool>(lock);
    return false;
}

// The caller must keep the result for as long as the pause should last. Without an action it
// carries the hold alone.
Features::Paused Features::Pause()
{
    auto hold = Hold();
    return {std::move(hold), pause ? pause() : nullptr};
}

Features::Paused Features::PauseFor(const char *name)
{
    auto hold = Hold();
    // Without an action the SDK isn't asked about the lock at all.
    return {std::move(hold), pause && IsLocked(name) ? pause() : nullptr};
}

// An empty action turns pausing off. The hold keeps the change apart from a Pause that is just
// using the old one.
void Features::PauseBy(std::function<std::shared_ptr<void>()> action)
{
    const auto hold = Hold();
    pause = std::move(action);
}

} // namespace talvo
