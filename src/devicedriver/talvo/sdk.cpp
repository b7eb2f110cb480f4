#include "devicedriver/talvo/sdk.h"
#include <mutex>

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

// A new scan may begin while another thread still lets go of a camera of the old scan. So the SDK is closed
// only after its last user.
std::mutex opening;
int users = 0;

Owned Use()
{
    {
        std::lock_guard lock(opening);
        if (users == 0) Call(api.Library_Initialize);
        users++;
    }
    return {&api, [](Entries *) {
                std::lock_guard lock(opening);
                if (--users == 0) CallQuietly(api.Library_Close);
            }};
}

} // namespace

Entries api;

Code LastCode() { return static_cast<Code>(outside::AskLastError(api.Library_GetLastError.Function()).code); }

void ThrowLastError()
{
    const outside::LastError last = outside::AskLastError(api.Library_GetLastError.Function());
    if (last.code != 0) throw Failure(last.code, last.InWords("TALVO_RETURN_CODE_", codeNames));
}

Owned Initialize()
{
    static const bool loaded = outside::Load(sdkFolder, "api/lib/x86_64", "liborvo_talvo.so", imports);
    if (!loaded) return nullptr;
    const Owned sdk = Use();
    // Both numbers must be large enough, each by itself: 2.0 is not known to work.
    const bool known =
        Get<uint32_t>(api.Library_GetVersionMajor) >= 1 && Get<uint32_t>(api.Library_GetVersionMinor) >= 2;
    return known ? sdk : nullptr;
}

} // namespace talvo
