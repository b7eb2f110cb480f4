// Finding, opening and closing cameras, and what the application can know of them.
#include "api/frame.h"

int vx_GetError(uint32_t handle, int32_t *code, const char **text)
{
    return api::Call(__func__, handle, [=](CDevice &camera) {
        const KEM_RETURN_CODE last = camera.lastError;
        if (code) *code = last;
        if (text) *text = ErrorText(last);
    });
}

int vx_SetErrorReport(uint32_t handle, int32_t mode)
{
    return api::Call(__func__, handle,
                     [=](CDevice &) { CLibrary::Instance().reportErrors = (mode & 1) != 0; });
}
