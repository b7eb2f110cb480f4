// The processors that the process may use, counted from 0 whatever their numbers are.
#pragma once

namespace oslib {

int Processors();       // at least 1
int PresentProcessor(); // on which the calling thread runs

// From now on the calling thread runs only on the processors first, first + step, first + 2 * step and so on;
// without arguments on any. If there is no such processor, nothing changes.
void KeepToProcessors(int first = 0, int step = 1);

} // namespace oslib
