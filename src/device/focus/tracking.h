// The two strategies that follow a scene for as long as they run.
#pragma once
#include "device/focus/search.h"

namespace focus {

std::unique_ptr<Search> MakeContinuous(const Search::Range &range);
std::unique_ptr<Search> MakeTriggered(const Search::Range &range);

} // namespace focus
