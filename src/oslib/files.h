// Files whose content is replaced, and a lock between processes that do so.
#pragma once
#include "oslib/thread.h"
#include <cstdio>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

struct statx;

namespace oslib {

// Replaces the content of a path. What is written goes into a new file, which takes the old one's place in
// the end, with its mode and owner. Until then it has no name, so that a process that is killed leaves
// nothing; where the file system wants one, it lies beside the old file. Devices and pipes, and files that
// can't be replaced like that, are written directly. Links stay links, hard ones too.
class FileReplacer {
public:
    explicit FileReplacer(const std::filesystem::path &path);
    ~FileReplacer(); // without Finish the old content stays, and nothing new
    FileReplacer(const FileReplacer &) = delete;

    operator std::FILE *() const { return file; } // null: the path can't be written

    // Puts the new content in place. False: not all of it could be written. With onDisk it waits until the
    // new content would outlive a loss of power.
    [[nodiscard]] bool Finish(bool onDisk = false);

private:
    int Make(const struct ::statx *old);
    bool GiveName();

    // A thread that is cancelled halfway would leave its unfinished file beside the old one.
    std::optional<NoCancelling> noCancelling;
    const std::filesystem::path target;          // where the links of the path lead
    const std::filesystem::path temporary;       // the new file, until it takes the target's place
    const std::filesystem::path *made = nullptr; // target or temporary, if this object has created it
    bool nameless = false;                       // the new file has no name yet
    std::FILE *file = nullptr;
};

// The whole content at once, onto the disk. False when that can't be done.
[[nodiscard]] bool ReplaceFile(const std::filesystem::path &path, std::string_view content);

// A folder for a foreign library that can only write to a path, and may put other files beside it. It lies in
// memory if it can, so that it also works while the disk is full or can't be written.
class TemporaryFolder {
public:
    TemporaryFolder();
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder &) = delete;

    std::filesystem::path PathOf(const std::filesystem::path &name) const; // empty: there is no folder

private:
    std::string folder;
};
std::string ReadFile(const std::filesystem::path &path); // the whole content; empty if it can't be read

// Excludes all others that lock the same path, in any process. Where the file can't be created it excludes
// nobody.
class FileLock {
public:
    explicit FileLock(const std::filesystem::path &path);
    ~FileLock();

private:
    const NoCancelling noCancelling;
    const int file;
};

} // namespace oslib
