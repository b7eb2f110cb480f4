// Libraries of others that are loaded at run time: their entry points, the guarded call of one, and its
// failure. Each answers 0 or a code, and can be asked for its last error. devicedriver/talvo/sdk.h shows the
// use.
#pragma once
#include "core/errors.h"
#include <cstdint>
#include <span>
#include <string>
#include <type_traits>

namespace outside {

// What nobody catches ends as an unspecified error. The text goes into the error log.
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

    // The names are those of the codes from 0, without the prefix that they share.
    std::string InWords(const char *prefix, std::span<const char *const> names) const;
};
LastError AskLastError(int32_t (*ask)(int32_t *code, char *text, size_t *size));

// `onFailure` throws what the library says went wrong.
template <void (*onFailure)(), class Signature> struct Entry {
    void *address = nullptr;
    Signature *Function() const { return reinterpret_cast<Signature *>(address); }
};

struct Import {
    const char *name;
    void **address; // null: it need only exist
};
// All or nothing. A complete library stays loaded: its threads may outlive everything.
bool Load(const char *variable, const char *folder, const char *file, std::span<const Import> imports);

template <auto onFailure, class Signature>
void Call(const Entry<onFailure, Signature> &entry, const auto &...arguments)
{
    if (entry.Function()(arguments...) != 0) [[unlikely]]
        onFailure();
}

// For cleaning up. False: it failed.
template <auto onFailure, class Signature>
bool CallQuietly(const Entry<onFailure, Signature> &entry, const auto &...arguments) noexcept
{
    return entry.Function()(arguments...) == 0;
}

// The last argument comes out. A handle is never null.
template <class Value> Value Get(const auto &entry, const auto &...arguments)
{
    Value value{};
    Call(entry, arguments..., &value);
    if constexpr (std::is_pointer_v<Value>) Require(value != nullptr, error::unspecified);
    return value;
}

inline constexpr size_t longestText = 0x10000;

// Asks for the size, then for the text. Neither is trusted.
std::string Text(const auto &entry, const auto &...arguments)
{
    size_t size = Get<size_t>(entry, arguments..., nullptr);
    if (size > longestText) size = 0;
    std::string text(size, '\0');
    if (size) Call(entry, arguments..., text.data(), &size);
    return text.c_str();
}

} // namespace outside
