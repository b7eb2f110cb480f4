// A thread for work that follows from pictures or from the driver's news, but needs the handle's lock.
// Threads that must not wait for that lock post it here. The first task starts the thread, which sleeps
// between tasks.
#pragma once
#include "oslib/time.h"
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

class TaskThread {
public:
    using Task = std::function<void()>; // must not wait: it posts its next step instead
    // Runs a task under the handle's lock. False: the lock wasn't free within a moment. The task is then
    // tried again.
    using Runner = std::function<bool(const Task &)>;

    explicit TaskThread(Runner run) : run(std::move(run)) {}
    ~TaskThread() { Stop(); }

    // From any thread. Tasks run in the order of their times, and of their posting.
    void Post(Task task, oslib::Clock::time_point when = oslib::Clock::now());
    void Stop(); // for good: tasks that wait, and later ones, are dropped. No task may call it

private:
    void Work();

    const Runner run;
    std::mutex mutex;
    std::condition_variable changed;
    std::multimap<oslib::Clock::time_point, Task> waiting; // also the one that runs
    bool stopped = false;
    std::thread thread;
};
