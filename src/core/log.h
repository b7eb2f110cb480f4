// The log files in the process's current folder, each switched on by a setting when the library loads. A
// program that has more rights than its user writes none, as the user chooses that folder.
#pragma once
#include <atomic>
#include <cstdio>
#include <ctime>
#include <mutex>

// Never closed: calls of the application may still come while the process ends. Each line is written at once,
// and above the first one of each second stands its time, in UTC.
class CLogFile {
public:
    explicit constexpr CLogFile(const char *name) : name(name) {}
    CLogFile(const CLogFile &) = delete;
    void Open();
    bool IsOpen() const { return file != nullptr; }

private:
    friend void WriteTrace(CLogFile &, const char *, ...);
    const char *const name;
    std::FILE *file = nullptr;
    struct { // the file's own lock: unlike a mutex, it is always free in a forked child
        std::FILE *&file;
        void lock() { ::flockfile(file); }
        void unlock() { ::funlockfile(file); }
    } writing{file};
    // The last time that was written. Atomic, as the thread sanitizer doesn't know the file's lock.
    std::atomic<std::time_t> lastTime = 0;
};

extern CLogFile apiLog, errorLog, boardIoLog, displayLog;

// One line; nothing while the file is closed.
[[gnu::format(printf, 2, 3)]] void WriteTrace(CLogFile &log, const char *format, ...);
