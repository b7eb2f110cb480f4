#include "core/outside.h"
#include "core/log.h"
#include "oslib/sharedlibrary.h"
#include <algorithm>

namespace outside {

Failure::Failure(int32_t reason, std::string text)
    : KEMErrorException(error::unspecified), reason(reason), text(std::move(text))
{
    WriteTrace(errorLog, "%s", this->text.c_str());
}

std::string LastError::InWords(const char *prefix, std::span<const char *const> names) const
{
    const auto index = static_cast<size_t>(code);
    const auto name = index < names.size() ? std::string(prefix) + names[index] : "";
    return "Error-Code: " + std::to_string(code) + " (" + name + ") | Error-Description: " + text;
}

LastError AskLastError(int32_t (*ask)(int32_t *, char *, size_t *))
{
    constexpr int32_t anyError = 1;
    int32_t code = 0;
    size_t size = 0;
    if (ask(&code, nullptr, &size) == 0) {
        if (size == 0 || size > longestText) return {code, ""};
        std::string text(size, '\0');
        if (ask(&code, text.data(), &size) == 0) return {code, text.c_str()};
    }
    throw Failure(anyError, "Could not query the last error!");
}

bool Load(const char *variable, const char *folder, const char *file, std::span<const Import> imports)
{
    oslib::SharedLibrary library(variable, folder, file);
    if (!std::ranges::all_of(imports, [&](const Import &row) { return library.Find(row.name); }))
        return false;
    for (const Import &row : imports)
        if (row.address) *row.address = library.Find(row.name);
    library.Keep();
    return true;
}

} // namespace outside
