// Parallel loops. Their helper threads sleep between calls: a frame every 30 ms must not keep the processors
// busy in between.
#pragma once
#include <functional>

// How many threads can work on one loop.
int Seats();

// Runs work(0, seat) to work(count - 1, seat) on the calling thread and on the helpers, and returns when all
// are done. Each thread has a seat of its own, below Seats(). Any number of threads may call it at once; they
// share the helpers. When a piece fails, so does the call.
void InParallel(int count, const std::function<void(int, int)> &work);
