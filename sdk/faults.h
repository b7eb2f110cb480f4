// The exports that the real libraries lack: with them tests let a call fail, and learn what may be missing.
#pragma once
#include <cstdint>
#include <string>
#include <utility>

// The n-th call from now of an entry point fails, once, and does nothing. The name is without TALVO_ or
// TALVO_IPL_; an empty one counts all calls, and n = 0 lets none fail. Answers whether the failure that was
// ordered before has happened.
extern "C" [[gnu::visibility("default")]] bool TALVO_StandIn_Fail(const char *entry, uint32_t n);
extern "C" [[gnu::visibility("default")]] bool TALVO_IPL_StandIn_Fail(const char *entry, uint32_t n);

extern "C" [[gnu::visibility("default")]] const char *
TALVO_StandIn_NameOfFeature(void *nodeMap, size_t index); // null: it has fewer

extern "C" [[gnu::visibility("default")]] size_t
TALVO_IPL_StandIn_CountObjects(); // that wait to be destructed

namespace standin {

class PlannedFailure {
public:
    bool Plan(const char *entry, uint32_t n)
    {
        failing = entry;
        calls = n;
        return std::exchange(failed, false);
    }
    bool Strikes(std::string_view entry)
    {
        const bool now = calls && (failing.empty() || failing == entry) && !--calls;
        failed |= now;
        return now;
    }

private:
    std::string failing;
    uint32_t calls = 0;
    bool failed = false;
};

} // namespace standin
