// What every export has around its body: it finds the camera, takes the handle's lock, catches all
// exceptions, keeps the last error, writes the log and answers the public code.
#pragma once
#include "core/commands.h"
#include "core/errors.h"
#include "core/insidecall.h"
#include "core/library.h"
#include "device/device.h"
#include "vexo.h"
#include <cstdint>
#include <span>
#include <type_traits>

namespace api {

// What a body gives back: a code, or a value that the application asked for, which goes out as it is.
struct Answer {
    int value = error::none;
    bool query = false;
};
inline Answer Value(int value) { return {value, true}; }

// Call is the convenient form of Run. A body returns nothing or an Answer, and throws its failures.
int Run(const char *name, int handle, Answer (*body)(CDevice &, void *), void *context);

template <class Body> int Call(const char *name, uint32_t handle, Body body)
{
    return Run(
        name, static_cast<int>(handle),
        [](CDevice &camera, void *context) -> Answer {
            Body &call = *static_cast<Body *>(context);
            if constexpr (std::is_void_v<std::invoke_result_t<Body, CDevice &>>) {
                call(camera);
                return {};
            } else {
                return call(camera);
            }
        },
        &body);
}

// For exports that need no camera: without lock, log lines and last error.
template <class Body> int CallLibrary(Body body)
{
    const InsideCall inside;
    return TranslateErrorCode(CodeOf([&] {
        CLibrary::Instance(); // opens the logs
        body();
    }));
}

inline void CheckPointer(const void *pointer, KEM_RETURN_CODE code = error::invalidParameter,
                         Where where = Where::current())
{
    Require(pointer != nullptr, code, where);
}

// One command of an export that takes (command, record, size).
using Command = CommandOf<CDevice &>;

} // namespace api
