#include "oslib/files.h"
#include <cerrno>
#include <fcntl.h>
#include <fstream>
#include <ftw.h>
#include <iterator>
#include <linux/magic.h>
#include <stdio_ext.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

namespace oslib {
namespace {

// Links such as /dev/stdout lead into /proc, and name a file that somebody has open. That one has to be
// written: a new file in its place would reach nobody.
bool IsOfOpenFile(const std::filesystem::path &link)
{
    struct statfs system;
    return ::statfs((link.parent_path() / ".").c_str(), &system) == 0 && system.f_type == PROC_SUPER_MAGIC;
}

// Also follows a link to a file that doesn't exist yet.
std::filesystem::path FollowLinks(std::filesystem::path path)
{
    constexpr int max = 40; // the system's own limit
    std::error_code none;
    for (int links = 0; links < max && is_symlink(path, none) && !IsOfOpenFile(path); links++)
        path = path.parent_path() / read_symlink(path, none);
    return path;
}

std::string UnusedName(const std::filesystem::path &path)
{
    uint32_t number = 0;
    (void)::getentropy(&number, sizeof number);
    return path.string() + '.' + std::to_string(number);
}

// Whether a new file may take the place of the old one. If something is mounted there it can't; and if the
// file has other names (hard links), those would keep the old content. A file that has lost its only name
// was replaced just now, when somebody else saved it.
bool CanBeReplaced(const struct statx &old, const std::filesystem::path &path)
{
    std::error_code none;
    return S_ISREG(old.stx_mode) && old.stx_nlink <= 1 && !(old.stx_attributes & STATX_ATTR_MOUNT_ROOT) &&
           !is_symlink(path, none) && ::euidaccess(path.c_str(), W_OK) == 0;
}

// A name for a file that has no other.
std::string NameInProc(int file) { return "/proc/self/fd/" + std::to_string(file); }

} // namespace

// Creates the new file, with the mode and owner of the old one, if there is one. -1 when that isn't allowed.
int FileReplacer::Make(const struct statx *old)
{
    const mode_t mode = old ? 0600 : 0666;
    int created = ::open((target.parent_path() / ".").c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, mode);
    nameless = created >= 0 && ::access(NameInProc(created).c_str(), F_OK) == 0;
    if (!nameless) {
        if (created >= 0) ::close(created);
        created = ::open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
        if (created < 0) return created;
        made = &temporary;
    }
    if (!old ||
        (::fchown(created, old->stx_uid, old->stx_gid) == 0 && ::fchmod(created, old->stx_mode & 07777) == 0))
        return created;
    ::close(created);
    if (made) ::unlink(made->c_str());
    made = nullptr;
    nameless = false;
    return -1;
}

// A new file gets its own name at once. One that replaces another must first have another name.
bool FileReplacer::GiveName()
{
    for (const auto *name : {&target, &temporary})
        if (::linkat(AT_FDCWD, NameInProc(::fileno(file)).c_str(), AT_FDCWD, name->c_str(),
                     AT_SYMLINK_FOLLOW) == 0) {
            made = name;
            return true;
        }
    return false;
}

FileReplacer::FileReplacer(const std::filesystem::path &path)
    : target(FollowLinks(path)), temporary(UnusedName(target))
{
    struct statx old;
    const bool exists = ::statx(AT_FDCWD, path.c_str(), 0, STATX_BASIC_STATS, &old) == 0;
    const bool isNew = !exists && errno == ENOENT;
    int descriptor = -1;
    if (isNew || (exists && CanBeReplaced(old, target))) {
        noCancelling.emplace();
        descriptor = Make(exists ? &old : nullptr);
    }
    if (descriptor < 0) {
        noCancelling.reset(); // a pipe may take any time
        descriptor = ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
        if (descriptor >= 0 && isNew) made = &target;
    }
    if (descriptor >= 0 && !(file = ::fdopen(descriptor, "w"))) ::close(descriptor);
}

FileReplacer::~FileReplacer()
{
    if (file) {
        ::__fpurge(file); // closing would write the rest, and wait for the reader of a pipe
        std::fclose(file);
    }
    if (made) ::unlink(made->c_str());
}

bool FileReplacer::Finish(bool onDisk)
{
    if (!file || std::fflush(file) != 0 || std::ferror(file)) return false;
    // Devices and pipes have no disk, and answer EINVAL.
    if (onDisk && ::fsync(::fileno(file)) != 0 && errno != EINVAL) return false;
    if (nameless && !GiveName()) return false;
    if (std::fclose(std::exchange(file, nullptr)) != 0) return false;
    if (made == &temporary && std::rename(temporary.c_str(), target.c_str()) != 0) return false;
    made = nullptr;
    return true;
}

bool ReplaceFile(const std::filesystem::path &path, std::string_view content)
{
    FileReplacer file(path);
    if (file) std::fwrite(content.data(), 1, content.size(), file);
    return file.Finish(true);
}

TemporaryFolder::TemporaryFolder()
{
    constexpr uintmax_t enough = 1 << 20; // bytes; other programs may have filled a place
    std::error_code none;
    for (const auto &place :
         {std::filesystem::path("/dev/shm"), std::filesystem::temp_directory_path(none)}) {
        if (place.empty() || std::filesystem::space(place, none).available < enough) continue;
        folder = place / "vexo-XXXXXX";
        if (::mkdtemp(folder.data())) return;
        folder.clear();
    }
}

// std::filesystem::remove_all would end the process when there is no memory left.
TemporaryFolder::~TemporaryFolder()
{
    const auto remove = [](const char *path, const struct stat *, int, FTW *) { return std::remove(path); };
    if (!folder.empty()) ::nftw(folder.c_str(), remove, 1, FTW_DEPTH | FTW_PHYS);
}

std::filesystem::path TemporaryFolder::PathOf(const std::filesystem::path &name) const
{
    return folder.empty() ? std::filesystem::path() : std::filesystem::path(folder) / name;
}

std::string ReadFile(const std::filesystem::path &path)
{
    std::ifstream stream(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

FileLock::FileLock(const std::filesystem::path &path)
    : file(::open(path.c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0666))
{
    while (file >= 0 && ::flock(file, LOCK_EX) != 0 && errno == EINTR) {}
}

FileLock::~FileLock()
{
    if (file < 0) return;
    ::flock(file, LOCK_UN); // a child that was forked meanwhile holds it, too
    ::close(file);
}

} // namespace oslib
