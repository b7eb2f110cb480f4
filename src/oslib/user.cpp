#include "oslib/user.h"
#include <cstdlib>
#include <pwd.h>
#include <sys/auxv.h>
#include <unistd.h>

namespace oslib {

bool HasMoreRightsThanUser() { return ::getauxval(AT_SECURE) != 0; }

std::filesystem::path HomeFolder()
{
    const char *home = ::secure_getenv("HOME");
    if (home || !HasMoreRightsThanUser()) return home ? home : "/";
    passwd user, *found = nullptr;
    char texts[4096];
    ::getpwuid_r(::geteuid(), &user, texts, sizeof texts, &found);
    return found ? found->pw_dir : "/";
}

} // namespace oslib
