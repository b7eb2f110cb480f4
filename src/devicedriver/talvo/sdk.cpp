#include "devicedriver/talvo/sdk.h"

namespace talvo {
namespace {

constexpr const char *codeNames[] = {
    "SUCCESS",          "ERROR",        "NOT_INITIALIZED",  "ABORTED",
    "BAD_ACCESS",       "BAD_ALLOC",    "BUFFER_TOO_SMALL", "INVALID_ADDRESS",
    "INVALID_ARGUMENT", "INVALID_CAST", "INVALID_HANDLE",   "NOT_FOUND",
    "OUT_OF_RANGE",     "TIMEOUT",      "NOT_AVAILABLE",    "NOT_IMPLEMENTED",
};

constexpr outside::Import imports[] = {
#define CALLED(name, arguments) {"TALVO_" #name, &api.name.address},
#define PRESENT(name) {"TALVO_" #name, nullptr},
    TALVO_ENTRIES(CALLED, PRESENT)};

} // namespace

Entries api;

void ThrowLastError()
{
    const auto [code, text] = outside::AskLastError(api.Library_GetLastError.Function());
    if (code == 0) return;
    const auto index = static_cast<size_t>(code);
    const auto name =
        index < std::size(codeNames) ? std::string("TALVO_RETURN_CODE_") + codeNames[index] : "";
    throw Failure(code,
                  "Error-Code: " + std::to_string(code) + " (" + name + ") | Error-Description: " + text);
}

Owned Initialize()
{
    static const bool loaded = outside::Load(sdkFolder, "api/lib/x86_64", "liborvo_talvo.so", imports);
    if (!loaded) return nullptr;
    Call(api.Library_Initialize);
    Owned sdk(&api, [](Entries *) { CallQuietly(api.Library_Close); });
    // Each number by itself: 2.0 is not known to work.
    const bool known =
        Get<uint32_t>(api.Library_GetVersionMajor) >= 1 && Get<uint32_t>(api.Library_GetVersionMinor) >= 2;
    return known ? sdk : nullptr;
}

} // namespace talvo
