// The processors that the process may use, counted from 0 whatever their numbers are.
#pragma once

namespace oslib {

int Processors();       // at least 1
int CurrentProcessor(); // on which the calling thread runs

// From now on the calling thread runs only on the processors first, first + step, first + 2 * step and so on.
// If there is no such processor, nothing changes.
void PinToProcessors(int first, int step);
inline void Unpin() { PinToProcessors(0, 1); } // the calling thread runs on any again

} // namespace oslib
