// Libraries of others that are loaded at run time: their entry points, and calls that turn a failure into an
// exception. Every entry point answers 0 or a code, and the library can be asked for its last error.
// devicedriver/talvo/sdk.h shows the use.
#pragma once
#include "core/errors.h"
#include <cstdint>
#include <span>
#include <string>
#include <type_traits>

namespace outside {

// A failed call. If nobody catches it, the application gets an unspecified error. The text goes into the
// error log.
class Failure : public KEMErrorException {
public:
    Failure(int32_t reason, std::string text);
    const char *what() const noexcept override { return text.c_str(); }
    const int32_t reason; // the library's own code

private:
    const std::string text;
};

struct LastError {
    int32_t code;
    std::string text;

    // names[code] is the name of a code, without the prefix that all of them have.
    std::string InWords(const char *prefix, std::span<const char *const> names) const;
};
LastError AskLastError(int32_t (*ask)(int32_t *code, char *text, size_t *size));

// An entry point of the library. `onFailure` asks for the last error and throws it.
template <void (*onFailure)(), class Signature> struct Entry {
    void *address = nullptr;
    Signature *Function() const { return reinterpret_cast<Signature *>(address); }
};

struct Import {
    const char *name;
    void **address; // gets the entry point; null: the library must have it, but nobody calls it
};
// Loads a library as oslib::SharedLibrary does, and finds all entry points. False, and nothing is loaded, if
// one is missing. A complete library stays loaded for ever: its threads may outlive everything.
bool Load(const char *variable, const char *folder, const char *file, std::span<const Import> imports);

template <auto onFailure, class Signature>
void Call(const Entry<onFailure, Signature> &entry, const auto &...arguments)
{
    if (entry.Function()(arguments...) != 0) [[unlikely]]
        onFailure();
}

// For cleaning up, where a failure changes nothing. False: the call failed.
template <auto onFailure, class Signature>
bool CallQuietly(const Entry<onFailure, Signature> &entry, const auto &...arguments) noexcept
{
    return entry.Function()(arguments...) == 0;
}

// Calls an entry point whose last argument points to the answer. A pointer in the answer is never null.
template <class Value> Value Get(const auto &entry, const auto &...arguments)
{
    Value value{};
    Call(entry, arguments..., &value);
    if constexpr (std::is_pointer_v<Value>) Require(value != nullptr, error::unspecified);
    return value;
}

inline constexpr size_t longestText = 0x10000;

// Asks an entry point for the size of its text, then for the text itself. Neither is trusted.
std::string Text(const auto &entry, const auto &...arguments)
{
    size_t size = Get<size_t>(entry, arguments..., nullptr);
    if (size > longestText) size = 0;
    std::string text(size, '\0');
    if (size) Call(entry, arguments..., text.data(), &size);
    return text.c_str();
}

} // namespace outside
