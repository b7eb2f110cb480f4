#include "core/insidecall.h"
#include <exception>
#include <pthread.h>

namespace {

thread_local int callDepth = 0, callbackDepth = 0;
thread_local int cancelState = PTHREAD_CANCEL_ENABLE; // as the application has it outside its calls
thread_local const std::function<bool()> *isCameraClosing = nullptr;

// A callback may fork. The child is no longer in it: none of its threads waits for the callback, and a thread
// of its parent may have held the lock that isCameraClosing takes.
[[maybe_unused]] const int leavesCallback = ::pthread_atfork(nullptr, nullptr, [] {
    callbackDepth = 0;
    isCameraClosing = nullptr;
});

} // namespace

InsideCall::InsideCall()
{
    if (callDepth++ == 0) ::pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancelState);
}

InsideCall::~InsideCall()
{
    if (--callDepth == 0) ::pthread_setcancelstate(cancelState, nullptr);
}

bool InsideCall::IsThisThread() { return callDepth > 0; }

MayBeCancelled::MayBeCancelled() : allowed(callDepth == 1 && !std::current_exception())
{
    if (allowed) ::pthread_setcancelstate(cancelState, nullptr);
}

MayBeCancelled::~MayBeCancelled()
{
    if (allowed) ::pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
}

InsideCallback::InsideCallback() { callbackDepth++; }
InsideCallback::~InsideCallback() { callbackDepth--; }

std::optional<std::chrono::milliseconds> InsideCallback::WaitLimit()
{
    return callbackDepth ? std::optional(std::chrono::milliseconds(100)) : std::nullopt;
}

CallbackOfCamera::CallbackOfCamera(const std::function<bool()> &isClosing) { isCameraClosing = &isClosing; }
CallbackOfCamera::~CallbackOfCamera() { isCameraClosing = nullptr; }
bool CallbackOfCamera::IsClosing() { return isCameraClosing && (*isCameraClosing)(); }
