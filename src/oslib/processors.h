// The processors that the process may use, counted from 0 whatever their numbers are.
#pragma once

namespace oslib {

int Processors();       // at least 1
int PresentProcessor(); // of the calling thread

// From now on the calling thread runs on the first of them and on every so-manyth after it, if there is one.
void KeepToProcessors(int first = 0, int step = 1);

} // namespace oslib
