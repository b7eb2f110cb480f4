// Parallel loops. Their helper threads sleep between calls: a frame every 30 ms must not keep the processors
// busy in between.
#pragma once
#include <functional>

// Runs work(0) to work(count - 1) on the calling thread and on the helpers, and returns when all are done.
// Any number of threads may call it at once; they share the helpers. Work must not throw.
void InParallel(int count, const std::function<void(int)> &work);
