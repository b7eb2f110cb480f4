// Parallel loops. Their helper threads sleep between calls: a frame every 30 ms must not keep the processors
// busy in between.
#pragma once
#include <functional>

// How many threads can work on one loop.
int WorkerCount();

// Runs work(0, worker) to work(count - 1, worker) on the calling thread and on the helpers, and returns when
// all are done. Each thread passes its own number as worker, below WorkerCount(). Any number of threads may
// call it at once; they share the helpers. When a piece fails, so does the call.
void InParallel(int count, const std::function<void(int, int)> &work);
