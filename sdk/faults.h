// Exports that the real libraries don't have. With them tests let calls fail, and learn the names of all
// features.
#pragma once
#include <cstdint>
#include <string>
#include <utility>

// The n-th call from now of an entry point fails, once, and does nothing. The name is without TALVO_ or
// TALVO_IPL_; an empty one counts all calls, and n = 0 lets none fail. Answers whether the failure that was
// asked for before has happened.
extern "C" [[gnu::visibility("default")]] bool TALVO_StandIn_Fail(const char *entry, uint32_t n);
extern "C" [[gnu::visibility("default")]] bool TALVO_IPL_StandIn_Fail(const char *entry, uint32_t n);

// Null: the node map has fewer features.
extern "C" [[gnu::visibility("default")]] const char *TALVO_StandIn_NameOfFeature(void *nodeMap,
                                                                                  size_t index);

// How many objects nobody has destructed yet.
extern "C" [[gnu::visibility("default")]] size_t TALVO_IPL_StandIn_CountObjects();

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
