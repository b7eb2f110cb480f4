// A computer that runs out of memory or threads: one allocation, or one start of a thread, fails, or each
// from then on.
#pragma once

class Shortage {
public:
    enum What { Memory, Threads };
    // Threads have numbers in the order in which they started: that of the test is 0.
    static int StartedThreads();
    // The n-th allocation, or start of a thread, that this thread wants from now on will fail. The first
    // is 1. Lasting: so will all that follow it.
    Shortage(What what, int thread, int nth, bool lasting = false);
    ~Shortage();
    bool HasStruck() const;
};
