#include "devicedriver/talvo/ipl.h"
#include "devicedriver/talvo/sdk.h"
#include "oslib/perprocess.h"

namespace talvo::ipl {
namespace {

constexpr const char *codeNames[] = {
    "SUCCESS",          "ERROR",
    "INVALID_HANDLE",   "IO_ERROR",
    "BUFFER_TOO_SMALL", "INVALID_ARGUMENT",
    "OUT_OF_RANGE",     "IMAGE_FORMAT_NOT_SUPPORTED",
};

constexpr outside::Import imports[] = {
#define CALLED(name, arguments) {"TALVO_IPL_" #name, &api.name.address},
#define PRESENT(name) {"TALVO_IPL_" #name, nullptr},
    TALVO_IPL_ENTRIES(CALLED, PRESENT)};

} // namespace

Entries api;

void ThrowLastError()
{
    const outside::LastError last = outside::AskLastError(api.Library_GetLastError.Function());
    throw Failure(last.code,
                  std::string("[").append(last.InWords("TALVO_IPL_RETURN_CODE_", codeNames)) + "]");
}

bool IsUsable()
{
    static bool loaded = false; // if not, it may have been installed since
    const std::lock_guard lock(oslib::PerProcess([] { return new std::mutex; }));
    return loaded = loaded || outside::Load(sdkFolder, "ipl/lib/x86_64", "liborvo_talvo_ipl.so", imports);
}

Owned Pixels::AsImage() const
{
    return Make(api.Image_ConstructFromBuffer, api.Image_Destruct, format, data, bytes, uint64_t(width),
                uint64_t(height));
}

uint64_t BytesOf(uint32_t format, int width, int height)
{
    return Get<uint64_t>(api.PixelFormat_CalculateStorageSizeOfPixels, format, uint64_t(width) * height);
}

} // namespace talvo::ipl
