#include "oslib/sharedlibrary.h"
#include <cstdlib>
#include <dlfcn.h>

namespace oslib {

SharedLibrary::SharedLibrary(const char *variable, const std::string &folder, const std::string &file)
{
    const char *root = ::secure_getenv(variable);
    const std::string path = root && *root == '/' ? root + ("/" + folder + "/" + file) : file;
    module = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
}

SharedLibrary::~SharedLibrary()
{
    if (module) ::dlclose(module);
}

void *SharedLibrary::Find(const char *name) const { return module ? ::dlsym(module, name) : nullptr; }

} // namespace oslib
