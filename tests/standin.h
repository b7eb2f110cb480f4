// The stand-in for the camera SDK, as tests reach it past the library.
#pragma once
#include "../sdk/faults.h"
#include <cstdlib>
#include <dlfcn.h>
#include <stdexcept>
#include <string>

inline void *StandInExport(const std::string &name)
{
    const char *folder = std::getenv("ORVO_TALVO_SDK_PATH");
    void *sdk = folder
                    ? ::dlopen((folder + std::string("/api/lib/x86_64/liborvo_talvo.so")).c_str(), RTLD_NOW)
                    : nullptr;
    if (!sdk)
        throw std::runtime_error(folder ? ::dlerror() : "ORVO_TALVO_SDK_PATH isn't set, as CTest does it");
    return ::dlsym(sdk, ("TALVO_" + name).c_str());
}

// As sdk/faults.h tells.
inline bool FailSdkCall(const char *entry, uint32_t n)
{
    return reinterpret_cast<decltype(&TALVO_StandIn_Fail)>(StandInExport("StandIn_Fail"))(entry, n);
}
