// The SDK's image-processing library, which knows formats that this library doesn't. It is called as the SDK
// is (sdk.h).
#pragma once
#include "core/outside.h"
#include "devicedriver/talvo/iplentries.h"
#include <memory>

namespace talvo::ipl {

using outside::Call, outside::Get;

[[noreturn]] void ThrowLastError();

struct Entries {
#define CALLED(name, arguments) outside::Entry<ThrowLastError, int32_t arguments> name;
#define PRESENT(name)
    TALVO_IPL_ENTRIES(CALLED, PRESENT)
#undef CALLED
#undef PRESENT
};
extern Entries api; // filled when IsUsable finds it

// Whether the library is there, and complete. Each call looks for it anew until it is found: so ask only when
// a camera needs it.
bool IsUsable();

struct Release {
    int32_t (*destruct)(Handle);
    void operator()(Handle dying) const
    {
        if (destruct(dying) != 0) destruct(dying); // a second try: else it keeps the memory for good
    }
};
using Owned = std::unique_ptr<void, Release>;

Owned Make(const auto &construct, const auto &destruct, const auto &...arguments)
{
    return Owned(Get<Handle>(construct, arguments...), {destruct.Function()});
}

// An object that serves all frames is made for the first frame.
Handle Kept(Owned &object, const auto &construct, const auto &destruct)
{
    if (!object) object = Make(construct, destruct);
    return object.get();
}

// Pixels in a memory that is not the outside library's.
struct Pixels {
    uint32_t format;
    uint8_t *data;
    uint64_t bytes;
    int width, height;

    Owned AsImage() const;
};

uint64_t BytesOf(uint32_t format, int width, int height);

} // namespace talvo::ipl
