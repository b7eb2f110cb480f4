// The stand-ins for the camera SDK and its image-processing library, as tests reach them past the library.
#pragma once
#include "../sdk/faults.h"
#include <cstdlib>
#include <dlfcn.h>
#include <stdexcept>
#include <string>
#include <vector>

inline void *StandInExport(const std::string &name)
{
    const char *folder = std::getenv("ORVO_TALVO_SDK_PATH");
    const std::string file = name.starts_with("IPL_") ? "/ipl/lib/x86_64/liborvo_talvo_ipl.so"
                                                      : "/api/lib/x86_64/liborvo_talvo.so";
    void *sdk = folder ? ::dlopen((folder + file).c_str(), RTLD_NOW) : nullptr;
    if (!sdk)
        throw std::runtime_error(folder ? ::dlerror() : "ORVO_TALVO_SDK_PATH isn't set, as CTest does it");
    return ::dlsym(sdk, ("TALVO_" + name).c_str());
}

// Lets the n-th call of an entry of the SDK fail: see sdk/faults.h.
inline bool FailSdkCall(const char *entry, uint32_t n)
{
    return reinterpret_cast<decltype(&TALVO_StandIn_Fail)>(StandInExport("StandIn_Fail"))(entry, n);
}
// All features that the node map of an open camera has.
inline std::vector<std::string> SdkFeatureNames(void *nodeMap)
{
    const auto nameOf =
        reinterpret_cast<decltype(&TALVO_StandIn_NameOfFeature)>(StandInExport("StandIn_NameOfFeature"));
    std::vector<std::string> names;
    while (const char *name = nameOf(nodeMap, names.size())) names.emplace_back(name);
    return names;
}
inline bool FailIplCall(const char *entry, uint32_t n)
{
    return reinterpret_cast<decltype(&TALVO_IPL_StandIn_Fail)>(StandInExport("IPL_StandIn_Fail"))(entry, n);
}
inline size_t CountIplObjects()
{
    return reinterpret_cast<decltype(&TALVO_IPL_StandIn_CountObjects)>(
        StandInExport("IPL_StandIn_CountObjects"))();
}
