#include "api/call.h"
#include "core/log.h"
#include <unistd.h>

namespace api {
namespace {

// Notes how a call has ended, and returns what the application gets. Null: the handle has no camera.
int Finish(const char *name, CDevice *camera, const Answer &answer)
{
    const auto [value, query] = answer;
    if (value != error::none && !query) {
        if (camera) camera->lastError = value;
        if (CLibrary::Instance().reportErrors)
            std::fprintf(stderr, "Vexo API function call failed: Function %s returned with error %i = %s\n",
                         name, TranslateErrorCode(value), ErrorText(value));
    }
    if (value != error::none) WriteTrace(errorLog, "T=0x%08X f()=%s (code=%i)\n", ::gettid(), name, value);
    WriteTrace(apiLog, " -> Error = %i\n", value);
    return query ? value : TranslateErrorCode(value);
}

} // namespace

int Run(const char *name, int handle, Answer (*body)(CDevice &, void *), void *context)
{
    const InsideCall inside;
    constexpr Answer noCamera{error::invalidHandle};
    if (!CLibrary::Instance().GetDevice(handle)) return Finish(name, nullptr, noCamera);
    try {
        CameraApiLock camera(handle);
        if (!camera) return Finish(name, nullptr, noCamera); // closed while this call waited for the lock
        camera->capture.EndSinglePictureIfDone();
        Answer answer;
        if (const auto code = CodeOf([&] { answer = body(*camera, context); })) answer = {code};
        return Finish(name, &*camera, answer);
    } catch (...) {
        return TranslateErrorCode(CurrentExceptionToErrorCode());
    }
}

} // namespace api
