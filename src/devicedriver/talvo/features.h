// The features of a camera behind the SDK, or of an interface or a stream, by their names. Nothing is kept
// here: each question goes to the SDK. A feature that is missing fails with notSupported, all else as
// unspecified.
#pragma once
#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace talvo {

enum class Access : int32_t { Missing, NotNow, WriteOnly, ReadOnly, ReadWrite };

template <class Number> struct Range {
    Number min, max, step; // step 0: it has no fixed one
};

// A whole number that is read with every frame: it is looked for once, and then takes one call.
struct Gauge {
    void *node = nullptr;                               // null: there is no such feature
    int64_t Read(int64_t otherwise = 0) const noexcept; // if it is missing or can't be read
};

class Features {
public:
    // A bool, a whole or a real number, or a text. An enumeration takes the name of an entry, or its number.
    struct Value : std::variant<bool, int64_t, double, std::string> {
        Value(bool truth) : variant(truth) {}
        Value(std::integral auto number) : variant(static_cast<int64_t>(number)) {}
        Value(double number) : variant(number) {}
        Value(std::convertible_to<std::string_view> auto const &text) : variant(std::string(text)) {}
    };

    // The features of the module's first node map; a module without a map has none. The owner is the handle
    // that the module belongs to: it is kept as long as the features.
    Features(void *module, std::shared_ptr<void> owner);
    void *Owner() const { return owner.get(); } // of a camera: the SDK's device
    void *NodeMap() const { return map; }

    bool Has(const char *name) const;
    Access GetAccess(const char *name) const;
    bool CanRead(const char *name) const;
    bool CanWrite(const char *name) const;

    // As bool, int64_t, double or std::string; of an enumeration the name of what is selected.
    template <class Type> Type Get(const char *name) const;
    // Nothing if it is missing or can't be read.
    template <class Type> std::optional<Type> Find(const char *name) const
    {
        return CanRead(name) ? std::optional(Get<Type>(name)) : std::nullopt;
    }
    template <class Number = double> Range<Number> Limits(const char *name) const; // or int64_t
    std::vector<int64_t> ValidValues(const char *name) const;    // of a whole number without a fixed step
    std::vector<std::string> Entries(const char *name) const;    // of an enumeration: those on offer
    bool Offers(const char *name, std::string_view entry) const; // false also if it is missing
    bool CanBe(const char *name, std::string_view entry) const;  // if it can't be written: only what it is
    Gauge GaugeOf(const char *name) const noexcept;              // good for as long as these features

    // For Set, Write and Try a feature that can't be written, but has the value already, is as good as
    // written.

    // These take Hold. If the camera has the feature locked, the stream pauses meanwhile.
    void Set(const char *name, const Value &value);
    void Select(const char *name, std::string_view entry) { Set(name, entry); }
    void LoadFromFile(const std::string &path); // always with a pause

    // These and all questions take no lock and never pause: the stream's own thread may use them.
    void Write(const char *name, const Value &value);
    bool Try(const char *name, const Value &value); // clamped; false: the camera doesn't take it
    void Run(const char *command);                  // and waits until it is done, half a second at most
    void Start(const char *command);                // without waiting
    void ReadRegister(const char *name, std::span<std::byte> data) const;
    void WriteRegister(const char *name, std::span<const std::byte> data);
    void StoreToFile(const std::string &path) const;

    // Held over several calls that belong together, as choosing by a selector and writing what is chosen.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> Hold() { return std::unique_lock(mutex); }

    // While one lives, its owner has Hold, and no frames come. Pauses nest.
    struct Paused {
        std::unique_lock<std::recursive_mutex> hold;
        std::shared_ptr<void> stream;
    };
    [[nodiscard]] Paused Pause();
    [[nodiscard]] Paused PauseFor(const char *name); // only if that feature is locked
    // The stream gives the function that pauses it: it rests while the function's answer lives. Before the
    // stream is closed, it takes the function back with null.
    void PauseBy(std::function<std::shared_ptr<void>()> pause);

private:
    struct Node;
    Node NodeOf(const char *name) const;
    bool IsLocked(const char *name) const;

    const std::shared_ptr<void> owner;
    void *const map;
    std::recursive_mutex mutex;
    std::function<std::shared_ptr<void>()> pause;
};

} // namespace talvo
