// The one export that a real SDK lacks: with it tests let a call fail.
#pragma once
#include <cstdint>

// The n-th call from now of an entry point fails, once, and does nothing. The name is without TALVO_; an
// empty one counts all calls, and n = 0 lets none fail. Answers whether the failure that was ordered before
// has happened.
extern "C" [[gnu::visibility("default")]] bool TALVO_StandIn_Fail(const char *entry, uint32_t n);
