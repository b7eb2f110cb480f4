#include "oslib/files.h"
#include <cstdlib>
#include <fcntl.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

namespace oslib {
namespace {

bool WriteAll(int file, std::string_view content)
{
    while (!content.empty()) {
        const ssize_t written = ::write(file, content.data(), content.size());
        if (written < 0) return false;
        content.remove_prefix(static_cast<size_t>(written));
    }
    return ::fsync(file) == 0;
}

} // namespace

bool ReplaceFile(const std::filesystem::path &path, std::string_view content)
{
    std::string beside = path.string() + ".XXXXXX";
    const int file = ::mkostemp(beside.data(), O_CLOEXEC);
    if (file < 0) return false;
    struct stat old;
    const mode_t mode = ::stat(path.c_str(), &old) == 0 ? old.st_mode & 0777 : 0644;
    const bool written = WriteAll(file, content) && ::fchmod(file, mode) == 0;
    if (::close(file) == 0 && written && std::rename(beside.c_str(), path.c_str()) == 0) return true;
    ::unlink(beside.c_str());
    return false;
}

} // namespace oslib
