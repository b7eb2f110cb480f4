// The camera SDK as the library calls it:
//     Call(api.IntegerNode_SetValue, node, value);                 throws what the SDK says went wrong
//     Get<int64_t>(api.IntegerNode_GetValue, node, 0U);            the last argument comes out
//     Text(api.Node_GetName, node);
#pragma once
#include "core/outside.h"
#include "devicedriver/talvo/entries.h"
#include <memory>

namespace talvo {

using outside::Call, outside::CallQuietly, outside::Failure, outside::Get, outside::Text;

inline constexpr const char *sdkFolder = "ORVO_TALVO_SDK_PATH"; // in the environment

void ThrowLastError(); // a call that failed without one counts as done

struct Entries {
#define CALLED(name, arguments) outside::Entry<ThrowLastError, int32_t arguments> name;
#define PRESENT(name)
    TALVO_ENTRIES(CALLED, PRESENT)
#undef CALLED
#undef PRESENT
};
extern Entries api; // filled by the first Initialize

Code LastCode(); // of the calling thread's last call that failed

// A handle that is given back after its last user, and before the one that it came from.
using Owned = std::shared_ptr<void>;
Owned Own(Handle handle, const auto &destruct, Owned parent)
{
    return Owned(handle, [&destruct, parent](Handle dying) mutable {
        if (!CallQuietly(destruct, dying))
            CallQuietly(destruct, dying); // a second try: else a camera stays in use for good
        parent.reset();
    });
}

// The SDK, ready for use while this is held. Null when it is missing, incomplete or of another version.
Owned Initialize();

} // namespace talvo
