/*
 * Runs the body of an API function for a handle and turns its outcome into the int that the caller
 * gets. An unknown handle is refused at once; otherwise the body runs under the camera's lock. Its
 * exceptions become codes, and a failure is kept in the camera's lastError, printed if the library
 * is set to do so, and logged. The value of a query returns as it is, while an error code is
 * translated first.
 */
#include "api/frame.h"
#include "core/log.h"
#include <unistd.h>

namespace api {
namespace {

void ReportApiError(const char *name, KEM_RETURN_CODE code)
{
    if (CLibrary::Instance().reportErrors)
        std::fprintf(stderr, "Vexo API function call failed: Function %s returned with error %i = %s\n", name,
                     TranslateErrorCode(code), ErrorText(code));
}

void LogFailure(const char *name, int value)
{
    WriteTrace(errorLog, "T=0x%08X f()=%s (code=%i)\n", ::gettid(), name, value);
}

void LogResult(int value) { WriteTrace(apiLog, " -> Error = %i\n", value); }

// Runs a body under the handle's lock. There is no camera if it was closed while the caller waited for the
// lock.
Answer RunLocked(const char *name, CameraApiLock &camera, Answer (*body)(CDevice &, void *), void *context)
{
    // This stays the answer if the camera is gone, as the body is then skipped.
    Answer answer{error::invalidHandle};
    if (camera)
        if (const auto code = CodeOf([&] { answer = body(*camera, context); })) answer = {code};
    if (answer.value != error::none && !answer.query) {
        if (camera) camera->lastError = answer.value;
        ReportApiError(name, answer.value);
    }
    if (answer.value != error::none) LogFailure(name, answer.value);
    LogResult(answer.value);
    return answer;
}

} // namespace

int Run(const char *name, int handle, Answer (*body)(CDevice &, void *), void *context)
{
    if (!CLibrary::Instance().GetDevice(handle)) {
        LogFailure(name, error::invalidHandle);
        LogResult(error::invalidHandle);
        ReportApiError(name, error::invalidHandle);
        return error::invalidHandle;
    }
    try {
        CameraApiLock camera(handle);
        const Answer answer = RunLocked(name, camera, body, context);
        return answer.query ? answer.value : TranslateErrorCode(answer.value);
    } catch (...) {
        return TranslateErrorCode(CurrentExceptionToErrorCode());
    }
}

} // namespace api
